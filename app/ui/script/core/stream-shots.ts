// Recovers the complete shots from the beginning of an interrupted AI answer. Nothing is repaired or skipped.
import { Failure } from '../../../rules/failure.ts';
import { objectOf } from '../../../rules/records.ts';
import { isText, skipSpace } from '../../../rules/text.ts';
import { ANSWER_SHOT_LIMIT, CoverageFailure, type ShotCheck, validateAiShots } from './ai-shots.ts';
import type { StreamReason, StreamRecovery } from './types.ts';

export const RECOVERABLE_STREAM_REASONS: readonly StreamReason[] = [
  'missing_finish',
  'incomplete_event',
  'transport_error',
  'invalid_utf8',
];

const OUTPUT_LIMIT = 2 * 1024 * 1024;
const OPENING = /^(?:\s*```(?:json)?\r?\n)?\s*\{\s*"shots"\s*:\s*\[/i;
/**
 * Used both when a record is made and when it is checked again, so that both apply the same rules.
 */
const WHOLE_SHOTS: ShotCheck = { promptPolicyVersion: 1, segmentIntegrity: true };

const isReason = (value: unknown): value is StreamReason => (RECOVERABLE_STREAM_REASONS as readonly unknown[]).includes(value);

/** The offset after the JSON object that opens at `start`, or -1 when the text ends inside it. */
function objectEnd(text: string, start: number): number {
  let depth = 0;
  let inString = false;
  for (let at = start; at < text.length; at++) {
    const character = text.charAt(at);
    // An escaped quotation mark never gets here, because the next branch skips the character after
    // a backslash.
    if (character === '"') inString = !inString;
    else if (inString) at += character === '\\' ? 1 : 0;
    else if ('{['.includes(character)) depth++;
    else if ('}]'.includes(character) && --depth === 0) return at + 1;
  }
  return -1;
}

export function completedStreamShots(content: unknown): unknown[] {
  if (!isText(content, OUTPUT_LIMIT)) return [];
  const opening = OPENING.exec(content)?.[0];
  // The pattern ignores case, which also accepts a fence marked JSON, so the exact spelling of the
  // key is checked here.
  if (!opening?.includes('"shots"')) return [];
  const shots: unknown[] = [];
  // `at` is left on the comma after a shot, and the loop's step moves past it.
  for (let at = opening.length; shots.length < ANSWER_SHOT_LIMIT; at++) {
    const start = skipSpace(content, at);
    const end = content[start] === '{' ? objectEnd(content, start) : -1;
    // The list has ended or its next shot is incomplete; the shots before it are kept.
    if (end < 0) break;
    try {
      shots.push(JSON.parse(content.slice(start, end)));
    } catch {
      // A closed object that isn't valid JSON makes the whole answer doubtful, so the earlier
      // shots are dropped too.
      return [];
    }
    at = skipSpace(content, end);
    if (content[at] !== ',') break;
  }
  return shots;
}

/** The record of an interrupted answer, or null when nothing of it can be used. */
export function streamShotRecovery(content: unknown, source: string, reason: string): StreamRecovery | null {
  if (!isReason(reason)) return null;
  const record = { type: 'split_stream_recovery', reason, totalCharacters: source.length } as const;
  try {
    // This returns only if the shots cover the whole source. A shorter but faithful beginning
    // arrives as a `CoverageFailure` that carries its shots, and other failures give null.
    const shots = validateAiShots({ shots: completedStreamShots(content) }, source, WHOLE_SHOTS);
    return { ...record, shots, coveredCharacters: source.length };
  } catch (error) {
    if (!(error instanceof CoverageFailure) || !error.details.shots) return null;
    return { ...record, shots: error.details.shots, coveredCharacters: error.details.coveredCharacters };
  }
}

export function validateStreamShotRecovery(details: unknown, source: string): StreamRecovery {
  const { type, reason, shots, coveredCharacters, totalCharacters } = objectOf(details);
  // A value that isn't an integer becomes 0 and fails the range check below.
  const covered = Number.isInteger(coveredCharacters) ? Number(coveredCharacters) : 0;
  if (
    type !== 'split_stream_recovery' ||
    !isReason(reason) ||
    totalCharacters !== source.length ||
    covered < 1 ||
    covered > source.length
  )
    throw new Failure('中断分镜来源校验失败，请查询原编号');
  if (covered < source.length && !source.slice(covered).trim()) throw new Failure('中断分镜剩余原文无效');
  // Only the covered beginning is compared, so the shots must fill it completely.
  const checked = validateAiShots({ shots }, source.slice(0, covered), WHOLE_SHOTS);
  return { type, reason, shots: checked, coveredCharacters: covered, totalCharacters: source.length };
}
