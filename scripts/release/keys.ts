/** The key that releases are signed with. It is stored in a file outside the repository; programs carry only its public half. */
import { createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject, sign } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import type { ReleaseSignature } from '../../app/rules/releases.ts';

export interface Signer {
  /** In PEM format, as it is built into the programs. */
  readonly publicKey: string;
  sign(bytesAt: (issuedAt: number) => Uint8Array): ReleaseSignature;
}

const pemOf = (publicKey: KeyObject): string => publicKey.export({ type: 'spki', format: 'pem' }).toString();
const publicHalf = (key: KeyObject): string => pemOf(createPublicKey(key));

/** A signer uses the same signing time for all its signatures. */
export function signer(key: KeyObject, issuedAt = Date.now()): Signer {
  if (key.asymmetricKeyType !== 'ed25519') throw new Error('Releases are signed with an Ed25519 key');
  return {
    publicKey: publicHalf(key),
    sign: bytesAt => ({ algorithm: 'Ed25519', issuedAt, value: sign(null, bytesAt(issuedAt), key).toString('base64') }),
  };
}

/** Returns the signer with the key from the file that DAVEDU_SIGNING_KEY names. */
export function readSigner(): Signer {
  const file = process.env['DAVEDU_SIGNING_KEY'];
  if (!file) {
    throw new Error(
      'A release has to be signed. Make a key with `npm run package -- key FILE` and name the file in DAVEDU_SIGNING_KEY.',
    );
  }
  const found = signer(createPrivateKey(readFileSync(file)));
  const expected = process.env['DAVEDU_UPDATE_KEY'];
  if (expected && pemOf(createPublicKey(expected)) !== found.publicKey) {
    throw new Error('DAVEDU_UPDATE_KEY is not the public half of the signing key: no program would take this release.');
  }
  return found;
}

/**
 * Writes a new signing key to a file, and returns the public half. An existing file is never replaced: if the old key were lost,
 * no installed program could be updated any more.
 */
export function makeKey(file: string): string {
  const { privateKey } = generateKeyPairSync('ed25519');
  writeFileSync(file, privateKey.export({ type: 'pkcs8', format: 'pem' }), { mode: 0o600, flag: 'wx' });
  return publicHalf(privateKey);
}
