// Reads and writes the stored records of batches. Two video pages may use the same records: one in the workspace, and one inside
// the script workbench. If a page wrote back an older copy, submitted shots would look unsubmitted and be paid for again.
import { Failure } from '../../../../rules/failure.ts';
import { isObject, objectOf, stringOf } from '../../../../rules/records.ts';
import { storedKeys } from '../../../../rules/stored-keys.ts';
import { stored } from '../../../kit/stored.ts';
import { type BatchControl, type BatchRecord, completeBatch, replaceShotTask, taskIdsOf } from './batch.ts';

function parsed(text: string): Record<string, unknown> {
  try {
    return objectOf(JSON.parse(text));
  } catch {
    return {};
  }
}

function write(key: string, text: string): void {
  if (!stored(key).set(text)) throw new Failure('本机存储空间不足或无法写入，批次未保存，原记录已保留');
}

/** A record that can't be read counts as not running. */
export const readControl = (owner: string, batchId: string): BatchControl =>
  parsed(stored(storedKeys.batchControl(owner, batchId)).get());

/** Changes the record as it is stored now, so that the fallback attempts of other pages are kept. */
export function changeControl(owner: string, batchId: string, change: BatchControl): void {
  const control = readControl(owner, batchId);
  const attempts = change.fallbackAttempts && { fallbackAttempts: { ...control.fallbackAttempts, ...change.fallbackAttempts } };
  write(storedKeys.batchControl(owner, batchId), JSON.stringify({ ...control, ...change, ...attempts }));
}

/**
 * Stops all other batches of the project from sending anything more automatically. The given batch may hold the same shots, and
 * they would be paid for twice.
 */
export function stopOtherBatches({ owner, projectId, id: next }: BatchRecord): void {
  const prefix = storedKeys.batchControl(owner, '');
  const replacement = crypto.randomUUID();
  for (const key of Object.keys(localStorage)) {
    const id = key.slice(prefix.length);
    if (key.startsWith(prefix) && id !== next && readControl(owner, id).projectId === projectId)
      changeControl(owner, id, { running: false, replacement });
  }
}

let lastRead = { text: '', id: '' };

/**
 * The id of the project's current batch: the one that the panel shows and can continue. Every waiting card asks for it at each
 * redraw, so the record is parsed only when it has changed.
 */
export function currentBatchId(owner: string, projectId: string): string {
  const text = stored(storedKeys.batch(owner, projectId)).get();
  if (text !== lastRead.text) lastRead = { text, id: stringOf(parsed(text).id) };
  return lastRead.id;
}

/** Marks tasks as given up: they get no fallback any more, and their shots may get other tasks. */
export const giveUpTasks = (owner: string, batchId: string, localIds: readonly string[], deleted = false): void =>
  changeControl(owner, batchId, {
    fallbackAttempts: Object.fromEntries(localIds.map(id => [id, { status: 'manual-retry', deleted }])),
  });

/** Stores an archive copy. Only the project's newest one is kept, because drafts and task keys need the same limited space. */
export function archiveBatch(batch: BatchRecord): void {
  const { owner, projectId, id } = batch;
  const prefix = storedKeys.batchArchive(owner, projectId, '');
  for (const key of Object.keys(localStorage)) if (key.startsWith(prefix)) stored(key).remove();
  write(storedKeys.batchArchive(owner, projectId, id), JSON.stringify(batch));
}

/**
 * Copies into `own` the tasks that only `other` knows, and the run that was started last. Returns false, and changes nothing, if
 * `other` has a submitted shot that `own` lacks.
 */
function mergeTasks(own: BatchRecord, other: BatchRecord): boolean {
  const shots = new Map(own.shots.map(shot => [shot.id, shot]));
  const submitted = other.shots.filter(shot => taskIdsOf(shot).length);
  if (!submitted.every(({ id }) => shots.has(id))) return false;
  for (const { id, taskId, history = [] } of submitted) {
    const shot = shots.get(id);
    if (!shot) continue;
    const known = new Set(taskIdsOf(shot));
    if (taskId && !known.has(taskId)) replaceShotTask(shot, taskId);
    const earlier = history.filter(one => !known.has(one));
    if (earlier.length) shot.history = [...(shot.history ?? []), ...earlier];
  }
  // Keep the newer run: an older one would continue with shots that the user has since left out.
  const { execution, settings } = other;
  if ((execution?.startedAt ?? 0) > (own.execution?.startedAt ?? 0)) Object.assign(own, { execution, settings });
  return true;
}

