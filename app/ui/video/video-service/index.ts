// Lets other pages order videos through the video page, with the same models and checks as its own tasks.
import type { WorkflowVideoService } from '../../kit/contracts/video.ts';
import { videoServiceCatalog } from './catalog.ts';
import { lookupCanvas, poll, prepareCanvas, submit } from './jobs.ts';
import { archive, downloadCanvas, projectVideos } from './results.ts';
import { prepare, prepareContinuity, validateRoute, verify } from './runs.ts';

export const videoService: WorkflowVideoService = Object.freeze({
  catalog: videoServiceCatalog,
  verify,
  projectVideos,
  prepareCanvas,
  lookupCanvas,
  downloadCanvas,
  validateRoute,
  prepare,
  prepareContinuity,
  submit,
  poll,
  archive,
});
