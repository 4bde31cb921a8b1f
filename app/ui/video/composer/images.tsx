// The composer's reference pictures. Each is uploaded as soon as it is added, so that a task names a published address and never
// a file of this computer; what goes wrong stays with its picture and can be tried again.
import { render, type VNode } from 'preact';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { Icon } from '../../kit/design/icon.tsx';
import { fileStem, makeUniqueName } from '../assets/helpers.ts';
import { optimizeImageForUpload } from '../assets/upload-image.ts';
import { syncGenerateButtonState } from '../credits.ts';
import { drawWith } from '../drawing.ts';
import { element, editor, imageList } from '../elements.ts';
import { dragged } from './drag.ts';
import { api } from '../request.ts';
import { authState } from '../account/state.ts';
import { uid } from '../ids.ts';
import { IMAGE_FORM } from '../submit/references.ts';
import { setStatus } from '../status-line.ts';
import type { ReferenceImageItem } from '../tasks/record.ts';
import { projectEditorScope, projectEditorScopeMatches, requireGenerationProject, scheduleProjectEditorSave } from './drafts.ts';
import { forgetReferences, hideMention, insertReference, keepsCaret } from './editor.ts';
import { isImageFile } from './helpers.ts';
import { preview } from './image-preview.tsx';
import { dataUrlToUploadFile, type IntakeCounts, NOTHING } from './intake.ts';
import { removeTags, showThumbnail } from './tags.ts';
import { composer } from './content.ts';
import { editedTask } from '../player/edited-task.ts';

type Images = ReferenceImageItem[];

// ---- The shelf

const BADGES = { uploading: '上传中', ok: '上传成功', failed: '上传失败' } as const;
const IMAGE_IN_DRAG = 'application/x-davedu-image-id';

/** What became of a picture, in a word. */
const badgeOf = ({ status = 'ok', libraryReference }: ReferenceImageItem): string =>
  status === 'ok' && libraryReference ? '已关联' : BADGES[status];

export interface PictureProps {
  image: ReferenceImageItem;
  insert(image: ReferenceImageItem): void;
  retry(id: string): unknown;
  remove(id: string): void;
  /** Only the composer's editor takes pictures that are dragged. */
  draggable?: boolean;
}

/** An upload gives a picture another id; on the screen it stays the same one. */
const keys = new WeakMap<ReferenceImageItem, string>();
export function pictureKey(image: ReferenceImageItem): string {
  const key = keys.get(image) ?? image.id;
  keys.set(image, key);
  return key;
}

/** A reference picture of the composer, or of any other list that is edited like it. */
export function Picture({ image, insert, retry, remove, draggable = false }: PictureProps): VNode {
  const { id, name, status = 'ok', error } = image;
  const ok = status === 'ok';
  const badge = badgeOf(image);
  const startDrag = (event: DragEvent) => {
    if (!ok) return event.preventDefault();
    Object.assign(dragged, { imageId: id, refName: null, refEl: null });
    if (!event.dataTransfer) return;
    event.dataTransfer.effectAllowed = 'copy';
    event.dataTransfer.setData('text/plain', `[${name}]`);
    event.dataTransfer.setData(IMAGE_IN_DRAG, id);
  };
  return (
    <figure
      class={`reference ${status}`}
      draggable={ok && draggable}
      onDragStart={startDrag}
      onDragEnd={() => {
        dragged.imageId = null;
      }}
    >
      <div class="picture" title={error || badge}>
        <button type="button" class="look" aria-label={`查看 ${name}`} onClick={() => preview(image)}>
          <img alt={name} draggable={false} ref={shown => showThumbnail(shown, image)} />
        </button>
        {ok ? (
          <span class="only-read">{badge}</span>
        ) : (
          <span class="state">
            {status === 'uploading' ? <span class="turning" /> : <Icon name="triangle-alert" />}
            {status === 'uploading' ? (
              <span>{badge}</span>
            ) : (
              <button type="button" class="on-picture" title={error || badge} onClick={() => void retry(id)}>
                重试
              </button>
            )}
          </span>
        )}
        <span class="acts">
          <button
            type="button"
            class="on-picture"
            disabled={!ok}
            aria-label={`引用 ${name}`}
            onMouseDown={keepsCaret}
            onClick={() => insert(image)}
          >
            引用
          </button>
          <button type="button" class="on-picture" title="删除" aria-label={`删除 ${name}`} onClick={() => remove(id)}>
            <Icon name="x" />
          </button>
        </span>
      </div>
      <figcaption title={status === 'failed' ? `${name}：${error || badge}` : name}>
        <span class="one-line">{name}</span>
        {status === 'failed' && <span class="reason">{error || badge}</span>}
      </figcaption>
    </figure>
  );
}

