// The video page's one way to pay, lent to other pages: the same catalog, checks, key and reconciliation as for its own tasks.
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
