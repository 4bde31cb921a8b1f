/*
 * Draws small test pictures, uploads them as a form through `withUprightPhoto`, and reads the form
 * from the request that comes back. Turned photos must arrive redrawn, while all other uploads
 * must come back as the very same request object, with a body that can still be read.
 */
import sharp from 'sharp';
import { expect, it, vi } from 'vitest';
import { withUprightPhoto } from './upright-photos.ts';

const ORIGIN = 'https://cloud.test';

/** A red picture of 40 × 20 pixels, blue in its upper left corner, with the colour profile of a phone. */
const picture = (orientation = 1) =>
  sharp({ create: { width: 40, height: 20, channels: 3, background: 'red' } })
    .composite([{ input: { create: { width: 10, height: 10, channels: 3, background: 'blue' } }, left: 0, top: 0 }])
    .withMetadata({ orientation, icc: 'p3' });

async function upload(content: BlobPart, type: string) {
  const body = new FormData();
  body.set('file', new File([content], '手机.jpg', { type }));
  body.set('originalName', '阿云');
  const request = new Request(`${ORIGIN}/api/upload-image`, { method: 'POST', body });
  const sent = await withUprightPhoto(request, ORIGIN);
  const form = await sent.formData();
  expect(form.get('originalName')).toBe('阿云');
  return { isSame: sent === request, file: form.get('file') as File };
}

// The last two columns are the upright width and a point inside the blue corner after turning.
// Mark 6 turns 40 × 20 into 20 × 40 and moves the blue square from the upper left to the upper
// right, around 15, 5.
it.each([
  ['jpeg', 6, 20, { left: 15, top: 5 }],
  ['jpeg', 3, 40, { left: 35, top: 15 }],
  ['png', 8, 20, { left: 5, top: 35 }],
] as const)('sends a %s photo with the mark %i upright, in its own colours', async (format, orientation, width, corner) => {
  const stored = await picture(orientation).toFormat(format).toBuffer();
  const { file } = await upload(new Uint8Array(stored), `image/${format}`);
  const sent = await file.arrayBuffer();
  const { icc, ...metadata } = await sharp(sent).metadata();
  expect([file.name, metadata.format, metadata.orientation, metadata.width]).toEqual(['手机.jpg', format, 1, width]);
  expect(icc).toEqual((await sharp(stored).metadata()).icc);
  const colourAt = async (bytes: ArrayBuffer | Buffer, place: { left: number; top: number }) => {
    const pixel = sharp(bytes).extract({ ...place, width: 1, height: 1 });
    // Encoding a JPEG again shifts colours slightly. In steps of 16, 250 and 254 both become 16
    // and count as equal.
    return [...(await pixel.raw().toBuffer())].map(value => Math.round(value / 16));
  };
  // Sharp ignores the mark here, so 5, 5 is the blue corner as stored.
  expect(await colourAt(sent, corner)).toEqual(await colourAt(stored, { left: 5, top: 5 }));
});

it.each([
  ['an upright JPEG', 'image/jpeg', () => picture().jpeg().toBuffer()],
  ['a WebP', 'image/webp', () => picture(6).webp().toBuffer()],
  ['a turned photo that breaks off', 'image/jpeg', async () => (await picture(6).jpeg().toBuffer()).subarray(0, -200)],
  ['a broken file', 'image/jpeg', async () => Buffer.from('broken')],
])('sends %s as it is', async (_, type, make) => {
  const stored = new Uint8Array(await make());
  // The photo that breaks off passes the check of its mark, which is near the beginning, and fails
  // only when it is drawn.
  const { isSame, file } = await upload(stored, type);
  expect([isSame, new Uint8Array(await file.arrayBuffer())]).toEqual([true, stored]);
});

it('sends a huge photo upright, but smaller', async () => {
  // Upright, this is 4 × 8192. Halved to fit 4096, it becomes 2 × 4096.
  const stored = await sharp({ create: { width: 8192, height: 4, channels: 3, background: 'red' } })
    .withMetadata({ orientation: 6 })
    .jpeg()
    .toBuffer();
  const { width, height } = await sharp(await (await upload(new Uint8Array(stored), 'image/jpeg')).file.arrayBuffer()).metadata();
  expect([width, height]).toEqual([2, 4096]);
});

it('sends a photo as it is if the photos before it have taken too long', async () => {
  const stored = new Uint8Array(await picture(6).jpeg().toBuffer());
  let time = Date.now();
  // Each look at the clock costs 30 s. The deadline is 20 s after the first look, so it has passed
  // by the next one, in `drawUpright`.
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => (time += 30_000));
  const { isSame } = await upload(stored, 'image/jpeg');
  clock.mockRestore();
  expect(isSame).toBe(true);
});

it('reads only the beginning of a large upload', async () => {
  const photo = await picture().jpeg().toBuffer();
  const parts = [Buffer.from('--x\r\nContent-Disposition: form-data; name="file"\r\n\r\n'), photo];
  let read = 0;
  const body = new ReadableStream<Uint8Array>({
    // After the two parts come 98 blocks of 100,000 bytes. About 11 of them fill the 1 MiB that
    // `headOf` collects, so far fewer than 100 pulls are needed.
    pull: sink => (++read > 100 ? sink.close() : sink.enqueue(parts.shift() ?? Buffer.alloc(100_000))),
  });
  const headers = { 'Content-Type': 'multipart/form-data; boundary=x' };
  const init = { method: 'POST', headers, body, duplex: 'half' } as RequestInit;
  const sent = await withUprightPhoto(new Request(`${ORIGIN}/api/upload-image`, init), ORIGIN);
  expect(read).toBeLessThan(20);
  // The blocks read for the check must still be sent with the rest, 9.8 million bytes in all.
  expect((await sent.arrayBuffer()).byteLength).toBeGreaterThan(9_000_000);
});
