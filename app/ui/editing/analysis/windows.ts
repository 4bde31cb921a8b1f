// The speech and the vision analysis of the clips, in windows of 30 seconds. A retry sends the same request with the same id.
// Windows that were answered aren't sent again, unless something that their analysis depends on has changed.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { isObject } from '../../../rules/records.ts';
import { analyzeFrames } from '../../kit/media/clips/clip.ts';
import { check, type MediaJob } from '../../kit/media/clips/job.ts';
import { extractFileAudioWindow } from '../../kit/media/clips/speech.ts';
import { api } from '../page/api.ts';
import type { EditingSettings } from '../plan/settings.ts';
import type { AnalysisItem, ClipAnalysis, Cue } from '../plan/types.ts';
import { byStart, type Interval, readList } from '../plan/values.ts';
import {
  type AnalysisWindow,
  type AudioWindow,
  analysisWindows,
  clipBefore,
  type EditClip,
  fitsVision,
  isContinuous,
  needsScenes,
  splitsByStory,
  VISION_FOCUS,
  type VisionWindow,
  visionSignature,
} from './clip.ts';
import type { AnalysisProgress } from './progress-display.ts';

/**
 * One run covers a list of clips in their project order, which matters because a clip may take
 * context from the one before it.
 */
interface AnalysisRun {
  clips: readonly EditClip[];
  settings: EditingSettings;
  job: MediaJob;
  markAnalysisTask: AnalysisProgress['markAnalysisTask'];
}

/**
 * Upper limits per clip. Vision falls back to one window at a time when the analysis is
 * continuous.
 */
const AT_ONCE = { speech: 3, vision: 2 };
const NO_RESULT = '服务没有返回有效数据。';

/** Analyses a clip's windows. After a failure no new window starts, but those already begun are finished: they are paid for. */
async function runWindows(clip: EditClip, limit: number, job: MediaJob, worker: (window: AnalysisWindow) => Promise<void>) {
  // All lanes take from this one queue. `shift()` runs without a pause in between, so no window is
  // handed out twice.
  const waiting = analysisWindows(clip.duration);
  const failures: unknown[] = [];
  const lane = async () => {
    for (let next = waiting.shift(); next && !failures.length; next = waiting.shift()) {
      check(job);
      await worker(next);
    }
  };
  // Each lane catches its own error, so `Promise.all` waits for the other lanes instead of
  // rejecting at the first failure. With three lanes and one failing, the other two finish their
  // current window, find `failures` filled and stop.
  await Promise.all(Array.from({ length: limit }, () => lane().catch(error => failures.push(error))));
  if (failures.length) throw failures[0];
}

/** Changes times that count from the window's start into times that count from the clip's start. */
const shifted = <Item extends Interval>(items: Item[] | null | undefined, offset: number): Item[] =>
  (readList(items).filter(isObject) as unknown as Item[]).map(item => ({
    ...item,
    start: Number(item.start) + offset,
    end: Number(item.end) + offset,
  }));

/**
 * The request id is made once and kept with the audio, which is what lets a retry repeat the same
 * request. A silent window gets an empty `segments` list at once, so it counts as answered and is
 * never uploaded.
 */
async function audioWindow(clip: EditClip, { start, duration }: AnalysisWindow, job: MediaJob): Promise<AudioWindow> {
  const { blob, silent } = await extractFileAudioWindow(clip.file, start, duration, job);
  check(job);
  return { requestId: crypto.randomUUID(), blob: silent ? null : blob, silent, segments: silent ? [] : null };
}

