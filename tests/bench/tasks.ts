// Measures how long the task list takes to redraw with thousands of tasks. The list is redrawn when a poll has changed a task.
import { SAMPLE_PASSWORD } from '../../cloud/account/accounts.ts';
import type { Measurement } from '../bench.ts';
import { median, round } from '../bench-windows.ts';

/** How many videos the sample account `heavy` has. */
const CARDS = 2000;

export default (async launcher => {
  const program = await launcher.openProgram('inside');
  try {
    await program.run(async password => {
      const post = (path: string, body: object) =>
        fetch(path, { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) });
      await post('/auth/login', { username: 'heavy', password });
      // The mark lives on the current window object and is gone after the reload, which lets
      // isOpen tell the new page from the old one.
      Object.assign(window, { before: true });
      // The reload waits for a timer, so that this function can return before its page goes away.
      setTimeout(() => location.reload());
    }, SAMPLE_PASSWORD);
    const isOpen = () => !('before' in window) && window.RozudovuWorkspaceHost?.navigate('/?project=sample-heavy#generate');
    // A call can fail while the page is being replaced. That counts as not open yet, and the loop
    // tries again after 100 ms.
    while (!(await program.run(isOpen).catch(() => false))) await new Promise(done => setTimeout(done, 100));

    const times = await program.run(async cards => {
      const pause = (ms: number) => new Promise(done => setTimeout(done, ms));
      const page = () => window.frames[0] as Window | undefined;
      const list = () => page()?.document.getElementById('taskList');
      while ((list()?.childElementCount ?? 0) < cards) await pause(100);
      const tasks = page()?.DaveduProjectTasks;
      const time = async (change: (turn: number) => void) => {
        const taken: number[] = [];
        for (let turn = 0; turn < 60; turn++) {
          // The pause comes before the clock starts, so it isn't part of the result. It lets the
          // browser finish work left over from the turn before.
          await pause(20);
          const began = performance.now();
          change(turn);
          tasks?.save();
          tasks?.render();
          // Layout by the browser counts too.
          list()?.getBoundingClientRect();
          taken.push(performance.now() - began);
        }
        return taken;
      };
      const first = tasks?.scope()[0];
      const same = await time(() => {});
      // The error text is the turn number, so the task differs from the turn before. The task is
      // changed in place, which is why the run without changes comes first.
      const other = await time(turn => first && Object.assign(first, { status: 'failed', error: `${turn}` }));
      return { same, other };
    }, CARDS);
    const detail = `${round(median(times.other))} ms when one of them has changed`;
    return [
      { name: `poll that changes nothing, ${CARDS} cards`, value: round(median(times.same)), unit: 'ms', aim: '≤ 16', detail },
    ];
  } finally {
    await program.close();
  }
}) satisfies Measurement;
