// Decides what becomes of a batch shot that the cloud is too busy for. The shot steps aside: the others go first, and then it is
// tried again about once a minute, until the cloud accepts it. Only after twelve minutes of refusals it may be given up:
// - If the cloud accepts other shots in that time, the fault lies with this shot, its model or one of its references. It fails.
//   But if it accepts a shot that it refused before, it was only busy, and the twelve minutes begin again.
// - If the cloud accepts none, it is probably busy, and the shots go on waiting. But it may still accept the backup model, so one
//   shot is given up. As soon as the backup model's order is accepted, the other shots follow. Without a backup model, one shot
//   fails after an hour and the next after five, because the fault may lie with the last shots of a run after all. The user can
//   change a shot only when it has failed.
import { factsOf } from '../../failure.ts';
import { waitForCloud } from './obstacles.ts';

/** Identifies a shot, which may get a new task before it is tried again. */
type Place = { batchId?: string; shotIndex?: number; fallbackOf?: string } | null;

interface Reference {
  assetId?: string;
  name: string;
}

/** What a shot needs from the cloud. */
interface Shot {
  automationReferences: Place;
  options: { model?: string };
  images: readonly Reference[];
  media: readonly Reference[];
  isBeingLookedUp?: boolean;
}

interface Refusals {
  last: number;
  /** For how long the cloud has gone on refusing. */
  lastedMs: number;
  /** Whether the cloud has accepted other shots in this time. */
  othersPass: boolean;
  /** After how long a shot is given up for the backup model, if the cloud accepts none. */
  busyPatienceMs: number;
  /** For a shot: what was refused, as the user knows it, and whether a backup model could make the shot. */
  what?: string;
  hasBackup?: boolean;
}

/** The shots, models and assets that the cloud has refused and not accepted since. ANY stands for all shots. */
const refused = new Map<string, Refusals>();
const ANY = '';

const RETRY_MS = 45_000;
const PATIENCE_MS = 12 * 60_000;
/** While the cloud accepts nothing, each further shot is given up only after this many times as long: an hour, five hours … */
const BUSY_FACTOR = 5;
/** A pause, a sleeping computer or a changed clock may lie between two refusals. So the time between them counts only up to this. */
const LONGEST_GAP_MS = 2 * 60_000;

const nameOf = (place: Place) => `${place?.batchId} ${place?.shotIndex}`;

function noteRefusal(name: string): Refusals {
  const last = Date.now();
  const known = refused.get(name);
  const gap = known ? Math.abs(last - known.last) : 0;
  const refusals =
    known && gap < PATIENCE_MS
      ? { ...known, last, lastedMs: known.lastedMs + Math.min(gap, LONGEST_GAP_MS) }
      : { last, lastedMs: 0, othersPass: false, busyPatienceMs: PATIENCE_MS };
  refused.set(name, refusals);
  return refusals;
}

/** Notes that the cloud has accepted an order. Orders without a batch don't show that it would accept the batch's shots. */
export function noteAccepted({ automationReferences: place, options, images, media }: Shot): void {
  if (!place) return;
  const assets = [...images, ...media].map(({ assetId }) => assetId);
  // The cloud accepts now what it refused before, so it was only busy, and the other shots get their twelve minutes again. An order
  // of the backup model doesn't show that: the first model may still be at fault.
  const wasBusy = wasRefused(place) && !place.fallbackOf;
  for (const name of [ANY, nameOf(place), options.model, ...assets]) refused.delete(name ?? ANY);
  for (const refusals of refused.values()) {
    refusals.othersPass = true;
    if (wasBusy) refusals.lastedMs = 0;
  }
}

/** When the cloud was last too busy for the shot, or 0. */
export const refusedAt = (place: Place): number => refused.get(nameOf(place))?.last ?? 0;

/** Whether the cloud was too busy for the shot. The run first sends the shots that weren't tried yet. */
export const wasRefused = (place: Place): boolean => refusedAt(place) > 0;

/** Whether this was only a moment ago. The shot then waits, even if there is no other. */
export const wasJustRefused = (place: Place): boolean => wasRefused(place) && Math.abs(Date.now() - refusedAt(place)) < RETRY_MS;

/** Tells the user what the cloud has refused, and what happens next. */
export function refusalNotice(place: Place): string {
  const { what = '', hasBackup } = refused.get(nameOf(place)) ?? {};
  if (!what) return '';
  const end = hasBackup ? '改用备用模型' : '这一镜算失败，可修改后重试';
  return `云端暂未受理${what}，稍后自动重试；一直不行时${end}。`;
}

/** The cloud may answer by now, so only the error shows that it was too busy for the shot or for one of its references. */
function isRefusalOfBusyCloud(error: unknown): boolean {
  const { status = 0, preparationStatus = status, cause } = factsOf(error);
  return preparationStatus === 429 || preparationStatus >= 500 || (cause !== undefined && isRefusalOfBusyCloud(cause));
}

/** Notes why a shot wasn't sent. Returns true if the cloud was too busy and the shot should be tried again. */
export function mayTryAgain(shot: Shot, error: unknown): boolean {
  const place = nameOf(shot.automationReferences);
  if (!isRefusalOfBusyCloud(error)) {
    // The shot has failed for another reason, so the panel must not say that it waits for the cloud.
    refused.delete(place);
    return false;
  }
  const number = `第 ${shot.automationReferences?.shotIndex} 镜`;
  // Another page may have sent the shot, so it must not get another task. And no model has refused it yet.
  if (shot.isBeingLookedUp) {
    refused.delete(place);
    noteRefusal(place).what = `${number}的核对请求`;
    return true;
  }
  const { assetId, referenceIndex } = factsOf(error);
  const reference = referenceIndex ? [...shot.images, ...shot.media].find(item => item.assetId === assetId) : undefined;
  const ofShot = noteRefusal(place);
  const ofPart = noteRefusal((reference ? assetId : shot.options.model) ?? place);
  ofShot.othersPass ||= ofPart.othersPass;
  ofShot.what = reference ? `${number}的参考素材“${reference.name}”` : number;
  // The backup model would need the same references.
  ofShot.hasBackup = !reference && window.DaveduBatchRunner?.hasBackup(shot) === true;

  const isAtFault = [ofShot, ofPart].some(({ othersPass, lastedMs }) => othersPass && lastedMs > PATIENCE_MS);
  const busyPatienceMs = ofPart.busyPatienceMs * (ofShot.hasBackup ? 1 : BUSY_FACTOR);
  if (isAtFault || ofPart.lastedMs > busyPatienceMs) {
    if (!isAtFault) ofPart.busyPatienceMs *= BUSY_FACTOR;
    // The backup model gets tries of its own.
    refused.delete(place);
    return false;
  }
  // If the cloud has accepted no shot for a while, it is busy, and all shots wait.
  if (noteRefusal(ANY).lastedMs > RETRY_MS) void waitForCloud('busy', RETRY_MS);
  return true;
}
