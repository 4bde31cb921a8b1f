// The board's shortcuts. They are off while the user types and while a dialog is open.
import { closest, type InputHost, isTyping } from './input.ts';
import type { PointerInput } from './pointer.ts';

export function installKeys({ store, editor, view, takesInput, run }: InputHost, pointer: PointerInput): void {
  const plain: Record<string, () => unknown> = {
    escape() {
      editor.setLinkSource('');
      editor.select([]);
    },
    ' ': () => pointer.holdSpace(true),
    v: () => editor.setTool('select'),
    h: () => editor.setTool('hand'),
    l: () => editor.setTool('link'),
    t: () => editor.addText(),
    f: view.fit,
    delete: () => editor.removeSelection(),
    backspace: () => editor.removeSelection(),
  };
  const withControl: Record<string, (shift: boolean) => unknown> = {
    z: shift => editor.history(shift ? 'redo' : 'undo'),
    y: () => editor.history('redo'),
    d: () => editor.duplicate(),
    g: shift => (shift ? editor.ungroupSelection() : editor.groupSelection()),
    s: () => store.save(),
    a: () => editor.select(editor.nodes.map(({ id }) => id)),
  };

  document.addEventListener('keydown', event => {
    const isElsewhere = isTyping(event.target) || closest(event.target, 'select') || document.querySelector('dialog[open]');
    // The space bar presses the focused button.
    const pressesButton = event.key === ' ' && closest(event.target, 'button:focus-visible');
    if (!takesInput() || isElsewhere || pressesButton || event.altKey) return;
    const key = event.key.toLowerCase();
    const action = (event.ctrlKey || event.metaKey ? withControl : plain)[key];
    if (!action) return;
    event.preventDefault();
    // The action may replace cards by copies, and a running gesture would still move the old ones.
    if (key !== ' ') pointer.cancel();
    run(() => action(event.shiftKey));
  });
  document.addEventListener('keyup', event => {
    if (event.key === ' ') pointer.holdSpace(false);
  });
}
