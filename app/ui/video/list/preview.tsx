// The right side of a card: the video, or the frame that it will fill.
import type { VNode } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { taskPlaybackUrl } from '../../../rules/playback.ts';
import { savedVideoUrl } from '../../../rules/task-presentation.ts';
import { Icon } from '../../kit/design/icon.tsx';
import { Viewfinder } from '../../kit/design/pictures.tsx';
import { bindCoverImageFallback, safeCoverImageUrl } from '../assets/pictures.ts';
import { openVideoPreview } from '../player/player.tsx';
import type { VideoTaskRecord } from '../tasks/record.ts';
import { primeVideoThumbnail } from '../video-thumbnails.ts';
import { taskVideoHover } from './hover-preview.ts';
import { type CardContext, isSavedAutomatically } from './status.ts';

/** The address of the finished video; empty while there is none. */
export function playbackOf(task: VideoTaskRecord, { services }: CardContext): string {
  const saved = savedVideoUrl(task, services);
  if (task.status !== 'succeed' && !saved) return '';
  return task.videoUrl || saved || services.upscale?.primary?.(task) ? taskPlaybackUrl(task) : '';
}

/** The address of the copy on this computer, which plays if the cloud's stream fails. Empty if there is no copy. */
function offlineCopy(task: VideoTaskRecord, { services }: CardContext): string {
  const usable = task.localVideoUrl && !services.upscale?.primary?.(task) && window.rozudovuLibrary?.isLocal();
  return usable ? new URL(String(task.localVideoUrl), location.href).href : '';
}

/** Defined once: a new function at every drawing would make Preact call it, and so request the picture, every time. */
const prime = (video: HTMLVideoElement | null) =>
  primeVideoThumbnail(video, { readyClass: 'has-video', errorClass: 'thumb-load-failed' });

function Cover({ task, number }: { task: VideoTaskRecord; number: string }): VNode {
  const shown = useRef<HTMLImageElement>(null);
  useLayoutEffect(() => bindCoverImageFallback(shown.current, task), [safeCoverImageUrl(task)]);
  return <img ref={shown} alt={`任务 #${number} 封面`} loading="lazy" />;
}

interface TaskVideoProps {
  task: VideoTaskRecord;
  number: string;
  context: CardContext;
}

function Preview({ task, number, context, address }: TaskVideoProps & { address: string }): VNode {
  const button = useRef<HTMLButtonElement>(null);
  useLayoutEffect(() => taskVideoHover.bind(button.current, task), []);
  const saved = savedVideoUrl(task, context.services);
  const cover = safeCoverImageUrl(task);
  const hasOwnVideo = saved || context.services.upscale?.primary?.(task);
  // Don't load a video for its thumbnail while it is being saved.
  const source = isSavedAutomatically(task, context) && !saved ? '' : address;
  return (
    <button
      type="button"
      class="task-preview-button"
      ref={button}
      aria-label={`预览任务 #${number} 视频`}
      onClick={() => {
        taskVideoHover.close();
        openVideoPreview(address, number, offlineCopy(task, context));
      }}
    >
      {cover && !hasOwnVideo ? (
        <Cover task={task} number={number} />
      ) : (
        // The cover is shown until the video's own thumbnail is there.
        <video key={source} muted playsInline preload="none" poster={cover} data-thumbnail-src={source} ref={prime} />
      )}
      <span class="task-thumb-fallback">{cover && !hasOwnVideo ? '加载封面' : source ? '加载缩略图' : '点击预览'}</span>
      <Icon name="play" />
    </button>
  );
}

/** The frame stays the same from the progress bar to the finished video. */
export function TaskVideo({ task, number, context, isComing }: TaskVideoProps & { isComing: boolean }): VNode {
  const address = playbackOf(task, context);
  const ratio = task.options.video_aspect_ratio;
  return (
    <div class="task-video">
      <Viewfinder ratio={ratio}>
        {address && <Preview key={address} task={task} number={number} context={context} address={address} />}
        {!address && isComing && <progress class="progress" aria-label="正在生成" />}
      </Viewfinder>
    </div>
  );
}
