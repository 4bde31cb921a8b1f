// The user renames or moves the default library, sometimes while the program is running.
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, realpathSync, renameSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { createClock } from '../../cloud/core/clock.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';

const QUESTION = '找不到素材库';
/**
 * The outer folder on the desktop. The library's root is one level deeper, in a folder that keeps
 * its name when this one is renamed.
 */
const LIBRARY_FOLDER = 'Davedu素材区';

const makeProject = async (app: App, id: string): Promise<void> => {
  const { status, body } = await app.request('POST', '/api/library/projects', { id, name: id });
  assert.equal(status, 200, JSON.stringify(body));
};
const rootOf = async (app: App) => (await app.page.evaluate(() => window.RozudovuLocalFiles?.info()))?.root;
/**
 * The search covers subfolders, so a video counts wherever its project lies under the given
 * folder.
 */
const works = (folder: string) =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter(name => name.endsWith('.mp4'));

/**
 * Orders a video for 'river', which must exist already, and waits until the folder holds exactly
 * one more. A video saved anywhere else does not end the wait, so the folder passed in is what is
 * being checked.
 */
async function saveVideo(app: App, folder: string): Promise<void> {
  const before = works(folder).length;
  const video = { model: 'yunjing-2-pro', prompt: '雨后的长街', duration: 5, ratio: '16:9', resolution: '720p', taskNo: '1' };
  const key = { 'Idempotency-Key': `web:j2:${Date.now()}:${randomUUID()}` };
  assert.equal((await app.request('POST', '/api/derodo/v1/videos', { ...video, projectId: 'river' }, key)).status, 200);
  app.cloud.clock.advance(600_000);
  await app.until(() => works(folder).length === before + 1);
}

export default {
  title: 'The program finds a renamed or moved library or asks for it, and makes no new one without asking',
  async run({ start, tell }) {
    const app = await start({ as: 'demo', cloud: { clock: createClock({ speed: 0.1 }), pace: 'staged' } });
    const home = realpathSync(app.home);
    // Taken from the program's own path, so the expected roots below can be built for each new
    // place.
    const inner = basename(app.library);
    const questions = () => app.desktop.asked().filter(({ title }) => title === QUESTION);
    await makeProject(app, 'river');
    await saveVideo(app, app.library);

    await app.quit();
    const desktop = join(home, '云盘/桌面');
    // renameSync does not create parents, so the new one must exist before the desktop is moved.
    mkdirSync(join(home, '云盘'));
    renameSync(join(home, 'Desktop'), desktop);
    mkdirSync(join(home, '.config'), { recursive: true });
    // Linux desktops record the place of the desktop in this file, with $HOME standing for the
    // home folder. The program has to follow it, as its old path no longer exists.
    writeFileSync(join(home, '.config/user-dirs.dirs'), 'XDG_DESKTOP_DIR="$HOME/云盘/桌面"\n');
    await app.start();
    const library = join(desktop, LIBRARY_FOLDER, inner);
    assert.equal(await rootOf(app), library);
    await saveVideo(app, library);
    // The old desktop was not created again.
    assert.ok(!readdirSync(home).includes('Desktop'));
    tell('the system moved the desktop: the library opened there, and the next video was saved beside the first');

    // The program keeps running during this check, which puts the folder back before it returns.
    await checkWithoutLibrary(app, join(desktop, LIBRARY_FOLDER));
    tell("while the library's folder was missing, it could not be moved or opened, and another account put nothing in its place");

    await app.quit();
    renameSync(join(desktop, LIBRARY_FOLDER), join(desktop, '我的作品'));
    app.desktop.answer(QUESTION, '退出');
    await app.start({ open: false });
    await app.ended();
    // The question names the old path, although the folder now has another name beside it.
    assert.ok(questions()[0]?.text.includes(library));
    assert.deepEqual(readdirSync(desktop), ['我的作品']);
    tell('after the library was renamed, the next start asked for it and made nothing');

    app.desktop.answer(QUESTION, '选择其他位置');
    // The desktop holds no library under the usual name, so choosing it makes a new one at the
    // default path.
    app.desktop.answer('选择素材库的位置', desktop);
    await app.start();
    await makeProject(app, 'road');
    await app.quit();
    await app.start();
    // One question came from the start that quit and one from the start that chose the desktop.
    // The last start added none.
    assert.deepEqual([await rootOf(app), questions().length], [library, 2]);
    tell('the desktop was chosen: a new library was made there, and the next start opened it');

    await app.quit();
    // Moving the new library away brings the question back. The earlier answer to it still
    // applies; only the chosen folder is replaced.
    renameSync(join(desktop, LIBRARY_FOLDER), join(home, '新的'));
    app.desktop.answer('选择素材库的位置', join(desktop, '我的作品'));
    await app.start();
    await app.quit();
    // 86,400,000 ms are 24 hours.
    app.cloud.clock.advance(86_400_000);
    await app.start();
    // The folder chosen is the renamed outer one, and the root is the inner folder in it. This
    // made the third question, and the start a day later asked nothing.
    assert.deepEqual([await rootOf(app), questions().length], [join(desktop, '我的作品', inner), 3]);
    await saveVideo(app, join(desktop, '我的作品'));
    tell('the renamed folder was chosen: a day later it opened automatically, and the next video was saved there');
  },
} satisfies Journey;

/** Moves the library's folder away, presses two buttons that need it, and signs in to another account. */
async function checkWithoutLibrary(app: App, folder: string): Promise<void> {
  const settings = join(app.userData, 'local-media-settings.json');
  const before = readFileSync(settings, 'utf8');
  const other = join(app.home, '别处');
  mkdirSync(other);
  // This folder is offered as the new place for the library. It must still be empty at the end,
  // because moving a missing library has to fail.
  app.desktop.answer('选择本地项目保存位置', other);
  await app.chooseInMenu('文件', '本地文件');
  // Both buttons must give the same message, so the list is refreshed after each one.
  const press = async (label: string) => {
    await app.page.locator(`#localFiles ::-p-text(${label})`).click();
    await app.page.waitForFunction(
      text => document.querySelector('#localFiles [role=status]')?.textContent.includes(text),
      {},
      '找不到素材库，请确认它所在的磁盘已连接后重试',
    );
    await app.page.locator('#localFiles ::-p-text(刷新)').click();
  };
  // The window is already open, so the folder disappears under a running program.
  renameSync(folder, `${folder}-`);
  for (const label of ['更换位置', '打开文件夹']) await press(label);
  await app.signIn('lowfund');
  // The new account has no project yet, and creating one is refused instead of making a folder at
  // the old path.
  assert.equal((await app.request('POST', '/api/library/projects', { id: 'hill', name: 'hill' })).status, 503);
  assert.deepEqual([readdirSync(other), readFileSync(settings, 'utf8')], [[], before]);
  // With the folder back, the request that was just refused succeeds under the same id. The first
  // account is then restored, because the caller's later videos belong to its project.
  renameSync(`${folder}-`, folder);
  await makeProject(app, 'hill');
  await app.signIn('demo');
}
