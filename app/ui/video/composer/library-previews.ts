// References show the library's copies of their files. They are redrawn when the library has changed and a reference has another
// copy to show, or none.
import { bindImageFallback, referenceLibraryPreviewUrl, safeImageUrl } from '../assets/pictures.ts';
import { assetLibrary } from '../assets/state.ts';
import { editedTask } from '../player/state.ts';
import { composer } from './state.ts';

function previewsOfReferences(): string {
  const clips = [...composer.referenceMedia, ...editedTask.editMedia].map(item => referenceLibraryPreviewUrl(item, item.type));
  const images = [...composer.images, ...editedTask.editImages].map(item => referenceLibraryPreviewUrl(item));
  return [...images, ...clips].join('\n');
}

function redrawReferences(): void {
  composer.changed();
  editedTask.changed();
  const images = new Map([...editedTask.editImages, ...composer.images].map(image => [image.id, image]));
  for (const icon of document.querySelectorAll<HTMLImageElement>('.ref-tag[data-type="image"] > img')) {
    const image = images.get(icon.parentElement?.dataset.id ?? '');
    if (!image) continue;
    icon.src = safeImageUrl(image);
    bindImageFallback(icon, image);
  }
}

export function followLibraryPreviews(): void {
  let shown = previewsOfReferences();
  assetLibrary.onChange(() => {
    const before = shown;
    shown = previewsOfReferences();
    if (shown !== before) redrawReferences();
  });
}
