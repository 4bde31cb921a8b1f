// A gallery of two thousand saved pictures: how soon it shows something, how it scrolls, and how much it reads.
import { setTimeout as pause } from 'node:timers/promises';
import { SAMPLE_PASSWORD } from '../../cloud/account/accounts.ts';
import type { Measurement } from '../bench.ts';
import { median, round, type OpenWindow } from '../bench-windows.ts';

const PICTURES = 2000;
const ADDRESS = '/image.html?project=gallery';

/** Reloads the workspace and opens the image page. Returns the milliseconds until an element on that page matches `shows`. */
async function open(program: OpenWindow, shows: string): Promise<number> {
  await program.run(() => {
    // A reload discards this property, which is how isBack tells the new document from the old
    // one.
    Object.assign(window, { before: true });
    history.replaceState(null, '', '/');
    // The timer lets this call return before the reload destroys the page it runs in.
    setTimeout(() => location.reload());
  });
  const isBack = () => !('before' in window) && document.querySelector('iframe')?.contentDocument?.readyState === 'complete';
  // A call can fail while the page is being replaced. That counts as not yet back.
  while (!(await program.run(isBack).catch(() => false))) await pause(100);
  await pause(1000);
  return program.run(
    async (address, selector) => {
      window.RozudovuWorkspaceHost?.navigate(address);
      for (;;) {
        const page = document.querySelector<HTMLIFrameElement>('iframe[src^="/image"]')?.contentWindow;
        // The frame's clock starts with its own navigation, so the value is the time since the
        // image page began to load. Looking every 4 ms keeps the error small. It depends on the
        // reload having removed any earlier image frame.
        if (page?.document.querySelector(selector)) return page.performance.now();
        await new Promise(done => setTimeout(done, 4));
      }
    },
    ADDRESS,
    shows,
  );
}

/** Makes one real picture and copies its record, each copy with its own address, until there are `count` records. */
async function fillGallery(count: number): Promise<void> {
  const page = document.querySelector<HTMLIFrameElement>('iframe[src^="/image"]')?.contentDocument;
  const prompt = page?.querySelector('textarea');
  if (!page || !prompt) throw new Error('The image page is not open.');
  prompt.value = '暮色中的江上客栈，木楼临水而建，檐角挂满暖色灯笼，薄雾从江面升起。'.repeat(4);
  // Setting a value from a script fires no event, so the page has to be told of the new text.
  prompt.dispatchEvent(new Event('input'));
  page.getElementById('generateImageBtn')?.click();
  while (!page.querySelector('.work-on-disk')) await new Promise(done => setTimeout(done, 100));
  await new Promise(done => setTimeout(done, 1000));
  const result = <T>(request: IDBRequest<T>) =>
    new Promise<T>(done => request.addEventListener('success', () => done(request.result)));
  const database = await result(indexedDB.open('rozudovu_asset_library'));
  const store = database.transaction('generated_results', 'readwrite').objectStore('generated_results');
  // The transaction stays open because the puts follow directly on this result. Waiting for
  // anything else in between would let it finish, and the puts would fail.
  const [model] = await result(store.getAll());
  // Starts at 1 because the real picture is the first record, so the store ends up with `count`
  // records.
  for (let n = 1; n < count; n++) {
    const ratio = ['16:9', '3:4', '1:1', '9:16', '4:3'][n % 5];
    // A different address for each copy keeps the browser from answering them all from one cached
    // picture. The number is joined with & to the first address and with ? to the second.
    const addresses = { dataUrl: `${model.dataUrl}&n=${n}`, remoteDataUrl: `${model.remoteDataUrl}?n=${n}` };
    // The ids differ so that no copy replaces another, and each copy is 1 ms newer than the one
    // before. With n = 7 the ratio is 1:1, at index 2.
    store.put({ ...model, ...addresses, id: `job-${n}-0`, jobId: `job-${n}`, ratio, createdAt: model.createdAt + n });
  }
  // Waits until the records are committed, since the page is reloaded right afterwards.
  await new Promise(done => store.transaction.addEventListener('complete', done));
}

async function readAndScroll() {
  const page = document.querySelector<HTMLIFrameElement>('iframe[src^="/image"]')?.contentWindow;
  const grid = page?.document.getElementById('imageResults');
  if (!page || !grid) throw new Error('The image page is not open.');
  // Leaves two seconds for previews to be read, then counts them before the scrolling below asks
  // for more.
  await new Promise(done => setTimeout(done, 2000));
  const loaded = grid.querySelectorAll('.result-artwork[data-state]').length;
  const frames: number[] = [];
  // The first callback only sets the starting time, so 300 intervals take 301 callbacks. The grid
  // moves 40 pixels in each.
  for (let before = 0; frames.length < 300; ) {
    const now = await new Promise<number>(done => page.requestAnimationFrame(done));
    if (before) frames.push(now - before);
    before = now;
    grid.scrollTop += 40;
  }
  return { loaded, frames };
}

export default (async launcher => {
  const program = await launcher.openProgram('inside');
  try {
    await program.run(async password => {
      const post = (path: string, body: object) =>
        fetch(path, { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) });
      await post('/auth/login', { username: 'demo', password });
      await post('/api/library/projects', { id: 'gallery', name: '画廊' });
    }, SAMPLE_PASSWORD);
    // The project has to exist first, and fillGallery needs this page open with its button
    // enabled.
    await open(program, '#generateImageBtn:enabled');
    await program.run(fillGallery, PICTURES);

    const shown = '.result-artwork[data-state="ready"]';
    // This is the first opening after the copies were made, so their previews have not been read
    // yet. It is reported apart from the five later openings.
    const unread = await open(program, shown);
    const { loaded, frames } = await program.run(readAndScroll);
    const times = [];
    for (let turn = 0; turn < 5; turn++) times.push(await open(program, shown));
    // Index 285 of the 300 sorted intervals: 285 are at most this long. Sorting a copy leaves
    // frames in its original order.
    const slow = frames.toSorted((a, b) => a - b)[Math.floor(frames.length * 0.95)] ?? 0;
    const first = `${round(unread, 0)} ms when none has been read before`;
    return [
      { name: 'first previews of 2,000 pictures', value: round(median(times), 0), unit: 'ms', aim: '≤ 300', detail: first },
      {
        name: 'frame while the gallery scrolls',
        value: round(median(frames)),
        unit: 'ms',
        aim: '≤ 17',
        detail: `95 %: ${round(slow)} ms`,
      },
      { name: 'previews read before any scrolling', value: loaded, aim: '≤ 24' },
    ];
  } finally {
    await program.close();
  }
}) satisfies Measurement;
