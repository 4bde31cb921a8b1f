// Measures the import of a novel of a million characters, from choosing its file until its episodes are shown and saved.
import { SAMPLE_PASSWORD } from '../../cloud/account/accounts.ts';
import type { Measurement } from '../bench.ts';
import { round } from '../bench-windows.ts';
import { draftRow, putDraft } from '../script-steps.ts';

const NOVEL_LENGTH = 1_000_000;
const PROJECT = 'long-novel';

/** Every line is different, because the browser lays out a repeated line only once. */
const line = (n: number) =>
  `沈青梧第${n}次走过灯市长街，${String.fromCharCode(0x4e00 + (n % 5000))}字旗下的积水里倒映着满街彩灯。她说：“再不上船，水门就关了。”\n`;

/**
 * Puts a chapter heading before every 60th line: n = 0 gives chapter 1 and n = 120 gives chapter
 * 3. The loop overshoots a little, and the cut at the end makes the length exact, even in the
 * middle of a sentence.
 */
function novel(): string {
  let text = '';
  for (let n = 0; text.length < NOVEL_LENGTH; n++) text += (n % 60 ? '' : `第${n / 60 + 1}章 夜行\n`) + line(n);
  return text.slice(0, NOVEL_LENGTH);
}

/**
 * Runs in the page: creates the project, opens its workbench and leaves it with an enabled source
 * field. None of this is timed.
 */
const openIntake = async (project: string) => {
  const body = JSON.stringify({ id: project, name: project });
  await fetch('/api/library/projects', { method: 'POST', headers: { 'Content-Type': 'application/json' }, body });
  window.RozudovuWorkspaceHost?.navigate(`/novel-script?project=${project}`);
  const page = () => document.querySelector<HTMLIFrameElement>('[data-active="true"]')?.contentDocument;
  // The button may not be there or not be enabled yet, so it is tried again every 200 ms until the
  // field can be used.
  while (!page()?.querySelector('#novelSource:enabled')) {
    page()?.querySelector<HTMLElement>('#studioScript:enabled')?.click();
    await new Promise(done => setTimeout(done, 200));
  }
  await new Promise(done => setTimeout(done, 1000));
};

const importAndDivide = async (text: string) => {
  // The document is fetched once and kept, so the frame must not load another page while the
  // import runs.
  const page = document.querySelector<HTMLIFrameElement>('[data-active="true"]')?.contentDocument as Document;
  // A frame callback runs just before the painting, and a timer set in it runs afterwards. Once
  // this promise resolves, the page has had the chance to paint.
  const painted = () => new Promise(done => requestAnimationFrame(() => setTimeout(done)));
  const until = async (selector: string) => {
    // After the element is found, one more frame passes before it is returned, so the time
    // includes showing it and not just creating it.
    while (!page.querySelector(selector)) await painted();
    await painted();
    return page.querySelector(selector) as HTMLInputElement;
  };
  const input = await until('#novelFile');
  // A file input accepts only a FileList, which a script cannot construct directly. A DataTransfer
  // supplies one.
  const chosen = new DataTransfer();
  chosen.items.add(new File([text], '长篇.txt'));
  // The clock starts with the file already built, so making a File of a million characters does
  // not count.
  const began = performance.now();
  input.files = chosen.files;
  // Setting `files` from a script fires no event, so without this line the page would not notice
  // the file.
  input.dispatchEvent(new Event('change'));
  (await until('#studioManualEpisodes:enabled')).click();
  // Taken right after the click that starts the division, so `imported` covers the import alone,
  // while `total` goes on until the episodes are listed and the saved icon shows.
  const imported = performance.now() - began;
  (await until('#studioSaveEpisodes:enabled')).click();
  await until('.episodes li:nth-child(2)');
  await until('#novelSaved .icon');
  return { imported, total: performance.now() - began, episodes: page.querySelectorAll('.episode').length };
};

export default (async launcher => {
  const program = await launcher.openProgram('inside');
  try {
    await program.run(async password => {
      const body = JSON.stringify({ username: 'demo', password });
      await fetch('/auth/login', { method: 'POST', headers: { 'Content-Type': 'application/json' }, body });
      Object.assign(window, { before: true });
      // Reloads after the login, from a timer, so that this call can still answer. The mark set
      // above is lost with the old window.
      setTimeout(() => location.reload());
    }, SAMPLE_PASSWORD);
    const isOpen = () => !('before' in window) && window.RozudovuWorkspaceHost !== undefined;
    // Calls that fail during the reload count as false. The loop ends when the new page offers the
    // workspace host that `openIntake` navigates with.
    while (!(await program.run(isOpen).catch(() => false))) await new Promise(done => setTimeout(done, 100));

    // A draft without episodes is stored first, so that every episode counted at the end comes
    // from this import.
    await program.run(putDraft, ...draftRow(PROJECT, []));
    await program.run(openIntake, PROJECT);
    // The novel is made here in the test process and handed over as a finished string, outside the
    // measured time.
    const { imported, total, episodes } = await program.run(importAndDivide, novel());
    return [
      {
        name: 'novel of 1,000,000 characters imported and divided',
        value: round(total, 0),
        unit: 'ms',
        aim: '≤ 2000',
        detail: `${round(imported, 0)} ms for the import; ${episodes} episodes`,
      },
    ];
  } finally {
    await program.close();
  }
}) satisfies Measurement;
