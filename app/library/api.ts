/**
 * Answers pages' requests to the library. Its paths are on the cloud's origin, so that pages need only one address. `handle`
 * returns null for a request that has to go to the cloud. A request that is refused here never goes there.
 */
import { userMessageOf } from '../road/user-message.ts';
import { isPictureKind } from '../rules/asset-kinds.ts';
import { HEADER_NAMES, resourceOf, urlOf } from '../rules/cloud-paths.ts';
import { Failure, messageOf, refuse } from '../rules/failure.ts';
import { readPieces } from '../rules/long-json.ts';
import { isObject, type JsonObject, objectOf, own, setOwn, stringOf } from '../rules/records.ts';
import { saveFailure } from '../rules/save-failures.ts';
import { type AssetVersion, inLibrary, isSkillText, type LibraryAsset, pageText, pairKey } from './asset.ts';
import { content, lostAssets, versionOf } from './content.ts';
import type { AssetInput, LibraryInfo, MediaLibrary } from './media-library.ts';
import { versionsOf } from './commit.ts';
import { parseRequest, requestJson } from './request-json.ts';
import { pageAsset, withPackage } from './skill-files.ts';
import { readRemoteJson } from './transfers/remote-json.ts';

/**
 * A thrown `Failure` with a status passes through `refusal`, which turns it into a response with
 * that status and message.
 */
const refused = (message: string, status: number) => new Failure(message, { status });
/**
 * Builds a response instead of throwing, so a caller has to return it.
 */
const unsupported = () => refuse(405, '不支持的操作');
const done = (body: object) => Response.json(body, { headers: { 'Cache-Control': 'no-store' } });

/**
 * 85 MiB, which is 89,128,960 bytes. `save` exempts the text of Skills from it.
 */
const LARGEST_BODY = 85 * 1024 * 1024;
/**
 * Leaves 200 bytes for each id in a selection of 1000.
 */
const LARGEST_SELECTION_BYTES = 200_000;

/** A request that the library itself sends to the cloud for this account. */
export const cloudRequest = (library: MediaLibrary, owner: string, path: string, signal?: AbortSignal): Request =>
  new Request(library.origin + path, { headers: { 'X-Workspace-Owner': encodeURIComponent(owner) }, signal });

/**
 * Without an account, the count is 0 and `folder` is the library's root.
 */
export async function info(library: MediaLibrary): Promise<LibraryInfo> {
  const owner = library.getOwner();
  const count = owner ? Object.keys((await library.snapshot(owner)).assets).length : 0;
  const folder = owner ? library.accountRoot(owner) : library.root;
  return { ok: true, enabled: true, canTrashLocalFiles: true, root: library.root, folder, owner, count };
}

/**
 * Only an error with a numeric status from 400 to 599 keeps its own status and message. Everything
 * else becomes a 500 that says the local save failed.
 */
function refusal(error: unknown): Response {
  const { status, code, projects, retryAfter } = objectOf(error);
  if (typeof status !== 'number' || status < 400 || status > 599) return refuse(500, `本地保存失败：${userMessageOf(error)}`);
  if (code === 'asset_in_use') return refuse(status, messageOf(error), { code, projects });
  // A retry time that is missing, 0 or not a number becomes 20.
  if (code === 'video_result_pending')
    return refuse(status, messageOf(error), { code, result_pending: true, retry_after: Number(retryAfter) || 20 });
  // A page sees the code `file_missing`, but other codes that reach this line are left out of the
  // answer.
  return refuse(status, messageOf(error), code === 'file_missing' ? { code } : {});
}

/** The newest assets, which a page shows while a long list loads. Prompts and generated videos have lists of their own. */
const newestReferences = (assets: LibraryAsset[], count: number): LibraryAsset[] =>
  assets
    .filter(({ kind, taskId }) => kind !== 'prompt' && !(kind === 'video' && taskId))
    .sort((a, b) => (a.createdAt < b.createdAt ? 1 : a.createdAt > b.createdAt ? -1 : 0))
    .slice(0, count);