export function renderImages(): void {
  scheduleProjectEditorSave();
  const count = element('imageCount');
  if (count) count.textContent = `${composer.images.length} 张`;
  const list = imageList();
  if (list) {
    list.classList.toggle('empty', !composer.images.length);
    const pictures = composer.images.map(image => (
      <Picture
        key={pictureKey(image)}
        image={image}
        insert={insertReference}
        retry={reuploadImage}
        remove={removeImage}
        draggable
      />
    ));
    render(pictures.length ? pictures : <span class="none">暂无图片</span>, list);
  }
  syncGenerateButtonState();
}
drawWith({ renderImages });

export function removeImage(id: string): void {
  const image = composer.images.find(item => item.id === id);
  if (!image) return;
  forgetReferences([image]);
  // In the same list: others that are just being prepared will be put there.
  composer.images.splice(composer.images.indexOf(image), 1);
  removeTags(editor(), tag => tag.type === 'image' && tag.name === image.name);
  renderImages();
  hideMention();
}

// ---- Names

/** Prompts call pictures by their names, so each name stands once in its list. */
export function allocateImageNamesForList(
  images: readonly Pick<ReferenceImageItem, 'name'>[],
  count: number,
  preferredNames: readonly (string | undefined)[] = [],
): string[] {
  const used = new Set(images.map(({ name }) => name));
  return Array.from({ length: count }, (_, index) => {
    const stem = fileStem(preferredNames[index] ?? '');
    if (stem) return makeUniqueName(stem, used);
    let number = 1;
    while (used.has(`image${number}`)) number += 1;
    return makeUniqueName(`image${number}`, used);
  });
}

// ---- Uploading

export interface ImageUploadOptions {
  /** By the position of their files. */
  displayNames?: readonly string[];
  assetIds?: readonly string[];
  librarySources?: readonly string[];
  automationContextId?: string;
  signal?: AbortSignal;
  isCurrent?: () => boolean;
}

interface ImageReply {
  image: Partial<ReferenceImageItem>;
}

function sendImage(file: File, name: string, originalName: string, signal?: AbortSignal): Promise<ImageReply> {
  const form = new FormData();
  form.append('file', file, file.name || name);
  form.append('originalName', originalName);
  return api<ImageReply>('/api/upload-image', { method: 'POST', body: form, signal });
}

/**
 * Late answers belong to the project, and in the edit dialog to the task, that the pictures were added for. There they find their
 * picture by its id: a draft that was left and entered again has made it anew.
 */
function capture(images: Images) {
  const scope = projectEditorScope();
  const [main, edit] = [images === composer.images, images === editedTask.editImages];
  const task = edit ? editedTask.activeEditTask : null;
  const list = () => (main ? composer.images : edit ? editedTask.editImages : images);
  const find = (image: ReferenceImageItem) => list().find(({ id }) => id === image.id);
  return {
    isCurrent: () => projectEditorScopeMatches(scope) && (!edit || editedTask.activeEditTask === task),
    find: (image: ReferenceImageItem) => find(image) ?? image,
    remove(image: ReferenceImageItem) {
      const found = find(image);
      if (found) list().splice(list().indexOf(found), 1);
    },
  };
}

