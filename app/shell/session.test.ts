import { expect, it } from 'vitest';
import { createSession } from './session.ts';

const ORIGIN = 'https://cloud.test';

it.each([
  ['POST', 'same-origin', 200],
  ['POST', 'cross-site', 403],
  ['DELETE', 'same-site', 403],
  ['GET', 'cross-site', 200],
])('%s to a cloud route from %s gets %i', async (method, site, status) => {
  const session = createSession({ origin: ORIGIN, title: '', icon: '' });
  session.handle(async () => new Response());
  const request = new Request(`${ORIGIN}/api/derodo/v1/videos`, { method, headers: { 'Sec-Fetch-Site': site } });
  expect((await session.answer(request)).status).toBe(status);
});
