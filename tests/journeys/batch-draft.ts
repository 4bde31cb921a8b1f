// The user works on a draft while a batch runs in the same composer. Whatever the user adds belongs to the draft, and must never
// get into the shot that the composer is showing.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import type { Frame } from 'puppeteer-core';
import {
  chooseModel,
  enterProject,
  createProjectWithAssets,
  holdCountdown,
  openPanel,
  orders,
  press,
  says,
  textOf,
  uploadDocument,
  type VideoWindow,
} from '../batch-page.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';
import { closeCenter, openCenter, pressNamed } from '../works-steps.ts';

const SHOTS = ['雨落在江面上。', '一只白鹭飞过。', '渡船靠岸。', '灯一盏盏熄灭。'];
const SKILL = '镜头缓缓推近。';
/** After some seconds without input, the composer shows the next shot. This time is longer than that. */
const REST_MS = 6_000;

const pictures = (page: Frame) => page.evaluate(() => (window as unknown as VideoWindow).state.images.map(({ name }) => name));

/** Changes the draft while the composer shows a shot. */
async function duringShot(page: Frame, number: number, act: () => Promise<unknown>): Promise<void> {
  const goOn = await holdCountdown(page);
  await says(page, '#batchShotNote', `第 ${number} 镜`);
  await act();
  assert.equal(await page.$('#batchShotNote'), null);
  await goOn();
}

/** Chooses a picture for the draft, slowly: no shot may take over the composer while the file chooser is open. */
async function choosePicture(app: App, page: Frame): Promise<void> {
  const [chooser] = await Promise.all([app.page.waitForFileChooser(), press(page, '#uploadBtn')]);
  await new Promise(done => setTimeout(done, REST_MS));
  assert.equal(await page.$('#batchShotNote'), null);
  await chooser.accept([join(import.meta.dirname, '../../cloud/media/lamp.jpg')]);
  await page.waitForFunction(() => (window as unknown as VideoWindow).state.images[0]?.status === 'ok');
}

export default {
  title: "A prompt, a Skill and a picture that are added during a run go into the user's draft, and into no paid shot",
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    await createProjectWithAssets(app);
    const skill = { id: 'skill-camera', name: '运镜', kind: 'prompt', projectId: '', prompt: SKILL, inLibrary: true };
    await app.request('POST', '/api/library/assets', skill);
    const page = await enterProject(app);
    await openPanel(page);
    await uploadDocument(app, page, '第一集.json', JSON.stringify(SHOTS));
    await says(page, '#batchNotice', `导入 ${SHOTS.length} 个分镜`);
    await press(page, '#batchStart');
    await chooseModel(page, 'yunjing-2-pro', '720p', 5);
    await press(page, '#batchMinimize');

    await app.until(() => orders(app).length === 1);
    await duringShot(page, 2, async () => {
      await press(page, '#taskList .status-succeed ::-p-text(使用提示词)');
      await choosePicture(app, page);
    });
    assert.deepEqual([await textOf(page, '#editor'), await pictures(page)], [SHOTS[0], ['lamp']]);
    tell('"使用提示词" put its text into the draft, and no shot took over the composer while the user chose a picture');

    await app.until(() => orders(app).length === 2);
    await duringShot(page, 3, async () => {
      const host = await openCenter(app, page);
      await pressNamed(host, '#worksCenter', 'Skill');
      await pressNamed(host, '#worksCenter .skill-card', '使用');
      await says(page, '#editor', SKILL);
      await closeCenter(app);
    });
    assert.equal(await textOf(page, '#editor'), SHOTS[0] + SKILL);
    tell('a Skill from the works center went into the draft too');

    await says(page, '.batch-dock', '完成 4/4');
    assert.deepEqual(
      orders(app).map(({ input }) => [input.prompt, input.media?.length ?? 0]),
      SHOTS.map(text => [text, 0]),
    );
    assert.deepEqual([await textOf(page, '#editor'), await pictures(page)], [SHOTS[0] + SKILL, ['lamp']]);
    tell('all four shots were sent as they were written, and the draft is complete');
  },
} satisfies Journey;
