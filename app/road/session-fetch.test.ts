/*
 * Drives the cookie-keeping fetch and the saving of sessions against a real `CookieJar` whose file
 * lies in a temporary folder. A request goes through `session.fetch` to the fetch from `setUp`,
 * which adds cookies, follows redirects and ends in a function that answers in place of the
 * network. Cookies from the reply land in the jar shared by both layers, and the outer layer then
 * writes that jar to disk. Opening a second jar on the same file shows what the next start of the
 * program would find.
 */
import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { CookieJar } from './cookies.ts';
import type { Fetch } from './fetch.ts';
import { createSessionNetworkFetch, installSessionPersistence } from './session-fetch.ts';

const ORIGIN = 'https://cloud.test';
let folder = '';
// The folder is new for each test, so a session saved by one test can't sign in the next.
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'session-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/**
 * Base64 has no key, so a later jar can read what an earlier one wrote, and it still keeps the
 * plain word `secret` out of the file.
 */
const protection = {
  keptBy: 'file' as const,
  seal: (text: string) => Buffer.from(text).toString('base64'),
  unseal: (sealed: string) => Buffer.from(sealed, 'base64').toString(),
};
const open = () => CookieJar.open({ file: join(folder, 'session'), origin: ORIGIN, protection });

/** A client whose requests the test answers itself; `asked` lists them. */
async function setUp(answer: (request: Request) => Response) {
  const cookies = await open();
  const asked: { url: string; method: string; headers: Record<string, string> }[] = [];
  // Records requests at the last step, after cookies are added and headers removed. `Headers`
  // lists its names in lower case, which is why the tests look for `cookie` and `authorization`.
  const wire: Fetch = async request => {
    asked.push({ url: request.url, method: request.method, headers: Object.fromEntries(request.headers) });
    return answer(request);
  };
  return { cookies, asked, fetch: createSessionNetworkFetch({ cookies }, wire) };
}

const withCookies = (...values: string[]) => {
  const reply = Response.json({ ok: true });
  // `append` keeps each cookie in a header of its own. With `set`, the last value would replace
  // the others.
  for (const value of values) reply.headers.append('Set-Cookie', value);
  return reply;
};

