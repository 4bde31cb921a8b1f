// Paid videos are saved on the user's own disk without a click, and to the last byte even when the connection breaks.
import assert from 'node:assert/strict';
import { createHash, randomUUID } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Journey } from '../journey.ts';

const sha256 = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');

export default {
  title: 'A finished video is saved in its project under its number, complete to the last byte',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const { body } = await app.request('POST', '/api/library/projects', { id: 'tea-house', name: '临江客栈' });
    const videos = join(body.project.localFolder, '视频');
    // Places an order through the program and returns the task's id. Each call makes a new
    // idempotency key, so two orders with the same taskNo are two paid works and not a repetition
    // of one.
    const order = async (taskNo: string): Promise<string> => {
      const video = { model: 'yunjing-2-pro', prompt: '雨后的长街', duration: 5, ratio: '16:9', resolution: '720p' };
      const key = `web:j2:${Date.now()}:${randomUUID()}`;
      const reply = await app.request(
        'POST',
        '/api/derodo/v1/videos',
        { ...video, projectId: 'tea-house', taskNo },
        { 'Idempotency-Key': key },
      );
      return reply.body.task_id;
    };
    // Names that begin with a dot are left out, so only files that a user would see as saved
    // videos are counted.
    const saved = () => readdirSync(videos).filter(name => !name.startsWith('.'));
    /** The hash of the cloud's own file, read directly and not through the program. */
    const original = async (task: string) => {
      const found = app.cloud.inside.deliveries.find(task);
      assert(found);
      return (await app.cloud.inside.deliveries.file(found.task)).sha256;
    };
    const receipt = (task: string) => app.cloud.log.find({ method: 'POST', path: `/api/user/tasks/${task}/local-receipt` })[0];

    const arrived = async (task: string, name: string) => {
      // Waits for the file and for the cloud's answer to the receipt, because either of them can
      // come first.
      await app.until(() => saved().includes(name) && receipt(task)?.status === 200);
      assert.equal(sha256(readFileSync(join(videos, name))), await original(task));
      // The receipt has to carry the hash of the video, so the cloud learns which bytes were saved
      // and not merely that something was.
      assert.match(JSON.stringify(receipt(task)?.body), new RegExp(await original(task)));
    };
    const results = async (): Promise<{ id: string; taskId: string; state: string }[]> =>
      (await app.request('GET', '/api/desktop-local/project-results')).body.results;
    const reads = (task: string) => app.cloud.log.find({ path: `/api/user/tasks/${task}/content` });

    await arrived(await order('12'), '12.mp4');
    // The number is taken already, so the second work gets the suffix -2 and the first file is not
    // overwritten.
    await arrived(await order('12'), '12-2.mp4');
    tell('two works of task 12 were saved while no page asked for them, as 12.mp4 and 12-2.mp4; the cloud has their receipts');
    await app.open('/?project=tea-house#generate');
    await app.reload();
    const page = await app.frame('video');
    const saidSaved = (count: number) =>
      page.waitForFunction(
        wanted => document.querySelector('#taskList')?.textContent?.split('已保存到本地').length === wanted + 1,
        {},
        count,
      );
    await saidSaved(2);
    tell('their cards say that they are saved');

    const content = { path: /^\/api\/user\/tasks\/.*\/content$/ };
    // The fault must be armed before the order, because saving begins without a click and could be
    // over otherwise. The larger size is set afterwards, as it needs the task's id.
    app.cloud.arm('cut-body', { match: content });
    const cut = await order('13');
    app.cloud.arm('video.large', { bytes: 8 << 20, match: { task: cut } });
    await arrived(cut, '13.mp4');
    const rest = reads(cut).at(-1)?.headers ?? {};
    // The last request must ask for the rest and not begin at byte 0: bytes=1048576- would fit,
    // bytes=0- would not.
    assert.match(rest['range'] ?? '', /^bytes=[1-9]\d*-$/);
    // With If-Range the cloud sends the rest only if its file still has this hash. Otherwise the
    // pieces of two different files could be joined.
    assert.equal(rest['if-range'], `"${await original(cut)}"`);
    tell(`a download that broke off was resumed: ${rest['range']}`);
    await saidSaved(3);
    tell('nobody touched the page, and the card of that video says that it is saved');

    // Every attempt gets a web page instead of the video.
    const garbled = app.cloud.arm('not-json', { times: 1000, match: content });
    const lost = await order('14');
    await app.until(async () => (await results()).some(result => result.taskId === lost && result.state === 'error'));
    // Nothing of the web page may be left under the number 14, neither as a whole video nor as a
    // part of one.
    assert.deepEqual(saved().sort(), ['12-2.mp4', '12.mp4', '13.mp4']);
    const retry = await page.waitForSelector('.task-saving::-p-text(重试保存)');
    // The fault has to be gone before the click, or the new attempt would get a web page again.
    garbled.disarm();
    await retry?.evaluate(button => (button as HTMLElement).click());
    await arrived(lost, '14.mp4');
    await saidSaved(4);
    tell('a web page came instead of a video: no file was saved, and the retry button on the card then saved the video');

    const held = app.cloud.arm('hold', { match: content });
    const mine = await order('15');
    // The hold has been used once, so the download is under way when the user signs out.
    await app.until(() => held.used === 1);
    await app.signOut();
    await app.signIn('studio');
    held.release();
    // The released reply may still cause requests. Waiting until the log is quiet gives a wrong
    // save the time to show itself.
    await app.cloud.log.quiet(300);
    const savedFiles = readdirSync(app.library, { recursive: true })
      .map(String)
      .filter(name => name.endsWith('.mp4'));
    // Four videos were saved before: 12, 12-2, 13 and 14. The paths are relative to the library,
    // so each must begin with the folder of the demo account, and a file for studio would break
    // the check.
    assert(savedFiles.length === 4 && savedFiles.every(name => name.startsWith('demo-')), savedFiles.join());
    await app.signIn('demo');
    // The interrupted save is taken up again when its owner signs in, without a new order.
    await arrived(mine, '15.mp4');
    tell('after signing out during a save, the next account got nothing, and the video was saved when its owner was back');
  },
} satisfies Journey;
