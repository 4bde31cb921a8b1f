// Undo and redo for an editor that people and the program change together. The browser's own history knows nothing of a
// reference that was dropped in or a document that was inserted, and would bring back what belongs to another project. This one
// is made of the changes themselves: undoing a step turns its changes round, and what that changes in turn is the step to redo.

interface Caret {
  anchor: [node: Node, offset: number];
  focus: [node: Node, offset: number];
}

interface Step {
  changes: MutationRecord[];
  before: Caret | null;
  after: Caret | null;
}

export interface EditHistory {
  /** Forgets everything: what the editor holds from now on belongs to something else. */
  forget(): void;
  /** Resolves when no input method is composing. Until then its text must not be touched. */
  calm(): Promise<void>;
}

const MOST_STEPS = 200;
/** A pause after which typing begins a new step. */
const PAUSE_MS = 1_000;

const lengthOf = (node: Node) => (node instanceof CharacterData ? node.length : node.childNodes.length);

/** Of a text only the oldest state counts: it is where undoing ends. */
function withoutDetours(changes: MutationRecord[]): MutationRecord[] {
  const texts = new Set<Node>();
  return changes.filter(({ type, target }) => type !== 'characterData' || (!texts.has(target) && texts.add(target)));
}

function turnRound({ type, target, oldValue, addedNodes, removedNodes, nextSibling }: MutationRecord): void {
  if (type === 'characterData') {
    (target as CharacterData).data = oldValue ?? '';
    return;
  }
  for (const node of addedNodes) target.removeChild(node);
  for (const node of removedNodes) target.insertBefore(node, nextSibling);
}

/** `changed` is called after every change, whoever makes it. It may change how things look, never what is there. */
export function keepHistory(root: HTMLElement, changed: () => void = () => {}): EditHistory {
  const undoable: Step[] = [];
  const redoable: Step[] = [];
  let composing = false;
  /** What the browser is about to do; empty for changes that the program makes. */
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
  const note = (changes: MutationRecord[]) => {
    if (!changes.length) return;
    const now = Date.now();
    const last = undoable.at(-1);
    const goesOn = input && input === lastInput && (composing || now - lastChange < PAUSE_MS) && !redoable.length;
    const after = caretNow();
    if (last && goesOn) {
      last.changes = withoutDetours([...last.changes, ...changes]);
      last.after = after;
    } else {
      undoable.push({ changes: withoutDetours(changes), before: caret, after });
      if (undoable.length > MOST_STEPS) undoable.shift();
    }
    redoable.length = 0;
    lastInput = input;
    lastChange = now;
    caret = after;
    changed();
  };

  const travel = (from: Step[], to: Step[], inputType: string) => {
    note(observer.takeRecords());
    const step = from.pop();
    if (!step || composing) return;
    for (const change of step.changes.toReversed()) turnRound(change);
    to.push({ changes: observer.takeRecords(), before: step.after, after: step.before });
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
    // Somebody who has moved the caret, or ended a word, begins something new.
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
  // The keys as well: the browser asks only while its own history holds something.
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
    calm: () =>
      new Promise(resolve => {
        if (composing) root.addEventListener('compositionend', () => resolve(), { once: true });
        else resolve();
      }),
  };
}
