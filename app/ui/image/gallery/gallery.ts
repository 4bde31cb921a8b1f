// The current project's images, the selection among them, and what the user does with them.
import { resourceOf, resourcePath } from '../../../rules/cloud-paths.ts';
import { Failure } from '../../../rules/failure.ts';
import type { OpenDialog } from '../../kit/design/dialog.tsx';
import { imageRequest } from '../../kit/image-job.ts';
import { type GalleryMedia, jobPreviewSource } from '../../kit/media/gallery-media.tsx';
import { offerDownload, createGrowingFile } from '../../kit/media/save-file.ts';
import { siteConfirm, sitePrompt } from '../../kit/site-dialogs.tsx';
import type { ImageJobs } from '../jobs/jobs.ts';
import {
  cleanImageName,
  type ImageResultRecord,
  imageExtension,
  isMissing,
  makeUniqueName,
  nameOf,
  safeFileStem,
} from '../records/record.ts';
import type { ImageResults } from '../records/results.ts';
import type { LibrarySaves } from '../saving/library-saves.ts';
import type { LocalSaves } from '../saving/local-saves.ts';
import { READY, type Session } from '../session.ts';
import { IDS, rememberFocus, showImageJob } from './elements.ts';
import { buildZip, type PackedImage } from './package.ts';
import { openPreview } from './preview.tsx';
import { detailsOf, isExpiring } from './texts.ts';

const DOWNLOAD_KEPT_MS = 2000;
/**
 * Limits each delete request on its own. Deleting images of three jobs sends three requests, each
 * with this limit.
 */
const REQUEST_MS = 45_000;

/**
 * Each name is handled in `Gallery.act` and also ends up in the `data-action` attribute of the
 * card's buttons.
 */
export type CardAction =
  'retry-local-save' | 'reveal' | 'show-retry' | 'details' | 'delete' | 'download' | 'save' | 'retry' | 'rename';

interface GalleryOptions {
  session: Session;
  results: ImageResults;
  jobs: ImageJobs;
  localSaves: LocalSaves;
  librarySaves: LibrarySaves;
  media: GalleryMedia<ImageResultRecord>;
}

/** The address of the small preview that the library or the cloud makes of an image; empty if there is none. */
export function previewSource({ dataUrl = '', localSaved }: ImageResultRecord): string {
  // Only a locally saved image whose address is a library asset gets the thumbnail parameter
  // below. Everything else is left to `jobPreviewSource`.
  if (!localSaved || resourceOf(dataUrl, location.origin)?.kind !== 'libraryAsset') return jobPreviewSource(dataUrl);
  const url = new URL(dataUrl, location.origin);
  // Other parameters stay: an address ending in "?v=2" then ends in "?v=2&thumbnail=1". The origin
  // is left out of the result.
  url.searchParams.set('thumbnail', '1');
  return url.pathname + url.search;
}

export class Gallery {
  /** True while an action runs: saving, deleting, packing or opening a folder. Only one may run at a time. */
  resultActionBusy = false;
  /**
   * Holds ids, which may outlive their records or the right to manage them. Read the selection
   * through `selectedImages`, which drops those.
   */
  readonly selected = new Set<string>();
  /**
   * Separate from `resultActionBusy`, so a download started on a card doesn't block other actions,
   * and several can run side by side.
   */
  readonly downloading = new Set<string>();
  private preview: OpenDialog | null = null;
  private readonly session: Session;

  constructor(readonly parts: GalleryOptions) {
    this.session = parts.session;
  }

  // ---- The selection

  selectableImages(): ImageResultRecord[] {
    return this.parts.results.all.filter(record => this.session.galleryImage(record));
  }

  selectedImages(): ImageResultRecord[] {
    // The result follows the order of the results, not the order in which the user selected.
    return this.selectableImages().filter(({ id }) => this.selected.has(id));
  }

  select(records: readonly ImageResultRecord[]): void {
    // Replaces the whole selection. Unlike `toggle`, it checks neither rights nor a running
    // action.
    this.selected.clear();
    for (const { id } of records) this.selected.add(id);
    this.session.redraw('gallery');
  }

  toggle(id: string): void {
    if (this.resultActionBusy || !this.session.canManageImage(this.parts.results.get(id))) return;
    // `delete` returns false if the id wasn't selected, and only then is it added.
    if (!this.selected.delete(id)) this.selected.add(id);
    this.session.redraw('gallery');
  }

  // ---- The preview

  openPreview(id: string): void {
    const { results, media } = this.parts;
    const record = results.get(id);
    if (!this.session.canManageImage(record) || record.pending || !record.dataUrl) return;
    this.closePreview();
    // The check looks the record up by id each time, so it judges the present state and not the
    // record the preview was opened with.
    this.preview = openPreview(record, media, () => this.session.canManageImage(results.get(id)));
  }

  closePreview(): void {
    this.preview?.close();
    this.preview = null;
  }

  // ---- Actions

