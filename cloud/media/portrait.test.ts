/*
 * Checks that sex and age are read from a character's prompt, that a prompt without the name line
 * gives no person, and that three names at two ages give six different portraits.
 */
import { expect, test } from 'vitest';
import { drawPortrait, personOf } from './portrait.ts';

test('a portrait follows the name and the age in its prompt', () => {
  const prompt = (name: string, profile: string) => `当前人物名称（唯一身份）："${name}"。\n\n${profile}\n\n站在门口的男性`;
  const portrait = (name: string, profile: string) => drawPortrait(personOf(prompt(name, profile))!, 600, 800);
  expect(personOf(prompt('外婆', '女性；年龄设定：老年；主角'))).toMatchObject({ woman: true, age: 'old' });
  expect(personOf('外婆坐在门口')).toBeUndefined();
  const all = ['沈青梧', '林雪', '苏晚'].flatMap(name => [
    portrait(name, '女性；年龄设定：青年'),
    portrait(name, '女性；年龄设定：老年'),
  ]);
  expect(new Set(all).size).toBe(6);
});
