/**
 * Repeats each kind of work, and each time lets a later disk change fail: the program stops there, or the disk is full.
 * After every fault a new start must find readable records, all finished files and the user's own files, and the work must then
 * succeed.
 */
import { createHash } from 'node:crypto';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Fetch } from '../road/fetch.ts';
import { MediaLibrary } from './media-library.ts';
import { LocalProjects } from './projects.ts';
import { LocalResults } from './results/local-results.ts';
import { atomicJson } from './storage.ts';
import { video, picture, testCloud } from './test-media.ts';

/** Lets the n-th change of the disk fail. After a simulated stop, later calls fail too: a stopped program can't clean up. */
const disk = vi.hoisted(() => {
  // The names are matched whole, so readFile or mkdtemp do not count. An open counts even if it
  // only reads.
  const changes = /^(?:open|write|writeFile|mkdir|rmdir|rm|rename|link|unlink|copyFile|cp)$/;
  // The changes that can need new space. Renaming and removing are left out, so they still work on
  // a full disk.
  const fills = /^(?:open|write|writeFile|mkdir|link|copyFile|cp)$/;
  let calls = 0;
  let at = 0;
  let struck = false;
  let fault: 'stop' | 'full' | '' = '';
  let busy = 0;
  // Runs before each guarded call. A "stop" hits the chosen change and every guarded call after
  // it, even reads. A "full" hits just the chosen change, and only if that one needs space; the
  // program then goes on with a working disk.
  const before = (name: string) => {
    // The count goes down with each rename: after hold(4), four renames fail and the fifth goes
    // through. A refused one is not counted as a change.
    if (name === 'rename' && busy-- > 0) throw Object.assign(new Error('Busy'), { code: 'EBUSY' });
    if (changes.test(name)) calls++;
    if (!fault || calls < at) return;
    struck ||= fault === 'stop' || (calls === at && fills.test(name));
    if (fault === 'stop') throw new Error('Stopped');
    if (calls === at && fills.test(name)) throw Object.assign(new Error('No space left'), { code: 'ENOSPC' });
  };
  return {
    // Resets the count and the result as well, so passed and struck must be read before the fault
    // is switched off with arm('', 0).
    arm(kind: typeof fault, call: number) {
      [calls, at, fault, struck] = [0, call, kind, false];
    },
    /** Whether the work ended before the fault came. */
    passed: () => calls < at,
    // Tells a real fault from a "full" whose chosen change needed no space, in which case nothing
    // went wrong.
    struck: () => struck,
    /** Lets the next attempts to replace a file fail, as if another program had it open. */
    hold: (times: number) => {
      busy = times;
    },
    before,
  };
});
// The factory runs before the rest of this file, so the object it uses has to be hoisted. Only the
// promise functions are guarded: the setup and checks below use the synchronous ones, which
// neither count nor fail.
vi.mock('node:fs/promises', async load => {
  const real = await load<Record<string, unknown>>();
  const guard =
    (name: string, call: (...values: unknown[]) => unknown) =>
    async (...values: unknown[]) => {
      // The fault comes before the real call, so a failed change has left the disk as it was.
      disk.before(name);
      const result = await call(...values);
      // Writing through an opened file is a change as well, so the handle is guarded like the
      // module.
      return name === 'open' ? guardHandle(result as Record<string, unknown>) : result;
    };
  const guardHandle = (handle: Record<string, unknown>) =>
    new Proxy(handle, {
      get(target, name) {
        const value = Reflect.get(target, name, target);
        if (typeof value !== 'function') return value;
        // The methods of a file handle need the real handle as `this` and would fail on the proxy.
        const call = value.bind(target) as (...values: unknown[]) => unknown;
        // Closing always works, as the system closes the files of a stopped program. Otherwise
        // each simulated stop would leave files open in this process.
        if (name === 'close') return call;
        // Flushing takes long and has no effect on this test.
        return guard(String(name), name === 'sync' ? () => undefined : call);
      },
    });
  return Object.fromEntries(
    Object.entries(real).map(([name, value]) => [
      name,
      typeof value === 'function' ? guard(name, value as (...values: unknown[]) => unknown) : value,
    ]),
  );
});

const OWNER = 'amy';
const hash = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex');

/**
 * Stands for a new start of the program: the library is new, and what it knows of earlier work
 * comes from the folder on the disk.
 */
function start(): MediaLibrary {
  const library = new MediaLibrary({
    root: join(folder, 'root'),
    configFile: join(folder, 'settings.json'),
    origin: 'https://cloud.test',
    networkFetch: testCloud({ '/api/user/tasks/t1/content': video(1), '/api/user/tasks/t2/content': video(2) }),
    getOwner: () => OWNER,
    // Moves the file synchronously, so this step is not a place for a fault. The trash lies inside
    // the folder, where the checks can still find the content.
    trashItem: async path => renameSync(path, join(folder, 'trash', basename(path))),
    showItemInFolder: () => {},
  });
  library.getProject = async (_owner, id) => (id === 'p' ? { id, name: '分镜' } : null);
  return library;
}

