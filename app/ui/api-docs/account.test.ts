/*
 * Checks that signedInAccount words a 502 with an HTML body as a server problem and a 401 as an
 * expired sign-in.
 */
import { expect, test, vi } from 'vitest';
import { signedInAccount } from './account.ts';

test.each([
  [502, '服务器暂时没有响应'],
  [401, '登录已失效'],
])('if the cloud answers %s, the page says "%s…"', async (status, text) => {
  vi.stubGlobal('fetch', async () => new Response('<html>', { status }));
  await expect(signedInAccount()).rejects.toThrow(text);
});
