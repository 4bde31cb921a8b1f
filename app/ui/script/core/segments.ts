// A video segment is one shot of the storyboard. Its prompt holds several sub-shots, S1 to Sn, on one timeline. This file checks
// segments and joins sub-shots that arrive as separate shots. It never guesses a time or rewrites text to make a check pass.
import { Failure } from '../../../rules/failure.ts';
import { cut, skipSpace } from '../../../rules/text.ts';
import { SHOT_TEXT_LIMIT } from './shot-fields.ts';
import type { SegmentGroup, ShotSlice, StudioShot } from './types.ts';

export const SEGMENT_INCOMPLETE = 'storyboard_segment_incomplete';

const SUBSHOT_TITLE = /^(?:第\s*)?(片段|视频段|段落)\s*(\d+)(?:\s*[·｜|:：.-]\s*|\s+)S\s*(\d+)\b/i;
const HEADER =
  /^[ \t]*(?:#{1,6}\s*)?(?:\*\*)?(片段|视频段|段落)\s*(\d+)\s*[（(【]\s*总?时长\s*[:：]\s*(\d+(?:\.\d+)?)\s*[秒s]\s*[）)】]/gim;
const TIMELINE_ROW =
  /^[ \t]*(?:[-*]\s+)?(?:\*\*)?S\s*(\d+)\s*[，,:：]\s*(\d+(?:\.\d+)?)(?:\s*[秒s])?\s*[-–—~～至]\s*(\d+(?:\.\d+)?)\s*[秒s](?=$|[\s，,:：。*])/gim;
/** With this phrase, a segment may start at 0.5 s: its first half second shows the last frame of the segment before it. */
const RELAY_PHRASE = /从上一片段.{0,60}状态开始/;
const TOLERANCE = 0.001;
/** Fields that a joined segment can't take over from its sub-shots. */
const UNJOINABLE_FIELDS = ['fields', 'request', 'taskId', 'continuityFrom', 'manualRefs', 'firstFrameId', 'lastFrameId'];

type Shot = ShotSlice & Partial<Pick<StudioShot, 'id' | 'assetIds' | 'edited'>>;

const incomplete = (reason: string): Failure =>
  new Failure(`分镜片段不完整：${reason}。请按所选提示词输出完整片段，不要把片段内镜头分别提交。`, { code: SEGMENT_INCOMPLETE });

const equal = (a: number, b: number): boolean => Math.abs(a - b) < TOLERANCE;
const segmentKey = ([, word, number]: RegExpMatchArray): string => `${word}${Number(number)}`;

/** Reads a title such as "片段3 · S2". Returns null for any other title. */
export function segmentSubshot(shot: { title?: string }): { word: string; segment: number; key: string; number: number } | null {
  const found = SUBSHOT_TITLE.exec(shot.title ?? '');
  return found && { word: found[1]!, segment: Number(found[2]), key: segmentKey(found), number: Number(found[3]) };
}

export function inspectSegmentPrompt(prompt = ''): {
  headers: { key: string; duration: number }[];
  times: { number: number; start: number; end: number }[];
} {
  return {
    headers: Array.from(prompt.matchAll(HEADER), row => ({ key: segmentKey(row), duration: Number(row[3]) })),
    times: Array.from(prompt.matchAll(TIMELINE_ROW), row => ({
      number: Number(row[1]),
      start: Number(row[2]),
      end: Number(row[3]),
    })),
  };
}

/** Accepts a prompt without a segment header, and a segment without a timeline. */
export function validateSegmentPrompt(prompt = ''): void {
  const { headers, times } = inspectSegmentPrompt(prompt);
  if (!headers.length) return;
  if (headers.length > 1) throw incomplete('同一条结果包含多个视频片段');
  const { duration } = headers[0]!;
  if (duration <= 0) throw incomplete('片段总时长无效');
  if (!times.length) return;
  let reached = times[0]!.start;
  if (!equal(reached, 0) && !(equal(reached, 0.5) && RELAY_PHRASE.test(prompt))) throw incomplete('片段时间轴没有从起点开始');
  for (const [index, { number, start, end }] of times.entries()) {
    if (number !== index + 1 || !equal(start, reached) || end <= start || end > duration + TOLERANCE)
      throw incomplete('片段内镜头编号或时码缺失、重叠或越界');
    reached = end;
  }
  if (!equal(reached, duration)) throw incomplete(`标注 ${duration} 秒，镜头内容只覆盖到 ${reached} 秒`);
}

export function assertCompleteSegments(shots: readonly Partial<ShotSlice>[]): void {
  for (const shot of shots) {
    const { headers, times } = inspectSegmentPrompt(shot.prompt);
    if (segmentSubshot(shot) && !(headers.length && times.length))
      throw incomplete(`“${cut(shot.title ?? '', 120)}”仍是片段内的单个镜头`);
    validateSegmentPrompt(shot.prompt);
    const video = shot.fields?.video;
    if (!video) continue;
    const own = inspectSegmentPrompt(video);
    const borrowsHeader = own.times.length > 0 && !own.headers.length && headers.length === 1;
    validateSegmentPrompt(borrowsHeader ? `## 片段 0（时长：${headers[0]!.duration}秒）\n${video}` : video);
  }
}

/** Neighbouring sub-shots of one segment, or a single ordinary shot, with the part of the source that they cover. */
interface Run<S> {
  key: string | undefined;
  shots: [S, ...S[]];
  start: number;
  end: number;
}

function locateRuns<S extends Shot>(shots: readonly S[], source: string): Run<S>[] {
  const runs: Run<S>[] = [];
  let end = 0;
  for (const shot of shots) {
    const start = skipSpace(source, end);
    const text = shot.text.trim();
    if (!text || !source.startsWith(text, start)) throw incomplete('原文覆盖不一致');
    end = start + text.length;
    const key = segmentSubshot(shot)?.key;
    const open = runs.at(-1);
    if (key && open?.key === key) {
      open.shots.push(shot);
      open.end = end;
    } else runs.push({ key, shots: [shot], start, end });
  }
  if (skipSpace(source, end) < source.length) throw incomplete('未覆盖完整原文');
  return runs;
}

function joinRefusal(key: string, shots: readonly Shot[]): string | undefined {
  const prompts = shots.map(shot => inspectSegmentPrompt(shot.prompt));
  const [first, ...later] = prompts;
  const handPicked = shots.filter(shot => shot.assetIds !== undefined).length;
  if (shots.some((shot, index) => segmentSubshot(shot)?.number !== index + 1)) return '的子镜头不连续';
  if (first?.headers.length !== 1 || first.headers[0]?.key !== key) return '缺少明确片段标题与时长';
  if (prompts.some(({ times }, index) => times.length !== 1 || times[0]?.number !== index + 1)) return '缺少可核对的逐镜时码';
  if (later.some(({ headers }) => headers.length)) return '重复定义片段';
  if (shots.some(shot => UNJOINABLE_FIELDS.some(name => Reflect.get(shot, name))))
    return '包含独立字段、关联任务或待确认请求，请先核对';
  if (handPicked > 0 && handPicked < shots.length) return '混用了手选和自动资产，请先统一关联方式';
}

function joinRun<S extends Shot>(key: string, shots: readonly S[], text: string): S {
  const refusal = joinRefusal(key, shots);
  if (refusal) throw incomplete(`“${key}”${refusal}`);
  const prompt = shots.map(shot => shot.prompt).join('\n\n');
  if (prompt.length > SHOT_TEXT_LIMIT || text.length > SHOT_TEXT_LIMIT) throw incomplete('合并后超过单片段长度上限');
  validateSegmentPrompt(prompt);
  const joined: S = { ...shots[0]!, title: key, text, prompt };
  if (joined.assetIds) joined.assetIds = [...new Set(shots.flatMap(shot => shot.assetIds ?? []))];
  if (shots.some(shot => shot.edited)) joined.edited = true;
  return joined;
}

/** Joins the numbered sub-shots of each segment into one shot. */
export function joinExplicitSegments<S extends Shot>(
  shots: readonly S[],
  source: string,
): { shots: S[]; groups: SegmentGroup[] } {
  const groups: SegmentGroup[] = [];
  const whole = locateRuns(shots, source).map(({ key, shots: parts, start, end }) => {
    if (!key) return parts[0];
    if (parts.length === 1) {
      assertCompleteSegments(parts);
      return parts[0];
    }
    groups.push({ id: parts[0].id, originalIds: parts.flatMap(part => part.id ?? []), count: parts.length });
    return joinRun(key, parts, source.slice(start, end));
  });
  assertCompleteSegments(whole);
  return { shots: whole, groups };
}
