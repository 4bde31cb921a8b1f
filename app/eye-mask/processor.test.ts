/*
 * Tests picture masking from end to end, with real worker threads and helper processes. The
 * programs are built once into a temporary folder, and a second build without the face network
 * shows what still works then. Small generated scripts replace the worker or the helper to produce
 * crashes, hangs and chosen reports. Other tests check that cancelling works at awkward moments
 * and that a failed helper leads to the right fallback.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { buildEyeMask } from '../../scripts/build-eye-mask.mjs';
import { frontalPortrait, lacksFaceData } from '../../tests/face-data.ts';
import { createSoftProcessor } from './helper.ts';
import { createImageProcessor, createWorkerProcessor } from './processor.ts';
import { FACE_WITHOUT_EYES, NETWORK_MISSING } from './runtime/types.ts';

// This folder must be inside the repository, so that the built files find the image library.
const cache = join(import.meta.dirname, '../../.data');
mkdirSync(cache, { recursive: true });
const folder = mkdtempSync(join(cache, 'eye-mask-'));
/**
 * This signal is never aborted. Tests that cancel make their own.
 */
const { signal } = new AbortController();
const grey = (side: number) =>
  sharp({ create: { width: side, height: side, channels: 3, background: 'grey' } })
    .png()
    .toBuffer();
/**
 * Sets the platform and runs the script with the current Node program, so the tests don't depend
 * on the system they run on.
 */
const helperAt = (file: string, timeoutMs?: number) =>
  createSoftProcessor({ platform: 'win32', command: [process.execPath, file], timeoutMs });
/**
 * Numbers the scripts, so that each gets its own file.
 */
let scripts = 0;
function script(code: string): string {
  const file = join(folder, `${++scripts}.cjs`);
  writeFileSync(file, code);
  return file;
}
/**
 * The inner stringify makes the report's JSON text, and the outer one turns that text into a
 * string literal for the script. The script finds the path for its report in argv[4].
 */
const reports = (report: object) => `require('fs').writeFileSync(process.argv[4], ${JSON.stringify(JSON.stringify(report))})`;

beforeAll(() => Promise.all([buildEyeMask(folder), buildEyeMask(join(folder, 'bare'), null)]));
afterAll(() => rmSync(folder, { recursive: true }));

it.skipIf(lacksFaceData)('the helper program and the worker cover a face in the same way', async () => {
  const portrait = readFileSync(frontalPortrait);
  const fromHelper = await helperAt(join(folder, 'soft-eye-helper.cjs'))(portrait, signal);
  const fromWorker = await createWorkerProcessor({ file: join(folder, 'worker.cjs') })(portrait, signal, 'soft-black');
  expect(fromHelper).toMatchObject({ changed: true, faces: 1, mimeType: 'image/png', rectangles: fromWorker.rectangles });
  // Equal bytes mean equal pixels and equal encoding, so it doesn't matter to a user which of the
  // two did the work.
  expect(Buffer.compare(fromHelper.bytes, fromWorker.bytes)).toBe(0);
});

it('without the face network, refuses modes that need it and still rotates a picture', async () => {
  const mask = createImageProcessor({
    nativeProcessor: helperAt(join(folder, 'bare/soft-eye-helper.cjs')),
    workerProcessor: createWorkerProcessor({ file: join(folder, 'bare/worker.cjs') }),
  });
  await expect(mask(await grey(64), signal, 'soft-black')).rejects.toThrow(NETWORK_MISSING);
  // For 64 by 64 pixels the stamp gets its minimum height of 16, a width of 16 * 256 / 80 = 51 and
  // a margin of 5. So x1 = 64 - 5 - 51 = 8 and y1 = 64 - 5 - 16 = 43.
  expect(await mask(await grey(64), signal, 'rotate-ai')).toMatchObject({
    changed: true,
    declaration: { x1: 8, y1: 43, x2: 59, y2: 59 },
  });
});

