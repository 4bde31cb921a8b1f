/*
 * Runs `giveCredential` against a fake page that records its calls, and raises one login prompt to
 * see whether the proxy's password is among them.
 */
import { expect, it } from 'vitest';
import { giveCredential } from './page.ts';
import type { PageProtocol } from './protocol.ts';
import type { LoopbackProxy } from './proxy.ts';

it.each([
  ['Proxy', true],
  ['Server', false],
])('whether a login prompt with the source "%s" gets the password: %s', async (source, given) => {
  const listeners = new Map<string, (event: object) => void>();
  const sent: unknown[] = [];
  const page = {
    // `Map.set` returns the map, which is truthy, so `on` yields the no-op stop function that
    // `giveCredential` calls at the end.
    on: (name: string, listener: (event: object) => void) => listeners.set(name, listener) && (() => {}),
    send: async (...call: unknown[]) => void sent.push(call),
  } as unknown as PageProtocol;
  const proxy = { credential: { username: 'desktop', password: 'secret' } } as LoopbackProxy;
  // The prompt is raised inside `work`, because the listener exists only while that runs.
  await giveCredential(page, proxy, {}, async () =>
    listeners.get('Fetch.authRequired')?.({ requestId: '1', authChallenge: { source } }),
  );
  expect(JSON.stringify(sent)).toContain('Fetch.continueWithAuth');
  expect(JSON.stringify(sent).includes('secret')).toBe(given);
});
