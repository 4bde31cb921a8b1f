/**
 * Saves media into the library. Each file is first written as a partial file in the folder where it will stay, flushed and
 * checked, all outside the write queue. Only a checked file is committed. If the same media is already being read, a second save
 * usually waits for the first instead of reading it again.
 */
import { randomUUID } from 'node:crypto';
import { type FileHandle, lstat, open } from 'node:fs/promises';
import { basename } from 'node:path';
import { deadline } from '../rules/deadline.ts';
import { Failure } from '../rules/failure.ts';
import { objectOf, own, stringOf } from '../rules/records.ts';
import { type SaveStage, saveFailure } from '../rules/save-failures.ts';
import { cloudRequest } from './api.ts';
import { type Catalog, categoryOf, dto, format, type LibraryAsset, pairKey } from './asset.ts';
import { type CommitOptions, type Prepared, save } from './commit.ts';
import { storedFile } from './content.ts';
import type {
  AssetInput,
  KnownProject,
  MediaLibrary,
  ResultInput,
  ResultTransfer,
  SavedAsset,
  TransferProgress,
  VideoSaveEvent,
} from './media-library.ts';
import { validateMp4File } from './mp4.ts';
import { ensureProjectFolders, projectKey } from './project-folders.ts';
import { withPartialFile } from './partial-file.ts';
import { hashFile } from './proved-file.ts';
import { recordText } from '../disk/record-file.ts';
import { type CatalogProject, validId } from './storage.ts';
import { readImageResult } from './transfers/image-reader.ts';
import { readRemoteJson } from './transfers/remote-json.ts';
import { stageMedia } from './transfers/staged-media.ts';
import { readVideoResult } from './transfers/video-reader.ts';

const refused = (message: string, status = 400) => new Failure(message, { status });

/** Fails if the project's folder is no longer the one where the file was staged. */
async function assertStillIn(library: MediaLibrary, owner: string, projectId: string, folder: string, root = library.root) {
  // `projectKey` is used because `projectId` may be empty for an asset without a project. If the
  // project has gone, `now` isn't a path, so the comparison below fails as it does for a moved
  // folder.
  const project = own((await library.snapshot(owner)).projects, projectKey(projectId));
  // The last part of the staged path is passed on as the category, so the project is resolved to
  // the same kind of folder as at staging.
  const now = project && (await library.resolveProject(owner, project, basename(folder)));
  // A caller that noted the root before its transfer passes it as `root`. Otherwise the root is
  // read when this call starts, and an earlier change shows only in the folder's path.
  if (library.root !== root || now !== folder) throw refused('项目保存位置已变化，请重试', 409);
}

/**
 * Call it inside the write queue. Finds or makes the project's folders: a project from the cloud's list has none yet, and the
 * user may have deleted or renamed them.
 */
async function openProjectFolders(library: MediaLibrary, owner: string, catalog: Catalog, id: string, name: string) {
  // The text is taken before `ensureProjectFolders` gets the catalog, so a record changed in place
  // still counts as different. A project that isn't in the catalog yet is compared as null, so
  // adding it leads to a write.
  const known = recordText(own(catalog.projects, id) ?? null);
  const project = await ensureProjectFolders(library, owner, catalog, id, name);
  if (recordText(project) !== known) await library.writeCatalog(owner, catalog);
  return project;
}

/**
 * Finishes a save inside the write queue. `save` may instead answer with a plan for a transfer,
 * which has `prepared` in it. Callers here have either staged the file or expect it to be stored
 * already, so such a plan means that there is nothing to save.
 */
async function commit(
  library: MediaLibrary,
  owner: string,
  input: AssetInput,
  old: LibraryAsset | null | undefined,
  options: CommitOptions = {},
): Promise<SavedAsset> {
  const saved = await save(library, owner, input, old, options);
  if ('prepared' in saved) throw refused('没有可保存的文件');
  return saved;
}

