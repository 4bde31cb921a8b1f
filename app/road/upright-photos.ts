// Phones store upright photos turned, with a mark that says how to show them. Pages heed the mark, but the generation service may
// not: it would make a paid picture from a person lying on their side. So turned photos are drawn upright before the upload.
import { loadSharp } from '../disk/sharp.ts';
import { inClass, urlOf } from '../rules/cloud-paths.ts';
import { serial } from '../rules/queue.ts';
import { copyRequest } from './fetch.ts';

/** The mark is near the beginning of a photo. This much is collected before sending anyway (`wire.ts`), so no upload waits. */
const HEAD_BYTES = 1 << 20;
/** The video page encodes its pictures with the same quality. */
const JPEG_QUALITY = 92;

/** No generated picture is larger than this. Drawing a huge photo smaller takes two seconds instead of twenty. */
const LONGEST_SIDE = 4096;

/** Pages wait 45 s or longer for an upload. A photo that isn't upright after this time is sent as it is. */
const PATIENCE_MS = 20_000;

/** Large photos take much memory, so only one is drawn at a time. */
const oneAtATime = serial();

/** Returns the beginning of the body. The request can still be sent. */
async function headOf(request: Request): Promise<Buffer> {
  const parts: Uint8Array[] = [];
  const reader = (request.clone().body as ReadableStream<Uint8Array>).getReader();
  for (let size = 0; size < HEAD_BYTES; size += parts.at(-1)!.length) {
    const { done, value } = await reader.read();
    if (done) break;
    parts.push(value);
  }
  // Don't wait for this: it ends only when the request itself has been sent.
  reader.cancel().catch(() => {});
  return Buffer.concat(parts);
}

async function isTurned(photo: Uint8Array): Promise<boolean> {
  const sharp = await loadSharp();
  const { orientation = 1, format } = await sharp(photo).metadata();
  // Browsers ignore the mark in a WebP file, so the user has seen that picture as it is stored.
  return orientation !== 1 && format !== 'webp';
}

async function drawUpright(photo: File, deadline: number): Promise<File> {
  const seconds = Math.floor((deadline - Date.now()) / 1000);
  if (seconds < 1) throw new Error('The photos before this one have taken too long');
  const sharp = await loadSharp();
  // Some phones write small faults into their files. Browsers show these photos all the same.
  const picture = sharp(await photo.arrayBuffer(), { failOn: 'error' })
    .timeout({ seconds })
    .autoOrient()
    .resize({ width: LONGEST_SIDE, height: LONGEST_SIDE, fit: 'inside', withoutEnlargement: true });
  // Without its profile, a photo in the wide colours of a phone would look pale.
  const upright = await picture.keepExif().keepIccProfile().jpeg({ quality: JPEG_QUALITY, force: false }).toBuffer();
  return new File([new Uint8Array(upright)], photo.name, { type: photo.type });
}

/** Returns the request to send: the same one if it uploads no turned photo. */
export async function withUprightPhoto(request: Request, origin: string): Promise<Request> {
  if (urlOf(request).origin !== origin || !inClass(request, 'imageUpload')) return request;
  const deadline = Date.now() + PATIENCE_MS;
  try {
    const head = await headOf(request);
    const start = head.indexOf('\r\n\r\n', head.indexOf('name="file"')) + 4;
    if (!(await isTurned(head.subarray(start)))) return request;
    const form = await request.clone().formData();
    form.set('file', await oneAtATime(() => drawUpright(form.get('file') as File, deadline)));
    const headers = new Headers(request.headers);
    // The new form has another boundary and length.
    for (const name of ['content-type', 'content-length']) headers.delete(name);
    return copyRequest(request, { headers, body: form });
  } catch {
    // A picture that can't be read here is sent as it is, too. The cloud says what is wrong with it.
    return request;
  }
}
