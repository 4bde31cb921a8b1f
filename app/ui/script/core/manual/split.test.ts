/*
 * Checks how scripts are cut into shots, sections and episodes by running the splitters on short
 * literal texts and comparing titles, slices, labels or error messages. The detection cases call
 * splitManualShots without rules, so they also depend on the scanners behind detectManualPattern.
 * Later cases pass explicit rules, delimiters or sentence ids. The cases share two fixture
 * builders but no changing state, so their order is free. Expected errors are fragments of the
 * Chinese messages, so rewording a message can fail a test here.
 */
import { describe, expect, it } from 'vitest';
import { episodeSourceSpans, manualEpisodeParts, splitManualEpisodes, validateEpisodeBoundaries } from '../episode-split.ts';
import { parseDelimitedShots } from '../shot-fields.ts';
import type { ManualRules } from '../types.ts';
import { detectManualPattern } from './detect.ts';
import { scanManualHeadings } from './headings.ts';
import { ordinal } from './numbers.ts';
import { detectScriptSections } from './sections.ts';
import { splitManualShots } from './split.ts';

/**
 * Lets a fixture of several lines fit on one: each " / " becomes a line feed. A slash without both
 * spaces stays as it is.
 */
const text = (lines: string) => lines.replaceAll(' / ', '\n');
/**
 * Builds a header, an alignment row and one row for each number. The result still holds " / "
 * between its lines, so it must go through `text` before it is split.
 */
const table = (...numbers: number[]) => ['|镜号|画面|', '|---|:--:|', ...numbers.map(n => `|${n}|城门|`)].join(' / ');

describe('detection', () => {
  // The columns are the source, the expected titles, the detected label and the `ignored` count.
  // In the first row, three 镜头 headings lie inside two 视频 shots, and `ignored` is 3.
  it.each([
    [
      '前言 / 【视频1】 / 镜头1：远景 / 镜头2：近景 / 【视频2】 / 镜头1：特写',
      ['【视频1】', '【视频2】'],
      '视频编号（含括号标记）',
      3,
    ],
    [
      '第3集重逢 / ## 镜头1：远景 / 镜头1a / 第3段落 / ## Shot no. 2',
      ['## 镜头1', '## Shot no. 2'],
      '镜头编号 · 支持 Markdown 标题',
      1,
    ],
    ['## 视频1 / ### 镜头1 / ### 镜头2 / ## 视频2 / ### 镜头3', ['## 视频1', '## 视频2'], 'Markdown 外层分镜标题', 3],
    ['分镜1 甲 / 镜头2 乙 / - **第三镜** 丙', ['分镜1', '镜头2'], '混合分镜标题编号', 0],
    ['镜头1 甲 / 2. 近景 / 镜头3 丙', ['镜头1', '2. 近景', '镜头3'], '混合分镜标题与数字编号', 0],
    ['① 远景：城门 / ② 近景：少女', ['① 远景：城门', '② 近景：少女'], '连续编号分镜', 0],
    ['分镜脚本 / 1. 城门 / 1-3 号 / 1:30 到 / 2. 少女', ['1. 城门', '2. 少女'], '连续编号分镜', 0],
    ['场景1：客厅 / 1. 远景 / 2. 近景 / 场景2：院子 / 3. 特写', ['1. 远景', '2. 近景', '3. 特写'], '连续编号分镜', 2],
    ['场景1：客厅 / 1. 远景 / 2. 近景 / 场景2：院子 / 1. 特写', ['场景1', '场景2'], '场景编号', 0],
    ['1. 远景 /   镜头1 /   镜头2 / 2. 近景 /   镜头3', ['1. 远景', '2. 近景'], '连续编号分镜', 3],
    ['## 出发 / 景别：大 / ## 抵达 / 近景', ['## 出发', '## 抵达'], '分镜标题与逐段镜头信息', 0],
    ['0-3s 远景 / 镜头1 / [00:03-00:06] 近景 / 镜头2', ['0-3s 远景', '[00:03-00:06]'], '按时间顺序排列的分镜段', 2],
    [`${table(1, 2)} / 说明 / ${table(3)}`, ['1', '2', '3'], '多段分镜表格 · 按编号列', 0],
    ['视频1 / 镜号\t画面 / 1\t城 / 门 / 2\t人 / 视频2', ['视频1', '视频2'], '视频编号', 0],
  ])('finds the shots in "%s"', (source, titles, label, ignored) => {
    expect(splitManualShots(text(source)).map(shot => shot.title)).toEqual(titles);
    expect(detectManualPattern(text(source))).toMatchObject({ label, ignored });
  });

  // Both tables start at 1, so their numbers don't increase from one to the next. They are joined
  // because a scene heading stands directly above each header.
  it('keeps a table’s header and scene heading with its first shot', () => {
    const source = text(`场景1 / ${table(1)} / 场景2 / ${table(1)}`);
    expect(splitManualShots(source)[1]?.text).toBe(text(`场景2 / ${table(1)}`));
    expect(detectManualPattern(source).confidence).toBe('独立场景、同结构表头与场内编号');
  });

  // Near misses of the accepted forms. 2-5s begins before 0-3s has ended; the line 门 has no cells
  // although another row follows it; `table(2, 1)` counts down; two tables numbered 1, 2 without
  // scenes stay two separate structures.
  it.each([
    ['1. 城门 / 2. 少女', '未检测到分镜编号'],
    ['分镜脚本 / 道具清单 / 1. 剑 / 2. 灯', '未检测到分镜编号'],
    ['0-3s 远景 / 2-5s 近景', '未检测到分镜编号'],
    [`【镜头1 ${'长'.repeat(160)}】`, '未检测到分镜编号'],
    ['镜号\t画面 / 1\t城 / 门 / 2\t人', '存在歧义'],
    [table(2, 1), '存在歧义'],
    [`${table(1, 2)} / ${table(1, 2)}`, '多个独立分镜结构'],
  ])('refuses %s', (source, message) => expect(() => splitManualShots(text(source))).toThrow(message));

  it('reads numbers as authors write them', () => {
    // Without a unit, the digits are put side by side, so 一二 is 12. With units they are added up:
    // 两万三千 is 2 × 10000 + 3 × 1000. 1十 mixes an ASCII digit with a unit and gives NaN, which
    // toEqual treats as equal to NaN.
    expect(['十二', '一二', '１２', '一百零五', '两万三千', '十万', '1十'].map(ordinal)).toEqual([
      12,
      12,
      12,
      105,
      23000,
      100000,
      NaN,
    ]);
  });
});

