// Saves the pictures of assets in the project's library. Saving a picture again doesn't make a second copy, so an interrupted
// save can simply be repeated.
import { type Deadline, deadline } from '../../../../rules/deadline.ts';
import { Failure, messageOf } from '../../../../rules/failure.ts';
import { usable } from '../../../../rules/library-items.ts';
import { library, saveProjectMedia } from '../../../kit/assets/project-exchange.tsx';
import type { LibraryAsset } from '../../../kit/contracts/projects.ts';
import { changeDraft, remember } from '../../../kit/draft-change.ts';
import { assetLabel } from '../../core/catalog.ts';
import type { StudioAsset } from '../../core/types.ts';
import { characterImageApproved, imageIdentity, isCharacterVariant } from './character-reference.ts';
import { IMAGE_FIELDS } from './fields.ts';
import { type ImageOperation, requireInCatalog } from './operation.ts';
import { belongsTo, readStaged } from './staged.ts';

const LIST_MS = 30_000;
/**
 * Applies to each asset separately, so a save of many assets may take much longer in total.
 */
const ASSET_MS = 60_000;
export const STOPPED = '已停止等待入库；已保存图片和原任务保留，可重试核对。';

export interface LibrarySave extends ImageOperation {
  /** Stops the save. A write that has already begun can still complete. */
  stop: AbortSignal;
  /** The ids of library pictures that are known to be gone. */
  missing: Set<string>;
  showSave(text: string, done: number, total: number): void;
}

/**
 * The fields that all three ways of saving return, and that `saveOne` copies into the asset.
 */
type Stored = Pick<LibraryAsset, 'id' | 'name' | 'dataUrl'>;

/**
 * Runs `work` until it ends, `stop` is triggered or the time is up, in which case the error has
 * the text `late`. The `await` before the result is needed: without it, `finally` would close the
 * limit while the work is still going on.
 */
async function within<T>(stop: AbortSignal, totalMs: number, late: string, work: (limit: Deadline) => Promise<T>): Promise<T> {
  const limit = deadline(stop, { totalMs, total: () => new Failure(late) });
  try {
    return await limit.wait(() => work(limit));
  } finally {
    limit.close();
  }
}

/** Puts a removed picture back into the library. Needs no copy, because the picture is still in the project's folder. */
async function moveBack({ scope, guard }: LibrarySave, id: string, signal: AbortSignal): Promise<Stored> {
  // The picture must belong to this project and have its file in the local folder, since moving it
  // back copies nothing.
  const isOurs = (item?: LibraryAsset): item is LibraryAsset => item?.projectId === scope.projectId && !!item.localSaved;
  const found = await library().request<{ asset?: LibraryAsset }>(`/assets/${encodeURIComponent(id)}`, { signal });
  guard();
  if (!isOurs(found.asset)) throw new Failure('本地原图不可用，请重新上传图片后入库');
  const body = JSON.stringify({ id, inLibrary: true });
  const { asset } = await library().request<{ asset?: LibraryAsset }>('/assets', { method: 'POST', body, signal });
  guard();
  // The answer has to confirm the same id and contain a picture. An answer that leaves out
  // `inLibrary` is accepted; only an explicit false is refused.
  if (!isOurs(asset) || asset.id !== id || asset['inLibrary'] === false || !asset.dataUrl)
    throw new Failure('重新入库尚未确认，请重试');
  library().changed();
  return asset;
}

/**
 * The key of the upload is also the id of the library entry, so saving the same upload again uses
 * the same id.
 */
async function saveUpload({ scope }: LibrarySave, asset: StudioAsset, key: string, signal: AbortSignal): Promise<Stored> {
  if (!belongsTo(key, scope, asset.id)) throw new Failure('上传图片不属于当前剧本，请重新上传');
  const blob = await readStaged(key);
  if (!blob) throw new Failure('上传图片不在本机，请重新上传');
  return saveProjectMedia({ ...scope, blob, name: assetLabel(asset), id: key, prompt: asset.prompt, kind: asset.kind, signal });
}

/**
 * Refuses a job that is pending, failed, expired or without a picture, each with its own message,
 * before the composer is asked to save anything.
 */
async function saveGenerated(
  { scope, frame }: LibrarySave,
  { imageKey }: StudioAsset,
  options: { signal: AbortSignal; existing: LibraryAsset[] },
): Promise<Stored> {
  const result = frame.results().get(imageKey);
  if (result?.pending) throw new Failure('仍在生成，可完成后再次入库');
  if (result?.error) throw new Failure(result.error);
  if (result?.expired) throw new Failure('图片已过期，请重新生成');
  if (!result?.dataUrl) throw new Failure('尚无可用图片');
  await (await frame.composer()).saveStudioImages(scope.documentId, [result.key], options);
  // Reads the results again, because `result` was taken before the save. The library id is
  // expected in the new reading, and without it the save counts as unconfirmed.
  const saved = frame.results().get(imageKey);
  if (!saved?.saved || !saved.assetId) throw new Failure('保存尚未确认，请重试核对原记录');
  return { id: saved.assetId, name: saved.name, dataUrl: saved.dataUrl };
}

/**
 * Also narrows the type, so that `moveBack` gets a `libraryId` that is certain to exist.
 */
