// The user writes in the same composer in which shots are shown. No shot comes while it is in use, and what is typed never lands in
// a shot that nobody meant to change.
import { isInside, placeCaretAtEnd, setSelectionRange } from '../../composer/caret.ts';
import { editor } from '../../elements.ts';
import { composerPanel } from './composer-content.ts';

const RESTING_MS = 5_000;
/** An input method that was left open looks like somebody who is typing. */
const LONGEST_COMPOSITION_MS = 60_000;
const TOUCHES = ['pointerdown', 'keydown', 'input', 'drop', 'compositionstart', 'compositionupdate', 'compositionend'];

export class ComposerUse {
  private touchedAt = Number.NEGATIVE_INFINITY;
  private isComposing = false;
  /** Its files land in whatever stands in the composer when they are chosen. */
  private isChoosingFiles = false;

  constructor() {
    const touch = ({ type, target }: Event) => {
      if (!(target instanceof Node) || !composerPanel()?.contains(target)) return;
      this.touch();
      if (type.startsWith('composition')) this.isComposing = type !== 'compositionend';
    };
    for (const type of TOUCHES) document.addEventListener(type, touch, true);
    const choose = ({ type, target }: Event) => {
      if (!(target instanceof HTMLInputElement) || target.type !== 'file' || !composerPanel()?.contains(target)) return;
      this.isChoosingFiles = type === 'click';
      this.touch();
    };
    for (const type of ['click', 'change', 'cancel']) document.addEventListener(type, choose, true);
  }

  touch(): void {
    this.touchedAt = Date.now();
  }

  get isGoingOn(): boolean {
    if (this.isChoosingFiles) return true;
    // A clock that is set back must not hold a run up for as long.
    return Math.abs(Date.now() - this.touchedAt) < (this.isComposing ? LONGEST_COMPOSITION_MS : RESTING_MS);
  }
}

/** Whether the keys still go to this page, and to nothing in it. */
function hasIdleFocus(): boolean {
  for (let page: Window = window; page.frameElement; page = page.parent) {
    if (page.frameElement.ownerDocument.activeElement !== page.frameElement) return false;
  }
  return document.activeElement === document.body;
}

/** The focus, taken out of the composer for as long as a shot stands there. */
export class HeldFocus {
  private readonly field = document.activeElement;
  private readonly isHeld = Boolean(composerPanel()?.contains(this.field));
  private readonly caret: StaticRange | undefined;

  constructor() {
    if (!this.isHeld) return;
    // A live range would follow the draft's nodes out of the editor and lose its place.
    const selection = getSelection();
    if (selection?.rangeCount) this.caret = new StaticRange(selection.getRangeAt(0));
    (this.field as HTMLElement).blur();
  }

  /** Whether this key was meant for what the user had been writing. */
  isMissedBy({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
    const isTyped = [...key].length === 1 || key === 'Backspace' || key === 'Process';
    return this.isHeld && isTyped && !ctrlKey && !metaKey && !altKey && hasIdleFocus();
  }

  restore(): void {
    if (!this.isHeld || !hasIdleFocus()) return;
    (this.field as HTMLElement).focus({ preventScroll: true });
    const root = editor();
    if (!root || this.field !== root) return;
    const range = document.createRange();
    if (this.caret) {
      range.setStart(this.caret.startContainer, this.caret.startOffset);
      range.setEnd(this.caret.endContainer, this.caret.endOffset);
    }
    if (isInside(root, range)) setSelectionRange(range);
    else placeCaretAtEnd(root);
  }
}
