/**
 * Binds each paid video to its project before the request leaves, and learns from the cloud's replies what became of it. So the
 * video is saved in its project even if the page that ordered it was closed long ago.
 */
import { peekJson } from '../../road/whole-response.ts';
import { isDeepStrictEqual } from 'node:util';
import { matchesOwner } from '../../road/owner-guard.ts';
import { HEADER_NAMES, inClass, resourceOf, urlOf } from '../../rules/cloud-paths.ts';
import { Failure } from '../../rules/failure.ts';
import { fieldOf } from '../../rules/task-reply.ts';
import { objectOf, own, setOwn, stringOf } from '../../rules/records.ts';
import { removeLeftovers } from '../leftovers.ts';
import type { KnownProject } from '../media-library.ts';
import { preparationStep, withStatus } from '../preparation.ts';
import { validId } from '../storage.ts';
import type { JournalStep, TaskJournal } from './journal.ts';
import type { LocalResults } from './local-results.ts';
import { lookupPath, readNetwork } from './network.ts';
import { applyStatus, attachTask, type LocalResultRow, newBinding, rowOf, taskIdOf } from './rows.ts';
import { schedule } from './scheduler.ts';

const refused = (message: string, status = 400) => new Failure(message, { status });

/** Finds an active project. With `task`, also a removed one that this task was bound to before. */
export async function knownProject(local: LocalResults, owner: string, projectId: unknown, task?: string): Promise<KnownProject> {
  const { library } = local;
  library.assertOwner(owner);
  if (!validId(projectId)) throw refused('请先创建或选择一个项目');
  const retired = task === undefined ? undefined : await library.getResultProject?.(owner, projectId, task);
  const project = retired ?? (await library.getProject?.(owner, projectId));
  library.assertOwner(owner);
  if (!project) throw refused('项目不存在或已移除，请先打开有效项目', 404);
  return project;
}

// Before a submission leaves

/** True if the request orders a video. Text analysis uses the chat path too, but it makes nothing that could be saved. */
function asksForVideo(request: Request, body: unknown): boolean {
  if (!urlOf(request).pathname.endsWith('/chat/completions')) return true;
  const fields = objectOf(body);
  return [fields, objectOf(fields['parameters'])].some(({ duration, ratio }) => Boolean(duration && ratio));
}

const BIND_WITHIN_MS = 15_000;
const DATED_KEY = /^(?:web|canvas):j2:(\d{13}):[A-Za-z0-9-]{8,80}$/;
const MAX_KEY_AGE_MS = 82_800_000;

/** For a damaged journal. True if the key can't be in it: the key was made in this run, and the cloud has never seen it. */
async function isNewKey(local: LocalResults, owner: string, key: string, signal: AbortSignal): Promise<boolean> {
  const madeAt = Number(DATED_KEY.exec(key)?.[1] ?? Number.NaN);
  const age = Date.now() - madeAt;
  if (!(madeAt >= local.startedAt && age >= 0 && age <= MAX_KEY_AGE_MS)) return false;
  const limit = AbortSignal.any([signal, AbortSignal.timeout(BIND_WITHIN_MS)]);
  const answer = await readNetwork(local, owner, lookupPath(key), limit).catch(error => {
    const { status } = objectOf(error);
    throw error instanceof Error && typeof status === 'number' ? withStatus(error, status) : error;
  });
  const { ok, state } = objectOf(answer);
  return ok === true && state === 'not_found' && !taskIdOf(answer);
}

export async function bindSubmission(local: LocalResults, request: Request, body: unknown): Promise<void> {
  const { library } = local;
  if (urlOf(request).origin !== library.origin || !inClass(request, 'videoSubmission') || !asksForVideo(request, body)) return;
  const owner = library.getOwner();
  if (!matchesOwner(request, owner, false)) throw refused('账号已切换', 409);
  const fields = objectOf(body);
  const findProject = () => preparationStep('local_project_read', () => knownProject(local, owner, fields['projectId']));
  await findProject();

  const key = request.headers.get(HEADER_NAMES.idempotencyKey) || stringOf(fields['idempotencyKey']) || stringOf(fields['jobId']);
  if (!key || key.length > 256) throw refused('视频提交缺少固定任务编号，请刷新后重试');
  const journal = await preparationStep('local_record_read', () => local.snapshot(owner));
  if (journal.isolated && !own(journal.data.bindings, key))
    await preparationStep('cloud_submission_lookup', async () => {
      if (!(await isNewKey(local, owner, key, request.signal)))
        throw refused('原请求状态需要核对，请保留原任务并使用重新查询', 409);
    });

  const step: JournalStep = (stage, run) => preparationStep(stage, run);
  await local.mutate(
    owner,
    async ({ bindings }) => {
      // Check again: the project may have been removed while this waited in the queue.
      const project = await findProject();
      const bound = own(bindings, key);
      if (bound && bound.projectId !== project.id) throw refused('同一视频任务不能改存到其他项目', 409);
      if (!bound) setOwn(bindings, key, { ...newBinding(key, project, body), nextAt: Date.now() + BIND_WITHIN_MS });
    },
    step,
  );
  schedule(local, BIND_WITHIN_MS);
}

// When a reply arrives

interface JournalUpdate {
  changesJournal(data: TaskJournal): boolean;
  apply(data: TaskJournal): void;
}

function changesRow(row: LocalResultRow | undefined, reply: unknown): boolean {
  const after = row && { ...row };
  applyStatus(after, reply);
  return !isDeepStrictEqual(after, row);
}

