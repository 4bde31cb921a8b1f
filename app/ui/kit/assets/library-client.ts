/**
 * The pages' access to the account's asset library, on this computer or in the cloud. A save counts only after the asset and the
 * first bytes of its file have been read back. Until then a stored draft keeps the asset, even if the page is closed.
 */
import { databases, recordKeys } from '../../../rules/databases.ts';
import { pageEvent } from '../../../rules/events.ts';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { publish } from '../publish.ts';
import { type JsonObject, objectOf, stringOf } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import type { LibraryAsset, LibraryListOptions, LocalProject, RozudovuLibrary } from '../contracts/projects.ts';
import { dataUrlOf } from '../data-url.ts';
import { database } from '../database.ts';
import { desktop, localMode } from '../desktop.ts';
import { workspace } from '../page/frame-client.ts';
import { type AssetPage, assetPages } from './asset-pages.ts';
import {
  type AutomationProject,
  isAutomationId,
  latestDraft,
  mergeAutomationProjects,
  projectUsing,
  readAutomationProject,
} from './automation-projects.ts';
import { announceLibraryChange } from './library-signal.ts';
import { messageInReply, RequestFailure, request as requestJson, withUserMessage } from '../request.ts';
import { stored } from '../stored.ts';

const PAGE_LIMIT_MS = 15_000;
/** Enough assets to fill a large window. */
const FIRST_ASSETS = 120;
/** An iframe that is out of view may never be painted, so the wait for a paint has a limit. */
const LONGEST_PAINT_MS = 200;
const DRAFTS_AT_ONCE = 4;
/** The library takes no more ids in one request. */
const REMOVALS_AT_ONCE = 1000;
const ACCOUNT_CHANGED = '账号已切换';

/** A failed library request, with details that only some callers need. */
class LibraryFailure extends Failure {
  /** The projects that use the asset and so prevent its removal. */
  declare projects?: unknown;
  /** Seconds to wait before asking again for a video that isn't ready yet. */
  declare retryAfter?: number;
  /** The existing asset that the library returned, although a separate copy was to be saved. */
  declare duplicateAsset?: LibraryAsset;
  /** The ids that were removed before the failure. */
  declare deleted?: string[];
}

/** An asset as it was sent, kept until its save is confirmed. */
interface LibrarySaveDraft {
  key: string;
  owner: string;
  asset: LibraryAsset;
  /** The asset's file, if the caller gave one. The draft then has no `dataUrl`, which would take long to store. */
  file?: Blob;
}

const drafts = database<{ uploads: LibrarySaveDraft }>(databases.libraryPending);

type RequestOptions = Parameters<RozudovuLibrary['request']>[1] & { json?: unknown; timeoutMs?: number };

function libraryFailure(error: unknown): unknown {
  if (!(error instanceof RequestFailure)) return withUserMessage(error);
  const { reply, status } = error;
  const failure = new LibraryFailure(error.message, { status, cause: error });
  if (reply['code'] === 'asset_in_use') Object.assign(failure, { code: 'asset_in_use', projects: reply['projects'] });
  if (status === 409 && reply['code'] === 'video_result_pending' && reply['result_pending'] === true) {
    const seconds = Number(reply['retry_after']) || 20;
    Object.assign(failure, { code: 'video_result_pending', retryAfter: Math.min(120, Math.max(1, seconds)) });
  }
  return failure;
}

/** Checks that the saved file can be read, by reading its first bytes. */
async function readBack(address: string, signal?: AbortSignal): Promise<void> {
  const refused = new Failure('文件未能回读，保存尚未确认');
  if (!address) throw refused;
  const reply = await fetch(address, { mode: 'same-origin', cache: 'no-store', headers: { Range: 'bytes=0-63' }, signal });
  const reader = reply.body?.getReader();
  try {
    const first = reply.ok ? await reader?.read() : undefined;
    if (!first?.value?.length) throw refused;
  } finally {
    reader?.cancel().catch(() => undefined);
  }
}

