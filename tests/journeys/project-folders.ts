// Users rename project folders and libraries, and move them to other computers. The works in them must still be found.
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { copyFileSync, cpSync, readdirSync, readFileSync, realpathSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { createClock } from '../../cloud/core/clock.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';

/**
 * Falls back to the library itself when no entry starts with 'demo-'.
 */
const accountIn = (library: string) => join(library, readdirSync(library).find(name => name.startsWith('demo-')) ?? '');
/** The videos that already have their number as name. Until then, a video has two names for a moment. */
const videosIn = (project: string) => readdirSync(join(project, '视频')).filter(name => /^[\d-]+\.mp4$/.test(name));

const makeProject = async (app: App, id: string, name = id): Promise<void> => {
  const { status, body } = await app.request('POST', '/api/library/projects', { id, name });
  assert.equal(status, 200, JSON.stringify(body));
};

async function order(app: App, projectId: string): Promise<void> {
  const video = { model: 'yunjing-2-pro', prompt: '雨后的长街', duration: 5, ratio: '16:9', resolution: '720p', taskNo: '1' };
  // A fresh key for each call makes two equal orders two videos instead of a repeat of one.
  const key = { 'Idempotency-Key': `web:j2:${Date.now()}:${randomUUID()}` };
  assert.equal((await app.request('POST', '/api/derodo/v1/videos', { ...video, projectId }, key)).status, 200);
}

async function writeScript(app: App, projectId: string, text: string): Promise<void> {
  const path = `/api/library/workflow/${projectId}/draft`;
  const { revision } = (await app.request('GET', path)).body;
  // The revision just read goes back with the change, so the library can tell which state of the
  // draft was edited.
  const change = { revision, mutationId: randomUUID(), value: { version: 1, text, assets: [] } };
  assert.equal((await app.request('PUT', path, change)).status, 200);
}

const scriptsIn = (project: string) => {
  const names = readdirSync(join(project, '剧本')).filter(name => name.endsWith('.txt'));
  return names.map(name => readFileSync(join(project, '剧本', name), 'utf8'));
};

/** Waits until every work is found in the folder that its project has now. */
const findsAll = (app: App) =>
  app.until(async () => {
    const { assets } = (await app.request('GET', '/api/desktop-local/results')).body;
    // `every` is true for an empty list, so the length is checked first; otherwise the wait would
    // end before the works are listed.
    return assets.length > 0 && assets.every(({ fileState }: { fileState: string }) => fileState === 'saved');
  });

/** Orders a video for each project, and waits until it is saved in that project's folder. */
async function orderVideosInto(app: App, account: string, folders: Record<string, string>): Promise<void> {
  // Counted before ordering, so videos that are already there, even copied ones, don't matter:
  // each folder must gain exactly one.
  const counts = Object.values(folders).map(folder => [join(account, folder), videosIn(join(account, folder)).length] as const);
  // Let the cloud make the videos immediately: if a video isn't ready, the program asks again only after a while.
  app.cloud.clock.speed = 5000;
  await Promise.all(Object.keys(folders).map(id => order(app, id)));
  // Back to the slow clock, which the later steps need to act while a video is still being made.
  app.cloud.clock.speed = 0.1;
  await app.until(() => counts.every(([folder, count]) => videosIn(folder).length === count + 1));
  await findsAll(app);
}

export default {
  title: 'A project’s folder is found after the user renames or copies it, and projects open although the index is damaged',
  async run({ start, tell }) {
    // A function, because the second program needs a clock of its own.
    const options = () => ({ as: 'demo', cloud: { clock: createClock({ speed: 0.1 }), pace: 'staged' as const } });
    const app = await start(options());
    for (const id of ['river', 'hill', 'road']) await makeProject(app, id);
    const account = realpathSync(accountIn(app.library));
    const at = (name: string) => join(account, name);
    await orderVideosInto(app, account, { river: 'river', hill: 'hill', road: 'road' });

    await app.quit();
    renameSync(at('river'), at('第一季'));
    await app.start();
    await findsAll(app);
    tell('a project’s folder was renamed while the program was closed: its works were found');

    renameSync(at('第一季'), at('第二季'));
    await app.page.evaluate(() => window.DaveduProjectFolders?.open('river'));
    await app.until(() => app.desktop.opened().includes(at('第二季')));
    // At the slow clock the order is still open when the folder gets its next name. The jump of
    // the clock then finishes it, as the second video after the one from the first round.
    await order(app, 'river');
    renameSync(at('第二季'), at('定稿'));
    app.cloud.clock.advance(600_000);
    await app.until(() => videosIn(at('定稿')).length === 2);
    tell('the folder was renamed while the program was open, and while a video was being made: the video was saved there');

    await makeProject(app, 'stream', 'river');
    // The order matters: hill must leave its name before road can take it. Afterwards the name
    // 'river' belongs to stream, and 'hill' to road.
    renameSync(at('hill'), at('山'));
    renameSync(at('road'), at('hill'));
    await orderVideosInto(app, account, { river: '定稿', stream: 'river', hill: '山', road: 'hill' });
    // Names with a dot are left out, and both lists are sorted because a directory has no fixed
    // order.
    assert.deepEqual(
      readdirSync(account)
        .filter(name => !name.includes('.'))
        .sort(),
      ['river', 'hill', '山', '定稿'].sort(),
    );
    tell('a new project and another one took the old names: each project kept its own folder');

    const restart = async () => {
      await app.quit();
      await app.start();
      await findsAll(app);
    };
    // The copy is made at three videos. One more goes into the original before its renaming and
    // one after it, so the original ends at five and the copy must stay at three.
    cpSync(at('定稿'), at('定稿 备份'), { recursive: true });
    await orderVideosInto(app, account, { river: '定稿' });
    renameSync(at('定稿'), at('二稿'));
    await restart();
    await orderVideosInto(app, account, { river: '二稿' });
    await restart();
    assert.deepEqual([videosIn(at('二稿')).length, videosIn(at('定稿 备份')).length], [5, 3]);
    tell(
      'the user copied a project’s folder and renamed the original: its works were found, and a new one was saved beside them',
    );

    await writeScript(app, 'river', '第一版剧本');
    await app.quit();
    // Here the original gets the new name and the copy takes over the old one. Both hold five
    // videos; the copy gains one as 二稿 and one as 三稿, which gives seven and five.
    cpSync(at('二稿'), at('二稿 副本'), { recursive: true });
    renameSync(at('二稿'), at('二稿 第一版'));
    renameSync(at('二稿 副本'), at('二稿'));
    await app.start();
    await orderVideosInto(app, account, { river: '二稿' });
    await writeScript(app, 'river', '第二版剧本');
    renameSync(at('二稿'), at('三稿'));
    await restart();
    await app.request('GET', '/api/library/workflow/river/draft');
    await orderVideosInto(app, account, { river: '三稿' });
    assert.deepEqual([scriptsIn(at('三稿')), scriptsIn(at('二稿 第一版'))], [['第二版剧本'], ['第一版剧本']]);
    assert.deepEqual([videosIn(at('三稿')).length, videosIn(at('二稿 第一版')).length], [7, 5]);
    tell('the user kept an older version of a project, went on in a copy and renamed that: the older version stayed as it was');

    // Without `force`, files that road already has are kept, and just the missing ones are added.
    // The marker is then overwritten, so two folders carry the marker of the project hill.
    cpSync(at('山'), at('hill'), { recursive: true, force: false });
    copyFileSync(at('山/项目.json'), at('hill/项目.json'));
    await restart();
    await orderVideosInto(app, account, { road: 'hill', hill: '山' });
    await restart();
    tell('another project’s files were copied into a project’s folder, with their marker: both kept their folders and works');

    await app.quit();
    const films = join(realpathSync(app.home), 'Desktop/我的作品');
    renameSync(join(films, '../Davedu素材区'), films);
    const moved = accountIn(join(films, basename(app.library)));
    renameSync(join(moved, '三稿'), join(moved, '终稿'));
    // Both answers are prepared before the start, because the program asks while starting. The
    // folder chosen is the parent of the library, not the library itself.
    app.desktop.answer('找不到素材库', '选择其他位置');
    app.desktop.answer('选择素材库的位置', films);
    await app.start();
    await orderVideosInto(app, moved, { river: '终稿' });
    tell('the library and a project’s folder were renamed together: both were found');

    await app.quit();
    const other = await start(options());
    await other.quit();
    // The first start created this library; it has to go so that the moved one can take its exact
    // path.
    rmSync(other.library, { recursive: true });
    renameSync(dirname(moved), other.library);
    const brought = accountIn(other.library);
    renameSync(join(brought, '山'), join(brought, '远山'));
    await other.start();
    await orderVideosInto(other, brought, { river: '终稿', hill: '远山' });
    tell('the library was moved to a computer with another home folder: all works were found, and new ones were saved there');

    // An empty file isn't valid JSON, so the index can't be read.
    writeFileSync(join(brought, '素材索引.json'), '');
    await other.reload();
    const entered = new Set<string>();
    // Four projects exist by now: river, hill, road and stream. Cards are chosen by position, so
    // the set of ids proves that no project was opened twice.
    for (const nth of [1, 2, 3, 4]) {
      const desk = await other.open('/#projects');
      await (await desk.waitForSelector(`.project-card:nth-of-type(${nth}) .enter`))?.click();
      await desk.waitForFunction(() => document.body.dataset['studioView'] === 'home');
      const id = (await desk.evaluate(() => window.DaveduProjects?.id())) ?? '';
      entered.add(id);
      // A successful status isn't enough: the answer must name the same project.
      for (const kind of ['config', 'draft']) {
        const { status, body } = await other.request('GET', `/api/library/workflow/${id}/${kind}`);
        assert.deepEqual([status, body.project?.id], [200, id], JSON.stringify(body));
      }
    }
    assert.equal(entered.size, 4);
    tell('with an empty index every project opened');
  },
} satisfies Journey;
