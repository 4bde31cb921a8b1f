// Uploads reference pictures as soon as they are added, because a task needs addresses that the cloud can read. A failed picture
// shows its error and can be uploaded again.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { authState } from '../account/state.ts';
import { fileStem, makeUniqueName } from '../assets/helpers.ts';
import { dataUrlToUploadFile } from '../files/dropped.ts';
import { isImageFile } from '../files/kinds.ts';
import { uid } from '../ids.ts';
import { editedTask } from '../player/state.ts';
import { requireGenerationProject } from '../project.ts';
import { api } from '../request.ts';
import { setStatus } from '../status-line.ts';
import type { ReferenceImageItem } from '../tasks/record.ts';
import { IMAGE_NORMALIZATION, optimizeImageForUpload } from '../uploads/upload-image.ts';
import { projectEditorScope, projectEditorScopeMatches } from './drafts.ts';
import { composer } from './state.ts';
import { showUploadProblems, type UploadProblem } from './upload-problems.ts';

type Images = ReferenceImageItem[];

/** The result of adding files. */
export interface IntakeCounts {
  /**
   * Counts only the files of the kind that the function handles, so a text file between two
   * pictures isn't in it.
   */
  total: number;
  success: number;
  /**
   * Together with `success` this can stay below `total`: when the project changes during the
   * uploads, late answers return without being counted.
   */
  failed: number;
  /** Stopped before the end, for example because the user has opened another project. */
  cancelled?: true;
  /** The message that was shown about the failed files. */
  problem?: UploadProblem;
}

/**
 * One shared object for input without pictures. Code that needs a further field spreads it into a
 * new object, so that this one stays unchanged.
 */
export const NOTHING: IntakeCounts = { total: 0, success: 0, failed: 0 };

// ---- Names

/** Prompts refer to pictures by name, so names are unique within a list. */
export function allocateImageNamesForList(
  images: readonly Pick<ReferenceImageItem, 'name'>[],
  count: number,
  preferredNames: readonly (string | undefined)[] = [],
): string[] {
  // Nothing in this function adds to the set, so it relies on makeUniqueName to record each name
  // that it hands out. Without that, two files called cat.png in one batch would both become cat.
  const used = new Set(images.map(({ name }) => name));
  return Array.from({ length: count }, (_, index) => {
    const stem = fileStem(preferredNames[index] ?? '');
    if (stem) return makeUniqueName(stem, used);
    let number = 1;
    // Takes the lowest free number. With image1 and image3 in the list, a file without a usable
    // name becomes image2 and the next one image4.
    while (used.has(`image${number}`)) number += 1;
    return makeUniqueName(`image${number}`, used);
  });
}

// ---- Uploading

export interface ImageUploadOptions {
  /** These three lists are in the order of the files. */
  displayNames?: readonly string[];
  /**
   * The index counts all files that were passed in, not only the pictures. A missing entry is
   * stored as an empty string.
   */
  assetIds?: readonly string[];
  librarySources?: readonly string[];
  /**
   * If this is set, the picture keeps its id, its asset id and this value after the upload,
   * whatever the server's reply contains.
   */
  automationContextId?: string;
  /**
   * Passed to the upload requests only, so it doesn't interrupt the preparation before them. A
   * request that is rejected because of it is handled like other failures.
   */
  signal?: AbortSignal;
  /**
   * Asked before the start, after the preparation and at the end. While the requests run, only the
   * project and the task are checked, so a picture that is already on its way is still stored.
   */
  isCurrent?: () => boolean;
}

interface ImageReply {
  /**
   * These fields are copied over the picture in the list, and the callers then set the ones that
   * must not come from the server.
   */
  image: Partial<ReferenceImageItem>;
}

function sendImage(file: File, name: string, originalName: string, signal?: AbortSignal): Promise<ImageReply> {
  const form = new FormData();
  form.append('file', file, file.name || name);
  form.append('originalName', originalName);
  return api<ImageReply>('/api/upload-image', { method: 'POST', body: form, signal });
}

/**
 * Remembers the project that pictures are added to, and in the edit dialog also the task. A late answer then can't change another
 * project or task. Pictures are looked up by id, because opening a draft again creates new objects.
 */
