/*
 * Runs the same reads on a `WholeResponse` and on a standard `Response` with equal content, and
 * expects equal outcomes. The platform's class thus sets the expected values, including those for
 * failed reads.
 */
import { expect, it } from 'vitest';
import { WholeResponse, withHeaders } from './whole-response.ts';

/**
 * Starts with a byte order mark, which reading as text or JSON drops but reading as bytes keeps.
 * The non-ASCII key takes more bytes than characters.
 */
const TEXT = '\ufeff{"名":1}';
const INIT = { status: 201, statusText: 'Made', headers: { 'Content-Type': 'application/json', 'Set-Cookie': 'a=b' } };
const streamed = (reply: Response) => new Response(reply.body).text();

it.each<[string, (reply: Response) => unknown]>([
  ['as text', async reply => [reply.bodyUsed, await reply.text(), reply.bodyUsed]],
  ['as JSON', reply => reply.json()],
  ['as bytes', async reply => [[...new Uint8Array(await reply.arrayBuffer())], reply.bodyUsed]],
  ['as a stream', async reply => [await streamed(reply), reply.bodyUsed]],
  ['twice', async reply => [await reply.text(), await reply.text()]],
  ['as a stream after its text', async reply => [await reply.text(), await streamed(reply)]],
  ['after it was cancelled', async reply => [await reply.body?.cancel(), await reply.text()]],
  ['beside a copy', async reply => [await reply.clone().json(), await streamed(reply.clone()), await reply.text()]],
  ['beside a copy of its stream', async reply => [reply.body?.locked, await reply.clone().text(), await reply.text()]],
  ['from a copy that comes too late', async reply => [await reply.text(), await reply.clone().text()]],
  [
    'with other headers',
    async reply => {
      // Removes one header and adds another; the original's headers are listed too, to show that
      // they stay unchanged.
      const changed = withHeaders(reply, { 'Set-Cookie': null, Pragma: 'no-cache' });
      return [changed.status, changed.statusText, [...changed.headers], [...reply.headers], await changed.text()];
    },
  ],
])('a `WholeResponse` can be read like a standard `Response`: %s', async (_, read) => {
  // The inner async function turns a direct throw into a rejection, so both end as the error's
  // name. Messages aren't compared.
  const outcome = async (reply: Response) => (async () => read(reply))().catch((error: Error) => error.name);
  expect(await outcome(new WholeResponse(Buffer.from(TEXT), INIT))).toEqual(await outcome(new Response(TEXT, INIT)));
});
