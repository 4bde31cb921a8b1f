// Why a shot could not be sent, when that says nothing about the shot. Nobody watches a batch: a break of the line that each shot
// answered for would use up all the rest of a run, or buy it from the backup model.
import { objectOf, stringOf } from '../../../../rules/records.ts';
import { pause } from '../../../../rules/waits.ts';
import { authRequest } from '../../account/request.ts';
import { signedInName } from '../../account/state.ts';
import { factsOf } from '../../failure.ts';
import { Store } from '../../store.ts';
import { sendable } from '../../tasks/state.ts';

export type Obstacle = 'line' | 'account' | 'balance' | 'update';

class WayToCloud extends Store {
  /** While it is set no shot is prepared or sent. The line's is taken away by itself, any other by whoever pauses the runs. */
  readonly obstacle: Obstacle | '' = '';
}
export const wayToCloud = new WayToCloud();

const ASK_MS = 15_000;
const ASK_AGAIN_MS = 3_000;

const OBSTACLES: Record<string, Obstacle> = {
  client_update_required: 'update',
  insufficient_credits: 'balance',
  balance_frozen: 'balance',
};

/** Only the cloud's own word counts: a strange answer signs nobody out. */
async function ask(): Promise<Obstacle | undefined> {
  const owner = signedInName();
  try {
    const { authenticated, user } = await authRequest('/auth/me', { timeoutMs: ASK_MS });
    const name = stringOf(objectOf(user).username);
    return authenticated === false || (name && name !== owner) ? 'account' : name ? undefined : 'line';
  } catch (error) {
    return [401, 403].includes(factsOf(error).status ?? 0) ? 'account' : 'line';
  }
}

async function waitForCloud(): Promise<void> {
  if (wayToCloud.obstacle === 'line') return;
  wayToCloud.set({ obstacle: 'line' });
  let obstacle: Obstacle | undefined;
  do {
    await pause(ASK_AGAIN_MS);
    obstacle = await ask();
  } while (obstacle === 'line');
  wayToCloud.set({ obstacle: obstacle ?? '' });
  sendable.changed();
}

const BROKEN_LINE =
  /^(?:desktop_network_error|ETIMEDOUT|reference_read_(?:timeout|incomplete)|preparation_(?:network|timeout|tls)\w*)$/;

/** The line may be back before the cloud is asked. Then only codes tell that it had broken. */
function isBrokenLine(error: unknown): boolean {
  const { code = '', reasonCode = '', networkCode, cause } = factsOf(error);
  // The browser reports a network failure as a TypeError.
  if (networkCode || BROKEN_LINE.test(code) || BROKEN_LINE.test(reasonCode) || error instanceof TypeError) return true;
  return cause !== undefined && isBrokenLine(cause);
}

/** How often each shot went back although the cloud answered: a picture's own address may be the one that is dead. */
const breaks = new WeakMap<object, number>();
const MOST_BREAKS = 3;

/** Asks the cloud itself what has kept a shot from being sent. Nothing when the fault lies with the shot. */
export async function findObstacle(shot: object, error: unknown): Promise<Obstacle | undefined> {
  const obstacle = OBSTACLES[factsOf(error).code ?? ''] ?? (await ask());
  if (obstacle === 'line') void waitForCloud();
  else if (obstacle) wayToCloud.set({ obstacle });
  if (obstacle || !isBrokenLine(error)) return obstacle;
  const count = (breaks.get(shot) ?? 0) + 1;
  breaks.set(shot, count);
  return count <= MOST_BREAKS ? 'line' : undefined;
}