/** Looks up a project. Call it before entering the write queue: the cloud may be slow. */
async function findProject(library: MediaLibrary, owner: string, id: string, signal: AbortSignal): Promise<KnownProject> {
  // The local record is enough when there is one, so a known project needs no network. The owner
  // is checked after each wait because the account may have changed meanwhile.
  const local = await library.getProject?.(owner, id);
  library.assertOwner(owner);
  if (local) return local;
  const request = cloudRequest(library, owner, '/api/library/projects', signal);
  const reply = await readRemoteJson(library.networkFetch, request, library.transferPolicy.statusMs).catch(cause => {
    // A cancelled request must surface as cancelled, not as the 503 that asks the user to go
    // online.
    signal.throwIfAborted();
    throw new Failure('无法确认项目，请联网后重试', { status: 503, cause });
  });
  library.assertOwner(owner);
  const { projects } = objectOf(reply);
  // A reply without a list of projects counts as an empty list and ends in the 404 below.
  const found = (Array.isArray(projects) ? projects : []).map(objectOf).find(project => project['id'] === id);
  if (!found) throw refused('项目不存在或不属于当前账号', 404);
  return { id, name: stringOf(found['name']) };
}

// Assets that a page saves

async function transferAsset(
  library: MediaLibrary,
  owner: string,
  input: AssetInput,
  old: LibraryAsset | null | undefined,
  request: Request,
  migration: boolean,
): Promise<SavedAsset> {
  // Called again after each wait: the user may have switched accounts or cancelled the request.
  const active = () => {
    library.assertOwner(owner);
    request.signal.throwIfAborted();
  };
  // The project in the input wins over that of the old asset. With neither, the id is empty, and
  // both the check of its form and the project lookup are skipped.
  const projectId = stringOf(input.projectId ?? old?.projectId);
  if (projectId && !validId(projectId)) throw refused('项目编号无效');
  const known = !projectId || own((await library.snapshot(owner)).projects, projectId);
  const projectHint = known ? undefined : await findProject(library, owner, projectId, request.signal);

  // Names the target project and the one that stores the old asset, as these differ when an asset
  // changes project. For a new asset the second is undefined.
  const homes = [projectKey(projectId), old?.storageProjectId];
  // With `prepare`, `save` either completes what needs no new file, or returns the project, kind
  // and root for the transfer. Only this short step holds the queue, not the transfer.
  const prepared = await library.exclusiveIn(owner, homes, () =>
    save(library, owner, input, old, { prepare: true, projectHint }),
  );
  if (!('prepared' in prepared)) return prepared;
  const { project, kind, root } = prepared satisfies Prepared;
  const category = categoryOf(kind);
  const inline = typeof input.dataUrl === 'string' && input.dataUrl.startsWith('data:');
  // Inline data comes first: a migrated asset with a `data:` URL runs in the local pool, not in
  // the migration pool.
  const lane = library.transferPools[inline ? 'local' : migration ? 'migration' : 'library'];
  return lane.run(request.signal, async () => {
    const folder = await library.resolveProject(owner, project, category);
    return withPartialFile(folder, async file => {
      const staged = await stageMedia({
        file,
        input: { dataUrl: stringOf(input.dataUrl), taskId: stringOf(input.taskId), _expectedHash: input._expectedHash },
        kind,
        request: cloudRequest(library, owner, '/', request.signal),
        fetch: library.networkFetch,
        assertActive: active,
        format,
        policy: library.transferPolicy,
      });
      // The commit runs inside the `withPartialFile` callback because it still needs the staged
      // file. The wait for the queue can be long, so the owner, the request and the folder are
      // checked again before anything is committed.
      return library.exclusive(async () => {
        active();
        await assertStillIn(library, owner, projectId, folder, root);
        return commit(library, owner, input, old, { projectHint, staged: { ...staged, owner, projectId, category } });
      });
    });
  });
}

