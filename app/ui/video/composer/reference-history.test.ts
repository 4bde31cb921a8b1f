import { expect, test } from 'vitest';
import type { ReferenceImageItem } from '../tasks/record.ts';
import { keepHistory } from './history.ts';
import { changeReferences } from './reference-history.ts';

const picture = (id: string, name: string, more: Partial<ReferenceImageItem> = {}): ReferenceImageItem => ({ id, name, ...more });

test('undo keeps what was added since then: a new picture gets a free name, and an asset of the library isn’t doubled', () => {
  const root = document.createElement('div');
  document.body.append(root);
  let images = [picture('old', '截图'), picture('lamp', '红灯笼', { assetId: 'a1' })];
  const editor = {
    root,
    history: keepHistory(root),
    read: () => ({ images, media: [] }),
    write: (lists: { images: ReferenceImageItem[] }) => void ({ images } = lists),
  };
  const press = (key: string) => root.dispatchEvent(new KeyboardEvent('keydown', { key, ctrlKey: true }));
  const shown = () => images.map(({ id, name }) => `${id} ${name}`);

  changeReferences(editor, () => {
    images = [];
  });
  images.push(picture('new', '截图'), picture('again', '红灯笼', { assetId: 'a1' }));
  press('z');
  expect(shown()).toEqual(['old 截图', 'lamp 红灯笼', 'new 截图_2']);
  press('y');
  expect(shown()).toEqual(['new 截图_2']);
  press('z');
  expect(shown()).toEqual(['old 截图', 'lamp 红灯笼', 'new 截图_2']);
});
