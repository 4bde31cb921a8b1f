// Publishes functions and classes of the editing page on its window.
import { analyzeFrames, readClip } from '../kit/media/clips/clip.ts';
import { abort, createJob, dispose } from '../kit/media/clips/job.ts';
import { decodeMusic } from '../kit/media/clips/music.ts';
import { RozudovuEditReader } from '../kit/media/clips/reader.ts';
import { decodeAudio, extractAudioWindow, extractFileAudioWindow } from '../kit/media/clips/speech.ts';
import { publish } from '../kit/publish.ts';
import { createPreviewAudio } from './media/preview-audio.ts';
import { buildPlan } from './plan/build.ts';
import { captionsForSegment, exportSrt } from './plan/captions.ts';
import { splitEpisodes } from './plan/episodes.ts';
import { RozudovuEditProgress } from './plan/progress.ts';
import { frameSettings, normalizeSettings } from './plan/settings.ts';
import { locateTimeline, splitSegment, timelineSegments } from './plan/timeline.ts';
import { renderEpisode } from './render/episode.ts';
import { frameGeometry, renderGeometry } from './render/geometry.ts';
import { paintPreview } from './render/paint.ts';
import { readWebmTiming } from './render/webm-timing.ts';

/**
 * Freezing stops page code that gets this object through the window from swapping or adding a
 * function. The functions themselves aren't frozen.
 */
const RozudovuEditPlan = Object.freeze({
  normalizeSettings,
  frameSettings,
  buildPlan,
  splitEpisodes,
  timelineSegments,
  locateTimeline,
  splitSegment,
  captionsForSegment,
  exportSrt,
});

/**
 * Covers a job from start to end: `renderEpisode` works under a job made by `createJob`, and
 * whoever makes a job also has to call `dispose`, as the export does whether it finishes, fails or
 * is cancelled.
 */
const RozudovuEditMedia = Object.freeze({
  createJob,
  abort,
  dispose,
  readClip,
  analyzeFrames,
  decodeAudio,
  decodeMusic,
  createPreviewAudio,
  extractAudioWindow,
  extractFileAudioWindow,
  renderEpisode,
  readWebmTiming,
  paintPreview,
  renderGeometry,
  frameGeometry,
});

declare global {
  // The properties are optional because they are missing until `publishEngines` has run, so code
  // that reads them has to allow for undefined.
  interface PageGlobals {
    RozudovuEditReader?: typeof RozudovuEditReader;
    RozudovuEditPlan?: typeof RozudovuEditPlan;
    RozudovuEditMedia?: typeof RozudovuEditMedia;
    RozudovuEditProgress?: typeof RozudovuEditProgress;
  }
}

/**
 * Importing this module publishes nothing; the page has to call this function first. Each string
 * has to match a property of `PageGlobals`.
 */
export function publishEngines(): void {
  publish('RozudovuEditReader', RozudovuEditReader);
  publish('RozudovuEditPlan', RozudovuEditPlan);
  publish('RozudovuEditMedia', RozudovuEditMedia);
  publish('RozudovuEditProgress', RozudovuEditProgress);
}
