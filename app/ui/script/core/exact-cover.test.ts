// Splits generated texts in many ways. The joined parts must equal the source, or the split must refuse with a known message.
import { describe, expect, it } from 'vitest';
import { splitIntoShots } from '../../../../cloud/studio/story/shots.ts';
import { Failure } from '../../../rules/failure.ts';
import { validateAiShots } from './ai-shots.ts';
import { promptScriptChunks, scriptChunks, scriptCutPoints } from './chunks.ts';
import { EPISODE_MANUAL_RULES, episodeSourceSpans, manualEpisodeParts, splitManualEpisodes } from './episode-split.ts';
import { importEpisodes } from './episodes.ts';
import { detectScriptSections } from './manual/sections.ts';
import { MANUAL_PATTERNS, splitManualShots } from './manual/split.ts';
import { studioSceneHeadings } from './scene-context.ts';
import { inspectSegmentPrompt } from './segments.ts';
import { parseDelimitedShots } from './shot-fields.ts';
import { referenceExecutionText } from './shot-references.ts';
import type { EpisodeRule } from './types.ts';

const TEXTS = 3000;

const texts = (slices: readonly { text: string }[]) => slices.map(slice => slice.text);
const scripts = (parts: readonly { script: string }[]) => parts.map(part => part.script);
/**
 * These are the words that one of the line forms in `generatedText` puts around its text, so the
 * marker splits find places to cut.
 */
const MARKERS = { prefix: '开始', suffix: '结束' };

/**
 * The patterns come from the exported lists, so a pattern added there is tested without a change
 * here. Marker patterns also get both words; for other patterns the spread of `false` adds
 * nothing.
 */
const SPLITS: [string, (text: string) => string[]][] = [
  ...MANUAL_PATTERNS.map((pattern): (typeof SPLITS)[number] => [
    `shots: ${pattern}`,
    text => texts(splitManualShots(text, { pattern, ...(pattern === 'markers' && MARKERS) })),
  ]),
  ...(Object.keys(EPISODE_MANUAL_RULES) as EpisodeRule[]).map((pattern): (typeof SPLITS)[number] => [
    `episodes: ${pattern}`,
    text => scripts(splitManualEpisodes(text, { pattern, ...(pattern === 'marker' && MARKERS) }).parts),
  ]),
  ['shots: before a marker', text => texts(splitManualShots(text, { pattern: 'markers', prefix: '😀', suffix: '' }))],
  ['shots: after a marker', text => texts(splitManualShots(text, { pattern: 'markers', prefix: '', suffix: '。' }))],
  ['shots: indented numbers', text => texts(splitManualShots(text, { pattern: 'numbered', prefix: ' ', suffix: '' }))],
  ['shots: template', text => texts(parseDelimitedShots(text))],
  ['episodes: import', text => scripts(importEpisodes(text))],
  ['episodes: one marker', text => scripts(manualEpisodeParts(text, '开始'))],
  ['sentences', text => texts(episodeSourceSpans(text))],
  ['pieces', promptScriptChunks],
  ['pieces of older batches', text => scriptChunks(text, 64)],
];

/**
 * Anchored only at the start, so a message may go on after these words. A refusal that begins in
 * another way fails the tests until it is listed here.
 */
const REFUSAL =
  /^(?:请填写剧本正文|请先导入或粘贴剧本|请提供剧本正文|请先填写需要解析的原文|请导入不超过 20 万字的剧本|未检测到|未发现匹配|检测到(?:分镜表格|多个独立)|没有(?:匹配的编号标题|找到)|第 \d+ (?:段缺少后缀|镜解析出|镜需要)|分镜字段无效|未找到完整分镜|完整对白或句段超过)/;

/** Makes a text that depends only on the seed, so that every run tests the same texts. */
function generatedText(seed: number): string {
  let state = seed * 2654435761;
  const below = (limit: number) => {
    // `Math.imul` keeps the low 32 bits exact, where a plain product could exceed 2^53 and be
    // rounded. `>>> 0` makes the state non-negative, so the result lies between 0 and `limit - 1`.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * limit);
  };
  // A repeated choice carries more weight. Arguments are evaluated before one is chosen, so nested
  // draws advance the state even if their result is dropped. Adding or moving a draw therefore
  // changes the texts.
  const pick = <T>(...choices: T[]) => choices[below(choices.length)] as T;
  const words = () =>
    Array.from({ length: 1 + below(4) }, () =>
      pick(
        '林雪来了。',
        '远景，城门',
        '😀',
        '𠮷👨‍👩‍👧',
        '“走吧！”',
        '他说：“别',
        '」）',
        '"甲?"',
        '\\"',
        '……',
        '\u3000',
        '\u00a0',
        '\ufeff',
        '\u2028',
        '\t',
      ),
    ).join('');
  const forms: ((n: number) => string)[] = [
    n => `${pick('', '## ', '- **', '  ')}${pick(`镜头${n}：`, `【视频${n}】`, `Shot ${n} `, `场景${n} `)}${words()}`,
    n => `${pick('', '# ', '\u3000\u3000')}第${pick(String(n), '十二')}${pick('集', '章', '幕', '场 ')}${words()}`,
    n => ` ${n}. 近景${words()}`,
    n => `${n * 3}-${n * 3 + 3}s 特写${words()}`,
    n => (n === 1 || !below(9) ? '| 镜号 | 画面 |' : `| ${n} | 甲\\|${pick('乙', '😀', '“')} |`),
    n => (n === 1 ? '序号\t景别' : `${n}\t远景`),
    () => `开始${words()}${below(12) ? '结束' : ''}`,
    () => `甲${words()}|||首||||||乙${words()}===${pick('', '===')}`,
  ];
  const form = pick(...forms);
  // The percentage of lines that `other` replaces. Half of the texts have none and keep one
  // regular structure throughout.
  const noise = pick(0, 0, 20, 60);
  // The chosen function is called only here, so the long repetition is built only when drawn.
  // Numbers from 0 to 4 break the increasing order of the surrounding lines.
  const other = () =>
    pick(
      words,
      words,
      () => '```',
      () => ' ',
      () => pick(...forms)(below(5)),
      () => words().repeat(pick(20, 20, 20, 900)),
    )();
  // The style is chosen once for the whole text. Only the third one draws again for each line, and
  // its empty ending runs two lines together.
  const lineEnd = pick(
    () => '\n',
    () => '\r\n',
    () => pick('\n', '\r\n', '\r', '\n\n', '\r\n \r\n', ''),
  );
  return Array.from({ length: below(14) }, (_, index) => (below(100) < noise ? other() : form(index + 1)) + lineEnd()).join('');
}

