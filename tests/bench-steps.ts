// Steps shared by several measurements of pages.
import { setTimeout as pause } from 'node:timers/promises';
import { SAMPLE_PASSWORD } from '../cloud/account/accounts.ts';
import type { OpenWindow } from './bench-windows.ts';

/** Signs the sample account in, makes the projects, and waits until the workspace has reloaded. */
export async function signInWithProjects(program: OpenWindow, projects: string[]): Promise<void> {
  await program.run(
    async (password, projects) => {
      const post = (path: string, body: object) =>
        fetch(path, { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) });
      await post('/auth/login', { username: 'demo', password });
      for (const id of projects) await post('/api/library/projects', { id, name: id });
      Object.assign(window, { before: true });
      setTimeout(() => location.reload());
    },
    SAMPLE_PASSWORD,
    projects,
  );
  const isBack = () => !('before' in window) && document.querySelector('iframe')?.contentDocument?.readyState === 'complete';
  while (!(await program.run(isBack).catch(() => false))) await pause(100);
  await pause(1000);
}

/**
 * Runs in the workspace. Returns the time from each keystroke until it is painted, shortest first. If other work, such as a save,
 * delays a keystroke, the delay counts too.
 */
export async function typeInFrame(address: string, selector: string, count: number): Promise<number[]> {
  const frame = document.querySelector<HTMLIFrameElement>(`iframe[src="${address}"]`)!.contentWindow!;
  const wait = (ms: number) => new Promise(done => setTimeout(done, ms));
  await wait(1500);
  frame.document.querySelector<HTMLElement>(selector)!.focus();
  const times: number[] = [];
  while (times.length < count) {
    const due = performance.now() + 100;
    await wait(100);
    const late = Math.max(0, performance.now() - due);
    await new Promise(done => frame.requestAnimationFrame(done));
    const start = performance.now();
    frame.document.execCommand('insertText', false, '雨');
    // This code runs in an animation callback, so the message arrives only after the browser has painted.
    const { port1, port2 } = new MessageChannel();
    await new Promise(done => {
      port1.onmessage = done;
      port2.postMessage(null);
    });
    times.push(late + performance.now() - start);
  }
  return times.sort((a, b) => a - b);
}