// The endless loop blocks the worker's own thread, so only a timer outside it can end the wait.
// The script that exits gets a long limit, so that the timeout can't be reported first.
it.each([
  ['dies', 'process.exit(3)', '本地挡眼计算进程意外退出', 60_000],
  ['hangs', 'for (;;);', '本地挡眼处理超时，请缩小图片后重试', 100],
])('reports an error when the worker %s', async (_, code, text, timeoutMs) => {
  await expect(createWorkerProcessor({ file: script(code), timeoutMs })(Buffer.from('x'), signal, 'classic')).rejects.toThrow(
    text,
  );
});

it('the worker can be stopped at any moment, even while the image library is working', async () => {
  const mask = createWorkerProcessor({ file: join(folder, 'worker.cjs') });
  const large = await grey(2048);
  // Aborts after 20, 70 and so on up to 370 ms, to hit different stages of the work. Depending on
  // the machine's speed a run may finish first, so both outcomes are accepted.
  for (let ms = 20; ms < 420; ms += 50) {
    expect(await mask(large, AbortSignal.timeout(ms), 'rotate-ai').then(() => 'done', String)).toMatch(/done|本地挡眼已取消/);
  }
  // After all those stopped workers, a new one must still succeed.
  expect((await mask(large, signal, 'rotate-ai')).changed).toBe(true);
});

// `covers` says whether the replacement worker reports a covered face. `outcome` is either the
// text of the returned bytes, which names their source, or the error message.
it.each([
  ['ends with an error code', 'process.exit(2)', false, 'worker'],
  ['writes no report', '', false, 'worker'],
  ['lacks a component', reports({ ok: false, error: "No module named 'cv2'" }), false, 'worker'],
  ['finds no eyes, but the worker does', reports({ ok: false, error: FACE_WITHOUT_EYES }), true, 'worker'],
  ['finds no eyes, and the worker no face', reports({ ok: false, error: FACE_WITHOUT_EYES }), false, FACE_WITHOUT_EYES],
  ['fails for another reason', reports({ ok: false }), true, '挡眼功能2处理失败'],
  ['finds no face', reports({ ok: true, changed: false, faces: 0 }), true, 'input'],
])('returns the right picture or error when the helper %s', async (_, code, covers, outcome) => {
  const rectangles = covers ? [{ x1: 0, y1: 0, x2: 1, y2: 1 }] : [];
  const workerProcessor = async () => ({
    bytes: Buffer.from('worker'),
    changed: covers,
    faces: rectangles.length,
    rectangles,
    width: 1,
    height: 1,
  });
  const result = createImageProcessor({ nativeProcessor: helperAt(script(code)), workerProcessor })(
    Buffer.from('input'),
    signal,
    'soft-black',
  );
  // Turns success and failure into one string, so a single comparison serves all rows.
  expect(await result.then(({ bytes }) => String(bytes)).catch(error => error.message)).toBe(outcome);
});

it('stops a helper that hangs, and deletes its folder', async () => {
  const seen = join(folder, 'seen');
  // The script records the path of its input picture, then stays alive through the interval until
  // it is killed.
  const hangs = script(`require('fs').writeFileSync(${JSON.stringify(seen)}, process.argv[2]); setInterval(() => {}, 1000)`);
  await expect(helperAt(hangs, 50)(Buffer.from('x'), signal)).rejects.toThrow('挡眼功能2处理超时，请缩小图片后重试');
  const leaving = new AbortController();
  // The first run may have left this file behind. Without removing it, the wait below could pick
  // up the old path before the second helper has started.
  rmSync(seen, { force: true });
  const result = helperAt(hangs)(Buffer.from('x'), leaving.signal);
  // A file exists for a moment before its text is written, so an empty one keeps the wait going.
  const input = await vi.waitUntil(() => existsSync(seen) && readFileSync(seen, 'utf8'), { timeout: 30_000 });
  leaving.abort();
  await expect(result).rejects.toThrow('本地挡眼已取消');
  // The folder must already be gone when the promise rejects, not some time later.
  expect(existsSync(dirname(input))).toBe(false);
});