const sources = Array.from({ length: TEXTS }, (_, seed) => generatedText(seed + 1));

/** Returns null if the split refuses with a known message. Any other error is a fault. */
function attempt(split: (text: string) => string[], text: string): string[] | null {
  try {
    return split(text);
  } catch (error) {
    if (error instanceof Failure && REFUSAL.test(error.message)) return null;
    throw error;
  }
}

describe('generated texts', { timeout: 120_000 }, () => {
  it.each(SPLITS)('are split exactly or refused by the split "%s"', (_name, split) => {
    let cutInSeveral = 0;
    for (const source of sources) {
      const slices = attempt(split, source);
      if (!slices) continue;
      // Joining alone would miss a cut through a surrogate pair, because the halves of 😀 join up
      // again. A slice that starts with a low surrogate reveals it. An empty list passes only for
      // an empty source.
      const sound = slices.join('') === source && slices.every(slice => slice !== '' && !/^[\udc00-\udfff]/.test(slice));
      if (!sound) expect.fail(`${JSON.stringify(source)} became ${JSON.stringify(slices)}`);
      if (slices.length > 1) cutInSeveral++;
    }
    // Fails if a split refuses nearly every text, because then it was hardly tested.
    expect(cutInSeveral).toBeGreaterThan(20);
  });

  it('are covered by the shots except for white space, and shots with a missing character are refused', () => {
    const words = (text: string) => text.replace(/\s/g, '');
    // A refused source contributes no pieces.
    for (const piece of sources.flatMap(source => attempt(promptScriptChunks, source) ?? [])) {
      const shots = splitIntoShots({ text: piece, context: '', knownPeople: [], style: '' });
      const check = (given: object[]) =>
        validateAiShots({ promptPolicyVersion: 1, shots: given }, piece, { segmentIntegrity: true });
      expect(words(texts(check(shots)).join(''))).toBe(words(piece));
      // Only the first shot loses a code unit. The same shots passed unchanged just before, so the
      // refusal must come from that loss.
      expect(() => check(shots.map((shot, index) => (index ? shot : { ...shot, text: shot.text.slice(1) })))).toThrow(Failure);
    }
  });
});

// Code that reads the rest of a text again at each line or character needs minutes for texts of this size. It then fails at the
// time limit.
describe('long texts', { timeout: 240_000 }, () => {
  const padded = (start: string) => `${start}${' '.repeat(1_000_000)}x`;
  // `repeat` drops the fraction: a unit of 3 gives 66,333 copies, or 198,999 characters. That
  // stays just under the 200,000 (20 万字) named in `REFUSAL`.
  const filled = (unit: string, before = '') => before + unit.repeat(199_000 / unit.length);
  const scanners = [scriptCutPoints, detectScriptSections, studioSceneHeadings, inspectSegmentPrompt, referenceExecutionText];

  // In the last case each of the 600 lines is indented one space deeper than the line before, so
  // no two share a level.
  it.each([
    ['padded headings', ['', '镜头', '镜头 no', '第', '第1', '1', '0s-', '# ', '- ', '场景', '内', '片段1'].map(padded)],
    ['one long line', ['1', '十', '“', '"', '（', '|', '\\|', '*', '#', '。', '开始', '='].map(unit => filled(unit))],
    [
      'many lines',
      ['\n', ' \r\n', '镜头1：\n', '1. 远景\n', '## 甲\n', '|镜号|画面|\n甲\n', '0-1s\n', '“\n', '。\n\n第1场'].map(unit =>
        filled(unit, '甲'),
      ),
    ],
    ['many levels', [Array.from({ length: 600 }, (_, level) => `${' '.repeat(level)}1. 远景\n`).join('')]],
  ])('are split within the time limit: %s', (_name, hard) => {
    for (const source of hard) {
      // A refusal counts as a pass. Comparing first and expecting `true` keeps these huge strings
      // out of a failure report.
      for (const [, split] of SPLITS) expect((attempt(split, source)?.join('') ?? source) === source).toBe(true);
      for (const scan of scanners) {
        try {
          scan(source);
        } catch (error) {
          // Scanners may refuse with any `Failure`, whatever its message, but an error such as a
          // stack overflow fails the test.
          expect(error).toBeInstanceOf(Failure);
        }
      }
    }
  });
});
