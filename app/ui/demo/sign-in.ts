// The demonstration opens with its sample account, so that nobody has to know a password to look around. Once in a window: who signs
// out wants to see the sign-in, or another account.
import { sessionKeys } from '../../rules/stored-keys.ts';
import { request } from '../kit/request.ts';
import { readAccount } from '../kit/projects/project-page.ts';
import { stored } from '../kit/stored.ts';

const offered = stored(sessionKeys.demoSignedIn, { session: true });

/** True when the account has just been signed in, and the workspace has to open anew. */
export async function signInOnce(): Promise<boolean> {
  if (offered.get() || !offered.set('1')) return false;
  if (await readAccount().catch(() => '')) return false;
  const { account } = await request<{ account?: unknown }>('/api/demo/info');
  if (!account) return false;
  await request('/auth/login', { method: 'POST', json: account });
  return true;
}
