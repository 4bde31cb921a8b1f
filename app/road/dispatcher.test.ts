/*
 * Sends requests through the dispatcher, the page file server and the network layer joined
 * together, and checks what reaches the cloud and what comes back. The cloud is a function that
 * the test supplies. `asked` records the requests that get as far as it, so a length of 0 proves
 * that a request was stopped on the way. The library, diagnostics and eye mask layers are small
 * replacements, while the account owner and the updater are the real classes. Rechecks run on real
 * timers with a pause of 20 ms, so tests wait for their effect.
 */
import { describe, expect, it, vi } from 'vitest';
import { AppUpdates } from '../updates/installer/app-updates.ts';
import { createAuthOwner } from './account-owner.ts';
import { createDispatcher, createNetworkFetch, type DispatcherOptions } from './dispatcher.ts';
import { createAssetHandler } from './page-files.ts';

const ORIGIN = 'https://cloud.test';
/**
 * Resolving to undefined means that the layer leaves the request to the next one.
 */
const none = async () => undefined;

/**
 * Entries in `more` replace whole options. A test that passes its own `library` must therefore
 * bring `results` too, and the returned `results` spies then see nothing.
 */
function setUp(cloud: (request: Request) => Response, more: Partial<DispatcherOptions> = {}) {
  const asked: Request[] = [];
  const networkFetch = createNetworkFetch({
    origin: ORIGIN,
    // Being async, this turns an error thrown by `cloud` into a rejected promise, like a broken
    // connection. The request is recorded first, so a failed one counts too.
    upstreamNetworkFetch: async request => {
      asked.push(request);
      return cloud(request);
    },
  });
  const accountOwner = createAuthOwner(ORIGIN);
  const updates = new AppUpdates({
    directory: '',
    origin: ORIGIN,
    currentVersion: '1.2.166',
    enabled: false,
    fetcher: async () => new Response(),
    restart: async () => {},
  });
  const results = { observe: vi.fn(async () => {}), recover: vi.fn(async () => {}) };
  const { dispatchRequest, assetNetworkFetch } = createDispatcher({
    origin: ORIGIN,
    networkFetch,
    accountOwner,
    updates,
    diagnostics: { recordPreparation: () => ({ ok: false, diagnosticId: 'N1' }) },
    invitations: { prepare: async request => request },
    eyeMaskPreview: none,
    eyeMaskSettings: none,
    localEyeMask: none,
    library: { handle: none, prepare: async request => request, results },
    // The dispatcher and the page file server need each other. The handler is looked up at each
    // request, so `pages` can be assigned further down.
    getAssetHandler: () => pages,
    recheckMs: 20,
    ...more,
  });
  const pages = createAssetHandler({ root: '.', origin: ORIGIN, networkFetch: assetNetworkFetch });
  const send = (method: string, path: string, headers = {}) => dispatchRequest(new Request(ORIGIN + path, { method, headers }));
  return { asked, accountOwner, updates, results, send };
}

const me = () => Response.json({ ok: true, authenticated: true, user: { username: 'anna' } });

