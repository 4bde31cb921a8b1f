// Sends episodes and raw clips to a Jianying draft, and interrupts such transfers.
import assert from 'node:assert/strict';
import { appendFileSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { Frame } from 'puppeteer-core';
import { copyPickedFolder, inspectEpisode, makeClip } from '../clips.ts';
import { openEditing, planEpisodes, runExport } from '../editing-episodes.ts';
import { editingSteps } from '../editing-steps.ts';
import type { Journey } from '../journey.ts';

/**
 * Dialogs are matched by this title twice: to give the folder as the answer, and at the end to
 * count how often the user was asked.
 */
const CHOOSER = '选择剪映草稿目录';
/**
 * 4 × 1024 × 1024 = 4,194,304 bytes. It must equal the size of the pieces that the program sends,
 * because halfway() expects a file of exactly this length while the second piece is held.
 */
const CHUNK = 4 * 1024 * 1024;
const UUID = /[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/g;

/** Returns a draft's two JSON documents as text, with placeholders for the values that differ between drafts. */
function documentsOf(folder: string, began: number): string {
  const [content, meta] = ['draft_content.json', 'draft_meta_info.json'].map(file =>
    JSON.parse(readFileSync(join(folder, file), 'utf8')),
  );
  // Durations are in microseconds; the comparison with inspectEpisode later divides them by
  // 1,000,000.
  const [first, second] = content.materials.videos.map((video: { duration: number }) => video.duration);
  // The creation time is in microseconds too. Divided by 1000 it can be compared with Date.now(),
  // so it has to fall between the click and this check.
  const written = meta.tm_draft_create / 1000;
  assert(written >= began && written <= Date.now());
  const ids: string[] = [];
  // The same moment occurs in two units, told apart by size. For 1,700,000,000,000 ms, the value
  // 1,700,000,000,000,000 is larger and becomes 'now in µs', while 1,700,000,000 is smaller and
  // becomes 'now in s'.
  const text = JSON.stringify({ content, meta }, (_, value) => {
    if (value === written * 1000 || value === Math.floor(written / 1000)) return value > written ? 'now in µs' : 'now in s';
    if (typeof value !== 'string') return value;
    // The draft's folder has to be replaced before its parent, since its path begins with the
    // parent's path; in the other order DRAFT would never match. Backslashes become slashes, so
    // one expected file also serves Windows paths.
    return value.replace(folder, 'DRAFT').replace(dirname(folder), 'ROOT').replaceAll('\\', '/');
  });
  // Lengths of 1000000 and 2000000 would give the keys 1000000 → A, 2000000 → B and 3000000 → A+B.
  // The episodes need different lengths, or B would overwrite A.
  const lengths = new Map([first, second, first + second].map((length, index) => [String(length), ['A', 'B', 'A+B'][index]]));
  // Ids are numbered by first appearance: push returns the new length, so the first id gets 0. A
  // repeated id gets its earlier number, which keeps references between fields comparable. Numbers
  // of six or more digits are replaced only if they are a known length, and the added quotes keep
  // the text valid JSON.
  return text
    .replace(UUID, id => `id ${ids.includes(id) ? ids.indexOf(id) : ids.push(id) - 1}`)
    .replace(/(?<=:)\d{6,}/g, number => (lengths.has(number) ? `"${lengths.get(number)}"` : number));
}

/** Returns a clip that is two chunks and one byte long. It is filled up with a box that players skip. */
function largeClip(path: string): Buffer {
  // The total is 8,388,609 bytes, which splits into two full pieces and a third of one byte.
  const filling = Buffer.alloc(2 * CHUNK + 1 - readFileSync(makeClip(path, { id: 3, seconds: 1 })).length, 'filling');
  // An MP4 box starts with its size as four big-endian bytes, header included, followed by its
  // four-letter type. Both overwrite the start of the filling text.
  filling.writeUInt32BE(filling.length);
  filling.write('free', 4);
  appendFileSync(path, filling);
  return readFileSync(path);
}

/**
 * Controls for a transfer that is stopped midway. Cancelling only aborts the signal; the held read
 * still waits for release. A rejected transfer is turned into its message, so both outcomes can be
 * compared as text.
 */
interface Held {
  cancel(): void;
  release(): void;
  ending: Promise<string>;
}

/** Sends the page's raw clips, and holds the transfer before its second chunk. */
function holdTransfer(page: Frame) {
  // A handle is needed because functions and promises cannot be copied out of the page. It arrives
  // once the second read has begun.
  return page.evaluateHandle(
    () =>
      new Promise<Held>(held => {
        const cancelling = new AbortController();
        const { arrayBuffer } = Blob.prototype;
        let reads = 0;
        // The first read passes through. The second restores the original method before it waits,
        // so the third read and later transfers are not held.
        Blob.prototype.arrayBuffer = async function () {
          if (++reads < 2) return arrayBuffer.call(this);
          Blob.prototype.arrayBuffer = arrayBuffer;
          // This uses ending, which is declared below and must be set by the time of the second
          // read. Being inside an object, it does not make the outer promise wait for the transfer
          // to end.
          await new Promise<void>(release => held({ release, cancel: () => cancelling.abort(), ending }));
          return arrayBuffer.call(this);
        };
        const ending = window.RozudovuAutoEdit!.exportOriginalClips({ signal: cancelling.signal }).then(
          draft => (draft as { folder: string }).folder,
          error => error.message,
        );
      }),
  );
}

export default {
  title: 'Episodes are copied exactly into a Jianying draft; a transfer that is cancelled, fails or breaks off leaves nothing',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const root = join(app.home, '剪映草稿');
    mkdirSync(root);
    let page = await openEditing(app, { mute: true, format: 'mp4' });
    // These helpers belong to the frame that is open now. After a reload, page is another frame
    // and needs its own editingSteps.
    const { click, go, says } = editingSteps(page);
    await planEpisodes(app, page, [{ seconds: 1 }, { seconds: 2 }]);
    await go('export');
    const [badge, message] = await runExport(page);
    assert.equal(badge, '全部导出完成', message);
    const episodes = (await copyPickedFolder(page, app.home)).slice(1).map(path => join(app.home, path));

    await click('#autoEditSelectAllOutputs');
    // The chooser has no answer yet, so this press ends as a cancelled import. It still counts as
    // one of the two questions at the end.
    await click('#autoEditJianyingOutputs');
    await says('已取消导入剪映，视频保留。');
    app.desktop.answer(CHOOSER, root);
    const began = Date.now();
    await click('#autoEditJianyingOutputs');
    const told = await says('已保存 2 个视频');
    // The default name lets an empty folder fail at the pattern below with a clear message.
    const [name = '', ...others] = readdirSync(root);
    const draft = join(root, name);
    assert.match(name, /^Davedu-自动剪辑成片-[0-9a-f]{8}$/);
    assert.deepEqual(others, []);
    assert.equal(told, `已保存 2 个视频到「${draft}」。未找到剪映，请手动打开剪映。草稿未显示时，不代表导入成功。`);
    assert.deepEqual(readdirSync(draft).sort(), ['draft_content.json', 'draft_meta_info.json', 'media', '导入说明.txt']);
    const { videos } = JSON.parse(readFileSync(join(draft, 'draft_content.json'), 'utf8')).materials;
    for (const [index, episode] of episodes.entries()) {
      assert(readFileSync(join(draft, 'media', `00${index + 1} ${basename(episode)}`)).equals(readFileSync(episode)));
      assert(Math.abs(videos[index].duration / 1_000_000 - inspectEpisode(episode).pictureSeconds) < 0.2);
    }
    const expected = readFileSync(join(import.meta.dirname, '../files/jianying-draft.json'), 'utf8');
    const documents = documentsOf(draft, began);
    // deepEqual ignores the order of keys but shows which field differs. The comparison of text
    // after it also checks the order.
    assert.deepEqual(JSON.parse(documents), JSON.parse(expected));
    assert.equal(documents, JSON.stringify(JSON.parse(expected)), 'the fields are not in their order');
    tell('the draft holds exact copies of both episodes, and every field of both documents is as expected');
    // The root must be empty again: halfway() takes its first entry as the running draft, and
    // nothingIsLeft waits for no entries.
    rmSync(draft, { recursive: true });

    // The name tests cleaning as well: in the draft, the question mark becomes a space and the
    // extension is in lower case.
    const raw = join(app.home, '镜头?1.MP4');
    const bytes = largeClip(raw);
    async function reloadWithRawClip(): Promise<void> {
      // The mark disappears with the old window, so the wait below cannot be satisfied by the
      // document that is about to be reloaded.
      await app.page.evaluate(() => Object.assign(window, { beforeReload: true }));
      await app.chooseInMenu('视图', '刷新工作台');
      await app.page.locator('#siteConfirmDialog[open] [data-answer="accept"]:enabled').click();
      await app.page.waitForFunction(() => !('beforeReload' in window) && document.readyState === 'complete');
      page = await openEditing(app);
      await editingSteps(page).go('materials');
      await editingSteps(page).importClips(raw);
    }
    async function halfway() {
      const transfer = await holdTransfer(page);
      const media = join(root, readdirSync(root)[0]!, 'media');
      // Exactly one piece is on disk here, which proves that the interruption comes in the middle
      // of the file.
      assert.equal(readFileSync(join(media, '001 镜头 1.mp4')).length, CHUNK);
      const end = () =>
        transfer.evaluate(held => {
          held.release();
          return held.ending;
        });
      return { transfer, media, end };
    }
    const nothingIsLeft = () => app.until(() => readdirSync(root).length === 0);

    await reloadWithRawClip();
    const cancelled = await halfway();
    // The signal is aborted while the read is held; end() then releases the read and collects the
    // message.
    await cancelled.transfer.evaluate(held => held.cancel());
    assert.equal(await cancelled.end(), '已取消传送');
    await nothingIsLeft();

    const failing = await halfway();
    // Without its folder, the next piece has no file to go to.
    rmSync(failing.media, { recursive: true });
    assert.match(await failing.end(), /^找不到文件/);
    await nothingIsLeft();

    const network = await app.page.createCDPSession();
    await network.send('Network.enable');
    const block = (urls: string[]) => network.send('Network.setBlockedURLs', { urls });
    const unsent = await halfway();
    // Blocking begins after the first piece has arrived, so the connection breaks midway. It is
    // lifted again for the transfers that follow.
    await block(['*/desktop/bytes']);
    assert.equal(await unsent.end(), '连接中断，请重试');
    await block([]);
    await nothingIsLeft();

    // Nothing disturbs this transfer. It shows that the three failures before it do not prevent a
    // complete copy.
    const whole = await halfway();
    assert.equal(await whole.end(), dirname(whole.media));
    assert(readFileSync(join(whole.media, '001 镜头 1.mp4')).equals(bytes));
    rmSync(dirname(whole.media), { recursive: true });

    // Keep the page from ending its transfer: the main process must clean up without the page's help.
    await page.evaluate(() => window.addEventListener('pagehide', event => event.stopImmediatePropagation()));
    // This transfer is never released; the reload takes its page away.
    await halfway();
    await reloadWithRawClip();
    await nothingIsLeft();

    await halfway();
    // Only the editing frame goes this time, while the page around it stays loaded.
    await (await page.frameElement())!.evaluate(frame => frame.remove());
    await nothingIsLeft();
    // One question was left unanswered and one was answered. The transfers of raw clips did not
    // ask again.
    assert.equal(app.desktop.asked().filter(({ title }) => title.includes(CHOOSER)).length, 2);
    tell('transfers that were cancelled, failed or lost their page left no folder, and the next transfer worked');
  },
} satisfies Journey;
