/*
 * Checks how the owner of the session is worked out from the replies to authentication requests.
 * Each test sends requests through `owner.fetch`, holds their replies back and then answers them
 * in a chosen order, because a late reply must not undo newer knowledge. `getOwner` gives the
 * current name or an empty text, `getRevision` counts changes, and `isUnsettled` tells whether
 * another session check is needed.
 */
import { describe, expect, it } from 'vitest';
import { createAuthOwner } from './account-owner.ts';

const ORIGIN = 'https://cloud.test';
const named = (username: string) => Response.json({ ok: true, authenticated: true, user: { username } });
const signedOut = (status = 200) => Response.json({ ok: true, authenticated: false }, { status });

/** Sends requests whose replies the test gives later, in any order. */
function setUp() {
  const owner = createAuthOwner(ORIGIN);
  const send = (method: string, path: string) => {
    // Filled when `owner.fetch` calls the sender. That has to happen at once, because many tests
    // answer right after sending; otherwise the reply would never settle and the test would hang.
    let settle: { resolve(reply: Response): void; reject(error: Error): void } | undefined;
    const reply = owner.fetch(
      new Request(new URL(path, ORIGIN), { method }),
      () => new Promise((resolve, reject) => (settle = { resolve, reject })),
    );
    return {
      reply,
      answer: async (input: Response | Error) => {
        if (input instanceof Error) settle?.reject(input);
        else settle?.resolve(input);
        // Waits until the owner has dealt with the reply. A lost connection rejects here, which
        // some cases intend.
        await reply.catch(() => {});
        return owner.getOwner();
      },
    };
  };
  return { owner, send, probe: () => send('GET', '/auth/me'), post: (name: string) => send('POST', `/auth/${name}`) };
}

describe('account owner', () => {
  it('never brings back the account that a sign-in replaced', async () => {
    const { owner, probe, post } = setUp();
    expect(await probe().answer(named('first'))).toBe('first');
    const before = owner.getRevision();
    const early = probe();
    const login = post('login');
    // The old name is gone as soon as the sign-in is sent, before its reply.
    expect(owner.getOwner()).toBe('');
    const during = probe();
    expect(await early.answer(named('first'))).toBe('');
    expect(await login.answer(named(' second '))).toBe(' second ');
    // This check started during the sign-in, so its reply may still describe the old session and
    // is ignored.
    expect(await during.answer(named('first'))).toBe(' second ');
    // The owner changed twice, from `first` to empty and then to ` second `. The two outdated
    // replies must add nothing.
    expect(owner.getRevision()).toBe(before + 2);
  });

  // Only a clear statement that nobody is signed in removes the name. Unusable replies leave it
  // alone.
  it.each([
    ['a server error', () => new Response('busy', { status: 503 }), 'first'],
    ['a lost connection', () => new Error('ERR_CONNECTION_RESET'), 'first'],
    ['a blank name', () => named('  '), 'first'],
    ['a session that ended', () => signedOut(401), ''],
  ])('knows who is signed in after a session check with %s', async (_, input, expected) => {
    const { probe } = setUp();
    await probe().answer(named('first'));
    expect(await probe().answer(input())).toBe(expected);
  });

  it('believes the check that was started last', async () => {
    const { probe } = setUp();
    const [older, newer] = [probe(), probe()];
    expect(await newer.answer(named('newer'))).toBe('newer');
    expect(await older.answer(named('older'))).toBe('newer');
  });

  it('stays signed out after a sign-out, whatever its reply says', async () => {
    const { owner, probe, post } = setUp();
    await probe().answer(named('first'));
    // The reply names an account on purpose, and the owner must stay empty all the same.
    expect(await post('logout').answer(named('first'))).toBe('');
    expect(owner.isUnsettled()).toBe(false);
  });

  it.each([
    ['a refused password', () => Response.json({ ok: false, error: '密码错误' }, { status: 400 }), true],
    ['a lost connection', () => new Error('ERR_CONNECTION_RESET'), true],
    ['a reply that names the account', () => named('first'), false],
    ['a reply that says signed out', () => signedOut(401), false],
  ])('knows whether a new session check is needed after %s', async (_, input, expected) => {
    const { owner, probe, post } = setUp();
    await post('change-password').answer(input());
    expect(owner.isUnsettled()).toBe(expected);
    // A failed check tells nothing new, so the answer must be the same as before it.
    await probe().answer(new Response('busy', { status: 503 }));
    expect(owner.isUnsettled()).toBe(expected);
    await probe().answer(named('first'));
    expect(owner.isUnsettled()).toBe(false);
  });

  it('keeps the reply readable, and ignores a request to another server or with another method', async () => {
    const { owner, send, probe } = setUp();
    const check = probe();
    await check.answer(named('first'));
    // The owner has already looked into this reply, yet the caller must still be able to read its
    // body.
    expect(await (await check.reply).json()).toMatchObject({ user: { username: 'first' } });
    await send('GET', 'https://elsewhere.test/auth/me').answer(named('other'));
    await send('POST', '/auth/me').answer(named('other'));
    expect(owner.getOwner()).toBe('first');
  });
});
