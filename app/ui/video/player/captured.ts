// Adds rows above a prompt for references that belong to the task but aren't mentioned in its text. Without these rows they would
// be sent unnamed, or be lost when the prompt is edited.
import { createRefTag, type MediaType, type Referable, tagsIn, typeOfTag, UNNAMED } from '../composer/tags.ts';
import { uniqueReferenceImages } from '../tasks/images.ts';
import type { ReferenceImageItem, ReferenceMediaItem } from '../tasks/record.ts';

const LABELS: Record<MediaType, string> = { image: '图片参考：', video: '视频参考：', audio: '音色参考：' };

function putRow(root: HTMLElement, type: MediaType, items: readonly Referable[]): void {
  if (!items.length) return;
  const row = document.createElement('div');
  row.className = 'captured-references';
  row.dataset.type = type;
  row.append(LABELS[type]);
  for (const [index, item] of items.entries()) row.append(`${index ? '，' : ''}${item.name || UNNAMED}=`, createRefTag(item));
  root.prepend(row);
}

const shownIn = (root: HTMLElement, type: MediaType) => tagsIn(root).filter(tag => typeOfTag(tag) === type);

export function renderEditCapturedReferences(
  root: HTMLElement,
  images: readonly ReferenceImageItem[],
  media: readonly ReferenceMediaItem[],
): void {
  const missing = <T extends ReferenceImageItem | ReferenceMediaItem>(type: MediaType, items: readonly T[]) => {
    const ids = new Set(shownIn(root, type).map(tag => tag.dataset.id));
    return items.filter(item => item.status === 'ok' && !('frameRole' in item && item.frameRole) && !ids.has(item.id));
  };
  const videos = media.filter(({ type }) => type === 'video');
  putRow(root, 'video', missing('video', videos));
  putRow(root, 'image', missing('image', uniqueReferenceImages(images)));
}

/** Adds a row above the prompt for voices, which a prompt often needs without mentioning them. */
export function renderAutomationAudioBindings(_prompt: string, root: HTMLElement, media: readonly ReferenceMediaItem[]): void {
  for (const row of root.querySelectorAll('.captured-references[data-type="audio"]')) row.remove();
  const tags = shownIn(root, 'audio').map(tag => tag.dataset);
  const seen = new Set<string>();
  const voices = media.filter(({ type, status, id, assetId, url, name }) => {
    const identity = id || assetId || url || name;
    const isShown = tags.some(tag => (tag.id ? tag.id === id : tag.name === name));
    if (type !== 'audio' || (status && status !== 'ok') || isShown || seen.has(identity)) return false;
    seen.add(identity);
    return true;
  });
  putRow(root, 'audio', voices);
}
