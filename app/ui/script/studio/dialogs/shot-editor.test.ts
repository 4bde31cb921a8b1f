/*
 * Checks that the shot editor keeps its two ways of writing in step and leaves an untouched shot
 * as it was. `openEditor` empties the page, puts one shot into a new test studio and opens the
 * editor on it. The tests then press buttons by their text, type into the text areas, and compare
 * both the page and the shot object.
 */
import { expect, test } from 'vitest';
import type { StudioShot } from '../../core/types.ts';
import { draftWith, testStudio } from '../test-studio.ts';

const FIELDS = { picture: '雨夜的渡口', startFrame: '', endFrame: '灯灭', video: '缓慢推近' };
/**
 * The empty `startFrame` has no heading here, because a joined text leaves out empty fields.
 */
const WHOLE = '【画面描述】\n雨夜的渡口\n\n【尾帧提示词】\n灯灭\n\n【视频提示词】\n缓慢推近';

function openEditor(described: Partial<StudioShot>) {
  document.body.replaceChildren();
  const { studio, draft } = testStudio(draftWith('雨。'));
  const [episode] = draft.episodes;
  const shot: StudioShot = { id: 's', title: '一', text: '雨。', prompt: '', ...described };
  Object.assign(episode!, { shots: [shot] });
  studio.shotEditor.open(episode!, shot, 0);
  const press = async (name: string) => {
    [...document.querySelectorAll<HTMLElement>('#studioShotEditor button')]
      .find(({ textContent }) => textContent === name)!
      .click();
    await Promise.resolve();
  };
  const type = (selector: string, value: string) => {
    const area = document.querySelector<HTMLTextAreaElement>(`#studioShotEditor ${selector}`)!;
    area.value = value;
    // Setting `value` from a script fires no event, so the editor's `onInput` would not run
    // without this one.
    area.dispatchEvent(new Event('input', { bubbles: true }));
  };
  return { editor: studio.shotEditor, shot, press, type };
}

test.each([
  ['the four fields', { prompt: WHOLE, fields: FIELDS }],
  ['one text', { prompt: '雨夜' }],
])('looking at the other way of writing changes nothing in a shot with %s', async (_, described) => {
  const { editor, shot, press } = openEditor(described);
  await press('完整提示词');
  await press('画面 / 首帧 / 尾帧 / 视频');
  await press('完整提示词');
  expect(editor.unsaved()).toBe(false);
  await press('保存提示词');
  expect(shot).toMatchObject(described);
  // `toMatchObject` accepts extra properties, so a `fields` object added by mistake would pass the
  // check above.
  expect('fields' in shot).toBe('fields' in described);
});

test('what is written in one way is also in the other, and is saved in the way in which it was written', async () => {
  const { editor, shot, press, type } = openEditor({ prompt: '缓慢推近' });
  await press('画面 / 首帧 / 尾帧 / 视频');
  type('[name="picture"]', FIELDS.picture);
  type('[name="endFrame"]', FIELDS.endFrame);
  await press('完整提示词');
  expect(document.querySelector<HTMLTextAreaElement>('#studioShotText')?.value).toBe(WHOLE);
  expect(editor.unsaved()).toBe(true);
  await press('保存提示词');
  expect(shot).toMatchObject({ prompt: WHOLE, fields: FIELDS });

  // Opens a copy of the saved shot, to try the other direction: from the whole text to the fields.
  const again = openEditor({ ...shot });
  await again.press('完整提示词');
  again.type('#studioShotText', WHOLE.replace('灯灭', '天亮'));
  await again.press('画面 / 首帧 / 尾帧 / 视频');
  expect(document.querySelector<HTMLTextAreaElement>('[name="endFrame"]')?.value).toBe('天亮');
});
