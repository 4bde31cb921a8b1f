// The functions that the script studio calls through this page's frame. The studio's images are ordinary jobs. Their records name
// the studio's document and the key of the wanted image. A key that has a job gets another only if the user retries a failed job.
import { isAssetKind } from '../../rules/asset-kinds.ts';
import { Failure, messageOf } from '../../rules/failure.ts';
import { lockNames } from '../../rules/stored-keys.ts';
import { isFilled } from '../../rules/text.ts';
import type { DaveduImageComposer, StudioImageEntry, StudioImageResult, StudioImageScope } from '../kit/contracts/image.ts';
import type { LibraryAsset } from '../kit/contracts/projects.ts';
import { MAX_IMAGE_PROMPT } from '../kit/image-job.ts';
import { withLockIfFree } from '../kit/locks.ts';
import { isReferenceFile, referenceOf, uploadReferenceImage } from '../kit/media/reference-image.ts';
import { siteConfirm } from '../kit/site-dialogs.tsx';
import type { ImagePage } from './page.ts';
import { type ImageResultRecord, isExpired, isReady } from './records/record.ts';

const MAX_ENTRIES = 300;
const STUDIO_RATIOS = ['9:16', '16:9', '1:1', '4:3', '3:4'];
const SUBMITTING = '生图正在提交或上传，请稍后';
const RECOVERING = '生图记录正在恢复，请稍后';
const NO_REFERENCES = '当前生图模型不支持参考图，请更换支持参考图的模型';

const isValidEntry = (entry: StudioImageEntry | null) =>
  entry?.key && entry.name && isAssetKind(entry.kind) && isFilled(entry.prompt, MAX_IMAGE_PROMPT);

/**
 * An error counts as a failure only if it stands alone. A record that is still pending, holds
 * image data or was saved is left out, so it can't be ordered again because of an error text it
 * carries.
 */
const hasFailed = ({ error, pending, dataUrl, saved }: ImageResultRecord) => Boolean(error) && !pending && !dataUrl && !saved;

/**
 * Compares id and project and takes an undefined `inLibrary` as present. The short entries that
 * `saveStudioImages` adds to the list, with only id, name and project, therefore match too.
 */
const isKeptIn = (assets: readonly LibraryAsset[], { saved, assetId, projectId }: ImageResultRecord) =>
  saved &&
  assets.some(asset => asset.id === assetId && asset.projectId === projectId && asset.inLibrary !== false && !asset.mediaMissing);

/**
 * Missing fields become empty strings, false or a default, so an absent resolution is reported as
 * '1k'. `expiresAt` is left out once the image is saved locally.
 */
const studioResult = (record: ImageResultRecord, localPreferred: boolean): StudioImageResult => ({
  id: record.id,
  key: record.sourceAsset?.studioKey ?? '',
  assetId: record.assetId,
  saved: Boolean(record.saved),
  pending: Boolean(record.pending),
  accepted: Boolean(record.accepted),
  progressStatus: record.progressStatus ?? '',
  error: record.error ?? '',
  dataUrl: record.dataUrl ?? '',
  name: record.name,
  ratio: record.ratio,
  resolution: record.resolution || '1k',
  steps: Number(record.steps),
  retryJobId: record.retryJobId,
  ...(!record.localSaved && { expiresAt: record.expiresAt }),
  expired: isExpired(record),
  localPreferred,
  localSaved: Boolean(record.localSaved),
  localSaveState: record.localSaveState ?? 'queued',
  localSaveError: record.localSaveError ?? '',
});

