// No screen uses this module.
export { TOOLBOX_BASE_URL } from '../../../../rules/upstream-addresses.ts';
export { TOOLBOX_MODEL_ID, toolboxProviderOptions } from '../options.ts';
