// The main process loads this file by its address, to check a release draft by the rules of the installed pages.
import { storedKeys } from '../../../rules/stored-keys.ts';

export { availableUpdates, promptCatalog, PURPOSE_KEYS, validateRelease } from '../../../rules/release-validation.ts';
export { compareVersions, normalizeUpdateMode, UPDATE_MODES, versionParts } from '../../../rules/releases.ts';

/** Where the pages keep the installed prompt templates. */
export const PROMPT_CACHE_KEY = storedKeys.publishedPrompts;