export async function saveAsset(
  library: MediaLibrary,
  owner: string,
  input: AssetInput,
  old: LibraryAsset | null | undefined,
  request: Request,
  options: { migration?: boolean } = {},
): Promise<SavedAsset> {
  library.assertOwner(owner);
  // An existing asset keeps its id, whatever the input says. An empty id counts as missing and
  // gets a random one.
  const id = old?.id || input.id || randomUUID();
  if (!validId(id)) throw refused('素材编号无效');
  const fields: AssetInput = { ...input, id };
  const inline = typeof input.dataUrl === 'string' && input.dataUrl.startsWith('data:');
  // Only a new asset that must be fetched can share a running read. Replacements and inline data
  // get null, so they neither wait for another save nor are waited for.
  const source = old || inline ? null : pairKey(owner, id);
  const { projectId, dataUrl, taskId, kind = 'reference', _cloudVersion = 0, _expectedHash = '' } = input;
  // Contains the fields that decide which media is read, not ones such as the name. The defaults
  // above make equal requests match: one without `kind` and `_cloudVersion` has the same signature
  // as one with 'reference' and 0.
  const signature = source ? JSON.stringify([projectId, dataUrl, taskId, kind, _cloudVersion, _expectedHash]) : '';

  const running = source && library.assetSources.get(source);
  if (running) {
    if (running.signature !== signature) throw refused('素材编号已用于其他来源，请刷新后重试', 409);
    // If the first save fails, this one fails with the same error and starts no read of its own.
    await running.operation;
    // The second save still commits its own fields, since its name or other details may differ
    // from those of the first.
    return library.exclusive(async () => {
      library.assertOwner(owner);
      request.signal.throwIfAborted();
      // No staged file is passed to this commit, so it depends on the record that the first save
      // made. That record may have been removed while this save waited for the queue.
      if (!own((await library.snapshot(owner)).assets, id)) throw refused('素材记录已变化，请重试', 409);
      return commit(library, owner, fields, null);
    });
  }

  // Each save has its own symbol, so two saves of the same asset don't overwrite or delete each
  // other's entry in `assetTransfers`.
  const token = Symbol(id);
  // Not awaited here: nothing between the lookup in `assetSources` and its `set` gives way to
  // other code, so two equal saves can't both miss each other.
  const operation = transferAsset(library, owner, fields, old, request, options.migration === true);
  library.assetTransfers.set(token, { operation });
  if (source) library.assetSources.set(source, { signature, operation });
  try {
    // The `await` is needed: without it, `finally` would remove the entries while the transfer is
    // still running.
    return await operation;
  } finally {
    library.assetTransfers.delete(token);
    if (source && library.assetSources.get(source)?.operation === operation) library.assetSources.delete(source);
  }
}

// Generated videos

interface VideoHooks {
  onProgress?: (progress: TransferProgress) => void;
  onEvent?: (event: Omit<VideoSaveEvent, 'taskId'>) => void;
}

/**
 * Checks that an upscaled video's task id is built from its source. For source `abc`,
 * `abc-upscale-2` passes, but `abc-upscale-0` and `abc-upscale-02` fail because the number can't
 * start with 0. If there is an optional upscale id, it replaces the source in the prefix, but the
 * source must still be given.
 */
function checkResult({ id, projectId, taskId, _upscaleSourceTaskId: source, _optionalUpscaleId: optional }: ResultInput): void {
  if (![id, projectId, taskId].every(value => validId(value))) throw refused('自动保存任务或项目无效');
  if (optional && (!source || !/^up-[0-9a-f-]{36}$/.test(optional))) throw refused('视频超分任务编号无效');
  if (!source) return;
  const upscale = `${optional || source}-upscale-`;
  if (!validId(source) || !taskId.startsWith(upscale) || !/^[1-9]\d*$/.test(taskId.slice(upscale.length)))
    throw refused('视频超分任务来源无效');
}

/**
 * Returns the asset as it is stored. If its file is complete, `whole` is the reply for the page, and the video isn't read again.
 * Fails if the user has put the video in the trash.
 */
