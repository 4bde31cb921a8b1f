/*
 * Checks that a written backup is read back without change, that invalid or foreign backups are
 * refused with a specific message, and that the older mode cuts novels at suitable places. The
 * helpers lay the fields under test over a fresh draft, write it as a backup and parse the text
 * again for the same account and project, so that a refusal comes from those fields.
 */
import { expect, test } from 'vitest';
import { importStudioSource } from '../core/episodes.ts';
import type { NovelScriptDraft } from '../core/types.ts';
import { parseNovelBackup, writeNovelBackup } from './backup.ts';
import { bindDraft, emptyDraft } from './draft.ts';
import { splitNovel } from './older-mode.ts';

const sample = () => bindDraft({ ...emptyDraft(), name: '长安', episodes: importStudioSource('正文', '一') });
const backupOf = (more: object) => writeNovelBackup({ ...sample(), ...more } as NovelScriptDraft, 'demo', 'p');
const read = (more: object) => parseNovelBackup(backupOf(more).text, 'demo', 'p');
const episode = (more: object) => ({ episodes: [{ ...sample().episodes[0], ...more }] });
/**
 * `deep(3)` is `[[0]]`: the number inside counts as a level. A depth of 32 is restored below, and
 * 33 is refused.
 */
const deep = (levels: number): unknown => (levels > 1 ? [deep(levels - 1)] : 0);

const PLAN = { action: 'creative', task: 'plan', text: '文', instructions: '', projectId: 'p', requestId: 'request-1' };
/**
 * `task` is undefined so that it disappears from the JSON text.
 */
const ADAPT = { ...PLAN, action: 'adapt', task: undefined, episodeNumber: 1, episodeCount: 1, targetSeconds: 120 };

test('a backup is restored unchanged, but only in its own account and project', () => {
  const draft = {
    ...sample(),
    outlinePending: PLAN,
    ...episode({ pending: ADAPT, script: '字'.repeat(300_000) }),
    extra: deep(32),
  };
  const { text, restorable } = backupOf(draft);
  expect(restorable).toBe(true);
  expect(JSON.stringify(parseNovelBackup(`\uFEFF${text}`, 'demo', 'p'))).toBe(JSON.stringify(draft));
  expect(() => parseNovelBackup(text, 'demo', 'q')).toThrow('此备份属于其他账号或项目');
  // The key is changed in the text, because `__proto__` in an object literal would set the
  // prototype instead of adding a field.
  expect(() => parseNovelBackup(text.replace('"extra"', '"__proto__"'), 'demo', 'p')).toThrow('备份含有无效字段');
});

test('a run that was active during the backup is stopped in the restored draft', () => {
  const plan = { kind: 'assets', assetKind: 'scene', episodeIds: ['one'], state: 'running' };
  expect(read({ studioRuns: { 'assets:scene': plan } }).studioRuns?.['assets:scene']?.state).toBe('stopped');
});

// The script case clears `imported` to reach the limit of 200,000 characters; the sample's episode
// passes above with 300,000.
test.each<[string, object]>([
  ['备份中的name格式或长度无效', { name: '名'.repeat(81) }],
  ['备份中的模式、分段长度或时长无效', { seconds: 90 }],
  ['备份中的当前分段无效', { selected: 1 }],
  ['备份中的script格式或长度无效', episode({ imported: undefined, script: '字'.repeat(200_001) })],
  ['备份中的大纲阶段无效', { outlineBatch: { source: '', signature: '', stage: 0, levels: [] } }],
  ['备份中的原请求编号或项目不匹配', { outlinePending: { ...PLAN, projectId: 'q' } }],
  ['备份包含不支持的请求类型', { outlinePending: { ...PLAN, task: 'chat' } }],
  ['备份中的原请求含有未知参数', { outlinePending: { ...PLAN, endpoint: 'https://elsewhere.test' } }],
  ['备份中的请求时长或集号无效', episode({ pending: { ...ADAPT, episodeNumber: 2 } })],
  ['网文转剧本设置无效', { studio: {} }],
])('an invalid backup is refused with %s', (message, more) => expect(() => read(more)).toThrow(message));

test.each([
  ['too deep', deep(33)],
  ['too many values', Array(150_000).fill(0)],
])('a draft that is too large for a backup file (%s) can still be restored from a restore point', (_, extra) => {
  const { text, restorable } = backupOf({ extra });
  expect(restorable).toBe(false);
  expect(() => parseNovelBackup(text, 'demo', 'p')).toThrow('备份结构过大或嵌套过深');
  expect(parseNovelBackup(text, 'demo', 'p', 'restore-point').name).toBe('长安');
});

// An emoji at the limit moves whole to the next part, so 4999 is followed by 2 + 10 = 12. A
// sentence end at 4500 is preferred to a cut at 5000. The chapter heading with its line break has
// 6 characters, hence 4506.
test.each<[string, 'length' | 'chapter', number[]]>([
  ['字'.repeat(12_000), 'length', [5000, 5000, 2000]],
  [`${'字'.repeat(4999)}😀${'字'.repeat(10)}`, 'length', [4999, 12]],
  [`${'字'.repeat(4499)}。${'字'.repeat(1000)}`, 'length', [4500, 1000]],
  [`${'字'.repeat(999)}\n第二章 夜\n${'字'.repeat(4500)}`, 'chapter', [1000, 4506]],
])('the older mode cuts a novel into parts without losing text (%#)', (source, mode, lengths) => {
  expect(splitNovel(source, 5000, mode).map(part => part.text.length)).toEqual(lengths);
});
