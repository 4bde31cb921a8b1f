// Measures how much an update downloads if the release changed one page file, as a share of the whole installer.
import { spawnSync } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Measurement } from '../bench.ts';
import { signer } from '../../scripts/release/keys.ts';
import { changePage, releaseQuickly } from '../../scripts/release/test-release.ts';

export default (async () => {
  // The status is null when makensis can't be started, so a missing program also ends here, with
  // an empty list instead of a failure.
  if (spawnSync('makensis', ['-VERSION']).status !== 0) {
    console.log('– the size of an update is skipped: installers need makensis, from the package nsis');
    return [];
  }
  const folder = await mkdtemp(join(tmpdir(), 'davedu-bench-'));
  try {
    const key = signer(generateKeyPairSync('ed25519').privateKey);
    const place = { folder, webRoot: join(folder, 'web'), cloudOrigin: 'https://cloud.test', key };
    // Both releases share one folder, web root and key. The older version has to come first, so
    // that the second release has something to make its delta from.
    await releaseQuickly({ ...place, version: '1.0.0' });
    const { bytes, deltas } = await releaseQuickly({ ...place, version: '1.0.1', change: changePage });
    const fetched = deltas![0]!.bytes + deltas![0]!.downloadBytes;
    const detail = `${Math.round(fetched / 1000)} KB of ${Math.round(bytes / 1e6)} MB`;
    // For example, 1,234,567 bytes fetched for an installer of 80,000,000 give 1.54. toFixed
    // returns text, so Number turns it back.
    const value = Number(((100 * fetched) / bytes).toFixed(2));
    return [{ name: 'size of an update of one page file ÷ size of the installer', value, unit: '%', aim: '≤ 5', detail }];
  } finally {
    await rm(folder, { recursive: true });
  }
}) satisfies Measurement;
