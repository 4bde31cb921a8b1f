/*
 * Checks the rules for music volume, the built-in impact sound and the texts for failed imports.
 * It calls the pure functions with plain numbers and errors, so it needs no audio device or page.
 */
import { expect, test } from 'vitest';
import { normalizeSettings } from '../plan/settings.ts';
import { synthesizeImpact } from './flash-sound.ts';
import { musicLevel } from './mix.ts';
import { musicImportError } from './sounds.ts';

test.each([
  ['fades in', {}, { elapsed: 0.5 }, 0.5],
  ['gets quieter during dialogue', {}, { elapsed: 0.5, hasDialogue: true }, 0.125],
  ["doesn't get quieter during dialogue that can't be heard", { originalVolume: 0 }, { hasDialogue: true }, 1],
  ['fades out with the project', {}, { remaining: 0.25 }, 0.25],
  ['fades out at its own end', { musicLoop: false, musicStart: 10 }, { elapsed: 49.5 }, 0.5],
  ['continues when it loops', { musicStart: 10 }, { elapsed: 70 }, 1],
  ['has its full volume immediately without a fade', { musicFade: 0 }, { elapsed: 0, remaining: 0 }, 1],
])('music %s', (_, settings, moment, level) => {
  // A moment in the middle, where the expected level is full volume. Each case overrides only what
  // it tests: starting 10 s into 60 s of music, 49.5 s of playing leaves 0.5 s.
  const usual = { elapsed: 20, remaining: 100, musicDuration: 60, hasDialogue: false };
  expect(musicLevel(normalizeSettings({ musicVolume: 1, ...settings }), { ...usual, ...moment })).toBeCloseTo(level);
});

test('the built-in impact is as long as the flash, loud, and begins and ends without a click', () => {
  const samples = synthesizeImpact(0.15, 48_000);
  // 0.15 s at 48,000 samples per second gives 7200 samples.
  expect(samples).toHaveLength(7200);
  expect(Math.max(...samples)).toBeGreaterThan(0.5);
  expect(Math.abs(samples[0]!) + Math.abs(samples.at(-1)!)).toBeLessThan(0.001);
});

test.each([
  ['配乐读取失败： 文件损坏', '配乐导入失败：文件损坏'],
  ['Unable to decode', '配乐导入失败：无法读取这份音乐'],
  ['请关闭字幕', '配乐导入失败：无法读取这份音乐'],
])('the failure %j is shown as %j', (text, told) => {
  expect(musicImportError(new Error(text))).toContain(told);
});
