// Shots are shown in the same composer in which the user writes, and preparing a shot disables the fields of the shot review. So
// a run waits while the user is busy in either, and what the user types must never get into a shot by accident.
import { isInside, placeCaretAtEnd, setSelectionRange } from '../../composer/caret.ts';
import { editor } from '../../elements.ts';
import { composerPanel } from './composer-content.ts';

const IDLE_AFTER_MS = 5_000;
/** Limits how long an open input method counts as typing: the user may have left it open. */
const LONGEST_COMPOSITION_MS = 60_000;
const ACTIVITY_EVENTS = ['pointerdown', 'keydown', 'input', 'drop', 'compositionstart', 'compositionupdate', 'compositionend'];

/** Tells whether the user is writing or clicking in one area of the page. */
export class AreaUse {
  private touchedAt = Number.NEGATIVE_INFINITY;
  private isComposing = false;
  /** No shot may be shown while the user is choosing files: the files would be added to that shot. */
  private isChoosingFiles = false;

  constructor(private readonly area: () => Element | null) {
    const touch = ({ type, target }: Event) => {
      if (!(target instanceof Node) || !area()?.contains(target)) return;
      this.touch();
      if (type.startsWith('composition')) this.isComposing = type !== 'compositionend';
    };
    for (const type of ACTIVITY_EVENTS) document.addEventListener(type, touch, true);
    const choose = ({ type, target }: Event) => {
      if (!(target instanceof HTMLInputElement) || target.type !== 'file' || !area()?.contains(target)) return;
      this.isChoosingFiles = type === 'click';
      this.touch();
    };
    for (const type of ['click', 'change', 'cancel']) document.addEventListener(type, choose, true);
  }

  touch(): void {
    this.touchedAt = Date.now();
  }

  get isActive(): boolean {
    if (!this.area()) return false;
    if (this.isChoosingFiles) return true;
    // `abs`: if the clock was set back, the run would otherwise wait until the clock has caught up.
    return Math.abs(Date.now() - this.touchedAt) < (this.isComposing ? LONGEST_COMPOSITION_MS : IDLE_AFTER_MS);
  }

  /** Leaves the focused field and returns to it. Otherwise the field wouldn't report what the user has typed so far. */
  commitTyped(): void {
    const field = document.activeElement;
    if (!(field instanceof HTMLElement) || !this.area()?.contains(field)) return;
    field.blur();
    field.focus({ preventScroll: true });
  }
}

/** True if this page has the focus, but no element in it has. */
function hasIdleFocus(): boolean {
  for (let page: Window = window; page.frameElement; page = page.parent) {
    if (page.frameElement.ownerDocument.activeElement !== page.frameElement) return false;
  }
  return document.activeElement === document.body;
}

/** Takes the focus out of the composer while a shot is shown there, and gives it back afterwards. */
export class HeldFocus {
  private readonly field = document.activeElement;
  private readonly isHeld = Boolean(composerPanel()?.contains(this.field));
  private readonly caret: StaticRange | undefined;

  constructor() {
    if (!this.isHeld) return;
    // A live range would lose its place when the draft's nodes are taken out of the editor.
    const selection = getSelection();
    if (selection?.rangeCount) this.caret = new StaticRange(selection.getRangeAt(0));
    (this.field as HTMLElement).blur();
  }

  /** Whether the user meant this key for the text in the composer, which has lost the focus. */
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
