export { chaoshengProviderOptions } from '../options.ts';
export { isChaoshengVideoCall } from '../recognisers.ts';
