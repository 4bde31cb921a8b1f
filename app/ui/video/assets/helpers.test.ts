/*
 * Checks the small pure rules that the library and the composer share: naming, sorting under
 * initials, telling kinds of files apart and formatting lengths. Most cases are tables of input
 * and expected result. The test of unique names also fills the shared `assetLibrary`, because
 * `makeUniqueAssetName` reads the taken names from there.
 */
import { expect, test } from 'vitest';
import { referenceAudioTime } from '../composer/helpers.ts';
import { isImageFile, isReferenceMediaFile, isTextFile } from '../files/kinds.ts';
import {
  assetMediaType,
  extractChineseAssetName,
  isReferenceLibraryAsset,
  makeUniqueAssetName,
  makeUniqueName,
} from './helpers.ts';
import { assetNameInitial } from './initials.ts';
import { assetLibrary } from './state.ts';

// Only the last extension is cut off, so `hero_01.final` remains and then loses its dot. A name
// with nothing usable becomes `asset`.
test.each([
  ['角色-小明.png', '角色'],
  ['斗笠客.png', '斗笠客'],
  ['hero_01.final.png', 'hero_01final'],
  ['！！.png', 'asset'],
])('the picture %s is called %s', (file, name) => {
  expect(extractChineseAssetName(file)).toBe(name);
});

// A full-width letter counts as its plain form, but an accented one goes under `#`.
test.each([
  ['张三', 'Z'],
  ['阿明', 'A'],
  ['Émile', '#'],
  ['3D 模型', '#'],
  ['Ａlpha', 'A'],
  ['ivy', 'I'],
  ['', '#'],
])('"%s" is found under %s', (name, letter) => {
  expect(assetNameInitial(name)).toBe(letter);
});

test('names are unique within their media type', () => {
  // Numbering starts at 2 and skips taken numbers.
  expect(makeUniqueName('猫', new Set(['猫', '猫_2']))).toBe('猫_3');
  expect(makeUniqueName(' ', new Set())).toBe('image');
  // The only asset is a sound, so a picture may share its name. Passing its own id lets it keep
  // that name.
  assetLibrary.set({ assets: [{ id: 'a', name: '雨夜', mediaType: 'audio' }] });
  expect([
    makeUniqueAssetName('雨夜'),
    makeUniqueAssetName('雨夜', '', 'audio'),
    makeUniqueAssetName('雨夜', 'a', 'audio'),
  ]).toEqual(['雨夜', '雨夜_2', '雨夜']);
});

test.each([
  ['a.JPG', '', 'image'],
  ['notes.md', 'text/markdown', 'text'],
  ['logo.svg', 'image/svg+xml', 'image'],
  ['clip.m4v', '', 'media'],
])('the file %s with the type "%s" counts as %s', (name, type, kind) => {
  const file = new File([], name, { type });
  const is = { image: isImageFile(file), text: isTextFile(file), media: isReferenceMediaFile(file) };
  // The computed key overrides one `false`, so each file must count as exactly one kind.
  expect(is).toEqual({ image: false, text: false, media: false, [kind]: true });
});

test('generated videos and assets that wait for review are not references', () => {
  const asset = { id: 'a', name: 'a', mimeType: 'video/mp4' };
  expect(assetMediaType({ ...asset, kind: 'reference' })).toBe('video');
  expect([asset, { ...asset, taskId: 't' }, { ...asset, reviewState: 'pending' }].map(isReferenceLibraryAsset)).toEqual([
    true,
    false,
    false,
  ]);
});

test('the length of a clip is shown in minutes and seconds', () => {
  // Seconds are cut and not rounded, and an hour stays 60 minutes.
  expect([59.9, 65, 3600, Number.NaN].map(referenceAudioTime)).toEqual(['0:59', '1:05', '60:00', '0:00']);
});
