/*
 * Checks how the admin client deals with balance changes whose outcome is uncertain. Most tests
 * sign in to the demonstration's server through a transport that can alter the reply to an
 * adjustment, then look at what the journal still holds. The last one uses the browser's journal
 * directly, with separate instances in place of tabs.
 */
import { expect, test } from 'vitest';
import { operationId } from '../../kit/one-time.ts';
import { BrowserJournal } from './browser.ts';
import { AdminClient, type BalanceJournal, parseAmount, type Transport } from './client.ts';
import { DEMO_ADMIN, DemoTransport, MemoryStore } from './demo.ts';

type Answer = Awaited<ReturnType<Transport['send']>>;

/** Signs in to the demonstration's server. `change` alters its reply to a balance adjustment. */
async function signedIn(change: (answer: Answer) => Answer = answer => answer, journal: BalanceJournal = new MemoryStore()) {
  const server = new DemoTransport();
  const transport: Transport = {
    setOwner: name => server.setOwner(name),
    // The adjustment still reaches the server; just its reply is replaced on the way back.
    send: async (path, ...rest) =>
      path.endsWith('/adjust') ? change(await server.send(path, ...rest)) : server.send(path, ...rest),
  };
  const client = new AdminClient(transport, journal);
  await client.login(DEMO_ADMIN, '');
  const [user] = await client.users();
  // Every call creates a new operation id, so two prepared operations differ even with equal
  // amounts.
  return { client, prepare: () => client.prepare(user!, 'add', '5', '补充额度', operationId()) };
}

test.each(['0.0000001', '0', '-1', '1e3', '1000000.5'])('refuses the amount %s', text => {
  expect(() => parseAmount(text)).toThrow();
});

// Only a 400 or 422 that plainly says `ok: false` settles the operation as refused. After the
// other replies the money may have moved, so the record must stay. The last case reports a change
// of 4 although 5 was requested.
test.each([
  [400, { ok: false }, false],
  [422, { ok: false }, false],
  [409, { ok: false }, true],
  [500, { ok: false }, true],
  [400, {}, true],
  [200, { ok: true, credits: 1, change: 4 }, true],
])('after status %i with %o, the operation is unfinished: %s', async (status, body, open) => {
  // Keeps the id from the server's real reply, so a mismatched id can't be the reason for a
  // result.
  const { client, prepare } = await signedIn(({ text }) => ({
    status,
    text: JSON.stringify({ id: JSON.parse(text).id, ...body }),
  }));
  await expect(client.submit(prepare())).rejects.toThrow();
  // Reads the operation back from the journal, so the check covers what was recorded and not just
  // the client's memory.
  await client.restorePending();
  expect(client.pending !== null).toBe(open);
});

test('a damaged journal signs the administrator out', async () => {
  const journal = new MemoryStore();
  const { client, prepare } = await signedIn(undefined, journal);
  // Written past the client's own steps: the record is readable, but its id is malformed.
  journal.write({ ...prepare(), id: 'short' });
  await expect(client.restorePending()).rejects.toThrow('未能读取待核对余额记录');
  expect(client.user).toBeNull();
});

test('if two tabs begin an operation at the same time, only one is recorded, and the other tab cannot clear it', async () => {
  const { prepare } = await signedIn();
  const [first, second] = [prepare(), prepare()];
  const writes = await Promise.allSettled([new BrowserJournal().write(first), new BrowserJournal().write(second)]);
  expect(writes.map(write => write.status)).toEqual(['fulfilled', 'rejected']);
  await expect(new BrowserJournal().clear(second)).rejects.toThrow('余额记录已变化');
  // The refused `clear` must have left the first operation's record untouched.
  expect(await new BrowserJournal().read(DEMO_ADMIN)).toEqual(first);
});
