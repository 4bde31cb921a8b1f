// Compares the image records with the library, because other pages and the user's file manager change files and assets too.
import { resourcePath } from '../../../rules/cloud-paths.ts';
import { isSuccess, probeFile } from '../../kit/image-copy.ts';
import { type ImageResultRecord, isMissing } from '../records/record.ts';
import type { ImageResults } from '../records/results.ts';
import type { Session } from '../session.ts';
import type { AssetCatalog, AssetStore } from './asset-stores.ts';

const PROBES_AT_ONCE = 4;

const FILE_GONE = {
  localSaved: false,
  saved: false,
  localSaveState: 'missing',
  localAutoSaveNeeded: false,
  localSaveError: '本地文件已移除，请恢复或重新导入',
} as const;
const FILE_BACK = { localSaved: true, localSaveState: 'saved', localSaveError: '' } as const;

export class SavedAssets {
  /**
   * Goes up with each change that makes a catalog out of date. A comparison is valid only while
   * the number it started with still stands.
   */
  private catalogVersion = 0;
  private running: Promise<void> | null = null;

  constructor(private readonly options: { session: Session; results: ImageResults; store: AssetStore }) {}

  /** Makes a running comparison start again, because its data is out of date. */
  libraryChanged(): void {
    this.catalogVersion += 1;
  }

  /** Never fails: a library that can't be read changes nothing. */
  syncSavedAssets(): Promise<void> {
    this.libraryChanged();
    // Calls made during a run share its promise. The version raised just above makes that run
    // compare once more, so these callers also get data read after their call.
    this.running ??= this.untilCurrent()
      .catch(() => undefined)
      .finally(() => {
        this.running = null;
      });
    return this.running;
  }

  private async untilCurrent(): Promise<void> {
    const { session } = this.options;
    // Starting at -1 forces a first pass. If the version goes from 3 to 4 during a pass, that pass
    // changes nothing, `compared` becomes 3 and the loop runs again. It ends early when there is
    // no owner.
    for (let compared = -1; compared !== this.catalogVersion && session.owner; ) {
      const version = this.catalogVersion;
      const scope = session.capture();
      await this.compare(() => scope.current() && version === this.catalogVersion);
      compared = version;
    }
  }

  /** The HTTP status of each local file. It is 0 when there was no answer, which doesn't prove that the file was deleted. */
  private async probeFiles(isCurrent: () => boolean): Promise<Map<string, number>> {
    const { session, results } = this.options;
    // Files already known to be missing are probed too, or a restored file would never be noticed.
    const hasFile = (record: ImageResultRecord) => record.assetId && (record.localSaved || isMissing(record));
    const records = session.isLocal ? results.all.filter(record => hasFile(record) && session.canManageImage(record)) : [];
    const statuses = new Map<string, number>();
    const probe = async ({ id, assetId = '', owner }: ImageResultRecord) =>
      statuses.set(id, await probeFile(resourcePath({ kind: 'libraryAsset', id: assetId }), owner));
    // Ten files are probed in groups of four, four and two. The version is checked between groups,
    // so an outdated comparison stops sending requests.
    for (let at = 0; at < records.length && isCurrent(); at += PROBES_AT_ONCE)
      await Promise.all(records.slice(at, at + PROBES_AT_ONCE).map(probe));
    return statuses;
  }

  private async compare(isCurrent: () => boolean): Promise<void> {
    const { session, results, store } = this.options;
    const catalog = await store.assetCatalog();
    const statuses = await this.probeFiles(isCurrent);
    // No record has been changed up to here. The updates below run without an await, so the data
    // can't go out of date between them.
    if (!isCurrent()) return;
    // Finds the asset of a record whose own `assetId` isn't in the catalog, through the image it
    // was made from. If several assets name the same image, the last one is used.
    const bySource: AssetCatalog['entries'] = new Map();
    for (const entry of catalog.entries.values()) {
      const { sourceImageId, sourceImageOwner } = entry.asset;
      if (sourceImageOwner === session.owner && typeof sourceImageId === 'string') bySource.set(sourceImageId, entry);
    }

    const changeOf = (record: ImageResultRecord): Partial<ImageResultRecord> | null => {
      // A record that wasn't probed gets 0, the same as no answer, so its file state stays as it
      // is.
      const status = statuses.get(record.id) ?? 0;
      if (status === 404 || status === 410) return FILE_GONE;
      if (isMissing(record) && !isSuccess(status)) return null;
      const file = isMissing(record) ? FILE_BACK : null;
      const entry = catalog.entries.get(record.assetId ?? '') ?? bySource.get(record.id);
      if (entry) return { ...file, saved: true, assetId: entry.asset.id, assetStorage: entry.storage };
      // `saved` is withdrawn only if the catalog can prove the deletion. If the library gave a
      // warning, a record stored in the cloud stays saved although its asset isn't listed.
      return record.saved && catalog.provesAbsence(record.assetStorage) ? { ...file, saved: false } : file;
    };

    const records = results.all.filter(record => session.canManageImage(record));
    for (const record of records) {
      const change = changeOf(record);
      if (change) results.update(record.id, change);
    }
    // An updated record is a new object, so comparing the objects shows whether there is anything
    // to write.
    if (records.some(record => results.get(record.id) !== record)) await results.persistResults().catch(() => undefined);
  }
}
