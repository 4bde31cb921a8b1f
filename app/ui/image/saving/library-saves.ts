// "存入资产库": the user keeps an image as an asset. A file in the project's folder is only marked as an asset, not copied.
import { Failure } from '../../../rules/failure.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import type { LibraryAsset } from '../../kit/contracts/projects.ts';
import type { GalleryMedia } from '../../kit/media/gallery-media.tsx';
import { dataAddress } from '../../kit/media/picture.ts';
import { stored } from '../../kit/stored.ts';
import { type ImageResultRecord, imageExtension, isInline, lossReason, makeUniqueName, nameOf } from '../records/record.ts';
import type { ImageResults } from '../records/results.ts';
import type { Session } from '../session.ts';
import type { AssetStore } from './asset-stores.ts';
import type { LocalSaves } from './local-saves.ts';
import type { SavedAssets } from './saved-assets.ts';

interface LibrarySavesOptions {
  session: Session;
  results: ImageResults;
  localSaves: LocalSaves;
  savedAssets: SavedAssets;
  store: AssetStore;
  media: Pick<GalleryMedia<ImageResultRecord>, 'original'>;
}

/**
 * The same options go to both ways of saving. `existing` and the early write of the asset's id
 * matter only in storeCopy, while `quiet` affects the success message and leaves errors to be
 * thrown as usual.
 */
export interface SaveOptions {
  /** Shows no message after success. */
  quiet?: boolean;
  /**
   * A signal also changes how the image is read: the request is then the save's own, and can be
   * cancelled without disturbing the gallery's reads.
   */
  signal?: AbortSignal;
  /** The library's assets, where the caller has them already. */
  existing?: readonly LibraryAsset[];
}

/**
 * saveImage chooses between keepFile, for records that may have a file in a project's folder, and
 * storeCopy for the rest. Both return the message to show. storeCopy returns an empty string if
 * the user can no longer manage the record once the asset is stored, and saveImage then reports
 * false.
 */
export class LibrarySaves {
  constructor(private readonly options: LibrarySavesOptions) {}

  /**
   * Accepts undefined, so a lookup in the results can be passed in directly. A pending record or
   * one without an address counts as unreadable even if the user may manage it.
   */
  private isReadable(record: ImageResultRecord | undefined): record is ImageResultRecord {
    return this.options.session.canManageImage(record) && !record.pending && Boolean(record.dataUrl);
  }

  async imageBlob(record: ImageResultRecord): Promise<Blob> {
    if (!this.isReadable(record)) throw new Failure('当前账号无权下载此图片');
    const bytes = await this.options.media.original(record, { priority: true });
    // A read can succeed and still bring something else, such as an error page, so the type is
    // checked before the bytes are used as an image.
    if (!bytes.type.startsWith('image/')) throw new Failure('图片内容无效，请刷新后重试');
    return bytes;
  }

  /** Reads the image with a request that `signal` can cancel. The gallery's own reads are shared and can't be cancelled. */
  private async readUnder(signal: AbortSignal, record: ImageResultRecord): Promise<Blob> {
    // A save cancelled while it waited for the list of assets stops here, before a request is
    // sent.
    signal.throwIfAborted();
    if (!this.isReadable(record)) throw new Failure('图片尚未就绪');
    const reply = await fetch(record.dataUrl ?? '', { credentials: 'same-origin', signal });
    // fetch also resolves for statuses such as 404 or 500, so the status has to be checked before
    // the body is read as the image.
    if (!reply.ok) throw new Failure('原图读取失败，请重试入库');
    const bytes = await reply.blob();
    if (!bytes.type.startsWith('image/')) throw new Failure('图片内容无效');
    return bytes;
  }

  /**
   * An inline image already is the data address and is returned unchanged, without a request.
   * Other images are read and converted, and a failed conversion keeps its cause inside the
   * Failure.
   */
  private async imageDataUrl(record: ImageResultRecord, signal?: AbortSignal): Promise<string> {
    if (isInline(record.dataUrl)) return record.dataUrl;
    const bytes = await (signal ? this.readUnder(signal, record) : this.imageBlob(record));
    return dataAddress(bytes).catch(cause => Promise.reject(new Failure('图片读取失败', { cause })));
  }

  /**
   * Supplies the names that a new asset must not repeat. A local session asks the library for
   * local assets only; other sessions use the store's catalog.
   */
  private async allAssets(): Promise<LibraryAsset[]> {
    const { session, store } = this.options;
    if (session.isLocal && session.library) return session.library.list({ localOnly: true });
    return [...(await store.assetCatalog()).entries.values()].map(({ asset }) => asset);
  }

  /** Returns true if the image was saved. Throws if saving has failed. */
  async saveImage(id: string, options: SaveOptions = {}): Promise<boolean> {
    const { session, results, localSaves } = this.options;
    const record = results.get(id);
    // An unreadable or already saved image gives false instead of an error, so saveAllImages
    // counts it neither as saved nor as failed.
    if (!this.isReadable(record) || record.saved) return false;
    const said = await (localSaves.localImageEligible(record) ? this.keepFile(record, options) : this.storeCopy(record, options));
    if (said && !options.quiet) session.setStatus(said, 'success');
    return said !== '';
  }

