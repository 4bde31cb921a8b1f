// Signs in with the sample account when the demonstration opens, so that nobody needs a password to look around. It does so only
// once in each window: a user who signs out wants to see the sign-in page or use another account.
import { sessionKeys } from '../../rules/stored-keys.ts';
import { request } from '../kit/request.ts';
import { readAccount } from '../kit/projects/project-page.ts';
import { stored } from '../kit/stored.ts';

const offered = stored(sessionKeys.demoSignedIn, { session: true });

/** Returns true if the account has just been signed in. The workspace then has to be loaded again. */
export async function signInOnce(): Promise<boolean> {
  if (offered.get() || !offered.set('1')) return false;
  if (await readAccount().catch(() => '')) return false;
  const { account } = await request<{ account?: unknown }>('/api/demo/info');
  if (!account) return false;
  await request('/auth/login', { method: 'POST', json: account });
  return true;
}
