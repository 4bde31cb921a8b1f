// The script workbench at its largest: a novel of a million characters, and typing in a draft of two thousand shots.
import { SAMPLE_PASSWORD } from '../../cloud/account/accounts.ts';
import { databases, recordKeys } from '../../app/rules/databases.ts';
import type { NovelScriptDraft, StudioEpisode } from '../../app/ui/script/core/types.ts';
import type { Measurement } from '../bench.ts';
import { round, type Side } from '../bench-windows.ts';

const NOVEL_LENGTH = 1_000_000;
/**
 * The product, 2000, is the number of shots in the draft, and the name of the result is worked out
 * from it as well.
 */
const [EPISODES, SHOTS_EACH] = [40, 50];
const STYLE = { style: 'period', styleChoice: { type: 'preset', id: 'period', version: 1 } } as const;

/** No two lines alike: the browser would lay a repeated line out only once. */
const line = (n: number) =>
  `沈青梧第${n}次走过灯市长街，${String.fromCharCode(0x4e00 + (n % 5000))}字旗下的积水里倒映着满街彩灯。她说：“再不上船，水门就关了。”\n`;

function novel(): string {
  let text = '';
  // The heading's number comes from n: at n = 60 it is 60 / 60 + 1 = 2. Lines are added until the
  // length is reached, and the surplus is cut off below.
  for (let n = 0; text.length < NOVEL_LENGTH; n++) text += (n % 60 ? '' : `第${n / 60 + 1}章 夜行\n`) + line(n);
  return text.slice(0, NOVEL_LENGTH);
}

/**
 * Serves as the callback of Array.from, which passes an empty value first and the index second.
 * Everything in the episode is derived from that index.
 */
function splitEpisode(_: unknown, index: number): StudioEpisode {
  const shots = Array.from({ length: SHOTS_EACH }, (_, n) => {
    const text = line(index * SHOTS_EACH + n);
    return { id: `shot-${index}-${n}`, title: `镜头 ${n + 1}`, text, prompt: `中景，镜头缓缓推近。${text.repeat(4)}` };
  });
  // The script is exactly the texts of its shots in order, so the shots cover it without gaps.
  const script = shots.map(shot => shot.text).join('');
  // The finished job gets its own copy of the shots, so a change to the episode's shots would not
  // reach into the stored result.
  const jobs = [{ text: script, result: { shots: structuredClone(shots) } }];
  return {
    ...{ id: `episode-${index}`, title: `第 ${index + 1} 集`, script, shots, inputKind: 'script', episodeConfirmed: true },
    ...{ source: '', summary: '', notes: '', start: 0, end: 0, versions: [], assetRefs: [] },
    shotBatch: { kind: 'shots', source: script, signature: '{}', createdAt: 0, jobs, complete: true },
  };
}

/** Stores a draft for a new project, and opens its intake dialog. */
async function openIntake(program: Side, project: string, episodes: StudioEpisode[]): Promise<void> {
  const value: Partial<NovelScriptDraft> = { episodes, studio: STYLE, assetCatalogVersion: 1, projectAssets: [] };
  // The function runs in the page and sees nothing of this module, so the names, the key and the
  // draft are passed as arguments in the same order as its parameters.
  await program.run(
    async (project, database, key, value) => {
      const body = JSON.stringify({ id: project, name: project });
      await fetch('/api/library/projects', { method: 'POST', headers: { 'Content-Type': 'application/json' }, body });
      const opening = indexedDB.open(database, 1);
      // Fires only if the database does not exist yet in this version. On a later call the store
      // is already there, and this step is skipped.
      opening.onupgradeneeded = () => opening.result.createObjectStore('drafts');
      // The listener is added in the same turn as the opening, so the success event cannot come
      // before it.
      await new Promise(done => opening.addEventListener('success', done));
      const writing = opening.result.transaction('drafts', 'readwrite');
      writing.objectStore('drafts').put({ revision: 1, legacyRaw: null, value }, key);
      // Waits for the whole transaction and not just for the put. Only then is the draft stored
      // for the page that is opened next.
      await new Promise(done => writing.addEventListener('complete', done));

      window.RozudovuWorkspaceHost?.navigate(`/novel-script?project=${project}`);
      const page = () => document.querySelector<HTMLIFrameElement>('[data-active="true"]')?.contentDocument;
      // Clicks again every 200 ms until the source field is enabled, because the workbench may
      // still be loading when the first click is tried.
      while (!page()?.querySelector('#novelSource:enabled')) {
        page()?.querySelector<HTMLElement>('#studioScript:enabled')?.click();
        await new Promise(done => setTimeout(done, 200));
      }
      await new Promise(done => setTimeout(done, 1000));
    },
    project,
    databases.novelDrafts.name,
    recordKeys.novelDraft('demo', project),
    value,
  );
}

