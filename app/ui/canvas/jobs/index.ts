// The three kinds of jobs of a board, as the page and its panels see them.
import { type CanvasJob, type CanvasNode, isMediaType, isPending, modeOf } from '../board/document.ts';
import { inputsOf } from '../board/references.ts';
import { createCanvasGeneration, type ImageJobs } from './image-jobs.ts';
import { createCanvasUpscale } from './upscale-jobs.ts';
import { createCanvasVideo, type VideoJobs } from './video-jobs.ts';
import type { GenerationApi } from './watchers.ts';

export interface Jobs {
  images: ImageJobs;
  videos: VideoJobs;
  resume(): void;
  /** Starts a generation. While its references are being uploaded, only this card is locked. */
  order(node: CanvasNode, start: () => Promise<void>): Promise<void>;
  /** True while a card's references are being uploaded. The board must stay open until then, or nothing is ordered. */
  isPreparing(): boolean;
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
  /** What the cards show until their job is stored, by the card's id. Such a job has no id yet. */
  const preparing = new Map<string, CanvasJob>();
  const running = (node: CanvasNode) =>
    preparing.get(node.id) ?? [images.state(node), videos.state(node)].find(job => job && isPending(job));
  return {
    images,
    videos,
    resume() {
      for (const watchers of [images, videos, upscales]) watchers.resume();
    },
    async order(node, start) {
      const { id: nodeId, x, y } = node;
      const { board } = api.store;
      const uploads = board && inputsOf(board, node).some(({ type }) => isMediaType(type));
      const message = uploads ? '正在上传参考素材…' : '正在提交…';
      preparing.set(nodeId, { id: '', nodeId, x, y, model: '', status: 'queued', message });
      api.redraw();
      try {
        await start();
      } finally {
        preparing.delete(nodeId);
        api.redraw();
      }
    },
    isPreparing: () => preparing.size > 0,
    state: node => running(node) ?? (modeOf(node) === 'video' ? videos : images).state(node),
    isGenerating: node => running(node) !== undefined,
    holdsUpRestart() {
      const hasVideo = api.store.board?.videoJobs?.some(job => videos.isUnderWay(job) && job.status !== 'cancelled');
      return hasVideo || preparing.size > 0 || images.isFollowing() || upscales.isFollowing();
    },
  };
}