  /** Runs `work` and blocks other actions until it has ended. Call this only while no other action is running. */
  async whileBusy<T>(work: () => Promise<T>): Promise<T> {
    this.resultActionBusy = true;
    this.session.redraw('gallery');
    try {
      // The `await` is needed: without it the `finally` block would release the gallery as soon as
      // the work had started.
      return await work();
    } finally {
      this.resultActionBusy = false;
      this.session.redraw('gallery');
    }
  }

  private async runResultAction(action: () => Promise<unknown>): Promise<void> {
    // A second action is dropped silently, not queued. Nothing is awaited between this check and
    // the flag being set in `whileBusy`, so two quick clicks can't both pass.
    if (this.resultActionBusy) return;
    // Has to come before `whileBusy`, whose redraw disables the pressed button and so takes its
    // focus.
    const giveFocusBack = rememberFocus();
    await this.whileBusy(action).catch(error => this.session.report(error, '操作失败，请重试'));
    // The buttons must be enabled in the document before the focus goes back, because
    // `giveFocusBack` passes over disabled ones.
    this.session.drawNow();
    giveFocusBack();
  }

  async act(action: CardAction, id: string): Promise<unknown> {
    const { session, results, jobs, localSaves, librarySaves } = this.parts;
    const record = results.get(id);
    // Applies to every action, also to those that only show something, such as the details.
    if (this.resultActionBusy) return;
    if (!session.canManageImage(record)) return session.setStatus('当前账号无权操作此图片', 'error');
    switch (action) {
      case 'retry-local-save':
        return this.runResultAction(() => localSaves.ensureLocalImage(record));
      case 'reveal':
        return this.runResultAction(() => this.reveal(record));
      case 'show-retry':
        return showImageJob(record.retryJobId ?? '');
      case 'details':
        return siteConfirm({
          variant: 'notice',
          alertOnly: true,
          title: '图片任务详情',
          confirmText: '关闭',
          ...detailsOf(record),
        });
      case 'delete':
        return this.runResultAction(() => this.deleteImages([record]));
      case 'download':
        // Runs outside `runResultAction`, so it reports its own errors and leaves the other
        // actions usable.
        return this.downloadImage(record).catch(error => session.report(error, '图片下载失败'));
      case 'save':
        return this.runResultAction(() => librarySaves.saveImage(id));
      case 'retry':
        return jobs.retryImageJob(id).catch(error => session.report(error, '重新生成失败'));
      case 'rename':
        return this.renameImage(record);
    }
  }

  save(records: readonly ImageResultRecord[]): Promise<void> {
    return this.runResultAction(() => this.parts.librarySaves.saveAllImages(records));
  }

  downloadSelected(): Promise<void> {
    return this.runResultAction(() => this.downloadSelectedImages());
  }

  deleteSelected(): Promise<void> {
    // The selection is read when the action really starts. If another one is running, nothing is
    // read or deleted.
    return this.runResultAction(() => this.deleteImages(this.selectedImages()));
  }

  /** Saves the images that expire soon. If the library keeps no files on this computer, selects them for a download instead. */
  async rescueExpiring(): Promise<void> {
    const { session, localSaves } = this.parts;
    const expiring = this.selectableImages().filter(record => isExpiring(record));
    if (!session.isLocal) {
      this.select(expiring);
      // Draws the new selection at once, so the download button is up to date before it gets the
      // focus.
      session.drawNow();
      return document.getElementById(IDS.downloadSelected)?.focus();
    }
    await this.runResultAction(async () => {
      // If one image is already lost, the others are still saved.
      const failures: unknown[] = [];
      // Saves one image after the other. If the second and fourth of five fail, three are saved
      // and only the second one's error is reported.
      for (const record of expiring) await localSaves.ensureLocalImage(record).catch(error => failures.push(error));
      if (failures.length) throw failures[0];
    });
  }

  private async reveal({ localSaved, assetId, owner }: ImageResultRecord): Promise<void> {
    if (!localSaved || !assetId) throw new Failure('图片尚未保存到本地');
    await imageRequest('/api/desktop-local/results', { method: 'POST', json: { action: 'reveal', ids: [assetId] }, owner });
    this.session.setStatus('已打开图片所在位置', 'success');
  }

  /** Renames only the record: an asset in the library keeps its name. */
  private async renameImage(record: ImageResultRecord): Promise<void> {
    const { session, results } = this.parts;
    const { id } = record;
    // Taken before the dialog opens, so that a change of the session while the user types is
    // noticed afterwards.
    const scope = session.capture();
    const entered = await sitePrompt('修改图片名称', nameOf(record), { maxLength: 200, confirmText: '保存名称' });
    // Looked up again, because the record may have been deleted or changed while the dialog was
    // open.
    const before = results.get(id);
    if (entered === null || !session.canManageImage(before)) return;
    const name = cleanImageName(entered);
    if (!name) return session.setStatus('图片名称不能为空', 'error');
    const isListed = () => scope.current() && results.get(id) !== undefined;
    // The new name shows immediately, before it is stored. The `catch` below takes it back if
    // storing fails.
    results.update(id, { name });
    try {
      await results.persistResults({ requireDatabase: true });
      if (isListed()) session.setStatus('图片名称已修改', 'success');
    } catch {
      if (!isListed()) return;
      // Undone only while the record still has the name set here, so a newer name isn't
      // overwritten.
      if (results.get(id)?.name === name) results.update(id, { name: before.name });
      // A second failure is swallowed, since the user gets the error message below in either case.
      await results.persistResults().catch(() => undefined);
      session.setStatus('图片名称保存失败，请重试修改。', 'error');
    }
  }