function captureUploadTarget(images: Images) {
  const scope = projectEditorScope();
  // Compares the arrays by identity, so callers must pass the list itself. A copy matches neither
  // state and is then checked against the project only.
  const [main, edit] = [images === composer.images, images === editedTask.editImages];
  const task = edit ? editedTask.activeEditTask : null;
  // Reads the list from the state on each call, because the state may hold another array by the
  // time an answer arrives.
  const list = () => (main ? composer.images : edit ? editedTask.editImages : images);
  const find = (image: ReferenceImageItem) => list().find(({ id }) => id === image.id);
  return {
    // The task counts only for the edit list. Uploads to the composer go on when another task is
    // opened for editing.
    isCurrent: () => projectEditorScopeMatches(scope) && (!edit || editedTask.activeEditTask === task),
    // If the user has removed the picture, this returns the captured object. Callers can assign to
    // it without a check, and the list doesn't change.
    find: (image: ReferenceImageItem) => find(image) ?? image,
    remove(image: ReferenceImageItem) {
      const found = find(image);
      // Without the check, indexOf would give -1 for a picture that is already gone, and splice
      // would cut off the last one in the list.
      if (found) list().splice(list().indexOf(found), 1);
    },
  };
}

/** Uploads the pictures among the files and adds them to `images`. `renderFn` redraws that list. */
export async function uploadFilesToImageList(
  files: readonly File[],
  images: Images,
  renderFn: () => void,
  options: ImageUploadOptions = {},
): Promise<IntakeCounts> {
  // Must run before the first wait, while `images` still belongs to the project and the task that
  // the user sees.
  const home = captureUploadTarget(images);
  const isCurrent = () => home.isCurrent() && (options.isCurrent?.() ?? true);
  if (!isCurrent()) return { ...NOTHING, cancelled: true };
  // Keeps the place among all files, because the lists in the options are in that order. For a.txt
  // and b.png the picture has index 1 there, but place 0 in `names`.
  const picked = files.flatMap((file, index) => (isImageFile(file) ? [{ file, index }] : []));
  const total = picked.length;
  if (!total) return NOTHING;
  const names = allocateImageNamesForList(
    images,
    total,
    picked.map(({ file, index }) => options.displayNames?.[index] || file.name),
  );
  // Add the pictures to the list before any wait, so that they are in the draft if the user leaves the project now.
  const added = picked.map(({ file, index }, place) => {
    // Shows the picture before the server has it. After a successful upload the address lives on
    // as `localPreview`, so it can't be released as soon as the request ends.
    const address = URL.createObjectURL(file);
    const image: ReferenceImageItem = {
      id: uid(),
      name: names[place] ?? '',
      originalName: file.name,
      assetId: options.assetIds?.[index] || '',
      librarySourceUrl: options.librarySources?.[index] || '',
      sourceImageOwner: authState.user?.username ?? '',
      automationContextId: options.automationContextId ?? '',
      preview: address,
      url: address,
      originalFile: file,
      status: 'uploading',
      error: '',
    };
    return { file, address, image };
  });
  images.push(...added.map(({ image }) => image));
  renderFn();
  const release = () => {
    for (const { address } of added) URL.revokeObjectURL(address);
  };

  setStatus(`图片准备中：0/${total}`);
  const prepared = await Promise.all(
    added.map(async one => {
      try {
        return { ...one, ready: await optimizeImageForUpload(one.file), failure: null };
      } catch (failure) {
        // Returns the failure as a value, because a rejection would end Promise.all for the whole
        // batch. The upload step throws it again, which marks only this picture as failed.
        return { ...one, ready: one.file, failure };
      }
    }),
  );
  if (!isCurrent()) {
    // The project is still open, but the caller doesn't want the pictures any more.
    if (home.isCurrent()) {
      for (const { image } of added) home.remove(image);
      renderFn();
    }
    release();
    // Nothing has been sent at this point, so all pictures count as failed.
    return { total, success: 0, failed: total, cancelled: true };
  }
  setStatus(`图片上传中：0/${total}`);

  const counts = { total, success: 0, failed: 0 };
  await Promise.all(
    prepared.map(async ({ file, address, image, ready, failure }) => {
      // Read before the request, because the reply may overwrite these fields in the same object.
      const { id, assetId, automationContextId } = image;
      try {
        if (failure) throw failure;
        const reply = await sendImage(ready, file.name, file.name, options.signal);
        if (!home.isCurrent()) return;
        // If the reply has no address, the picture goes on showing the local one.
        const published = reply.image.url || address;
        const item = home.find(image);
        // The order matters: the reply comes first, and the fields after it win over what the
        // server sent.
        Object.assign(item, reply.image, {
          // The name may have changed since the upload began.
          name: item.name,
          originalName: file.name,
          preview: published,
          url: published,
          localPreview: address,
          originalFile: ready,
          uploadDataUrl: '',
          imageNormalization: IMAGE_NORMALIZATION,
          status: 'ok',
          error: '',
          ...(automationContextId && { id, assetId, automationContextId }),
        } satisfies Partial<ReferenceImageItem>);
        counts.success += 1;
      } catch (error) {
        if (!home.isCurrent()) return;
        // The picture stays in the list with its error, where the retry button can reach it.
        Object.assign(home.find(image), { status: 'failed', error: messageOf(error, '上传失败') });
        counts.failed += 1;
      }
      renderFn();
      const { success, failed } = counts;
      setStatus(`图片上传进度：${success + failed}/${total}，成功 ${success} 张，失败 ${failed} 张`, failed > 0);
    }),
  );
  if (!isCurrent()) {
    // If only the caller has lost interest, the open list still shows these pictures, so their
    // local addresses must stay valid.
    if (!home.isCurrent()) release();
    return { ...counts, cancelled: true };
  }
  const { success, failed } = counts;
  if (!failed) {
    setStatus(`上传完成：成功 ${success} 张`);
    return counts;
  }
  const problem = {
    text: `上传完成：成功 ${success} 张，失败 ${failed} 张（可点击失败图片下方“重试”）`,
    failed: added.map(({ image }) => image.id),
  };
  showUploadProblems([problem]);
  return { ...counts, problem };
}

