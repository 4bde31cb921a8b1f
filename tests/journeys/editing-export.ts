// Plays the preview, and stops exports in several ways. Finished episodes must be kept. Unfinished episodes must leave no files.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import type { Frame } from 'puppeteer-core';
import { copyPickedFolder, inspectEpisode, makeClip } from '../clips.ts';
import { openEditing, planEpisodes, runExport } from '../editing-episodes.ts';
import { editingSteps } from '../editing-steps.ts';
import type { Journey } from '../journey.ts';

/**
 * The names are the ones that installFaults compares. The empty name means an export without a
 * fault.
 */
type Fault =
  | ''
  | 'no conversion'
  | 'late picture'
  | 'stall'
  | 'no playback'
  | 'no frames'
  | 'encoder error'
  | 'hidden'
  | 'cancel'
  | 'full disk';

/**
 * Each fault happens once, after `skip` episodes. The program also makes short recordings to test the recorder. They ask for data
 * more often than every 250 ms, and get no faults.
 */
function installFaults(page: Frame): Promise<void> {
  // The function runs inside the page, so it can use nothing from this module. It replaces methods
  // on the browser's prototypes, which also reaches objects that the program creates later.
  return page.evaluate(() => {
    const plan = { fault: '', skip: 0 };
    // Tells whether the fault happens at this call, and then clears it. With skip 1, the first
    // call finds 1 > 0, lowers skip to 0 and returns false; the second finds 0 > 0 false and
    // strikes; the third finds no fault. Calls that ask for another fault leave skip alone.
    const strikes = (fault: string) => {
      if (plan.fault !== fault || plan.skip-- > 0) return false;
      plan.fault = '';
      return true;
    };
    const { write } = FileSystemWritableFileStream.prototype;
    FileSystemWritableFileStream.prototype.write = async function (data) {
      if (!strikes('full disk')) return write.call(this, data);
      // Part of the data is really written before the error, so the program has an unfinished file
      // to clear away.
      await write.call(this, (data as Blob).slice(0, 1000));
      throw new DOMException('磁盘已满', 'QuotaExceededError');
    };
    const { postMessage } = Worker.prototype;
    Worker.prototype.postMessage = function (message, transfer) {
      // The worker gets no message and so can't answer. The event waits in a microtask, so that it
      // comes after postMessage has returned, as a real error would.
      if (strikes('no conversion')) queueMicrotask(() => this.dispatchEvent(new ErrorEvent('error')));
      else postMessage.call(this, message, transfer as StructuredSerializeOptions);
    };
    let clip: HTMLMediaElement;
    const { play } = HTMLMediaElement.prototype;
    HTMLMediaElement.prototype.play = async function () {
      // Remembers the element that was played last, because the stall below has to slow down that
      // clip.
      clip = this;
      if (strikes('no playback')) throw new DOMException('The play() request was interrupted.', 'AbortError');
      return play.call(this);
    };
    const { start } = MediaRecorder.prototype;
    MediaRecorder.prototype.start = function (slice) {
      // An interval of 250 ms marks the recording of an episode; other recordings start unchanged
      // and don't use up skip.
      if (slice !== 250) return start.call(this, slice);
      // The track has to go before the recorder starts, so that the recording contains no picture
      // from its beginning.
      if (strikes('no frames')) this.stream.removeTrack(this.stream.getVideoTracks()[0]!);
      start.call(this, slice);
      const began = performance.now();
      // The empty loop blocks the page's main thread for half a second, so its scripts can't draw
      // a picture during that time.
      if (strikes('late picture')) while (performance.now() - began < 500);
      if (strikes('encoder error'))
        queueMicrotask(() => this.dispatchEvent(new ErrorEvent('error', { error: new Error('busy') })));
      // The program can pause the recorder for a stalled clip only after the recording has started.
      if (strikes('stall'))
        this.addEventListener('start', () => {
          clip.playbackRate = 0;
          setTimeout(() => (clip.playbackRate = 1), 600);
        });
      if (strikes('cancel')) this.addEventListener('start', () => document.getElementById('autoEditRun')?.click());
      if (!strikes('hidden')) return;
      this.addEventListener('start', () => {
        // The value on the document itself hides the browser's own getter. Listeners run during
        // dispatchEvent and see a hidden page; deleting the value then brings the real one back.
        // The deletion works only because the property is configurable.
        Object.defineProperty(document, 'hidden', { value: true, configurable: true });
        document.dispatchEvent(new Event('visibilitychange'));
        Reflect.deleteProperty(document, 'hidden');
      });
    };
    // Shares the same object with the window, so exportWith can set a new fault without installing
    // the replacements again.
    Object.assign(window, { faultPlan: plan });
  });
}

