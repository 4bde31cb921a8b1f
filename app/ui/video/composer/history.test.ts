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
