/** Tiny media and a cloud that serves them, for the library's tests. */
import type { Fetch } from '../road/fetch.ts';

export const picture = (n: number) => {
  const bytes = Buffer.concat([Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'), Buffer.from(`picture ${n}`)]);
  return { bytes, dataUrl: `data:image/png;base64,${bytes.toString('base64')}` };
};

const box = (type: string, content: string) => {
  const head = Buffer.alloc(8);
  head.writeUInt32BE(8 + Buffer.byteLength(content));
  head.write(type, 4, 'latin1');
  return Buffer.concat([head, Buffer.from(content)]);
};

/** Makes a file that can't be played but counts as a complete video: its boxes fill the file. */
export const video = (n: number) =>
  Buffer.concat([box('ftyp', 'isom0000'), box('moov', 'index'), box('mdat', `video ${n}`.repeat(20))]);

/** Serves these files by their path, and answers 404 for everything else. */
export const testCloud =
  (files: Record<string, Buffer | (() => Response | Promise<Response>)>, asked: string[] = []): Fetch =>
  async request => {
    const { pathname, search } = new URL(request.url);
    asked.push(`${request.method} ${pathname}${search}`);
    const file = files[pathname];
    if (typeof file === 'function') return file();
    if (!file) return Response.json({ ok: false }, { status: 404 });
    return new Response(new Uint8Array(file), { headers: { 'Content-Length': String(file.length) } });
  };
