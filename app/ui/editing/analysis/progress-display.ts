// The progress of the analysis over the whole project. Each time window of a clip is one task for each kind of analysis.
import { clock } from '../plan/clock.ts';
import { type ProgressKind, type ProgressMeter, type ProgressTask, RozudovuEditProgress } from '../plan/progress.ts';
import type { EditingSettings } from '../plan/settings.ts';
import {
  analysisWindows,
  type EditClip,
  fitsVision,
  hasCurrentVision,
  isContinuous,
  needsSpeech,
  needsVision,
  splitsByStory,
  totalDuration,
} from './clip.ts';

interface Task extends ProgressTask {
  /** True when a result from an earlier analysis can probably be used again. */
  cached: boolean;
  name: string;
  /**
   * Seconds from the start of the whole project, not of the clip.
   */
  projectStart: number;
}

/**
 * The sets hold the same objects as `tasks`. They are kept beside the meter, because the stage
 * text counts each kind separately and names a running window.
 */
interface Display {
  meter: ProgressMeter;
  tasks: Map<string, Task>;
  completed: Set<Task>;
  active: Set<Task>;
  project: string;
  timer: number;
}

/**
 * Redraws between events as well, so that the elapsed and remaining times keep moving during a
 * long request.
 */
const REFRESH_MS = 500;
const KIND_NAMES = [
  ['speech', '字幕'],
  ['vision', '画面'],
] as const;

/**
 * Built both when the tasks are listed and when a window runs, so `start` must be the same number
 * in both places, as in “id1:vision:30”.
 */
const taskId = (clip: EditClip, kind: ProgressKind, start: number) => `${clip.id}:${kind}:${start}`;

export function durationText(seconds: number): string {
  // Rounds up before splitting, so 59.2 seconds become 60 and read “1分”. Parts that are zero are
  // left out: 3661 gives “1小时1分1秒”, 3600 gives “1小时”. Zero or less gives “0秒”.
  const whole = Math.max(0, Math.ceil(seconds));
  const part = (count: number, unit: string) => (count ? `${count}${unit}` : '');
  return part(Math.floor(whole / 3600), '小时') + part(Math.floor(whole / 60) % 60, '分') + part(whole % 60, '秒') || '0秒';
}

/**
 * Foresees which windows can reuse results. It only affects the display, because the work itself
 * reports later whether it used an earlier result.
 */
function tasksOf(clips: readonly EditClip[], settings: EditingSettings): Task[] {
  const tasks: Task[] = [];
  let offset = 0;
  let earlierClipsStay = true;
  for (const clip of clips) {
    // When clips build on each other, a clip that will be analysed again makes the results of the
    // following clips outdated. In story mode the pictures also depend on the dialogue, so the
    // transcript has to be complete.
    const isTrusted: boolean = (!isContinuous(settings) || earlierClipsStay) && (!splitsByStory(settings) || clip.transcriptDone);
    const keepsVision = isTrusted && fitsVision(clips, clip, settings);
    // The weight is the window's length, so a 40-second clip gives tasks of 30 and 10.
    for (const { start, duration } of analysisWindows(clip.duration)) {
      const add = (kind: ProgressKind, cached: boolean) =>
        tasks.push({
          id: taskId(clip, kind, start),
          kind,
          weight: duration,
          cached,
          name: clip.name,
          projectStart: offset + start,
        });
      // An empty list of segments counts as an answer, too.
      if (needsSpeech(settings)) add('speech', clip.transcriptDone || Boolean(clip.audioWindows[start]?.segments));
      if (needsVision(settings)) add('vision', keepsVision && (clip.visionDone || Boolean(clip.visionWindows[start]?.analysis)));
    }
    // Demands more than `keepsVision`: a clip with one unfinished window keeps its other windows
    // but makes the next clips count as new, if they build on it.
    earlierClipsStay = isTrusted && hasCurrentVision(clips, clip, settings);
    offset += clip.duration;
  }
  return tasks;
}

function stageText({ tasks, completed, active }: Display): string {
  const kinds = KIND_NAMES.flatMap(([kind, label]) => {
    // `tasks.values()` is requested anew for each count, because such an iterator can be walked
    // just once. Kinds without tasks are left out of the text.
    const count = (among: Iterable<Task>) => [...among].filter(task => task.kind === kind).length;
    const working = count(active) ? ` · 正在处理 ${count(active)} 处` : '';
    return count(tasks.values()) ? [`${label} ${count(completed)}/${count(tasks.values())}${working}`] : [];
  });
  // A set keeps the order of insertion, so this is the window that has been running longest.
  const [first] = active;
  const place = first ? `｜${first.name} · 项目 ${clock(first.projectStart)}–${clock(first.projectStart + first.weight)}` : '';
  return kinds.join('；') + place;
}