async function savedResult(library: MediaLibrary, owner: string, input: ResultInput) {
  const catalog = await library.snapshot(owner);
  // Checked before the record, so a video in the trash is refused even if the catalog still has an
  // asset for it.
  if (catalog.removed?.includes(input.id)) throw refused('文件已移入回收站，不会重新保存', 410);
  const stored = own(catalog.assets, input.id);
  if (!stored) return { stored, whole: null };
  if (stored.taskId !== input.taskId || stored.projectId !== input.projectId)
    throw refused('保存任务编号已用于其他项目或任务', 409);
  try {
    // Called only to see whether it fails; its result isn't used.
    await storedFile(library, owner, stored, stored.version, catalog);
  } catch (error) {
    // The file was moved away or is incomplete. The video is read again, as the next version.
    if (![404, 409].includes(Number(objectOf(error)['status']))) throw error;
    return { stored, whole: null };
  }
  return { stored, whole: { ok: true, asset: dto(stored), duplicate: true } satisfies SavedAsset };
}

/**
 * Checks the project and any stored copy first, then makes the folders inside the write queue and
 * reads the video outside it. Since all of this can change during a long download, the same checks
 * run again inside the queue just before the commit.
 */
export async function saveResultFile(
  library: MediaLibrary,
  owner: string,
  input: ResultInput,
  request: Request,
  hooks: VideoHooks,
): Promise<SavedAsset> {
  library.assertOwner(owner);
  checkResult(input);
  const { projectId, taskId, _upscaleSourceTaskId, _optionalUpscaleId, ...fields } = input;
  const sourceTaskId = _upscaleSourceTaskId || taskId;
  // Set before each step, so the `catch` at the end can tell where a failure happened.
  let stage: SaveStage = 'prepare_file';
  const active = () => {
    library.assertOwner(owner);
    request.signal.throwIfAborted();
  };
  const requireProject = async () => {
    active();
    // The lookup by task comes first, using the source task for an upscaled video. The plain
    // project lookup is used when that one is absent or finds nothing.
    const project =
      (await library.getResultProject?.(owner, projectId, sourceTaskId)) ?? (await library.getProject?.(owner, projectId));
    active();
    if (!project) throw refused('项目已删除或不属于当前账号', 404);
    return project;
  };

  const openFolder = async (): Promise<CatalogProject> => {
    const { name } = await requireProject();
    return openProjectFolders(library, owner, await library.catalog(owner), projectId, name);
  };

  const transfer = async (project: CatalogProject) => {
    const folder = await library.resolveProject(owner, project, '视频');
    return withPartialFile(folder, async file => {
      // `wx+` fails if the file already exists, so no other file is overwritten, and it allows
      // reading back what was written.
      let handle: FileHandle | undefined = await open(file, 'wx+');
      try {
        stage = 'read_body';
        const { size, head, contentHash } = await readVideoResult({
          fetch: library.resultNetworkFetch ?? library.networkFetch,
          request: cloudRequest(library, owner, `/api/user/tasks/${encodeURIComponent(taskId)}/content`, request.signal),
          handle,
          assertActive: active,
          onProgress: hooks.onProgress,
          onEvent: hooks.onEvent,
        });
        stage = 'validate_file';
        // The type comes from the first bytes of the content, so an error page sent in place of a
        // video is refused.
        const { mimeType, ext } = format(head);
        if (!mimeType.startsWith('video/')) throw refused('成片内容不是视频，未确认保存', 422);
        stage = 'flush_file';
        // Flushed before the commit, so that the catalog doesn't refer to bytes that a power cut
        // could still lose.
        await handle.sync();
        await handle.close();
        // Marks the handle as closed, so that `finally` doesn't close it a second time.
        handle = undefined;
        stage = 'validate_file';
        if (mimeType === 'video/mp4') await validateMp4File(file, size);
        stage = 'verify_file';
        if (input._expectedHash && input._expectedHash !== contentHash) throw refused('成片校验不一致，请重试保存', 502);
        // The reader has already compared each block with the disk. Reading gigabytes again would prove nothing more.
        if ((await lstat(file)).size !== size) throw refused('本地文件写入校验失败，请重试', 500);

        stage = 'publish_file';
        // Fails early if the project was deleted during the download, without waiting for the
        // queue. It's repeated inside the queue because that wait takes time too.
        await requireProject();
        return await library.exclusive(async () => {
          await requireProject();
          // The video may have been saved or put in the trash during the download. A complete
          // stored copy wins, and the staged file isn't committed.
          const now = await savedResult(library, owner, input);
          if (now.whole) return now.whole;
          await assertStillIn(library, owner, projectId, folder);
          const staged = { owner, projectId, category: '视频', file, size, mimeType, ext, contentHash, sourceTaskId } as const;
          // The fixed values come after `fields`, so the input can't override them: a generated
          // video starts as pending and outside the library.
          const video = { ...fields, projectId, taskId, kind: 'video', reviewState: 'pending', inLibrary: false };
          return commit(library, owner, { ...video, version: now.stored?.version }, now.stored, { staged });
        });
      } finally {
        // After a failure the handle is still open. An error while closing is dropped so that it
        // doesn't hide the first one.
        await handle?.close().catch(() => {});
      }
    });
  };

  try {
    await requireProject();
    const { whole } = await savedResult(library, owner, input);
    // The folders are opened inside the queue, and the transfer starts only when that has ended,
    // so other writes can go on during the download.
    return whole ?? (await transfer(await library.exclusiveIn(owner, [projectId], openFolder)));
  } catch (error) {
    // A stage that is already on the error is more exact, so it's kept.
    if (error instanceof Error && !objectOf(error)['saveStage']) Object.assign(error, { saveStage: stage });
    throw error;
  }
}

