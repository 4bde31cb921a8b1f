/*
 * Runs changeReferences against a small prompt editor whose pictures live in one variable, with an
 * undo history kept on its root element. The tests replace the pictures, add others as if the user
 * went on working, then send Ctrl+Z and Ctrl+Y to the root and compare ids and names. Names count
 * as much as ids, because undo may rename a picture.
 */
import { expect, test } from 'vitest';
import type { ReferenceImageItem } from '../tasks/record.ts';
import { keepHistory } from './history.ts';
import { changeReferences } from './reference-history.ts';

const picture = (id: string, name: string, more: Partial<ReferenceImageItem> = {}): ReferenceImageItem => ({ id, name, ...more });

function promptWith(...first: ReferenceImageItem[]) {
  const root = document.createElement('div');
  document.body.append(root);
  let images = first;
  const editor = {
    root,
    history: keepHistory(root),
    read: () => ({ images, media: [] }),
    write: (lists: { images: ReferenceImageItem[] }) => void ({ images } = lists),
  };
  return {
    replace: (now: ReferenceImageItem[], options?: Parameters<typeof changeReferences>[2]) =>
      changeReferences(editor, () => void (images = now), options),
    add: (...more: ReferenceImageItem[]) => void images.push(...more),
    press: (key: string) => root.dispatchEvent(new KeyboardEvent('keydown', { key, ctrlKey: true })),
    shown: () => images.map(({ id, name }) => `${id} ${name}`),
  };
}

test('undo keeps what was added since then: a new picture gets a free name, and an asset of the library isn’t doubled', () => {
  const { replace, add, press, shown } = promptWith(picture('old', '截图'), picture('lamp', '红灯笼', { assetId: 'a1' }));
  replace([]);
  add(picture('new', '截图'), picture('again', '红灯笼', { assetId: 'a1' }));
  // Undo puts old and lamp first. The picture again shares the asset a1 with lamp and is dropped,
  // while new would clash with 截图 and becomes 截图_2.
  press('z');
  expect(shown()).toEqual(['old 截图', 'lamp 红灯笼', 'new 截图_2']);
  press('y');
  // Words that redo brings back refer to the new picture by its first name.
  expect(shown()).toEqual(['new 截图']);
  press('z');
  expect(shown()).toEqual(['old 截图', 'lamp 红灯笼', 'new 截图_2']);
});

// With the empty list, the first change removes nothing, and only beginsPrompt makes it a step
// that can be undone.
test.each([[[]], [[picture('hat', '截图')]]])('an earlier prompt comes back without the pictures of the next one', before => {
  const { replace, add, press, shown } = promptWith(...before);
  const first = shown();
  replace([], { beginsPrompt: true });
  add(picture('lamp', '截图'), picture('lady', '截图_2'));
  const second = shown();
  replace([], { beginsPrompt: true });
  for (const [key, expected] of [
    ['z', second],
    ['z', first],
    ['y', second],
    ['y', []],
    ['z', second],
  ] as const) {
    press(key);
    expect(shown()).toEqual(expected);
  }
});
