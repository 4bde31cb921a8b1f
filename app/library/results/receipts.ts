/**
 * Tells the cloud that a video is safe on the user's disk, after reading the whole file there once more. The cloud keeps its own
 * copy. A failed attempt is repeated later.
 */
import { lstat } from 'node:fs/promises';
import { isDeepStrictEqual } from 'node:util';
import { objectOf, own } from '../../rules/records.ts';
import { backOff } from '../../rules/waits.ts';
import type { Catalog, LibraryAsset } from '../asset.ts';
import { versionOf } from '../content.ts';
import { validateMp4File } from '../mp4.ts';
import { hashFile } from '../proved-file.ts';
import type { TaskJournal } from './journal.ts';
import type { LocalResults } from './local-results.ts';
import { readNetwork } from './network.ts';
import { type LocalResultRow, rowOf, type SaveReceipt } from './rows.ts';

/**
 * Bounds a whole run, not one row. When the time is up, `active` throws and the run ends; the row
 * being handled then keeps its old receipt state, because the end of a run isn't counted as a
 * failed attempt.
 */
const RUN_MS = 60_000;
const RUN_AGAIN_MS = 30_000;
/**
 * Rows beyond the limit wait for the next run, which is scheduled as long as some row still needs
 * a receipt.
 */
const MAX_ROWS = 2;

/** Only the final video needs a receipt: the original, or an upscaled video that replaces it. */
const needsReceipt = (row: LocalResultRow | undefined): row is LocalResultRow =>
  row?.protocol === 2 &&
  row.state === 'saved' &&
  !row.sourceOnly &&
  !row.primaryResultId &&
  !row.optionalUpscaleId &&
  row.poolSaveReceipt?.state !== 'confirmed' &&
  row.poolSaveReceipt?.state !== 'not_required';

/** The current row. Fails if the receipt no longer fits it. */
function currentRow(data: TaskJournal, { id, taskId, upscaleSourceTaskId }: LocalResultRow): LocalResultRow {
  const row = own(data.results, id);
  // An upscaled video is the final one only if the row of its original points back to it through
  // `primaryResultId`.
  const final = !upscaleSourceTaskId || rowOf(data, upscaleSourceTaskId)?.primaryResultId === id;
  if (!needsReceipt(row) || row.taskId !== taskId || !final) throw new Error('The result has changed');
  return row;
}

function currentAsset(catalog: Readonly<Catalog>, row: LocalResultRow): LibraryAsset {
  const id = row.assetId || row.id;
  const asset = own(catalog.assets, id);
  if (!asset || catalog.removed?.includes(id) || asset.taskId !== row.taskId || asset.projectId !== row.projectId)
    throw new Error('The asset has changed');
  return asset;
}

/** Returns a text that changes when the file is replaced or written to. */
async function identity(path: string): Promise<string> {
  // `mtimeNs` exists only with `bigint: true`. `lstat` describes a link itself and not its target,
  // so a link put in place of the file changes the text as well.
  const { ino, size, mtimeNs } = await lstat(path, { bigint: true });
  return [ino, size, mtimeNs].join('|');
}

async function acknowledge(local: LocalResults, owner: string, seen: LocalResultRow, signal: AbortSignal, active: () => void) {
  const { library } = local;
  // `fits` is asked inside `mutate`, on the row as it is at that moment. If the row is gone or no
  // longer fits, nothing is written.
  const note = (receipt: SaveReceipt, fits: (row: LocalResultRow) => boolean) =>
    local.mutate(owner, ({ results }) => {
      const row = own(results, seen.id);
      if (row && fits(row)) row.poolSaveReceipt = receipt;
    });
  const path = `/api/user/tasks/${encodeURIComponent(seen.upscaleSourceTaskId || seen.taskId)}/local-receipt`;

  const { ok, eligible, savedTaskId } = objectOf(await readNetwork(local, owner, path, signal));
  active();
  if (ok !== true || typeof eligible !== 'boolean') throw new Error('Invalid receipt reply');
  // `not_required` is final: `needsReceipt` turns such a row away in later runs.
  if (!eligible) return note({ state: 'not_required', at: Date.now() }, needsReceipt);
  if (savedTaskId !== seen.taskId) throw new Error('Another video is the final one');

  // The row in `seen` was read before the request, so the journal and the catalog are read again
  // before the file is trusted.
  const row = currentRow((await local.snapshot(owner)).data, seen);
  const catalog = await library.snapshot(owner);
  const asset = currentAsset(catalog, row);
  const record = versionOf(asset, asset.version);
  // The defaults let a missing size or hash fail the check on the next line, where 0 and an empty
  // text are both refused.
  const { size = 0, contentHash = '' } = record ?? {};
  if (!record || !Number.isInteger(size) || size <= 0 || !/^[0-9a-f]{64}$/.test(contentHash)) throw new Error('No proven file');
  const file = await library.resolveRecord(owner, record, asset, catalog);
  // Taken before the hashing. A write during or after the hashing then shows up as a different
  // identity in the write queue, without reading the whole file a second time there.
  const before = await identity(file);
  const stored = await hashFile(file, { signal, active });
  if (stored.size !== size || stored.sha256 !== contentHash) throw new Error('The file has changed');
  if (record.mimeType === 'video/mp4') await validateMp4File(file, size);
  active();

  // Send the receipt inside the write queue: the file can't be trashed between the last check and the sending. Wait for the
  // answer outside, so that it holds up no other change.
  const { answer } = await library.exclusive(async () => {
    active();
    const now = currentRow((await local.snapshot(owner)).data, row);
    const asset = currentAsset(await library.snapshot(owner), now);
    if (now.assetId !== row.assetId || !isDeepStrictEqual(versionOf(asset, asset.version), record))
      throw new Error('The asset has changed');
    if ((await identity(file)) !== before) throw new Error('The file has changed');
    active();
    const body = { saved: true, preserveCloudCopy: true, savedTaskId: row.taskId, bytes: size, sha256: contentHash };
    // Not awaited here. It is returned inside an object, because an async function that returns a
    // bare promise waits for it, and the queue would be held until the cloud answers.
    const answer = readNetwork(local, owner, path, signal, { method: 'POST', body });
    // Keeps an early failure from counting as an unhandled rejection. The same error still reaches
    // the `await` below.
    answer.catch(() => {});
    return { answer };
  });
  const reply = objectOf(await answer);
  active();
  const taken = reply['ok'] === true && reply['poolAcknowledged'] === true && reply['cloudCopyRemoved'] === false;
  if (!taken || reply['savedTaskId'] !== row.taskId) throw new Error('The receipt was not taken');
  const confirmed: SaveReceipt = { state: 'confirmed', at: Date.now(), bytes: size, sha256: contentHash };
  await note(confirmed, ({ state, taskId }) => state === 'saved' && taskId === row.taskId);
}

