// Power cuts, full disks and locked folders while the library works. Finished work must stay, and paid videos must still arrive.
import assert from 'node:assert/strict';
import { createHash, randomUUID } from 'node:crypto';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { client } from '../../cloud/test-client.ts';
import type { App, PageReply } from '../harness.ts';
import type { Journey } from '../journey.ts';
import { atDisk, atRequest, filesBelow, type Kills, startKills } from '../kills/index.ts';

const OWNER_HEADER = { 'X-Workspace-Owner': 'demo' };
const hash = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');

/**
 * The three patterns below end in $, so a temporary copy whose name goes on after .json or .mp4
 * doesn't match them.
 */
const CATALOG = /素材索引\.json$/;
const SKILL_FILE = /Skill文件\/[0-9a-f]{64}$/;
/**
 * Matches a name such as 视频/7-v1-0a1b2c3d.mp4. A finished video keeps just its number, as in
 * 视频/7.mp4, so leftovers counts a file that still matches here as stray.
 */
const PLACED_VIDEO = /视频\/[^/]+-v\d+-[0-9a-f]{8}\.mp4$/;

/** Each name begins with the work that leads to the moment. */
const MOMENTS = {
  'video: its project is about to be noted': atDisk('before', 'rename', /自动保存记录\.json$/),
  'video: half of the file has arrived': atRequest('during', { path: /^\/api\/user\/tasks\/.+\/content$|\.mp4$/ }),
  'video: placed, not yet in the catalog': atDisk('after', 'rename', PLACED_VIDEO),
  'video: the file has its first and its final name': atDisk('after', 'link', /视频\/\d+[^/]*\.mp4$/),
  'video: recorded under its number, the first name still there': atDisk('before', 'remove', PLACED_VIDEO),
  'upload: the catalog is written, not yet in place': atDisk('before', 'rename', CATALOG),
  'upload: the catalog has just been replaced': atDisk('after', 'rename', CATALOG),
  'rename: the catalog is about to change': atDisk('before', 'rename', CATALOG),
  'skill: its file is placed, not yet in the catalog': atDisk('after', 'rename', SKILL_FILE),
  'skill: the catalog names its file': atDisk('after', 'rename', CATALOG),
  'unskill: the catalog no longer names the file, which is still there': atDisk('before', 'remove', SKILL_FILE),
  'trash: the file has gone, the catalog still names it': atDisk('after', 'rename', /Trash\/files\//),
};

/**
 * The journey has two halves. First the program is killed at each moment above, and the library is
 * checked while it is dead and again once it runs. Then the same works run all at once on a
 * failing disk.
 */
export default {
  title: 'The library loses nothing and leaves no stray files when it is killed while saving, or the disk is full or locked',
  async run(tools) {
    // The program gets this path in its environment, but the file itself is written only after the
    // kill rounds, so those rounds run without disk faults.
    const sign = join(tmpdir(), `davedu-faults-${randomUUID()}`);
    const preload = [join(import.meta.dirname, '../faulty-disk.mjs')];
    const kills = await startKills(tools, { as: 'demo', preload, env: { DAVEDU_TEST_FAULTS: sign } });
    const { app } = kills;
    const made = await app.request('POST', '/api/library/projects', { id: 'p1', name: '江上客栈' });
    // A file that the library did not make takes the name of video number 1. Its hash is in
    // accepted from the start, so each check also demands that this file is still there unchanged.
    writeFileSync(join(made.body.project.localFolder, '视频/1.mp4'), 'a video of my own');
    const accepted = new Set([hash(Buffer.from('a video of my own'))]);
    const ids: string[] = [];
    // The keys must equal the words before the colon in MOMENTS. Rename and trash take the newest
    // accepted upload, which is why prepare uploads one first.
    const works: Record<string, (round: number) => Promise<PageReply>> = {
      video: round => order(kills, String(round)),
      upload: () => upload(app, ids, accepted),
      rename: round => change(app, { action: 'rename', ids: ids.slice(-1), name: `道具${round}` }),
      trash: () => change(app, { action: 'trash', ids: ids.slice(-1), confirmReferenced: true }),
      skill: () => saveSkill(app, randomUUID()),
      unskill: () => change(app, { action: 'trash', ids: ['skill-old'], confirmReferenced: true }),
    };

    // Creates the id skill-old, which the unskill work puts into the trash.
    await saveSkill(app, 'old');

    let records = 0;
    let ordered = 0;
    await kills.run({
      moments: MOMENTS,
      // Gives rename and trash an asset to work on, and notes how many orders the cloud has seen
      // before the work begins.
      async prepare() {
        await upload(app, ids, accepted);
        ordered = orders(app).length;
      },
      work: ({ number, moment }) => works[moment.split(':')[0]!]!(number),
      // Reads the files exactly as the kill left them, before a restart can repair anything. At
      // the moment with "noted" in its name, the cloud must not have received a further order.
      whileDead({ moment }) {
        records += check(app, accepted, moment);
        if (moment.includes('noted'))
          assert.equal(orders(app).length, ordered, 'an order left before its project was on the disk');
      },
      // Stray files may take a while to go after the restart. If the waiting fails, the assertion
      // in the catch looks once more and reports the names of the files that stayed.
      async check({ moment }) {
        await videosArrive(kills);
        await kills.until(() => !leftovers(app).length).catch(() => assert.deepEqual(leftovers(app), [], moment));
      },
    });

    // Rounds 100 to 103 send all six works together, 24 requests in total. Refusals are counted
    // and not asserted, because a failing disk may refuse a request. Within a round, rename and
    // trash aim at the same asset, since both read ids before the new upload has been answered.
    writeFileSync(sign, '');
    let refused = 0;
    for (let round = 100; round < 104; round++) {
      const replies = await Promise.all(Object.values(works).map(work => work(round)));
      refused += replies.filter(reply => reply.status !== 200).length;
    }
    // The sign must go before the wait below, so that paid videos whose saving failed have a
    // working disk to arrive on.
    rmSync(sign);
    const videos = await videosArrive(kills);
    records += check(app, accepted, 'after the disk faults');
    tools.tell(`on a disk that fails now and then, ${refused} of ${4 * Object.keys(works).length} requests were refused`);
    // One is subtracted for the video that was written by hand at the start and was never
    // uploaded.
    tools.tell(`${records} record files read, all whole; ${accepted.size - 1} accepted uploads and ${videos} videos, none lost`);
  },
} satisfies Journey;

/** Returns the names of the Skill files that a catalog's text contains. */
const skillFiles = (catalog: string) => [...catalog.matchAll(/"sha256": "(\w+)"/g)].map(([, name]) => name);

/** Files that must not stay: temporary files, videos that still have their first name, and Skill files that no catalog names. */
function leftovers(app: App): string[] {
  const files = filesBelow(app.library);
  // A Skill file is named after its own SHA-256, so its base name can be compared directly with
  // the hashes that the catalog lists.
  const named = new Set(files.filter(file => CATALOG.test(file)).flatMap(file => skillFiles(readFileSync(file, 'utf8'))));
  return files
    .filter(
      file => /\.(?:tmp|part)$/.test(file) || PLACED_VIDEO.test(file) || (SKILL_FILE.test(file) && !named.has(basename(file))),
    )
    .map(file => basename(file));
}

const change = (app: App, body: object) => app.request('POST', '/api/desktop-local/results', body, OWNER_HEADER);

async function upload(app: App, ids: string[], accepted: Set<string>) {
  const id = randomUUID();
  // The PNG signature is followed by the id, so each upload has its own hash and can be found by
  // content after a rename. With latin1, \x89 becomes one byte; UTF-8 would make two of it and
  // spoil the signature.
  const bytes = Buffer.concat([Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'), Buffer.from(id)]);
  const dataUrl = `data:image/png;base64,${bytes.toString('base64')}`;
  const reply = await app.request('POST', '/api/library/assets', { id, name: '灯笼', kind: 'prop', projectId: 'p1', dataUrl });
  // Only a reply of 200 is a promise to keep the file. A refused or interrupted upload may be
  // missing later without failing the check.
  if (reply.status === 200) {
    ids.push(id);
    accepted.add(hash(bytes));
  }
  return reply;
}

/**
 * The name is also the content of SKILL.md, so different names give files with different hashes.
 */
function saveSkill(app: App, name: string) {
  const files = [{ path: 'SKILL.md', data: Buffer.from(name).toString('base64') }];
  const skill = { id: `skill-${name}`, name, kind: 'prompt', prompt: name };
  return app.request('POST', '/api/library/assets', { ...skill, skillPackage: { format: 1, entry: 'SKILL.md', files } });
}

const orders = (app: App) => app.cloud.log.find({ method: 'POST', path: '/api/derodo/v1/videos' });

function order({ app, now }: Kills, taskNo: string) {
  const body = {
    model: 'yunjing-2-pro',
    prompt: '雪夜灯笼',
    duration: 5,
    ratio: '16:9',
    resolution: '720p',
    projectId: 'p1',
    taskNo,
  };
  // Each call makes a new key from the current time and 16 hexadecimal digits, so every round is
  // an order of its own and not a repeat of an earlier one.
  const key = `web:j2:${now()}:${randomUUID().replaceAll('-', '').slice(0, 16)}`;
  return app.request('POST', '/api/derodo/v1/videos', body, { 'Idempotency-Key': key });
}

/** Reads a file. A temporary file may have been renamed since it was listed. */
function readIfPresent(file: string): [string, Buffer][] {
  try {
    return [[file, readFileSync(file)]];
  } catch (error) {
    // Only a temporary file may vanish between listing and reading; the empty list lets flatMap
    // drop it. Any other file that is missing fails the check.
    if (/\.(?:tmp|part)$/.test(file) && (error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}

/**
 * Checks that all records parse, every accepted file is there or in the trash, and every asset finds its file. Returns the
 * number of records.
 */
function check(app: App, accepted: ReadonlySet<string>, when: string): number {
  const files = new Map(filesBelow(app.library).flatMap(readIfPresent));
  const records = [...files.keys()].filter(file => file.endsWith('.json'));
  for (const file of records) assert.doesNotThrow(() => JSON.parse(String(files.get(file))), `${file} ${when}`);
  const there = new Map([...files].map(([file, content]) => [file, hash(content)]));
  const trashed = new Set(filesBelow(join(app.home, '.local/share/Trash/files')).map(file => hash(readFileSync(file))));
  const stored = new Set(there.values());
  // Files are looked up by content and not by name, so a file that was renamed or moved to the
  // trash still counts as kept.
  for (const one of accepted) assert(stored.has(one) || trashed.has(one), `an accepted file is gone ${when}`);

  const index = records.find(file => file.endsWith('素材索引.json'));
  // Without a catalog the text is "undefined", which contains no hashes, so the loop has nothing
  // to check.
  for (const name of skillFiles(String(index && files.get(index))))
    assert(stored.has(String(name)), `a Skill lost a file ${when}`);
  const { assets, projects } = index ? JSON.parse(readFileSync(index, 'utf8')) : { assets: {}, projects: {} };
  for (const { relative, contentHash, storageProjectId, name } of Object.values<Record<string, string>>(assets)) {
    if (!relative) continue;
    // The first part of the stored path is replaced by the project's root. For example, a/视频/7.mp4
    // becomes 视频/7.mp4 below that root.
    const [, ...path] = relative.split('/');
    const found = there.get(join(projects[storageProjectId ?? ''].root, ...path));
    // The trash counts too, because a kill may come after the file has moved there and before the
    // catalog drops the asset.
    assert(found === contentHash || trashed.has(contentHash ?? ''), `${name} lost its file ${relative} ${when}`);
  }
  return records.length;
}

/** Waits until every paid video is saved, and compares each file with the cloud's. */
async function videosArrive({ app, until }: Kills): Promise<number> {
  const person = await client(app.cloud, 'demo');
  // An order that created no task contributes nothing, so refused orders are not waited for.
  const paid = new Set(orders(app).flatMap(entry => entry.created ?? []));
  type Row = { id: string; state: string; requestKey: string; taskId: string; filePath: string };
  let rows: Row[] = [];
  await until(async () => {
    rows = (await app.request('GET', '/api/desktop-local/project-results?projectId=p1')).body.results ?? [];
    // Both conditions are needed: every() is true for an empty list, so the first alone would pass
    // before any paid video had a row.
    return rows.every(row => row.state === 'saved') && [...paid].every(task => rows.some(row => row.taskId === task));
  });
  for (const row of rows) {
    const cloud = await person.fetch(new Request(`${app.cloud.hosts.cloud}/api/user/tasks/${row.taskId}/content`));
    assert.equal(hash(readFileSync(row.filePath)), hash(new Uint8Array(await cloud.arrayBuffer())), row.filePath);
  }
  return rows.length;
}