/** Lists the local assets, then the cloud's. If the cloud doesn't answer, the local ones are still listed. */
async function list(library: MediaLibrary, request: Request, owner: string, query: URLSearchParams): Promise<Response> {
  // With `storage=local` this stays empty, so no cloud entries are added and no warning is given.
  let cloud: JsonObject = {};
  let cloudWarning = '';
  if (query.get('storage') !== 'local') {
    // The header is deleted from a copy, because the original request is still asked for it
    // further down.
    const forwarded = new Request(request);
    forwarded.headers.delete(HEADER_NAMES.knownList);
    cloud = await readRemoteJson(library.networkFetch, forwarded, library.transferPolicy.statusMs).then(objectOf, () => ({}));
    // A failed request has become an empty object by now, so it ends up here too. Clearing `cloud`
    // also drops a `nextOffset` that came without a list.
    if (!Array.isArray(cloud['assets'])) {
      cloud = {};
      cloudWarning = '云端素材暂时无法读取，历史本地素材仍可使用';
    }
  }
  // The account may have changed during the wait for the cloud.
  library.assertOwner(owner);
  const catalog = await library.snapshot(owner);
  const removed = new Set(catalog.removed);
  // A local asset hides the cloud's asset with the same id, and an asset that was removed here
  // doesn't come back through the cloud's list.
  const elsewhere = ((cloud['assets'] ?? []) as unknown[]).filter(asset => {
    const id = stringOf(objectOf(asset)['id']);
    return isObject(asset) && !own(catalog.assets, id) && !removed.has(id);
  });
  const projectId = query.get('projectId');
  // A missing or unreadable offset counts as the first page. Local assets are listed on that page
  // only; otherwise they would appear again with each further page of the cloud's list.
  const firstPage = !(Number(query.get('offset')) > 0);
  // The comparison covers the account's whole catalog, so it is used only for a first page that
  // isn't limited to a project.
  const named = firstPage && !projectId ? request.headers.get(HEADER_NAMES.knownList) : null;
  const few = Number(query.get('newest')) || 0;
  const changes = named === null ? null : library.sentLists.changes(owner, catalog.assets, named);
  const fits = (asset: LibraryAsset) => inLibrary(asset) && (!projectId || asset.projectId === projectId);
  const whole = () => (firstPage ? Object.values(catalog.assets).filter(fits) : []);
  // Changes since the list the page knows take precedence over `newest`. `whole` runs only if
  // there are no such changes to send.
  const here = changes?.changed ?? (few ? newestReferences(whole(), few) : whole());
  const { nextOffset } = cloud;
  library.assertOwner(owner);
  // Local entries come first in the answer, so `local` tells the page where the cloud's entries
  // begin.
  const marks = changes && { mark: changes.mark, since: changes.since, local: here.length, gone: changes.gone };
  function* texts() {
    yield* localTexts(library, owner, here);
    for (const asset of elsewhere) yield JSON.stringify(asset);
  }
  return listAnswer('assets', texts(), { cloudWarning, ...(nextOffset !== undefined && { nextOffset }), ...marks });
}

/**
 * A promise is awaited only when its turn in the answer comes, see `inBlocks`.
 */
type Text = string | Buffer | Promise<Buffer>;

/**
 * A generator, so an asset's text is made only when the answer has got that far.
 */
function* localTexts(library: MediaLibrary, owner: string, assets: readonly AssetVersion[]): Iterable<Text> {
  for (const asset of assets) yield withPackage(library, owner, asset, pageText(asset));
}

