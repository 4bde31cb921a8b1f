// Decides what becomes of a batch shot that the cloud has refused because it was too busy. The shot is tried again after the others.
// If the cloud accepts those and goes on refusing this one, the shot fails: the fault lies with the shot, its model or one of its
// references. If the cloud accepts none, all shots wait.
import { factsOf } from '../../failure.ts';
import { waitForCloud } from './obstacles.ts';

/** Identifies a shot, which may get a new task before it is tried again. */
type Place = { batchId?: string; shotIndex?: number } | null;

/** What a shot needs from the cloud. */
interface Shot {
  automationReferences: Place;
  options: { model?: string };
  images?: readonly { assetId?: string }[];
  media?: readonly { assetId?: string }[];
  isBeingLookedUp?: boolean;
}

interface Refusals {
  first: number;
  last: number;
  count: number;
  /** Whether the cloud has accepted another shot since the first refusal. */
  othersPass: boolean;
}

/** The shots, models and assets that the cloud has refused and not accepted since. ANY stands for all shots. */
const refused = new Map<string, Refusals>();
const ANY = '';

/** A refused shot waits at least this long before it is tried again. */
const RETRY_MS = 30_000;
/** A shot that has been refused for this long, and so often, fails if the cloud takes others. */
const PATIENCE_MS = 45_000;
const MIN_REFUSALS = 4;

/** After this time without any accepted shot, all shots wait after each refusal. */
const ALL_TRY_MS = 20_000;
const LONGEST_PAUSE_MS = 60_000;
/** After this time without any accepted shot, one shot fails, because the cloud may still take its backup model. */
const BUSY_PATIENCE_MS = 210_000;
let busyPatienceMs = BUSY_PATIENCE_MS;
/** For this long after that, every shot with a refused reference fails. */
const REFERENCES_MS = 90_000;

const nameOf = (place: Place) => `${place?.batchId} ${place?.shotIndex}`;

function noteRefusal(name: string): Refusals {
  const now = Date.now();
  const known = refused.get(name);
  // Start again after a long time without a refusal, and after the clock was set back.
  const isRecent = known && now >= known.last && now - known.last < BUSY_PATIENCE_MS;
  const refusals = isRecent
    ? { ...known, last: now, count: known.count + 1 }
    : { first: now, last: now, count: 1, othersPass: false };
  refused.set(name, refusals);
  return refusals;
}

/** Notes that the cloud has accepted the shot's order. */
export function noteAccepted(shot: Shot): void {
  const assets = [...(shot.images ?? []), ...(shot.media ?? [])].map(({ assetId }) => assetId);
  for (const name of [ANY, nameOf(shot.automationReferences), shot.options.model, ...assets]) refused.delete(name ?? ANY);
  for (const refusals of refused.values()) refusals.othersPass = true;
}

/** Whether the cloud was too busy for the shot. The run first sends the shots that weren't tried yet. */
export const wasRefused = (place: Place): boolean => refused.has(nameOf(place));

/** Whether this was only a moment ago. The shot then waits, even if there is no other. */
export function wasJustRefused(place: Place): boolean {
  const refusals = refused.get(nameOf(place));
  const age = refusals ? Date.now() - refusals.last : RETRY_MS;
  return age >= 0 && age < RETRY_MS;
}

/** The cloud may answer by now, so only the error shows that it was too busy for the shot or for one of its references. */
function isRefusalOfBusyCloud(error: unknown): boolean {
  const { status = 0, preparationStatus = status, cause } = factsOf(error);
  return preparationStatus === 429 || preparationStatus >= 500 || (cause !== undefined && isRefusalOfBusyCloud(cause));
}

/** Notes why a shot wasn't sent. Returns true if the cloud was too busy and the shot should be tried again. */
export function mayTryAgain(shot: Shot, error: unknown): boolean {
  if (!isRefusalOfBusyCloud(error)) return false;
  const { assetId, referenceIndex } = factsOf(error);
  const place = nameOf(shot.automationReferences);
  if (shot.isBeingLookedUp) {
    // Another page may have sent the shot, so it must not get another task. And no model has refused it yet.
    refused.delete(place);
    noteRefusal(place);
    return true;
  }
  const isReference = Boolean(referenceIndex);
  const suspects = [place, isReference ? assetId : shot.options.model].flatMap(name => (name ? noteRefusal(name) : []));
  const isAtFault = suspects.some(
    ({ first, last, count, othersPass }) => othersPass && count >= MIN_REFUSALS && last - first > PATIENCE_MS,
  );
  const { first, last } = noteRefusal(ANY);
  const busyMs = last - first;
  if (!busyMs) busyPatienceMs = BUSY_PATIENCE_MS;
  if (isAtFault || busyMs > busyPatienceMs) {
    // The backup model gets tries of its own.
    refused.delete(place);
    // The cloud may be busy for hours, so the next shot fails only after twice the time. But the last shots of a run may all have
    // references that are always refused. They fail together.
    if (!isAtFault && !(isReference && busyMs < busyPatienceMs + REFERENCES_MS)) busyPatienceMs = 2 * busyMs;
    return false;
  }
  // Other shots may not need the refused reference, so they don't wait.
  if (!isReference && busyMs > ALL_TRY_MS) void waitForCloud(Math.min(LONGEST_PAUSE_MS, busyMs - ALL_TRY_MS));
  return true;
}
