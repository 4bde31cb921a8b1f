/**
 * Saves the video of one journal row in the project's folder. A new file is named with the number that the user sees. If the
 * video can't be saved, the row notes the failure, and the program tries again later. It gives up if the task is gone or has
 * failed, or if the video is in the trash.
 */
import { objectOf, own } from '../../rules/records.ts';
import { SaveError, type SaveFailure, type SaveStage, saveFailure } from '../../rules/save-failures.ts';
import { backOff } from '../../rules/waits.ts';
import { cleanTaskNo } from '../../rules/work-numbers.ts';
import { cloudRequest } from '../api.ts';
import type { LocalResults } from './local-results.ts';
import { readNetwork, upscalesPath } from './network.ts';
import { applyStatus, type LocalResultRow, never } from './rows.ts';

const POLL_AGAIN_MS = 15_000;
const MAX_RETRY_SECONDS = 300;
const DISK_TRIES = 5;
const DISK_AGAIN_MS = 1_800_000;

const ENDED = ['saved', 'discarded', 'expired', 'generation_failed'];
const OPTIONAL_UPSCALE_NAME = /^超分\d{1,12}(?:\(\d{1,6}\))?(?:-\d{1,6})?$/;

/** Returns the video's number, which becomes its file name, or '' if it has none. */
function numberedName(row: LocalResultRow): string {
  if (!row.optionalUpscaleId) return row.workNo || cleanTaskNo(row.taskNo);
  const name = row.workNo || row.name;
  return OPTIONAL_UPSCALE_NAME.test(name) ? name : '';
}

function nextTry(failure: SaveFailure, attempts: number, retryAfter: number): number {
  if (retryAfter > 0) return Date.now() + Math.min(retryAfter, MAX_RETRY_SECONDS) * 1000;
  const disk = /^(?:disk|record)_/.test(failure.reason);
  return Date.now() + (disk && attempts > DISK_TRIES ? DISK_AGAIN_MS : backOff.save(attempts));
}

