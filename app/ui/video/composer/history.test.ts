/*
 * Drives an editor's history with synthetic events and checks the text that undo leaves. The
 * history learns of changes through a MutationObserver, whose records arrive in a microtask, so
 * the tests wait for a resolved promise after an edit that must be noted.
 */
import { expect, test } from 'vitest';
import { keepHistory } from './history.ts';

test('an undo while an input method is composing does nothing, and the next undo still works', async () => {
  const root = document.createElement('div');
  document.body.append(root);
  keepHistory(root);
  const send = (type: string, inputType = '') => root.dispatchEvent(new InputEvent(type, { inputType, cancelable: true }));
  root.textContent = '长街';
  await Promise.resolve();

  send('compositionstart');
  send('beforeinput', 'historyUndo');
  expect(root.textContent).toBe('长街');
  send('compositionend');
  send('beforeinput', 'historyUndo');
  expect(root.textContent).toBe('');
});

test('a held history comes back with its nodes, and undoes nothing while the editor holds something else', async () => {
  const root = document.createElement('div');
  document.body.append(root);
  const history = keepHistory(root);
  const undo = () => root.dispatchEvent(new InputEvent('beforeinput', { inputType: 'historyUndo', cancelable: true }));
  root.textContent = '草稿';
  // Without this wait, both texts would fall into one step, and the last undo would empty the
  // editor.
  await Promise.resolve();
  root.textContent = '别的';
  const [nodes, bringBack] = [[...root.childNodes], history.hold()];

  root.textContent = '第 1 镜';
  history.forget();
  undo();
  expect(root.textContent).toBe('第 1 镜');
  // The recorded changes refer to these very nodes, so equal text in new nodes wouldn't do.
  root.replaceChildren(...nodes);
  bringBack();
  undo();
  expect(root.textContent).toBe('草稿');
});
