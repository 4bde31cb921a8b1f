/*
 * Checks which addresses count as pictures of the program's own origin, which ones the system
 * browser may open, and how strictly the configured cloud origin must be written.
 */
import { expect, it } from 'vitest';
import { external, isPicture } from './addresses.ts';
import { checkOrigin } from './flavour.ts';

const ORIGIN = 'https://cloud.test';

it.each([
  ['/api/library/assets/a_1-b/content?version=2', true],
  ['/api/library/assets/a/content?download=1', false],
  ['/api/library/assets/a/content?inline=0', false],
  ['/api/library/assets/a/b/content', false],
  ['/api/image-generation/jobs/j/images/3', true],
  ['/api/image-generation/jobs/j/images/4', false],
  ['/folder/Picture.JPEG?x=1#y', true],
  ['/picture.png/', false],
  ['/image', false],
])('when asked whether %s is a picture, answers %s', (path, picture) => {
  expect(isPicture(ORIGIN + path, ORIGIN)).toBe(picture);
  // Every path is tried on a foreign origin too, where even a picture path must be refused.
  expect(isPicture(`https://elsewhere.test${path}`, ORIGIN)).toBe(false);
});

it.each([
  ['https://elsewhere.test/a', true],
  ['http://elsewhere.test', true],
  ['https://user@elsewhere.test/', false],
  ['https://:word@elsewhere.test/', false],
  ['mailto:a@elsewhere.test', false],
  ['file:///etc/passwd', false],
  ['/relative', false],
  [undefined, false],
])('when asked whether the system browser may open %s, answers %s', (address, may) => expect(external(address)).toBe(may));

it.each([
  'https://cloud.test/',
  'https://cloud.test/app',
  'http://cloud.test',
  'https://CLOUD.test',
  'https://cloud.test:443',
  '',
  null,
])('refuses %j as cloud origin', value => expect(() => checkOrigin(value)).toThrow('云端配置必须是 HTTPS origin'));