/** Connects a submission to its task. `reply` is the cloud's reply to the submission, or to a lookup by its key. */
const submitted = (key: string, reply: unknown): JournalUpdate => ({
  changesJournal({ results, bindings }) {
    const binding = own(bindings, key);
    const task = taskIdOf(reply);
    const known = rowOf({ results, bindings }, task);
    return binding !== undefined && validId(task) && (!known || binding.taskId !== task || changesRow(known, reply));
  },
  apply(data) {
    const binding = own(data.bindings, key);
    if (binding) applyStatus(attachTask(data, binding, taskIdOf(reply)), reply);
  },
});

/** Updates the tasks that the journal already follows with the state that the cloud reports. */
function reported(tasks: readonly (readonly [id: string, reply: unknown])[]): JournalUpdate {
  const followed = (data: TaskJournal) =>
    tasks.flatMap(([id, reply]) => {
      const row = rowOf(data, id);
      return row?.protocol === 2 ? [{ row, reply }] : [];
    });
  return {
    changesJournal: data => followed(data).some(({ row, reply }) => changesRow(row, reply)),
    apply(data) {
      for (const { row, reply } of followed(data)) applyStatus(row, reply);
    },
  };
}

function journalUpdateFor(request: Request, url: URL): ((reply: unknown) => JournalUpdate) | undefined {
  if (inClass(request, 'videoSubmission'))
    return reply => submitted(request.headers.get(HEADER_NAMES.idempotencyKey) ?? '', reply);
  if (url.pathname === '/api/user/video-submission') return reply => submitted(url.searchParams.get('key') ?? '', reply);
  const task = resourceOf(url, url.origin);
  if (task?.kind === 'siteTask' || task?.kind === 'openTask') return reply => reported([[task.id, reply]]);
  if (url.pathname !== '/api/user/tasks') return undefined;
  return reply => {
    const { data } = objectOf(reply);
    const tasks = fieldOf(reply, 'tasks') ?? data;
    return reported((Array.isArray(tasks) ? tasks : []).map(one => [taskIdOf(one), one]));
  };
}

export async function observe(local: LocalResults, request: Request, reply: Response, owner: string): Promise<void> {
  const { library } = local;
  if (local.closed || !owner || owner !== library.getOwner()) return;
  if (!reply.ok || !reply.headers.get('content-type')?.includes('json')) return;
  const url = urlOf(request);
  if (url.origin !== library.origin) return;
  const upscales = request.method === 'GET' && url.pathname === '/api/user/video-upscales';
  const updateOf = journalUpdateFor(request, url);
  if (!upscales && !updateOf) return;

  // Copy the reply before waiting for anything: once the page has read it, it can't be copied any more.
  const body = await peekJson(reply);
  if (body === undefined || local.closed) return;
  const update = updateJournal(local, owner, body, updateOf).finally(() => local.journalUpdates.delete(update));
  local.journalUpdates.add(update);
  return update;
}

async function updateJournal(
  local: LocalResults,
  owner: string,
  body: unknown,
  getUpdate: ((reply: unknown) => JournalUpdate) | undefined,
) {
  local.library.assertOwner(owner);
  if (!getUpdate) {
    const { ok, jobs, optionalJobs } = objectOf(body);
    if (ok !== true || !Array.isArray(jobs)) return;
    await local.observeUpscales(owner, jobs);
    return local.observeOptionalUpscales(owner, Array.isArray(optionalJobs) ? optionalJobs : []);
  }
  const { changesJournal, apply } = getUpdate(body);
  if (changesJournal((await local.snapshot(owner)).data)) await local.mutate(owner, apply);
  schedule(local);
}

/** Runs after each check of the session. Continues what an exit or a lost connection has interrupted. */
export async function recover(local: LocalResults, owner: string): Promise<void> {
  if (local.closed || !owner) return;
  local.library.assertOwner(owner);
  if (local.running && local.running.owner !== owner) local.running.cancel();
  const first = !local.recoveredOwners.has(owner);
  local.recoveredOwners.add(owner);
  // This also loads a large catalog now, before the user opens the library.
  if (first) removeLeftovers(local.library, owner).catch(() => {});
  try {
    await local.mutate(owner, data => {
      for (const row of Object.values(data.results)) {
        if (row.protocol !== 2) continue;
        if (row.state === 'saving' && !local.running) Object.assign(row, { state: 'queued', nextAt: 0 });
        // After a start the connection may be better, so try again. A full disk or a damaged record is still the same.
        if (first && row.state === 'error' && !/^(?:disk|record)_/.test(row.saveFailure?.reason ?? '')) retryNow(row);
        if (!row.upscaleSourceTaskId || row.optionalUpscaleId) continue;
        const parent = rowOf(data, row.upscaleSourceTaskId);
        const attempt = row.upscaleAttempt ?? 0;
        if (!parent || (parent.upscale && parent.upscale.attempt >= attempt)) continue;
        parent.primaryResultId = row.id;
        parent.upscale = { status: 'succeeded', attempt, resolution: '', error: '' };
      }
    });
  } catch (error) {
    if (first) local.recoveredOwners.delete(owner);
    throw error;
  }
  schedule(local);
}

/** Makes the row due immediately, as if it had never failed. */
export function retryNow(row: LocalResultRow): void {
  Object.assign(row, { state: row.completed ? 'queued' : 'waiting', nextAt: 0, attempts: 0, error: '' });
  delete row.saveFailure;
}