describe('the session', () => {
  it('is on disk, encrypted, as soon as a sign-in or sign-out has been answered', async () => {
    // `sid` has a `Max-Age` and so outlives the run. `tab` has none: it is sent during this run
    // but must be missing from a jar opened later.
    const replies: Record<string, Response> = {
      '/auth/login': withCookies('sid=secret; Path=/; Max-Age=1000; HttpOnly; Secure', 'tab=1; Path=/'),
      '/auth/logout': withCookies('sid=; Path=/; Max-Age=0'),
    };
    const { cookies, fetch, asked } = await setUp(request => replies[new URL(request.url).pathname] ?? withCookies());
    // `holdQuit` does nothing here, so whatever reaches the disk was saved by `session.fetch`
    // after a request, not at the end of the program.
    const session = installSessionPersistence({ app: { holdQuit: () => {} }, session: { cookies }, origin: ORIGIN });

    const reply = await session.fetch(new Request(`${ORIGIN}/auth/login`, { method: 'POST' }), fetch);
    expect(reply.headers.get('set-cookie')).toBeNull();
    // The next start finds the session, but nothing that was meant for this run only.
    expect((await open()).header(new URL(ORIGIN))).toBe('sid=secret');
    expect(await readFile(join(folder, 'session'), 'utf8')).not.toContain('secret');
    // The mask removes the file type from the mode. What remains, 0o600, lets only the owner read
    // and write. Windows doesn't report such permissions.
    if (process.platform !== 'win32') expect((await stat(join(folder, 'session'))).mode & 0o777).toBe(0o600);

    // A page can't send cookies of its own instead.
    await fetch(new Request(`${ORIGIN}/api/user/tasks`, { headers: { Cookie: 'sid=other' } }));
    expect(asked.at(-1)?.headers.cookie).toBe('sid=secret; tab=1');
    await fetch(new Request(`${ORIGIN}/desktop-updates/manifest.json`, { credentials: 'omit' }));
    expect(asked.at(-1)?.headers.cookie).toBeUndefined();
    const headers = { Authorization: 'Bearer key' };
    await fetch(new Request(`${ORIGIN}/v1/balance`, { headers }));
    expect(asked.at(-1)?.headers).toEqual({ authorization: 'Bearer key' });
    // The same key outside `/v1/` doesn't make a request anonymous: `hasOwnKey` needs both the
    // header and the path.
    await fetch(new Request(`${ORIGIN}/api/user/tasks`, { headers }));
    expect(asked.at(-1)?.headers.cookie).toBe('sid=secret; tab=1');

    await session.fetch(new Request(`${ORIGIN}/auth/logout`, { method: 'POST' }), fetch);
    expect((await open()).header(new URL(ORIGIN))).toBeNull();
  });

  it('is kept on disk while a start without the key store uses another session', async () => {
    // Acts as one start of the program. The key's name is written before the sealed text, so
    // `unseal` can reject text from a start with another key, as a real key store would.
    const start = async (key: string, refused = false) => {
      const seal = (text: string) => `${key} ${protection.seal(text)}`;
      const unseal = (sealed: string) => {
        if (!sealed.startsWith(key)) throw new Error('sealed with another key');
        return protection.unseal(sealed.slice(key.length + 1));
      };
      const options = { file: join(folder, 'session'), origin: ORIGIN, protection: { ...protection, refused, seal, unseal } };
      const cookies = await CookieJar.open(options);
      const session = installSessionPersistence({ app: { holdQuit: () => {} }, session: { cookies }, origin: ORIGIN });
      const post = (path: string, set: string) => {
        const fetch = createSessionNetworkFetch({ cookies }, async () => withCookies(set));
        return session.fetch(new Request(ORIGIN + path, { method: 'POST' }), fetch);
      };
      // `cookie` is read here, before any sign-in, so it shows what this start found on disk.
      return {
        cookie: cookies.header(new URL(ORIGIN)),
        signIn: (name: string) => post('/auth/login', `sid=${name}; Path=/; Max-Age=1000`),
        signOut: () => post('/auth/logout', 'sid=; Path=/; Max-Age=0'),
      };
    };
    await (await start('system')).signIn('first');
    await (await start('file', true)).signIn('second');
    // The second sign-in has not replaced the session that it couldn't unseal.
    expect((await start('system')).cookie).toBe('sid=first');
    const closed = await start('file', true);
    expect(closed.cookie).toBe('sid=second');
    // A sign-out must end both sessions, including the one this start can't read. Otherwise, the
    // next start with the other key would be signed in again.
    await closed.signOut();
    expect([(await start('system')).cookie, (await start('file', true)).cookie]).toEqual([null, null]);

    await (await start('file', true)).signIn('second');
    await (await start('system')).signIn('first');
    await (await start('system')).signOut();
    expect(await readdir(folder)).toEqual([]);
  });

  it('passes on the reply when the disk fails, and treats a damaged file as no session', async () => {
    const { cookies, fetch } = await setUp(() => withCookies('sid=1; Max-Age=1000'));
    // The jar from `setUp` is already open, so only the `open()` below reads this text. Node
    // decodes it as base64 without an error, so the jar gets nonsense rather than an exception.
    await writeFile(join(folder, 'session'), 'damaged');
    // `tried` catches this rejection and logs a warning, so the sign-in still gets its status 200.
    cookies.flush = () => Promise.reject(new Error('disk full'));
    const session = installSessionPersistence({ app: { holdQuit: () => {} }, session: { cookies }, origin: ORIGIN });
    expect((await session.fetch(new Request(`${ORIGIN}/auth/login`, { method: 'POST' }), fetch)).status).toBe(200);
    expect((await open()).header(new URL(ORIGIN))).toBeNull();
  });

  it.each([
    ['sid=1', `${ORIGIN}/auth/login`, `${ORIGIN}/auth/me`, 'sid=1'],
    ['sid=1', `${ORIGIN}/auth/login`, `${ORIGIN}/authors`, null],
    ['sid=1; Path=/', `${ORIGIN}/auth/login`, 'http://cloud.test/', 'sid=1'],
    ['sid=1; Path=/; Secure', `${ORIGIN}/auth/login`, 'http://cloud.test/', null],
    ['sid=1; Path=/', `${ORIGIN}/`, 'https://media.cloud.test/', null],
    ['sid=1; Path=/; Domain=cloud.test', `${ORIGIN}/`, 'https://media.cloud.test/', 'sid=1'],
    ['sid=1; Path=/; Domain=test', `${ORIGIN}/`, `${ORIGIN}/`, null],
    ['sid=1; Path=/; Domain=cloud.test', 'https://media.cloud.test/', `${ORIGIN}/`, null],
    ['sid=1; Path=/; Expires=Thu, 01 Jan 1970 00:00:00 GMT', `${ORIGIN}/`, `${ORIGIN}/`, null],
  ])('the cookie "%s" from %s is sent to %s as %s', async (value, from, to, expected) => {
    // Without a `Path`, the cookie from `/auth/login` belongs to `/auth`: it matches `/auth/me`,
    // but not `/authors`, which merely begins with the same letters.
    const cookies = await open();
    cookies.take(new URL(from), [value]);
    expect(cookies.header(new URL(to))).toBe(expected);
  });
});

