/*
 * Runs the update transport against exchanges that answer from memory, to check how it passes on
 * redirects, broken bodies and cancelled requests.
 */
import { expect, it } from 'vitest';
import type { Fetch } from '../../road/fetch.ts';
import { createUpdateTransport } from './update-transport.ts';

const get = (exchange: Fetch, signal?: AbortSignal) =>
  createUpdateTransport({ exchange })(new Request('https://cloud.test/releases/a.exe', { signal }));

it('returns a redirect without reading its body', async () => {
  let left = false;
  const body = new ReadableStream({ cancel: () => void (left = true) });
  const reply = await get(async () => new Response(body, { status: 302, headers: { Location: '../b.exe' } }));
  expect([reply.status, reply.headers.get('location'), reply.body, left]).toEqual([302, 'https://cloud.test/b.exe', null, true]);
});

it('reads only as fast as its reader, and distinguishes a broken connection from a cancelled request', async () => {
  let pieces = 0;
  const broken = () =>
    new ReadableStream<Uint8Array>({
      // Pulls 1 to 3 give 8 bytes each and pull 4 fails. Both streams share the count, so the
      // second one starts at 5 and fails at once.
      pull: sink => (++pieces < 4 ? sink.enqueue(new Uint8Array(8)) : sink.error(new Error('ERR_CONNECTION_RESET'))),
    });
  const reply = await get(async () => new Response(broken()));
  await new Promise(done => setTimeout(done, 5));
  // The source fills its own queue with one piece before anyone reads. A second piece would mean
  // that the transport reads ahead.
  expect(pieces).toBe(1);
  await expect(reply.arrayBuffer()).rejects.toThrow('更新下载连接中断');

  const caller = new AbortController();
  const second = await get(async () => new Response(broken()), caller.signal);
  caller.abort(new Error('enough'));
  // The body is broken here as well, but the reason of the abort takes precedence over the
  // connection error.
  await expect(second.arrayBuffer()).rejects.toThrow('enough');
});
