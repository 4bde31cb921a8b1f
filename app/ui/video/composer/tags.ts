// Reference tags: the chips in a prompt that stand for a picture, a sound or a clip. A tag refers to its item by id and name, so
// it stays valid when the item is uploaded again.
import { iconElement } from '../../kit/design/icon.tsx';
import { type AssetMediaType, assetMediaType } from '../assets/helpers.ts';
import { bindImageFallback } from '../assets/pictures.ts';
import { dragged, OWN_DRAG } from './drag.ts';
import { composer } from './state.ts';

/** A reference of the composer, of a task, or a record of the library. */
export interface Referable {
  id: string;
  name: string;
  type?: string;
  kind?: string;
  mimeType?: string;
  localPreview?: string;
}

export type MediaType = AssetMediaType;

export const UNNAMED = '参考素材';
const NAME_IN_DRAG = `${OWN_DRAG}ref-name`;

export const mediaIcon = (type: string): 'music' | 'film' => (type === 'audio' ? 'music' : 'film');

export const tagsIn = (root: ParentNode): HTMLElement[] => [...root.querySelectorAll<HTMLElement>('.ref-tag')];
export const isTag = (node: Node | null | undefined): node is HTMLElement =>
  node instanceof HTMLElement && node.classList.contains('ref-tag');

export const typeOfTag = (tag: HTMLElement): MediaType => (tag.dataset.type as MediaType) || 'image';

/** Shows an item's picture. In a batch, it may still be uploading, so its local file is shown first. */
export function showThumbnail(image: HTMLImageElement | null, item: Pick<Referable, 'localPreview'>): void {
  if (!image) return;
  if (composer.batchComposerDraft && item.localPreview) image.src = item.localPreview;
  bindImageFallback(image, item);
}

export function createRefTag(item: Referable): HTMLElement {
  const type = assetMediaType(item);
  const name = item.name || UNNAMED;
  const tag = document.createElement('span');
  tag.className = 'ref-tag ref';
  tag.contentEditable = 'false';
  tag.draggable = true;
  tag.title = type === 'audio' ? `音频 · ${name}` : name;
  Object.assign(tag.dataset, { name: item.name ?? '', id: item.id ?? '', type } satisfies DOMStringMap);

  const picture = document.createElement('img');
  picture.alt = '';
  picture.draggable = false;
  if (type === 'image') showThumbnail(picture, item);

  // Use an icon, not a letter. Otherwise, text that is typed with an input method right after the tag would land in the button.
  const remove = document.createElement('button');
  remove.type = 'button';
  remove.title = '删除引用';
  remove.ariaLabel = `删除引用 ${name}`;
  remove.append(iconElement('x'));
  remove.addEventListener('mousedown', event => event.preventDefault());
  remove.addEventListener('click', event => {
    event.preventDefault();
    event.stopPropagation();
    tag.remove();
  });

  const label = Object.assign(document.createElement('span'), { className: 'one-line', textContent: `@${name}` });
  tag.append(type === 'image' ? picture : iconElement(mediaIcon(type)), label, remove);
  tag.addEventListener('dragstart', event => {
    Object.assign(dragged, { refName: item.name, refEl: tag, imageId: null });
    tag.classList.add('dragging');
    if (!event.dataTransfer) return;
    event.dataTransfer.effectAllowed = 'move';
    event.dataTransfer.setData('text/plain', `@${tag.dataset.name}`);
    event.dataTransfer.setData(NAME_IN_DRAG, tag.dataset.name ?? '');
  });
  tag.addEventListener('dragend', () => {
    tag.classList.remove('dragging');
    Object.assign(dragged, { refName: null, refEl: null });
  });
  return tag;
}

/** Removes the tags that `fits` accepts. */
export function removeTags(root: ParentNode | null, fits: (tag: { id: string; name: string; type: MediaType }) => boolean): void {
  for (const tag of root ? tagsIn(root) : []) {
    const { id = '', name = '' } = tag.dataset;
    if (fits({ id, name, type: typeOfTag(tag) })) tag.remove();
  }
}
