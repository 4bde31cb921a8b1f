// Small operations of the composer that its own files, the edit dialog and the batch runner share.
import { drawWith } from '../drawing.ts';
import { editor, state } from '../state.ts';

export function exportPrompt(): string {
  return editor()?.innerText.trim() ?? '';
}

export function clearPromptAndImages(): void {
  editor()?.replaceChildren();
  state.images = [];
  state.referenceMedia = [];
}

export function disposeEditReferenceMedia(): void {}

drawWith({ exportPrompt, clearPromptAndImages });
