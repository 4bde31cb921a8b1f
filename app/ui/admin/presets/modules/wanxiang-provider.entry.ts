// Served as /wanxiang-provider.js. No page of this program loads it.
export { WANXIANG_BASE_URL } from '../../../../rules/upstream-addresses.ts';
export { wanxiangProviderOptions } from '../options.ts';
export { isWanxiangVideoCall } from '../recognisers.ts';
export { installWanxiangDevTestEntry } from '../wanxiang-test-entry.tsx';
