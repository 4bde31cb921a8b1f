import { join } from 'node:path';

/** Where the built program lies. */
export const buildFolder = process.env.DAVEDU_BUILD_DIR || join(import.meta.dirname, '../build');
