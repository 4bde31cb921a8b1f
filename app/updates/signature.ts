/** Checks the signature of an update. All updates are signed with the same Ed25519 key. */
import { createPublicKey, verify } from 'node:crypto';
import { isSignature, type ReleaseSignature } from '../rules/releases.ts';

/**
 * Returns the signature, reduced to its three fields, if it is genuine, and null otherwise. `bytesAt` gets the signing time from
 * the signature, and returns the bytes that the signature must match.
 */
export function verifySigned(
  signature: unknown,
  publicKey: string,
  bytesAt: (issuedAt: number) => Uint8Array,
): ReleaseSignature | null {
  if (!isSignature(signature)) return null;
  const { algorithm, issuedAt, value } = signature;
  try {
    const key = createPublicKey(publicKey);
    // A key of another kind would use another algorithm.
    const genuine = key.asymmetricKeyType === 'ed25519' && verify(null, bytesAt(issuedAt), key, Buffer.from(value, 'base64'));
    return genuine ? { algorithm, issuedAt, value } : null;
  } catch {
    return null;
  }
}