/** Takes over what the user has changed in the other page since `before`, except fields that were changed here too. */
function mergeEdits<T extends object>(own: T, other: T, before: T | undefined, fields: readonly (keyof T)[]): void {
  if (!before) return;
  for (const field of fields) {
    const [mine, theirs, first] = [own, other, before].map(one => JSON.stringify(one[field]));
    if (mine === first && theirs !== first) own[field] = other[field];
  }
}

function mergeAllEdits(own: BatchRecord, other: BatchRecord, before: BatchRecord | undefined): void {
  mergeEdits(own, other, before, ['voiceRoles', 'fallbackModel', 'fallbackResolution']);
  // A document that was uploaded, or markers that were changed, but without a new split yet.
  mergeEdits(own, other, before, ['source', 'fileLabel', 'studioTransferId', 'dirty']);
  mergeEdits(own, other, before, ['startMarker', 'endMarker', 'markerPosition', 'rulesBefore']);
  const [others, earlier] = [other, before].map(batch => new Map(batch?.shots.map(shot => [shot.id, shot])));
  const fields = ['text', 'selection', 'original', 'taskEdit', 'styleRef'] as const;
  for (const shot of own.shots) mergeEdits(shot, others?.get(shot.id) ?? shot, earlier?.get(shot.id), fields);
}

const shotIds = (batch: BatchRecord) => batch.shots.map(({ id }) => id).join();

/** One page's copy of the batch of an account and project. */
export class StoredBatch {
  batch: BatchRecord;
  private readonly key: string;
  /** The stored text as this page last read or wrote it. */
  private storedText: string;
  /** This page's batch as text, from the time when `storedText` was read or written. An unchanged batch isn't written again. */
  private ownText: string;

  /** `fresh` names the account and project, and is used if their record is missing or unusable. */
  constructor(private readonly fresh: BatchRecord) {
    this.key = storedKeys.batch(fresh.owner, fresh.projectId);
    this.storedText = stored(this.key).get();
    this.batch = this.recordOf(this.storedText) ?? fresh;
    this.ownText = JSON.stringify(this.batch);
  }

  private recordOf(text: string): BatchRecord | undefined {
    const record = parsed(text);
    const { owner, projectId } = this.fresh;
    const isUsable =
      record.owner === owner && record.projectId === projectId && Array.isArray(record.shots) && record.shots.every(isObject);
    return isUsable ? completeBatch(record, this.fresh) : undefined;
  }

  /**
   * Takes over what another page has written. If that is another batch, or the same batch with its text split again, it replaces
   * this page's batch, and the result is false.
   */
  sync(): boolean {
    const text = stored(this.key).get();
    if (text === this.storedText) return true;
    this.storedText = text;
    const other = this.recordOf(text);
    if (!other) {
      this.ownText = '';
      return true;
    }
    const wasUnchanged = JSON.stringify(this.batch) === this.ownText;
    // The answers of a reasoning model are paid for. So whichever batch stays keeps those of both pages.
    if (other.id === this.batch.id) {
      const { aiRequests } = this.batch;
      for (const [key, theirs] of Object.entries(other.aiRequests)) {
        const own = aiRequests[key];
        if (!own || own.failed || (theirs.result && !own.result)) aiRequests[key] = theirs;
      }
      other.aiRequests = aiRequests;
    }
    const isSubmitted = this.batch.shots.some(shot => taskIdsOf(shot).length);
    // While nothing is submitted, reading or splitting a document again changes the shots, but not the batch's id. If this page
    // then saves a small change, such as another backup model, it must not save its old shots, too.
    const isSplitAgain = (wasUnchanged || !isSubmitted) && shotIds(other) !== shotIds(this.batch);
    const isSame = other.id === this.batch.id && !isSplitAgain && mergeTasks(this.batch, other);
    if (isSame) mergeAllEdits(this.batch, other, this.recordOf(this.ownText));
    if (!isSame) this.batch = other;
    if (!isSame || wasUnchanged) this.ownText = JSON.stringify(this.batch);
    return isSame;
  }

  /** Returns false, and writes nothing, if another batch has replaced this one. */
  save(): boolean {
    if (!this.sync()) return false;
    const text = JSON.stringify(this.batch);
    if (text !== this.ownText) this.write(text);
    return true;
  }

  /** Changes to another batch. If that can't be stored, this page keeps the one it has. */
  replace(next: BatchRecord): void {
    this.write(JSON.stringify(next));
    this.batch = next;
    // A text that was uploaded, but not split yet, leaves the old shots in the batch.
    const keepsShots = next.dirty && next.shots.length > 0;
    // Without this, the script workbench would think that the batch still has its storyboard.
    if (!next.studioTransferId && !keepsShots) stored(storedKeys.studioBatchReceived(next.owner, next.projectId)).remove();
  }

  private write(text: string): void {
    write(this.key, text);
    this.storedText = this.ownText = text;
  }
}
