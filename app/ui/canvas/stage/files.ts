// How files and text come onto the board: picked, dropped or pasted.
import { isMediaType, MEDIA_TYPES, type Point } from '../board/document.ts';
import { elements } from '../page/elements.ts';
import { type InputHost, isTyping, pointOf } from './input.ts';

/** Opens a hidden picker. It is emptied after each choice, so that the same file can be chosen again. */
export function pickFiles(input: HTMLInputElement, chosen: (files: [File, ...File[]]) => void, types?: readonly string[]): void {
  if (types) input.accept = types.map(type => `${type}/*`).join(',');
  input.onchange = () => {
    const [first, ...more] = input.files ?? [];
    input.value = '';
    if (first) chosen([first, ...more]);
  };
  input.click();
}

/** Lets the user add media files to the board. Without a point, they go to the middle of the view. */
export function chooseMedia({ editor, run }: InputHost, point?: Point): void {
  pickFiles(elements.mediaInput, files => run(() => editor.importMedia(files, point)), MEDIA_TYPES);
}

export function installDropAndPaste({ editor, view, takesInput, run }: InputHost): void {
  const { viewport } = elements;
  viewport.addEventListener('dragover', event => {
    if (!event.dataTransfer?.types.includes('Files')) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'copy';
  });
  viewport.addEventListener('drop', event => {
    const files = [...(event.dataTransfer?.files ?? [])];
    if (!files.length) return;
    event.preventDefault();
    run(() => editor.importMedia(files, view.world(pointOf(event))));
  });
  document.addEventListener('paste', event => {
    if (!takesInput() || isTyping(event.target) || document.querySelector('dialog[open]')) return;
    const files = [...(event.clipboardData?.files ?? [])].filter(file => isMediaType(file.type.split('/')[0]));
    const text = event.clipboardData?.getData('text/plain');
    if (!files.length && !text) return;
    event.preventDefault();
    run(() => (files.length ? editor.importMedia(files) : editor.addText(undefined, text)));
  });
}
