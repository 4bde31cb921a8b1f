// Power cuts, full disks and locked folders while the library works: what was finished stays, and what was not is done afterwards.
import assert from 'node:assert/strict';
import { createHash, randomUUID } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { client } from '../../cloud/test-client.ts';
import type { App } from '../harness.ts';
import type { Journey, Traveller } from '../journey.ts';

const TAG = { 'X-Workspace-Owner': 'demo' };
const hash = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');
const any = <T>(list: readonly T[]): T | undefined => list[Math.floor(Math.random() * list.length)];

export default {
  title: 'Killed at any moment, on a full or a locked disk, the library loses nothing',
  rounds: 6,
  async run({ start, tell, times }) {
    const sides = Math.min(4, Math.ceil(times / 8));
    const done = await Promise.all(Array.from({ length: sides }, () => suffer(start, Math.ceil(times / sides))));
    const sum = (name: keyof Figures) => done.reduce((total, figures) => total + figures[name], 0);
    tell(`${sum('kills')} kills and ${sum('faulty')} spells of disk faults; ${sum('refused')} requests were refused or cut off`);
    tell(
      `${sum('records')} record files read, all whole; ${sum('uploads')} accepted uploads and ${sum('videos')} videos, none lost`,
    );
  },
} satisfies Journey;

interface Figures {
  kills: number;
  faulty: number;
  refused: number;
  records: number;
  uploads: number;
  videos: number;
}

async function suffer(start: Traveller['start'], kills: number): Promise<Figures> {
  const sign = join(process.env['TMPDIR'] ?? '/tmp', `davedu-faults-${randomUUID()}`);
  const preload = pathToFileURL(join(import.meta.dirname, '../faulty-disk.mjs')).href;
  const app = await start({ as: 'demo', env: { DAVEDU_TEST_FAULTS: sign, NODE_OPTIONS: `--import=${preload}` } });
  const made = await app.request('POST', '/api/library/projects', { id: 'p1', name: '江上客栈' });
  const folder: string = made.body.project.localFolder;
  writeFileSync(join(folder, '视频/1.mp4'), 'a video of my own');

  const figures: Figures = { kills: 0, faulty: 0, refused: 0, records: 0, uploads: 0, videos: 0 };
  const accepted = new Set([hash(Buffer.from('a video of my own'))]);
  const ids: string[] = [];
  const work = (round: number) =>
    Promise.all(
      [
        ...Array.from({ length: 3 }, () => upload(app, ids, accepted)),
        change(app, { action: 'rename', ids: [any(ids)], name: `道具${round}` }),
        change(app, { action: 'trash', ids: [any(ids)], confirmReferenced: true }),
        app.request('PUT', '/api/library/projects/p1', { name: `江上客栈${round}` }),
        round % 2 === 0 && order(app, String(round + 1)),
      ].map(step =>
        Promise.resolve(step).then(
          reply => !reply || reply.status === 200,
          () => false,
        ),
      ),
    );
  // A whole round first: it tells how long this machine takes, and so between which moments to strike.
  const began = performance.now();
  await work(0);
  const usual = performance.now() - began;
  for (let round = 1; round <= kills; round++) {
    const faults = round % 2 === 0;
    if (faults) writeFileSync(sign, '');
    const running = work(round);
    await Promise.race([running, pause(Math.random() * usual)]);
    await app.kill();
    rmSync(sign, { force: true });
    figures.kills++;
    figures.faulty += Number(faults);
    figures.refused += (await running).filter(fine => !fine).length;
    figures.records += check(app, accepted, `after kill ${round}`);
    await app.start();
    await app.until(async () => (await app.request('GET', '/api/desktop-storage/status')).status === 200);
  }
  figures.uploads = accepted.size - 1;
  figures.videos = await videosArrive(app);
  check(app, accepted, 'at the end');
  return figures;
}

const change = (app: App, body: object) => app.request('POST', '/api/desktop-local/results', body, TAG);

async function upload(app: App, ids: string[], accepted: Set<string>) {
  const id = randomUUID();
  const bytes = Buffer.concat([Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'), Buffer.from(id)]);
  const dataUrl = `data:image/png;base64,${bytes.toString('base64')}`;
  const reply = await app.request('POST', '/api/library/assets', { id, name: '灯笼', kind: 'prop', projectId: 'p1', dataUrl });
  if (reply.status === 200) {
    ids.push(id);
    accepted.add(hash(bytes));
  }
  return reply;
}

function order(app: App, taskNo: string) {
  const body = {
    model: 'yunjing-2-pro',
    prompt: '雪夜灯笼',
    duration: 5,
    ratio: '16:9',
    resolution: '720p',
    projectId: 'p1',
    taskNo,
  };
  const key = `web:j2:${Date.now()}:${randomUUID().replaceAll('-', '').slice(0, 16)}`;
  return app.request('POST', '/api/derodo/v1/videos', body, { 'Idempotency-Key': key });
}

const filesBelow = (folder: string): string[] =>
  existsSync(folder)
    ? readdirSync(folder, { recursive: true, withFileTypes: true })
        .filter(entry => entry.isFile())
        .map(entry => join(entry.parentPath, entry.name))
    : [];

/** Every record parses, every accepted file is there or in the trash, and every asset finds its own. Returns the records read. */
function check(app: App, accepted: ReadonlySet<string>, when: string): number {
  const files = filesBelow(app.library);
  const records = files.filter(file => file.endsWith('.json'));
  for (const file of records) assert.doesNotThrow(() => JSON.parse(readFileSync(file, 'utf8')), `${file} ${when}`);
  const there = new Map(files.map(file => [file, hash(readFileSync(file))]));
  const trashed = new Set(filesBelow(join(app.home, '.local/share/Trash/files')).map(file => hash(readFileSync(file))));
  const stored = new Set(there.values());
  for (const one of accepted) assert(stored.has(one) || trashed.has(one), `an accepted file is gone ${when}`);

  const index = records.find(file => file.endsWith('素材索引.json'));
  const { assets, projects } = index ? JSON.parse(readFileSync(index, 'utf8')) : { assets: {}, projects: {} };
  for (const { relative, contentHash, storageProjectId, name } of Object.values<Record<string, string>>(assets)) {
    const [, ...path] = (relative ?? '').split('/');
    const found = there.get(join(projects[storageProjectId ?? ''].root, ...path));
    assert(found === contentHash || trashed.has(contentHash ?? ''), `${name} lost its file ${relative} ${when}`);
  }
  return records.length;
}

/** Everything that was paid for comes, whole, however often it was interrupted. */
async function videosArrive(app: App): Promise<number> {
  const person = await client(app.cloud, 'demo');
  const orders = app.cloud.log.find({ method: 'POST', path: '/api/derodo/v1/videos' });
  const paid = new Set(orders.flatMap(entry => entry.created ?? []));
  type Row = { id: string; state: string; requestKey: string; taskId: string; filePath: string };
  let rows: Row[] = [];
  await app.until(async () => {
    rows = (await app.request('GET', '/api/desktop-local/project-results?projectId=p1')).body.results;
    const late = rows.filter(row => row.state !== 'saved').map(row => row.id);
    if (late.length) await change(app, { action: 'retry', ids: late });
    await pause(200);
    return !late.length && [...paid].every(task => rows.some(row => row.taskId === task));
  });
  for (const row of rows) {
    const cloud = await person.fetch(new Request(`${app.cloud.hosts.cloud}/api/user/tasks/${row.taskId}/content`));
    assert.equal(hash(readFileSync(row.filePath)), hash(new Uint8Array(await cloud.arrayBuffer())), row.filePath);
  }
  return rows.length;
}
