// Measures a project with 300 assets that all have a picture: how soon their cards show, and how many pictures a refresh reads.
import { setTimeout as pause } from 'node:timers/promises';
import { SAMPLE_PASSWORD } from '../../cloud/account/accounts.ts';
import type { Measurement } from '../bench.ts';
import { median, round } from '../bench-windows.ts';
import { draftRow, putDraft } from '../script-steps.ts';

const PROJECT = 'series';
const ASSETS = 300;
/**
 * Assets take their kind by index modulo five. Of 300 assets, 180 become characters, 60 scenes and
 * 60 props.
 */
const KINDS = ['character', 'character', 'character', 'scene', 'prop'] as const;

/** Saves this many pictures in the library, each as its own file. */
async function fillLibrary(projectId: string, count: number): Promise<{ id: string; name: string; dataUrl: string }[]> {
  const canvas = Object.assign(document.createElement('canvas'), { width: 768, height: 1360 });
  const pen = canvas.getContext('2d')!;
  const saved = [];
  for (let n = 0; n < count; n++) {
    // Hues repeat only after 360 steps, so up to that many pictures differ in colour, and the
    // number drawn on top sets them apart as well. Equal pictures could hide how many files are
    // really read.
    pen.fillStyle = `hsl(${n} 40% 50%)`;
    pen.fillRect(0, 0, canvas.width, canvas.height);
    pen.strokeText(String(n), 100, 100);
    const asset = { id: `picture-${n}`, projectId, name: `图${n}`, kind: 'reference', dataUrl: canvas.toDataURL('image/jpeg') };
    const headers = { 'Content-Type': 'application/json', 'X-Workspace-Owner': 'demo' };
    const reply = await fetch('/api/library/assets', { method: 'POST', headers, body: JSON.stringify(asset) });
    // Each picture is awaited before the next, so the returned list keeps the order of n.
    saved.push((await reply.json()).asset);
  }
  return saved;
}

/**
 * Runs inside the page as one piece, which is why all its helpers are declared within it. First it
 * times the drawing of the cards, then it counts the pictures that a refresh reads.
 */
async function showAndRefresh(project: string, count: number) {
  const address = `/novel-script?project=${project}`;
  // Looked up anew at each call, because the frame appears only some time after `navigate`. Until
  // then `all` gives an empty list, and the loops go on waiting.
  const frame = () => document.querySelector<HTMLIFrameElement>(`iframe[src="${address}"]`)?.contentWindow;
  const wait = (ms: number) => new Promise(done => setTimeout(done, ms));
  const all = (selector: string) => [...(frame()?.document.querySelectorAll<HTMLElement>(selector) ?? [])];
  async function press(text: string): Promise<void> {
    // Tries every 20 ms until an enabled button begins with this text. There is no time limit, so
    // a renamed button makes the measurement wait forever.
    for (; ; await wait(20)) {
      const button = all('button:enabled').find(one => one.textContent?.startsWith(text));
      if (button) return button.click();
    }
  }
  // The second frame begins when the first has been painted.
  const painted = () => new Promise(done => frame()?.requestAnimationFrame(() => frame()?.requestAnimationFrame(done)));
  // Only cards that begin above the lower edge of the window count. Looking at the first 48 is
  // enough for that and spares measuring all 300 in a loop that repeats every 4 ms.
  const inView = () =>
    all('.asset')
      .slice(0, 48)
      .filter(card => card.getBoundingClientRect().top < (frame()?.innerHeight ?? 0));

  // Goes to the overview first, so that the click on the assets has to show the cards again. The
  // second of rest lies before `start` and does not count.
  async function show(): Promise<{ cards: number; pictures: number }> {
    await press('项目概览');
    await wait(1000);
    const start = performance.now();
    await press('全部资产');
    while (all('.asset').length < count) await wait(2);
    await painted();
    const cards = performance.now() - start;
    // A card without an img gives undefined and counts as unfinished, so a placeholder does not
    // end the wait.
    while (!inView().every(card => card.querySelector('img')?.complete)) await wait(4);
    // Both times run from the same start, so `pictures` includes `cards`.
    return { cards, pictures: performance.now() - start };
  }

  window.RozudovuWorkspaceHost?.navigate(address);
  const first = await show();
  // The first showing is kept apart from the five later ones, and only the later ones go into the
  // median that is reported.
  const later = [];
  while (later.length < 5) later.push(await show());
  // Leaves time for reads that the showings began, which would otherwise be counted as reads of
  // the refresh.
  await wait(2000);

  const page = frame() as Window & typeof globalThis;
  const { fetch: pageFetch } = page;
  let reads = 0;
  // Reads are counted in two ways: requests for a file's content through the page's own fetch, and
  // images in cards that finish loading. The replacement passes each request on unchanged.
  page.fetch = (input, init) => {
    if (String(input).includes('/content')) reads++;
    return pageFetch(input, init);
  };
  // The load event of an image does not bubble, so a listener on the document sees it only in the
  // capture phase, which the last argument turns on.
  page.document.addEventListener(
    'load',
    event => event.target instanceof page.HTMLImageElement && event.target.closest('.asset') && reads++,
    true,
  );
  // Two triggers follow each other, the button and the library's signal of a change. All that they
  // read within the next two seconds is counted together.
  await press('刷新图片状态');
  page.rozudovuLibrary?.changed();
  await wait(2000);
  return { first, later, reads };
}