async function run(local: LocalResults, owner: string, signal: AbortSignal): Promise<void> {
  const isActive = () => !signal.aborted && !local.closed && !local.pausedForUpdate && local.library.getOwner() === owner;
  const active = () => {
    // An aborted signal gives its own reason. The other error is for a closed or paused program,
    // or a changed account.
    if (!isActive()) throw signal.reason ?? new Error('The receipt run has ended');
  };
  const { data } = await local.snapshot(owner);
  const now = Date.now();
  // Takes the newest videos first, and leaves out rows whose next attempt isn't due yet.
  const rows = Object.values(data.results)
    .filter(row => needsReceipt(row) && !(row.poolSaveReceipt?.state === 'pending' && row.poolSaveReceipt.nextAt > now))
    .sort((a, b) => (b.savedAt ?? 0) - (a.savedAt ?? 0))
    .slice(0, MAX_ROWS);
  for (const row of rows) {
    active();
    try {
      await acknowledge(local, owner, row, signal, active);
    } catch {
      // If the run itself has ended, this throws again and the row isn't marked as failed.
      active();
      await local.mutate(owner, ({ results }) => {
        const failed = own(results, row.id);
        if (!needsReceipt(failed)) return;
        // Counts on from the last pending receipt: the first failure gives 0 + 1 = 1, and a row
        // with 2 attempts gets 3.
        const attempts = (failed.poolSaveReceipt?.state === 'pending' ? failed.poolSaveReceipt.attempts : 0) + 1;
        const nextAt = Date.now() + backOff.receipt(attempts);
        failed.poolSaveReceipt = { state: 'pending', attempts, nextAt, message: '本地视频保留，号池保存确认待重试' };
      });
    }
  }
}

/** Sends the receipts of the signed-in account. If a run is already doing this, waits for that one. */
export function acknowledgeSavedPoolVideos(local: LocalResults): Promise<void> {
  const { library } = local;
  const owner = library.getOwner();
  if (!local.allowReceipts || local.closed || local.pausedForUpdate || !owner) return Promise.resolve();
  const running = local.receipts;
  if (running) {
    // A run for another account is stopped, but this call starts none for the new account. The
    // timer set after the old run does that.
    if (running.owner !== owner) running.controller.abort();
    return running.promise;
  }
  clearTimeout(local.receiptTimer);
  const controller = new AbortController();
  const promise = run(local, owner, AbortSignal.any([controller.signal, AbortSignal.timeout(RUN_MS)])).finally(async () => {
    controller.abort();
    // Cleared before the snapshot is awaited, so another call may start a run in the meantime.
    // That is why `local.receipts` is checked again before the timer is set.
    local.receipts = undefined;
    const next = library.getOwner();
    if (local.closed || local.pausedForUpdate || !next) return;
    const { data } = await local.snapshot(next);
    if (local.closed || local.pausedForUpdate || local.receipts || !Object.values(data.results).some(needsReceipt)) return;
    clearTimeout(local.receiptTimer);
    local.receiptTimer = setTimeout(() => void local.acknowledge().catch(() => {}), RUN_AGAIN_MS);
    // The waiting timer alone doesn't keep the process running.
    local.receiptTimer.unref();
  });
  // There is no `await` between the check for a running run and this line, so two calls can't both
  // start one.
  local.receipts = { owner, controller, promise };
  return promise;
}