const isLocalImage = (asset: StudioAsset): asset is StudioAsset & { libraryId: string } =>
  !!asset.libraryId && library().isLocal();

async function saveOne(save: LibrarySave, asset: StudioAsset, existing: LibraryAsset[]): Promise<void> {
  // Has to be read before `link` runs, because `link` replaces the picture fields that the
  // approval is about.
  const approved = isCharacterVariant(asset) && characterImageApproved(asset, save.frame.results().get(asset.imageKey));
  if (asset.libraryId) save.missing.add(asset.libraryId);
  // A new upload comes first, even if the asset also has a library id. Without one, a local
  // library entry is moved back, and only then is the job's result saved.
  const stored = await within(save.stop, ASSET_MS, '等待超时，请重试核对原记录', ({ signal }) => {
    if (asset.stagedImageKey) return saveUpload(save, asset, asset.stagedImageKey, signal);
    return isLocalImage(asset) ? moveBack(save, asset.libraryId, signal) : saveGenerated(save, asset, { signal, existing });
  });
  save.guard();
  const link = () => {
    Object.assign(asset, { libraryId: stored.id, libraryName: stored.name, libraryUrl: stored.dataUrl ?? '' });
    delete asset.stagedImageKey;
    // The picture is the same, only stored in another place, so its approval stays valid.
    if (approved) asset.identityApprovedImage = imageIdentity(asset);
  };
  // The draft changes only after the library has confirmed the picture, so the asset never points
  // to an entry that wasn't stored. `remember` gets the picture fields before `link` changes them.
  await changeDraft([remember(asset, ...IMAGE_FIELDS)], link, save.host.save);
  save.guard();
  save.missing.delete(stored.id);
}

/**
 * `confirmed` includes pictures that were in the library before. With 5 assets, of which 2 were
 * there already, 2 are saved now and 1 fails, the text says 4 / 5. Without failures, the text
 * depends on whether this run saved any.
 */
function summary(total: number, saved: number, failures: string[]): string {
  if (!total) return '';
  const confirmed = total - failures.length;
  if (failures.length) return `已入库 ${confirmed} / ${total} 项；${failures.join('；')}`;
  return saved
    ? `已入库 ${confirmed} / ${total} 项，本次新增或重新入库 ${saved} 项。`
    : `${confirmed} 项已全部入库，无需重复保存。`;
}

/** If one asset fails, the others are still saved. The message at the end lists the failures. */
export async function saveAll(save: LibrarySave, chosen: readonly StudioAsset[]): Promise<void> {
  const { host, scope, stop, guard, showSave } = save;
  requireInCatalog(host, chosen);
  // Lost pictures are left out of the total, so they count neither as saved nor as failed. They
  // are mentioned at the end of the message: 6 chosen assets with 1 lost give a total of 5.
  const targets = chosen.filter(asset => !save.lossOf(asset));
  const total = targets.length;
  const failures: string[] = [];
  let done = 0;
  let saved = 0;
  try {
    showSave('正在读取资产库，核对已有图片…', 0, total);
    // The list is read once. It serves to skip pictures that are already there, and is passed on
    // to the composer with each generated picture.
    const existing = await within(stop, LIST_MS, '入库等待超时，已保存图片与原任务保留，可重试核对。', ({ signal }) =>
      library().list({ localOnly: library().isLocal(), signal }),
    );
    guard();
    const available = new Set(existing.filter(item => usable(item, scope)).map(item => item.id));
    // An asset with a new upload is never treated as saved, because its library entry still shows
    // the earlier picture.
    const isSaved = (asset: StudioAsset) => !asset.stagedImageKey && available.has(asset.libraryId ?? '');
    const isGenerated = (asset: StudioAsset) =>
      asset.imageKey && !asset.stagedImageKey && !isSaved(asset) && !isLocalImage(asset);
    // Loads the composer before the loop if any asset will need it. A failure to load then ends
    // the whole save with one message, instead of being listed again for each asset.
    if (targets.some(isGenerated)) await save.frame.composer();

    for (const asset of targets) {
      // Checked before each asset, so that a stop or a change of context takes effect between two
      // saves. Both errors leave through the outer `catch`, which shows them and throws them
      // again.
      guard();
      stop.throwIfAborted();
      if (isSaved(asset)) {
        save.missing.delete(asset.libraryId ?? '');
        showSave(`已入库 ${++done} / ${total}`, done, total);
        continue;
      }
      showSave(`正在入库 ${done + 1} / ${total} · ${asset.name}`, done, total);
      try {
        await saveOne(save, asset, existing);
        saved++;
      } catch (error) {
        // If the user has stopped the save, the error ends the loop. Without this line, the stop
        // would be listed as a failure of this asset.
        stop.throwIfAborted();
        failures.push(`${asset.name}：${messageOf(error)}`);
      }
      // Counts failed assets too, since `done` tells how far the run has come and not how many
      // pictures were saved.
      done++;
    }
  } catch (error) {
    showSave(messageOf(error), done, total);
    throw error;
  }
  const lost = chosen.length - total;
  const text = summary(total, saved, failures) + (lost ? `${lost} 项找不到图片文件，请点开资产查看。` : '');
  showSave(text, done, total);
  // The second argument is true only if a save failed; lost pictures alone don't set it.
  host.message(text, failures.length > 0);
}
