// A model's shots are accepted only if their texts are exact slices of the requested piece of the script. Together they must
// cover the whole piece in order, except for white space between them.
import { Failure } from '../../../rules/failure.ts';
import { validatePromptPolicy } from '../../../rules/prompt-policy.ts';
import { objectOf, stringOf } from '../../../rules/records.ts';
import { cut, isFilled, isText, skipSpace } from '../../../rules/text.ts';
import { PASSAGE_TOO_LONG, scriptCutPoints } from './chunks.ts';
import { joinExplicitSegments } from './segments.ts';
import { SHOT_TEXT_LIMIT, validateShotFields } from './shot-fields.ts';
import type { PartialCoverage, ShotSlice } from './types.ts';

export const ANSWER_SHOT_LIMIT = 100;
const NOT_COVERED = 'AI 分镜未覆盖全部原文，请重试';

/** Thrown if the shots are valid but stop before the end of the piece. */
export class CoverageFailure extends Failure {
  readonly details: PartialCoverage;

  constructor(details: PartialCoverage) {
    super(NOT_COVERED);
    this.details = details;
  }
}

export interface ShotCheck {
  /** By default the answer's own version. */
  promptPolicyVersion?: 1;
  requirePrompt?: boolean;
  /** Join the numbered sub-shots of a video segment, and refuse a segment that isn't whole. */
  segmentIntegrity?: boolean;
  /** By default `ANSWER_SHOT_LIMIT`. A whole storyboard needs a higher limit, because it holds the shots of many answers. */
  maxShots?: number;
}

/** Returns the offset after `text`. Throws if anything but white space comes before `text`. */
function offsetAfter(piece: string, cursor: number, text: string): number {
  const start = skipSpace(piece, cursor);
  if (!piece.startsWith(text, start)) throw new Failure('AI 分镜遗漏、重复或改写了原文，请调整分镜提示词后重试');
  return start + text.length;
}

export function validateAiShots(answer: unknown, piece: string, options: ShotCheck = {}): ShotSlice[] {
  const { shots: given, promptPolicyVersion: ownPolicy } = objectOf(answer);
  const { promptPolicyVersion: policy = ownPolicy, requirePrompt = true, segmentIntegrity = false } = options;
  validatePromptPolicy(policy);
  if (!Array.isArray(given) || !given.length || given.length > (options.maxShots ?? ANSWER_SHOT_LIMIT))
    throw new Failure('AI 未返回有效分镜列表');

  const designed = policy === 1;
  let covered = 0;
  let shots = given.map(objectOf).map(({ title, text, prompt, fields }, index): ShotSlice => {
    if (!isFilled(text, SHOT_TEXT_LIMIT)) throw new Failure('AI 分镜正文缺失或过长');
    covered = offsetAfter(piece, covered, text.trim());
    if (designed && requirePrompt && !isFilled(prompt, SHOT_TEXT_LIMIT))
      throw new Failure('AI 未返回完整镜头设计，请核对所选提示词');
    validateShotFields(fields);
    return {
      ...(fields && { fields: { ...fields } }),
      title: cut(stringOf(title) || `分镜 ${index + 1}`, 120),
      text: text.trim(),
      ...(designed && { prompt: isText(prompt) ? prompt.trim() : '' }),
    };
  });
  if (designed && segmentIntegrity) shots = joinExplicitSegments(shots, piece.slice(0, covered)).shots;
  if (skipSpace(piece, covered) < piece.length)
    throw new CoverageFailure({
      type: 'split_coverage_incomplete',
      coveredCharacters: covered,
      totalCharacters: piece.length,
      ...(designed && { shots }),
    });
  return designed ? shots : joinIncompleteShots(shots, piece);
}

/** Joins a shot that ends inside a sentence or a quotation with the shots that follow. Older answers contain such shots. */
export function joinIncompleteShots(shots: readonly { title?: string; text: string }[], piece: string): ShotSlice[] {
  const safeEnds = new Set(scriptCutPoints(piece).map(point => point.end));
  const joined: ShotSlice[] = [];
  let open: { start: number; title: string } | undefined;
  let cursor = 0;
  for (const [index, shot] of shots.entries()) {
    open ??= { start: cursor, title: shot.title || `分镜 ${joined.length + 1}` };
    cursor = offsetAfter(piece, cursor, shot.text.trim());
    if (!safeEnds.has(skipSpace(piece, cursor)) && index < shots.length - 1) continue;
    const text = piece.slice(open.start, cursor).trim();
    if (text.length > SHOT_TEXT_LIMIT) throw new Failure(PASSAGE_TOO_LONG);
    joined.push({ title: open.title, text });
    open = undefined;
  }
  if (skipSpace(piece, cursor) < piece.length) throw new Failure(NOT_COVERED);
  return joined;
}
