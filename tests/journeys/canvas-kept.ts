// The cloud keeps a picture for only a day. What was paid for on the canvas and in chats must stay on this computer.
import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Frame } from 'puppeteer-core';
import { fromBase64 } from '../../app/rules/bytes.ts';
import type { VideoTask } from '../../cloud/video/tasks.ts';
import { act, chooseVideoModel, openCanvas, saved, storedBoard } from '../canvas-page.ts';
import { ask, openChat, openChatAt } from '../chat-steps.ts';
import { cloudHash, downloadFolder, filesIn } from '../finished-videos.ts';
import type { App } from '../harness.ts';
import { picturesIn, picturesMade, sha256 } from '../image-page.ts';
import type { Journey } from '../journey.ts';
import { press } from '../script-steps.ts';

const DAY = 86_400_000;
const FREE_CHAT = '/chat?legacy=1';
/**
 * The pattern covers only the finished picture files, whose path goes on to an index such as
 * /images/0. Refusing it therefore leaves the ordering of a picture and the questions about its
 * job untouched.
 */
const PICTURE = { method: 'GET', path: /\/api\/image-generation\/jobs\/[^/]+\/images\/\d/ };

async function generate(app: App, page: Frame, prompt: string, count: number): Promise<void> {
  await act(page, 'image', '#toolBar');
  await page.select('#nodeCount', String(count));
  await page.focus('#nodePrompt');
  await app.page.keyboard.sendCharacter(prompt);
  await act(page, 'generate-image');
}

async function makeInChat(page: Frame): Promise<void> {
  await ask(page, '画一张千灯夜的江面');
  await press(page, '.reply button', '生成图片');
  await press(page, '.editor button', '确认生成 1 张');
  await page.waitForSelector('.made img');
}

/** Three videos end while another board is open: one is delivered as it is, one upscaled, and one can't be fetched. */
async function makeVideos(app: App, page: Frame, folder: string): Promise<{ boardId: string; tasks: VideoTask[] }> {
  // The test holds the cloud's own task list and clock, so it can decide when each video ends
  // instead of waiting for it.
  const { tasks, clock } = app.cloud.inside;
  const newBoard = async () => {
    await act(page, 'boards');
    await page.waitForSelector('#canvasApp.library-open');
    await act(page, 'new');
    await saved(page);
  };
  await newBoard();
  // Armed before the orders and disarmed after the second newBoard, so that no video ends while
  // its own board is still open.
  const making = app.cloud.arm('video.pending', { ms: DAY, times: 1000 });
  for (const prompt of ['潮水退去', '灯火渐明', '雾锁渡口']) {
    await act(page, 'video', '#toolBar');
    await chooseVideoModel(page);
    await page.focus('#nodePrompt');
    await app.page.keyboard.sendCharacter(prompt);
    await act(page, 'generate-video');
  }
  // The task ids are needed below to find the tasks in the cloud, so all three orders must be
  // answered and stored first.
  await app.until(async () => (await storedBoard(page)).videoJobs?.filter(job => job.items[0]?.taskId).length === 3);
  // Read this before the next newBoard, because the ids returned at the end must be those of the
  // board with the videos, not of the empty one opened next.
  const board = await storedBoard(page);
  await newBoard();
  making.disarm();
  // These are matched to the videos by index: 0 stays plain, 1 is upscaled and 2 loses its source.
  // The caller relies on the same order when it takes the first two tasks apart and compares the
  // three messages.
  const ends = [
    {},
    { upscale: { resolution: '1080p', attempt: 1, startedAt: 0, endsAt: 0 } },
    { fault: { sourceLost: true } },
  ] as const;
  const made = board.videoJobs!.map(({ items }, index) =>
    tasks.change(tasks.tasks.get(items[0]!.taskId)!, { endsAt: clock.now(), ...ends[index] }),
  );
  // Asks for each task once after its end was set. Two files are awaited rather than three,
  // because the video whose source is lost can never be written.
  for (const { id } of made) await app.request('GET', `/api/derodo/v1/videos/${id}`);
  await app.until(() => filesIn(folder).length === 2);
  return { boardId: board.id, tasks: made };
}

/**
 * An img element exists before its file has loaded, and a broken one stays in the page. Both have
 * a naturalWidth of 0, so only pictures that can really be seen are counted.
 */
const picturesShown = (page: Frame, count: number) =>
  page.waitForFunction(
    wanted => [...document.querySelectorAll<HTMLImageElement>('.node > img')].filter(img => img.naturalWidth).length === wanted,
    {},
    count,
  );

