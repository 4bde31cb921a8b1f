// Answers the pages' requests about saved works: their lists, their pictures, and what the user does with them.
import { matchesOwner } from '../../road/owner-guard.ts';
import { WholeResponse } from '../../road/whole-response.ts';
import { userMessageOf } from '../../road/user-message.ts';
import { HEADER_NAMES, resourceOf, urlOf } from '../../rules/cloud-paths.ts';
import { Failure, refuse } from '../../rules/failure.ts';
import { isObject, type JsonObject, objectOf, own, setOwn, stringOf } from '../../rules/records.ts';
import { cleanTaskNo } from '../../rules/work-numbers.ts';
import { exclusiveFiles, type TrashConsent } from '../asset-changes.ts';
import { storedFile } from '../content.ts';
import { requestJson } from '../request-json.ts';
import { validId } from '../storage.ts';
import { knownProject, retryNow } from './bindings.ts';
import type { LocalResults } from './local-results.ts';
import { attachTask, newBinding, rowOf } from './rows.ts';
import { schedule } from './scheduler.ts';
import { accountSnapshot, projectSnapshot } from './snapshots.ts';

const refused = (message: string, status = 400) => new Failure(message, { status });
const DONE = { ok: true } as const;

/** Gives tasks the numbers that their cards already show. */
async function giveTaskNumbers(local: LocalResults, owner: string, tasks: unknown): Promise<object> {
  if (!Array.isArray(tasks) || !tasks.length || tasks.length > 200) throw refused('请选择有效的任务编号');
  // The map checks every task before the loop below changes a row. If the last of 200 tasks is
  // refused, the rows of the first 199 are still as they were.
  const saved = await local.mutate(owner, data => {
    const numbered = tasks.map(item => {
      const { taskId, projectId, taskNo } = objectOf(item);
      const row = rowOf(data, stringOf(taskId));
      const number = cleanTaskNo(taskNo);
      if (!number || row?.protocol !== 2 || row.projectId !== projectId) throw refused('任务或所属项目已变化', 409);
      // Sending the same number again passes, so a repeated request does no harm. A row that has
      // one number refuses another.
      if (row.taskNo && row.taskNo !== number) throw refused('任务已有固定编号', 409);
      return { row, number };
    });
    for (const { row, number } of numbered) {
      Object.assign(row, { taskNo: number, numberPending: true });
      // The binding has its own copy of the number, so both are changed together. A row without a
      // request key has no binding to look up.
      const binding = row.requestKey ? own(data.bindings, row.requestKey) : undefined;
      if (binding) binding.taskNo = number;
    }
    // Only ids leave this change. The next one looks each row up again, as it may be gone by then.
    return numbered.filter(({ row }) => row.state === 'saved').map(({ row }) => row.id);
  });
  // A saved file isn't renamed to its number, because other programs may use its path. So no number is pending for it.
  if (saved.length)
    await local.mutate(owner, ({ results }) => {
      for (const id of saved) {
        const row = own(results, id);
        if (row) row.numberPending = false;
      }
    });
  return DONE;
}

/** Binds a task to a project, if it belongs to none yet. */
async function bindTask(local: LocalResults, owner: string, body: JsonObject): Promise<object> {
  const { projectId, taskId } = body;
  // The result isn't used here. The project is looked up again inside the change, because it may
  // have changed during the waiting in between.
  await knownProject(local, owner, projectId);
  if (!validId(taskId)) throw refused('请选择有效的视频任务');
  // Without a request key the key comes from the task: task `abc` gets `manual:abc`. Binding it by
  // hand a second time therefore finds the first binding instead of making another.
  const key = stringOf(body['requestKey']) || `manual:${taskId}`;
  if (key.length > 256) throw refused('任务编号过长');
  await local.mutate(owner, async data => {
    const project = await knownProject(local, owner, projectId);
    let binding = own(data.bindings, key);
    // A key stays with its first project. The same project may ask again and reuses the binding.
    if (binding && binding.projectId !== project.id) throw refused('任务已绑定其他项目', 409);
    if (!binding) {
      binding = newBinding(key, project, body);
      setOwn(data.bindings, key, binding);
    }
    attachTask(data, binding, taskId);
  });
  schedule(local);
  return DONE;
}