export async function analyzeSpeech(clip: EditClip, { job, markAnalysisTask }: AnalysisRun): Promise<void> {
  if (clip.transcriptDone) return;
  await runWindows(clip, AT_ONCE.speech, job, window =>
    markAnalysisTask(clip, 'speech', window.start, async () => {
      // Read this before the entry is created. A new silent window already has `segments`, so it
      // would otherwise be reported as cached.
      const cached = Boolean(clip.audioWindows[window.start]?.segments);
      // The entry is stored only once the audio has been extracted. If the upload then fails, the
      // entry stays with its audio and id for the next attempt.
      const entry = (clip.audioWindows[window.start] ??= await audioWindow(clip, window, job));
      if (entry.blob && !entry.segments) {
        const form = new FormData();
        form.set('requestId', entry.requestId);
        form.set('duration', String(window.duration));
        form.set('file', entry.blob, 'speech.wav');
        const reply = await api<{ segments?: Cue[] }>('/api/editing/transcribe', {
          method: 'POST',
          form,
          signal: job.controller.signal,
        });
        // Throwing before anything is stored leaves the window unanswered, so a retry sends it
        // again.
        if (!Array.isArray(reply.segments)) throw new Failure(NO_RESULT);
        entry.segments = reply.segments;
        // The audio is no longer needed once the answer is held, so its memory can be freed.
        entry.blob = null;
      }
      return { cached, sample: !entry.silent };
    }),
  );
  // Lanes finish in any order, so the subtitles are built from all windows at the end. A cue at 2
  // to 4 seconds in the window that starts at 30 becomes 32 to 34.
  clip.subtitles = analysisWindows(clip.duration)
    .flatMap(({ start }) => shifted(clip.audioWindows[start]?.segments, start))
    .sort((a, b) => byStart(a, b) || a.end - b.end);
  clip.transcriptDone = true;
}

function storyContext(clip: EditClip, { start, duration }: AnalysisWindow, scene: AnalysisItem | undefined, story: boolean) {
  // Cues that only touch the window's edge are left out; those that cross it are clipped below.
  // For a window from 30 to 60, a cue from 28 to 33 is sent as 0 to 3.
  const spoken = story ? clip.subtitles.filter(cue => cue.end > start && cue.start < start + duration) : [];
  return {
    dialogue: spoken.map(cue => ({
      start: Math.max(0, cue.start - start),
      end: Math.min(duration, cue.end - start),
      text: cue.text,
    })),
    previousScene: scene && {
      sceneKey: scene.sceneKey || scene.location || scene.label || '',
      label: scene.label || '',
      summary: scene.summary || '',
    },
  };
}

/** Characters are numbered here; the names that the service gives them are not used. */
function mergeAnalysis(target: ClipAnalysis, analysis: VisionWindow['analysis'] | undefined, offset: number, clipIndex: number) {
  for (const list of ['scenes', 'issues', 'highlights'] as const) target[list].push(...shifted(analysis?.[list], offset));
  for (const character of shifted(analysis?.characters, offset)) {
    // The list grows during the loop, so a repeated id takes the name of its first entry, also
    // across windows. Characters without an id never match and each get a new name.
    const known = target.characters.find(({ characterId }) => characterId && characterId === character.characterId);
    target.characters.push({ ...character, name: known?.name ?? `素材${clipIndex + 1} · 人物${target.characters.length + 1}` });
  }
}

