// Makes sure that the video service works only for the account that its caller names. Another account may sign in while the
// service waits for an answer, and must not get the results.
import { Failure } from '../../../rules/failure.ts';
import { pause } from '../../../rules/waits.ts';
import { authRequest } from '../account/request.ts';
import { signedInName } from '../account/state.ts';
import { factsOf } from '../failure.ts';

const LOOK_MS = 100;
const SIGN_IN_MS = 45_000;

export const refused = (message: string, status = 422): Failure => new Failure(message, { status });

export function throwUnlessSignedIn(owner: string): void {
  if (!owner || signedInName() !== owner) throw refused('登录状态已变化，请重新登录后继续', 401);
}

/** Waits for `work` and returns its result. Throws if the owner is no longer signed in by then. */
export async function whileSignedIn<T>(owner: string, work: Promise<T>): Promise<T> {
  const result = await work;
  throwUnlessSignedIn(owner);
  return result;
}

export async function waitWhile(waiting: () => boolean, mostMs: number): Promise<void> {
  const end = Date.now() + mostMs;
  while (waiting() && Date.now() < end) await pause(LOOK_MS);
}

/** Waits until the page has found out who is signed in. Throws if that isn't the owner. */
export const ready = (owner: string): Promise<void> =>
  whileSignedIn(
    owner,
    waitWhile(() => document.documentElement.classList.contains('auth-checking'), SIGN_IN_MS),
  );

export const ownerHeader = (owner: string) => ({ 'X-Workspace-Owner': encodeURIComponent(owner) });

/** Sends a request for the owner: a POST if there is a body, otherwise a GET. */
export async function ownedRequest<T = Record<string, unknown>>(owner: string, path: string, body?: object): Promise<T> {
  throwUnlessSignedIn(owner);
  const options = { headers: ownerHeader(owner), ...(body && { method: 'POST', body: JSON.stringify(body) }) };
  return whileSignedIn(owner, authRequest<T>(path, options));
}

/** Asks the cloud, because another account could have signed in without this page knowing it. */
export async function requireSession(owner: string, refusal: string): Promise<void> {
  const reply = await ownedRequest<{ user?: { username?: unknown } | null }>(owner, '/auth/me').catch(error => {
    // The cloud answers 409 if the request names another account than the session's.
    if (factsOf(error).status === 409) return null;
    throw error;
  });
  if (reply?.user?.username !== owner) throw refused(refusal, 401);
}
