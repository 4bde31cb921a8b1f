/*
 * Checks which card the menu acts on, and that a press which leads to a menu starts no gesture.
 * Both tests install the real listeners on one shared viewport element and dispatch plain mouse
 * events to it. The hosts hold little more than what these paths read, so code that reaches
 * further into the host needs more of it here.
 */
import { expect, test, vi } from 'vitest';
import { Editor } from '../board/editor.ts';
import type { BoardStore } from '../board/store.ts';
import { installContextMenu } from './context-menu.tsx';
import type { InputHost } from './input.ts';
import { installPointer, type PointerInput } from './pointer.ts';

/**
 * The mock's factory is hoisted above the imports, so the elements that it returns have to be
 * created in a hoisted call as well.
 */
const elements = vi.hoisted(() => ({ viewport: document.createElement('div'), menu: document.createElement('div') }));
vi.mock('../page/elements.ts', () => ({ elements, TYPE_ICONS: {} }));

test('the menu key opens the menu of the selected card, a click that of the card under the pointer', () => {
  elements.viewport.innerHTML = '<div data-node="selected"></div><div data-node="other"></div>';
  const [selected, other] = elements.viewport.children;
  const store = { board: { nodes: [{ id: 'selected' }, { id: 'other' }], edges: [] } } as unknown as BoardStore;
  const editor = new Editor(store, { redraw() {} } as unknown as ConstructorParameters<typeof Editor>[1]);
  const view = { onScreen: () => ({ x: 0, y: 0 }), world: () => ({ x: 0, y: 0 }) };
  const host = { store, editor, view, cards: { elementOf: () => selected }, takesInput: () => true };
  installContextMenu(host as unknown as InputHost, { cancel() {} } as PointerInput);

  // Each call starts from the same selection, so a result of 'other' proves that the event itself
  // changed it.
  const chosenBy = (init: MouseEventInit) => {
    editor.select(['selected']);
    other?.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, ...init }));
    return [...editor.selected];
  };
  expect(chosenBy({ button: -1 })).toEqual(['selected']);
  expect(chosenBy({ button: 2 })).toEqual(['other']);
  expect(chosenBy({ button: 0, ctrlKey: true }), 'Ctrl+click on macOS').toEqual(['other']);
});

test('on macOS, the press before a Ctrl+click’s menu leaves the selection as it is', () => {
  vi.stubGlobal('navigator', { platform: 'MacIntel' });
  const editor = { select: vi.fn(), nodes: [] };
  // The plain press hits no card, so it begins to pan. That reads the current view and empties the
  // selection, which is the call expected below.
  const view = { current: { x: 0, y: 0, z: 1 } };
  installPointer({ editor, view, takesInput: () => true } as unknown as InputHost);
  elements.viewport.setPointerCapture = () => {};
  const press = (init: MouseEventInit) => elements.viewport.dispatchEvent(new MouseEvent('pointerdown', init));
  press({ ctrlKey: true });
  expect(editor.select).not.toHaveBeenCalled();
  press({});
  expect(editor.select).toHaveBeenCalled();
  vi.unstubAllGlobals();
});
