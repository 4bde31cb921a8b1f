// No screen uses this module.
export { WANZHOU_BASE_URL } from '../../../../rules/upstream-addresses.ts';
export { wanzhouProviderOptions } from '../options.ts';
export { isWanzhouProvider } from '../recognisers.ts';
