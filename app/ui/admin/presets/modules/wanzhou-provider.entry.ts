// Served as /wanzhou-provider.js. No page of this program loads it.
export { WANZHOU_BASE_URL } from '../../../../rules/upstream-addresses.ts';
export { wanzhouProviderOptions } from '../options.ts';
export { isWanzhouProvider } from '../recognisers.ts';