describe('the dispatcher', () => {
  // An urgent release blocks paid requests at once, a required one only when `readyVersion` is
  // set: with '' the request gets 200, with '1.3.0' it gets 426. Reads pass in all three cases.
  it.each([
    ['urgent', '', 426, 200],
    ['required', '', 200, 200],
    ['required', '1.3.0', 426, 200],
  ])('release %s, ready version "%s": a paid request gets %i, a read gets %i', async (updateMode, readyVersion, paid, read) => {
    const { asked, updates, results, send } = setUp(() => Response.json({ ok: true }));
    Object.assign(updates, { release: { version: '1.3.0', updateMode }, readyVersion });
    const reply = await send('POST', '/api/derodo/v1/videos');
    expect(reply.status).toBe(paid);
    if (paid === 426) {
      expect(await reply.json()).toMatchObject({
        code: 'client_update_required',
        video_submitted: false,
        requiredVersion: '1.3.0',
      });
      // The refusal comes before the page file server is called, so there is neither a request to
      // the cloud nor a reply to observe.
      expect([asked.length, results.observe.mock.calls.length]).toEqual([0, 0]);
    }
    expect((await send('GET', '/api/derodo/v1/videos')).status).toBe(read);
  });

  it('replaces the client and machine headers that a page has set', async () => {
    const { asked, send } = setUp(() => new Response('ok'));
    const claimed = {
      'X-Davedu-Updater': '1',
      'X-Davedu-Update-Ready': '9.9.9',
      'X-Client-Machine': 'mine',
      'X-Davedu-Client': 'mine',
    };
    await send('GET', '/api/user/tasks', claimed);
    const { headers } = asked[0]!;
    expect([headers.get('x-davedu-updater'), headers.get('x-davedu-update-ready'), headers.get('x-davedu-client')]).toEqual([
      null,
      null,
      'desktop',
    ]);
    // The identifier depends on the computer, so only its form is checked.
    expect(headers.get('x-client-machine')).toMatch(/^(?:win|mac|linux)-[0-9a-f]{64}$/);
  });

  // Only a paid request gets the 422 with the body from the diagnostics. For others the dispatcher
  // throws the error on, and the page file server turns it into a 503.
  it.each([
    ['/api/derodo/v1/videos', 422, { diagnosticId: 'N1' }],
    ['/api/image-generation/jobs', 503, { error: '无法连接云端，请检查网络后重试。' }],
  ])('answers a request for %s with %i if it can’t be prepared', async (path, status, body) => {
    const { asked, send } = setUp(() => new Response('ok'), {
      library: {
        handle: none,
        prepare: async () => Promise.reject(new Error('upload failed')),
        results: { observe: async () => {}, recover: async () => {} },
      },
    });
    const reply = await send('POST', path);
    expect([reply.status, await reply.json(), asked.length]).toEqual([status, expect.objectContaining(body), 0]);
  });

  it('saves a late reply for the account that asked, and a failed save changes no reply', async () => {
    const { accountOwner, results, send } = setUp(request =>
      request.url.endsWith('/auth/me') ? me() : Response.json({ ok: true }),
    );
    results.observe.mockRejectedValue(new Error('disk full'));
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    await send('GET', '/auth/me');
    expect(results.recover).toHaveBeenCalledExactlyOnceWith('anna');
    // Deliberately not awaited. `dispatchRequest` reads the owner before its first await, so this
    // request already holds 'anna' when the sign-out starts.
    const late = send('GET', '/api/user/tasks');
    await send('POST', '/auth/logout');
    expect([(await late).status, accountOwner.getOwner()]).toEqual([200, '']);
    expect(results.observe.mock.calls.map(call => (call as unknown[])[2])).toContain('anna');
  });

  it.each([
    ['a mistyped password', 400, () => Response.json({ ok: false, error: '当前密码错误' }, { status: 400 })],
    [
      'a lost reply',
      503,
      () => {
        throw new Error('ERR_CONNECTION_RESET');
      },
    ],
  ])('after %s, asks the cloud who is signed in until it answers', async (_, status, change) => {
    let failures = 2;
    const { asked, accountOwner, results, send } = setUp(request => {
      if (!request.url.endsWith('/auth/me')) return change();
      // The counter is compared before it drops: 2 and 1 give a 503, 0 gives the answer. So the
      // third session check succeeds.
      return failures-- > 0 ? new Response('busy', { status: 503 }) : me();
    });
    expect((await send('POST', '/auth/change-password')).status).toBe(status);
    expect(accountOwner.getOwner()).toBe('');
    await vi.waitFor(() => expect(accountOwner.getOwner()).toBe('anna'));
    expect(results.recover).toHaveBeenLastCalledWith('anna');
    // One password change and three session checks.
    expect(asked.length).toBe(4);
    await send('POST', '/auth/logout');
    // `change` answers the sign-out as well, so that fails too, yet it must not start another
    // round of checks. The wait is longer than two recheck pauses.
    await new Promise(done => setTimeout(done, 50));
    expect(asked.length).toBe(5);
  });
});
