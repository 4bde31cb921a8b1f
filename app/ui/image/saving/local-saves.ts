// Copies finished images into their project's folder automatically, because the cloud keeps images only for a limited time.
import { Failure } from '../../../rules/failure.ts';
import { objectOf } from '../../../rules/records.ts';
import type { StudioImageScope } from '../../kit/contracts/image.ts';
import type { LibraryAsset } from '../../kit/contracts/projects.ts';
import { copyImage, GONE, isSuccess, localAssetId, probeFile } from '../../kit/image-copy.ts';
import { expiryOf } from '../../kit/media/gallery-media.tsx';
import { EXPIRED_IMAGE, type ImageResultRecord, isInline, isMissing, isReady, lossReason, NO_RETRY } from '../records/record.ts';
import type { ImageResults } from '../records/results.ts';
import type { Session } from '../session.ts';

/**
 * Limits the automatic saves. A save that the user asks for starts regardless, but takes up a
 * place in the same count.
 */
const AT_ONCE = 2;
const RETRY_AFTER_MS = 60_000;

/** The address from which the library fetches the image. */
function sourceOf(address = ''): string {
  if (isInline(address)) return address;
  // Relative addresses are resolved against the page. An address that can't be parsed becomes null
  // and fails the origin check below, like one from another site.
  const url = URL.canParse(address, location.href) ? new URL(address, location.href) : null;
  if (url?.origin !== location.origin) throw new Failure('图片来源无效，无法保存到本地');
  // The library gets an address without origin and fragment: `/a/b?x=1#top` becomes `/a/b?x=1`.
  return url.pathname + url.search;
}

interface LocalSavesOptions {
  session: Session;
  results: ImageResults;
  onSaved(id: string): void;
}

export class LocalSaves {
  /** The script studio's document, whose images are saved although the gallery doesn't show them. */
  studioScope: StudioImageScope | null = null;
  /**
   * Saves in progress by account session and record id. After a change of account the keys differ,
   * so a save begun under the former session isn't handed to the new one.
   */
  private readonly running = new Map<string, Promise<ImageResultRecord>>();

  constructor(private readonly options: LocalSavesOptions) {}

  get busy(): boolean {
    return this.running.size > 0;
  }

  localImageEligible(record: ImageResultRecord): boolean {
    return this.options.session.isLocal && Boolean(record.projectId) && isReady(record);
  }

  private keyOf({ id }: ImageResultRecord): string {
    return `${this.options.session.accountSessionVersion}:${id}`;
  }

  /** Resolves with the record when its copy is confirmed, or immediately if there is nothing to save. */
  async ensureLocalImage(given: ImageResultRecord): Promise<ImageResultRecord> {
    // The caller's record may be out of date, so the decision is made on the one in the results.
    const record = this.options.results.get(given.id) ?? given;
    const loss = lossReason(record);
    if (loss) throw new Failure(loss);
    if (record.localSaved || !this.localImageEligible(record)) return record;
    const key = this.keyOf(record);
    // Callers that ask during a save share its promise. The key is removed after success and
    // failure alike, or a failed save would be returned forever. The removal can't come before the
    // `set` below, because `finally` callbacks run later.
    const save = this.running.get(key) ?? this.save(record).finally(() => this.running.delete(key));
    this.running.set(key, save);
    return save;
  }

