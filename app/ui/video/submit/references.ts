// Before a paid task is sent, every reference in it must have a public address, because the generation service fetches the files
// without a login. References of other origins stay as they are. Those of this origin are checked, and uploaded again if they are
// private, expired or not yet in the form that the service expects.
import { resourceOf } from '../../../rules/cloud-paths.ts';
import { messageOf } from '../../../rules/failure.ts';
import { isId } from '../../../rules/records.ts';
import { signedInName } from '../account/state.ts';
import { assetToFile } from '../assets/asset-file.ts';
import { assetLibrary } from '../assets/state.ts';
import { loadAssets } from '../assets/store.ts';
import { factsOf, refusal, saysNothingWasSent, type VideoFailure } from '../failure.ts';
import { api } from '../request.ts';
import { uniqueReferenceImages } from '../tasks/images.ts';
import type { ReferenceImageItem, ReferenceMediaItem, VideoTaskRecord } from '../tasks/record.ts';
import { checkUploadedReferenceMedia, isReadTimeout, uploadedAddress, withPlainSlashes } from '../uploads/reference-read.ts';
import { IMAGE_NORMALIZATION, optimizeImageForUpload } from '../uploads/upload-image.ts';

const MIB = 1024 * 1024;
const AT_A_TIME = 3;
/**
 * Counted from the start of the upload, and reuse doesn't extend it: after ten minutes the next
 * task that shares uploads drops the entry.
 */
const SHARED_UPLOAD_MS = 600_000;
const MAX_SHARED_UPLOADS = 128;
/**
 * Audio whose recorded form differs from this text is uploaded again, even if its public address
 * still works.
 */
const AUDIO_NORMALIZATION = 'mp3-44100-stereo-192k-v1';

type Kind = 'image' | 'audio' | 'video';
const KINDS: Record<Kind, { label: string; maxBytes: number }> = {
  image: { label: '参考图片', maxBytes: 300 * MIB },
  audio: { label: '参考音频', maxBytes: 25 * MIB },
  video: { label: '参考视频', maxBytes: 100 * MIB },
};
const STAGES: Record<string, string> = { queue: '（等待读取通道）', response: '（等待响应）', body: '（读取文件内容）' };

type ReferenceItem = ReferenceImageItem | ReferenceMediaItem;
/** Fields of image, audio and video references. The reference's type says which of them are used. */
type AnyItem = Partial<Omit<ReferenceImageItem, 'frameRole'> & Omit<ReferenceMediaItem, 'type'>>;

/** One reference of a task; `index` is its place among the task's distinct images, or in `task.media`. */
interface TaskReference {
  item: ReferenceItem;
  index: number;
  type: string;
}

/**
 * Three workers empty one shared list. With five references they start on the first three, and
 * whichever finishes first takes the fourth. `shift` runs without an `await` before it, so two
 * workers can't take the same reference.
 */
export async function prepareTaskReferenceMedia(task: VideoTaskRecord): Promise<void> {
  const waiting: TaskReference[] = [
    ...uniqueReferenceImages(task.images).map((item, index) => ({ item, index, type: 'image' })),
    ...task.media.map((item, index) => ({ item, index, type: item.type })),
  ];
  let failed = false;
  const worker = async () => {
    for (let next = failed ? undefined : waiting.shift(); next; next = failed ? undefined : waiting.shift()) {
      try {
        await reusePreparedLibraryReference(task, next);
      } catch (error) {
        // The other workers finish the reference they are on but take no new one, because the task
        // can't be sent any more.
        failed = true;
        throw asRefusal(error, next, '参考素材');
      }
    }
  };
  // Wait for all workers before throwing, so that no upload is still changing an item after the
  // caller has its error. If several fail, the error of the first worker in the array is thrown,
  // which needn't be the earliest.
  const ends = await Promise.allSettled(Array.from({ length: AT_A_TIME }, worker));
  for (const end of ends) if (end.status === 'rejected') throw end.reason;
}

