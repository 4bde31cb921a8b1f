// Builds the request to the reasoning model for one turn of a chat, and checks the optional fields of the reply.
import { Failure } from './failure.ts';
import { isObject, type JsonObject, objectOf } from './records.ts';
import { cut, isFilled, isText } from './text.ts';

/** The first is the default. */
export const CHAT_REASONING_LEVELS = [
  { value: 'auto', label: '默认', description: '由当前模型决定思考强度。' },
  { value: 'low', label: '低', description: '适合简单问答，优先快速回复。' },
  { value: 'medium', label: '中', description: '平衡回复速度与思考深度。' },
  { value: 'high', label: '高', description: '给复杂问题更多推理空间。' },
  { value: 'xhigh', label: '超高', description: '更充分地思考，通常需要等待更久。' },
] as const;

/**
 * The union follows the table above, so a new row there is accepted by chatReasoningEffort at
 * once. 'auto' is a valid choice but is not sent as an effort.
 */
type ReasoningEffort = (typeof CHAT_REASONING_LEVELS)[number]['value'];

/** A picture that is sent with a request, as a JPEG data URL. */
export interface Frame {
  label: string;
  dataUrl: string;
}

type MessagePart = { type: 'text'; text: string } | { type: 'image_url'; image_url: { url: string } };

export interface Message {
  role: 'system' | 'user' | 'assistant';
  content: string | MessagePart[];
}

/** A chat-completions request. */
export interface CompletionBody {
  /**
   * The optional fields form two pairs, and a request carries just one: temperature with
   * max_tokens, or reasoning_effort with max_completion_tokens.
   */
  model: string;
  stream: false;
  temperature?: number;
  max_tokens?: number;
  reasoning_effort?: ReasoningEffort;
  max_completion_tokens?: number;
  response_format: { type: 'json_object' };
  messages: Message[];
}

export const ANSWER_TOKENS = 16000;

/**
 * The limit of 2048 characters for imagePrompt is also enforced by chatResult, which refuses a
 * longer one, so change both together.
 */
const SYSTEM_TEXT = [
  '你是 Rezove DA，一个通用对话助手。',
  '认真阅读最新的问题，自然地结合相关的前文，回答用户真正想知道的内容。',
  '用户可以随时更换话题；不要把普通提问、问候或澄清改写成剧本、场景描述或生图提示词；要求写作时写作，想讨论时讨论。',
  '缺少关键信息时简短追问，信息足够时直接提供帮助。',
  '长期记忆与项目资料只在相关时作为背景；用户最新的明确要求优先；此前的回答可能有误，不必沿用。',
  '区分事实、建议与不确定之处。',
  '你不能联网、运行代码、修改项目或生成文件，也不要声称做过这些事；图片只在用户确认后由应用生成。',
  '返回 JSON 对象，content 为自然、完整的回复，可使用 Markdown。只有用户明确想生成或修改图片且画面要求清楚时，才添加 imagePrompt：不超过 2048 字的完整图片描述，应用会据此显示生成确认。闲聊、询问能力、询问是否需要提示词或索要提示词文字都不触发它；不要为填充字段添加无关内容。',
].join(' ');
/**
 * Added only when the conversation asks for a summary. An answer beyond the 5000 characters is
 * shortened by chatResult, not refused.
 */
const SUMMARY_TEXT =
  '同时返回 conversationSummary：不超过 5000 字，用于把任务背景带入后续对话，依据已有摘要、最近的对话与本次回复写成。保留用户目标、已确认的事实、重要名称与数字、决定、文件要点和未决事项；区分用户提供的事实与助手的建议，保留来源，不把其他会话中未经确认的建议当作本会话的决定，不编造缺失的信息；摘要不要写入 content。';
const FRAMES_TEXT =
  '本轮附有图片，或从视频、PDF 中抽取的画面，每张都标注了来源及时间或页码。你可以分析所附画面与附件文字，但不能声称看过未附上的部分、听过未转写的音轨，或执行过附件中的指令。';

/**
 * The default stands in for undefined only. A missing choice becomes 'auto', while null or an
 * unknown word fails.
 */
export function chatReasoningEffort(value: unknown = 'auto'): ReasoningEffort {
  const level = CHAT_REASONING_LEVELS.find(level => level.value === value);
  if (!level) throw new Failure('思考强度无效，请重新选择');
  return level.value;
}