/**
 * Plays the user's steps in the open frame: choose the file, divide by hand, save. Each step waits
 * until the page has painted the control that it needs.
 */
const importAndDivide = async (text: string) => {
  const page = document.querySelector<HTMLIFrameElement>('[data-active="true"]')?.contentDocument as Document;
  const painted = () => new Promise(done => requestAnimationFrame(() => setTimeout(done)));
  const until = async (selector: string) => {
    while (!page.querySelector(selector)) await painted();
    await painted();
    return page.querySelector(selector) as HTMLInputElement;
  };
  const input = await until('#novelFile');
  // The detour through DataTransfer yields the FileList that the input demands, and the change
  // event has to be sent by hand afterwards.
  const chosen = new DataTransfer();
  chosen.items.add(new File([text], '长篇.txt'));
  const began = performance.now();
  input.files = chosen.files;
  input.dispatchEvent(new Event('change'));
  (await until('#studioManualEpisodes:enabled')).click();
  // Ends the import's share of the time; the division and the saving count only in `total`.
  const imported = performance.now() - began;
  (await until('#studioSaveEpisodes:enabled')).click();
  // The second entry in the list shows that the novel was really divided, and the icon after it
  // that the result was saved.
  await until('.episodes li:nth-child(2)');
  await until('#novelSaved .icon');
  return { imported, total: performance.now() - began, episodes: page.querySelectorAll('.episode').length };
};

/**
 * Types 100 characters into the source field of the open frame and returns the milliseconds for
 * each, in ascending order.
 */
const type = async () => {
  const page = document.querySelector<HTMLIFrameElement>('[data-active="true"]')?.contentDocument as Document;
  page.getElementById('novelSource')?.focus();
  const taken: number[] = [];
  for (let key = 0; key < 100; key++) {
    // A keystroke that comes during a save waits for it, so the timer's delay counts.
    const gap = key % 10 ? 90 : 260;
    const due = performance.now() + gap;
    await new Promise(done => setTimeout(done, gap));
    // If a timer due after 90 ms fires after 130, the page was busy for 40 ms, and a real
    // keystroke would have waited as long.
    const late = Math.max(0, performance.now() - due);
    // From the start of a frame to the end of its painting: the wait for the screen is not the page's.
    await new Promise(requestAnimationFrame);
    const began = performance.now();
    // Inserts at the caret and fires the input events that the page listens to, which setting the
    // field's value would not do.
    page.execCommand('insertText', false, '灯');
    // The code goes on from a frame callback, so a timer set here runs after that frame's
    // painting.
    await new Promise(done => setTimeout(done));
    // Adds the delay of the timer to the work in the frame: 40 ms late and 8 ms of work make 48
    // ms. The wait for the frame itself is left out.
    taken.push(late + performance.now() - began);
  }
  // The comparer is needed because the default order compares numbers as strings and puts 10
  // before 9. The caller picks its percentiles by index from this order.
  return taken.sort((a, b) => a - b);
};

export default (async track => {
  const program = await track.openProgram('inside');
  try {
    await program.run(async password => {
      const body = JSON.stringify({ username: 'demo', password });
      await fetch('/auth/login', { method: 'POST', headers: { 'Content-Type': 'application/json' }, body });
      Object.assign(window, { before: true });
      setTimeout(() => location.reload());
    }, SAMPLE_PASSWORD);
    // True only in the reloaded window, where the mark is gone and the workspace host has been set
    // up.
    const isOpen = () => !('before' in window) && window.RozudovuWorkspaceHost !== undefined;
    while (!(await program.run(isOpen).catch(() => false))) await new Promise(done => setTimeout(done, 100));

    // The import gets a project of its own with no episodes, so its count of episodes holds only
    // what the novel gave.
    await openIntake(program, 'long-novel', []);
    const { imported, total, episodes } = await program.run(importAndDivide, novel());
    await openIntake(program, 'many-shots', Array.from({ length: EPISODES }, splitEpisode));
    // `type` looks for the active frame, which is the one that the `openIntake` call just above
    // has left open.
    const times = await program.run(type);
    // Index 94 is the 95th and index 49 the 50th of the 100 sorted times. A missing time becomes
    // NaN and so cannot pass for a fast 0.
    return [
      {
        name: 'novel of 1,000,000 characters imported and divided',
        value: round(total, 0),
        unit: 'ms',
        aim: '≤ 2000',
        detail: `${round(imported, 0)} ms for the import; ${episodes} episodes`,
      },
      {
        name: `keystroke painted in a draft of ${EPISODES * SHOTS_EACH} shots, 95 of 100`,
        value: round(times[94] ?? Number.NaN),
        unit: 'ms',
        aim: '≤ 16',
        detail: `median ${round(times[49] ?? Number.NaN)} ms`,
      },
    ];
  } finally {
    await program.close();
  }
}) satisfies Measurement;