export default (async launcher => {
  const program = await launcher.openProgram('inside');
  try {
    await program.run(
      async (password, id) => {
        const post = (path: string, body: object) =>
          fetch(path, { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) });
        await post('/auth/login', { username: 'demo', password });
        await post('/api/library/projects', { id, name: id });
        // A mark on the old window. The reload creates a new window without it, which is how
        // `isBack` tells the two pages apart.
        Object.assign(window, { before: true });
        // The timer lets this call return its result before the page goes away.
        setTimeout(() => location.reload());
      },
      SAMPLE_PASSWORD,
      PROJECT,
    );
    const isBack = () => !('before' in window) && document.querySelector('iframe')?.contentDocument?.readyState === 'complete';
    // While the page reloads, a run in it can fail. Such a failure counts as "not yet", and the
    // next try comes after 100 ms.
    while (!(await program.run(isBack).catch(() => false))) await pause(100);

    // Each saved picture becomes one asset, linked by `libraryId` to its file in the library. The
    // asset reuses the picture's id, so `assetRefs` below can point to it directly.
    const projectAssets = (await program.run(fillLibrary, PROJECT, ASSETS)).map(({ id, name, dataUrl }, index) => ({
      id,
      identityId: id,
      versionName: '基础版',
      kind: KINDS[index % KINDS.length]!,
      name,
      description: '',
      prompt: name,
      evidence: [],
      manual: true,
      libraryId: id,
      libraryName: name,
      libraryUrl: dataUrl,
    }));
    const assetRefs = projectAssets.map(({ id }) => ({ assetId: id, evidence: [], manual: true }));
    // The draft has to be stored before `showAndRefresh` opens the project's address, since the
    // cards are expected from it.
    await program.run(putDraft, ...draftRow(PROJECT, [{ script: '夜。', inputKind: 'script', assetRefs }], { projectAssets }));

    const { first, later, reads } = await program.run(showAndRefresh, PROJECT, ASSETS);
    const firstTime = `the first time: cards ${round(first.cards, 0)} ms, with previews made from the files ${round(first.pictures, 0)} ms`;
    const drawn = round(median(later.map(times => times.pictures)), 0);
    return [
      { name: '300 assets drawn with their pictures', value: drawn, unit: 'ms', aim: '≤ 300', detail: firstTime },
      { name: 'pictures read by a refresh of 300 assets', value: reads, aim: '≤ 0' },
    ];
  } finally {
    await program.close();
  }
}) satisfies Measurement;
