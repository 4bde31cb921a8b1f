// The keys that were made for the account on this device. The cloud gives a key's full value once, so this copy is the only one:
// it lies in the desktop's protected store, readable by this user of the computer alone, and never in the page's own.
import { isObject } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { desktop } from '../../kit/desktop.ts';
import { stored } from '../../kit/stored.ts';
import { authState, localServerUrl } from '../state.ts';

export interface ApiKeyRow {
  id: string;
  [field: string]: unknown;
}

export const userApiKeyState = {
  keys: [] as ApiKeyRow[],
  total: 0,
  nextCursor: null as string | null,
  creating: false,
  /** The name of the device copy that `values` belong to. */
  owner: '',
  /** Full values by key id. */
  values: {} as Record<string, string>,
};

/** The name of the device copy: one for each service and account, none while nobody is signed in. */
export function userApiKeyOwner(): string {
  const user = authState.authenticated ? authState.user?.username : '';
  return user ? storedKeys.userApiKeys(new URL(localServerUrl('/'), location.href).origin, user) : '';
}

/** False when the account has changed or nothing could be kept: the user must then copy the new key at once. */
export async function saveUserApiKeyValues(): Promise<boolean> {
  const { owner, values } = userApiKeyState;
  if (!owner || owner !== userApiKeyOwner()) return false;
  try {
    return (await desktop.protectedText()?.write(owner, JSON.stringify(values))) === true;
  } catch {
    return false;
  }
}

function valuesIn(text: string): Record<string, string> {
  try {
    const read: unknown = JSON.parse(text || '{}');
    if (!isObject(read)) return {};
    return Object.fromEntries(Object.entries(read).filter((entry): entry is [string, string] => typeof entry[1] === 'string'));
  } catch {
    return {};
  }
}

/** Reads the device copy of the signed-in account. What older versions kept in the open is moved into the protected store. */
export async function readUserApiKeyValues(): Promise<void> {
  const owner = userApiKeyOwner();
  userApiKeyState.owner = owner;
  userApiKeyState.values = {};
  if (!owner) return;
  const kept = valuesIn(
    (await desktop
      .protectedText()
      ?.read(owner)
      .catch(() => '')) ?? '',
  );
  if (userApiKeyState.owner !== owner) return;
  const open = stored(owner);
  const older = valuesIn(open.get());
  userApiKeyState.values = { ...older, ...userApiKeyState.values, ...kept };
  if (Object.keys(older).length && (await saveUserApiKeyValues())) open.remove();
}
