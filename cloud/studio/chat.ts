// The answer to a turn of a chat. No model runs: the answer says so, and quotes what arrived, so that people can check it.
import { CHAT_REASONING_LEVELS, chatConversation, type Frame } from '../../app/rules/chat-conversation.ts';
import type { CreativeInput, CreativeResult } from '../../app/rules/creative-tasks.ts';
import { objectOf } from '../../app/rules/records.ts';
import { cut } from '../../app/rules/text.ts';
import { type Json, listOf, raw } from '../core/http.ts';

/**
 * Matches the verb for drawing followed by one of a few characters, or a verb of making with a
 * word for picture, poster or cover at most 12 characters later. A comma, full stop or question
 * mark between them prevents the match, so “做一张海报” counts and “做完了，海报呢” doesn't.
 */
const ASKS_FOR_PICTURE = /画(?:一|出|张|幅|个|成)|(?:生成|做|来)[^，。？]{0,12}(?:图|海报|封面)/;

function quoted(value: unknown, length: number): string {
  // Position markers such as “[第 3 页]” are removed and runs of white space become one space before
  // the text is measured, so neither uses up the quote's length.
  const text = raw(value)
    .replace(/\[(?:原文字符 [\d–]+|第 \d+ 页)\]/g, '')
    .replace(/\s+/g, ' ')
    .trim();
  return `“${cut(text, length)}${text.length > length ? '…' : ''}”`;
}

function fileLine({ name, reading, excerpts, framesInThisMessage: frames }: Json): string {
  // A file without a reading, frames or excerpts leaves out that part: a count of 0 is falsy and
  // is filtered away below.
  const facts = [raw(reading), frames && `收到 ${frames} 张画面`, excerpts && `读到${quoted(excerpts, 60)}`];
  return `**${raw(name)}**：${facts.filter(Boolean).join('，')}`;
}

function describeContext(context: Json, frames: readonly Frame[]): string[] {
  const files = listOf(context.files).map(objectOf);
  const turns = listOf(context.history).length;
  const peers = listOf(objectOf(context.sharedTask).conversations).map(objectOf);
  return [
    ...files.map(fileLine),
    ...(files.length ? [] : frames.map(frame => `**画面**：${frame.label}`)),
    ...peers.map(peer => `**同任务对话**：${quoted(peer.conversation, 36)}`),
    context.memory ? `**长期记忆**：${quoted(context.memory, 60)}` : '',
    context.project ? `**项目**：${raw(context.project)}` : '',
    turns ? `**前文**：${turns} 轮对话` : '',
  ].filter(Boolean);
}

export function chatAnswer({ text, frames = [] }: CreativeInput): CreativeResult {
  const conversation = chatConversation(text);
  // Text that isn't in the conversation format is itself the question, and the context and options
  // are then empty.
  const question = conversation?.question ?? text;
  const context = objectOf(conversation?.context);
  const options = objectOf(conversation?.options);
  const level = CHAT_REASONING_LEVELS.find(({ value }) => value === options.reasoningEffort);
  const lines = describeContext(context, frames);
  const wantsPicture = ASKS_FOR_PICTURE.test(question);
  const content = [
    `这是模拟回复，没有调用真实模型${level ? `（思考强度：${level.label}）` : ''}。你问的是：${quoted(question, 200)}`,
    lines.length ? `### 本轮收到的资料\n${lines.map(line => `- ${line}`).join('\n')}` : '',
    wantsPicture
      ? '画面描述已经整理好，点击“生成图片”，确认后即可生成。'
      : '可以添加文件继续提问，或者说“画一张……”试试生成图片。',
  ];
  // Only the last 1500 characters of the old summary are kept, so it can't grow without limit over
  // many turns, and the newest questions survive.
  const summary = `${raw(context.conversationSummary).slice(-1500)}\n用户问过${quoted(question, 80)}。`.trim();
  return {
    content: content.filter(Boolean).join('\n\n'),
    ...(wantsPicture && { imagePrompt: `${cut(question, 1000)} 电影感构图，光影细腻。` }),
    ...(options.summarize === true && { conversationSummary: summary }),
  };
}