const request = () => new Request('https://cloud.test/');
/**
 * For 2 this gives the asset "auto-2" of the task "t2", whose video the cloud above can deliver.
 */
const result = (n: number) => ({ id: `auto-${n}`, projectId: 'p', taskId: `t${n}`, name: `${n}` });
/**
 * The text is both the prompt and the content of the packaged file, so an edit changes the two
 * together.
 */
const skill = (text: string) => ({
  name: '运镜',
  kind: 'prompt',
  prompt: text,
  skillPackage: { format: 1, entry: 'SKILL.md', files: [{ path: 'SKILL.md', data: Buffer.from(text).toString('base64') }] },
});
const upload = { id: 'cat', name: '猫咪', kind: 'image', projectId: 'p', dataUrl: picture(1).dataUrl };

const base = mkdtempSync(join(tmpdir(), 'faults-'));
/**
 * The state under test. Every run deletes it and copies it anew from "first" beside it, so no run
 * inherits the damage of another.
 */
const folder = join(base, 'now');
afterAll(() => rmSync(base, { recursive: true, force: true }));

/**
 * No record mentions these files, so nothing but care in the library keeps them from being
 * overwritten or removed.
 */
const OWN_WORKS = ['my own video', 'my own script'] as const;

/** Makes a picture, a video, a Skill, and files that belong to the user. The runs below begin with a copy of these. */
beforeAll(async () => {
  mkdirSync(join(folder, 'trash'), { recursive: true });
  const library = start();
  await library.init();
  await library.saveAsset(OWNER, upload, null, request());
  await library.saveResult(OWNER, result(1), request());
  await library.saveAsset(OWNER, { ...skill('一'), id: 'skill-1' }, null, request());
  // The name is chosen on purpose: one of the works below renames a video to "7" and meets this
  // file.
  writeFileSync(join(library.accountRoot(OWNER), '分镜/视频/7.mp4'), OWN_WORKS[0]);
  writeFileSync(join(library.accountRoot(OWNER), '分镜/剧本/剧本.txt'), OWN_WORKS[1]);
  cpSync(folder, join(base, 'first'), { recursive: true });
});

function files(): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .map(entry => join(entry.parentPath, entry.name));
}

/**
 * Starts the library anew on whatever the fault left and returns it, so that the caller can repeat
 * the work with it.
 */
async function check(after: string): Promise<MediaLibrary> {
  const library = start();
  await library.init();
  const found = files();
  for (const file of found) if (file.endsWith('.json')) expect(() => JSON.parse(readFileSync(file, 'utf8')), file).not.toThrow();
  // Every finished file is still somewhere, and every record finds its file.
  const hashes = new Set(found.map(file => hash(readFileSync(file))));
  // These were complete before any fault. The second picture and video are not listed, as a fault
  // may prevent them.
  for (const bytes of [picture(1).bytes, video(1), ...OWN_WORKS.map(text => Buffer.from(text))])
    expect(hashes.has(hash(bytes)), after).toBe(true);
  const catalog = await library.catalog(OWNER);
  for (const asset of Object.values(catalog.assets))
    for (const version of asset.versions) {
      // An entry without a hash yields false, which is not in the set, so it fails here too.
      for (const file of version.skillPackage?.files ?? []) expect(hashes, after).toContain('sha256' in file && file.sha256);
      if (!version.relative) continue;
      const path = await library.resolveRecord(OWNER, version, asset);
      // A stop between the move to the trash and the change of the record leaves a record whose
      // file lies in the trash. That is allowed; any other file must have the recorded hash.
      const trashed = existsSync(join(folder, 'trash', basename(path)));
      if (!trashed) expect(hash(readFileSync(path)), `${after}: ${path}`).toBe(version.contentHash);
    }
  return library;
}

const ANSWERS: Record<string, object> = {
  '/api/user/video-upscales': { ok: true, jobs: [], inactiveIds: ['t2'], optionalJobs: [] },
  '/api/user/tasks/t2/local-receipt': {
    ...{ ok: true, eligible: true, savedTaskId: 't2' },
    ...{ poolAcknowledged: true, cloudCopyRemoved: false },
  },
};
let days = 0;