export default {
  title: 'Two days later, the canvas still has its pictures and videos, chats have their pictures, and a board can be exported',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const { body } = await app.request('POST', '/api/library/projects', { id: 'inn', name: '临江客栈' });
    const folder: string = body.project.localFolder;
    let page = await openCanvas(app, 'inn');
    await act(page, 'new');
    await saved(page);

    // The cloud makes the pictures, but the program can't fetch them yet.
    const cut = app.cloud.arm('refuse', { status: 503, match: PICTURE, times: 1000 });
    await generate(app, page, '千盏河灯', 2);
    await page.waitForFunction(() => document.querySelectorAll('.node').length === 2);
    // At least one fetch must have been refused before the refusal is lifted. Otherwise the reload
    // could pass without any failed save to repeat.
    await app.until(() => cut.used > 0);
    const { id: boardId } = await storedBoard(page);
    cut.disarm();
    await app.reload();
    page = await openCanvas(app, 'inn', boardId);
    await picturesShown(page, 2);
    await app.until(() => picturesIn(folder).length === 2);
    tell('a save that failed was repeated when the board opened again');

    await makeInChat(await openChat(app, 'inn'));
    await app.until(() => picturesIn(folder).length === 3);
    // Two pictures from the canvas and one from the project's chat make three. This comparison
    // must come before the chat without a project makes a fourth, which isn't expected in this
    // folder.
    assert.deepEqual(picturesIn(folder), await picturesMade(app));
    await makeInChat(await openChatAt(app, FREE_CHAT));
    // The hashes are taken while the pictures are fresh, and serve below to recognise the exported
    // files after the clock has moved.
    const made = await picturesMade(app);
    page = await openCanvas(app, 'inn', boardId);
    const videos = await makeVideos(app, page, join(folder, '视频'));

    await app.quit();
    // The clock moves while the program is closed, so at its next start everything made so far is
    // already two days old, twice the time the cloud keeps a picture.
    app.cloud.clock.advance(2 * DAY);
    await app.start();
    page = await openCanvas(app, 'inn', boardId);
    await picturesShown(page, 2);
    const downloads = downloadFolder(app);
    await act(page, 'export');
    const file = join(downloads, '无限画布 1.davedu-canvas.json');
    // The file can exist before it is completely written. A whole export ends with the last
    // asset's closing quote and the braces of the assets and of the document, which is the text
    // awaited here.
    await app.until(() => existsSync(file) && readFileSync(file, 'utf8').endsWith('"}}'));
    const { assets } = JSON.parse(readFileSync(file, 'utf8')) as { assets: Record<string, string> };
    // Each asset is a data address. The pattern drops everything up to the first comma, so
    // "data:image/png;base64,AAAA" leaves "AAAA" to be decoded and hashed.
    const exported = Object.values(assets).map(address => sha256(fromBase64(address.replace(/^[^,]*,/, ''), '')));
    assert.equal(exported.length, 2);
    assert.ok(exported.every(hash => made.includes(hash)));
    tell('two days later the board showed its pictures, and the export held their files');

    const [plain, upscaled] = videos.tasks;
    // The upscaled task is deleted before its board is opened again, and its card must still
    // finish with its video.
    await app.request('DELETE', '/api/user/tasks', { taskIds: [upscaled!.id], requestKeys: [] });
    page = await openCanvas(app, 'inn', videos.boardId);
    await app.until(async () => (await storedBoard(page)).videoJobs!.every(job => job.status !== 'queued'));
    const { videoJobs = [], nodes } = await storedBoard(page);
    assert.deepEqual(
      videoJobs.map(({ message }) => message),
      ['1 段视频已完成', '1 段视频已完成', '0 段视频已完成，部分失败：视频已过保存期限'],
    );
    // The hashing runs in the frame, where the stored addresses can be fetched as the board itself
    // does. Each byte becomes two hex digits, so 10 gives "0a". A card without a result adds no
    // address, which leaves two hashes for three videos.
    const shown = await page.evaluate(
      urls =>
        Promise.all(
          urls.map(async url => {
            const hash = await crypto.subtle.digest('SHA-256', await (await fetch(url)).arrayBuffer());
            return [...new Uint8Array(hash)].map(byte => byte.toString(16).padStart(2, '0')).join('');
          }),
        ),
      nodes.flatMap(({ resultUrl }) => resultUrl ?? []),
    );
    assert.deepEqual(shown, [await cloudHash(app.cloud, plain!), await cloudHash(app.cloud, upscaled!)]);
    assert.equal(await page.evaluate(() => window.DaveduUpdateRestartPage?.({})), true);
    tell(
      'videos that ended while their board was closed appeared on it, one upscaled; the card of a lost one said why it was lost',
    );

    for (const chat of [await openChat(app, 'inn'), await openChatAt(app, FREE_CHAT)]) await chat.waitForSelector('.made img');
    tell('the chat of the project and the chat without a project still showed their pictures');
  },
} satisfies Journey;
