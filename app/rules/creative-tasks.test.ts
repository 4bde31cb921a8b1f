/*
 * Checks which creative inputs and model answers are refused, and what the request to the model
 * looks like for a chat and for a script check. Requests are built by validating a raw body first
 * and passing the result on, so these tests cover both steps together. The expected errors are
 * fragments of the Chinese messages, so rewording a message can break a test.
 */
import { expect, it } from 'vitest';
import { creativePayload, validateCreativeInput, validateCreativeResult } from './creative-tasks.ts';

const frames = (count: number, length = 4) =>
  Array(count).fill({ label: '帧', dataUrl: `data:image/jpeg;base64,${'A'.repeat(length)}` });
/**
 * Fields of the conversation go into the JSON text, while `more` sets fields beside it, such as
 * frames.
 */
const chat = (conversation: object, more = {}) => ({
  task: 'chat',
  text: JSON.stringify({ question: '问', ...conversation }),
  ...more,
});
const payload = (body: object) => creativePayload(validateCreativeInput(body), 'model');

// 'constructor' is a name that every plain object inherits, so it shows that only own keys count
// as tasks. Eight frames of 140,023 characters each pass the single limit of 200,000, but their
// sum of 1,120,184 exceeds 1,050,000.
it.each([
  [{ task: 'constructor', text: '甲' }, '创作任务无效'],
  [{ task: 'plan', text: '长'.repeat(200_001) }, '1–20 万字'],
  [chat({ options: { reasoningEffort: null } }), '思考强度无效'],
  [chat({}, { frames: null }), '1–8 张'],
  [chat({}, { frames: [{ label: '', dataUrl: 'data:image/png;base64,AAAA' }] }), '附件画面格式无效'],
  [chat({}, { frames: frames(8, 140_000) }), '附件画面总量过大'],
  [{ task: 'review', text: '甲', frames: frames(13) }, '1–12 张'],
])('refuses an input (%#)', (body, message) => expect(() => validateCreativeInput(body)).toThrow(message));

it('checks a result by the rules of its task', () => {
  const effects = [{ name: ' 火 ', description: '', evidence: '起火了。' }];
  expect(validateCreativeResult({ content: '甲', effects }, 'effects', '起火了。').effects?.[0]?.name).toBe('火');
  // Only the final punctuation mark differs from the evidence, which is enough to refuse it.
  expect(() => validateCreativeResult({ content: '甲', effects }, 'effects', '起火了！')).toThrow('原文依据');
  expect(validateCreativeResult({ content: '甲', imagePrompt: ' ', conversationSummary: 5 }, 'chat')).toEqual({ content: '甲' });
  expect(() => validateCreativeResult({ content: '甲', imagePrompt: ' '.repeat(2049) }, 'chat')).toThrow('超过 2048 字');
});

it('sends a chat as background, answered questions, and the new question with its pictures', () => {
  const context = { style: '水墨', history: [{ question: '一', answer: '二', imageStatus: 'done' }, { question: '未答' }] };
  // The last message has five parts: the question, then a label and a picture for each of two
  // frames.
  const body = payload(chat({ context, options: { reasoningEffort: 'xhigh' } }, { frames: frames(2) }));
  expect(body).toMatchObject({ reasoning_effort: 'xhigh', max_completion_tokens: 16000 });
  expect(body).not.toHaveProperty('temperature');
  expect(body.messages.slice(1).map(message => message.content)).toEqual([
    expect.stringMatching(/\n\{"style":"水墨"\}$/),
    '一',
    '{"content":"二","imageStatus":"done"}',
    expect.objectContaining({ length: 5 }),
  ]);
});

it('sends a script check as source and requirements, without pictures', () => {
  // The frame is dropped during validation, so the content stays a plain string.
  const body = payload({ task: 'qc', text: '甲', instructions: '乙', frames: frames(1) });
  expect([body.temperature, body.messages[1]?.content]).toEqual([0.1, '{"source":"甲","requirements":"乙"}']);
});
