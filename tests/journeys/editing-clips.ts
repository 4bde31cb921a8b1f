// Clips of many kinds, each cut at its last frame. The exported episodes are checked by the frame numbers in the picture and by
// the pitch of the sound, which both show the clip's time.
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import type { Frame } from 'puppeteer-core';
import { type ClipOptions, inspectEpisode, makeClip, readSubtitles } from '../clips.ts';
import { exportEpisodes, assertNear, openEditing, recordUntilGood } from '../editing-episodes.ts';
import { editingSteps } from '../editing-steps.ts';
import type { Journey } from '../journey.ts';

type Clip = Omit<ClipOptions, 'id'> & { name: string };

const TONE = { tone: 500, rise: 1000 };
const SPOKEN = { ...TONE, seconds: 1.2 };
const EPISODES: Clip[][] = [
  [
    { name: '25.mp4', ...SPOKEN, fps: 25 },
    { name: '30.mp4', ...SPOKEN, fps: 30 },
    { name: '一帧.mp4', seconds: 0.5, fps: 2 },
    { name: '50.mp4', ...SPOKEN, fps: 50 },
  ],
  [
    { name: '24.mp4', ...SPOKEN, fps: 24 },
    { name: '变速.mp4', ...SPOKEN, fps: 24, form: '-vf select=lt(n\\,14)+not(mod(n\\,5)) -vsync vfr' },
    { name: '两帧.mp4', seconds: 1, fps: 2 },
    { name: '旋转.mp4', ...SPOKEN, fps: 25, turned: true },
  ],
  [
    { name: '无声.mp4', seconds: 1.2, fps: 5 },
    { name: '方形.mp4', ...SPOKEN, fps: 25, size: '180x180' },
    { name: '网络.webm', ...SPOKEN, fps: 25, form: '-c:v libvpx -c:a libopus' },
  ],
];
const CLIPS = EPISODES.flat();
const CUE = { start: 0.25, end: 0.75 };
/** The rate of the fastest clip, and so of every episode. */
const FPS = 50;
const MAX_OFFSET_SECONDS = 0.08;

/** A cut inside the last frame if that frame is long enough, otherwise as near to the end as a cut may be. */
const cutOf = ({ seconds, fps = 24 }: Clip) => seconds - Math.max(0.06, 0.5 / fps);

const median = (values: number[]) => values.toSorted((a, b) => a - b)[values.length >> 1] ?? Number.NaN;

function checkEpisode(path: string, first: number, clips: Clip[], seconds: number, slack: number): string {
  const { frames, stretches, pictureSeconds, soundSeconds, pitchAt } = inspectEpisode(path, FPS);
  assertNear(pictureSeconds, seconds, 'the picture’s length', slack);
  assertNear(soundSeconds, seconds, 'the sound’s length', slack);
  const order = stretches.map(({ clip }) => CLIPS[clip - 1]?.name).join();
  assert.equal(order, clips.map(({ name }) => name).join(), 'a stretch is missing, out of order or there twice');

  const cues = readSubtitles(path.replace('.mp4', '.srt'));
  const late: string[] = [];
  for (const [at, { name, fps = 24, tone, rise = 0 }] of clips.entries()) {
    if (!tone) continue;
    // An episode repeats the frames of slower clips. A frame's number tells the exact time only where that frame first appears.
    const fresh = frames.filter(({ clip, number }, index) => clip === first + at && number > (frames[index - 1]?.number ?? 0));
    const { start, end } = stretches[at]!;
    const heard = fresh
      .filter(({ time }) => time > start + 0.1 && time < end - 0.1)
      .map(({ time, number }) => (pitchAt(time, 450, 1900, 0.03) - tone) / rise - number / fps);
    assertNear(median(heard), 0, `the sound of ${name} against its picture`, MAX_OFFSET_SECONDS);
    // Medians ignore single frames that come late on a busy machine.
    const spoken = fresh.filter(({ number }) => number / fps >= CUE.start && number / fps <= CUE.end);
    const cue = cues.shift();
    assert(spoken.length && cue, `${name} has lost its subtitle`);
    const shown = CUE.start + median(spoken.map(({ time, number }) => time - number / fps));
    assertNear(cue.start, shown, `the subtitle of ${name} against its picture`, MAX_OFFSET_SECONDS);
    late.push(`${name} ${Math.round(median(heard) * 1000)}/${Math.round((cue.start - shown) * 1000)}`);
  }
  assert.equal(cues.length, 0);
  return `${pictureSeconds.toFixed(2)} s of ${seconds.toFixed(2)}; sound/subtitle in ms: ${late.join(', ')}`;
}