/** Uploads the pictures among the files into any list of references; `renderFn` redraws it. */
export async function uploadFilesToImageList(
  files: readonly File[],
  images: Images,
  renderFn: () => void,
  options: ImageUploadOptions = {},
): Promise<IntakeCounts> {
  const home = capture(images);
  const isCurrent = () => home.isCurrent() && (options.isCurrent?.() ?? true);
  if (!isCurrent()) return { ...NOTHING, cancelled: true };
  const picked = files.flatMap((file, index) => (isImageFile(file) ? [{ file, index }] : []));
  const total = picked.length;
  if (!total) return NOTHING;
  const names = allocateImageNamesForList(
    images,
    total,
    picked.map(({ file, index }) => options.displayNames?.[index] || file.name),
  );
  // In the list before anything takes time: whoever leaves the project now finds them there again.
  const added = picked.map(({ file, index }, place) => {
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
        return { ...one, ready: one.file, failure };
      }
    }),
  );
  if (!isCurrent()) {
    // Nobody but the caller wanted them here, and it has changed its mind.
    if (home.isCurrent()) {
      for (const { image } of added) home.remove(image);
      renderFn();
    }
    release();
    return { total, success: 0, failed: total, cancelled: true };
  }
  setStatus(`图片上传中：0/${total}`);

  const counts = { total, success: 0, failed: 0 };
  await Promise.all(
    prepared.map(async ({ file, address, image, ready, failure }) => {
      const { id, assetId, automationContextId, name } = image;
      try {
        if (failure) throw failure;
        const reply = await sendImage(ready, file.name, file.name, options.signal);
        if (!home.isCurrent()) return;
        const published = reply.image.url || address;
        Object.assign(home.find(image), reply.image, {
          name,
          originalName: file.name,
          preview: published,
          url: published,
          localPreview: address,
          originalFile: ready,
          uploadDataUrl: '',
          imageNormalization: IMAGE_FORM,
          status: 'ok',
          error: '',
          ...(automationContextId && { id, assetId, automationContextId }),
        } satisfies Partial<ReferenceImageItem>);
        counts.success += 1;
      } catch (error) {
        if (!home.isCurrent()) return;
        Object.assign(home.find(image), { status: 'failed', error: messageOf(error, '上传失败') });
        counts.failed += 1;
      }
      renderFn();
      const { success, failed } = counts;
      setStatus(`图片上传进度：${success + failed}/${total}，成功 ${success} 张，失败 ${failed} 张`, failed > 0);
    }),
  );
  if (!isCurrent()) {
    if (!home.isCurrent()) release();
    return { ...counts, cancelled: true };
  }
  const { success, failed } = counts;
  const problem = `上传完成：成功 ${success} 张，失败 ${failed} 张（可点击失败图片下方“重试”）`;
  setStatus(failed ? problem : `上传完成：成功 ${success} 张`, failed > 0);
  return failed ? { ...counts, problem } : counts;
}

export async function uploadFiles(files: readonly File[], options: ImageUploadOptions = {}): Promise<IntakeCounts> {
  if (!files.some(isImageFile)) return NOTHING;
  try {
    requireGenerationProject();
  } catch (error) {
    setStatus(messageOf(error), true);
    return { ...NOTHING, cancelled: true };
  }
  return uploadFilesToImageList(files, composer.images, renderImages, options);
}

// ---- Trying again

/** The bytes behind a display address, as one that holds them all. */
async function imageSourceToDataUrl(source: string): Promise<string> {
  if (/^data:image\//i.test(source)) return source;
  if (!source) throw new Failure('没有可重试上传的图片预览');
  const reply = await fetch(source, { cache: 'no-store' });
  if (!reply.ok) throw new Failure(`图片读取失败：${reply.status}`);
  const data = await reply.blob();
  if (!data.type.startsWith('image/')) throw new Failure('预览地址不是图片');
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(data);
  });
}

async function fileOf(image: ReferenceImageItem, name: string): Promise<File> {
  if (image.originalFile) return image.originalFile;
  const source = image.uploadDataUrl || image.preview || image.url || image.src || '';
  return dataUrlToUploadFile(await imageSourceToDataUrl(source), name);
}

export async function reuploadImageInList(id: string, images: Images, renderFn: () => void): Promise<void> {
  const { isCurrent, find } = capture(images);
  const image = images.find(item => item.id === id);
  if (!image || image.status === 'uploading') return;
  const before = image.error;
  const redraw = () => {
    renderFn();
    syncGenerateButtonState();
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
    const published = reply.image.url || image.preview || image.url;
    Object.assign(find(image), reply.image, {
      name,
      originalName: sentName,
      preview: published,
      url: published,
      uploadDataUrl: '',
      imageNormalization: IMAGE_FORM,
      status: 'ok',
      error: '',
    } satisfies Partial<ReferenceImageItem>);
    setStatus(`已重试上传：${name}`);
  } catch (error) {
    if (!isCurrent()) return;
    const text = messageOf(error) || before || '重试上传失败';
    Object.assign(find(image), { status: 'failed', error: text });
    setStatus(`重试上传失败：${text}`, true);
  }
  redraw();
}

export const reuploadImage = (id: string): Promise<void> => reuploadImageInList(id, composer.images, renderImages);