function asRefusal(error: unknown, { item, index }: TaskReference, label: string): VideoFailure {
  const facts = factsOf(error);
  // An error that is already such a refusal passes unchanged. Otherwise the worker would wrap the
  // text from `prepareSingleTaskReference` a second time, under its more general label.
  if (facts.preSubmitValidation && saysNothingWasSent(messageOf(error))) return error as VideoFailure;
  const { referenceReadStage, referenceReadAttempts, referenceReadBytes } = facts;
  // For example, the stage `body` with 2 attempts gives "读取超时（读取文件内容），已尝试 2 次，请稍后重试". An unknown
  // stage or a missing count is just left out.
  const detail = isReadTimeout(error)
    ? `读取超时${STAGES[referenceReadStage ?? ''] ?? ''}${referenceReadAttempts ? `，已尝试 ${referenceReadAttempts} 次` : ''}，请稍后重试`
    : messageOf(error, '读取失败');
  return refusal(`${label}“${item.name || item.originalName || index + 1}”无法读取：${detail}`, 'invalid_reference_media', {
    referenceIndex: index + 1,
    assetId: item.assetId,
    cause: error,
    ...(referenceReadStage === undefined ? {} : { referenceReadStage, referenceReadAttempts, referenceReadBytes }),
  });
}

// ---- One upload for all shots that use the same version of a library asset

/** The fields that an item takes over from an upload made for another task. */
type Receipt = Pick<AnyItem, 'url' | 'status' | 'error' | 'imageNormalization' | 'audioNormalization' | 'mimeType'>;

interface SharedUpload {
  expires: number;
  /**
   * False while the upload is still running. Whoever finds the entry uses this to decide whether
   * the file must be checked again.
   */
  ready: boolean;
  receipt: Promise<Receipt>;
}

const sharedUploads = new Map<string, SharedUpload>();
let uploadOwner = '';

const addressOf = (item: AnyItem, type: string): string =>
  (type === 'image' ? item.url || item.preview || item.src : item.url) ?? '';
/**
 * An image without a status counts as ready.
 */
const isReady = (item: AnyItem, type: string) => (item.status ?? (type === 'image' ? 'ok' : '')) === 'ok';
const isGone = (error: unknown) => [404, 410].includes(factsOf(error).status ?? 0);

/** The item's address if its content can never change, or an empty text. Only numbered versions in the library never change. */
function immutableAddress(item: AnyItem, type: string): string {
  const address = addressOf(item, type);
  if (!signedInName() || item.originalFile || !isReady(item, type) || !URL.canParse(address, location.href)) return '';
  const url = new URL(address, location.href);
  const asset = resourceOf(url, location.origin);
  // `?version=12` is accepted; `?version=latest` or no version is not, since the content behind
  // such an address could change.
  const fixed = asset?.kind === 'libraryAsset' && isId(asset.id) && /^\d+$/.test(url.searchParams.get('version') ?? '');
  return fixed && !url.username && !url.password ? url.href : '';
}

/**
 * Shares one upload between tasks that need the same library version at the same address. The
 * first task stores a promise before its upload is finished, and the others wait for that promise
 * and copy its receipt into their own item. Every other reference is prepared on its own.
 */