/** Orders a video and waits until its receipt is confirmed. The clock is set a day later each time, so all retries are due. */
async function orderVideo(library: MediaLibrary): Promise<void> {
  // Only the date is simulated, so real timers still run. The third order, for example, runs three
  // days of 86,400,000 ms ahead.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + ++days * 86_400_000 });
  const receipts: unknown[] = [];
  const networkFetch: Fetch = async asked => {
    // Keeps the body of every POST for the check below.
    if (asked.method === 'POST') receipts.push(await asked.json());
    return Response.json(ANSWERS[new URL(asked.url).pathname] ?? {});
  };
  const results = new LocalResults({ library, networkFetch });
  try {
    const ordered = 'https://cloud.test/api/derodo/v1/videos';
    const order = new Request(ordered, { method: 'POST', headers: { 'Idempotency-Key': 'k2' } });
    await results.bindSubmission(order, { projectId: 'p', taskNo: '2' });
    await results.observe(order, Response.json({ task_id: 't2', status: 'SUCCEEDED' }), OWNER);
    await results.drain();
    for (let run = 0; run < 2; run++) await results.acknowledge();
    const [row] = Object.values((await results.journal(OWNER)).data.results);
    // Background work can fail without rejecting anything here. The error turns an unfinished
    // order into a failure, so that the test repeats it after the restart.
    if (row?.state !== 'saved' || row.poolSaveReceipt?.state !== 'confirmed') throw new Error(`Still ${row?.state}`);
    const stored = readFileSync(join(library.accountRoot(OWNER), '分镜/视频/2.mp4'));
    expect([hash(stored), row.poolSaveReceipt.sha256]).toEqual([hash(video(2)), hash(video(2))]);
    // A receipt must describe the complete video, even if a fault came before or after it was
    // sent.
    for (const receipt of receipts) expect(receipt).toMatchObject({ sha256: hash(video(2)), bytes: video(2).length });
  } finally {
    results.close();
    // The next run deletes the folder, so background work has to end first, whether it succeeds or
    // not.
    await Promise.allSettled([results.running?.promise, results.receipts?.promise]);
    await library.exclusive(async () => {});
    vi.useRealTimers();
  }
}

async function askProjects(library: MediaLibrary, method: string, path: string, body?: object) {
  const projects = new LocalProjects({ library, networkFetch: testCloud({}) });
  const content = body && JSON.stringify(body);
  const reply = await projects.handle(new Request(`https://cloud.test/api/library/${path}`, { method, body: content }));
  // A refusal arrives as an ordinary reply. It must become an error, or the test would take the
  // work for done.
  if (reply?.status !== 200) throw new Error(await reply?.text());
  return reply.json();
}

/**
 * Each work may run twice on the same folder, the second time after a fault and a restart, so it
 * has to cope with what the first attempt already did.
 */
const works: Record<string, (library: MediaLibrary) => Promise<unknown>> = {
  'a picture is uploaded': library =>
    library.saveAsset(OWNER, { ...upload, id: 'dog', dataUrl: picture(2).dataUrl }, null, request()),
  'a video is saved': library => library.saveResult(OWNER, result(2), request()),
  'an ordered video is saved automatically': orderVideo,
  'an asset is renamed': library => library.renameAsset(OWNER, 'cat', '小猫'),
  'a video gets its number': library => library.renameAsset(OWNER, 'auto-1', '7', { taskNumberFilename: true }),
  'an asset is trashed': library => library.trashAssets(OWNER, ['cat']),
  'a Skill is edited': async library => {
    // Reads the Skill from the library it is given, so a repetition starts from what the fault
    // left in the catalog.
    const { 'skill-1': old } = (await library.catalog(OWNER)).assets;
    if (old) await library.saveAsset(OWNER, { ...skill('二'), version: 1 }, old, request());
  },
  'a Skill is trashed': library => library.trashAssets(OWNER, ['skill-1']),
  'a project is made': library => askProjects(library, 'POST', 'projects', { id: 'new', name: '分镜' }),
  'a script is saved': async library => {
    await askProjects(library, 'POST', 'projects', { id: 'p', name: '分镜' });
    const { revision } = await askProjects(library, 'GET', 'workflow/p/draft');
    // The revision is asked for anew and is part of the mutation id. A repetition on an unchanged
    // draft therefore sends the same id, and one on a newer draft another.
    const value = { version: 1, text: '第一幕', assets: [], id: 'a' };
    await askProjects(library, 'PUT', 'workflow/p/draft', { revision, mutationId: `m${revision}`, value });
  },
  'the library moves': library => library.relocate(join(folder, 'disk')),
};