/**
 * Skips rows that can't be retried without reporting them, so the answer is `ok` even if no row
 * changed. An unknown id is skipped by the same test, as its row is undefined.
 */
async function retry(local: LocalResults, owner: string, ids: readonly string[]): Promise<object> {
  await local.mutate(owner, ({ results }) => {
    for (const id of ids) {
      const row = own(results, id);
      if (row?.protocol !== 2 || ['saving', 'discarded', 'expired', 'generation_failed'].includes(row.state)) continue;
      retryNow(row);
      delete row.unavailableReason;
    }
  });
  schedule(local);
  return DONE;
}

/** Adds finished works to the library. They stay outside it until the user decides to keep them. */
const keep = ({ library }: LocalResults, owner: string, ids: readonly string[]): Promise<object> =>
  exclusiveFiles(library, owner, ids, async () => {
    // `answer` has checked the owner already, but the account may have changed while the request's
    // body was read and the files were waited for.
    library.assertOwner(owner);
    const catalog = await library.catalog(owner);
    for (const id of ids) {
      const asset = own(catalog.assets, id);
      if (!asset) throw refused('文件已变化，请刷新列表');
      // The result isn't used: if this throws, the call ends before the catalog is written, so
      // none of the chosen works is recorded as kept. A prompt skips this step.
      if (asset.kind !== 'prompt') await storedFile(library, owner, asset, asset.version, catalog);
      // Puts a new object in place of the entry. Where an entry's text is remembered by its
      // object, as in `record-pieces.ts`, a change in place would write the old text.
      setOwn(catalog.assets, id, { ...asset, inLibrary: true, reviewState: 'kept' });
    }
    await library.writeCatalog(owner, catalog);
    return DONE;
  });

/**
 * The library goes first, and only what it reports as deleted is marked in the results. If it
 * throws, no row changes.
 */
async function trash(local: LocalResults, owner: string, ids: string[], consent: TrashConsent): Promise<object> {
  const outcome = await local.library.trashAssets(owner, ids, consent);
  const deleted = new Set(outcome.deleted);
  await local.mutate(owner, ({ results }) => {
    // A row is matched by its asset's id, or by its own id if it has none. A row `r1` with asset
    // `a9` is discarded when `a9` was deleted.
    for (const row of Object.values(results)) if (deleted.has(row.assetId || row.id)) row.state = 'discarded';
  });
  return outcome;
}

/**
 * The two project actions come first because they bring their own fields instead of `ids`. At the
 * account's address they aren't recognized and end in a refusal like any unknown action.
 */
async function act(local: LocalResults, owner: string, body: JsonObject, ofProject: boolean): Promise<object> {
  const { library } = local;
  const { action, ids } = body;
  if (ofProject && action === 'task-numbers') return giveTaskNumbers(local, owner, body['tasks']);
  if (ofProject && action === 'bind') return bindTask(local, owner, body);

  // One invalid id, or 1001 ids, empties the whole choice, so an action never runs for just a part
  // of what was sent.
  const chosen = Array.isArray(ids) && ids.length <= 1000 && ids.every((id): id is string => validId(id)) ? ids : [];
  if (!chosen.length) throw refused('选择无效');
  switch (action) {
    case 'retry':
      return retry(local, owner, chosen);
    case 'keep':
      return keep(local, owner, chosen);
    case 'trash-check':
      // Goes to the library directly and not through `trash`, so no row is marked as discarded.
      return library.trashAssets(owner, chosen, { checkOnly: true });
    case 'trash':
      // Only a literal `true` counts as consent: the text "true" or a 1 doesn't.
      return trash(local, owner, chosen, {
        confirmReferenced: body['confirmReferenced'] === true,
        confirmUnreachable: body['confirmUnreachable'] === true,
      });
    case 'rename':
    case 'reveal':
      if (chosen.length !== 1) throw refused('请只选择一个文件');
      return action === 'rename' ? library.renameAsset(owner, chosen[0], body['name']) : library.revealAsset(owner, chosen[0]);
    default:
      throw refused('请通过下载按钮主动保存结果');
  }
}

