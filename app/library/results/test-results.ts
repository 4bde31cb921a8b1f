/** Sets up result saving as in the program, with a simulated cloud and a temporary folder. */
import { mkdir, mkdtemp, rename, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import type { SimulatedCloud } from '../../../cloud/index.ts';
import { client } from '../../../cloud/test-client.ts';
import type { Fetch } from '../../road/fetch.ts';
import { MediaLibrary } from '../media-library.ts';
import { LocalResults } from './local-results.ts';

export async function testResults(cloud: SimulatedCloud) {
  // The cloud's log may already hold entries when this setup begins. `asked` slices the log from
  // this index, so it leaves those out.
  const before = cloud.log.entries.length;
  const folder = await mkdtemp(join(tmpdir(), 'results-'));
  const person = await client(cloud, 'demo');
  const origin = cloud.hosts.cloud;
  // `getOwner` and `order` read the name when they run, so a test can switch the account by
  // assigning to `account.name`.
  const account = { name: 'demo' };
  const projects = new Map([['p', '星光旅行']]);
  const networkFetch: Fetch = request => person.fetch(request);
  // `trashItem` renames into this folder, and a rename fails if the parent folder of its target
  // doesn't exist.
  await mkdir(join(folder, 'trash'));

  /** Simulates another start of the program with the same folder. */
  const start = async (fetch = networkFetch) => {
    // A new library object gets the same root and settings file, so it begins with what earlier
    // ones left on disk and not with their memory.
    const library = new MediaLibrary({
      root: join(folder, 'root'),
      configFile: join(folder, 'settings.json'),
      origin,
      networkFetch: fetch,
      getOwner: () => account.name,
      trashItem: path => rename(path, join(folder, 'trash', basename(path))),
      showItemInFolder: () => {},
    });
    await library.init();
    // Looks in the map at each call, so a test can add or delete a project after the start. An id
    // that isn't in the map gives null.
    library.getProject = async (_owner, id) => (projects.has(id) ? { id, name: projects.get(id) ?? '' } : null);
    return new LocalResults({ library, networkFetch: fetch });
  };
  const results = await start();
  const { library } = results;
  await library.exclusive(async () => {
    const catalog = await library.catalog('demo');
    for (const [id, name] of projects) await library.ensureProjectFolders('demo', catalog, id, name);
    await library.writeCatalog('demo', catalog);
  });

  let orders = 0;
  const usual = { model: 'yunjing-2-pro', prompt: '雪夜灯笼', duration: 5, ratio: '16:9', resolution: '720p', projectId: 'p' };
  return {
    body: (fields: object = {}) => ({ ...usual, taskNo: '12', ...fields }),
    cloud,
    person,
    account,
    projects,
    results,
    library,
    start,
    origin,
    projectFolder: join(library.accountRoot('demo'), '星光旅行'),
    /** Orders a video as a page does, together with what the main process does for it. */
    async order(fields: object = {}, local = results) {
      // The counter keeps the keys of two orders within one millisecond apart: the first ends in
      // `order-000001`, the second in `order-000002`.
      const key = `web:j2:${Date.now()}:order-${String(++orders).padStart(6, '0')}`;
      const body = this.body(fields);
      const request = new Request(`${origin}/api/derodo/v1/videos`, {
        method: 'POST',
        headers: { 'Idempotency-Key': key, 'Content-Type': 'application/json' },
        body: JSON.stringify(body),
      });
      await local.bindSubmission(request, body);
      const reply = await networkFetch(request);
      // A body can be read only once, so the copy for the caller is made before `observe` gets the
      // reply.
      const answer = reply.clone();
      await local.observe(request, reply, account.name);
      return { key, answer: await answer.json() };
    },
    /** Sends a request to the result paths, as a page does. */
    async call(method: string, path: string, body?: object, headers: Record<string, string> = { 'X-Workspace-Owner': 'demo' }) {
      // Without a body this stays undefined, because a GET request with a body would throw.
      const init = { method, headers, body: body && JSON.stringify(body) };
      const reply = await results.handle(new Request(`${origin}/api/desktop-local/${path}`, init));
      const text = await reply?.text();
      return { status: reply?.status, body: text && JSON.parse(text) };
    },
    /** The requests that the cloud has got since this setup began. */
    asked: (path: RegExp, method = 'GET') =>
      cloud.log.entries.slice(before).filter(entry => entry.method === method && path.test(entry.path)),
    async close() {
      results.close();
      // Waits for running work before the folder is deleted. `allSettled` accepts undefined
      // entries, and goes on to the clean-up even if that work failed.
      await Promise.allSettled([results.running?.promise, results.receipts?.promise]);
      await library.exclusive(async () => {});
      await rm(folder, { recursive: true, force: true });
    },
  };
}
