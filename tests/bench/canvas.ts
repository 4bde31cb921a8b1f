// Measures the time between frames on a board of 500 pictures and 2,000 links: while panning, zooming and dragging a card.
import { setTimeout as pause } from 'node:timers/promises';
import { databases } from '../../app/rules/databases.ts';
import type { Measurement } from '../bench.ts';
import { signInWithProjects } from '../bench-steps.ts';
import { median, round } from '../bench-windows.ts';

const FRAMES = 200;
const MOVES = ['pan', 'zoom', 'drag'] as const;

/** Stores the board and opens it. Each card has a picture of its own, and links to four cards near it. */
async function openBoard(database: string): Promise<void> {
  const [count, columns] = [500, 25];
  const ids = Array.from({ length: count }, (_, index) => `card-${index}`);
  const paper = new OffscreenCanvas(640, 360);
  const pen = paper.getContext('2d', { willReadFrequently: true })!;
  const pictures: Blob[] = [];
  for (const index of ids.keys()) {
    // The hue repeats after 360 cards, so cards 0 and 360 have the same colour. The cleared
    // square, at x 0 and x 360 there, still makes their pictures differ. Filling the whole paper
    // first removes the square of the card before.
    pen.fillStyle = `hsl(${index * 47} 45% 45%)`;
    pen.fillRect(0, 0, 640, 360);
    pen.clearRect(index % 500, 120, 120, 120);
    pictures.push(await paper.convertToBlob({ type: 'image/jpeg' }));
  }
  // Cards fill rows of 25: card 27 is in column 2 of row 1, at x 940 and y 320.
  const nodes = ids.map((id, at) => ({
    id,
    asset: id,
    type: 'image',
    name: id,
    x: (at % columns) * 470,
    y: Math.floor(at / columns) * 320,
  }));
  // Each card links to the next two, the one below and the one after that, which makes 2,000
  // links. The remainder wraps at the end, so card 499 links to cards 0, 1, 24 and 25.
  const edges = ids.flatMap((from, at) =>
    [1, 2, columns, columns + 1].map(step => ({ id: `${at}+${step}`, from, to: ids[(at + step) % count] })),
  );
  const board = {
    version: 1,
    id: 'large',
    projectId: 'large',
    name: '',
    updatedAt: 0,
    view: { x: 0, y: 0, z: 1 },
    grid: true,
    nodes,
    edges,
  };

  const opening = indexedDB.open(database, 1);
  // This runs only if the database is new or has a lower version. Both stores take the key from
  // the record's own `key`, so each record below must have one.
  opening.onupgradeneeded = () => ['boards', 'media'].map(store => opening.result.createObjectStore(store, { keyPath: 'key' }));
  await new Promise(done => opening.addEventListener('success', done));
  const write = opening.result.transaction(['boards', 'media'], 'readwrite');
  write.objectStore('boards').put({ key: 'account:demo:large', scope: 'account:demo', document: board });
  // The pictures were all made before the transaction began, because it would commit by itself
  // during a wait for other work. The end of each key is the `asset` of its card.
  for (const [at, id] of ids.entries()) write.objectStore('media').put({ key: `account:demo:${id}`, blob: pictures[at] });
  // The board is opened only after the commit, so that its page finds the board and all pictures.
  await new Promise(done => write.addEventListener('complete', done));
  window.RozudovuWorkspaceHost?.navigate('/canvas.html?project=large#board=large');
}

function isDrawn(): boolean {
  const page = document.querySelector<HTMLIFrameElement>('iframe[src^="/canvas"]')?.contentDocument;
  const pictures = [...(page?.querySelectorAll<HTMLImageElement>('#canvasApp:not([inert]) .node:not(.node-enter) > img') ?? [])];
  // The count matters: before the page exists the list is empty, and `every` is true for an empty
  // list.
  return pictures.length === 500 && pictures.every(picture => picture.complete);
}

/** Sends one event per frame and returns the times between frames. About thirty cards are in view. */
async function measure(move: (typeof MOVES)[number], frames: number): Promise<number[]> {
  const page = document.querySelector<HTMLIFrameElement>('iframe[src^="/canvas"]')!.contentWindow as Window & typeof globalThis;
  const find = (selector: string) => page.document.querySelector<HTMLElement>(selector)!;
  const viewport = find('#viewport');
  // Events made by a script have no pointer to capture, so the browser's own function would throw.
  viewport.setPointerCapture = () => {};
  Object.assign(find('#zoomBar input'), { value: '50' }).dispatchEvent(new page.Event('input'));
  // The zoom is set anew for each move. The pause keeps the work that this causes out of the
  // measured frames.
  await new Promise(done => setTimeout(done, 1500));
  const point = (target: Element, type: string, clientX: number, clientY: number) =>
    target.dispatchEvent(new page.PointerEvent(type, { bubbles: true, buttons: 1, clientX, clientY }));
  // Panning and zooming are followed on the whole world, dragging on the one card. The style of
  // this element later proves that the board reacted.
  const moved = move === 'drag' ? find('[data-node="card-27"]') : find('#world');
  const places = new Set<string>();
  const times: number[] = [];
  if (move !== 'zoom') point(move === 'drag' ? moved : viewport, 'pointerdown', 600, 400);
  // Each time is the browser's own timestamp for a frame. The first only gives a start, so 200
  // `frames` return 201 times.
  let last = await new Promise(page.requestAnimationFrame);
  for (let frame = 0; frame <= frames; frame++) {
    // The turn goes round twice. Frame 0 puts the pointer at 600, 400, where it was pressed, and
    // frame 50 at 0, 400; the last frame is back at the start. For zooming, the wheel goes from
    // -20 to 20 and back, so the steps nearly cancel out.
    const turn = (frame / frames) * 4 * Math.PI;
    const wheel = { cancelable: true, ctrlKey: true, deltaY: -20 * Math.cos(turn), clientX: 600, clientY: 400 };
    if (move === 'zoom') viewport.dispatchEvent(new page.WheelEvent('wheel', wheel));
    else point(viewport, 'pointermove', 300 + 300 * Math.cos(turn), 400 - 200 * Math.sin(turn));
    places.add(moved.style.cssText);
    const now = await new Promise(page.requestAnimationFrame);
    times.push(now - last);
    last = now;
  }
  point(viewport, 'pointerup', 600, 400);
  // A board that ignores the events would have quick frames. At least 50 different styles are
  // needed for 200 frames; the second round passes the same points again, so not every frame can
  // add one.
  if (places.size < frames / 4) throw new Error(`The board did not follow the ${move}.`);
  return times;
}

export default (async launcher => {
  const program = await launcher.openProgram('inside');
  try {
    await signInWithProjects(program, ['large']);
    await program.run(openBoard, databases.creativeCanvas.name);
    while (!(await program.run(isDrawn))) await pause(200);

    const lines = [];
    for (const move of MOVES) {
      const times = (await program.run(measure, move, FRAMES)).toSorted((a, b) => a - b);
      const detail = `95 of 100; median ${round(median(times), 1)} ms, slowest ${round(times.at(-1) ?? 0, 1)} ms`;
      // Of 201 sorted times this takes index 190, so at most ten frames were slower.
      const value = round(times[Math.floor(times.length * 0.95)] ?? 0, 1);
      lines.push({ name: `canvas frame, ${move}: 500 pictures, 2,000 links`, value, unit: 'ms', aim: '≤ 17', detail });
    }
    return lines;
  } finally {
    await program.close();
  }
}) satisfies Measurement;
