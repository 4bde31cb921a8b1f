// Removes or replaces references so that one undo brings them back together with their words. If only the words came back, the
// next video would be paid without its pictures.
import { makeUniqueName } from '../assets/helpers.ts';
import type { ReferenceImageItem, ReferenceMediaItem } from '../tasks/record.ts';
import { focusEditor } from './caret.ts';
import type { EditHistory } from './history.ts';

interface References {
  images: readonly ReferenceImageItem[];
  media: readonly ReferenceMediaItem[];
}

/** Puts `to` in the place of `from`. What has been added since then stays, unless it is the same asset of the library again. */
function exchange<T extends { assetId?: string }>(now: readonly T[], from: readonly T[], to: readonly T[]) {
  const back = to.filter(item => now.includes(item) || !from.includes(item));
  const assets = new Set(back.map(({ assetId }) => assetId).filter(Boolean));
  const added = now.filter(item => !from.includes(item) && !back.includes(item) && !assets.has(item.assetId));
  return { back, added };
}

interface PromptEditor {
  root: HTMLElement | null;
  history: EditHistory | undefined;
  read(): References;
  write(references: { images: ReferenceImageItem[]; media: ReferenceMediaItem[] }): void;
}

/**
 * Calls `change`, which removes or replaces references, and their tags in the prompt. One undo brings back both. References that
 * have been added since then stay, unless the change begins a new prompt: then they belong to that one.
 */
export function changeReferences(
  { root, history, read, write }: PromptEditor,
  change: () => void,
  { beginsPrompt = false } = {},
): void {
  const copy = (): References => ({ images: [...read().images], media: [...read().media] });
  let to = copy();
  change();
  let from = copy();
  // The pressed button may disappear now. Without the focus, the editor wouldn't get the keys for undo.
  if (root) focusEditor(root);
  const [before, after] = [to, from].map(({ images, media }) => [...images, ...media]);
  const isSame = before?.length === after?.length && before?.every((item, index) => item === after?.[index]);
  if (isSame && !beginsPrompt) return;
  const renamed = new Map<ReferenceImageItem, string>();
  history?.include(() => {
    if (beginsPrompt) from = copy();
    const images = exchange(read().images, from.images, to.images);
    const media = exchange(read().media, from.media, to.media);
    // Prompts refer to pictures by name. A new picture may have got the name of one that comes back. When that one goes again, the
    // new one gets its name back, because the words that come next refer to it.
    for (const [image, name] of renamed) image.name = name;
    renamed.clear();
    const names = new Set(images.back.map(({ name }) => name));
    for (const image of images.added) {
      const { name } = image;
      image.name = makeUniqueName(name, names);
      if (image.name !== name) renamed.set(image, name);
    }
    write({ images: [...images.back, ...images.added], media: [...media.back, ...media.added] });
    [from, to] = [to, from];
  });
}
