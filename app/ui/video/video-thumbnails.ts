// Still pictures for this page's lists of videos.
import { VideoThumbnails } from '../kit/media/video-posters.ts';
import { signedInName } from './account/state.ts';

let posters: VideoThumbnails | undefined;

/** Moves the source to `data-thumbnail-src`, so that the element itself loads nothing. */
export const videoThumbnails = {
  add(video: HTMLVideoElement, result: (ready: boolean) => void): void {
    const source = video.dataset.thumbnailSrc || video.getAttribute('src');
    if (!source) return;
    video.dataset.thumbnailSrc = source;
    video.removeAttribute('src');
    video.preload = 'none';
    posters ??= new VideoThumbnails(signedInName);
    posters.add(video, source, result);
  },
};

interface ThumbnailMarks {
  readyClass?: string;
  errorClass?: string;
  unsupportedClass?: string;
}

const FRAMES = '.history-thumb-ready, .task-preview-button, .reference-media-chip';

/** Gives a video its picture. Classes on the video and on the frame around it say whether that worked. */
export function primeVideoThumbnail(video: HTMLVideoElement | null | undefined, marks: ThumbnailMarks = {}): void {
  if (!video) return;
  const frame = video.closest<HTMLElement>(FRAMES) ?? video;
  video.muted = true;
  video.playsInline = true;
  videoThumbnails.add(video, ready => {
    const mark = (name: string | undefined, on: boolean) => {
      if (name) for (const element of [video, frame]) element.classList.toggle(name, on);
    };
    mark(marks.readyClass, ready);
    mark(marks.errorClass, !ready);
    mark(marks.unsupportedClass, false);
    if (ready) return frame.removeAttribute('title');
    const label = frame.querySelector('.history-thumb-fallback, .task-thumb-fallback');
    if (label) label.textContent = '点击预览';
    frame.title = '点击打开视频预览';
  });
}