  private async keepFile(record: ImageResultRecord, { signal }: SaveOptions): Promise<string> {
    const { session, results, localSaves, savedAssets } = this.options;
    const { assetId } = await localSaves.ensureLocalImage(record);
    // ensureLocalImage isn't given the signal, so a cancellation during the copy takes effect only
    // here, before the file is marked as an asset.
    signal?.throwIfAborted();
    // Looks the record up again at each call, because the account or the record may change during
    // the copy and again during the request.
    const isMine = () => session.canManageImage(results.get(record.id));
    if (!isMine()) throw new Failure('账号或项目已变化');
    const reply = await session.library?.request<{ asset?: LibraryAsset }>('/assets', {
      method: 'POST',
      body: JSON.stringify({ id: assetId, inLibrary: true }),
      signal,
    });
    const asset = reply?.asset;
    // The reply has to confirm the same id, the local file and the library mark. Without a library
    // client the reply is undefined and fails here too, so the record isn't marked as saved on a
    // guess.
    if (!isMine() || asset?.localSaved !== true || asset.id !== assetId || asset.inLibrary !== true)
      throw new Failure('入库尚未确认，请重试');
    results.update(record.id, { saved: true, assetStorage: 'local' });
    // A comparison that is already running may hold a catalog from before this save, and could set
    // `saved` back to false. This makes it start again.
    savedAssets.libraryChanged();
    session.library?.changed();
    await results.persistResults();
    return '已存入资产库，直接使用本地原图';
  }

  private async storeCopy(record: ImageResultRecord, { signal, existing }: SaveOptions): Promise<string> {
    const { session, results, savedAssets, store } = this.options;
    // Captured before the first await, so that the guard before storing covers the whole time
    // spent on listing, reading and writing.
    const scope = session.capture();
    // The record's own asset is left out. Otherwise a repeated save would find its own name taken
    // and choose another one.
    const others = (existing ?? (await this.allAssets())).filter(({ id }) => id !== record.assetId);
    const name = makeUniqueName(nameOf(record), new Set(others.map(asset => asset.name)));
    // A record that was given an id by an earlier attempt keeps it, so the repeated save writes to
    // the same asset.
    const id = record.assetId || crypto.randomUUID();
    results.update(record.id, { assetId: id });
    const now = Date.now();
    const wanted = {
      id,
      name,
      originalName: name + imageExtension(record),
      dataUrl: await this.imageDataUrl(record, signal),
      mimeType: record.mimeType || 'image/png',
      createdAt: now,
      updatedAt: now,
      sourceImageId: record.id,
      sourceImageOwner: record.owner,
      prompt: record.prompt ?? '',
      kind: record.sourceAsset?.kind ?? 'reference',
      projectId: record.projectId ?? '',
    };
    if (signal) {
      signal.throwIfAborted();
      // Store the asset's id first, so that a save which is cancelled and repeated doesn't make a second asset.
      await results.persistResults();
    }
    scope.guard('账号或项目已变化');
    const { asset, storage } = await store.storeAsset(wanted, signal);
    // The asset is already stored at this point, but the record is no longer the user's to change,
    // so it is left alone and no success is shown.
    if (!session.canManageImage(results.get(record.id))) return '';
    // If the asset has no local file, this is a falsy value, and spreading it below adds nothing.
    // The record then keeps its present address.
    const file = asset.localSaved && { localSaved: true, localAutoSaveNeeded: false, localSaveError: '', dataUrl: asset.dataUrl };
    results.update(record.id, { saved: true, assetId: asset.id, assetStorage: storage, name, ...file });
    savedAssets.libraryChanged();
    // The time makes the value differ even if the same asset is saved twice. Browsers tell other
    // tabs about a stored value only when it changes.
    stored(storedKeys.libraryChanged).set(`${Date.now()}:${asset.id}`);
    // The asset is confirmed by now, so a failed write of the records doesn't turn the save into a
    // failure.
    await results.persistResults().catch(() => undefined);
    return `${asset.localSaved ? '已保存到本地并校验：' : '已存入账号资产库并校验：'}${name}`;
  }

  async saveAllImages(targets: readonly ImageResultRecord[]): Promise<void> {
    const { session, results } = this.options;
    let saved = 0;
    let failed = 0;
    const saveEach = async () => {
      // One at a time, because each save chooses its name from the assets listed at that moment.
      // Two images with the same name saved together could both find it free.
      for (const { id } of targets) {
        const record = results.get(id);
        try {
          if (record && !lossReason(record) && (await this.saveImage(id, { quiet: true }))) saved += 1;
        } catch {
          // One failure doesn't stop the rest. Of five targets with one expired, one already saved
          // and one that throws, the message reports two saved and one failed.
          failed += 1;
        }
      }
    };
    // Save them as one batch, so that the library announces its changes only once.
    await (session.library?.batch(saveEach) ?? saveEach());
    if (failed) session.setStatus(`已保存 ${saved} 张，${failed} 张保存失败`, 'error');
    else session.setStatus(`已将 ${saved} 张图片存入资产库`, 'success');
  }
}
