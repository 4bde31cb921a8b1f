// Served as /chaosheng-provider.js. No page of this program loads it.
export { chaoshengProviderOptions } from '../options.ts';
export { isChaoshengVideoCall } from '../recognisers.ts';
