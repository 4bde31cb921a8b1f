// Makes two episodes with subtitles from clips whose frames are numbered, starting with the default settings.
import assert from 'node:assert/strict';
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { inspectEpisode, makeClip, makeMusic, pickOwnFolder, readSubtitles } from '../clips.ts';
import { BadTiming, exportEpisodes, assertNear, recordUntilGood } from '../editing-episodes.ts';
import { editingSteps } from '../editing-steps.ts';
import type { Journey } from '../journey.ts';

/**
 * Turns frame numbers into seconds: frame 60 is 2.5 seconds into a clip.
 */
const FPS = 24;
/**
 * The index is the clip's number. The 0 stands in the place of the flash, which has no tone to
 * check.
 */
const TONES = [0, 440, 660, 880];
const WATERMARK = '████';
/** Seconds. A recording happens in real time, and a busy machine drops frames. */
const SLACK = 0.3;
/**
 * Seconds. The longest time for which a clip's picture may stand still in the recording.
 */
const LONGEST_STILL = 0.6;

/** What each episode shows, in order: clip (0 for the flash), start and end in the clip. The middle of clip 2 is cut out. */
const PLANNED = [
  [
    [1, 0, 2.5],
    [0, 0, 0.15],
    [2, 0, 1],
  ],
  [
    [2, 3, 4],
    [0, 0, 0.15],
    [3, 0, 2.5],
  ],
] as const;
/**
 * 2.5 + 0.15 + 1 in the first episode, 1 + 0.15 + 2.5 in the second. Being equal, they also put
 * the end of the first episode at 3.65 on the project's timeline.
 */
const EPISODE_SECONDS = 3.65;

/**
 * Compares one exported file with its row in `PLANNED`. A wrong order of clips or a lost sound
 * throws `BadTiming`, while a wrong format, watermark or caption fails as a plain assertion.
 */
function checkEpisode(path: string, index: 0 | 1): void {
  const episode = inspectEpisode(path);
  assert.match(episode.container, /mp4/);
  assert.deepEqual([episode.video?.codec_name, episode.audio?.codec_name], ['h264', 'aac']);
  assert.deepEqual([episode.video?.pix_fmt, episode.video?.color_space], ['yuv420p', 'bt709']);
  assert.doesNotMatch(episode.video?.profile ?? '', /4:4:4/);
  assertNear(episode.pictureSeconds, EPISODE_SECONDS, 'the picture’s length', SLACK);
  assertNear(episode.soundSeconds, EPISODE_SECONDS, 'the sound’s length', SLACK);
  const order = episode.stretches.map(({ clip }) => clip).join();
  // This must come before the loop. Once the order matches, there is a stretch for each planned
  // entry, and the loop can read it by index.
  if (order !== PLANNED[index].map(([clip]) => clip).join()) throw new BadTiming(`the clips come in the order ${order}`);
  let time = 0;
  for (const [at, [clip, from, to]] of PLANNED[index].entries()) {
    const seen = episode.stretches[at]!;
    assertNear(seen.start, time, `the start of clip ${clip}`, SLACK);
    // Adds up the planned lengths, not the measured ones, so small errors don't pile up. It stands
    // before the `continue` because the flash takes time too: in the first episode clip 2 starts
    // at 2.5 + 0.15 = 2.65.
    time += to - from;
    if (!clip) continue;
    assertNear(seen.first / FPS, from, `the first frame of clip ${clip}`, SLACK);
    // `last` is the number of the last frame seen, and that frame still lasts 1/24 second. A clip
    // that ends with frame 59 ends at 60 / 24 = 2.5.
    assertNear((seen.last + 1) / FPS, to, `the last frame of clip ${clip}`, SLACK);
    assertNear(seen.longestStill, 0, `the longest still picture of clip ${clip}`, LONGEST_STILL);
    // The tone is measured in the middle of the stretch, away from the cuts. The negated
    // comparison also catches `NaN`, which a plain `<=` would let through.
    if (!(episode.toneAt((seen.start + seen.end) / 2, TONES[clip]!) > 0.04))
      throw new BadTiming(`clip ${clip} has lost its sound`);
  }

  // The music's pitch tells the time in the project. In the second episode the music must continue where the first one ended.
  const musicTime = (episode.pitchAt(2, 1400, 2400) - 1500) / 100;
  // The pitch starts at 1500 and rises by 100 each second. Two seconds into the first episode it
  // should be 1700, and in the second 1500 + 100 × 5.65 = 2065. Music that started anew would give
  // 1700 again.
  assertNear(musicTime, index * EPISODE_SECONDS + 2, 'the music’s time', SLACK);

  const cues = readSubtitles(path.replace('.mp4', '.srt'));
  // The limit also catches cues that carry the project's time: in the second episode those would
  // lie beyond 3.65 seconds.
  assert(cues.length >= 2 && cues.every(cue => cue.end <= EPISODE_SECONDS + SLACK));
  const longest = cues.toSorted((a, b) => b.end - b.start - (a.end - a.start))[0]!;
  // The middle of the longest cue is as far as possible from the moments when a caption appears or
  // goes, so a small shift in the recording does no harm.
  const frame = episode.frames[Math.round(((longest.start + longest.end) / 2) * FPS)]!;
  // Around the frame counter a clip has only one colour. Any other colour there is a watermark or a caption.
  const ground = frame.brightness(0, 0, 0.2, 0.2);
  // Samples nine small patches below each other, from `top` down to about 0.09 of the height
  // further. One patch that differs from the ground by more than 15 is enough, since letters leave
  // gaps between their strokes.
  const isPainted = (left: number, top: number) =>
    Array.from({ length: 9 }, (_, row) => top + row / 90).some(
      y => Math.abs(frame.brightness(left, y, left + 0.03, y + 0.005) - ground) > 15,
    );
  // The second condition makes sure that the mark sits in the corner and doesn't run across the
  // whole top.
  assert(isPainted(0.93, 0) && !isPainted(0.5, 0), 'no watermark at the top right');
  assert(isPainted(0.25, 0.82), 'no caption is in the picture');
}