/** `texts`: each entry as JSON. */
function listAnswer(name: string, texts: Iterable<Text>, more: object = {}): Response {
  function* parts(): Iterator<Text, void> {
    // Cuts off the closing brace to leave the object open for the list: `{"ok":true}` becomes
    // `{"ok":true,"versions":[`. The last part closes both.
    yield `${JSON.stringify({ ok: true, ...more }).slice(0, -1)},"${name}":[`;
    // Empty before the first entry, so that commas stand only between entries and an empty list
    // gives `[]`.
    let comma = '';
    for (const text of texts) {
      yield comma;
      yield text;
      comma = ',';
    }
    yield ']}';
  }
  // The response is returned before its entries are complete. If a later entry fails, the stream
  // breaks off, and `refusal` can't answer any more.
  return new Response(inBlocks(parts()), { headers: { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' } });
}

/**
 * A block is sent once it has reached this size. It can be larger, because entries aren't split.
 */
const BLOCK_BYTES = 64 * 1024;

/** Sends a long answer block by block, so that it is never in memory as a whole. */
const inBlocks = (texts: Iterator<Text, void>): ReadableStream<Uint8Array> =>
  new ReadableStream({
    // Runs when the receiver wants more, so a slow receiver also slows down the making of the
    // texts.
    async pull(sink) {
      const parts: Buffer[] = [];
      // Collects parts until the block is full: parts of 40,000 and 30,000 bytes go out together,
      // since only their sum passes 65,536.
      for (let size = 0; size < BLOCK_BYTES; ) {
        const next = texts.next();
        if (next.done) {
          // Sends what is left of an unfinished block. Without parts there is nothing to send, and
          // the stream is just closed.
          if (parts.length) sink.enqueue(Buffer.concat(parts));
          return sink.close();
        }
        const text = next.value instanceof Promise ? await next.value : next.value;
        // Converted before it is counted, because the size is in bytes: a Chinese character has a
        // length of 1 in a string but takes 3 bytes.
        const part = typeof text === 'string' ? Buffer.from(text) : text;
        parts.push(part);
        size += part.length;
      }
      sink.enqueue(Buffer.concat(parts));
    },
  });

/** Finds the library that has the project: this one, or a temporary one of an earlier run. If none has it, returns this one. */
async function libraryOfProject(library: MediaLibrary, owner: string, projectId: string): Promise<MediaLibrary> {
  // The order matters: this library is asked first. One without `getProject` counts as not having
  // the project.
  for (const one of [library, ...library.interim]) if (await one.getProject?.(owner, projectId)) return one;
  return library;
}

/** Saves a new asset (POST) or a new version (PUT). Editing a cloud asset makes a local copy and leaves the original as it is. */
async function save(library: MediaLibrary, request: Request, owner: string, id: string | undefined): Promise<Response> {
  const pieces = await readPieces(request.body);
  const body = parseRequest(pieces);
  const stored = id ? own((await library.snapshot(owner)).assets, id) : undefined;
  const length = pieces.reduce((sum, piece) => sum + piece.length, 0);
  // Takes the larger of the declared and the received length, so a missing or too small header
  // doesn't lower the result.
  const size = Math.max(Number(request.headers.get('content-length')) || 0, length);
  // Comes after parsing, because the exemption for Skills depends on the kind, which is in the
  // body or in the stored asset.
  if (size > LARGEST_BODY && !isSkillText(body['kind'] ?? stored?.kind, id ?? body['id'])) throw refused('请求内容过大', 413);

  // Only the main process may set these two fields, so drop them from a page's request.
  const { _cloudVersion, _expectedHash, ...fields } = body;
  // The id from the address replaces one in the body.
  let input: AssetInput = id ? { ...fields, id } : fields;
  const { dataUrl } = input;
  // The page edits an asset that isn't stored here and sends no content of its own, so the
  // original has to come from the cloud.
  if (id && !stored && !(typeof dataUrl === 'string' && dataUrl.startsWith('data:'))) {
    const reply = await readRemoteJson(
      library.networkFetch,
      cloudRequest(library, owner, `/api/library/assets/${id}`, request.signal),
      library.transferPolicy.statusMs,
    );
    const original = objectOf(objectOf(reply)['asset']);
    if (original['id'] !== id) throw refused('原素材无法读取', 404);
    // The page's fields override the original's, but the content stays the original's. If the
    // original has version 3 and the page sends only a new name, the copy gets that name, the old
    // content and `_cloudVersion` 3.
    input = { ...original, ...input, dataUrl: original['dataUrl'], _cloudVersion: Number(original['version']) || 0 };
  }
  // True for a new picture in a project whose address names a result of an image job, such as
  // `/api/image-generation/jobs/ab-1/images/2`. The number of the image must be 0 to 3.
  const picture =
    !id &&
    input.projectId &&
    isPictureKind(input.kind) &&
    /^\/api\/image-generation\/jobs\/[\w-]+\/images\/[0-3]$/.test(stringOf(dataUrl));
  if (!picture) return done(await library.saveAsset(owner, input, stored, request));
  // The picture is saved in the library that holds its project, which can be a temporary one.
  return done(await (await libraryOfProject(library, owner, stringOf(input.projectId))).saveImage(owner, input, request));
}

/** Saves the user's note on a Skill. Notes have a version number of their own: a new note isn't a new version of the Skill. */
async function note(library: MediaLibrary, request: Request, owner: string, id: string): Promise<Response> {
  const { note, version } = await requestJson(request);
  if (typeof note !== 'string' || note.length > 1000 || note.includes('\0')) throw refused('备注需为文字，最多 1000 个字符', 400);
  // The version is the one the page last saw, 0 if there was no note yet. A number sent as a
  // string is refused.
  if (!Number.isInteger(version) || Number(version) < 0) throw refused('请刷新备注版本后重试', 409);
  // Comparing the version and writing the note share one turn in the queue. Otherwise two pages
  // could both pass the comparison, and one note would be lost.
  return library.exclusive(async () => {
    library.assertOwner(owner);
    const catalog = await library.catalog(owner);
    const asset = own(catalog.assets, id);
    if (!asset || catalog.removed?.includes(id) || !isSkillText(asset.kind, id)) throw refused('Skill 不存在或无权访问', 404);
    const current = asset.skillNoteVersion ?? 0;
    if (version !== current) {
      // Recognises a repeated request whose first answer got lost. If version 4 was sent and saved
      // as 5, the same text with version 4 succeeds again without a write. A different text is
      // refused.
      if (version === current - 1 && note === (asset.skillNote ?? ''))
        return done({ ok: true, asset: await pageAsset(library, owner, asset), duplicate: true });
      throw refused('备注已被更新，请取消后刷新，再重新编辑', 409);
    }
    // The asset's own `version` stays as it is.
    const noted = { ...asset, skillNote: note, skillNoteVersion: current + 1, skillNoteUpdatedAt: new Date().toISOString() };
    setOwn(catalog.assets, id, noted);
    await library.writeCatalog(owner, catalog);
    return done({ ok: true, asset: await pageAsset(library, owner, noted) });
  });
}

const aborted = (signal: AbortSignal): Promise<never> =>
  new Promise((_resolve, reject) => {
    // A signal that has already been aborted sends no further event, so it is checked first.
    if (signal.aborted) reject(signal.reason);
    else signal.addEventListener('abort', () => reject(signal.reason), { once: true });
  });

/** Returns the task's upscaled video. If there were several attempts, the last one is the video that was delivered. */
function lastUpscaled(assets: readonly LibraryAsset[], taskId: string): LibraryAsset | undefined {
  const start = `${taskId}-upscale-`;
  // Compares attempts as numbers, so `t7-upscale-10` comes before `t7-upscale-9`.
  const attemptOf = ({ taskId = '' }: LibraryAsset) => Number(taskId.slice(start.length));
  const attempts = assets.filter(asset => asset.kind === 'video' && asset.taskId?.startsWith(start));
  return attempts.sort((a, b) => attemptOf(b) - attemptOf(a))[0];
}

/** Answers with the task's saved video. Waits if it is just being saved. Aborting the request doesn't stop the save. */
async function taskVideo(library: MediaLibrary, request: Request, owner: string, taskId: string): Promise<Response | null> {
  // Null passes other methods on to the cloud.
  if (request.method !== 'GET' && request.method !== 'HEAD') return null;
  const running = library.resultTransfers.get(pairKey(owner, taskId));
  if (running) {
    try {
      // The race ends only the waiting; the save itself runs on.
      await Promise.race([running.operation, aborted(request.signal)]);
    } catch (error) {
      // If the request was aborted, that is thrown instead of being reported as a failed save.
      request.signal.throwIfAborted();
      // For these reasons the answer is 410, since the task itself is gone. Other failures give
      // 409 and keep their own code if they have one.
      const gone = ['task_deleted', 'task_expired', 'task_unavailable'].includes(saveFailure(error).reason);
      const code = gone ? 'video_task_unavailable' : stringOf(objectOf(error)['code']) || 'local_video_save_failed';
      return refuse(gone ? 410 : 409, messageOf(error), { code, retry_after: 5 });
    }
    library.assertOwner(owner);
  }
  const assets = Object.values((await library.snapshot(owner)).assets);
  // The video saved under exactly this task id wins over upscaled ones. If there is neither, null
  // sends the request to the cloud.
  const video = assets.find(asset => asset.kind === 'video' && asset.taskId === taskId) ?? lastUpscaled(assets, taskId);
  return video ? content(library, request, owner, video, video.version) : null;
}

async function asset(
  library: MediaLibrary,
  request: Request,
  owner: string,
  id: string,
  action: string | undefined,
  query: URLSearchParams,
): Promise<Response | null> {
  const { method } = request;
  const catalog = await library.snapshot(owner);
  // Comes before the lookup, because null there would pass the request on to the cloud, which may
  // still have the removed asset.
  if (catalog.removed?.includes(id)) throw refused('素材已从本地素材库移除', 404);
  const stored = own(catalog.assets, id);
  // HEAD is answered only for the content; for other actions it ends as unsupported.
  const reads = method === 'GET' || (method === 'HEAD' && action === 'content');
  if (action === 'note') return method === 'PUT' ? note(library, request, owner, id) : unsupported();
  if (reads) {
    if (!stored) return null;
    if (!action) return done({ ok: true, asset: await pageAsset(library, owner, stored) });
    if (action === 'versions') return listAnswer('versions', localTexts(library, owner, versionsOf(stored)));
    const version = query.has('version') ? Number(query.get('version')) : stored.version;
    // A version of a cloud asset that isn't held here is left to the cloud.
    if (stored.cloudOriginal && !versionOf(stored, version)) return null;
    return content(library, request, owner, stored, version);
  }
  if (action) return unsupported();
  if (method === 'DELETE') return done(await library.removeAssets(owner, [id]));
  return method === 'PUT' ? save(library, request, owner, id) : unsupported();
}

/** Refuses a request that doesn't name the account whose list the user saw. The page may still show another account's list. */
function requireOwner(request: Request, message: string): void {
  // Checks only that the header is there. `answer` has already compared its value with the current
  // account.
  if (!request.headers.has('x-workspace-owner')) throw refused(message, 409);
}

function ownerNamed(header: string): string {
  try {
    return decodeURIComponent(header);
  } catch {
    // Broken percent-encoding makes decoding throw an error without a status, which `refusal`
    // would report as a 500.
    throw refused('账号标识无效', 400);
  }
}

async function answer(library: MediaLibrary, request: Request, url: URL, taskId: string | null): Promise<Response | null> {
  const owner = library.getOwner();
  library.assertOwner(owner);
  const named = request.headers.get('x-workspace-owner');
  // A request without the header passes here. Actions that depend on the list the user saw call
  // `requireOwner` as well.
  if (named !== null && ownerNamed(named) !== owner) throw refused('账号已切换', 409);

  const { method } = request;
  const path = url.pathname;
  if (path === '/api/desktop-storage/delete') {
    if (method !== 'POST') return unsupported();
    requireOwner(request, '请刷新本地文件列表后重试');
    if (Number(request.headers.get('content-length')) > LARGEST_SELECTION_BYTES) throw refused('选择的文件过多', 413);
    return done(await library.trashAssets(owner, (await requestJson(request))['ids']));
  }
  // This path and `lost` must be tested before the pattern below, which would take their last part
  // for an asset's id.
  if (path === '/api/library/assets/remove' && method === 'POST') {
    requireOwner(request, '请刷新素材列表后重试');
    return done(await library.removeAssets(owner, (await requestJson(request))['ids']));
  }
  if (path === '/api/library/assets/lost' && method === 'POST')
    return done({ ok: true, ...(await lostAssets(library, owner, (await requestJson(request))['ids'])) });
  if (path === '/api/desktop-storage/status') return method === 'GET' ? done(await info(library)) : unsupported();
  if (taskId !== null) return taskVideo(library, request, owner, taskId);

  // `/api/library/assets/ab-1/content` gives the id `ab-1` and the action `content`; the bare path
  // gives neither. Without a match, `matched` is undefined.
  const [matched, id, action] = /^\/api\/library\/assets(?:\/([\w-]+)(?:\/(content|versions|note))?)?$/.exec(path) ?? [];
  if (matched === undefined) throw refused('素材地址无效', 404);
  if (id) {
    if (action === 'note' && method === 'PUT') requireOwner(request, '请刷新个人库后重试');
    return asset(library, request, owner, id, action, url.searchParams);
  }
  if (method === 'GET')
    return url.searchParams.get('storage') === 'cloud' ? null : list(library, request, owner, url.searchParams);
  return method === 'POST' ? save(library, request, owner, undefined) : unsupported();
}

export async function handle(library: MediaLibrary, request: Request): Promise<Response | null> {
  const url = urlOf(request);
  if (url.origin !== library.origin) return null;
  const video = resourceOf(url, library.origin);
  // Attempt 2 for task `t7` becomes `t7-upscale-2`, the form that `lastUpscaled` searches for.
  const taskId =
    video?.kind === 'userVideo' ? video.id : video?.kind === 'upscaledVideo' ? `${video.id}-upscale-${video.attempt}` : null;
  // The prefix is wider than the pattern in `answer`, so a malformed asset address is refused
  // there with 404 instead of going to the cloud.
  const claimed =
    taskId !== null ||
    url.pathname.startsWith('/api/library/assets') ||
    ['/api/desktop-storage/status', '/api/desktop-storage/delete'].includes(url.pathname);
  if (!claimed) return null;
  try {
    // The `await` is needed: without it, a rejected promise would leave this function without
    // passing through `catch`.
    return await answer(library, request, url, taskId);
  } catch (error) {
    return refusal(error);
  }
}
