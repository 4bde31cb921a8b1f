/*
 * Writes a real key to a fresh folder and reads it back through the environment, first beside its
 * own public half, then beside a stranger's.
 */
import { generateKeyPairSync } from 'node:crypto';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { makeKey, readSigner } from './keys.ts';

// The folder must be new, because `makeKey` fails if the file exists.
it('signs with the key of the file, unless DAVEDU_UPDATE_KEY is the public half of another key', () => {
  const file = join(mkdtempSync(join(tmpdir(), 'keys-')), 'key.pem');
  const publicKey = makeKey(file);
  vi.stubEnv('DAVEDU_SIGNING_KEY', file);
  vi.stubEnv('DAVEDU_UPDATE_KEY', publicKey);
  expect(readSigner().publicKey).toBe(publicKey);

  const other = generateKeyPairSync('ed25519').publicKey.export({ type: 'spki', format: 'pem' });
  vi.stubEnv('DAVEDU_UPDATE_KEY', other.toString());
  expect(readSigner).toThrow('no program would take this release');
});
