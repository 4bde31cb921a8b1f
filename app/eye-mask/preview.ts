// Lets an operator try a masking mode on a picture of their own. The picture never leaves the machine.
import { userMessageOf } from '../road/user-message.ts';
import { readBounded } from '../rules/bytes.ts';
import { urlOf } from '../rules/cloud-paths.ts';
import { MASK_MODES, MAX_BYTES, VERSION } from '../rules/eye-mask.ts';
import { Failure, refuse } from '../rules/failure.ts';
import { processImage } from './processor.ts';

/**
 * The form also carries boundaries, part headers and the mode, so it may be 64 KiB larger than the
 * picture.
 */
const MAX_FORM_BYTES = MAX_BYTES + 64 * 1024;

/**
 * Gives undefined for a body that can't be parsed as a form, which `masked` reports like a missing
 * picture.
 */
async function formOf({ body, headers }: Request): Promise<FormData | undefined> {
  const tooLarge = () => new Failure('图片超过服务器 300 MiB 传输容量');
  // A declared length that is too large is refused before any byte is read. A missing header
  // counts as 0 and passes, so the read below applies the limit again to the real bytes.
  if (Number(headers.get('content-length')) > MAX_FORM_BYTES) throw tooLarge();
  const bytes = body && (await readBounded(body, MAX_FORM_BYTES, tooLarge));
  // The request's headers are passed along because Content-Type holds the boundary that separates
  // the form's parts.
  return new Response(bytes, { headers }).formData().catch(() => undefined);
}

async function masked(request: Request): Promise<Response> {
  const form = await formOf(request);
  const file = form?.get('file');
  // A plain text field arrives as a string, and a file field left blank has size 0. The picture
  // has its own limit, since the form's limit is slightly larger.
  if (!file || typeof file === 'string' || !file.size || file.size > MAX_BYTES) {
    throw new Failure('请选择有效的 JPG、PNG 或 WEBP 图片（服务器传输容量为 300 MiB）');
  }
  // The request's signal lets an aborted request stop the work. A missing or empty mode becomes
  // 'classic', while an unknown one is refused by the processor.
  const result = await processImage(
    new Uint8Array(await file.arrayBuffer()),
    request.signal,
    String(form?.get('mode') || 'classic'),
  );
  return new Response(result.bytes as Uint8Array<ArrayBuffer>, {
    headers: {
      'Content-Type': result.mimeType || file.type || 'application/octet-stream',
      'Cache-Control': 'no-store',
      'X-Local-Face-Count': String(result.faces),
      'X-Local-Eye-Mask': result.changed ? 'processed' : 'no_face',
    },
  });
}

/** Returns undefined for requests that aren't about the preview. */
export async function localEyeMaskPreview(request: Request, origin: string): Promise<Response | undefined> {
  const url = urlOf(request);
  if (url.origin !== origin || url.pathname !== '/api/desktop/eye-mask-preview') return undefined;
  // Tells the page which modes it can offer, without processing anything.
  if (request.method === 'GET') return Response.json({ ok: true, localOnly: true, version: VERSION, modes: MASK_MODES });
  if (request.method !== 'POST') return new Response(null, { status: 405 });
  // The catch also covers errors from reading the form, so a failed preview gets a 422 reply.
  return masked(request).catch(error => refuse(422, userMessageOf(error)));
}
