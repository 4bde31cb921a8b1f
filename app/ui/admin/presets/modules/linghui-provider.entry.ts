// No screen uses this module.
export * from '../linghui.ts';
export { linghuiProviderOptions } from '../options.ts';
export { isLinghuiProvider } from '../recognisers.ts';