describe('redirects', () => {
  const leading =
    (to: string, status = 302) =>
    (request: Request) =>
      request.url === `${ORIGIN}/from` ? new Response('gone', { status, headers: { Location: to } }) : new Response('there');
  // Of these, only `Range` is in `CROSS_HOST_HEADERS`.
  const headers = { Range: 'bytes=0-9', Authorization: 'Bearer key', 'X-Client-Machine': 'linux-1' };

  it('send another host only the headers that ask for the file', async () => {
    const { cookies, asked, fetch } = await setUp(leading('https://elsewhere.test/file'));
    cookies.take(new URL(ORIGIN), ['sid=1; Path=/']);
    expect(await (await fetch(new Request(`${ORIGIN}/from`, { headers }))).text()).toBe('there');
    expect(asked.at(-1)).toMatchObject({ url: 'https://elsewhere.test/file', headers: { range: 'bytes=0-9' } });
    // `toMatchObject` ignores additional headers, so the names are compared on their own.
    expect(Object.keys(asked.at(-1)!.headers)).toEqual(['range']);
  });

  it.each(['GET', 'HEAD', 'POST'])('are returned, not followed, when a %s request asks for that', async method => {
    const { asked, fetch } = await setUp(leading('/to'));
    const reply = await fetch(new Request(`${ORIGIN}/from`, { method, redirect: 'manual' }));
    // The relative `/to` comes back as a full address, and the body `gone` has been dropped.
    expect([reply.status, reply.headers.get('location'), reply.body, asked.length]).toEqual([302, `${ORIGIN}/to`, null, 1]);
  });

  it.each([
    [303, 'GET', 200],
    // The body of the submission would have to be sent again, so the caller gets the redirect.
    [307, 'POST', 307],
  ])('that answer a submission with status %i end with a %s request and status %i', async (status, method, expected) => {
    const { asked, fetch } = await setUp(leading('/to', status));
    const reply = await fetch(new Request(`${ORIGIN}/from`, { method: 'POST', body: '{}' }));
    // After a 307, nothing further is sent, so the last request is still the submission to
    // `/from`.
    expect([asked.at(-1)?.method, reply.status]).toEqual([method, expected]);
  });

  it("from another host reach the cloud without the session's cookies, and never lead to plain http", async () => {
    const { cookies, asked, fetch } = await setUp(request => {
      const to = new URL(request.url).searchParams.get('to');
      return to ? Response.redirect(to) : withCookies('sid=2; Path=/');
    });
    cookies.take(new URL(ORIGIN), ['sid=1; Path=/']);
    await fetch(new Request(`https://elsewhere.test/a.png?to=${ORIGIN}/api/user/tasks`));
    expect(asked.at(-1)).toEqual({ url: `${ORIGIN}/api/user/tasks`, method: 'GET', headers: {} });
    // An anonymous reply can't change the jar either: its `sid=2` was dropped.
    expect(cookies.header(new URL(ORIGIN))).toBe('sid=1');
    await expect(fetch(new Request('https://elsewhere.test/a.png?to=http://127.0.0.1/'))).rejects.toThrow('ERR_UNSAFE_REDIRECT');
    // Two requests belong to the first chain and one to the second, whose plain http target was
    // never asked.
    expect(asked).toHaveLength(3);
  });

  it('are not followed forever', async () => {
    // Each reply leads back to the same address. The error comes with the 21st reply, after 20
    // redirects have been followed.
    const { fetch } = await setUp(request => new Response(null, { status: 302, headers: { Location: request.url } }));
    await expect(fetch(new Request(`${ORIGIN}/from`))).rejects.toThrow('ERR_TOO_MANY_REDIRECTS');
  });
});
