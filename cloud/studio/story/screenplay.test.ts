/*
 * Adapts sample novels to scripts and checks each script by reading it back with the cast
 * extractor, the line parser and the shot splitter. An entry of `STORIES` names a text in
 * `samples` and lists the cast, speakers and headings expected from it. The checks compare order
 * as well as content, so a change in how speakers or places are recognised shows up as a shifted
 * list.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { extractAssets } from './extraction.ts';
import { adaptNovel } from './screenplay.ts';
import { spokenLine } from './sentences.ts';
import { splitIntoShots } from './shots.ts';

/** For each story: the cast, the speaker of each speech, and the scenes. */
const STORIES = [
  [
    'first-person',
    ['主人公', '周远 male', '母亲 female', '林若兰 female'],
    '周远 主人公 周远 周远 周远 主人公 周远 周远 主人公 主人公 周远 主人公 林若兰 周远 周远',
    ['第1场 站台 日 外', '第2场 车站 日 外', '第3场 医院 清晨 内'],
  ],
  [
    'nameless-dialogue',
    ['许磊 male', '赵小满 female', '陈姐 female', '警察'],
    '许磊 赵小满 许磊 赵小满 许磊 赵小满 许磊 许磊 赵小满 赵小满 许磊 许磊 赵小满 许磊 赵小满 赵小满 许磊 许磊 许磊 赵小满 许磊 陈姐 赵小满 赵小满',
    ['第1场 走廊 日 内', '第2场 电梯 日 内'],
  ],
  [
    'old-fashioned',
    ['胡三爷 male', '书生 male', '沈忠 male'],
    '书生 胡三爷 书生 沈忠 书生 沈忠 书生 书生 胡三爷 书生 沈忠',
    ['第1场 客栈 黄昏 内', '第2场 大堂 黄昏 内', '第3场 客栈 清晨 内', '第4场 渡口 清晨 外'],
  ],
  [
    'late-names',
    ['顾长河 male', '苗苗 female', '沈秋 female', '顾远航 male'],
    '苗苗 顾长河 苗苗 沈秋 沈秋 顾长河 沈秋 顾长河 苗苗 顾长河 顾长河 顾远航 顾长河',
    ['第1场 钟表铺 夜 内', '第2场 码头 清晨 外'],
  ],
] as const;

test.each(STORIES)('the screenplay of "%s" has the right people, speakers and scenes', (name, people, speakers, headings) => {
  const { script } = adaptNovel(readFileSync(join(import.meta.dirname, 'samples', `${name}.txt`), 'utf8'), 1);
  const lines = script.split('\n');
  const cast = extractAssets({ text: script, kinds: ['character'], keyOnly: false, known: [] }) as {
    name: string;
    gender?: string;
  }[];
  // A person without a known gender is expected as the bare name, such as 主人公; `trim` removes the
  // space left by the empty gender.
  expect(cast.map(({ name, gender = '' }) => `${name} ${gender}`.trim())).toEqual(people);
  expect(lines.flatMap(line => spokenLine(line)?.speaker ?? []).join(' ')).toBe(speakers);
  expect(lines.filter(line => line.startsWith('第'))).toEqual(headings);
  const shots = splitIntoShots({ text: script, context: '', knownPeople: [], style: '' });
  // A prompt has a 对白 line only if its shot holds speech, so two speeches in one shot would lower
  // this count.
  expect(shots.filter(shot => shot.prompt.includes('\n对白：'))).toHaveLength(speakers.split(' ').length);
  // Words that only said who speaks, such as “颤声道”, are gone.
  expect(lines.filter(line => /^△.{0,4}(?:终于|颤声|[冷陪强]|淡淡|[说道问])。$/.test(line))).toEqual([]);
});
