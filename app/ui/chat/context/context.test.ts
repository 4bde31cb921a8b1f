/*
 * Checks how the context of a chat request is chosen and shortened, from single turns and files up
 * to a whole task with many conversations. The small builders below create turns, files and
 * conversations, and `build` puts them into a task context with defaults that a test overrides.
 * Most inputs are repeated characters with lengths close to a limit, so the expected results
 * depend on those lengths. The word 发簪 is the default question, and tests place it where the
 * relevant material should be found.
 */
import { describe, expect, it } from 'vitest';
import type { AssistantTurn } from '../assistant/conversation.ts';
import { assistantContext, assistantInput } from './bounds.ts';
import { excerpts, terms } from './excerpts.ts';
import { buildTaskContext, type ContextFile, TASK_CONTEXT_LIMIT, type TaskContextOrder } from './task-context.ts';

/**
 * The question doubles as the id, so questions within one history should differ.
 */
const turn = (question: string, answer = '答', stopped = false): AssistantTurn => ({
  id: question,
  question,
  answer,
  stopped,
  mode: 'chat',
  createdAt: 0,
});
const file = (id: string, more: Partial<ContextFile>): ContextFile => ({
  id,
  name: id,
  kind: 'document',
  reading: '',
  createdAt: 0,
  ...more,
});
/**
 * The id is also the title, which lets a test recognise a conversation by its id in the result.
 */
const member = (id: string, history: AssistantTurn[], summary = '') => ({
  entry: { id, title: id, updatedAt: 0 },
  value: { history, summary },
});
/**
 * The current conversation is `own`. A member with any other id counts as another conversation of
 * the task.
 */
const build = (order: Partial<TaskContextOrder>) =>
  buildTaskContext({ base: assistantContext({}), thread: { id: 'own' }, documents: [], files: [], question: '发簪', ...order });

describe('bounds', () => {
  it('stops at the first turn that is too long, and names what was cut', () => {
    // Read from the end: 新 is kept, 停 is skipped as stopped, and 长 passes 90,000 with its answer
    // alone plus the JSON around it. 旧 is never reached.
    const history = [turn('旧'), turn('长', '字'.repeat(90_000)), turn('停', '', true), turn('新')];
    const context = assistantContext({ history, script: '字'.repeat(60_001) });
    expect([context.history.map(({ question }) => question), context.limits]).toEqual([['新'], ['较早对话', '剧本']]);
  });

  it('drops turns first, then project material, and changes only a copy', () => {
    // Each quote takes two characters when escaped, so the script needs 240,000. Dropping the turn
    // isn't enough; one cut to 96,000 quotes brings it to 192,000, which fits.
    const context = { ...assistantContext({ history: [turn('问')] }), script: '"'.repeat(120_000) };
    const { text } = assistantInput(context, '问', { reasoningEffort: 'auto', summarize: 1 });
    expect(JSON.parse(text)).toMatchObject({
      context: { history: [], limits: ['较早对话', '超长项目资料'] },
      options: { summarize: true },
    });
    expect(text.length).toBeLessThanOrEqual(195_000);
    // The caller's own context still has its turn.
    expect(context.history).toHaveLength(1);
  });
});

describe('excerpts', () => {
  // Five characters give four overlapping pairs. Latin letters become lower case, and the single
  // letter is dropped.
  it('splits longer Chinese text into pairs of characters', () =>
    expect(terms('AI 视频 a 剧本第三集')).toEqual(['ai', '视频', '剧本', '本第', '第三', '三集']));

  it('keeps the parts that fit the question best, in the order of the text', () => {
    // The word stands at characters 5001–5002, inside the second expected part. Two parts of 1100
    // characters fit into 2500, a third wouldn't. A text within the limit comes back whole,
    // without position lines.
    const text = `${'雨'.repeat(5000)}发簪${'雨'.repeat(5000)}`;
    expect(excerpts(text, '发簪', 2500).match(/\[.+\]/g)).toEqual(['[原文字符 1–1100]', '[原文字符 4501–5600]']);
    expect(excerpts(text, '发簪', text.length)).toBe(text);
  });
});

describe('the context of a task', () => {
  it('sends the last eight turns, an excerpt of the older ones, and no stopped turn', () => {
    // Of 问0 to 问11 the last eight begin at 问4, so 问0 to 问3 go into the excerpt. The pattern
    // excludes 停, so a stopped turn in between would fail the test.
    const history = [turn('停了', '', true), ...Array.from({ length: 12 }, (_, index) => turn(`问${index}`))];
    const { context, info } = build({ documents: [member('own', history)] });
    expect([context.history[0]?.question, info.compacted, context.sharedTask]).toEqual(['问4', true, undefined]);
    expect(context.earlierRelevant).toMatch(/^用户：问0[^停]+问3\n助手：答$/);
  });

  it('prefers the frames of the selected files, and leaves out frames that no longer fit', () => {
    const frames = (...lengths: number[]) => ({ frames: lengths.map(length => ({ label: '', dataUrl: 'x'.repeat(length) })) });
    // The selected file's large frame goes first. The 100,000 frame of 发簪 no longer fits, and its
    // small second frame is left out too, but the next file still gets its frame.
    const files = [file('其他', frames(10)), file('发簪', frames(100_000, 10)), file('所选', frames(1_000_000))];
    const { context } = build({ files, selectedIds: ['所选'] });
    expect(context.files.map(entry => `${entry.name}${entry.framesInThisMessage}`)).toEqual(['所选1', '发簪0', '其他1']);
  });

  it('shortens a file to an excerpt with the sentence that the question is about, and gives the position of the excerpt', () => {
    const sentence = '发簪藏在第三口井里，用红布包着。';
    const rest = Array.from({ length: 18 }, (_, index) => file(`${index}`, { text: '雪'.repeat(9000) }));
    // Moves the sentence through the text in steps of 61 characters, so that it also falls across
    // places where the text might be divided.
    for (let at = 0; at < 9000; at += 61) {
      const text = `${'雨'.repeat(at)}${sentence}${'雨'.repeat(9000 - at)}`;
      const { context } = build({ files: [...rest, file('信', { text })], selectedIds: rest.map(({ id }) => id) });
      const found = context.files.find(({ name }) => name === '信')?.excerpts ?? '';
      const [, start, end] = /^\[原文字符 (\d+)–(\d+)\]\n/.exec(found) ?? [];
      expect(found.length, `at ${at}`).toBeLessThanOrEqual(700);
      expect(found).toContain(sentence);
      // The stated positions start at 1 and include the last character, hence the `- 1` only for
      // the start.
      expect(found.split('\n')[1]).toBe(text.slice(Number(start) - 1, Number(end)));
    }
  });

  it('drops the least relevant conversations before any file', () => {
    // Only conversation 40 mentions the question's word, in its summary, so it must come first
    // although it stands in the middle of the list.
    const peers = Array.from({ length: 60 }, (_, index) =>
      member(`${index}`, [turn('问', '雨'.repeat(3000))], index === 40 ? '发簪' : '雪'.repeat(3000)),
    );
    const files = ['甲', '乙'].map(id => file(id, { text: '雨'.repeat(9000) }));
    const { context, info } = build({ task: { name: '任务' }, documents: peers, files });
    expect(info).toMatchObject({ files: 2, compacted: true });
    expect(info.conversations).toBeLessThan(60);
    expect(info.characters).toBeLessThan(TASK_CONTEXT_LIMIT + 40);
    expect(context.sharedTask?.conversations[0]?.conversation).toBe('40');
  });
});
