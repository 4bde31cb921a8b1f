// Builds the program only if its sources have changed. Otherwise no build tools are loaded, which makes the start faster.
import { createHash } from 'node:crypto';
import { readdir, readFile, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { buildFolder } from './build-folder.mjs';
import { faceModel } from './face-network.mjs';

const root = join(import.meta.dirname, '..');

export async function buildIfChanged() {
  const stamp = join(buildFolder, '.built-from');
  const newest = await sourceState();
  if ((await readFile(stamp, 'utf8').catch(() => '')) === newest) return;
  console.log('Building …');
  const { buildAll } = await import('./build.mjs');
  await buildAll();
  await writeFile(stamp, newest);
}

/** Returns a hash of the sizes and times of the sources. */
async function sourceState() {
  const hash = createHash('sha256')
    .update(process.env.DAVEDU_PACKAGED ?? '')
    .update(faceModel() ?? '');
  const add = async file => {
    const { size, mtimeMs } = await stat(file);
    hash.update(`${file} ${size} ${mtimeMs}\n`);
  };
  for (const folder of ['app', 'cloud', 'scripts']) {
    const files = await readdir(join(root, folder), { recursive: true, withFileTypes: true });
    const paths = files
      .filter(file => file.isFile() && !file.name.includes('.test.'))
      .map(file => join(file.parentPath, file.name));
    for (const path of paths.sort()) await add(path);
  }
  for (const file of ['package.json', 'package-lock.json']) await add(join(root, file));
  return hash.digest('hex');
}
