// The three kinds of jobs of a board, as the page and its panels see them.
import { type CanvasJob, type CanvasNode, isPending, modeOf } from '../board/document.ts';
import { createCanvasGeneration, type ImageJobs } from './image-jobs.ts';
import { createCanvasUpscale } from './upscale-jobs.ts';
import { createCanvasVideo, type VideoJobs } from './video-jobs.ts';
import type { GenerationApi } from './watchers.ts';

export interface Jobs {
  images: ImageJobs;
  videos: VideoJobs;
  resume(): void;
  /** The card's running job. If none is running, the last job of the kind that the card generates. */
  state(node: CanvasNode): CanvasJob | undefined;
  isGenerating(node: CanvasNode): boolean;
  /**
   * True while a restart has to wait for a job. A video counts until it is finished or known to be lost. A picture or an upscale
   * counts while the page follows it.
   */
  holdsUpRestart(): boolean;
}

export function createJobs(api: GenerationApi): Jobs {
  const images = createCanvasGeneration(api);
  const videos = createCanvasVideo(api);
  const upscales = createCanvasUpscale(api);
  const running = (node: CanvasNode) => [images.state(node), videos.state(node)].find(job => job && isPending(job));
  return {
    images,
    videos,
    resume() {
      for (const watchers of [images, videos, upscales]) watchers.resume();
    },
    state: node => running(node) ?? (modeOf(node) === 'video' ? videos : images).state(node),
    isGenerating: node => running(node) !== undefined,
    holdsUpRestart() {
      const hasVideo = api.store.board?.videoJobs?.some(job => videos.isUnderWay(job) && job.status !== 'cancelled');
      return hasVideo || images.isFollowing() || upscales.isFollowing();
    },
  };
}