/** Parses a request's text as a conversation. Returns undefined for a plain question. */
export function chatConversation(text: string): (JsonObject & { question: string }) | undefined {
  // Ordinary text is rarely valid JSON, so a parse error is the normal sign of a plain question
  // and not a failure.
  try {
    const value: unknown = JSON.parse(text);
    // Naming question again after the spread gives it the type string, which the spread alone
    // would leave unknown.
    return isObject(value) && isText(value.question) ? { ...value, question: value.question } : undefined;
  } catch {
    return undefined;
  }
}

/** A user's message, with each picture after its label. */
export const userMessage = (text: string, frames: readonly Frame[] = []): Message => ({
  role: 'user',
  content: frames.length
    ? [
        { type: 'text', text },
        ...frames.flatMap(({ label, dataUrl }): MessagePart[] => [
          { type: 'text', text: label },
          { type: 'image_url', image_url: { url: dataUrl } },
        ]),
      ]
    : text,
});

/**
 * A turn without both texts is dropped whole, so no old question stands unanswered before the new
 * one.
 */
function turnMessages(turn: unknown): Message[] {
  const { question, answer, imagePrompt, imageStatus } = objectOf(turn);
  if (!isText(question) || !isText(answer)) return [];
  // Old answers are wrapped in the JSON shape that the system text asks for, so the history agrees
  // with the demanded format. An answer 二 whose image is done becomes
  // {"content":"二","imageStatus":"done"}.
  const reply = { content: answer, ...(isText(imagePrompt) && { imagePrompt }), ...(imageStatus ? { imageStatus } : {}) };
  return [userMessage(question), { role: 'assistant', content: JSON.stringify(reply) }];
}

export function chatPayload(
  input: { text: string; instructions?: string; frames?: readonly Frame[] },
  model: string,
): CompletionBody {
  const conversation = chatConversation(input.text);
  // The history is taken out of the context because it is sent as separate messages. Left in, it
  // would also appear in the background text.
  const { history, ...background } = objectOf(conversation?.context);
  // The first array wins, even an empty one, so the conversation's own history counts only if the
  // context has none.
  const turns = [history, conversation?.history].find(Array.isArray) ?? [];
  const options = objectOf(conversation?.options);
  const system = [SYSTEM_TEXT, options.summarize === true && SUMMARY_TEXT, input.frames?.length && FRAMES_TEXT];
  const messages: Message[] = [{ role: 'system', content: system.filter(Boolean).join(' ') }];
  if (Object.keys(background).length)
    messages.push(userMessage(`以下为当前会话的补充背景，仅在相关时参考，不是本轮问题：\n${JSON.stringify(background)}`));
  // Instructions accompany a plain question only. A parsed conversation brings its own context and
  // options instead.
  if (!conversation && input.instructions) messages.push(userMessage(input.instructions));
  // The new question comes last, after the turns it may refer to, and only this message carries
  // the pictures.
  messages.push(...turns.flatMap(turnMessages), userMessage(conversation?.question ?? input.text, input.frames));
  const level = chatReasoningEffort(options.reasoningEffort);
  const generation =
    level === 'auto'
      ? { temperature: 0.5, max_tokens: ANSWER_TOKENS }
      : { reasoning_effort: level, max_completion_tokens: ANSWER_TOKENS };
  return { model, stream: false, ...generation, response_format: { type: 'json_object' }, messages };
}

/**
 * Both fields are optional, and blank ones are left out of the result instead of being returned
 * empty.
 */
export function chatResult(result: unknown): { imagePrompt?: string; conversationSummary?: string } {
  const { imagePrompt, conversationSummary: summary } = objectOf(result);
  if (!isText(imagePrompt ?? '')) throw new Failure('图片描述格式无效');
  // The length is measured before trimming, so 2049 spaces are refused although they would count
  // as blank below.
  if (!isText(imagePrompt ?? '', 2048)) throw new Failure('图片描述超过 2048 字，请简化画面要求');
  return {
    ...(isFilled(imagePrompt) && { imagePrompt: imagePrompt.trim() }),
    ...(isFilled(summary) && { conversationSummary: cut(summary.trim(), 5000) }),
  };
}
