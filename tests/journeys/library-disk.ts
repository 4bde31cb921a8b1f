// Puts the library on a disk of its own: reached through a link, disconnected, connected again, and under a new name.
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmdirSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { createClock } from '../../cloud/core/clock.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';

const DOT =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
const QUESTION = '找不到素材库';

/**
 * The id is also the name, so the folder's name can be predicted, as with 'hill' below. The
 * returned path is the one the program reports.
 */
const makeProject = async (app: App, id: string, more = {}): Promise<string> => {
  const { status, body } = await app.request('POST', '/api/library/projects', { id, name: id, ...more });
  assert.equal(status, 200, JSON.stringify(body));
  return body.project.localFolder;
};
/**
 * The body is the same for each video of a project, so every call needs a new key; with a repeated
 * key, an order could be taken for a retry of the last one.
 */
const order = async (app: App, projectId: string) => {
  const video = { model: 'yunjing-2-pro', prompt: '雨后的长街', duration: 5, ratio: '16:9', resolution: '720p', taskNo: '1' };
  const key = { 'Idempotency-Key': `web:j2:${Date.now()}:${randomUUID()}` };
  assert.equal((await app.request('POST', '/api/derodo/v1/videos', { ...video, projectId }, key)).status, 200);
};
/**
 * Names that start with a dot are not counted as videos.
 */
const videosIn = (project: string) => readdirSync(join(project, '视频')).filter(name => !name.startsWith('.'));
const rootOf = async (app: App) => (await app.page.evaluate(() => window.RozudovuLocalFiles?.info()))?.root;

export default {
  title: 'The library can be on any disk. If the disk is missing, the program asks where the library is',
  async run({ start, tell }) {
    // Orders stay unfinished until the clock is moved ahead by 600,000 ms, or ten minutes. This
    // lets the program quit with a video still outstanding.
    const app = await start({ as: 'demo', cloud: { clock: createClock({ speed: 0.1 }), pace: 'staged' } });
    // Links in the home path are resolved first, because the paths that the program reports are
    // compared as plain text.
    const home = realpathSync(app.home);
    const [disk, other, interim] = ['大盘', '新盘', '临时'].map(name => join(home, name)) as [string, string, string];
    const library = join(disk, basename(app.library));
    const settings = join(app.userData, 'local-media-settings.json');
    const questions = () => app.desktop.asked().filter(({ title }) => title === QUESTION);

    const link = join(home, 'Desktop/大盘');
    mkdirSync(disk);
    symlinkSync(disk, link);
    app.desktop.answer('选择', link);
    await app.page.evaluate(() => window.RozudovuLocalFiles?.choose());
    // The link was chosen, but the reported root is the real path behind it.
    assert.equal(await rootOf(app), library);
    const project = await makeProject(app, 'river');
    assert.ok(project.startsWith(library));
    // The chooser gives a token for the folder, and the project is created with it. 'hill'
    // therefore lies directly on the disk, beside the library and not in it, which matters when
    // the disk is renamed.
    const chosen = await app.page.evaluate(() => window.DaveduProjectFolders?.choose());
    assert.equal(
      await makeProject(app, 'hill', { folderToken: chosen && 'token' in chosen && chosen.token }),
      join(disk, 'hill'),
    );
    await order(app, 'river');
    app.cloud.clock.advance(600_000);
    await app.until(() => videosIn(project).length === 1);
    tell('a disk was chosen through a link; the library, new projects and a paid video were saved there');

    await app.quit();
    // The file is changed while the program is stopped, so that it reads this path at the next
    // start.
    writeFileSync(settings, JSON.stringify({ root: join(link, basename(library)) }));
    await app.start();
    await makeProject(app, 'sea');
    tell('a library that was recorded by the path of the link works too');

    // This video is not finished before the program quits. It is the second one in 'river' once
    // the disk is back.
    await order(app, 'river');
    await app.quit();
    const before = readFileSync(settings, 'utf8');
    renameSync(disk, other);
    // An empty folder takes the disk's place, so the path exists but the library does not.
    mkdirSync(disk);
    app.desktop.answer(QUESTION, '退出');
    // The program quits on this answer, so the start must not expect an open library.
    await app.start({ open: false });
    assert.ok(questions()[0]?.text.includes(library));
    await app.ended();
    // The empty folder stayed empty, and the recorded location was not replaced.
    assert.deepEqual([readdirSync(disk), readFileSync(settings, 'utf8')], [[], before]);
    tell('when the disk was missing, a question named the folder, and nothing was made in its place');

    mkdirSync(interim);
    app.desktop.answer(QUESTION, '选择其他位置');
    app.desktop.answer('选择素材库的位置', interim);
    await app.start();
    const standIn = await makeProject(app, 'road');
    assert.ok(standIn.startsWith(interim));
    await order(app, 'road');
    await app.quit();
    tell('another folder held the library for one run, and a video was ordered there');

    // Trying again repeats the question while the disk is missing, so the start cannot be awaited
    // yet. A count above the old one shows that the question has been asked.
    app.desktop.answer(QUESTION, '再试一次');
    const asked = questions().length;
    const starting = app.start();
    await app.until(() => questions().length > asked);
    // rmdirSync fails on a folder with content, so this also proves that nothing was written
    // there. The name must be free before the disk gets it back.
    rmdirSync(disk);
    renameSync(other, disk);
    await starting;
    assert.equal(await rootOf(app), library);
    app.cloud.clock.advance(600_000);
    // Both outstanding videos arrive in one run. The one for 'road' goes to the interim folder
    // although the library is elsewhere by now.
    await app.until(() => videosIn(project).length === 2 && videosIn(standIn).length === 1);
    tell('the disk came back while the question was open: the library opened, and each video went to the folder of its project');

    const asset = { id: 'lamp', name: '灯笼', kind: 'prop', projectId: 'river', dataUrl: DOT };
    assert.equal((await app.request('POST', '/api/library/assets', asset)).status, 200);
    await app.quit();
    renameSync(disk, other);
    app.desktop.answer(QUESTION, '选择其他位置');
    // The disk itself is chosen, and the library's folder inside it is found, as the root below
    // shows.
    app.desktop.answer('选择素材库的位置', other);
    await app.start();
    const seen = questions().length;
    // The asset was saved under the disk's old name, so its recorded place has to follow the
    // rename.
    assert.equal((await app.request('GET', '/api/library/assets/lamp/content')).status, 200);
    await order(app, 'hill');
    app.cloud.clock.advance(600_000);
    // The same holds for a project folder outside the library.
    await app.until(() => videosIn(join(other, 'hill')).length === 1);
    await app.quit();
    await app.start();
    // An unchanged count means that the second start opened the new place without a question.
    assert.deepEqual([await rootOf(app), questions().length], [join(other, basename(library)), seen]);
    assert.equal(existsSync(disk), false);
    tell('the disk got a new name and the user chose it: the library opened with its projects, also at the next start');
  },
} satisfies Journey;
