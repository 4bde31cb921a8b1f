/*
 * Tests how releases are published, announced and downloaded, on a simulated cloud. The first test
 * goes through the administrator's route and then reads the public feed. The second moves a clock
 * by hand to make a planned release due. The third writes a real file to a temporary folder and
 * reads it through each host.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { availableUpdates, promptCatalog } from '../../app/rules/release-validation.ts';
import { DOWNLOAD_CDN, DOWNLOAD_SITE, packagePath } from '../../app/rules/releases.ts';
import { createClock } from '../core/clock.ts';
import { createCloud, type SimulatedCloud } from '../index.ts';
import { client } from '../test-client.ts';

let cloud: SimulatedCloud;
// Each test stores its cloud in the shared variable, so it is closed even when an expectation
// fails.
afterEach(() => cloud.close());

const prompts = (version: string) => ({ version, notes: '新画风', minClientVersion: '1.2.0', ...promptCatalog() });

test('a repeated request publishes nothing new, and a request with an old revision is refused', async () => {
  cloud = createCloud();
  const path = '/api/admin/client-release';
  const owner = await client(cloud, 'owner');
  // Each call can vary the id, the revision, the version and the sender, which are the things that
  // decide the answer.
  const publish = (mutationId: string, revision: number, version = '1.0.1', by = owner) =>
    by.send('PUT', path, { kind: 'prompts', release: prompts(version), revision, mutationId });

  expect((await publish('a', 1, '1.0.1', await client(cloud, 'operator'))).status).toBe(403);
  const { revision } = (await owner.get(path)).body;
  const first = await publish('a', revision);
  expect(first.body).toMatchObject({ revision: revision + 1, prompts: { version: '1.0.1' } });
  // The revision is out of date by now, but the known id makes this a repeat, so the reply is the
  // same as the first.
  expect((await publish('a', revision)).body).toEqual(first.body);
  // A known id with other content is a conflict.
  expect((await publish('a', revision, '1.0.2')).status).toBe(409);
  // A new id gets no such help: its old revision is refused.
  expect((await publish('b', revision)).status).toBe(409);
  // The revision is right here, so only the two-part version can be the reason.
  expect((await publish('b', revision + 1, '1.0')).body.error).toBe('版本号请填写 1.2.3 这样的三段数字');
  const feed = (await (await client(cloud)).get('/api/client-release')).body;
  expect(feed).toMatchObject({ revision: revision + 1, prompts: { version: '1.0.1' }, app: null });
  expect(feed.availableReleases).toEqual({ app: null, prompts: feed.prompts });
});

test('the sample data publishes new prompts some minutes after the first start', async () => {
  const clock = createClock();
  cloud = createCloud({ clock, sampleWorks: true });
  const visitor = await client(cloud);
  const feed = async () => (await visitor.get('/api/client-release')).body;
  expect(await feed()).toMatchObject({ revision: 1, prompts: null });
  // The sample is planned 15 minutes after the start, so 20 minutes are enough. The next read of
  // the feed publishes it.
  clock.advance(20 * 60_000);
  expect(availableUpdates(await feed(), '1.2.166')).toMatchObject([{ kind: 'prompts', compatible: true }]);
});

test('the files of a release can be read in parts from the cloud and from the download hosts', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'releases-'));
  const path = packagePath({ version: '1.3.0', sha256: 'a'.repeat(64) });
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), '0123456789');
  cloud = createCloud({ releases: folder });
  // Asks for everything from byte 4. Of the ten bytes, that is 4 to 9, six in all.
  const read = async (origin: string, from = path) => {
    const reply = await cloud.fetch(new Request(origin + from, { headers: { Range: 'bytes=4-' } }));
    return [reply.status, reply.headers.get('content-range') ?? reply.headers.get('location'), await reply.text()];
  };
  for (const origin of [cloud.hosts.cloud, DOWNLOAD_SITE, DOWNLOAD_CDN])
    expect(await read(origin)).toEqual([206, 'bytes 4-9/10', '456789']);
  // An armed scenario is used up by one request, so it is armed right before the read it should
  // change.
  cloud.arm('release.no-ranges');
  expect(await read(DOWNLOAD_SITE)).toEqual([200, null, '0123456789']);
  // Read from the cloud's own host, because a request to the CDN is never redirected.
  cloud.arm('release.redirect');
  expect(await read(cloud.hosts.cloud)).toEqual([302, DOWNLOAD_CDN + path, '']);
  expect((await read(DOWNLOAD_SITE, '/desktop-updates/manifest.json'))[0]).toBe(404);
  rmSync(folder, { recursive: true });
});