  private async downloadImage(record: ImageResultRecord): Promise<void> {
    // A second click on the same image does nothing while its download runs.
    if (this.downloading.has(record.id)) return;
    this.downloading.add(record.id);
    this.session.redraw('gallery');
    try {
      const name = nameOf(record) + imageExtension(record);
      offerDownload(await this.parts.librarySaves.imageBlob(record), name, DOWNLOAD_KEPT_MS);
      this.session.setStatus(`下载已开始：${name}`, 'success');
    } finally {
      this.downloading.delete(record.id);
      this.session.redraw('gallery');
    }
  }

  private async downloadSelectedImages(): Promise<void> {
    const { session, librarySaves } = this.parts;
    const targets = this.selectedImages().filter(record => record.dataUrl && !isMissing(record));
    const [first] = targets;
    if (!first) return;
    // One image is offered as a plain file, without a ZIP around it. Images without an address or
    // with a missing file are already left out, so this can happen with a larger selection too.
    if (targets.length === 1) return this.downloadImage(first);
    const count = targets.length;
    // Fetches an image only when `buildZip` asks for the next one, so the images aren't all loaded
    // at the start. The packing message at the end appears only if `buildZip` asks once more after
    // the last image.
    async function* fetched(): AsyncGenerator<PackedImage> {
      const names = new Set<string>();
      for (const [index, record] of targets.entries()) {
        session.setStatus(`正在准备下载 ${index + 1}/${count} 张…`);
        const name = makeUniqueName(safeFileStem(record.name), names) + imageExtension(record);
        yield { name, blob: await librarySaves.imageBlob(record) };
      }
      session.setStatus(`正在打包本次选择的 ${count} 张图片…`);
    }
    // Passed as a function because `buildZip` calls it only once the first image has been read. If
    // that one fails, no file has been started. The day in the name is the UTC day.
    const save = () => createGrowingFile(`AI生图_${new Date().toISOString().slice(0, 10)}.zip`);
    // False means that the user cancelled, which only resets the status. Failures are thrown and
    // reported by `runResultAction`.
    if (await buildZip(fetched(), count, save)) session.setStatus(`已打包下载 ${count} 张图片`, 'success');
    else session.setStatus(READY);
  }

  /**
   * Deletes the records, and the images in the cloud. Files on this computer and library assets stay. A job that is still running
   * is still charged.
   */
  private async deleteImages(records: readonly ImageResultRecord[]): Promise<void> {
    const { session, results } = this.parts;
    const targets = records.filter(record => session.canManageImage(record));
    if (!targets.length) return;
    const scope = session.capture();
    const running = targets.some(({ pending }) => pending) ? '进行中的任务会在后台完成，删除记录不会取消计费。' : '';
    const agreed = await siteConfirm({
      title: `删除 ${targets.length} 张生成记录？`,
      description: '删除后，这些记录将从生成结果中移除，不会再自动保存。',
      note: `已保存的本地文件及资产库图片会保留；如需删除文件，可在作品中心移入回收站。${running}`,
    });
    if (!agreed) return;
    // Called again before each step that deletes, because the account can change during any of the
    // awaits.
    const guard = () => scope.guard('账号已切换，请重新选择图片');
    const inCloud = targets.filter(({ jobProtocol }) => jobProtocol === 1);
    // Sends one request per job: images 0 and 2 of one job and image 1 of another give two
    // requests, with [0, 2] and [1].
    for (const jobId of new Set(inCloud.map(record => record.jobId))) {
      const ofJob = inCloud.filter(record => record.jobId === jobId);
      guard();
      await deleteJobImages(
        jobId,
        ofJob.map(({ index }) => Number(index)),
      );
    }
    guard();
    // The records go last. If a request to the cloud fails, they are all still listed and the user
    // can try again; images already gone by then don't stop the second attempt, because
    // `deleteJobImages` accepts a 404 or 410.
    await results.delete(targets.map(({ id }) => id));
    // Removes only the deleted ids, so other selected images stay selected.
    for (const { id } of targets) this.selected.delete(id);
    this.closePreview();
    session.setStatus(`已删除 ${targets.length} 张生成记录`, 'success');
  }
}

/** Deletes images of a job in the cloud. Images that the cloud doesn't have count as deleted. */
async function deleteJobImages(jobId: string, indexes: number[]): Promise<void> {
  const path = `${resourcePath({ kind: 'imageJob', id: jobId })}/images`;
  await imageRequest(path, { method: 'DELETE', json: { indexes }, timeoutMs: REQUEST_MS }).catch(error => {
    if (!(error instanceof Failure && (error.status === 404 || error.status === 410))) throw error;
  });
}