/** Waits until the last changes are on the screen, because loading megabytes would delay them. A hidden page doesn't wait. */
const painted = (): Promise<void> =>
  document.visibilityState === 'hidden'
    ? Promise.resolve()
    : new Promise(resolve => {
        const late = setTimeout(resolve, LONGEST_PAINT_MS);
        requestAnimationFrame(() => {
          clearTimeout(late);
          setTimeout(resolve);
        });
      });

export function createLibraryClient(): RozudovuLibrary {
  let owner = '';
  let mutationRevision = 0;
  let batchDepth = 0;
  let batchChanged = false;
  const pending = new Map<string, LibraryAsset>();
  /** Assets as last listed or saved. */
  const knownAssets = new Map<string, LibraryAsset>();

  /** The account that is signed in now. `same` throws if another one has signed in since. */
  function forOwner(): { name: string; same(message?: string): void } {
    const name = owner;
    if (!name) throw new Failure('请先登录');
    return {
      name,
      same(message = ACCOUNT_CHANGED) {
        if (owner !== name) throw new Failure(message);
      },
    };
  }

  async function request<T = JsonObject>(path: string, options: RequestOptions = {}): Promise<T> {
    const { method, body, json, headers, signal, timeoutMs } = options;
    try {
      const reply = await requestJson<T & { ok?: unknown }>(`/api/library${path}`, {
        method,
        text: body,
        json,
        headers: { 'Content-Type': 'application/json', ...headers },
        owner,
        signal,
        timeoutMs,
        message: messageInReply,
        fallback: '操作未完成，请重试',
        unreadableText: '服务器未返回有效结果，请重试',
      });
      if (reply?.ok !== true) throw new Failure('操作未完成，请重试');
      return reply;
    } catch (error) {
      throw libraryFailure(error);
    }
  }

  // ---- Listing

  async function automationProjects(id: string | null, local: boolean, signal?: AbortSignal): Promise<AutomationProject[]> {
    const { name, same } = forOwner();
    const query = local ? '?storage=local' : '';
    const { projects } = await request<{ projects?: LocalProject[] }>(`/projects${query}`, { signal });
    if (!Array.isArray(projects)) throw new Failure('项目列表读取失败，请重试');
    const wanted = projects.filter(project => isAutomationId(project.id) && (id === null || project.id === id));
    const read: AutomationProject[] = [];
    for (let at = 0; at < wanted.length; at += DRAFTS_AT_ONCE) {
      const group = wanted.slice(at, at + DRAFTS_AT_ONCE).map(async project => {
        const reply = await request(`/workflow/${encodeURIComponent(project.id)}/draft${query}`, { signal });
        return readAutomationProject(project, latestDraft(name, project.id, reply));
      });
      read.push(...(await Promise.all(group)));
    }
    same();
    return read;
  }

  const pages = assetPages();
  const listed = (asset: LibraryAsset, name: string): LibraryAsset => ({
    ...asset,
    cloudSaved: !asset.localSaved,
    sourceImageOwner: name,
  });

  /** Loads only the newest assets, which is quick however large the library is. */
  async function newest({ projectId = '', signal, onFirst }: LibraryListOptions): Promise<void> {
    const { name, same } = forOwner();
    const path = `/assets?offset=0&storage=local&review=kept&projectId=${encodeURIComponent(projectId)}&newest=${FIRST_ASSETS}`;
    const { assets } = await request<AssetPage>(path, { signal, timeoutMs: PAGE_LIMIT_MS });
    same();
    // The whole list may have arrived first.
    if (Array.isArray(assets) && !pages.isKnown(name)) onFirst?.(assets.map(asset => listed(asset, name)));
  }

  async function completeList({ projectId, localOnly = false, signal }: LibraryListOptions): Promise<LibraryAsset[]> {
    const { name, same } = forOwner();
    client.lastWarning = '';
    const assets = new Map<string, LibraryAsset>();
    const incomplete = '资产列表不完整，请刷新重试';
    for (let offset: number | null = 0; offset !== null; ) {
      const path: string = `/assets?offset=${offset}${localOnly ? '&storage=local&review=kept' : ''}`;
      const read = (headers?: Record<string, string>) => request<AssetPage>(path, { headers, signal, timeoutMs: PAGE_LIMIT_MS });
      const page: AssetPage = offset === 0 && localMode() ? await pages.firstPage(name, localOnly, read) : await read();
      if (!Array.isArray(page.assets)) throw new Failure(incomplete);
      for (const asset of page.assets) assets.set(asset.id, listed(asset, name));
      if (page.cloudWarning) client.lastWarning = stringOf(page.cloudWarning);
      const next: number | null = page.nextOffset == null ? null : Number(page.nextOffset);
      // Without progress this loop would never end.
      if (next !== null && !(next > offset)) throw new Failure(incomplete);
      offset = next;
    }
    const projects = projectId ? await automationProjects(projectId, localOnly, signal) : [];
    same();
    mergeAutomationProjects(assets, projects, name);
    for (const [id, asset] of assets) knownAssets.set(id, asset);
    return [...assets.values()].filter(asset => (projectId ? asset.projectId === projectId : !isAutomationId(asset.projectId)));
  }

  async function list(options: LibraryListOptions = {}): Promise<LibraryAsset[]> {
    if (!options.progressive || !localMode()) return completeList(options);
    const [account, revision] = [owner, mutationRevision];
    const current = () => owner === account && mutationRevision === revision && !options.signal?.aborted;
    // Failures are ignored here: reading the whole list reports them.
    if (options.onFirst && !pages.isKnown(account)) {
      await newest(options).catch(() => undefined);
      await painted();
    }
    const local = await completeList({ ...options, localOnly: true });
    completeList({ ...options, localOnly: false }).then(
      assets => current() && options.onUpdate?.(assets),
      () => {
        if (current()) client.lastWarning = '云端素材暂时无法读取，本机素材仍可使用';
      },
    );
    return local;
  }

  // ---- Saving

  /** What is sent to save an asset: no state of the page, and no file that the library already has. */
  function payloadOf(asset: Partial<LibraryAsset>, existing: boolean): LibraryAsset {
    const id = asset.id || crypto.randomUUID();
    const projectId = asset.projectId ?? currentProject();
    // Add no default name here: when an asset is changed, the library keeps the value of every field that isn't sent.
    const payload = { ...asset, id, projectId, cloudSaved: existing } as LibraryAsset;
    for (const field of ['blob', 'previewUrl', 'originalFile', 'uploading', 'saveError']) delete payload[field];
    // Saving an asset puts it back if it had been taken out of the library.
    if (localMode()) Object.assign(payload, { inLibrary: true, reviewState: 'kept' });
    if (existing && !payload.dataUrl?.startsWith('data:')) delete payload.dataUrl;
    return payload;
  }

  function keepDraft(account: string, payload: LibraryAsset, file: unknown): Promise<unknown> {
    const draft: LibrarySaveDraft = { key: recordKeys.libraryPending(account, payload.id), owner: account, asset: payload };
    if (file instanceof Blob && payload.dataUrl?.startsWith('data:'))
      Object.assign(draft, { asset: { ...payload, dataUrl: undefined }, file });
    return drafts.run(['uploads'], 'readwrite', tx => tx.put('uploads', draft));
  }

  const forgetDraft = (account: string, id: string) =>
    drafts.run(['uploads'], 'readwrite', tx => tx.delete('uploads', recordKeys.libraryPending(account, id)));

  /** An updated page may run with an older main process. Local imports would then go to the cloud. */
  function refuseUnreadyDesktop(): void {
    const files = desktop.files();
    if (!files || files.runtimeReady || window.top?.RozudovuDemo?.enabled) return;
    throw new Failure('本地保存服务尚未启动，请关闭并重新打开开发版后再导入素材');
  }

  async function save(
    asset: Partial<LibraryAsset>,
    { signal }: { signal?: AbortSignal } = {},
  ): Promise<LibraryAsset & { duplicate?: boolean }> {
    refuseUnreadyDesktop();
    if (asset['projectAlias'])
      throw new Failure(`这是剧目中的素材，请进入“${stringOf(asset['projectName']) || '自动运行项目'}”修改名称或重新上传`);
    const account = forOwner();
    const existing = Boolean(asset.cloudSaved || asset.localSaved);
    const payload = payloadOf(asset, existing);
    asset.id = payload.id;
    try {
      await keepDraft(account.name, payload, asset['blob']).catch(() => undefined);
      const { saved, duplicate } = await sendAndProve(payload, existing, account.same, signal);
      pending.delete(payload.id);
      await forgetDraft(account.name, payload.id).catch(() => undefined);
      account.same('账号已切换，请重新打开资产库');
      delete asset.saveError;
      Object.assign(asset, saved, { cloudSaved: !saved.localSaved, sourceImageOwner: account.name });
      const result = { ...asset } as LibraryAsset;
      knownAssets.set(result.id, { ...result });
      changed();
      return { ...result, duplicate };
    } catch (error) {
      if (owner === account.name) pending.set(payload.id, { ...payload, cloudSaved: existing, saveError: messageOf(error) });
      throw error;
    }
  }

  async function sendAndProve(
    payload: LibraryAsset,
    existing: boolean,
    same: (message: string) => void,
    signal?: AbortSignal,
  ): Promise<{ saved: LibraryAsset; duplicate: boolean }> {
    const switched = '账号已切换，请重新打开资产库';
    const path = existing ? `/assets/${encodeURIComponent(payload.id)}` : '/assets';
    const reply = await request<{ asset?: LibraryAsset; duplicate?: unknown }>(path, {
      method: existing ? 'PUT' : 'POST',
      json: payload,
      signal,
    });
    same(switched);
    const id = reply.asset?.id;
    if (!id) throw new Failure('保存未获得完整确认，可点击重试');
    const { asset: saved } = await request<{ asset?: LibraryAsset }>(`/assets/${encodeURIComponent(id)}`, { signal });
    if (saved?.id !== id) throw new Failure('保存后读取校验失败，可点击重试');
    const duplicate = reply.duplicate === true;
    if (!existing && payload['allowDuplicate'] === true && saved.id !== payload.id)
      throw Object.assign(new LibraryFailure('保存返回了已有素材编号，尚未确认独立资产'), duplicate && { duplicateAsset: saved });
    if (saved.kind !== 'prompt') await readBack(saved.dataUrl ?? '', signal);
    same(switched);
    return { saved, duplicate };
  }

  async function restorePending(): Promise<void> {
    const { name } = forOwner();
    const kept = await drafts.run(['uploads'], 'readonly', tx => tx.all('uploads')).catch(() => []);
    const whole = async ({ asset, file }: LibrarySaveDraft): Promise<LibraryAsset> =>
      file ? { ...asset, dataUrl: pending.get(asset.id)?.dataUrl ?? (await dataUrlOf(file)) } : asset;
    const read = await Promise.allSettled(kept.filter(draft => draft.owner === name).map(whole));
    if (owner !== name) return;
    // A draft whose file can't be read now stays stored for the next time.
    for (const draft of read) if (draft.status === 'fulfilled') pending.set(draft.value.id, draft.value);
  }

  async function retry(): Promise<{ success: number; failed: number; errors: string[] }> {
    await restorePending();
    const errors: string[] = [];
    const waiting = [...pending.values()];
    for (const asset of waiting) await save(asset).catch(error => errors.push(messageOf(error)));
    return { success: waiting.length - errors.length, failed: errors.length, errors };
  }

  async function discardPending(id: string): Promise<void> {
    const { name } = forOwner();
    pending.delete(id);
    await forgetDraft(name, id);
  }

  // ---- Removing

  /** True if the library on this computer will itself refuse to remove assets that a project still uses. */
  const checkedLocally = (ids: readonly string[]) =>
    localMode() && ids.every(id => knownAssets.get(id)?.localSaved === true && !knownAssets.get(id)?.['cloudOriginal']);

  async function assertRemovable(ids: string[]): Promise<void> {
    const project = projectUsing(ids, await automationProjects(null, checkedLocally(ids)));
    if (!project) return;
    throw new Failure(`素材仍被“${project.name}”使用，未执行删除。请先在项目中移出素材；项目引用的原文件不能直接删除。`);
  }

  async function removeMany(list: string[]): Promise<{ deleted: string[]; filesKept?: boolean }> {
    const ids = [...new Set(list)];
    if (!ids.length) return { deleted: [] };
    const { name, same } = forOwner();
    const local = localMode();
    if (!checkedLocally(ids)) await assertRemovable(ids);
    const deleted: string[] = [];
    const size = local ? REMOVALS_AT_ONCE : 1;
    try {
      for (let at = 0; at < ids.length; at += size) {
        same();
        const chunk = ids.slice(at, at + size);
        if (local) await request('/assets/remove', { method: 'POST', body: JSON.stringify({ ids: chunk }) });
        else await request(`/assets/${encodeURIComponent(chunk[0] ?? '')}`, { method: 'DELETE' });
        deleted.push(...chunk);
      }
      return { deleted, filesKept: local };
    } catch (error) {
      throw error instanceof Error ? Object.assign(error, { deleted }) : error;
    } finally {
      for (const id of deleted) knownAssets.delete(id);
      if (deleted.length && owner === name) changed();
    }
  }

  // ---- Announcing changes

  function changed(): void {
    mutationRevision += 1;
    if (batchDepth) batchChanged = true;
    else announceLibraryChange();
  }

  async function batch<T>(action: () => Promise<T>): Promise<T> {
    batchDepth += 1;
    try {
      return await action();
    } finally {
      batchDepth -= 1;
      if (!batchDepth && batchChanged) {
        batchChanged = false;
        changed();
      }
    }
  }

  // ---- Account and projects

  function setOwner(value: string): void {
    const name = String(value || '');
    if (name) workspace()?.setOwner(name);
    if (name !== owner) {
      owner = name;
      pending.clear();
      knownAssets.clear();
      mutationRevision += 1;
    }
    // The project context shows its own failures.
    window.DaveduProjects?.setOwner(name).catch(() => undefined);
  }

  /** Returns true if the program made this project for chats or automatic runs. Users don't choose such projects. */
  function isInternalProject(project: LocalProject | null | undefined): boolean {
    const id = project?.id;
    if (!id) return false;
    if (id.startsWith('davedu-chat-workspace-') || isAutomationId(id)) return true;
    if (!owner) return false;
    try {
      // Older chat projects have ids without a fixed form.
      return objectOf(JSON.parse(stored(storedKeys.chatWorkspace(owner)).get()))['id'] === id;
    } catch {
      return false;
    }
  }

  async function projects(): Promise<LocalProject[]> {
    const { same } = forOwner();
    const reply = await request<{ projects?: LocalProject[] }>('/projects');
    same();
    if (!Array.isArray(reply.projects)) throw new Failure('项目列表读取失败');
    return reply.projects.filter(project => !isInternalProject(project));
  }

  function currentProject(): string {
    const context = window.DaveduProjects;
    if (context?.enabled) return context.id();
    return owner ? stored(storedKeys.project(owner)).get() : '';
  }

  function selectProject(id: string): unknown {
    const context = window.DaveduProjects;
    if (context?.enabled) return context.select(id);
    stored(storedKeys.project(forOwner().name)).set(id);
    return window.dispatchEvent(pageEvent('library-project-changed'));
  }

  const client: RozudovuLibrary = {
    request,
    setOwner,
    list,
    save,
    remove: id => removeMany([id]),
    removeMany,
    batch,
    get batching() {
      return batchDepth > 0;
    },
    assertRemovable,
    discardPending,
    retry,
    restorePending,
    projects,
    isInternalProject,
    currentProject,
    selectProject,
    fileData: dataUrlOf,
    pending,
    changed,
    isLocal: localMode,
    lastWarning: '',
  };
  return client;
}

export function installLibraryClient(): void {
  if (!window.rozudovuLibrary) publish('rozudovuLibrary', createLibraryClient());
}
