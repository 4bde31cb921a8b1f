/*
 * Checks that a prompt configuration is copied, accepted or refused as the rules say, and that a
 * project style reaches the right assets. The tests start from `defaultConfig()`, which is valid,
 * and change one or two values, so a refusal can only come from those.
 */
import { expect, test } from 'vitest';
import { applyProjectStyle, composePrompt, defaultConfig, STYLE_PRESETS, validatePromptConfig } from './workflow-core.ts';

/**
 * Templates are merged one by one through `prompts`. A `prompts` key inside `change` would have no
 * effect, as the last property replaces it.
 */
const config = (change: object = {}, prompts: object = {}) => {
  const base = defaultConfig();
  return { ...base, ...change, prompts: { ...base.prompts, ...prompts } };
};

test('returns a clean copy of a configuration', () => {
  expect(validatePromptConfig(defaultConfig())).toEqual(defaultConfig());
  expect(validatePromptConfig(config({}, { seventh: 'x' }))).toEqual(defaultConfig());
  // The limit is the base revision plus one, so base 2 still accepts 3. The refusal case below
  // uses 4.
  expect(validatePromptConfig(config({ applyThrough: 3 }), 2).applyThrough).toBe(3);
  const own = config({ style: 'custom' }, { global: ' ', character: 'a' });
  expect(composePrompt(validatePromptConfig(own), 'character', 'b')).toBe('a\n\nb');
  // The blank line between parts counts too: 1000 + 2 + 796 = 1798, within 1800. With 799
  // characters it is 1801, which is refused below.
  expect(validatePromptConfig(config({}, { global: 'a'.repeat(1000), character: 'b'.repeat(796) }))).toBeTruthy();
});

test.each([
  [config({ style: 'none' }), '请选择有效画风'],
  [config({}, { video: 'a'.repeat(4001) }), '提示词必须是最多 4000 字符的文本'],
  [config({ requirements: 1 }), '额外要求最多 4000 字符'],
  [
    config({}, { global: 'a'.repeat(1000), character: 'b'.repeat(799) }),
    '全局风格、角色模板与额外要求合计不能超过 1800 字符，请缩短后重新保存',
  ],
  [config({ applyThrough: 4 }), '画风应用范围无效'],
])('refuses an invalid configuration: case %#', (value, message) => {
  expect(() => validatePromptConfig(value, 2)).toThrow(expect.objectContaining({ message, status: 400 }));
});

test('a new style replaces a style older than `applyThrough` if the asset has no job', () => {
  const asset = (revision: number | null, job?: object) => ({
    ...{ kind: 'prop' as const, name: '灯', job, fullPromptOverride: 'own' },
    ...(revision === null ? {} : { workflowStyle: { revision, prefix: 'old' } }),
  });
  // In order: old style without a job, old style with a job, style exactly at the limit, and no
  // style yet but a job. The last gets its first style, yet keeps its override because of the job.
  const draft = { assets: [asset(4), asset(4, {}), asset(5), asset(null, {})] };
  expect(applyProjectStyle(draft, config({ applyThrough: 5 }), 6)).toBe(true);
  expect(draft.assets.map(one => one.workflowStyle?.revision)).toEqual([6, 4, 5, 6]);
  expect(draft.assets.map(one => one.fullPromptOverride)).toEqual([undefined, 'own', 'own', 'own']);
  expect(applyProjectStyle(draft, config({ applyThrough: 5 }), 6)).toBe(false);
});

test('the last preset is the one that the user writes', () => expect(STYLE_PRESETS.at(-1)).toEqual(['custom', '自定义', '']));