/** Keeps every processor busy. Returns a function that ends this. */
function keepBusy(): () => void {
  const workers = Array.from({ length: availableParallelism() }, () => spawn(process.execPath, ['-e', 'for (;;);']));
  return () => {
    for (const worker of workers) worker.kill('SIGKILL');
  };
}

/** How long each piece of the plan is. */
async function plannedSeconds(page: Frame): Promise<number[]> {
  const [starts = [], ends = []] = await Promise.all(
    ['开始秒数', '结束秒数'].map(label =>
      page.$$eval(`#autoEditPlan [aria-label="${label}"]`, fields =>
        fields.map(field => Number((field as HTMLInputElement).value)),
      ),
    ),
  );
  return ends.map((end, index) => end - starts[index]!);
}

export default {
  title: 'Clips of many kinds, cut at their last frames, become episodes of the planned length, in order and in sync',
  alone: true,
  /** The first round is recorded on an idle machine, every later one with all processors busy. */
  async run({ start, tell, times }) {
    const app = await start({
      as: 'demo',
      between: async (request, cloud) =>
        request.url.endsWith('/api/editing/transcribe')
          ? Response.json({ segments: [{ ...CUE, text: '对白' }] })
          : cloud(request),
    });
    // The AI settings can't be read when the page opens; the analysis reads them again.
    app.cloud.arm('refuse', { status: 500, match: { path: '/api/editing/settings' } });
    const page = await openEditing(app, { subtitles: true, format: 'mp4' });
    const { click, go, says, shows, seek, importClips } = editingSteps(page);
    const file = (name: string) => join(app.home, name);
    const paths = EPISODES.flatMap((clips, index) => clips.map(({ name }) => file(`第${index + 1}集 ${name}`)));
    for (const [index, clip] of CLIPS.entries()) makeClip(paths[index]!, { id: index + 1, ...clip });
    const hevc = makeClip(file('手机.mp4'), { id: 15, seconds: 1, form: '-c:v libx265 -x265-params log-level=none' });
    await go('materials', 'analysis');
    assert.match(await importClips(...paths, hevc), /已追加 11 个视频.*手机\.mp4：无法读取视频：手机\.mp4.*HEVC.*H\.264/);
    await click('#autoEditAnalyze');
    await says('方案已生成：11 个保留区间');
    tell('the clip that the browser can’t decode is refused with the reason');

    await go('edit', 'plan');
    const lengths = await plannedSeconds(page);
    let from = 0;
    for (const [index, clip] of CLIPS.entries()) {
      await seek(from + cutOf(clip));
      await click('#autoEditSplitAtCursor');
      await shows('#autoEditTimelineSummary', `${CLIPS.length + index + 1} 个保留区间`);
      from += lengths[index]!;
    }

    await go('export');
    for (let round = 1; round <= times; round++) {
      const isBusy = round > 1;
      await recordUntilGood(async () => {
        const rest = isBusy ? keepBusy() : () => {};
        const folder = await exportEpisodes(page, file('out')).finally(rest);
        let first = 0;
        for (const [index, clips] of EPISODES.entries()) {
          const seconds = lengths.slice(first, first + clips.length).reduce((sum, length) => sum + length, 0);
          tell(checkEpisode(join(folder, `第${index + 1}集.mp4`), first + 1, clips, seconds, isBusy ? 0.3 : 0.2));
          first += clips.length;
        }
      }, tell);
    }
  },
} satisfies Journey;