export async function processRow(
  local: LocalResults,
  owner: string,
  id: string,
  signal: AbortSignal,
  options: { lookupOnly?: boolean } = {},
): Promise<void> {
  const { library } = local;
  const began = Date.now();
  let stage: SaveStage = 'lookup_task';
  let transferring = false;
  const read = async () => own((await local.snapshot(owner)).data.results, id);
  const change = (fields: Partial<LocalResultRow>, unless: readonly string[] = ['discarded']) =>
    local.mutate(owner, ({ results }) => {
      const row = own(results, id);
      if (row && !unless.includes(row.state)) Object.assign(row, fields);
    });

  /** Returns true if this video is the one to save. If the cloud upscales it, the upscaled one is saved instead. */
  const isFinalVideo = async ({ taskId }: LocalResultRow): Promise<boolean> => {
    stage = 'check_delivery';
    const answer = objectOf(await readNetwork(local, owner, upscalesPath([taskId]), signal));
    const { ok, jobs, inactiveIds } = answer;
    if (ok !== true || !Array.isArray(jobs)) throw new SaveError('暂时无法确认最终成片');
    const inactive: unknown[] = Array.isArray(inactiveIds) ? inactiveIds : [];
    await local.observeUpscales(owner, jobs, [taskId], inactive);
    if (jobs.some(job => objectOf(job)['taskId'] === taskId)) {
      await change({ state: 'upscale_waiting', nextAt: Date.now() + POLL_AGAIN_MS }, ['saved', 'discarded']);
      return false;
    }
    if (!inactive.includes(taskId)) throw new SaveError('最终成片尚未确定');
    return true;
  };

  try {
    // Every write of the journal assigns missing work numbers. The video is saved under its number, so this comes first.
    await local.mutate(owner, () => {});
    let row = await read();
    if (row?.protocol !== 2 || ENDED.includes(row.state)) return;
    const project = await local.knownProject(owner, row.projectId, row.upscaleSourceTaskId || row.taskId);
    if (signal.aborted) return;

    if (!row.completed) {
      const answer = await readNetwork(local, owner, `/api/derodo/v1/videos/${encodeURIComponent(row.taskId)}`, signal);
      await local.mutate(owner, ({ results }) => {
        const now = own(results, id);
        if (!now) return;
        applyStatus(now, answer);
        now.nextAt = now.state === 'queued' ? 0 : Date.now() + POLL_AGAIN_MS;
      });
      row = await read();
      if (!row?.completed || row.state === 'generation_failed') return;
    }
    if (options.lookupOnly) return;

    const checked = row.upscaleSourceTaskId || (row.upscaleDone && !row.upscale);
    if (!checked && !(await isFinalVideo(row))) return;

    stage = 'prepare_file';
    await change({ state: 'saving' });
    row = await read();
    if (!row || row.state === 'discarded') return;
    const catalog = await library.snapshot(owner);
    if (catalog.removed?.includes(id)) return void (await change({ state: 'discarded' }));

    transferring = true;
    const { taskId, upscaleSourceTaskId, optionalUpscaleId } = row;
    const saved = await library.saveResult(
      owner,
      {
        id,
        projectId: project.id,
        taskId,
        name: row.workNo || cleanTaskNo(row.taskNo) || row.name,
        ...(upscaleSourceTaskId && { _upscaleSourceTaskId: upscaleSourceTaskId }),
        ...(optionalUpscaleId && { _optionalUpscaleId: optionalUpscaleId }),
      },
      cloudRequest(library, owner, '/', signal),
    );

    stage = 'record_result';
    library.assertOwner(owner);
    if (signal.aborted) return;
    const assetId = saved.asset?.id;
    if (!assetId) throw new SaveError('未收到本地素材编号');
    row = await read();
    if (!row) return;
    // Only a new file gets its number as name. A video that was reported as saved before, or that the user has renamed, keeps its
    // name: other programs may use its path. If the program stopped after storing the file, the file still gets its number now.
    const isNew = !own(catalog.assets, id) || (!row.savedAt && saved.asset.version === 1);
    const name = numberedName(row);
    if (isNew && name) await library.renameAsset(owner, assetId, name, { taskNumberFilename: true });

    const namedAs = row.taskNo;
    await local.mutate(owner, ({ results }) => {
      const now = own(results, id);
      if (!now || now.state === 'discarded') return;
      const numberPending = Boolean(now.taskNo) && now.taskNo !== namedAs;
      Object.assign(now, { state: 'saved', assetId, numberPending, error: '', nextAt: 0, attempts: 0, savedAt: Date.now() });
      delete now.saveFailure;
      delete now.unavailableReason;
    });
    void local.acknowledge().catch(() => {});
  } catch (error) {
    if (local.closed || signal.aborted || library.getOwner() !== owner) return;
    if (transferring) local.updateSaveFailures++;
    const failure = saveFailure(error, stage);
    const { unavailable, unavailableReason, retryAfter } = objectOf(error);
    await local.mutate(owner, ({ results }) => {
      const row = own(results, id);
      // While this lookup ran, a page may have learned that the video is finished. Then it doesn't matter that the lookup failed.
      if (!row || row.state === 'discarded' || (options.lookupOnly && row.completed)) return;
      const { message, ...noted } = failure;
      const attempt = row.attempts + 1;
      library.reportVideoSave({
        taskId: row.taskId,
        outcome: 'failed',
        ...failure,
        attempt,
        elapsedMs: Date.now() - began,
      });
      Object.assign(row, {
        attempts: attempt,
        state: unavailable === true ? 'expired' : 'error',
        error: message,
        saveFailure: noted,
        unavailableReason: unavailable === true ? String(unavailableReason || 'unavailable') : '',
        nextAt: unavailable === true ? never : nextTry(failure, attempt, Number(retryAfter) || 0),
      });
    });
  }
}