export async function reusePreparedLibraryReference(task: VideoTaskRecord, reference: TaskReference): Promise<void> {
  const { type } = reference;
  const item: AnyItem = reference.item;
  const address = immutableAddress(item, type);
  if (!address) return prepareSingleTaskReference(reference);

  // Receipts belong to the account that made them, so a change of account empties the map.
  if (uploadOwner !== signedInName()) sharedUploads.clear();
  uploadOwner = signedInName();
  for (const [key, { expires }] of sharedUploads) if (expires <= Date.now()) sharedUploads.delete(key);

  // The project is part of the key, so tasks of different projects don't share an upload.
  const key = JSON.stringify([uploadOwner, task.projectId, type, address]);
  // Removes the entry only if it is still the same one. During an `await` another task may have
  // stored a newer upload under this key, and that one must stay.
  const forget = (one: SharedUpload) => sharedUploads.get(key) === one && sharedUploads.delete(key);
  const known = sharedUploads.get(key);
  if (known) {
    // Read this before the `await`: the task that uploads sets `ready` as soon as the receipt
    // arrives, so afterwards the two cases would look alike.
    const wasReady = known.ready;
    try {
      const receipt = await known.receipt;
      // Tasks that waited while the upload was made use it right away. Later ones first check that the file still exists.
      if (wasReady) await checkUploadedReferenceMedia(receipt.url ?? '', type);
      Object.assign(item, receipt);
      return;
    } catch (error) {
      // A failed upload is forgotten, and so is a finished one whose file is gone. After any other
      // failed check, such as a timeout, the entry stays for later tasks.
      if (!wasReady || isGone(error)) forget(known);
      // Only a missing file leads on to a new upload below.
      if (!isGone(error)) throw error;
    }
  }

  const made: SharedUpload = {
    expires: Date.now() + SHARED_UPLOAD_MS,
    ready: false,
    receipt: prepareSingleTaskReference(reference).then(() => receiptOf(item)),
  };
  // Stored before the first `await`, so that a task arriving during the upload finds it.
  sharedUploads.set(key, made);
  // A `Map` lists its keys in the order they were added, so the 129th entry pushes out the first.
  // Tasks already waiting for that one still hold its promise.
  for (const oldest of sharedUploads.keys()) {
    if (sharedUploads.size <= MAX_SHARED_UPLOADS) break;
    sharedUploads.delete(oldest);
  }
  try {
    await made.receipt;
    made.ready = true;
  } catch (error) {
    forget(made);
    throw error;
  }
}

/**
 * Leaves out names and files, which belong to each item. Optional fields are added only when set,
 * so that they don't overwrite the other item's values with `undefined`.
 */
function receiptOf({ url, imageNormalization, audioNormalization, mimeType }: AnyItem): Receipt {
  return {
    url,
    status: 'ok',
    error: '',
    ...(imageNormalization ? { imageNormalization } : {}),
    ...(audioNormalization ? { audioNormalization } : {}),
    ...(mimeType ? { mimeType } : {}),
  };
}

// ---- One reference

export async function prepareSingleTaskReference(reference: TaskReference): Promise<void> {
  const { type } = reference;
  if (type !== 'image' && type !== 'audio' && type !== 'video') return;
  try {
    await prepare(reference.item, type);
  } catch (error) {
    throw asRefusal(error, reference, KINDS[type].label);
  }
}

async function prepare(item: AnyItem, type: Kind): Promise<void> {
  // A failed upload may still be rescued from the original or library file, so its address isn't
  // looked at. Any other item that isn't ready is refused.
  const failedUpload = item.status === 'failed';
  if (!failedUpload && !isReady(item, type)) throw new Error('尚未上传成功，请重新添加素材');
  const source = failedUpload ? null : sourceOf(item, type);
  if (source === 'foreign') return;

  const normalised =
    type === 'video' ||
    (type === 'audio' ? item.audioNormalization === AUDIO_NORMALIZATION : item.imageNormalization === IMAGE_NORMALIZATION);
  if (source && !source.private && normalised) {
    try {
      await checkUploadedReferenceMedia(source.address, type);
      item.url = source.address;
      return;
    } catch (error) {
      // Only 404 and 410 go on to restore the file. Other errors say nothing about whether it
      // still exists.
      if (!isGone(error)) throw error;
    }
  }

  // A private source skips the library lookup and is downloaded from its exact address.
  let file = item.originalFile ?? (source?.private ? undefined : await libraryFile(item));
  // A public file in the right form gets here only when it is gone, so downloading it would be
  // useless.
  if (!file && source && (source.private || !normalised)) file = await download(item, type, source);
  if (!file?.size) {
    throw new Error(
      failedUpload
        ? '尚未上传成功，且没有可恢复的原文件；请在“修改提示词”中重新添加素材'
        : '链接已失效（HTTP 404/410），请在“修改提示词”中重新添加原文件',
    );
  }
  await upload(item, type, type === 'image' ? await optimizeImageForUpload(file) : file);
}