describe('a split', () => {
  // An array in the third column is the exact list of slices; a string there is part of the
  // expected error. Omitted rules take the defaults 镜头 and ：, which is why 镜头1: with an ASCII
  // colon finds no heading.
  it.each<[Partial<ManualRules>, string, string[] | string]>([
    [{ pattern: 'markers', prefix: '开始', suffix: '结束' }, '开始A结束开始B结束尾注', ['开始A结束', '开始B结束尾注']],
    [{ pattern: 'markers', prefix: '', suffix: '。' }, '甲。乙。丙', ['甲。', '乙。丙']],
    [{ pattern: 'markers', suffix: '' }, '序 镜头1\n镜头2', ['序 镜头1\n', '镜头2']],
    [{ pattern: 'paragraphs' }, '\n\n甲\r\n乙\r\n \r\n\r\n  丙\n\n', ['\n\n甲\r\n乙\r\n \r\n\r\n', '  丙\n\n']],
    [{ pattern: 'lines' }, '\n甲\n \n 乙', ['\n甲\n \n', ' 乙']],
    [{ pattern: 'numbered', suffix: '' }, '镜头1 远景\n镜头2远景\n## 镜头三', ['镜头1 远景\n镜头2远景\n', '## 镜头三']],
    [{ pattern: 'numbered', prefix: '(*', suffix: ')' }, '(*1)甲\n(*2)乙', ['(*1)甲\n', '(*2)乙']],
    [{ pattern: 'paragraphs' }, '　　甲\n　　\n　　乙', ['　　甲\n　　\n', '　　乙']],
    [{ pattern: 'lines' }, '　　甲\n　　\n　　乙', ['　　甲\n　　\n', '　　乙']],
    [{ pattern: 'numbered' }, '　　镜头1：甲\n　　镜头　２：乙', ['　　镜头1：甲\n', '　　镜头　２：乙']],
    [{ pattern: 'numbered' }, '镜头1:', '没有匹配的编号标题'],
    [{ pattern: 'markers', prefix: '开始', suffix: '结束' }, '开始A结束开始B开始C结束', '第 2 段缺少后缀“结束”'],
    [{ pattern: 'markers', prefix: '', suffix: '' }, '甲', '请设置有效的前缀或后缀'],
  ])('follows the rules %j with the text %j', (rules, source, expected) => {
    // Wrapped in a function so that toThrow can make the call itself and catch the error.
    const split = () => splitManualShots(source, rules).map(shot => shot.text);
    if (typeof expected === 'string') expect(split).toThrow(expected);
    else expect(split()).toEqual(expected);
  });

  it('cuts template text and keeps every separator', () => {
    // The leading === stays with the first shot, and the separators after D stay at its end, so
    // the two texts together give the source back.
    const shots = parseDelimitedShots('===A\na|||B||||||D======E|||F|||G|||H===');
    expect(shots.map(({ title, text }) => [title, text])).toEqual([
      ['A', '===A\na|||B||||||D======'],
      ['E', 'E|||F|||G|||H==='],
    ]);
    // The third of the four fields is empty, so the prompt has three parts and no heading for the
    // missing one.
    expect(shots[0]?.prompt).toBe('【画面描述】\nA\na\n\n【首帧提示词】\nB\n\n【视频提示词】\nD');
    expect(() => parseDelimitedShots('A|||B|||C|||D===E|||F|||G')).toThrow('第 2 镜解析出 3 个字段');
    // Refused because == occurs inside ===, so the two separators couldn't be told apart.
    expect(() => parseDelimitedShots('A', { record: '==', field: '===' })).toThrow('互不包含');
  });

  it('cuts sections at one level, keeps an outer heading with the section below it, and skips headings in quotations', () => {
    // The counts are one 集, one 段落 and two 场景, so 场景 is chosen. 场景9 isn't counted because the
    // quotation opened on the line above. 段落1 ranks above 场景, so it moves to the shot of 场景２.
    const found = detectScriptSections(text('序 / 第1集 / 场景1 甲 / “ / 场景9 / ” / 段落1 / 【场景２】 乙'));
    expect(found).toMatchObject({
      selected: 'scene',
      preamble: true,
      shots: [{ title: '场景1 甲' }, { text: '段落1\n【场景２】 乙' }],
    });
  });
});

