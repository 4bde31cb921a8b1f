/*
 * Connects plain sockets to a real listener and proxy on the loopback address. One socket waits
 * for its 200 before the crowd arrives: by then `admit` has taken it out of the count. Otherwise
 * it would be the oldest and destroyed first.
 */
import { once } from 'node:events';
import { connect } from 'node:net';
import { expect, it } from 'vitest';
import { listenForProxy, MAX_UNVERIFIED_CONNECTIONS } from './proxy-listener.ts';
import { openProxy } from './proxy.ts';

it('limits the number of connections without the credential, but not of those with it', async () => {
  const listener = await listenForProxy();
  const proxy = openProxy(listener, { answer: async () => new Response(), onForgotten: () => {} });
  proxy.release();
  const open = () =>
    connect(listener.port, '127.0.0.1')
      .on('error', () => {})
      .resume();
  const browser = open();
  const credential = btoa(`${proxy.credential.username}:${proxy.credential.password}`);
  browser.write(`CONNECT cloud.test:443 HTTP/1.1\r\nHost: cloud.test:443\r\nProxy-Authorization: Basic ${credential}\r\n\r\n`);
  expect(String(await once(browser, 'data'))).toContain('200');

  // Of these 192 connections, each one beyond the 64th makes the listener destroy the oldest, so
  // 128 close and 64 stay.
  const strangers = Array.from({ length: 3 * MAX_UNVERIFIED_CONNECTIONS }, open);
  await expect
    .poll(() => strangers.filter(socket => !socket.closed).length, { timeout: 20_000 })
    .toBe(MAX_UNVERIFIED_CONNECTIONS);
  expect(browser.closed).toBe(false);
  for (const socket of [browser, ...strangers]) socket.destroy();
});
