/*
 * Sets the folder that building and change checks share.
 */
import { join } from 'node:path';

/**
 * `buildAll` deletes and replaces this whole folder. An empty variable counts as unset.
 */
export const buildFolder = process.env.DAVEDU_BUILD_DIR || join(import.meta.dirname, '../build');
