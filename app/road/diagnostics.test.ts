import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { createConnectionDiagnostics, diagnosticOf, networkFailure } from './diagnostics.ts';
import type { Fetch } from './fetch.ts';
import { createRuntimeDiagnostics } from './runtime-health.ts';

const ORIGIN = 'https://cloud.test';
let folder = '';
let file = '';
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'diagnostics-'));
  file = join(folder, 'diagnostics', 'connection-errors.json');
});
afterEach(() => rm(folder, { recursive: true, force: true }));

const read = async (name = file) => JSON.parse(await readFile(name, 'utf8'));
const setUp = (networkFetch: Fetch, more = {}) =>
  createConnectionDiagnostics({ file, origin: ORIGIN, networkFetch, clientVersion: '1.2.166', ...more });
const status =
  (code: number, headers = {}) =>
  async () =>
    Response.json({ ok: false, authenticated: false }, { status: code, headers });

describe('network failures', () => {
  it.each([
    [{ message: 'request failed: ERR_PROXY_CONNECTION_FAILED' }, 'proxy', 'ERR_PROXY_CONNECTION_FAILED'],
    [{ code: 'ERR_CONNECTION_TIMED_OUT' }, 'timeout', 'ERR_CONNECTION_TIMED_OUT'],
    [{ message: 'ERR_DNS_TIMED_OUT' }, 'dns', 'ERR_DNS_TIMED_OUT'],
    [{ message: 'fetch failed', cause: { code: 'ECONNREFUSED' } }, 'connection', 'ECONNREFUSED'],
    [{ name: 'AbortError', message: 'left' }, 'cancelled', 'ABORTED'],
    [{ name: 'TimeoutError' }, 'timeout', 'TIMEOUT'],
    [null, 'unknown', 'UNKNOWN'],
  ])('%o is of the category "%s"', (error, category, code) => expect(networkFailure(error)).toMatchObject({ category, code }));
});

describe('the failure log', () => {
  it.each([
    [404, 'GET', '/api/user/tasks/t-1/content?sig=secret', { route: '/api/user/tasks/:taskId/content', taskId: 't-1' }],
    [500, 'GET', '/api/admin/users/anna', { route: '/api/admin/:resource' }],
    [400, 'POST', '/api/private/anna?key=secret', { route: '/other-cloud-route' }],
    [401, 'GET', '/api/user/tasks', { route: '/api/user/tasks' }],
    [401, 'GET', '/auth/me', null],
    [200, 'GET', '/api/user/tasks', null],
  ])('the log entry for the reply %i to %s %s is %o', async (code, method, path, expected) => {
    const diagnostics = setUp(status(code, { 'cf-ray': 'abc-1' }));
    await diagnostics.fetch(new Request(ORIGIN + path, { method, headers: { Cookie: 'sid=secret' } }));
    await diagnostics.flush();
    const text = await readFile(file, 'utf8').catch(() => '[]');
    expect(text).not.toMatch(/secret|anna/);
    expect(JSON.parse(text)).toMatchObject(
      expected ? [{ ...expected, source: 'http_response', status: code, ray: 'abc-1' }] : [],
    );
  });

  it('gives the error of a lost request the id of its log entry', async () => {
    const cause = Object.assign(new Error('socket of anna@10.0.0.1'), { code: 'ECONNRESET' });
    const diagnostics = setUp(async () => Promise.reject(cause));
    const error = await diagnostics.fetch(new Request(`${ORIGIN}/auth/me`)).catch((error: unknown) => error);
    await diagnostics.flush();
    expect(error).toMatchObject({ code: 'ECONNRESET', cause });
    const [entry] = await read();
    expect(entry).toMatchObject({ source: 'transport', id: diagnosticOf(error)?.id, reason: '云端连接被中断或拒绝' });
    expect(JSON.stringify(entry)).not.toContain('anna');
    // Failures of other hosts and of cancelled requests are passed on unchanged.
    await expect(diagnostics.fetch(new Request('https://pictures.test/'))).rejects.toBe(cause);
    await expect(diagnostics.fetch(new Request(ORIGIN, { signal: AbortSignal.abort() }))).rejects.toBe(cause);
  });

  it('keeps the last 200 failures, even after a restart, and passes on replies when the log cannot be written', async () => {
    for (const round of [0, 1]) {
      const diagnostics = setUp(status(500));
      for (let i = 0; i < 125; i++) await diagnostics.fetch(new Request(`${ORIGIN}/v1/videos/${round}-${i}`));
      await diagnostics.flush();
    }
    const entries = await read();
    expect([entries.length, entries[0].taskId, entries.at(-1).taskId]).toEqual([200, '0-50', '1-124']);
    await rm(join(folder, 'diagnostics'), { recursive: true });
    await writeFile(join(folder, 'diagnostics'), 'in the way');
    expect((await setUp(status(500)).fetch(new Request(ORIGIN))).status).toBe(500);
  });

  it('logs only the safe details of a video save', async () => {
    const diagnostics = setUp(status(200));
    expect(diagnostics.recordVideoSave({ taskId: '../anna' })).toBeUndefined();
    const id = diagnostics.recordVideoSave({
      taskId: 't_1',
      reason: 'eaten',
      route: 'direct',
      stage: 'connect',
      systemCode: 'ERR_ANNA',
      status: '200' as unknown as number,
      attempt: 0,
      totalBytes: 5,
    });
    await diagnostics.flush();
    const expected = { source: 'video_save', taskId: 't_1', reason: 'unknown', route: 'direct', stage: 'connect', totalBytes: 5 };
    expect(await read()).toEqual([{ at: expect.any(String), id, ...expected, clientVersion: '1.2.166' }]);
  });
});

