import { hash as hashOf } from 'node:crypto';
import { lstatSync, readFileSync, realpathSync } from 'node:fs';
import { dirname, join, sep } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { Failure } from '../../rules/failure.ts';
import type { PageBundleManifest } from '../../rules/releases.ts';

/** Pause after this time, so that this process can answer the browser while the window opens. */
const PAUSE_AFTER_MS = 5;

/**
 * Fails if a listed file is missing or changed, is a link, or lies outside the folder. The calls are synchronous: hundreds of
 * small files are read at each start, and asynchronous calls would take longer than the reads.
 */
export async function verifyFiles(root: string, { files }: Pick<PageBundleManifest, 'files'>): Promise<void> {
  const elsewhere = () => new Failure('页面缓存路径无效');
  if (lstatSync(root).isSymbolicLink()) throw elsewhere();
  const realRoot = realpathSync.native(root);
  const checked = new Set<string>();
  let began = performance.now();
  for (const [name, { sha256, size }] of Object.entries(files)) {
    const file = join(root, name);
    const folder = dirname(file);
    if (!checked.has(folder)) {
      if (!(realpathSync.native(folder) + sep).startsWith(realRoot + sep)) throw elsewhere();
      checked.add(folder);
    }
    if (lstatSync(file).isSymbolicLink()) throw elsewhere();
    const content = readFileSync(file);
    if (content.length !== size || hashOf('sha256', content) !== sha256) throw new Failure('本地页面文件校验失败');
    if (performance.now() - began < PAUSE_AFTER_MS) continue;
    await nextTurn();
    began = performance.now();
  }
}
