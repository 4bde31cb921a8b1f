/*
 * Checks that a pending credit change survives a retry from the wrong account. The test runs one
 * operation three times against an in-memory cloud, switching accounts by replacing the global
 * fetch, and reads the pending slot after the second and third attempts.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { createCloud } from '../../../cloud/index.ts';
import { client } from '../../../cloud/test-client.ts';
import { pendingSlot, sendOperation, type TeamCreditOperation } from './credit-operation.ts';

afterEach(() => void vi.unstubAllGlobals());

it('an unconfirmed credit change is kept if it is retried while the owner of another team is signed in', async () => {
  const cloud = createCloud({ pace: 'instant' });
  const studio = await client(cloud, 'studio');
  const [{ username, credits }] = (await studio.get('/api/agent/customers')).body.customers;
  const operation: TeamCreditOperation = { id: crypto.randomUUID(), username, mode: 'add', amount: 7 };

  vi.stubGlobal('fetch', studio.fetch);
  cloud.arm('drop-after', { match: { method: 'POST' } });
  await expect(sendOperation('studio', operation, false)).rejects.toThrow();

  // Giving the second account the studio role makes it a team owner too, so it isn't turned away
  // just for being an employee.
  cloud.inside.accounts.accounts.patch('demo', { role: 'studio' });
  vi.stubGlobal('fetch', (await client(cloud, 'demo')).fetch);
  await expect(sendOperation('studio', operation, true)).rejects.toThrow();
  // A rejection alone isn't enough: had the slot been cleared, the owner could no longer finish
  // the operation.
  expect(pendingSlot('studio').read()).toEqual(operation);

  vi.stubGlobal('fetch', studio.fetch);
  // The total rises by 7 and not 14, although the operation was sent more than once.
  expect(await sendOperation('studio', operation, true)).toMatchObject({ credits: credits + 7 });
  expect(pendingSlot('studio').read()).toBeNull();
  await cloud.close();
});
