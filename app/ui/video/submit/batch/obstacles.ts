// Finds out whether something other than the shot itself has kept it from being sent. Without this, a broken connection would
// make all remaining shots of an unattended batch fail, or have them made by the backup model.
import { objectOf, stringOf } from '../../../../rules/records.ts';
import { pause } from '../../../../rules/waits.ts';
import { authRequest } from '../../account/request.ts';
import { signedInName } from '../../account/state.ts';
import { factsOf } from '../../failure.ts';
import { Store } from '../../store.ts';
import { sendable } from '../../tasks/state.ts';

export type Obstacle = 'line' | 'busy' | 'account' | 'balance' | 'update';

class CloudAccess extends Store {
  /**
   * While this is set, no shot is prepared or sent. "line" (a broken connection) and "busy" (a cloud that refuses orders) end by
   * themselves; the others pause all runs.
   */
  readonly obstacle: Obstacle | '' = '';
}
export const cloudAccess = new CloudAccess();

const ASK_MS = 15_000;
const ASK_AGAIN_MS = 3_000;

const OBSTACLES: Record<string, Obstacle> = {
  client_update_required: 'update',
  insufficient_credits: 'balance',
  balance_frozen: 'balance',
};

/** Asks the cloud who is signed in. An unexpected answer counts as a broken connection, never as a sign-out. */
async function checkSession(): Promise<Obstacle | undefined> {
  const owner = signedInName();
  try {
    const { authenticated, user } = await authRequest('/auth/me', { timeoutMs: ASK_MS });
    const name = stringOf(objectOf(user).username);
    return authenticated === false || (name && name !== owner) ? 'account' : name ? undefined : 'line';
  } catch (error) {
    return [401, 403].includes(factsOf(error).status ?? 0) ? 'account' : 'line';
  }
}

/** Makes all shots wait for this time, and then until the cloud can be reached. */
export async function waitForCloud(reason: 'line' | 'busy', pauseMs: number): Promise<void> {
  if (cloudAccess.obstacle) return;
  cloudAccess.set({ obstacle: reason });
  await pause(pauseMs);
  let obstacle = await checkSession();
  while (obstacle === 'line') {
    cloudAccess.set({ obstacle });
    await pause(ASK_AGAIN_MS);
    obstacle = await checkSession();
  }
  cloudAccess.set({ obstacle: obstacle ?? '' });
  sendable.changed();
}

const CONNECTION_ERROR_CODE =
  /^(?:desktop_network_error|ETIMEDOUT|reference_read_(?:timeout|incomplete)|preparation_(?:network|timeout|tls)\w*)$/;

/** Returns true if a broken connection caused the error. The connection may work again by now, so only the error shows this. */
function isConnectionFailure(error: unknown): boolean {
  const { code = '', reasonCode = '', networkCode, cause } = factsOf(error);
  // The browser reports a network failure as a TypeError.
  if (networkCode || CONNECTION_ERROR_CODE.test(code) || CONNECTION_ERROR_CODE.test(reasonCode) || error instanceof TypeError)
    return true;
  return cause !== undefined && isConnectionFailure(cause);
}

/**
 * How often each shot had a connection error although the cloud could be reached. Such a shot is tried again, but only a few
 * times: the cause may be a dead address of one of its pictures.
 */
const connectionFailures = new WeakMap<object, number>();
const MAX_CONNECTION_FAILURES = 3;

/** Returns what has kept a shot from being sent, or undefined if the shot itself is the cause. May ask the cloud to find out. */
export async function findObstacle(shot: object, error: unknown): Promise<Obstacle | undefined> {
  const obstacle = OBSTACLES[factsOf(error).code ?? ''] ?? (await checkSession());
  if (obstacle === 'line') void waitForCloud('line', ASK_AGAIN_MS);
  else if (obstacle) cloudAccess.set({ obstacle });
  if (obstacle || !isConnectionFailure(error)) return obstacle;
  const count = (connectionFailures.get(shot) ?? 0) + 1;
  connectionFailures.set(shot, count);
  return count <= MAX_CONNECTION_FAILURES ? 'line' : undefined;
}
