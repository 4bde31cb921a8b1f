// Typing in an episode's text while the draft holds two thousand shots: from the keystroke to the end of its painting.
import { setTimeout as pause } from 'node:timers/promises';
import { SAMPLE_PASSWORD } from '../../cloud/account/accounts.ts';
import type { Measurement } from '../bench.ts';
import { median, round } from '../bench-windows.ts';
import { draftRow, handSplit, NOVEL, putDraft } from '../script-steps.ts';

const SHOTS = 2000;
const KEYSTROKES = 100;
const LINES = NOVEL.split('\n').filter(line => !line.startsWith('第'));
const NAMES = {
  character: ['沈青梧', '陆无声', '裴少卿'],
  scene: ['临江客栈', '灯市长街', '青峡'],
  prop: ['红灯笼', '青铜鱼符'],
} as const;

function draftOf(project: string, episodeCount: number) {
  const projectAssets = Object.entries(NAMES).flatMap(([kind, names]) =>
    names.map((name, index) => {
      const id = `${kind}-${index}`;
      return {
        id,
        identityId: id,
        versionName: '基础版',
        kind: kind as keyof typeof NAMES,
        name,
        description: '',
        prompt: '',
        evidence: [],
        manual: true,
      };
    }),
  );
  const assetRefs = projectAssets.map(({ id }) => ({ assetId: id, evidence: [], manual: true }));
  const episodes = Array.from({ length: episodeCount }, () => {
    const episode = handSplit(Array.from({ length: SHOTS / episodeCount }, (_, index) => `${LINES[index % LINES.length]}\n`));
    for (const shot of episode.shots ?? [])
      Object.assign(shot, { prompt: `中景，镜头缓缓推近。${shot.text.repeat(4)}`, edited: true });
    return { ...episode, assetRefs };
  });
  return draftRow(project, episodes, { projectAssets });
}

/** A keystroke that has to wait for other work, such as a save, counts from when it was due. */
async function type(project: string, count: number): Promise<number[]> {
  const address = `/novel-script?project=${project}`;
  const frame = () => document.querySelector<HTMLIFrameElement>(`iframe[src="${address}"]`)?.contentWindow;
  const wait = (ms: number) => new Promise(done => setTimeout(done, ms));
  async function find(selector: string): Promise<HTMLElement> {
    for (; ; await wait(50)) {
      const found = frame()?.document.querySelector<HTMLElement>(selector);
      if (found) return found;
    }
  }
  window.RozudovuWorkspaceHost?.navigate(address);
  (await find('.episode:enabled')).click();
  // With the AI settings open, the shot cards lie behind the dialog and the list of shots beside the text.
  (await find('#studioAiMode:enabled')).click();
  const field = (await find('#novelSource:enabled')) as HTMLTextAreaElement;
  await wait(1500);
  field.focus();
  field.setSelectionRange(20, 20);
  const counted = async () => Number((await find('#novelLength')).textContent?.replace(/\D/g, ''));
  const length = await counted();
  const times: number[] = [];
  while (times.length < count) {
    const due = performance.now() + 100;
    await wait(100);
    const late = Math.max(0, performance.now() - due);
    await new Promise(done => frame()?.requestAnimationFrame(done));
    const start = performance.now();
    field.ownerDocument.execCommand('insertText', false, '雨');
    // A message posted within a frame arrives when that frame has been laid out and painted.
    const { port1, port2 } = new MessageChannel();
    await new Promise(done => {
      port1.onmessage = done;
      port2.postMessage(null);
    });
    times.push(late + performance.now() - start);
  }
  if ((await counted()) !== length + count) throw new Error('The page did not follow the typing.');
  return times;
}

export default (async track => {
  const program = await track.openProgram('inside');
  const shapes = [
    { project: 'forty', episodes: 40, name: 'keystroke, 2,000 shots in 40 episodes' },
    { project: 'single', episodes: 1, name: 'keystroke, 2,000 shots in one episode' },
  ];
  try {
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
      shapes.map(({ project }) => project),
    );
    const isBack = () => !('before' in window) && document.querySelector('iframe')?.contentDocument?.readyState === 'complete';
    while (!(await program.run(isBack).catch(() => false))) await pause(100);
    await pause(1000);

    const lines = [];
    for (const { project, episodes, name } of shapes) {
      await program.run(putDraft, ...draftOf(project, episodes));
      const times = (await program.run(type, project, KEYSTROKES)).toSorted((a, b) => a - b);
      const detail = `95 of 100; median ${round(median(times), 1)} ms, slowest ${round(times.at(-1) ?? 0, 1)} ms`;
      lines.push({ name, value: round(times[94] ?? 0, 1), unit: 'ms', aim: '≤ 16', detail });
    }
    return lines;
  } finally {
    await program.close();
  }
}) satisfies Measurement;
