// The default instructions for adapting one episode of a novel into a screenplay, and the check of the model's answer.
import { Failure } from '../failure.ts';
import { objectOf } from '../records.ts';
import { isText } from '../text.ts';

export const DEFAULT_ADAPTATION =
  '保留原文中的人物、关系、关键事件与因果；将叙述和心理描写改为可拍摄的动作、场景、对白或必要旁白。每场注明地点、内外景、日夜和说话人，保留重要对白。每集有清晰的冲突推进与结尾悬念，不得编造反转。';

export const ADAPTATION_LIMITS = { title: 80, script: 12000, summary: 2000, notes: 2000 } as const;

type Field = keyof typeof ADAPTATION_LIMITS;

/** Returns the four fields, trimmed. The length limits apply to the text before trimming. */
export function validateAdaptation(value: unknown): Record<Field, string> {
  const read = (field: Field): string => {
    const text = objectOf(value)[field];
    if (!isText(text, ADAPTATION_LIMITS[field]) || (field !== 'notes' && !text.trim()))
      throw new Failure(`改编结果的 ${field} 缺失或超出长度，请重新生成`);
    return text.trim();
  };
  return { title: read('title'), script: read('script'), summary: read('summary'), notes: read('notes') };
}
