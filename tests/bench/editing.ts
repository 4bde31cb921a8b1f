// Measures automatic editing: the memory for a very large clip, the plan of a long project, the conversion to MP4, and how many
// frames preview and export keep.
import { execFileSync } from 'node:child_process';
import { rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import ffmpeg from '@ffmpeg-installer/ffmpeg';
import type { ElementHandle, Frame } from 'puppeteer-core';
import type {} from '../../app/ui/editing/engines.ts';
import type { Line, Measurement } from '../bench.ts';
import { median, round } from '../bench-windows.ts';
import { copyPickedFolder, inspectEpisode } from '../clips.ts';
import { openEditing, planEpisodes, runExport } from '../editing-episodes.ts';
import { editingSteps } from '../editing-steps.ts';
import { type App, startApp } from '../harness.ts';

const FPS = 24;
const EPISODE_SECONDS = 60;
const PREVIEW_SECONDS = 5;
const FILM_SECONDS = 10;
const LARGE_BYTES = 2 * 1024 ** 3;

/** Two seconds of noise, repeated until the file is large enough. */
function makeLargeClip(folder: string): string {
  // Noise compresses badly, and with a fixed quantizer and every frame a key frame the short piece
  // is already big. That keeps the number of repeats low.
  const [piece, large] = [join(folder, 'piece.mp4'), join(folder, 'large.mp4')];
  const run = (...args: string[]) => execFileSync(ffmpeg.path, ['-v', 'error', '-y', ...args]);
  // Both sources are endless, and -t 2 ends the piece. These options are split at spaces, so none
  // may contain one; the paths are passed separately for that reason.
  const noise = '-f lavfi -i color=gray:s=1280x720:r=24,noise=alls=60:allf=t -f lavfi -i sine=r=48000 -t 2';
  run(...`${noise} -c:v libx264 -preset ultrafast -qp 16 -g 1 -pix_fmt yuv420p -c:a aac`.split(' '), piece);
  // The option gives the number of extra plays, so the result holds one copy more than the
  // quotient. A piece of 50 MiB gives 41 repeats, or 42 copies. Copying the streams avoids
  // encoding 2 GiB again.
  run('-stream_loop', String(Math.ceil(LARGE_BYTES / statSync(piece).size)), '-i', piece, '-c', 'copy', large);
  return large;
}

/**
 * A hidden file field gives the page a real File for a path on disk, so the test need not send the
 * clip's bytes through evaluate.
 */
const fileField = (page: Frame): Promise<ElementHandle<HTMLInputElement>> =>
  page.evaluateHandle(() =>
    document.body.appendChild(Object.assign(document.createElement('input'), { type: 'file', hidden: true })),
  );

async function measureLargeClip(app: App, page: Frame): Promise<Line> {
  const path = makeLargeClip(app.home);
  const session = await app.browser.target().createCDPSession();
  const { processInfo } = await session.send('SystemInfo.getProcessInfo');
  // The renderer processes are looked up once. One that starts later is not part of the sum.
  const pages = processInfo.flatMap(({ type, id }) => (type === 'renderer' ? [id] : []));
  // ps prints one line of KiB for each process. Lines of 102400 and 51200 add up to 150 MiB.
  const memory = () =>
    String(execFileSync('ps', ['-o', 'rss=', '-p', pages.join()]))
      .split('\n')
      .reduce((sum, kib) => sum + Number(kib) / 1024, 0);
  const field = await fileField(page);
  await field.uploadFile(path);
  // Taken after the file is chosen, so the result is the growth caused by reading and analysing
  // the clip.
  const before = memory();
  let most = before;
  // Sampling five times a second can miss a shorter peak. Every sample also blocks this process
  // until ps has answered.
  const watch = setInterval(() => (most = Math.max(most, memory())), 200);
  const began = performance.now();
  let windows = 0;
  try {
    // One job serves all the calls below, so whatever the page keeps for a job adds up over the
    // whole clip, as the measurement needs.
    const job = await page.evaluateHandle(() => window.RozudovuEditMedia!.createJob('analysis'));
    const { duration } = await field.evaluate(({ files }, job) => window.RozudovuEditMedia!.readClip(files![0]!, job), job);
    // Goes through the clip in windows of 30 s, the last one shorter. A clip of 84 s gives 30, 30
    // and 24 s, and windows ends at 3 for the detail line.
    for (; windows * 30 < duration; windows++) {
      await field.evaluate(
        async ({ files }, job, start, length) => {
          const media = window.RozudovuEditMedia!;
          const { silent } = await media.extractFileAudioWindow(files![0]!, start, length, job);
          // The clip has a tone from start to end, so a silent window means that its sound was not
          // read.
          if (silent) throw new Error(`The window at ${start} s has lost its sound.`);
          await media.analyzeFrames(files![0]!, start, start + length, job);
        },
        job,
        windows * 30,
        Math.min(30, duration - windows * 30),
      );
    }
  } finally {
    // Also runs after a failure; otherwise the timer would go on calling ps once the browser is
    // gone.
    clearInterval(watch);
  }
  const detail = `${windows} windows of sound and frames in ${round((performance.now() - began) / 1000)} s`;
  rmSync(path);
  return { name: "page's memory for a clip of 2 GiB", value: round(most - before), unit: 'MiB', aim: '≤ 300', detail };
}

async function measurePlan(page: Frame): Promise<Line> {
  const times = await page.evaluate(() => {
    const thirds = [0, 10, 20].map(start => ({ start, end: start + 10 }));
    const change = { sceneChange: true, sceneChangeReason: '换了地点', sceneChangeConfidence: 0.9 };
    const turn = { storyBoundary: true, boundaryReason: '转折', boundaryConfidence: 0.9 };
    // 200 clips with three scenes each make 600 scenes, every one marked as a scene change and a
    // story boundary. Keys run on across clips: the first scene of clip 1 is 3 and follows 2. The
    // very first follows -1, which no scene has. The issue from 4 to 12 s crosses the cut at 10 s.
    const clips = Array.from({ length: 200 }, (_, n) => ({
      duration: 30,
      subtitles: thirds.map(({ start }) => ({ start: start + 1, end: start + 8, text: '台词' })),
      analysis: {
        scenes: thirds.map((third, k) => ({
          ...third,
          ...change,
          ...turn,
          sceneKey: `${n * 3 + k}`,
          sceneFromKey: `${n * 3 + k - 1}`,
        })),
        issues: [{ start: 4, end: 12 }],
      },
    }));
    return ['hooks', 'scene', 'duration'].map(episodeMode =>
      Array.from({ length: 5 }, () => {
        const began = performance.now();
        window.RozudovuEditPlan!.buildPlan(clips, { episodeMode });
        return performance.now() - began;
      }),
    );
  });
  // Takes the median of five runs for each mode, then the slowest mode, so one slow mode cannot
  // hide behind two quick ones.
  return { name: 'plan of 200 clips', value: round(Math.max(...times.map(median))), unit: 'ms', aim: '≤ 100' };
}

/** Converts a grainy film to MP4. The film is encoded the way a browser records. */
async function measureConversion(app: App, page: Frame): Promise<Line[]> {
  const path = join(app.home, 'film.webm');
  const film = `-f lavfi -i testsrc2=s=1920x1080:r=30:d=${FILM_SECONDS} -vf noise=alls=12:allf=t,format=yuv420p`;
  const recorded = '-c:v libvpx-vp9 -deadline realtime -cpu-used 8 -row-mt 1 -b:v 13685760';
  execFileSync(ffmpeg.path, ['-v', 'error', '-y', ...`${film} ${recorded}`.split(' '), path]);
  const field = await fileField(page);
  await field.uploadFile(path);
  const { ms, bytes } = await field.evaluate(async ({ files }) => {
    // The film is read before the clock starts. Starting the worker is timed with the conversion,
    // because its script loads after the constructor has returned.
    const bytes = await files![0]!.arrayBuffer();
    const worker = new Worker('/media-compat-worker.js');
    const began = performance.now();
    return new Promise<{ ms: number; bytes: number }>((done, fail) => {
      worker.onmessage = ({ data }) => {
        // A message with neither bytes nor an error is passed over, and the promise goes on
        // waiting.
        if (data.bytes) done({ ms: performance.now() - began, bytes: data.bytes.byteLength });
        if (data.error) fail(new Error(data.error));
      };
      // Listing the buffer as transferable moves it to the worker without a copy. It is empty on
      // this side afterwards.
      worker.postMessage({ id: 1, kind: 'video', quality: 'editing-original', frameRate: 30, bytes }, [bytes]);
    });
  });
  const name = 'film with grain at 1920x1080 as MP4';
  // Both values are for one second of film: 18,000 ms give 1.8 s, and 100,000,000 bytes give 80
  // Mbit/s.
  return [
    { name: `${name}: time for each second`, value: round(ms / 1000 / FILM_SECONDS), unit: 's', aim: '≤ 2.5' },
    { name: `${name}: size`, value: round((bytes * 8) / 1_000_000 / FILM_SECONDS), unit: 'Mbit/s', aim: '≤ 120' },
  ];
}

/** The share of the clip's frames that reach the canvas while the project plays. */
async function previewedShare(page: Frame): Promise<number> {
  const { click } = editingSteps(page);
  await click('#autoEditPlayTimeline');
  // Counting starts once playback is under way, so the delay of starting is not taken for lost
  // frames.
  await page.waitForFunction(() => document.querySelector<HTMLVideoElement>('#autoEditSourcePreview')!.currentTime > 0.2);
  const times = await page.evaluate(
    seconds =>
      new Promise<number[]>(done => {
        // A canvas returns the same context for each request of the same kind, so replacing
        // drawImage on this object catches the page's own calls. The prototype's method still does
        // the drawing.
        const context = document.querySelector<HTMLCanvasElement>('#autoEditEffectCanvas')!.getContext('2d')!;
        const seen = new Set<number>();
        context.drawImage = (video: CanvasImageSource, ...place: number[]) => {
          Reflect.apply(CanvasRenderingContext2D.prototype.drawImage, context, [video, ...place]);
          // The frame's timestamp tells which picture of the clip was drawn. It is in
          // microseconds, and the set drops a picture that is drawn twice.
          const frame = new VideoFrame(video);
          seen.add(frame.timestamp / 1_000_000);
          // An open VideoFrame holds on to decoder memory, and playback could stall if these piled
          // up.
          frame.close();
          if (Math.max(...seen) - Math.min(...seen) >= seconds) done([...seen]);
        };
      }),
    PREVIEW_SECONDS,
  );
  await click('#autoEditStopTimeline');
  // A span counts its first and last frame, hence the 1. Five seconds at 24 frames are 120 steps
  // and 121 frames, so 115 seen give 95 %.
  return (100 * times.length) / (Math.round((Math.max(...times) - Math.min(...times)) * FPS) + 1);
}

async function measureEpisode(app: App, page: Frame, size: string): Promise<Line[]> {
  await planEpisodes(app, page, [{ seconds: EPISODE_SECONDS, tone: 440, size }]);
  // The preview is measured while the project is still in the editor, before the step to export.
  const previewed: Line = {
    name: `preview at ${size}: frames shown`,
    value: round(await previewedShare(page)),
    unit: '%',
    aim: '≥ 95',
  };
  await editingSteps(page).go('export');
  const began = performance.now();
  const [badge, message] = await runExport(page);
  const seconds = (performance.now() - began) / 1000;
  const name = `episode of ${EPISODE_SECONDS} s at ${size}`;
  // A failed export is reported as 0 % with the page's message, so the other measurements still
  // run.
  if (badge !== '全部导出完成')
    return [previewed, { name: `${name}: frames kept`, value: 0, unit: '%', aim: '≥ 95', detail: message }];
  const [, saved = ''] = await copyPickedFolder(page, app.home);
  const { frames, pictureSeconds, soundSeconds } = inspectEpisode(join(app.home, saved));
  // Frames are told apart by their number, so a repeated picture does not make up for a lost one.
  // 1,400 different numbers out of 60 × 24 = 1,440 give 97.2 %.
  const kept = new Set(frames.map(frame => frame.number)).size / (EPISODE_SECONDS * FPS);
  return [
    previewed,
    { name: `${name}: frames kept`, value: round(kept * 100), unit: '%', aim: '≥ 95' },
    {
      name: `${name}: sound against picture`,
      value: round(Math.abs(pictureSeconds - soundSeconds) * 1000),
      unit: 'ms',
      aim: '≤ 80',
    },
    { name: `${name}: export as MP4`, value: round(seconds), unit: 's', aim: '≤ 120' },
  ];
}

async function onEditingPage(measure: (app: App, page: Frame) => Promise<Line[]>): Promise<Line[]> {
  const app = await startApp({ as: 'demo' });
  try {
    // The await is needed: without it, the finally block would close the app while the measurement
    // is still running.
    return await measure(app, await openEditing(app, { format: 'mp4' }));
  } finally {
    await app.close();
  }
}

/**
 * The four groups run one after another, each with an app of its own, so they neither compete for
 * the processor nor inherit memory or projects.
 */
export default (async () => [
  ...(await onEditingPage(measureConversion)),
  ...(await onEditingPage(async (app, page) => [await measurePlan(page), await measureLargeClip(app, page)])),
  ...(await onEditingPage((app, page) => measureEpisode(app, page, '320x180'))),
  ...(await onEditingPage((app, page) => measureEpisode(app, page, '1280x720'))),
]) satisfies Measurement;
