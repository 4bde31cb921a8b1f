// Served as /toolbox-provider.js. No page of this program loads it.
export { TOOLBOX_BASE_URL } from '../../../../rules/upstream-addresses.ts';
export { TOOLBOX_MODEL_ID, toolboxProviderOptions } from '../options.ts';
