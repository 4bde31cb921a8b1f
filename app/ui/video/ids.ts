// Ids that the page makes itself.
import { storedKeys } from '../../rules/stored-keys.ts';
import { storageGet, storageSet } from './storage.ts';

const randomLetters = () => Math.random().toString(36).slice(2);

export const uid = (): string => randomLetters() + Date.now().toString(36);

/** Identifies the installation, not the account. */
export function clientId(): string {
  const known = storageGet(storedKeys.clientId);
  if (known) return known;
  const made = globalThis.crypto?.randomUUID?.() ?? Date.now().toString(36) + randomLetters();
  storageSet(storedKeys.clientId, made);
  return made;
}