describe('episodes', () => {
  it('cuts at headings of one kind, preferring episodes to chapters, and keeps a prologue', () => {
    // The line breaks stay at the ends of the parts, so joining the three scripts restores the
    // source.
    expect(splitManualEpisodes(text('序 / 第一章风起 / 镜头1： / ## 第2章：重逢 / - 第3章 / 【第3章 归来】'))).toEqual({
      parts: [
        { title: '第一章', script: '序\n第一章风起\n镜头1：\n' },
        { title: '## 第2章', script: '## 第2章：重逢\n- 第3章\n' },
        { title: '【第3章 归来】', script: '【第3章 归来】' },
      ],
      label: '章节标题 · 含括号标记 · Markdown',
      ignored: 1,
    });
    // A single 集 wins over two 章, and those two lines become the ignored ones.
    expect(splitManualEpisodes(text('第1章 / 第1集 / 第2章'))).toMatchObject({ parts: [{ title: '第1集' }], ignored: 2 });
    expect(() => splitManualEpisodes('镜头1：甲')).toThrow('不会把镜头标题当作分集');
  });

  it('does not take ordinary sentences for headings', () => {
    const headings = ['第二集团圆', '第十章程家大院', '第一章风起。', '「第三集 归来」', '　　第四章　夜渡。'];
    // These begin much like the headings above, for example 第二集团军 beside 第二集团圆, so the words after
    // the number have to decide.
    const prose = [
      '第二集团军渡江，天亮前占领对岸',
      '第三集装箱码头、',
      '第一集合点在渡口',
      '“第三章程草案已定。”',
      '第一幕后推手是他。』',
      '「第三章我还没看完呢。」',
      '『第二幕开始了吗？』她问。',
    ];
    const found = (lines: string[]) => scanManualHeadings(lines.join('\n')).map(row => row.raw);
    // Comparing the whole list catches both a missed heading and a sentence wrongly accepted. The
    // raw line is expected, with its ideographic indentation.
    expect(found([...headings, ...prose])).toEqual(headings);
    expect(scanManualHeadings('镜头1　远景')).toHaveLength(1);
  });

  it('cuts at the sentences that a model has chosen, or at a marker', () => {
    // Stands in for a model's answer: each id names the sentence where an episode starts.
    const cutAt = (...ids: string[]) =>
      validateEpisodeBoundaries({ episodes: ids.map(start => ({ start, title: '集' })) }, '！甲。\n乙？丙');
    // A leading mark forms its own span and a line break stays with the sentence before it, so E3
    // is 乙？.
    expect(episodeSourceSpans('！甲。\n乙？丙').map(span => span.text)).toEqual(['！', '甲。\n', '乙？', '丙']);
    expect(cutAt('E1', 'E3').map(part => part.script)).toEqual(['！甲。\n', '乙？丙']);
    // In turn: a list that doesn't start at the first sentence, a repeated id, a descending pair,
    // and an id beyond the four spans.
    for (const ids of [['E2'], ['E1', 'E1'], ['E1', 'E3', 'E2'], ['E1', 'E9']]) expect(() => cutAt(...ids)).toThrow('顺序无效');
    // The marker opens its part, and the text before the first marker joins the first part.
    expect(manualEpisodeParts('序#甲#乙', '#').map(part => part.script)).toEqual(['序#甲', '#乙']);
  });
});