export async function saveResult(
  library: MediaLibrary,
  owner: string,
  input: ResultInput,
  request: Request,
  options: { onProgress?: (progress: TransferProgress) => void } = {},
): Promise<SavedAsset> {
  library.assertOwner(owner);
  const { taskId } = input;
  const name = pairKey(owner, taskId);
  const running = library.resultTransfers.get(name);
  // A second call for the same task gets the same promise. The first caller's request and
  // `onProgress` stay in charge, so the second caller's `onProgress` isn't called.
  if (running) return running.operation;

  const began = Date.now();
  const report = (event: Omit<VideoSaveEvent, 'taskId'>) => library.reportVideoSave({ taskId, ...event });
  const onProgress = (now: TransferProgress) => {
    // Updates the shared entry in place, so whoever reads `resultTransfers` sees the current
    // figures.
    Object.assign(transfer, now);
    options.onProgress?.(now);
  };
  const figures = () => ({
    downloadedBytes: transfer.downloadedBytes,
    totalBytes: transfer.totalBytes,
    elapsedMs: Date.now() - began,
  });
  const run = async (): Promise<SavedAsset> => {
    try {
      const saved = await saveResultFile(library, owner, input, request, { onProgress, onEvent: report });
      report({ stage: 'publish_file', outcome: 'saved', ...figures() });
      return saved;
    } catch (error) {
      // A cancelled save or a change of account isn't reported as a failure, but the error still
      // reaches the caller.
      if (!request.signal.aborted && library.getOwner() === owner)
        report({ outcome: 'failed', ...saveFailure(error, 'prepare_file'), ...figures() });
      throw error;
    } finally {
      if (library.resultTransfers.get(name) === transfer) library.resultTransfers.delete(name);
    }
  };
  // `run` starts in a later microtask, when `transfer` exists and is in the map. `onProgress`,
  // `figures` and the cleanup all use it.
  const transfer: ResultTransfer = { downloadedBytes: 0, totalBytes: 0, operation: Promise.resolve().then(run) };
  library.resultTransfers.set(name, transfer);
  return transfer.operation;
}

// Generated images

const imageIdTaken = () => refused('图片编号已用于其他图片或项目', 409);

