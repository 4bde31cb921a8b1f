// Connects the composer's controls to their functions.
import { assetNames } from '../assets/state.ts';
import { element, imageList } from '../elements.ts';
import { markDragOver } from '../files/dropped.ts';
import { bindEditor, clearPromptAndImages } from './editor.ts';
import { renderImages } from './images.tsx';
import { handleImageUploadDrop, handlePromptFiles } from './intake.ts';
import { followLibraryPreviews } from './library-previews.ts';
import { schedulePromptAssetScan } from './library-references.ts';
import { renderReferenceMedia } from './media.tsx';
import { uploadReferenceMedia } from './media-uploads.ts';
import { composer } from './state.ts';

/** Makes a button open a file picker. The user can pick the same files again. */
function bindPicker(
  button: 'uploadBtn' | 'uploadAudioBtn' | 'uploadVideoBtn',
  picker: 'fileInput' | 'audioFileInput' | 'videoFileInput',
  take: (files: File[]) => unknown,
): void {
  const input = element(picker);
  element(button)?.addEventListener('click', () => input?.click());
  input?.addEventListener('change', () => {
    // Copied first, because emptying `value` also empties `input.files`. If `value` were kept,
    // picking the same file again would fire no change event.
    const files = [...(input.files ?? [])];
    input.value = '';
    if (files.length) void take(files);
  });
}

function bindDropZone(): void {
  const shelf = element('dropZone');
  const list = imageList();
  if (!shelf || !list) return;
  markDragOver(shelf);
  markDragOver(list, event => {
    // The event doesn't get to handlers further up, so the shelf is marked here.
    event.stopPropagation();
    shelf.classList.add('over');
  });
  for (const target of [shelf, list]) target.addEventListener('drop', event => void handleImageUploadDrop(event));
  element('studioUploadPrompt')?.addEventListener('click', () => element('fileInput')?.click());
  scrollSideways(list.parentElement);
}

/** Lets an ordinary mouse wheel scroll the row sideways. */
function scrollSideways(row: HTMLElement | null | undefined): void {
  row?.addEventListener(
    'wheel',
    event => {
      const before = row.scrollLeft;
      // The browser scrolls sideways movement by itself, and with Ctrl the wheel zooms.
      if (event.deltaX || event.ctrlKey) return;
      row.scrollLeft += event.deltaY;
      // At either end `scrollLeft` stays as it was: if 300 is the largest value, adding 100 to 300
      // still gives 300. The event is then left to the browser, so the page can scroll.
      // `preventDefault` works here only because the listener isn't passive.
      if (row.scrollLeft !== before) event.preventDefault();
    },
    { passive: false },
  );
}

/**
 * Must run only once per page: a second call would add the listeners again, and one choice of
 * files would be taken twice.
 */
export function bindComposerUi(): void {
  for (const draw of [renderImages, renderReferenceMedia]) {
    composer.onChange(draw);
    // Shows what the state already holds, without waiting for a change.
    draw();
  }
  followLibraryPreviews();
  assetNames.onChange(schedulePromptAssetScan);
  bindEditor();
  bindPicker('uploadBtn', 'fileInput', files => handlePromptFiles(files));
  bindPicker('uploadAudioBtn', 'audioFileInput', uploadReferenceMedia);
  bindPicker('uploadVideoBtn', 'videoFileInput', uploadReferenceMedia);
  bindDropZone();
  element('clearAllBtn')?.addEventListener('click', clearPromptAndImages);
}