export function createStudioBridge(page: ImagePage): DaveduImageComposer {
  const { session, results, settings, composer, batch, jobs, lock, localSaves, librarySaves, gallery } = page;

  // Reads the session anew at each call, so repeating the check after an `await` detects a change
  // of account or project.
  const isScope = (scope: { owner: string; projectId: string }) =>
    scope.owner === session.owner && scope.projectId === session.projectId;
  const checkScope = (scope: { owner: string; projectId: string }) => {
    if (!isScope(scope)) throw new Failure('账号或项目已变化');
  };
  // Comparing the two owners keeps records that were loaded for another account from counting as
  // ready.
  const isLoaded = () => session.owner !== '' && results.resultsOwner === session.owner;
  const isSubmitting = () => lock.held || composer.slot.busy;
  // The test for an empty id matters: without it an undefined `documentId` would equal the missing
  // `studioDocument` of ordinary jobs and select them all.
  const recordsOf = (documentId: string) =>
    results.all.filter(
      record => Boolean(documentId) && record.sourceAsset?.studioDocument === documentId && session.canManageImage(record),
    );
  // A `Map` keeps the last value set for a key, so the record that comes later in `results.all`
  // wins. Records a1, b1, a2 for the keys a, b, a leave a2 and b1.
  const latestOfEachKey = (documentId: string) => [
    ...new Map(recordsOf(documentId).map(record => [record.sourceAsset?.studioKey, record])).values(),
  ];

  /** Runs `work` in only one frame at a time. Two frames with the same script would otherwise both order the missing images. */
  const alone = <T>({ owner, documentId }: StudioImageScope, work: () => Promise<T>): Promise<T> =>
    withLockIfFree(
      lockNames.studioImages(owner, documentId),
      async () => {
        // The stored records are read once the lock is held and before `work` runs, because `work`
        // decides from them which images are missing or failed.
        if (!(await results.readStored())) throw new Failure(RECOVERING);
        jobs.resumePendingJobs();
        return work();
      },
      () => {
        throw new Failure(SUBMITTING);
      },
    );

  const bridge: DaveduImageComposer = {
    refreshStudioState: () => page.account.loadAccount(),

    // Does nothing, without an error, if the scope isn't the current one or the records aren't
    // loaded yet.
    openStudioDocument({ owner, projectId, documentId }) {
      if (!documentId || !isLoaded() || !isScope({ owner, projectId })) return;
      localSaves.studioScope = { owner, projectId, documentId };
      localSaves.saveReadyImagesLocally();
    },

    retryStudioLocalSave(documentId, id) {
      const record = recordsOf(documentId).find(one => one.id === id);
      if (!record || record.localSaved) return;
      // Must come before the next call, which starts the saving: by then the record has to be
      // queued with no retry time left. If its project isn't the current one, that call returns
      // early and just this reset remains.
      results.update(id, { localRetryAt: 0, localSaveState: 'queued' });
      bridge.openStudioDocument({ owner: record.owner, projectId: record.projectId, documentId });
    },

    context: () => ({ owner: session.owner, projectId: session.projectId, ready: isLoaded() && settings.config !== null }),

    // Changes the settings as well as reading them. The ratio has to be fixed first, because the
    // size is read from the settings afterwards.
    studioOptions(ratio) {
      if (!STUDIO_RATIOS.includes(ratio)) throw new Failure('剧本画幅无效，请重新选择');
      settings.fixRatio(ratio);
      return {
        ratio,
        resolution: settings.choices.resolution,
        steps: Number(settings.choices.steps),
        size: settings.selectedImageSize,
      };
    },

    studioResults: documentId => recordsOf(documentId).map(record => studioResult(record, session.isLocal)),

    studioPrice: () =>
      settings.config?.source === 'custom' || session.user?.role === 'admin' ? 0 : settings.priceOf(settings.tier),

    studioReferenceSupported: () => settings.referencesAllowed,

    async uploadStudioReference({ file, ...scope }) {
      checkScope(scope);
      if (!settings.referencesAllowed) throw new Failure(NO_REFERENCES);
      if (!isReferenceFile(file)) throw new Failure('请选择 PNG、JPG 或 WebP 图片');
      const reference = await uploadReferenceImage(file, { owner: scope.owner });
      // The account or project can change during the upload. The reference is then refused instead
      // of being handed to the wrong project.
      checkScope(scope);
      return reference;
    },

    // Checks everything first, then builds one order for each key, drops the keys that already
    // have a record while holding the locks, and submits the rest. The result covers all of the
    // document's records, not only the new ones.
    async generateStudioAssets({ documentId, entries, ratio, options, ...scope }) {
      checkScope(scope);
      if (!bridge.context().ready) throw new Failure(RECOVERING);
      if (isSubmitting()) throw new Failure(SUBMITTING);
      if (!settings.config?.configured) throw new Failure('请先配置图片生成服务');
      // One invalid entry refuses the whole call, so no part of a batch is ordered. 300 entries
      // pass and 301 don't.
      if (
        !documentId ||
        !Array.isArray(entries) ||
        !entries.length ||
        entries.length > MAX_ENTRIES ||
        !entries.every(isValidEntry)
      )
        throw new Failure('每项资产需有效提示词，最多 2048 字；一次最多 300 项');
      const current = bridge.studioOptions(ratio);
      // Compares JSON texts, so `options` must have its fields in the order that `studioOptions`
      // returns them. Equal values in another order count as a change.
      if (options && JSON.stringify(options) !== JSON.stringify(current)) throw new Failure('生图参数已变化，请重新确认后生成');
      if (!current.size) throw new Failure(`当前生图模型或清晰度不支持剧本画幅 ${ratio}，请调整画幅或清晰度后重试`);
      if (!settings.referencesAllowed && entries.some(({ reference }) => reference)) throw new Failure(NO_REFERENCES);

      // Keyed by the entry's key: if two entries share a key, the later one replaces the earlier
      // and one image is ordered.
      const orders = new Map(
        entries.map(({ key, name, kind, prompt, styleRef, ...entry }) => {
          const reference = entry.reference && referenceOf(entry.reference, '参考图');
          // `studioDocument` and `studioKey` tie the job to the script. `recordsOf` finds it by
          // them later, and without them the same image would be ordered again.
          const sourceAsset = { kind, name, studioDocument: documentId, studioKey: key, ...(styleRef && { styleRef }) };
          const { steps, resolution } = current;
          return [key, { prompt, ratio, count: 1, steps, resolution, reference, sourceAsset }];
        }),
      );
      // Takes the page's own lock first and then the one shared between frames.
      const sent = await lock.hold(isMine =>
        alone({ ...scope, documentId }, async () => {
          checkScope(scope);
          // Failed records remove their key too, since those go through `retryStudioImages`. With
          // entries a, b, c and records for a and a failed b, only c is ordered. If nothing is
          // left, the call succeeds without submitting.
          for (const { sourceAsset } of recordsOf(documentId)) orders.delete(sourceAsset?.studioKey ?? '');
          return !orders.size || jobs.submit(jobs.prepare([...orders.values()]), () => isMine() && isScope(scope));
        }),
      );
      if (!sent) throw new Failure('账号或项目已变化，已保存的任务保留');
      return bridge.studioResults(documentId);
    },

    async saveStudioImages(documentId, keys, { signal, existing } = {}) {
      if (gallery.resultActionBusy) throw new Failure('图片正在保存，请稍后');
      await gallery.whileBusy(async () => {
        const targets = recordsOf(documentId).filter(
          record => keys.includes(record.sourceAsset?.studioKey ?? '') && isReady(record),
        );
        if (!targets.length) return;
        // The library is listed once for all targets. A list passed as `existing` is used
        // directly, so the caller's array grows with each asset saved below.
        const assets = existing ?? (await session.library?.list({ signal })) ?? [];
        for (const target of targets) {
          signal?.throwIfAborted();
          if (isKeptIn(assets, target)) continue;
          // Reached if the record was never saved or its asset is no longer in the list. The mark
          // is cleared so that it doesn't outlive the asset.
          results.update(target.id, { saved: false });
          await librarySaves.saveImage(target.id, { quiet: true, signal, existing: assets });
          // Read again because `target` was taken before the save and may lack the new `assetId`.
          const { assetId, name, projectId } = results.get(target.id) ?? target;
          if (assetId) assets.push({ id: assetId, name, projectId });
        }
      });
      return bridge.studioResults(documentId);
    },

    retryStudioImage: id => jobs.retryImageJob(id),

    async retryStudioImages({ documentId, ids, ...scope }) {
      checkScope(scope);
      if (!bridge.context().ready || isSubmitting() || gallery.resultActionBusy)
        throw new Failure('生图正在恢复、提交或保存，请稍后');
      if (!Array.isArray(ids) || ids.length > MAX_ENTRIES) throw new Failure('一次最多重试 300 项');
      // Only the last record of each key counts, so a failed job that a newer one has replaced
      // isn't retried. It is a function because the answer can change during each `await`.
      const failedNow = () => latestOfEachKey(documentId).filter(record => ids.includes(record.id) && hasFailed(record));
      const outcome = { retried: 0, failed: [] as string[], cancelled: false as const };
      const retry = async (isMine: () => boolean) => {
        // The loop runs over the list as it was at the start. A job that fails again isn't taken
        // up a second time.
        for (const { id } of failedNow()) {
          checkScope(scope);
          if (!isMine()) throw new Failure('本次重试已中止');
          // Earlier retries take time, so the record is looked up again and skipped if it no
          // longer counts as failed or is being retried elsewhere.
          const target = failedNow().find(record => record.id === id);
          if (!target || jobs.isRetrying(id)) continue;
          // One failure doesn't stop the others: three jobs of which one fails give `retried` 2
          // and one message. The scope checks stay outside the `try`, so a change of account ends
          // the whole run.
          try {
            await jobs.whileRetrying(id, () => jobs.generateAgain(target));
            outcome.retried += 1;
          } catch (error) {
            outcome.failed.push(`${target.name}：${messageOf(error)}`);
          }
          checkScope(scope);
        }
      };
      await lock.hold(isMine => alone({ ...scope, documentId }, () => retry(isMine)));
      return outcome;
    },

    async useAssets(entries) {
      session.projects?.requireCurrent();
      if (isSubmitting()) throw new Failure('当前正在提交或上传，请稍后再试');
      // Remembered before the question, because the user may take any time to answer and the
      // import must go to the same account and project. Declining returns false and leaves the
      // draft as it is.
      const before = bridge.context();
      const question = '将替换当前未提交的批量生图草稿。已提交任务和自由生图提示词保留，是否继续？';
      if (batch.active && !(await siteConfirm(question))) return false;
      if (!isScope(before)) throw new Failure('项目或账号已切换');
      batch.importAssets(entries);
      session.setStatus('已载入剧本资产，请核对参考图和生成参数，再点击开始生成。');
      return true;
    },
  };
  return Object.freeze(bridge);
}