const redraw = () => composer.changed();

export async function uploadFiles(files: readonly File[], options: ImageUploadOptions = {}): Promise<IntakeCounts> {
  // Comes before the project check, so that files without a picture cause no message about the
  // project.
  if (!files.some(isImageFile)) return NOTHING;
  try {
    requireGenerationProject();
  } catch (error) {
    setStatus(messageOf(error), true);
    return { ...NOTHING, cancelled: true };
  }
  return uploadFilesToImageList(files, composer.images, redraw, options);
}

// ---- Trying again

async function imageSourceToDataUrl(source: string): Promise<string> {
  // A data address already holds the whole picture and needs no request.
  if (/^data:image\//i.test(source)) return source;
  if (!source) throw new Failure('没有可重试上传的图片预览');
  const reply = await fetch(source, { cache: 'no-store' });
  if (!reply.ok) throw new Failure(`图片读取失败：${reply.status}`);
  const data = await reply.blob();
  // A server can answer with a success status and a web page. Without this check the page would be
  // uploaded as a picture.
  if (!data.type.startsWith('image/')) throw new Failure('预览地址不是图片');
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(data);
  });
}

async function fileOf(image: ReferenceImageItem, name: string): Promise<File> {
  // The file needs no request. Otherwise the first source that isn't empty is read, with the
  // embedded data ahead of the addresses.
  if (image.originalFile) return image.originalFile;
  const source = image.uploadDataUrl || image.preview || image.url || image.src || '';
  return dataUrlToUploadFile(await imageSourceToDataUrl(source), name);
}

export async function reuploadImageInList(id: string, images: Images, renderFn: () => void): Promise<void> {
  const { isCurrent, find } = captureUploadTarget(images);
  const image = images.find(item => item.id === id);
  // The status changes below before the first wait, so a second click finds `uploading` and can't
  // start another request.
  if (!image || image.status === 'uploading') return;
  // Kept because the next assignment clears it. It is shown again if the new failure brings no
  // message of its own.
  const before = image.error;
  const redraw = () => {
    renderFn();
  };
  Object.assign(image, { status: 'uploading', error: '' });
  redraw();
  const sentName = image.originalName || image.name || 'image';
  const { name } = image;
  try {
    const file = await optimizeImageForUpload(await fileOf(image, sentName));
    if (!isCurrent()) return;
    const reply = await sendImage(file, sentName, sentName);
    if (!isCurrent()) return;
    // Without an address in the reply, the picture keeps the one that it showed before.
    const published = reply.image.url || image.preview || image.url;
    Object.assign(find(image), reply.image, {
      name,
      originalName: sentName,
      preview: published,
      url: published,
      uploadDataUrl: '',
      imageNormalization: IMAGE_NORMALIZATION,
      status: 'ok',
      error: '',
    } satisfies Partial<ReferenceImageItem>);
    setStatus(`已重试上传：${name}`);
  } catch (error) {
    if (!isCurrent()) return;
    const text = messageOf(error) || before || '重试上传失败';
    Object.assign(find(image), { status: 'failed', error: text });
    showUploadProblems([{ text: `重试上传失败：${text}`, failed: [id] }]);
  }
  // Reached after success and after failure, but not after a change of project or task, where the
  // list on the screen is another one.
  redraw();
}

export const reuploadImage = (id: string): Promise<void> => reuploadImageInList(id, composer.images, redraw);
