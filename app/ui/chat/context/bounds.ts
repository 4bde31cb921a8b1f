// Shortens the texts that a chat turn sends. `limits` names what was cut, for the model and for the user.
import { chatReasoningEffort } from '../../../rules/chat-conversation.ts';
import { objectOf } from '../../../rules/records.ts';
import { cut } from '../../../rules/text.ts';
import type { AssistantTurn, TurnInput } from '../assistant/conversation.ts';

/**
 * Counts the characters of each turn as JSON, so keys, quotes and escapes use up part of it.
 */
const HISTORY_LIMIT = 90_000;
/** The cloud accepts 200,000 characters. */
const TEXT_LIMIT = 195_000;
/**
 * Both functions below use this same label, so a second cut finds it in `limits` and doesn't add
 * it twice.
 */
const OLDER_TURNS = '较早对话';

/** What a conversation knows about its project. Empty for a conversation without a project. */
export interface ProjectMaterial {
  project?: string;
  episode?: string;
  style?: string;
  script?: string;
  shots?: { title?: string; text?: string; prompt?: string; analysis?: { prompt?: string } }[];
  assets?: { name: string; kind?: string; prompt?: string }[];
}

export interface ContextTurn {
  question: string;
  answer: string;
  imagePrompt?: string;
  imageStatus?: string;
  episode?: string;
}

/**
 * Missing texts become empty strings. `shots` and `assets` hold JSON that may have been cut in the
 * middle, so treat them as text and don't parse them.
 */
export interface BoundedContext {
  project?: string;
  episode?: string;
  style: string;
  memory: string;
  script: string;
  shots: string;
  assets: string;
  history: ContextTurn[];
  limits: string[];
}

export function assistantContext(given: ProjectMaterial & { history?: AssistantTurn[]; memory?: string }): BoundedContext {
  const limits: string[] = [];
  const history: ContextTurn[] = [];
  let total = 0;
  // Walks from the newest turn to the oldest on a copy, and `unshift` restores the original order.
  for (const { question, answer, imagePrompt, image, episode, stopped } of (given.history ?? []).toReversed()) {
    if (stopped) continue;
    const turn = { question, answer, ...(imagePrompt && { imagePrompt }), ...(image && { imageStatus: image.status }), episode };
    total += JSON.stringify(turn).length;
    // Stops instead of skipping, so the kept turns have no gap except for stopped ones. Even a
    // short turn before the long one is left out.
    if (total > HISTORY_LIMIT) {
      limits.push(OLDER_TURNS);
      break;
    }
    history.unshift(turn);
  }
  // Adds to the same `limits` array that is returned, so labels follow the order of the calls,
  // after the one for older turns.
  const bounded = (value: string | undefined, length: number, label: string) => {
    const text = String(value ?? '');
    if (text.length > length) limits.push(label);
    return cut(text, length);
  };
  const shots = given.shots?.map(({ title, text, prompt, analysis }) => ({ title, text, prompt: prompt || analysis?.prompt }));
  const assets = given.assets?.map(({ name, kind, prompt }) => ({ name, kind, prompt }));
  return {
    project: given.project,
    episode: given.episode,
    style: bounded(given.style, 6000, '画风'),
    memory: bounded(given.memory, 4000, '长期记忆'),
    script: bounded(given.script, 60_000, '剧本'),
    shots: bounded(JSON.stringify(shots ?? []), 15_000, '分镜'),
    assets: bounded(JSON.stringify(assets ?? []), 8000, '资产'),
    history,
    limits,
  };
}

/**
 * Works on a clone, because the loops below remove turns and shorten fields that the caller still
 * holds.
 */
export function assistantInput(given: BoundedContext, question: string, settings?: unknown): TurnInput {
  const context = structuredClone(given);
  const { reasoningEffort, summarize } = objectOf(settings);
  const level = chatReasoningEffort(reasoningEffort);
  // The default effort is left out, and with no other option the `options` key disappears from the
  // text altogether.
  const options = { ...(level !== 'auto' && { reasoningEffort: level }), ...(summarize ? { summarize: true } : {}) };
  const serialised = () => JSON.stringify({ context, question, ...(Object.keys(options).length > 0 && { options }) });
  let text = serialised();
  // Must serialise again after every cut, because the loops measure `text`. Escaping and the new
  // label also count towards its length.
  const noteCut = (label: string) => {
    if (!context.limits.includes(label)) context.limits.push(label);
    text = serialised();
  };
  // `shift` returns undefined once the history is empty, which ends the loop even if the text is
  // still too long.
  while (text.length > TEXT_LIMIT && context.history.shift()) noteCut(OLDER_TURNS);
  for (const field of ['script', 'shots', 'assets', 'style'] as const) {
    while (text.length > TEXT_LIMIT && context[field]) {
      // Takes a fifth off per round and then measures again. Rounding down matters at the end: a
      // length of 1 becomes 0, and the empty field stops the loop.
      context[field] = cut(context[field], Math.floor(0.8 * context[field].length));
      noteCut('超长项目资料');
    }
  }
  return { action: 'creative', task: 'chat', text, instructions: '' };
}
