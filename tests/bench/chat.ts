// Measures the time from a keystroke in a long conversation until it is painted, and the time to build a task's context from
// large files.
import { setTimeout as pause } from 'node:timers/promises';
import { assistantContext } from '../../app/ui/chat/context/bounds.ts';
import { buildTaskContext } from '../../app/ui/chat/context/task-context.ts';
import type { Measurement } from '../bench.ts';
import { signInWithProjects, typeInFrame } from '../bench-steps.ts';
import { median, round } from '../bench-windows.ts';
import { NOVEL } from '../script-steps.ts';

const TURNS = 500;
const KEYSTROKES = 100;
const QUESTION =
  '第三集的结尾太平了。看看剧本和定妆照，沈青梧在临江客栈见到陆无声以后，怎么改才有钩子？请给出三个方案，每个方案说明场景、对白和最后一个镜头。';

/**
 * Repeats NOVEL until it is long enough, then cuts it to exactly the length asked for. Rounding
 * the count up matters: for a text 2.5 times as long as NOVEL it takes three copies, and the cut
 * drops the surplus half.
 */
const textOf = (length: number) => NOVEL.repeat(Math.ceil(length / NOVEL.length)).slice(0, length);

function contextMs(): number {
  const file = { kind: 'document', reading: '', createdAt: 0, text: textOf(100_000) } as const;
  // Ten files of 100,000 characters make the 1,000,000 named in the result. They share one text
  // and differ only in id and name.
  const files = Array.from({ length: 10 }, (_, index) => ({ ...file, id: `${index}`, name: `第 ${index} 卷.txt` }));
  // The clock starts after the files exist, so the time covers assistantContext and
  // buildTaskContext but not the making of the text.
  const start = performance.now();
  buildTaskContext({
    base: assistantContext({}),
    task: { name: '改稿' },
    thread: { id: '' },
    documents: [],
    files,
    question: QUESTION,
  });
  return performance.now() - start;
}

/**
 * Runs in the page and gets its data as parameters. The thread's id has to match the end of the
 * second storage key, and its projectId has to match the project in the address opened later.
 */
function storeConversation(turns: number, question: string, answer: string): void {
  const history = Array.from({ length: turns }, (_, index) => ({
    id: `${index}`,
    question,
    answer,
    mode: 'chat',
    durationMs: 9000,
  }));
  const thread = { id: 'long', projectId: 'inn', taskId: '', documentKind: 'chat', updatedAt: Date.now() };
  localStorage.setItem('davedu-chat-index-v1:demo', JSON.stringify({ version: 1, threads: [thread], tasks: [] }));
  localStorage.setItem('davedu-chat-v1:demo:long', JSON.stringify({ version: 1, history }));
}

async function openConversation(address: string): Promise<void> {
  window.RozudovuWorkspaceHost?.navigate(address);
  // A missing frame, document or reply gives undefined or null and keeps the loop waiting. There
  // is no time limit here.
  while (!document.querySelector<HTMLIFrameElement>(`iframe[src="${address}"]`)?.contentDocument?.querySelector('.reply'))
    await new Promise(done => setTimeout(done, 50));
}

export default (async launcher => {
  // These runs happen in this process, before the program opens, so the browser does not compete
  // with them. The first is also reported by itself.
  const contexts = Array.from({ length: 5 }, contextMs);
  const program = await launcher.openProgram('inside');
  try {
    const address = '/chat?project=inn';
    await signInWithProjects(program, ['inn']);
    // The history is stored before the chat page is opened, so the page finds it when it loads.
    await program.run(storeConversation, TURNS, QUESTION, textOf(500));
    await program.run(openConversation, address);
    // Index 94 below is the 95th of the 100 times, which makes it a percentile only while
    // typeInFrame returns them in ascending order.
    const times = await program.run(typeInFrame, address, '[data-assistant-field="draft"]', KEYSTROKES);
    await pause(1500);
    const saved = await program.run(() => JSON.parse(localStorage.getItem('davedu-chat-v1:demo:long') ?? '').draft.length);
    // Without this check, keys that missed the field could still yield good times.
    if (saved !== KEYSTROKES) throw new Error('The page did not save the typing.');
    return [
      {
        name: 'keystroke, conversation of 500 turns',
        value: round(times[94] ?? 0, 1),
        unit: 'ms',
        aim: '≤ 16',
        detail: `95 of 100; median ${round(median(times), 1)} ms`,
      },
      {
        name: 'context of a task with 1,000,000 characters of files',
        value: round(median(contexts), 1),
        unit: 'ms',
        aim: '≤ 200',
        detail: `first ${round(contexts[0] ?? 0, 1)} ms`,
      },
    ];
  } finally {
    await program.close();
  }
}) satisfies Measurement;