async function saveImageFile(
  library: MediaLibrary,
  owner: string,
  input: AssetInput & { id: string; projectId: string },
  request: Request,
): Promise<SavedAsset> {
  const { id, projectId } = input;
  const stop = new AbortController();
  // The limit covers the whole save, including the wait for the queue and the check of the file,
  // not only the download.
  const limit = deadline(request.signal, { totalMs: library.transferPolicy.imageTotalMs });
  const signal = AbortSignal.any([limit.signal, stop.signal]);
  const active = () => {
    library.assertOwner(owner);
    signal.throwIfAborted();
  };
  const projectStands = async (): Promise<KnownProject> => {
    active();
    const project = await library.getProject?.(owner, projectId);
    active();
    if (!project) throw refused('项目已删除或不属于当前账号', 404);
    return project;
  };
  // Returns a finished save if the image is already stored, otherwise the project whose folder
  // will receive it.
  const prepare = async () => {
    const { name } = await projectStands();
    const catalog = await library.catalog(owner);
    if (catalog.removed?.includes(id)) throw refused('此素材已从本地素材库移除，请重新导入后使用', 410);
    const stored = own(catalog.assets, id);
    if (stored) {
      // An id may be used again only for the same source image in the same project.
      if (stored.projectId !== projectId || stored.sourceImageId !== stringOf(input.sourceImageId)) throw imageIdTaken();
      return commit(library, owner, input, null);
    }
    return openProjectFolders(library, owner, catalog, projectId, name);
  };

  try {
    const project = await library.exclusiveIn(owner, [projectId], prepare);
    // Only a finished save has `ok`; a project record goes on to the download.
    if ('ok' in project) return project;
    const { root } = library;
    const folder = await library.resolveProject(owner, project, '图片');
    return await withPartialFile(folder, async file => {
      let handle: FileHandle | undefined = await open(file, 'wx+');
      try {
        const { size, head, contentHash } = await readImageResult({
          fetch: library.networkFetch,
          directFetch: library.options.directFetch,
          request: cloudRequest(library, owner, stringOf(input.dataUrl), signal),
          handle,
          assertActive: active,
          policy: library.transferPolicy,
        });
        const { mimeType, ext } = format(head);
        if (!mimeType.startsWith('image/')) throw refused('返回内容不是图片，未确认保存', 422);
        await handle.sync();
        await handle.close();
        handle = undefined;
        // Unlike a video, the image is read again in full from the disk, and its hash must equal
        // the one computed during the download.
        const stored = await hashFile(file, { signal, active });
        if (stored.sha256 !== contentHash || (input._expectedHash && input._expectedHash !== contentHash))
          throw refused('图片写入校验失败，请重试保存', 500);
        return await library.exclusive(async () => {
          await projectStands();
          await assertStillIn(library, owner, projectId, folder, root);
          const staged = { owner, projectId, category: '图片', file, size, mimeType, ext, contentHash } as const;
          return commit(library, owner, input, null, { staged });
        });
      } finally {
        await handle?.close().catch(() => {});
      }
    });
  } finally {
    limit.close();
    // Ends whatever still listens to the signal. On success the commit is already done, so this
    // can't undo it.
    stop.abort();
  }
}

export async function saveImage(library: MediaLibrary, owner: string, input: AssetInput, request: Request): Promise<SavedAsset> {
  library.assertOwner(owner);
  const { id, projectId } = input;
  if (!validId(id) || !validId(projectId)) throw refused('图片或项目编号无效');
  const name = stringOf(input.name).trim();
  // The name must have 1 to 160 characters after trimming. Lengths count UTF-16 units, so one
  // emoji counts as two or more.
  if (!name || name.length > 160 || stringOf(input.prompt).length > 30_000) throw refused('素材名称或提示词长度无效');

  const signature = JSON.stringify([projectId, input.dataUrl]);
  const running = library.imageTransfers.get(pairKey(owner, id));
  if (running) {
    if (running.signature !== signature) throw imageIdTaken();
    await running.operation;
    request.signal.throwIfAborted();
    // The image is on the disk by now, so this save only commits its own fields, such as another
    // name, without a second download.
    return library.exclusive(() => commit(library, owner, input, null));
  }
  const operation = library.transferPools.image.run(request.signal, () =>
    saveImageFile(library, owner, { ...input, id, projectId }, request),
  );
  const transfer = { signature, operation };
  library.imageTransfers.set(pairKey(owner, id), transfer);
  try {
    return await operation;
  } finally {
    // Only the entry of this transfer is removed, never that of a later one with the same id.
    if (library.imageTransfers.get(pairKey(owner, id)) === transfer) library.imageTransfers.delete(pairKey(owner, id));
  }
}
