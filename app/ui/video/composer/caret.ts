// Reads and sets the caret of a prompt editor, and inserts things there. Reading never changes the document, so it is safe while
// an input method is composing.
import { captureEditorRange } from './helpers.ts';

/**
 * Sets the selection. A drop may put the caret inside a reference; it is then moved behind the reference. A caret right after a
 * text is put into that text, because an input method loses its place between two nodes.
 */
export function setSelectionRange(range: Range): void {
  const { startContainer: node } = range;
  const tag = range.collapsed && (node instanceof Element ? node : node.parentElement)?.closest('.ref-tag');
  if (tag) {
    range.setStartAfter(tag);
    range.collapse(true);
  }
  const before = range.collapsed && range.startContainer.childNodes[range.startOffset - 1];
  if (before instanceof Text) {
    range.setStart(before, before.length);
    range.collapse(true);
  }
  const selection = getSelection();
  selection?.removeAllRanges();
  selection?.addRange(range);
}

export function endOf(root: Node): Range {
  const range = document.createRange();
  range.selectNodeContents(root);
  range.collapse(false);
  return range;
}

export const placeCaretAtEnd = (root: Node): void => setSelectionRange(endOf(root));

export const isInside = (root: Node, range: Range | null | undefined): range is Range =>
  Boolean(range && root.contains(range.commonAncestorContainer));

/** Focuses the editor with the caret where it was. The browser alone would put it at the start. */
export function focusEditor(root: HTMLElement, range = captureEditorRange(root)): void {
  root.focus({ preventScroll: true });
  if (isInside(root, range)) setSelectionRange(range);
  else placeCaretAtEnd(root);
}

/** Replaces the selection with the node, or adds the node at the end when the caret is elsewhere. The caret ends behind it. */
export function insertNodeAtCaretIn(root: HTMLElement, node: Node): void {
  focusEditor(root);
  const range = captureEditorRange(root) ?? endOf(root);
  range.deleteContents();
  const last = node instanceof DocumentFragment ? node.lastChild : node;
  range.insertNode(node);
  if (last) range.setStartAfter(last);
  range.collapse(true);
  setSelectionRange(range);
}

/** Returns the character right before the caret and its place, or null if it isn't in the same text node as the caret. */
export function characterBeforeCaret(root: Node): { text: Text; offset: number; character: string } | null {
  const range = captureEditorRange(root);
  const text = range?.startContainer;
  if (!range?.collapsed || !(text instanceof Text) || !range.startOffset) return null;
  const offset = range.startOffset - 1;
  return { text, offset, character: text.data.charAt(offset) };
}

export function caretRangeFromPoint(x: number, y: number): Range | null {
  const point = document.caretPositionFromPoint?.(x, y);
  if (!point) return null;
  const range = document.createRange();
  range.setStart(point.offsetNode, point.offset);
  return range;
}

export function getTextBeforeCaret(root: Node): string {
  const caret = captureEditorRange(root);
  if (!caret) return '';
  const range = document.createRange();
  range.selectNodeContents(root);
  range.setEnd(caret.endContainer, caret.endOffset);
  return range.toString();
}

/** Where the caret is drawn. Between two elements the browser gives no position, so the end of the first one is used. */
export function getCaretRect(root: HTMLElement): DOMRect {
  const caret = captureEditorRange(root);
  if (!caret) return root.getBoundingClientRect();
  caret.collapse(false);
  const before = caret.endContainer.childNodes[caret.endOffset - 1];
  const place = caret.getClientRects()[0] ?? (before instanceof Element ? before : root).getBoundingClientRect();
  return new DOMRect(before instanceof Element ? place.right : place.left, place.top, 0, place.height);
}

/** For buttons beside a reference: pressing them must not take the caret out of the editor. */
export const keepsCaret = (event: Event): void => event.preventDefault();