interface OwnSource {
  address: string;
  /** True if only the signed-in account can read the file. */
  private: boolean;
}

/** Where the item is on this origin. An address of another origin stays as it is: a change would break a signed address. */
function sourceOf(item: AnyItem, type: Kind): OwnSource | 'foreign' {
  const address = addressOf(item, type);
  const url = URL.canParse(address, location.href) ? new URL(address, location.href) : null;
  // An empty address would resolve to the page itself, so it is tested separately. `blob:` and
  // `data:` addresses fail the protocol test.
  if (!address || !url || !/^https?:$/.test(url.protocol) || url.username || url.password) {
    throw new Error('请重新上传素材，生成接口只接受公开的 HTTP(S) 文件链接');
  }
  if (url.origin !== location.origin) return 'foreign';

  const open = uploadedAddress(url.href, type === 'image' ? 'image' : 'media');
  if (open) return { address: open, private: false };
  const resource = resourceOf(url, location.origin);
  const fromLibrary = resource?.kind === 'libraryAsset';
  // Library assets may serve any kind of reference, job images only an image.
  if (!resource || !isId(resource.id) || !(fromLibrary || (type === 'image' && resource.kind === 'jobImage'))) {
    throw new Error('此地址不是公网素材下载地址，请重新添加原文件或从资产库选择');
  }
  // Keeps the library address and its account on the item, because `upload` later replaces `url`.
  if (fromLibrary) Object.assign(item, { librarySourceUrl: url.href, sourceImageOwner: signedInName() });
  return { address: withPlainSlashes(url).href, private: true };
}

async function libraryFile(item: AnyItem): Promise<File | undefined> {
  if (!item.assetId) return undefined;
  const find = () => assetLibrary.assets.find(asset => asset.id === item.assetId);
  // The list is loaded only if the asset isn't in it, and then searched once more.
  if (!find()) await loadAssets();
  const asset = find();
  return asset && (await assetToFile(asset));
}

async function download(item: AnyItem, type: Kind, source: OwnSource): Promise<File> {
  // Cookies go along only for private files. The size limit of `KINDS` applies here, not to files
  // that are already at hand.
  const { chunks, type: contentType } = await checkUploadedReferenceMedia(source.address, type, {
    full: true,
    maxBytes: KINDS[type].maxBytes,
    credentials: source.private ? 'same-origin' : 'omit',
  });
  return new File(chunks, item.originalName || item.name || 'reference', { type: contentType || 'application/octet-stream' });
}

interface UploadReply {
  image?: { url: string };
  media?: { url: string; audioNormalization?: string; mimeType?: string };
}

async function upload(item: AnyItem, type: Kind, file: File): Promise<void> {
  const form = new FormData();
  form.append('file', file, file.name || item.originalName || item.name);
  form.append('originalName', item.originalName || item.name || 'media');
  if (type !== 'image') form.append('mediaType', type);
  // No check is needed after this: the upload returns only addresses that it has checked itself.
  const reply = await api<UploadReply>(type === 'image' ? '/api/upload-image' : '/api/upload-media', {
    method: 'POST',
    body: form,
  });
  // The item changes only after the reply, so a failed request leaves it as it was. Keeping the
  // file lets a later preparation upload it again if the new address is gone.
  Object.assign(item, {
    url: (type === 'image' ? reply.image : reply.media)?.url,
    originalFile: file,
    status: 'ok',
    error: '',
    ...(type === 'image' && { imageNormalization: IMAGE_NORMALIZATION }),
    ...(type === 'audio' && {
      audioNormalization: reply.media?.audioNormalization ?? '',
      mimeType: reply.media?.mimeType || 'audio/mpeg',
    }),
  });
}