  /**
   * Each step that waits is followed by a call of `current`, which throws if the account, owner or
   * record has changed. The record is marked as saved only after the library has returned the
   * asset and its file has been read back.
   */
  private async save({ id, owner }: ImageResultRecord): Promise<ImageResultRecord> {
    const { session, results } = this.options;
    const scope = session.capture();
    const current = () => {
      const record = scope.current() && session.owner === owner && results.get(id);
      if (!record) throw new Failure('图片所属账号或记录已变化');
      return record;
    };
    try {
      const computedId = localAssetId(current());
      results.update(id, { localSaveState: 'saving', localSaveError: '' });
      const newId = await computedId;
      const { assetId, remoteDataUrl, dataUrl } = current();
      // Keeps the cloud address before `dataUrl` is replaced by the local file's. The copy is made
      // from `remoteDataUrl`, so a repeated save still finds its source.
      results.update(id, { assetId: assetId || newId, remoteDataUrl: remoteDataUrl || dataUrl });
      // The id is written down before the file is made, so that a save repeated after a reload
      // uses the same asset id.
      await results.persistResults();
      const asset = await this.copy(current());
      current();
      if (!isSuccess(await probeFile(asset.dataUrl ?? '', owner))) throw new Failure('本地图片文件无法读取，请检查项目目录');
      current();
      results.update(id, {
        localSaved: true,
        localSaveState: 'saved',
        localSaveError: '',
        localAutoSaveNeeded: false,
        dataUrl: asset.dataUrl,
        mimeType: asset.mimeType,
        assetStorage: 'local',
        saved: asset.inLibrary === true,
      });
    } catch (error) {
      // After a change of account the record isn't touched, and the error just goes to the caller.
      const record = scope.current() && results.get(id);
      if (!record) throw error;
      // The status alone doesn't settle it; the record's own expiry must have passed as well. An
      // image refused with an hour left may be tried again after 60,000 ms, while one that expired
      // an hour ago gets NO_RETRY.
      const hasExpired = objectOf(error)['status'] === GONE && expiryOf(record) <= Date.now();
      results.update(id, {
        localSaveState: 'error',
        localSaveError: hasExpired ? EXPIRED_IMAGE : '本地保存未完成，请重试保存',
        localRetryAt: hasExpired ? NO_RETRY : Date.now() + RETRY_AFTER_MS,
      });
      // A failed write here is ignored so that the caller receives the error that stopped the
      // save.
      await results.persistResults().catch(() => undefined);
      throw error;
    }
    // The file exists even if this write fails, so the write is only repeated later.
    await results.persistResults().catch(() => {
      if (scope.current()) results.resultPersistencePending = true;
    });
    this.options.onSaved(id);
    return current();
  }

  private async copy(record: ImageResultRecord): Promise<LibraryAsset> {
    const { library } = this.options.session;
    if (!library) throw new Failure('本地保存尚未确认，请重试');
    return copyImage(library, { ...record, kind: record.sourceAsset?.kind, address: sourceOf(record.remoteDataUrl) });
  }

  private isOfStudio(record: ImageResultRecord): boolean {
    const scope = this.studioScope;
    const { owner, projectId, sourceAsset } = record;
    return scope?.owner === owner && scope.projectId === projectId && scope.documentId === sourceAsset?.studioDocument;
  }

  /** Starts as many saves as may run at the same time. Each save that ends starts the next. */
  saveReadyImagesLocally(): void {
    const { session, results } = this.options;
    // A full set of running saves needs nothing more, since each of them calls this method again
    // when it ends.
    if (!session.isLocal || this.running.size >= AT_ONCE) return;
    const now = Date.now();
    // A record without `localRetryAt` has never failed and is due at once. There is no timer here:
    // when a failed record's wait is over, the next call picks it up.
    const isDue = (record: ImageResultRecord) =>
      !record.localSaved &&
      !isMissing(record) &&
      (record.localRetryAt ?? 0) <= now &&
      this.localImageEligible(record) &&
      !this.running.has(this.keyOf(record)) &&
      (session.galleryImage(record) || (session.canManageImage(record) && this.isOfStudio(record)));
    const next = () => this.saveReadyImagesLocally();
    // With one save running, `slice(0, 2 - 1)` starts one more. `next` runs after success and
    // failure, when the finished save has already left `running`, so its place is free again.
    for (const record of results.all.filter(isDue).slice(0, AT_ONCE - this.running.size))
      this.ensureLocalImage(record).then(next, next);
  }
}
