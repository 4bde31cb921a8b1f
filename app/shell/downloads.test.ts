import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { attachmentName, createDownload } from './downloads.ts';

/** A disk that is nearly full may write only a part of the bytes, without an error. */
const writesHalf = vi.hoisted(() => ({ on: false }));
vi.mock('node:fs/promises', async original => {
  const files = await original<typeof import('node:fs/promises')>();
  return {
    ...files,
    async open(path: string, flags: string) {
      const file = await files.open(path, flags);
      const write = file.write.bind(file) as (
        bytes: Uint8Array,
        from: number,
        length: number,
      ) => Promise<{ bytesWritten: number }>;
      const half = (bytes: Uint8Array, from = 0, length = bytes.length - from) => write(bytes, from, Math.ceil(length / 2));
      return writesHalf.on ? Object.assign(file, { write: half }) : file;
    },
  };
});

it.each([
  ['attachment; filename="a.mp4"', 'a.mp4'],
  ['attachment; filename="plain.mp4"; filename*=UTF-8\'\'%E8%A7%86%E9%A2%91.mp4', '视频.mp4'],
  ["attachment; filename=b.mp4; filename*=UTF-8''%zz", 'b.mp4'],
  [`attachment; filename="${Buffer.from('视频.mp4').toString('latin1')}"`, '视频.mp4'],
  ['attachment; filename="caf\xe9.txt"', 'café.txt'],
  ['attachment; filename="a \\"b\\".txt"', 'a "b".txt'],
  ['attachment', ''],
])('reads the name in %s', (header, name) => expect(attachmentName(header)).toBe(name));

const url = 'https://cloud.test/file.bin';
const target = () => {
  const path = join(mkdtempSync(join(tmpdir(), 'download-')), 'file.bin');
  writeFileSync(path, '');
  return path;
};
const failing = (first: string) => {
  const parts = [first];
  return new ReadableStream<Uint8Array>({
    pull(controller) {
      const part = parts.shift();
      if (part) controller.enqueue(Buffer.from(part));
      else controller.error(new Error('connection reset'));
    },
  });
};

it('sends the request again only if the connection ended before any byte was read', async () => {
  const whole = () => new Response('whole file');
  const late = createDownload({ urlChain: [url], reply: new Response(failing('')), again: async () => whole() });
  const path = target();
  expect(await late.save(path)).toBe('completed');
  expect(readFileSync(path, 'utf8')).toBe('whole file');

  const cut = createDownload({ urlChain: [url], reply: new Response(failing('half')), again: async () => whole() });
  expect(await cut.save(target())).toBe('interrupted');
  expect(cut.receivedBytes).toBe(4);
});

it('reports an incomplete file or an error page as interrupted, and a cancelled download as cancelled', async () => {
  const short = new Response('abc', { headers: { 'Content-Length': '10' } });
  expect(await createDownload({ urlChain: [url], reply: short }).save(target())).toBe('interrupted');
  const refused = new Response('not found', { status: 404 });
  expect(await createDownload({ urlChain: [url], reply: refused }).save(target())).toBe('interrupted');

  const endless = new ReadableStream<Uint8Array>({ pull: async controller => controller.enqueue(new Uint8Array(10)) });
  const download = createDownload({ urlChain: [url], reply: new Response(endless) });
  const saving = download.save(target());
  setTimeout(() => download.cancel(), 20);
  expect(await saving).toBe('cancelled');

  const silent = createDownload({ urlChain: [url], reply: new Response(new ReadableStream()) });
  const opening = silent.save(target());
  silent.cancel();
  expect(await opening).toBe('cancelled');
});

it('leaves an empty file if the page stops before it has made the whole file', async () => {
  const page = new AbortController();
  const body = new ReadableStream<Uint8Array>({ pull: async controller => controller.enqueue(new Uint8Array(10)) });
  const path = target();
  const download = createDownload({ urlChain: [], reply: new Response(body), maker: page.signal });
  const saving = download.save(path);
  while (!download.receivedBytes) await new Promise(done => setTimeout(done, 1));
  page.abort();
  expect(await saving).toBe('cancelled');
  expect(readFileSync(path).length).toBe(0);
});

it('writes all bytes, even if the system writes only a part of them at first', async () => {
  writesHalf.on = true;
  const path = target();
  expect(await createDownload({ urlChain: [url], reply: new Response('whole file') }).save(path)).toBe('completed');
  expect(readFileSync(path, 'utf8')).toBe('whole file');
  writesHalf.on = false;
});
