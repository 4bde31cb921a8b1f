// The project's timeline with its buttons: one range input over a drawing of ruler, episodes and pictures.
import type { VNode } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import { episodeName } from '../cutting/review.ts';
import { clock } from '../plan/clock.ts';
import { timelineDuration } from '../plan/timeline.ts';
import type { Episode, TimelineEntry } from '../plan/types.ts';
import { type PageProps, Slider, useRedrawOnPosition } from './parts.tsx';
import { useStill } from './stills.ts';

/**
 * Distances between marks in seconds, in rising order, because the ruler takes the first one that
 * fits.
 */
const RULER_STEPS = [1, 2, 5, 10, 15, 30, 60, 120, 300, 600, 1800, 3600];
const MAX_MARKS = 10;

/** The index of the episode at a project time. The end of the project belongs to the last episode. */
export const episodeAt = (episodes: readonly Episode[], time: number): number =>
  episodes.findLastIndex(episode => episode.timelineStart <= time);

/**
 * Hands the times to the style sheet as plain numbers of seconds. They are meant to be read
 * against `--total`, which the track sets, so positions follow the track's width without measuring
 * it.
 */
const span = (of: { timelineStart: number; timelineEnd: number }) => ({ '--from': of.timelineStart, '--to': of.timelineEnd });

function Ruler({ total }: { total: number }): VNode {
  // Takes the smallest step that gives at most ten intervals: for 95 seconds, 5 would give 19, so
  // it is 10 with 9.5. Above ten hours even 3600 is too small, and the total is divided into ten
  // equal parts.
  const step = RULER_STEPS.find(seconds => total / seconds <= MAX_MARKS) ?? total / MAX_MARKS;
  // Leave out a mark near the end if its time wouldn't fit.
  const marks = Array.from({ length: Math.max(1, Math.ceil((total * 0.93) / step)) }, (_, index) => index * step);
  return (
    <ol class="ruler" aria-hidden="true">
      {marks.map(time => (
        <li key={time} style={{ '--from': time }}>
          {clock(time).slice(0, -2)}
        </li>
      ))}
    </ol>
  );
}

function EpisodeBand({ page: { preview }, episodes }: PageProps & { episodes: Episode[] }): VNode {
  // `episodeAt` takes the last episode that has started, so the list must be in order of start:
  // with starts at 0, 60 and 120, second 75 gives index 1. Without episodes it gives -1, which
  // marks nothing.
  const currentIndex = () => episodeAt(episodes, preview.shownPosition());
  const current = currentIndex();
  // Compares the index now with the one drawn last, so the band is redrawn when playback crosses
  // into another episode and not on every frame.
  useRedrawOnPosition(preview, () => currentIndex() !== current);
  return (
    <ol class="parts" aria-hidden="true" hidden={!episodes.length}>
      {episodes.map((episode, index) => (
        <li key={episode.id} style={span(episode)} data-current={index === current || undefined}>
          <b>{episodeName(index)}</b>
          <span>{clock(episode.duration)}</span>
        </li>
      ))}
    </ol>
  );
}

/**
 * The picture comes from the middle of the used part, in the clip's own time: from 4 to 10, it is
 * taken at second 7. The place on the track comes from the project times instead.
 */
function StripPicture({ entry, file, number }: { entry: TimelineEntry; file: Blob | undefined; number?: number }): VNode {
  const address = useStill(file, (entry.start + entry.end) / 2);
  // Until the picture exists, the address is empty and no background is set. Numbers start at 1,
  // so testing `number` for truth can't lose one.
  return <li style={{ ...span(entry), backgroundImage: address && `url(${address})` }}>{number && <span>{number}</span>}</li>;
}

/**
 * Kept apart from `Timeline`, so that playback redraws this short text and not the strip of
 * pictures.
 */
function Position({ page: { preview }, total }: PageProps & { total: number }): VNode {
  useRedrawOnPosition(preview);
  return (
    <span class="number muted" id="autoEditTimelinePosition">
      <b>{clock(preview.shownPosition())}</b> / {clock(total)}
    </span>
  );
}

/**
 * The slider lies in the same track as the drawings, which are hidden from screen readers, so this
 * input carries the label for all of them. With a length of 0 there is nowhere to seek and it is
 * disabled.
 */
function Seek({ page: { preview, shell }, total }: PageProps & { total: number }): VNode {
  useRedrawOnPosition(preview);
  return (
    <Slider
      class="seek"
      id="autoEditTimelineSeek"
      label="定位项目总时间轴"
      max={total}
      step={0.01}
      value={preview.shownPosition()}
      disabled={shell.locked() || total === 0}
      onInput={time => preview.dragTo(time)}
    />
  );
}

function SplitButton({ page: { preview, shell, cuts } }: PageProps): VNode {
  useRedrawOnPosition(preview);
  // There is nothing to cut without a current time or inside a black entry. The position is
  // followed so that the button switches while playback passes such an entry.
  const isOnVideo = preview.currentTimelineTime() !== null && preview.timeline.kind !== 'black';
  return (
    <Button id="autoEditSplitAtCursor" icon="scissors" disabled={shell.locked() || !isOnVideo} onClick={cuts.splitAtCursor}>
      在当前画面切割
    </Button>
  );
}

/**
 * Reads the project once and hands the total to its parts. It doesn't follow the position itself;
 * the parts that need it subscribe on their own.
 */
export function Timeline({ page, episodes }: PageProps & { episodes: Episode[] }): VNode {
  const { shell, project, preview, plans } = page;
  const { plan, clips, loading } = shell.state;
  // Black entries count towards the total but get no picture. The strip's numbers are given after
  // they are filtered out, so they run on without gaps, and they disappear once there is a plan.
  const entries = project.timeline();
  const total = timelineDuration(entries);
  // A zero length blocks playing, and the track then uses 1 as its `--total` instead of 0.
  const cannotPlay = shell.locked() || total === 0;
  const playsAll = loading ? '连续播放项目' : '连播整个项目';
  return (
    <>
      <p class="row clock">
        <span class="hint">项目总时间轴</span>
        <Position page={page} total={total} />
      </p>
      <div class="track" style={{ '--total': total || 1 }}>
        <Ruler total={total} />
        <EpisodeBand page={page} episodes={episodes} />
        <ol class="strip" aria-hidden="true">
          {entries
            .filter(entry => entry.kind !== 'black')
            .map((entry, index) => (
              <StripPicture
                key={entry.id}
                entry={entry}
                file={project.clipOf(entry.clipId)?.file}
                number={plan ? undefined : index + 1}
              />
            ))}
        </ol>
        <Seek page={page} total={total} />
      </div>
      <div class="row transport">
        <Button
          id="autoEditBuildPlan"
          kind="quiet"
          icon={plan ? 'refresh-cw' : 'list-checks'}
          title={
            plan
              ? '按当前素材与设置重新生成，将重置手动裁剪、局部画面调整、钩子确认与当前成片列表。'
              : '生成并展开可编辑的保留区间，不会自动导出视频。'
          }
          disabled={shell.locked() || !clips.length}
          onClick={() => void plans.generatePlanAndShow()}
        >
          {plan ? '重新生成方案' : '生成剪辑方案'}
        </Button>
        <span class="row">
          <Button id="autoEditPlayTimeline" icon="play" disabled={cannotPlay} onClick={() => preview.play()}>
            {plan ? '播放剪辑后的项目' : playsAll}
          </Button>
          <Button id="autoEditStopTimeline" icon="pause" disabled={cannotPlay} onClick={() => preview.pause()}>
            暂停预览
          </Button>
        </span>
        <SplitButton page={page} />
      </div>
    </>
  );
}
