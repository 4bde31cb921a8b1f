/*
 * Checks the three ways of splitting a document: by its structure, at typed markers, and by a
 * reasoning model. The first two run directly on short texts and are compared by shot texts, notes
 * or error messages. For the model, chunking and answer checking are tested apart, then the whole
 * recognition runs with a fake request function and records kept in memory. Nothing is sent over
 * the network.
 */
import { expect, test, vi } from 'vitest';
import { StudioRequestError } from '../../../kit/durable-request.ts';
import type { AiRequestRecord } from '../records/batch.ts';
import { batchAiChunks, validateBatchAiResult } from './ai-boundaries.ts';
import { type Recognition, recognizeBatchWithAI } from './ai-split.ts';
import { manualBatchPrompts } from './by-markers.ts';
import { splitBatchPrompts } from './by-structure.ts';

const texts = ({ shots }: { shots: { text: string }[] }) => shots.map(({ text }) => text);

test.each([
  [
    '片段1\n镜头1 甲\n镜头2 乙\n## 第二段\n镜头1 丙',
    ['片段1\n镜头1 甲\n镜头2 乙', '## 第二段\n镜头1 丙'],
    '已按 2 个完整分段识别',
  ],
  ['\uFEFF水墨\r\n[分镜1] 甲\r\n分镜2：乙', ['水墨\n\n[分镜1] 甲', '水墨\n\n分镜2：乙'], '公共说明已保留'],
  ['{"segments": [" 甲 ", {"name": "二", "sourceText": "乙"}]}', [' 甲 ', '乙'], ''],
  ['甲\n----\n\n===\n乙', ['甲', '乙'], ''],
  ['甲\n乙', ['甲\n乙'], '未发现分镜标题'],
])('splits %j by its own structure', (document, shots, note) => {
  const result = splitBatchPrompts(document);
  // An empty note in the table matches every note, as each string contains the empty one.
  expect([texts(result), result.note]).toEqual([shots, expect.stringContaining(note)]);
});

test.each([
  ['[]', '没有识别到'],
  ['{"shots": 3}', 'JSON 请使用数组'],
  ['["甲", {"title": "二"}]', '缺少 prompt / text'],
  ['字'.repeat(500_001), '超过 50 万字'],
])('refuses the whole document (%#)', (document, message) => expect(() => splitBatchPrompts(document)).toThrow(message));

// The `结束` inside the story line doesn't count, as other text precedes it. `结束。片段2` closes one
// shot and opens the next on the same line, and `淡出` stays because a closing line is kept whole.
test('a split at markers keeps every word of a shot', () => {
  expect(texts(manualBatchPrompts('片段1\n故事还没结束\n结束。片段2\n乙\n 结束 淡出\n---\n', '片段', '结束'))).toEqual([
    '片段1\n故事还没结束\n结束。',
    '片段2\n乙\n 结束 淡出',
  ]);
  expect(manualBatchPrompts('<甲> <乙>', '<', '>', { position: 'anywhere' }).shots).toEqual([
    { title: '<甲>', text: '<甲>' },
    { title: '<乙>', text: '<乙>' },
  ]);
});

test.each([
  ['前言\n片段1\n甲\n结束', '第 1 行起有正文不在首尾标记内'],
  ['片段1\n甲\n结束\n\n---\n后记', '第 6 行起有正文不在首尾标记内'],
  ['片段1\n甲\n片段2\n乙\n结束', '第 1 段（第 1 行）缺少结束标记“结束”'],
  ['甲\n结束了\n片段1\n乙\n结束', '第 2 行识别到了“结束”，但这一段没有找到对应的“片段”。\n该行内容：结束了'],
  ['片段\n\n结束', '第 1 段首尾标记之间没有正文'],
  ['只有正文', '没有找到开始标记“片段”'],
])('refuses to split %j at markers', (document, message) => {
  expect(() => manualBatchPrompts(document, '片段', '结束')).toThrow(message);
});

test('a long document is sent in whole segments', () => {
  const segment = (length: number) => `${'分段1'.padEnd(length - 1, '字')}\n`;
  // The length is 12,001, just over the limit for sending it whole. Headings are at 0, 4000 and
  // 8000; 8000 is the last within 10,000, and trimming its line feed leaves 7999. The rest has
  // 4001.
  expect(batchAiChunks(`${segment(4000).repeat(3)}字`).map(chunk => chunk.length)).toEqual([7999, 4001]);
  // No cut lies within 10,000 here, so the first segment goes out whole at 11,000.
  expect(batchAiChunks(segment(11_000) + segment(2000))).toHaveLength(2);
});

const answer = (...ranges: number[][]) => ({
  content: JSON.stringify({ shots: ranges.map(([startLine, endLine]) => ({ startLine, endLine })) }),
});

// The text has four lines, the third blank. The rows are a gap, an overlap, a missing last line, a
// blank shot, and words in front of the JSON.
test.each([
  [answer([1, 1], [3, 4]), '第 2 段的边界'],
  [answer([1, 2], [2, 4]), '第 2 段的边界'],
  [answer([1, 3]), '没有覆盖全部'],
  [answer([1, 2], [3, 3], [4, 4]), '空白分镜'],
  [{ content: `好的：${answer([1, 4]).content}` }, '有效的分镜边界'],
])('refuses an answer without valid shot boundaries (%#)', (result, message) => {
  expect(() => validateBatchAiResult(result, '甲\n乙\n\n丙')).toThrow(message);
});

test('a request keeps its id until its outcome is known, and a valid answer is used again', async () => {
  const records: Record<string, AiRequestRecord> = {};
  let stored = '';
  const ids: string[] = [];
  const outcomes = [
    new TypeError('lost'),
    new StudioRequestError('', { code: 'not_configured' }),
    answer([1, 1]),
    answer([1, 1], [2, 2]),
  ];
  const request = vi.fn(async (_path: string, body: object | undefined) => {
    ids.push(Object(body).requestId);
    // The id must already be in the saved records when the request goes out.
    expect(stored).toContain(ids.at(-1));
    const outcome = outcomes.shift() ?? {};
    if (outcome instanceof Error) throw outcome;
    return outcome;
  });
  const options: Recognition = {
    owner: 'demo',
    projectId: 'p',
    records,
    request,
    guard() {},
    save: () => (stored = JSON.stringify(records)),
  };
  const recognize = () => recognizeBatchWithAI('甲\n乙', options);
  // A lost answer leaves the request open, so the second try repeats its id. The refusal and the
  // incomplete answer both end theirs, so the third and fourth tries get new ids.
  for (const message of ['lost', '平台尚未开通识别服务', '没有覆盖全部']) await expect(recognize()).rejects.toThrow(message);
  expect([texts(await recognize()), texts(await recognize())]).toEqual([
    ['甲', '乙'],
    ['甲', '乙'],
  ]);
  // Ids are random, so each is replaced by the position where it first occurs. Five recognitions
  // made four requests: the last one used the stored answer.
  expect(ids.map(id => ids.indexOf(id))).toEqual([0, 0, 2, 3]);
});
