// Served as /caigou-provider.js. No page of this program loads it.
export { CAIGOU_BASE_URL } from '../../../../rules/upstream-addresses.ts';
export { caigouProviderOptions } from '../options.ts';
export { isCaigouProvider, isCaigouVideoCall } from '../recognisers.ts';