describe('the connection report', () => {
  it.each([
    ['the user is signed out', status(401), { reachable: true, status: 401 }, 0],
    ['the answer is a page of another server', async () => new Response('<html>'), { reachable: false, code: 'UNKNOWN' }, 0],
    [
      'there is no connection to the cloud',
      async () => Promise.reject(new Error('ERR_TUNNEL_CONNECTION_FAILED')),
      { reachable: false, category: 'proxy' },
      1,
    ],
  ])('says whether the cloud can be reached when %s', async (_, networkFetch, probe, failures) => {
    const report = await setUp(networkFetch, {
      resolveProxy: async () => 'PROXY proxy.test:8080',
      resolveHost: async () => Promise.reject(Object.assign(new Error('lookup'), { code: 'ENOTFOUND' })),
    }).report();
    expect(report).toMatchObject({
      schema: 1,
      origin: ORIGIN,
      proxy: 'system-proxy',
      dns: { resolved: false, category: 'dns' },
      probe,
    });
    expect(report.failures.length).toBe(failures);
  });
});

describe('the health log', () => {
  it('replaces an overgrown file and keeps the last 40 events', async () => {
    const health = join(folder, 'diagnostics', 'runtime-health.json');
    await mkdir(join(folder, 'diagnostics'));
    await writeFile(health, JSON.stringify({ events: [{ kind: 'gpu-gone' }], rest: 'x'.repeat(70_000) }));
    let gpuGone = (_gone: { reason: string; exitCode: number }) => {};
    const log = createRuntimeDiagnostics({
      file: health,
      app: {
        version: '1.2.166',
        metrics: async () => [{ workingSetKiB: 2048, privateKiB: 1024 }],
        onGpuGone: listener => {
          gpuGone = listener;
          return () => {};
        },
      },
    });
    for (let exitCode = 0; exitCode < 45; exitCode++) gpuGone({ reason: exitCode ? 'crashed' : 'anna', exitCode });
    await log.flush();
    const { events } = await read(health);
    expect(events.length).toBe(40);
    expect(events.at(-1)).toMatchObject({
      kind: 'gpu-gone',
      reason: 'crashed',
      exitCode: 44,
      processCount: 1,
      workingSetMiB: 2,
      privateMiB: 1,
    });
  });
});
