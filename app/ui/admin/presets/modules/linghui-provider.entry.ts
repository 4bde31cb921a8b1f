// Served as /linghui-provider.js. No page of this program loads it.
export * from '../linghui.ts';
export { linghuiProviderOptions } from '../options.ts';
export { isLinghuiProvider } from '../recognisers.ts';