export async function analyzeVision(clip: EditClip, { clips, settings, job, markAnalysisTask }: AnalysisRun): Promise<void> {
  // This must come before the `visionDone` check, or a result that no longer fits would be kept.
  if (!fitsVision(clips, clip, settings)) Object.assign(clip, { visionDone: false, analysis: null, visionWindows: {} });
  if (clip.visionDone) return;
  clip.visionSignature = visionSignature(clips, clip, settings);
  const story = splitsByStory(settings);
  // The dialogue in the requests comes from the finished subtitles. If speech recognition failed
  // for this clip, its vision analysis ends here.
  if (story && !clip.transcriptDone) throw new Failure('请先完成对白识别，才能结合剧情分集。');

  const continuous = isContinuous(settings);
  const neighbour = clipBefore(clips, clip);
  const previous = continuous && neighbour?.visionDone ? neighbour : undefined;
  const result: ClipAnalysis = { scenes: [], issues: [], characters: [], highlights: [] };
  const merge = (start: number) => mergeAnalysis(result, clip.visionWindows[start]?.analysis, start, clips.indexOf(clip));
  let previousFrame = previous?.visionLastFrame ?? null;

  async function visionWindow(window: AnalysisWindow): Promise<VisionWindow> {
    const frames = await analyzeFrames(clip.file, window.start, window.start + window.duration, job, { sceneEdges: continuous });
    check(job);
    // In a continuous run the earlier windows are already merged, so this is the scene just before
    // the window. The first window takes the last scene of the clip before.
    const scene = result.scenes.at(-1) ?? previous?.analysis?.scenes.at(-1);
    const payload = {
      requestId: crypto.randomUUID(),
      duration: window.duration,
      frames,
      mode: settings.mode,
      focus: VISION_FOCUS,
      scope: needsScenes(settings) ? 'full' : 'defects',
      ...(continuous && storyContext(clip, window, scene, story)),
      ...(previousFrame && { previousFrame }),
    };
    // The last frame is kept outside the payload, because the payload is dropped after the answer
    // while a later run may still need the frame.
    return { lastFrame: continuous ? (frames.at(-1)?.dataUrl ?? null) : null, payload, analysis: null };
  }

  // A continuous run needs a single lane, since each window's request holds the scene and the
  // frame that the window before it left.
  await runWindows(clip, continuous ? 1 : AT_ONCE.vision, job, window =>
    markAnalysisTask(clip, 'vision', window.start, async () => {
      const entry = (clip.visionWindows[window.start] ??= await visionWindow(window));
      const cached = entry.analysis !== null;
      if (!cached) {
        const sent = { method: 'POST', json: entry.payload, signal: job.controller.signal };
        const { analysis } = await api<Pick<VisionWindow, 'analysis'>>('/api/editing/vision', sent);
        if (!isObject(analysis)) throw new Failure(NO_RESULT);
        entry.analysis = analysis;
        entry.payload = null;
      }
      // Answered windows are merged too, because `result` starts empty on every run.
      if (continuous) merge(window.start);
      previousFrame = entry.lastFrame;
      return { cached };
    }),
  );
  // Merging in time order, not in order of arrival, keeps the numbering of the characters stable.
  if (!continuous) for (const { start } of analysisWindows(clip.duration)) merge(start);
  // Reached only when all windows have succeeded, so a partial result never becomes the clip's
  // analysis.
  Object.assign(clip, {
    analysis: result,
    visionDone: true,
    visionLastFrame: previousFrame,
    visionRevision: crypto.randomUUID(),
  });
}

export interface AnalysisFailure {
  clip: EditClip;
  text: string;
}

/** Analyses every clip and returns what failed. A failure doesn't stop the next clips; only a cancellation does. */
export async function analyzeClips(run: AnalysisRun, kinds: { speech: boolean; vision: boolean }): Promise<AnalysisFailure[]> {
  const { clips, settings, job } = run;
  const failures: AnalysisFailure[] = [];
  const recordAs = (clip: EditClip, kind: string) => (error: unknown) =>
    void failures.push({ clip, text: `${clip.name} ${kind}：${messageOf(error)}` });
  // Clips run one after another, so that a clip can use the finished vision analysis of its
  // neighbour.
  for (const clip of clips) {
    check(job);
    const speech = kinds.speech && analyzeSpeech(clip, run).catch(recordAs(clip, '字幕'));
    // Only a split by story needs the subtitles first; otherwise speech and vision run side by
    // side.
    if (splitsByStory(settings)) await speech;
    check(job);
    const vision = kinds.vision && analyzeVision(clip, run).catch(recordAs(clip, '画面'));
    await Promise.all([speech, vision]);
    // The handlers above also record errors caused by a cancellation. This check then ends the
    // run, so they aren't returned as failures.
    check(job);
  }
  return failures;
}