export default {
  title: 'The preview plays across cuts; a cancelled or failed export keeps the finished episodes and leaves nothing else',
  alone: true,
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const page = await openEditing(app);
    const { click, go, says, shows, seek, text } = editingSteps(page);
    // The first clip is red with a tone and the second blue and silent, one second each. The
    // picture's colour therefore tells which side of the cut is shown.
    const clips = await planEpisodes(app, page, [
      { seconds: 1, tone: 440, colour: [200, 30, 30] },
      { seconds: 1, fps: 2, colour: [30, 30, 200] },
    ]);

    const colour = () =>
      page.$eval('#autoEditEffectCanvas', canvas => {
        // Looks at one pixel near the corner and skips its green value. Equal red and blue count
        // as black, so an empty canvas is not taken for a clip.
        const [red = 0, , blue = 0] = (canvas as HTMLCanvasElement).getContext('2d')!.getImageData(5, 5, 1, 1).data;
        if (red === blue) return 'black';
        return blue > red ? 'blue' : 'red';
      });
    await seek(0.5);
    assert.equal(await colour(), 'red');
    await click('#autoEditPlayTimeline');
    await shows('#autoEditTimelinePosition', '00:02.0 / 00:02.0');
    assert.equal(await colour(), 'blue');

    // During the last frame of the silent clip, its player has already ended. Playing it would begin the clip again.
    await seek(1.6);
    // The handle refers to the array inside the page, so jsonValue later also returns the seeks
    // that the listener has added since. At 1.6 s the preview is in the second of the blue clip's
    // two half-second frames.
    const sought = await page.evaluateHandle(() => {
      const times: number[] = [];
      const source = document.querySelector<HTMLVideoElement>('#autoEditSourcePreview');
      source?.addEventListener('seeking', () => times.push(source.currentTime));
      return times;
    });
    await click('#autoEditPlayTimeline');
    await shows('#autoEditTimelinePosition', '00:02.0 / 00:02.0');
    assert(!(await sought.jsonValue()).includes(0), 'the clip began again');
    await click('#autoEditExpandPreview');
    await page.waitForSelector('#autoEditPreviewViewer[data-expanded="true"]');
    const slider = await page.waitForSelector('#autoEditExpandedSeek:enabled');
    const { x, y, width, height } = (await slider?.boundingBox())!;
    const { mouse } = app.page;
    await mouse.move(x + width - 10, y + height / 2);
    await mouse.down();
    // Ends 20 pixels to the left of the slider, so that it surely reaches zero. The steps send
    // moves in between, like a real drag.
    await mouse.move(x - 20, y + height / 2, { steps: 20 });
    await mouse.up();
    await shows('#autoEditExpandedPosition', '00:00.0 / 00:02.0');
    // The position may change before the picture of the new place has been drawn, so the colour is
    // awaited.
    await app.until(async () => (await colour()) === 'red');
    await app.page.keyboard.press('Escape');
    await page.waitForSelector('#autoEditPreviewViewer[data-expanded="false"] #autoEditExpandPreview:focus');
    tell(
      'the preview played across the cut to the end; the expanded viewer was dragged back to the start and gave its focus back',
    );

    await go('export');
    await installFaults(page);
    const out = join(app.home, 'out');
    let known: string[] = [];
    /** What has appeared in the picked folder since the last look. */
    async function written(): Promise<{ paths: string[]; names: string[] }> {
      // Compares with the previous look, so it has to be called after each export that writes
      // something; otherwise the next look would include those files. The export folder's changing
      // name is cut to "/", so its first episode reads /第1集.webm.
      const all = await copyPickedFolder(page, out);
      const paths = all.filter(path => !known.includes(path));
      known = all;
      return { paths, names: paths.map(path => path.replace(/^剪辑_[\dTZ-]+_[0-9a-f]{8}\//, '/')) };
    }
    async function exportWith(fault: Fault, skip: number, meanwhile?: () => Promise<unknown>) {
      // Replaces both the fault and the count, so nothing that an earlier export left unused
      // carries over.
      await page.evaluate(plan => Object.assign(Reflect.get(window, 'faultPlan'), plan), { fault, skip });
      return runExport(page, meanwhile);
    }

    // Each fault skips one episode and strikes in the second. The full disk must stay last,
    // because the steps after the loop save the episode that was recorded but could not be
    // written.
    for (const [fault, badge, message] of [
      ['cancel', '已取消', /^导出已取消；已完成集数仍可下载。$/],
      ['no playback', '导出失败', /^浏览器无法播放素材，请重新点击导出。；已完成集数仍可下载。$/],
      ['no frames', '导出失败', /^导出结果没有可解码的视频画面.*已完成集数仍可下载。$/],
      ['full disk', '导出失败', /^保存失败：磁盘已满；已生成成片保留/],
    ] as const) {
      const ending = await exportWith(fault, 1);
      assert.match(ending[1], message);
      assert.equal(ending[0], badge);
      const { paths, names } = await written();
      // The folder comes first, so paths[1] is the episode; the later slice(1) drops the folder
      // for the same reason.
      assert.deepEqual(names, ['/', '/第1集.webm']);
      assert.equal(inspectEpisode(join(out, paths[1]!)).stretches[0]?.clip, 1);
      tell(`${fault} in the second episode: the first is saved and plays, nothing of the second is left`);
    }

    await click('#autoEditSelectAllOutputs');
    await click('#autoEditSaveOutputs');
    await says('已保存 2 个成片');
    assert.deepEqual((await written()).names, ['/', '/第1集.webm', '/第2集.webm']);
    tell('the episode that could not be written was saved later, without a second recording');

    const stalled = await exportWith('stall', 1);
    assert.equal(stalled[0], '全部导出完成', stalled[1]);
    const lengths = (await written()).paths.slice(1).map(path => inspectEpisode(join(out, path)).pictureSeconds);
    // The tolerance is smaller than the stall: if the 0.6 s were recorded too, the second episode
    // would last about 1.6 s and fail.
    assert(lengths.length === 2 && lengths.every(length => Math.abs(length - 1) < 0.3), `episodes of ${lengths} s`);
    tell('an episode keeps its length although its clip stopped for 0.6 s');

    assert.deepEqual(await exportWith('hidden', 0), ['导出失败', '录制时页面已切到后台，导出已停止。请保持页面在前台。']);
    assert.deepEqual((await written()).names, []);
    const browser = await app.page.createCDPSession();
    // No fault is set here. The window is really minimised during the export, by closing the page
    // and answering the program's question with "minimize".
    const minimised = await exportWith('', 0, async () => {
      await browser.send('Page.close');
      await app.page.click('.desktop-exit-modal [data-answer="minimize"]');
    });
    assert.match(minimised.join(), /^导出失败,.*页面已切到后台/);
    // On a busy computer the first episode may be ready before the window is minimised.
    assert(!(await written()).names.includes('/第2集.webm'));
    const { windowId } = await browser.send('Browser.getWindowForTarget');
    await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
    // The next export must not start while the page still counts as minimised, or it would stop
    // for that reason.
    await app.page.waitForSelector('html:not([data-minimised])');

    const [badge, message] = await exportWith('encoder error', 0, () => app.open('video'));
    assert.equal(badge, '全部导出完成', message);
    const episodes = (await written()).paths.slice(1).map(path => inspectEpisode(join(out, path)));
    // More than one distinct frame shows that the picture moves and didn't freeze when the other
    // page came to the front.
    assert.deepEqual(
      episodes.map(({ video, stretches }) => [video?.codec_name, stretches[0]?.clip, stretches[0]!.distinct > 1]),
      [
        ['vp8', 1, true],
        ['vp8', 2, true],
      ],
    );
    tell(
      'a hidden or minimised window stops the export; an encoder that fails early is replaced, and another page may be in front',
    );

    // The previous export ended with the video page open, so the editing page has to come back
    // before its controls are used.
    await app.open('editing');
    await page.select('#autoEditFormat', 'mp4');
    const failure = 'MP4 转换组件加载或运行失败，请改用 WebM 导出后重试。';
    assert.deepEqual(await exportWith('no conversion', 0), ['导出失败', `${failure}；已完成集数仍可下载。`]);
    const unconverted = await written();
    // MP4 was chosen, but the first episode is kept as the WebM that was recorded, and the export
    // ends before the second.
    assert.deepEqual(unconverted.names, ['/', '/第1集.webm']);
    assert.equal(inspectEpisode(join(out, unconverted.paths[1]!)).stretches[0]?.clip, 1);
    assert((await text('#autoEditOutputs')).includes(failure), 'the episode says why it is no MP4');
    tell('an episode that can’t become an MP4 is saved as it was recorded');

    await page.select('#autoEditFormat', 'webm');
    await click('#autoEditMute');
    const silent = await exportWith('late picture', 0);
    assert.equal(silent[0], '全部导出完成', silent[1]);
    tell('an episode without sound was exported although its first picture came late');

    // The second click on the same button turns the sound on again. This change alone must take
    // the status back to 方案待复核.
    await click('#autoEditMute');
    assert.equal(await text('#autoEditStatus'), '方案待复核');
    // Writes a different video over the second clip's file, at the same path, so that the imported
    // file no longer matches what is on the disk.
    makeClip(clips[1]!, { id: 3, seconds: 1 });
    const changed = await exportWith('', 0);
    assert.match(changed[1], /^无法读取视频：第2集.mp4（文件已被修改、移动或删除，请重新导入）/);
    tell('a changed setting cleared the status "exported"; a clip that was changed on the disk had to be imported again');
  },
} satisfies Journey;
