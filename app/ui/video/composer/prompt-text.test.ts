/*
 * Checks that a prompt survives the way from text to editor content and back, and that subjects
 * written as "name=@" turn into references. The tests fill a root element of their own, count the
 * tags in it and export it again. Pictures and clips are passed in directly, while the hook
 * empties the shared library and composer.
 */
import { beforeEach, expect, test } from 'vitest';
import { assetLibrary } from '../assets/state.ts';
import type { ReferenceImageItem, ReferenceMediaItem } from '../tasks/record.ts';
import { autoBindSubjectReferences } from './auto-bind.ts';
import { exportPromptFromEditor, restorePromptHtmlInto } from './prompt-text.ts';
import { composer } from './state.ts';
import { tagsIn } from './tags.ts';

const image = (name: string): ReferenceImageItem => ({ id: `id-${name}`, name, status: 'ok', url: '/x.png' });
const SOUND: ReferenceMediaItem = { id: 'take', type: 'audio', name: 'take.mp3', originalName: 'take.mp3', status: 'ok' };
const images = [image('cat'), image('斗笠客')];
const root = document.createElement('div');
document.body.append(root);
const names = () => tagsIn(root).map(tag => tag.dataset.name);

beforeEach(() => {
  assetLibrary.set({ assets: [] });
  composer.set({ images: [], referenceMedia: [] });
});

test.each([
  ['@cat 跳', ['cat'], '@cat 跳'],
  ['@cat，跳', ['cat'], '@cat，跳'],
  ['看@斗笠客走近', ['斗笠客'], '看@斗笠客 走近'],
  ['@图2 和 @take', ['斗笠客', 'take.mp3'], '@斗笠客 和 @take.mp3'],
  ['[cat] walks, [dog] stays', ['cat'], '@cat walks, [dog] stays'],
  ['mail me@cat or @图3', [], 'mail me@cat or @图3'],
  ['一\n\n\n\n二\u00a0三  ', [], '一\n\n二 三'],
  [' \n ', [], ''],
])('%j holds the references %j and is exported as %j', (prompt, tags, text) => {
  restorePromptHtmlInto(root, prompt, images, [SOUND]);
  expect(names()).toEqual(tags);
  expect(exportPromptFromEditor(root)).toBe(text);
});

test('pictures and clips of a request are exported by number, other references by name', () => {
  restorePromptHtmlInto(root, '@斗笠客 @cat @take', images, [SOUND]);
  const captured = { images: [{ id: 'other' }, { id: 'id-斗笠客' }], videos: [{ id: 'take' }] };
  expect(exportPromptFromEditor(root, captured)).toBe('@图2 @cat @take.mp3');
});

test('references that touch a word or each other are found again', () => {
  restorePromptHtmlInto(root, '@cat @斗笠客', images, [SOUND]);
  const [cat, hat] = tagsIn(root);
  // Without the space that the export adds after "see", the "@" would read as part of an e-mail
  // address.
  root.replaceChildren('see', hat ?? '', cat ?? '');
  expect(exportPromptFromEditor(root)).toBe('see @斗笠客@cat');
  restorePromptHtmlInto(root, exportPromptFromEditor(root), images, [SOUND]);
  expect(names()).toEqual(['斗笠客', 'cat']);
});

test.each([
  ['主体：CAT=@，斗笠客 = @', ['cat', '斗笠客'], []],
  ['主体 cat=@、狗=@ 提示词：斗笠客=@', ['cat'], ['狗']],
  ['画面\n主体：cat=@\n斗笠客=@', ['cat'], []],
  ['斗笠客=@', [], []],
])('the subjects in the prompt %j that become references are %j', (prompt, bound, missing) => {
  root.textContent = prompt;
  // A sound is never used instead of a picture of the same name.
  const sounds = [{ id: 'sound', name: 'cat', type: 'audio' }];
  // The sounds come first, so picking the first asset named "cat" would give the wrong id.
  const bind = () => autoBindSubjectReferences({ root, assets: [...sounds, ...images], silent: true });
  expect(bind()).toEqual({ bound: bound.length, missing });
  expect(tagsIn(root).map(tag => tag.dataset.id)).toEqual(bound.map(name => `id-${name}`));
  // The subjects are tags by now, so a second run finds nothing left to bind.
  expect(bind().bound).toBe(0);
});