export default {
  title: 'Clips are imported, analysed, cut, reviewed and exported, and the exported episodes match the plan',
  alone: true,
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const file = (name: string) => join(app.home, name);
    // Plain text under a video's name. It can be picked like the others, but not be read as a
    // video.
    writeFileSync(file('损坏.mp4'), 'no video');
    const clips = [
      makeClip(file('客栈.mp4'), { id: 1, seconds: 2.5, tone: TONES[1], colour: [60, 90, 190] }),
      file('损坏.mp4'),
      makeClip(file('大漠.mp4'), { id: 2, seconds: 4, tone: TONES[2], colour: [190, 100, 40] }),
      makeClip(file('竹林.mp4'), { id: 3, seconds: 2.5, tone: TONES[3], colour: [40, 150, 70] }),
    ];
    // Without stored settings, the first analysis below has to open the settings page.
    await app.request('DELETE', '/api/editing/settings');
    await app.request('POST', '/api/library/projects', { id: 'inn', name: '临江客栈' });
    await app.open('/?project=inn#home');
    await app.page.locator('[data-creative-nav="editing"]').click();
    const page = await app.frame('editing');
    const { click, set, pick, go, says, shows, seek, importClips } = editingSteps(page);
    const atRoute = (route: string) => page.waitForSelector(`[data-edit-page="${route}"]:not([hidden])`);

    await click('.entry [data-edit-route="materials"]');
    await app.page.waitForSelector('[data-project-tools]:not([hidden]) [data-creative-nav="editing"][aria-current]');
    assert.match(await importClips(...clips), /^已追加 3 个视频.*损坏\.mp4：/);
    tell('a message names the clip that can’t be read, and the other three are added');

    await go('materials', 'analysis');
    await click('#autoEditAnalyze');
    await atRoute('settings');
    await shows('#autoEditConfigMessage', '请先保存所需AI接口');
    for (const group of ['AI', 'ASR']) {
      await set(`#autoEdit${group}Endpoint`, 'https://ai.example/v1');
      await set(`#autoEdit${group}Model`, 'model');
      await set(`#autoEdit${group}Key`, 'secret');
    }
    await click('#autoEditTestASR');
    await shows('#autoEditASRTestMessage', '连接成功');
    await click('#autoEditSaveAI');
    await shows('#autoEditConfigMessage', '已加密保存');
    assert.equal(await page.$eval('#autoEditAIKey', field => (field as HTMLInputElement).value), '');
    tell('an analysis without AI settings opened the settings');

    const sent = (kind: string) => app.cloud.log.find({ method: 'POST', path: `/api/editing/${kind}` });
    // `skip: 1` lets the first vision request pass, so that the failure hits the second clip while
    // the others still succeed.
    app.cloud.arm('editing.fail', { times: 2, skip: 1, match: { path: '/api/editing/vision' } });
    await go('materials', 'analysis');
    await click('#autoEditAnalyze');
    await shows('#autoEditStatus', '部分分析完成');
    assert.match(await says('大漠.mp4 画面：'), /若“大漠\.mp4”仍无法分析，可在剪辑方案中取消保留其区间/);
    await click('#autoEditAnalyze');
    // 2.5 + 4 + 2.5 seconds and two flashes of 0.15 make 9.3.
    await says('方案已生成：3 个保留区间，总长 00:09.3');
    const [, failed, , repeated] = sent('vision');
    // Clip 3 is analysed twice: the first request lacked the last scene of clip 2, whose analysis had failed.
    assert.deepEqual([sent('vision').length, sent('transcribe').length], [5, 3]);
    // The repeated request has the same body, and what it created is what the failed one had been
    // refused for.
    assert.deepEqual([repeated?.created, repeated?.bodyHash], [failed?.refused, failed?.bodyHash]);
    tell('after one failure the other clips were still analysed, and the failed request was sent again under its id');

    await go('edit', 'plan');
    // Clip 2 starts at 2.65, after clip 1 and a flash. The times are therefore seconds 1 and 3 of
    // that clip, and each split adds one interval to the 3 there were.
    for (const [time, pieces] of [
      [3.65, 4],
      [5.65, 5],
    ] as const) {
      await seek(time);
      await click('#autoEditSplitAtCursor');
      await shows('#autoEditTimelineSummary', `${pieces} 个保留区间`);
    }
    // The third entry is the middle of clip 2, from 1 to 3. Without it, 9.3 − 2 = 7.3 seconds
    // remain, which is two episodes of 3.65.
    await click('#autoEditPlan > :nth-child(3) .check');
    await shows('#autoEditTimelineSummary', '4 个保留区间 · 成片总长 00:07.3（包含闪黑） · 待整体效果复核后分集');

    await go('music', 'watermark');
    await set('#autoEditWatermark', WATERMARK);
    await pick('autoEditMusicFile', makeMusic(file('配乐.wav'), 9));
    await says('配乐已导入');
    await pickOwnFolder(page);
    await go('export');
    // This export is expected to stop and ask for a look at the effects. The one after the
    // confirmation stops again, for the endings of the episodes.
    await click('#autoEditRun');
    await says('预览并确认完整项目效果');
    await click('#autoEditPreviewEffects');
    await shows('#autoEditEffectsSummary', `含 2 处闪黑，共 00:00.3） · 水印：${WATERMARK}`);
    await says('正在预览完整项目');
    await page.waitForSelector('#autoEditConfirmEffects:enabled');
    await click('#autoEditStopTimeline');
    // The message of the stopped preview must be gone before the effects are confirmed.
    await page.waitForFunction(() => !document.getElementById('autoEditMessage')?.textContent);
    await click('#autoEditConfirmEffects');
    await atRoute('edit');

    await go('export');
    await click('#autoEditRun');
    await says('在分集列表确认钩子');
    // The first episode ends here, at 3.65 on the timeline, and the hook is set at this point.
    await seek(EPISODE_SECONDS);
    await click('#autoEditSetHook1');
    await says('第1集钩子设在保留时间轴');
    await click('#autoEditEpisodeList .primary');
    await says('第2集结尾已确认');
    tell('two cuts were made by hand; the export started only after the effects and both endings had been confirmed');

    await go('export');
    // Export and checks are in one callback, so another attempt makes a new recording and doesn't
    // check the old one again.
    await recordUntilGood(async () => {
      const folder = await exportEpisodes(page, file('out'));
      // The comparison is exact: a leftover or additional file in the folder fails too.
      assert.deepEqual(readdirSync(folder).sort(), ['第1集.mp4', '第1集.srt', '第2集.mp4', '第2集.srt']);
      for (const index of [0, 1] as const) checkEpisode(join(folder, `第${index + 1}集.mp4`), index);
    }, tell);
    tell('both episodes are H.264 with sound, and have the planned cuts, flashes, captions, watermark, music and subtitles');
  },
} satisfies Journey;
