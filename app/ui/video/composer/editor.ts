// The composer's prompt editor: what is typed, dropped and chosen in it. Some functions here also serve other prompt editors.
import { editor, element } from '../elements.ts';
import { collectDataTransferFiles, markDragOver } from '../files/dropped.ts';
import type { ReferenceImageItem, ReferenceMediaItem } from '../tasks/record.ts';
import { caretRangeFromPoint, characterBeforeCaret, endOf, focusEditor, insertNodeAtCaretIn, isInside } from './caret.ts';
import { projectEditorScope, projectEditorScopeMatches } from './drafts.ts';
import { dragged } from './drag.ts';
import { captureEditorRange } from './helpers.ts';
import { type EditHistory, keepHistory } from './history.ts';
import { handlePromptFiles, handlePromptPasteEvent, keepTagsInClipboard } from './intake.ts';
import { schedulePromptAssetScan } from './library-references.ts';
import { followMentions, hideMention } from './mention.tsx';
import { restorePromptHtmlInto } from './prompt-text.ts';
import { changeReferences } from './reference-history.ts';
import { composer, promptEdits } from './state.ts';
import { createRefTag, type Referable, typeOfTag } from './tags.ts';

// ---- Inserting references

/** Removes the "@" that the user typed to choose a reference. */
function replaceAtBeforeCaret(root: Node): void {
  const before = characterBeforeCaret(root);
  if (before?.character === '@') before.text.deleteData(before.offset, 1);
}

function insertTag(root: HTMLElement, tag: HTMLElement): void {
  const parts = document.createDocumentFragment();
  parts.append(tag, ' ');
  insertNodeAtCaretIn(root, parts);
}

const isOn = (tag: HTMLElement, { startContainer: node, startOffset }: Range) =>
  tag.contains(node) || node.childNodes[startOffset] === tag;

/** Inserts a reference into the composer's editor, at the caret or at `range`. A tag given as `existing` is moved there. */
export function insertImageRef(item: Referable, range?: Range | null, existing?: HTMLElement | null): void {
  const root = editor();
  if (!root || (range && existing && isOn(existing, range))) return;
  focusEditor(root, range ?? lastRange(root));
  if (!range && !existing) replaceAtBeforeCaret(root);
  insertTag(root, existing ?? createRefTag(item));
  hideMention();
}

/** Inserts a reference into any editor, at its caret. */
export function insertImageRefInto(root: HTMLElement, item: Referable & { status?: string }): void {
  if (item.status !== 'ok') return;
  focusEditor(root);
  insertTag(root, createRefTag(item));
}

/** Where the caret was last, for buttons outside the editor. */
let referenceInsertRange: Range | null = null;
const lastRange = (root: Node) => captureEditorRange(root) ?? referenceInsertRange;

// ---- The whole text

export function restorePromptHtml(prompt: string): void {
  const root = editor();
  if (root) restorePromptHtmlInto(root, prompt, composer.images, composer.referenceMedia);
}

let history: EditHistory | undefined;

/** Called when the editor's text is replaced, so that undo can't bring back the text of another project or shot. */
export const clearUndoHistory = (): void => history?.forget();
/** Returns a function that brings back the present history. Call it when the editor holds the same nodes again. */
export const holdUndoHistory = (): (() => void) => history?.hold() ?? (() => {});
/** Resolves when no input method is composing: replacing the text earlier would interrupt it. */
export const whenCompositionEnds = (): Promise<void> => history?.whenCompositionEnds() ?? Promise.resolve();

export const changeComposerReferences = (change: () => void, options?: Parameters<typeof changeReferences>[2]): void =>
  changeReferences(
    {
      root: editor(),
      history,
      read: () => ({ images: composer.images, media: composer.referenceMedia }),
      write: ({ images, media }) => composer.set({ images, referenceMedia: media }),
    },
    change,
    options,
  );

export function clearPromptAndImages(): void {
  const clear = () => {
    editor()?.replaceChildren();
    composer.set({ images: [], referenceMedia: [] });
  };
  changeComposerReferences(clear, { beginsPrompt: true });
  const picker = element('fileInput');
  if (picker) picker.value = '';
  hideMention();
}

// ---- Dragging

function dropRangeInEditor(event: Pick<DragEvent, 'clientX' | 'clientY'>): Range {
  const root = editor() ?? document.body;
  const range = caretRangeFromPoint(event.clientX, event.clientY);
  return isInside(root, range) ? range : endOf(root);
}

async function dropInEditor(event: DragEvent): Promise<void> {
  const range = dropRangeInEditor(event);
  const scope = projectEditorScope();
  const { refEl: tag, refName: name, imageId } = dragged;
  const files = event.dataTransfer ? await collectDataTransferFiles(event.dataTransfer) : [];
  if (!projectEditorScopeMatches(scope)) return;
  if (files.length && (await handlePromptFiles(files, range))) return;
  if (tag) {
    const type = typeOfTag(tag);
    const list: readonly (ReferenceImageItem | ReferenceMediaItem)[] =
      type === 'image' ? composer.images : composer.referenceMedia.filter(item => item.type === type);
    const item = list.find(({ id }) => id === tag.dataset.id) ?? list.find(item => item.name === name);
    if (item) insertImageRef(item, range, tag);
    Object.assign(dragged, { refName: null, refEl: null });
  } else if (imageId) {
    const image = composer.images.find(({ id }) => id === imageId);
    if (image) insertImageRef(image, range);
    dragged.imageId = null;
  }
}

/** Lets the user drag a tag to another place in the same editor. For editors other than the composer's. */
export function moveTagsByDrag(root: HTMLElement): void {
  root.addEventListener('drop', event => {
    const { refEl: tag } = dragged;
    event.preventDefault();
    const range = caretRangeFromPoint(event.clientX, event.clientY);
    if (!tag || !root.contains(tag) || !isInside(root, range) || isOn(tag, range)) return;
    focusEditor(root, range);
    insertTag(root, tag);
  });
}

// ---- Events

export function bindEditor(): void {
  const root = editor();
  if (!root) return;
  // A reference that is chosen from a list changes the prompt without an `input` event.
  history = keepHistory(root, () => promptEdits.changed());
  document.addEventListener('selectionchange', () => {
    const selection = getSelection();
    if (selection?.rangeCount && root.contains(selection.anchorNode) && root.contains(selection.focusNode))
      referenceInsertRange = selection.getRangeAt(0).cloneRange();
  });
  followMentions(root, insertImageRef);
  root.addEventListener('input', () => {
    schedulePromptAssetScan();
    promptEdits.changed();
  });
  keepTagsInClipboard(root);
  root.addEventListener('paste', event => handlePromptPasteEvent(event, root, 'main'));
  markDragOver(root, event => {
    if (!event.dataTransfer) return;
    const moves = dragged.refEl && !event.dataTransfer.types.includes('Files');
    event.dataTransfer.dropEffect = moves ? 'move' : 'copy';
  });
  root.addEventListener('drop', event => {
    event.preventDefault();
    root.classList.remove('over');
    void dropInEditor(event);
  });
}

export function insertReference(item: Referable): void {
  insertImageRef(item);
}