async function answer(local: LocalResults, request: Request, url: URL, ofProject: boolean): Promise<Response> {
  const { library } = local;
  const { method } = request;
  const owner = library.getOwner();
  library.assertOwner(owner);
  if (!matchesOwner(request, owner, false)) throw refused('账号已切换');
  if (method === 'GET') {
    // Wait until the replies that pages have already got are in the journal. Otherwise the list could be out of date.
    await Promise.allSettled(local.journalUpdates);
    // The list changes as works are saved, so the browser must not keep a copy.
    const headers = { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' };
    if (!ofProject)
      return new WholeResponse(await accountSnapshot(local, owner, request.headers.get(HEADER_NAMES.knownList)), { headers });
    return Response.json(await projectSnapshot(local, owner, url.searchParams.get('projectId') ?? ''), { headers });
  }
  if (method !== 'POST') return new Response(null, { status: 405 });
  // A request that can change something has to pass this second owner check before its body is
  // read.
  if (!matchesOwner(request, owner, true)) throw refused('请刷新列表后重试');
  return Response.json(await act(local, owner, await requestJson(request), ofProject));
}

/** Answers with a picture of an image job, if this computer has it. A preview is a small version: pages refuse large previews. */
async function savedImage(local: LocalResults, request: Request, url: URL, imageId: string): Promise<Response | null> {
  const { library } = local;
  const owner = library.getOwner();
  if (!owner) return null;
  if (!matchesOwner(request, owner, false)) return refuse(409, '账号已切换');
  const catalog = await library.snapshot(owner);
  // Reading the catalog took time, so make sure that the account is still the same before a
  // picture of it is sent.
  library.assertOwner(owner);
  const small = url.searchParams.get('preview') === '1';
  // Replaces the whole query, so `?preview=1&x=2` becomes `?thumbnail=1`. The method and headers
  // are taken from the page's request.
  const content = small ? new Request(`${url.origin}${url.pathname}?thumbnail=1`, request) : request;
  for (const asset of Object.values(catalog.assets).filter(({ sourceImageId }) => sourceImageId === imageId)) {
    try {
      return await library.content(content, owner, asset);
    } catch (error) {
      // If the user has moved or deleted the file, another copy or the cloud may still have the picture.
      if (!(error instanceof Failure && error.code === 'file_missing')) throw error;
    }
  }
  return null;
}

/**
 * Null means that the request isn't answered here: it has another origin or path, or the picture
 * isn't on this computer. Errors from the two list addresses become replies that the page can
 * show.
 */
export async function handle(local: LocalResults, request: Request): Promise<Response | null> {
  const url = urlOf(request);
  if (url.origin !== local.library.origin) return null;
  const ofProject = url.pathname === '/api/desktop-local/project-results';
  if (!ofProject && url.pathname !== '/api/desktop-local/results') {
    const image = ['GET', 'HEAD'].includes(request.method) ? resourceOf(url, url.origin) : null;
    // Assets name their picture by job and index together: job `a1` with index 2 is looked up as
    // `a1-2`.
    return image?.kind === 'jobImage' ? savedImage(local, request, url, `${image.id}-${image.index}`) : null;
  }
  try {
    return await answer(local, request, url, ofProject);
  } catch (error) {
    // Anything can be thrown, so the status is taken only if it is a number. A `Failure` with 409
    // keeps it, and an error without a status becomes 400.
    const { status } = isObject(error) ? error : {};
    return refuse(typeof status === 'number' ? status : 400, userMessageOf(error));
  }
}
