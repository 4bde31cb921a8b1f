// Undo and redo for an editor that both the user and the program change. The browser's own history doesn't know the program's
// changes, such as inserted references, and would bring back text of another project. This history consists of DOM changes:
// undo reverses the changes of a step, and redo reverses what undo has changed. A step can also include a change of something
// outside the editor, such as the removal of a reference.

interface Caret {
  anchor: [node: Node, offset: number];
  focus: [node: Node, offset: number];
}

interface Step {
  changes: MutationRecord[];
  /** What `include` has added. */
  switches: (() => void)[];
  before: Caret | null;
  after: Caret | null;
}

export interface EditHistory {
  /** Clears the history, because the editor now holds something else. */
  forget(): void;
  /** Returns a function that brings back the present history. Call it when the editor holds the same nodes again. */
  hold(): () => void;
  /**
   * Adds a change outside the editor to the step of the program's latest change. `switchBack` must undo the change when it is
   * called first, make it again when it is called next, and so on.
   */
  include(switchBack: () => void): void;
  /** Resolves when no input method is composing. Until then, the editor's text must not be changed. */
  whenCompositionEnds(): Promise<void>;
}

const MAX_STEPS = 200;
const NEW_STEP_AFTER_MS = 1_000;

const lengthOf = (node: Node) => (node instanceof CharacterData ? node.length : node.childNodes.length);

/** Keeps only the first change of each text node: its old value is what undo has to restore. */
function dropLaterTextChanges(changes: MutationRecord[]): MutationRecord[] {
  const texts = new Set<Node>();
  return changes.filter(({ type, target }) => type !== 'characterData' || (!texts.has(target) && texts.add(target)));
}

function revertChange({ type, target, oldValue, addedNodes, removedNodes, nextSibling }: MutationRecord): void {
  if (type === 'characterData') {
    (target as CharacterData).data = oldValue ?? '';
    return;
  }
  for (const node of addedNodes) target.removeChild(node);
  for (const node of removedNodes) target.insertBefore(node, nextSibling);
}

/** `changed` is called after every change, by the user or the program. It may change classes, but no text and no nodes. */
export function keepHistory(root: HTMLElement, changed: () => void = () => {}): EditHistory {
  const undoable: Step[] = [];
  const redoable: Step[] = [];
  let composing = false;
  /** The input type of the change that the browser is making; empty for changes by the program. */
  let input = '';
  let lastInput = '';
  let lastChange = 0;
  let caret: Caret | null = null;

  const caretNow = (): Caret | null => {
    const { anchorNode, anchorOffset, focusNode, focusOffset } = getSelection() ?? {};
    if (!anchorNode || !focusNode || !root.contains(anchorNode) || !root.contains(focusNode)) return null;
    return { anchor: [anchorNode, anchorOffset ?? 0], focus: [focusNode, focusOffset ?? 0] };
  };
  const sameCaret = (a: Caret | null, b: Caret | null) =>
    a?.focus[0] === b?.focus[0] && a?.focus[1] === b?.focus[1] && a?.anchor[0] === b?.anchor[0] && a?.anchor[1] === b?.anchor[1];
  const showCaret = (to: Caret | null) => {
    if (!to || !root.contains(to.anchor[0]) || !root.contains(to.focus[0])) return;
    const [anchor, focus] = [to.anchor, to.focus].map(([node, offset]) => [node, Math.min(offset, lengthOf(node))] as const);
    if (anchor && focus) getSelection()?.setBaseAndExtent(...anchor, ...focus);
  };

  const observer = new MutationObserver(records => note(records));
  const note = (changes: MutationRecord[], switches: Step['switches'] = []) => {
    if (!changes.length && !switches.length) return;
    const now = Date.now();
    const last = undoable.at(-1);
    const goesOn = input && input === lastInput && (composing || now - lastChange < NEW_STEP_AFTER_MS) && !redoable.length;
    const after = caretNow();
    if (last && goesOn) {
      last.changes = dropLaterTextChanges([...last.changes, ...changes]);
      last.switches.push(...switches);
      last.after = after;
    } else {
      undoable.push({ changes: dropLaterTextChanges(changes), switches, before: caret, after });
      if (undoable.length > MAX_STEPS) undoable.shift();
    }
    redoable.length = 0;
    lastInput = input;
    lastChange = now;
    caret = after;
    changed();
  };

  const travel = (from: Step[], to: Step[], inputType: string) => {
    note(observer.takeRecords());
    const step = composing ? undefined : from.pop();
    if (!step) return;
    for (const change of step.changes.toReversed()) revertChange(change);
    const switches = step.switches.toReversed();
    for (const switchBack of switches) switchBack();
    to.push({ changes: observer.takeRecords(), switches, before: step.after, after: step.before });
    showCaret(step.before);
    caret = caretNow();
    lastInput = '';
    changed();
    root.dispatchEvent(new InputEvent('input', { bubbles: true, inputType }));
  };
  const undo = () => travel(undoable, redoable, 'historyUndo');
  const redo = () => travel(redoable, undoable, 'historyRedo');

  root.addEventListener('beforeinput', event => {
    const { inputType, data } = event;
    if (inputType === 'historyUndo' || inputType === 'historyRedo') {
      event.preventDefault();
      if (inputType === 'historyUndo') undo();
      else redo();
      return;
    }
    note(observer.takeRecords());
    const here = caretNow();
    // A moved caret or the end of a word begins a new step.
    if (!composing && (!sameCaret(caret, here) || /^\s$/.test(data ?? ''))) lastInput = '';
    caret = here;
    input = inputType;
  });
  root.addEventListener('input', () => {
    note(observer.takeRecords());
    if (!composing) input = '';
  });
  root.addEventListener('compositionstart', () => {
    composing = true;
    lastInput = '';
  });
  root.addEventListener('compositionend', () => {
    note(observer.takeRecords());
    composing = false;
    input = lastInput = '';
  });
  // Handle the keys too: the browser sends its undo events only while its own history isn't empty.
  root.addEventListener('keydown', event => {
    if (!(event.ctrlKey || event.metaKey) || event.altKey || event.isComposing) return;
    const key = event.key.toLowerCase();
    if (key !== 'z' && key !== 'y') return;
    event.preventDefault();
    if (key === 'z' && !event.shiftKey) undo();
    else redo();
  });

  observer.observe(root, { childList: true, characterData: true, characterDataOldValue: true, subtree: true });
  return {
    forget() {
      observer.takeRecords();
      undoable.length = redoable.length = 0;
      lastInput = '';
    },
    hold() {
      note(observer.takeRecords());
      const [held, heldRedoable] = [[...undoable], [...redoable]];
      return () => {
        this.forget();
        undoable.push(...held);
        redoable.push(...heldRedoable);
      };
    },
    include: switchBack => note(observer.takeRecords(), [switchBack]),
    whenCompositionEnds: () =>
      new Promise(resolve => {
        if (composing) root.addEventListener('compositionend', () => resolve(), { once: true });
        else resolve();
      }),
  };
}