// The long time limit is for busy machines: each of these tests runs its work many times.
test.each(Object.entries(works))(
  'a stopped program or a full disk loses nothing while %s',
  async (_name, work) => {
    for (const fault of ['stop', 'full'] as const)
      for (let call = 1; ; call++) {
        rmSync(folder, { recursive: true, force: true });
        cpSync(join(base, 'first'), folder, { recursive: true });
        const library = start();
        await library.init();
        // Armed only after the start, so the changes of the start itself are not counted.
        disk.arm(fault, call);
        const failure = await work(library).then(
          () => null,
          error => error as Error,
        );
        const beyond = disk.passed();
        const struck = disk.struck();
        disk.arm('', 0);
        // The disk was full at a change that needs no space, so there was no fault and nothing to
        // check.
        if (!beyond && !struck) continue;

        const after = `${fault} at call ${call}`;
        // On a full disk the program still runs and has to remove its unfinished files. A stopped
        // one can't, so its leftovers are accepted here.
        if (fault === 'full')
          expect(
            files().filter(file => /\.(?:tmp|part)$/.test(file)),
            after,
          ).toEqual([]);
        const restarted = await check(after);
        if (failure) {
          // Once the target of a move exists, the move is not repeated. The other works don't make
          // that folder, so they are repeated after every failure.
          if (!existsSync(join(folder, 'disk'))) await work(restarted);
          await check(`again after ${after}`);
        }
        if (beyond) {
          // Without a fault the work must succeed. Otherwise the runs before it would prove
          // little.
          expect(failure, after).toBeNull();
          break;
        }
      }
  },
  360_000,
);

test.each<[string, (library: MediaLibrary) => Promise<unknown>]>([
  [
    'a Skill is saved',
    async library => {
      // Goes through the request handler, because the message that the user sees comes from its
      // reply.
      const body = JSON.stringify({ ...skill('二'), id: 'skill-2' });
      const reply = await library.handle(new Request('https://cloud.test/api/library/assets', { method: 'POST', body }));
      const { ok, error } = Object(await reply?.json());
      if (!ok) throw new Error(error);
    },
  ],
  [
    'a video is saved again',
    async library => {
      const results = new LocalResults({ library, networkFetch: testCloud({}) });
      // The video of this result is already saved in the copied folder, so this asks for it a
      // second time.
      const body = JSON.stringify({ action: 'retry', ids: ['auto-1'] });
      const init = { method: 'POST', headers: { 'X-Workspace-Owner': OWNER }, body };
      const reply = await results.handle(new Request('https://cloud.test/api/desktop-local/results', init));
      results.close();
      const { ok, error } = Object(await reply?.json());
      if (!ok) throw new Error(error);
    },
  ],
  ['the library moves', library => library.relocate(join(folder, 'disk'))],
])('a message says that the disk is full if it fills up while %s', async (_name, work) => {
  // A set, so that equal messages from different places count once.
  const told = new Set<string>();
  for (let call = 1; ; call++) {
    rmSync(folder, { recursive: true, force: true });
    cpSync(join(base, 'first'), folder, { recursive: true });
    const library = start();
    await library.init();
    disk.arm('full', call);
    await work(library).catch((error: Error) => told.add(error.message));
    const isBeyond = disk.passed();
    disk.arm('', 0);
    if (isBeyond) break;
  }
  // Wherever the space ran out, the user got one and the same message. An empty list would fail
  // too, so at least one fault must have been reported.
  expect([...told]).toEqual([expect.stringContaining('空间不足')]);
});

test('a record that another program has open is replaced a little later, or stays as it is', async () => {
  const file = join(base, 'record.json');
  await atomicJson(file, 1);
  // Four attempts fail, so the record is replaced only if a fifth is made. With eight, atomicJson
  // gives up and passes the error on.
  disk.hold(4);
  await atomicJson(file, 2);
  disk.hold(8);
  await expect(atomicJson(file, 3)).rejects.toMatchObject({ code: 'EBUSY' });
  expect(readFileSync(file, 'utf8')).toBe('2');
  // Nothing else whose name begins like the record is left behind, after the success or after the
  // failure.
  expect(readdirSync(base).filter(name => name.startsWith('record'))).toEqual(['record.json']);
});

test('a project opens although its disk refuses every change', async () => {
  const library = start();
  await library.init();
  const projects = new LocalProjects({ library, networkFetch: testCloud({}) });
  const ask = async (method: string, path: string, body?: object) =>
    (
      await projects.handle(new Request(`https://cloud.test/api/library/${path}`, { method, body: JSON.stringify(body) }))
    )?.json();
  expect(await ask('POST', 'projects', { id: 'inn', name: '客栈' })).toMatchObject({ ok: true });
  // Reads work until the first attempt at a change. From then on every guarded call fails, so
  // opening must not depend on a change or on a read after it.
  disk.arm('stop', 1);
  const opened = await ask('GET', 'workflow/inn/draft');
  const changed = await ask('PUT', 'projects/inn', { name: '茶馆' });
  // Switched off before the checks, so that a failed one can't leave the fault active.
  disk.arm('', 0);
  expect(opened).toMatchObject({ ok: true, project: { name: '客栈' } });
  // A new name that could not be stored has to be refused, not reported as done.
  expect(changed).toMatchObject({ ok: false });
});