const BEFORE_ANALYSIS = {
  isRunning: false,
  percent: 0,
  spoken: '0%',
  remaining: '预计剩余：估算中…',
  counts: '正在统计整个项目的分析任务…',
  elapsed: '已耗时 0秒',
  stage: '准备分析整个项目',
};

/**
 * An unknown remaining time is null and has its own text. It is compared with null, since 0 is a
 * valid estimate.
 */
function textsOf(display: Display): typeof BEFORE_ANALYSIS {
  const { status, percent, completed, total, cached, failed, remainingSeconds, elapsedSeconds } = display.meter.snapshot();
  const done = `已完成 ${completed}/${total} 项`;
  return {
    isRunning: status === 'running',
    percent,
    spoken: `${percent}%，${done}`,
    remaining:
      remainingSeconds === null
        ? '预计剩余：正在根据首批实际速度估算…'
        : `预计剩余约 ${durationText(remainingSeconds)}（随接口速度更新）`,
    counts: `${display.project} · ${done}${cached ? `（复用 ${cached} 项）` : ''}${failed ? ` · 失败 ${failed} 项` : ''}`,
    elapsed: `已耗时 ${durationText(elapsedSeconds)}`,
    stage: stageText(display),
  };
}

export type AnalysisProgress = ReturnType<typeof createAnalysisProgress>;

export function createAnalysisProgress(draw: () => void) {
  let analysisProgress: Display | null = null;

  // The previous analysis must have been finished before, because its timer would otherwise go on
  // without anyone holding its id.
  function startAnalysisProgress(clips: readonly EditClip[], settings: EditingSettings): void {
    const tasks = tasksOf(clips, settings);
    const cached = tasks.filter(task => task.cached);
    // In story mode the pictures wait for the dialogue, so the meter is told that the two kinds
    // run one after the other.
    const meter = RozudovuEditProgress.create(tasks, { serialKinds: splitsByStory(settings) });
    // Reported before the first draw, so a continued analysis doesn't begin at zero.
    for (const { id } of cached) meter.complete(id, { cached: true });
    analysisProgress = {
      meter,
      tasks: new Map(tasks.map(task => [task.id, task])),
      completed: new Set(cached),
      active: new Set(),
      project: `整个项目 ${clips.length} 个片段 · ${clock(totalDuration(clips))}`,
      timer: window.setInterval(draw, REFRESH_MS),
    };
    draw();
  }

  /**
   * Runs the work of one window and counts it. The work returns whether it used an earlier result (`cached`) and whether its time
   * helps to estimate the speed (`sample`).
   */
  async function markAnalysisTask(
    clip: EditClip,
    kind: ProgressKind,
    windowStart: number,
    work: () => Promise<{ cached: boolean; sample?: boolean }>,
  ): Promise<void> {
    const task = analysisProgress?.tasks.get(taskId(clip, kind, windowStart));
    // Without a matching task the work still runs; it just isn't counted.
    if (!analysisProgress || !task) {
      await work();
      return;
    }
    // Taken from the current display before waiting, so a late window still reports to the run it
    // belongs to.
    const { meter, active, completed } = analysisProgress;
    if (meter.start(task.id)) active.add(task);
    draw();
    try {
      // The task counts as completed once the work has succeeded. A failure is noted and thrown
      // again, because the caller has to handle it.
      meter.complete(task.id, await work());
      completed.add(task);
    } catch (error) {
      meter.fail(task.id);
      throw error;
    } finally {
      active.delete(task);
      draw();
    }
  }

  // Stops the redraws but keeps the display, so the final counts stay readable until a reset or
  // the next start.
  function finishAnalysisProgress(outcome: 'complete' | 'failed' | 'cancelled'): void {
    clearInterval(analysisProgress?.timer);
    analysisProgress?.meter.finish(outcome);
    analysisProgress?.active.clear();
  }

  /** Forgets the last analysis unless it is still running. */
  function resetAnalysisProgress(): void {
    if (analysisProgress?.meter.snapshot().status !== 'running') analysisProgress = null;
  }

  return {
    startAnalysisProgress,
    markAnalysisTask,
    finishAnalysisProgress,
    resetAnalysisProgress,
    // Computed at each call, because the times change even when no task does.
    texts: () => (analysisProgress ? textsOf(analysisProgress) : BEFORE_ANALYSIS),
  };
}
