// No screen uses this module.
export { chaoshengProviderOptions } from '../options.ts';
export { isChaoshengVideoCall } from '../recognisers.ts';
