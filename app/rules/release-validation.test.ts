/*
 * Covers the checks on published releases and the search for newer ones. The fixtures are accepted
 * input, some of it exactly at a limit, and the refusal cases spread changed fields over them, so
 * the expected message shows which check fired. Signatures here only need the right form, since
 * nothing in these checks verifies them cryptographically.
 */
import { expect, test } from 'vitest';
import { availableUpdates, promptCatalog, validateRelease } from './release-validation.ts';

const hash = 'a'.repeat(64);
const signature = { algorithm: 'Ed25519', issuedAt: 1, value: `${'A'.repeat(86)}==` };
/**
 * Sits on two limits: `bytes` equals MAX_MANIFEST (2 ** 22 = 4,194,304), and `downloadBytes` may
 * be 0. One byte more is refused below.
 */
const delta = {
  ...{ schema: 1, baseVersion: '1.2.0', baseSha256: hash, baseBytes: 1 },
  ...{ sha256: hash, bytes: 4_194_304, downloadBytes: 0, signature },
};
const app = { version: '1.3.0', notes: ' 新 ', downloadUrl: ' HTTPS://Download.test/a.exe ', extra: 1 };
const prompts = { version: '1.0.1', notes: '新', ...promptCatalog() };
const styles = prompts.styles;
const filmOf = (length: number) => styles.map(style => (style.id === 'film' ? { ...style, prompt: '景'.repeat(length) } : style));

test('the fields of an installer release always come out in the same order', () => {
  const whole = { deltas: [delta], signature, bytes: 5, sha256: hash, updateMode: 'urgent', ...app };
  // Compares JSON text because `toEqual` would ignore the order of keys. It also shows that
  // `extra` is dropped and the address normalized.
  expect(JSON.stringify(validateRelease('app', whole))).toBe(
    JSON.stringify({
      ...{ version: '1.3.0', notes: '新', downloadUrl: 'https://download.test/a.exe', size: '', updateMode: 'urgent' },
      ...{ required: true, sha256: hash, bytes: 5, signature, deltas: [delta] },
    }),
  );
});

test.each([
  [{ version: ' 1.3.0' }, '版本号请填写'],
  [{ notes: ' '.repeat(10_001) }, '更新说明格式无效或内容过长'],
  [{ notes: ' ' }, '请填写更新说明'],
  [{ downloadUrl: 'a.exe' }, '下载地址格式无效'],
  [{ downloadUrl: 'http://download.test/a.exe' }, '必须是无账号密码的 HTTPS 链接'],
  [{ required: 'yes' }, '强制更新标记无效'],
  [{ updateMode: null }, '更新方式无效'],
  [{ updateMode: 'optional', required: true }, '不一致'],
  [{ sha256: hash.toUpperCase() }, 'SHA-256 无效'],
  [{ signature }, '发布签名格式无效'],
  [{ deltas: [delta, delta, delta, delta] }, '差分更新说明数量无效'],
  [{ deltas: [{ ...delta, bytes: 4_194_305 }] }, '差分更新说明格式无效'],
])('an installer release with %o is refused', (fault, message) => {
  expect(() => validateRelease('app', { ...app, ...fault })).toThrow(message);
});

test('a prompt release needs each published style exactly once, and prompts within the length limits', () => {
  expect(validateRelease('prompts', { ...prompts, styles: [...styles].reverse() })).toEqual({
    ...prompts,
    minClientVersion: '1.2.0',
  });
  // 798 + 1000 characters pass and 798 + 1001 fail, so the total of 1800 includes two characters
  // besides these two texts.
  const character = '人'.repeat(798);
  const templates = { ...prompts.templates, character };
  expect(validateRelease('prompts', { ...prompts, styles: filmOf(1000), templates }).templates.character).toBe(character);
  // The first two lists keep the right length of nine: "custom" gets past the count and fails at
  // the lookup, while the repeated style leaves only eight distinct ids.
  const faults = [
    [{ styles: [...styles.slice(0, 8), { id: 'custom', prompt: 'x' }] }, '缺少画风：line'],
    [{ styles: [...styles.slice(0, 8), styles[0]] }, '画风提示词不完整或有重复'],
    [{ styles: filmOf(1001), templates }, '全局风格、角色模板与额外要求合计不能超过 1800 字符'],
    [{ templates: undefined }, '用途模板格式无效'],
  ] as const;
  for (const [fault, message] of faults) expect(() => validateRelease('prompts', { ...prompts, ...fault })).toThrow(message);
});

test('only Windows gets installer updates', () => {
  // The broken app version would throw if it were read, so the "darwin" calls prove that the
  // installer is skipped before validation.
  const feed = { app: { version: 'broken' } as never, prompts: { ...prompts, minClientVersion: '1.3.0' } };
  expect(availableUpdates(feed, '1.2.9', '1.0.0', 'darwin')).toMatchObject([{ kind: 'prompts', compatible: false }]);
  expect(availableUpdates(feed, '1.2.9', '1.00.1', 'darwin')).toEqual([]);
  expect(() => availableUpdates(feed, '1.2.9')).toThrow('版本号');
});
