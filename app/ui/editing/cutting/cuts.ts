// What the user does to a plan by hand: reviewing its effects, cutting and trimming its intervals, and setting the endings of
// the first two episodes.
import { Failure, messageOf } from '../../../rules/failure.ts';
import type { Editor } from '../page/editor.ts';
import { clock } from '../plan/clock.ts';
import { MAX_EPISODE_DURATION } from '../plan/episodes.ts';
import { pointAt, rangeFields, splitSegment } from '../plan/timeline.ts';
import type { Segment, TimelineEntry } from '../plan/types.ts';
import { EPSILON, readNumber } from '../plan/values.ts';
import type { FramingTools } from './framing.ts';
import type { Plans } from './plans.ts';
import { episodeName } from './review.ts';

const SHORTEST_SECONDS = 0.05;
const END_TOLERANCE_SECONDS = 0.001;
const FLASH_MARGIN_SECONDS = 2;
const ENDING_PREVIEW_SECONDS = 5;

export type Hook = 0 | 1;
export const HOOKS: readonly Hook[] = [0, 1];

export const isEpisodeLength = (seconds: number | undefined): boolean =>
  seconds !== undefined && seconds >= SHORTEST_SECONDS && seconds <= MAX_EPISODE_DURATION;

export function createCuts(
  { shell, form, project, review, router, preview, outputs }: Editor,
  plans: Plans,
  framing: FramingTools,
) {
  const { state, message, locked } = shell;

  /** Wraps an action. If the action fails, the page shows the error's text. */
  const reporting =
    <Args extends unknown[]>(action: (...args: Args) => void) =>
    (...args: Args): void => {
      try {
        action(...args);
      } catch (error) {
        message(messageOf(error), true);
      }
    };

  /** The message that was shown when the preview started. It is removed when the preview stops. */
  let previewLine = '';
  preview.onPosition(() => {
    if (!previewLine || preview.timeline.playing) return;
    if (shell.status.message === previewLine) message('');
    previewLine = '';
  });

  function previewEffects(): void {
    if (locked() || !plans.ensurePlan()) return;
    preview.showTimelinePoint(0, true);
    if (!preview.timeline.playing) return;
    message('正在预览完整项目的字幕、闪黑、水印和配乐。原声与配乐按当前混音设置同步播放，请检查后进入分集。');
    previewLine = shell.status.message;
  }

  function confirmEffects(): void {
    if (locked()) return;
    if (!review.confirm()) throw new Failure('请先完成分析并预览当前完整项目效果，再确认。');
    preview.stopTimeline();
    shell.render();
    router.go('edit');
    message('整体效果已确认。现在按包含闪黑的成片总时间轴设置分集与钩子；再次修改效果或裁剪区间会要求重新复核。');
  }

  function previewFlash({ timelineStart, timelineEnd }: TimelineEntry): void {
    preview.showTimelinePoint(Math.max(0, timelineStart - FLASH_MARGIN_SECONDS), true, timelineEnd + FLASH_MARGIN_SECONDS);
  }

  function previewEpisodeEnd(index: number): void {
    const episodes = review.episodes();
    // If too little is left for a second episode, there is only one episode. Show its ending instead.
    const episode = episodes[index] ?? episodes.at(-1);
    if (!episode) return;
    preview.showTimelinePoint(
      Math.max(episode.timelineStart, episode.timelineEnd - ENDING_PREVIEW_SECONDS),
      true,
      episode.timelineEnd,
    );
  }

  /** The first ending that the user still has to confirm before the export. */
  function openHook(): Hook | undefined {
    if (form.settings().episodeMode !== 'hooks') return undefined;
    return HOOKS.slice(0, review.episodes().length).find(hook => !state.hooksConfirmed[hook]);
  }

  function confirmHook(hook: Hook): void {
    if (locked()) return;
    state.hooksConfirmed[hook] = true;
    shell.draw();
    message(`${episodeName(hook)}结尾已确认。`);
  }

  function setHook(hook: Hook): void {
    if (locked()) return;
    if (!review.effectsReviewed()) throw new Failure('请先复核完整项目的闪黑、水印，再设置分集钩子。');
    const time = preview.currentTimelineTime();
    if (time === null) throw new Failure('请先在保留时间轴中预览或拖动定位，再设置钩子。');
    const length = hook === 0 ? time : time - form.settings().firstEpisodeDuration;
    if (!isEpisodeLength(length))
      throw new Failure(hook === 0 ? '第1集结尾需在0.05至1200秒之间。' : '第2集结尾需晚于第1集结尾，本集时长不超过1200秒。');
    preview.stopTimeline();
    form.setSettings({ [hook === 0 ? 'firstEpisodeDuration' : 'secondEpisodeDuration']: length.toFixed(2) });
    // The second episode starts at the end of the first. After a new first ending, the second has to be confirmed again.
    state.hooksConfirmed = hook === 0 ? [true, false] : [state.hooksConfirmed[0], true];
    form.savePreferences();
    outputs.clearOutputs();
    shell.render();
    message(`${episodeName(hook)}钩子设在保留时间轴 ${clock(time)}；本集 ${clock(length)}。`);
  }

  function splitAtCursor(): void {
    if (locked() || !state.clips.length) return;
    const time = preview.currentTimelineTime();
    if (time === null) throw new Failure('请先在项目时间轴定位要切开的画面。');
    if (!plans.ensurePlan()) return;
    const point = pointAt(project.timeline(), time);
    if (point?.kind === 'black') throw new Failure('当前画面是闪黑转场，请定位到视频画面后切割。');
    const segment = state.plan?.segments.find(({ id }) => id === point?.segmentId);
    if (!point || !segment) throw new Failure('当前画面没有可切割的保留区间。');
    const halves = splitSegment(segment, point.sourceTime, [crypto.randomUUID(), crypto.randomUUID()]);
    preview.stopTimeline();
    plans.list.isOpen = true;
    plans.replaceSegment(segment.id, ...halves);
    framing.chooseSegment(project.timeline().find(({ id }) => id === halves[1].id)?.timelineStart ?? time);
    message(`已在项目 ${clock(time)} 切开。再在局部结束处切一刀，点选下方目标分段即可单独放大、移动画面；也可取消保留中间区间。`);
  }

  function changeSegment(segment: Segment, change: Partial<Segment>): void {
    if (locked()) return;
    preview.stopTimeline();
    plans.replaceSegment(segment.id, { ...segment, ...change });
  }

  /** Changes the start or the end of a segment. Returns false if the typed time is not valid. */
  function trim(segment: Segment, edge: 'start' | 'end', typed: string): boolean {
    const time = readNumber(typed) ?? Number.NaN;
    const [start, end] = edge === 'start' ? [time, segment.end] : [segment.start, time];
    const clipEnd = project.clipOf(segment.clipId)?.duration ?? 0;
    const isValid = start >= 0 && end <= clipEnd + END_TOLERANCE_SECONDS && end - start >= SHORTEST_SECONDS - EPSILON;
    if (isValid) changeSegment(segment, rangeFields({ start, end }));
    else message('无效区间：起止时间必须在素材范围内，结束时间应大于开始时间。', true);
    return isValid;
  }

  return {
    previewEffects,
    confirmEffects: reporting(confirmEffects),
    previewFlash,
    previewEpisodeEnd,
    openHook,
    confirmHook,
    setHook: reporting(setHook),
    splitAtCursor: reporting(splitAtCursor),
    trim,
    keep: (segment: Segment, enabled: boolean) => changeSegment(segment, { enabled }),
  };
}
