// A clip of the project with its analysis so far. Results are kept for each window of 30 seconds, so a stopped analysis can
// continue without paying again for finished windows.
import type { EditingSettings } from '../plan/settings.ts';
import type { ClipAnalysis, Cue, SourceClip } from '../plan/types.ts';

export interface AudioWindow {
  /** The same for every attempt. */
  requestId: string;
  /** The window's sound, kept until its transcript has arrived. */
  blob: Blob | null;
  silent: boolean;
  segments: Cue[] | null;
}

export interface VisionWindow {
  lastFrame: string | null;
  /** The request with its id, built once and kept until it is answered. */
  payload: object | null;
  analysis: Partial<ClipAnalysis> | null;
}

export interface EditClip extends SourceClip {
  relativePath: string;
  workflowAsset?: string;
  analysis: ClipAnalysis | null;
  visionDone: boolean;
  /** Identifies the settings and the earlier clips for which `analysis` and the vision windows were made. */
  visionSignature?: string;
  visionLastFrame?: string | null;
  visionRevision?: string;
  /** The windows by their start in seconds. */
  audioWindows: Record<number, AudioWindow>;
  visionWindows: Record<number, VisionWindow>;
}

export interface AnalysisWindow {
  start: number;
  duration: number;
}

const WINDOW_SECONDS = 30;
export const VISION_FOCUS = 'major-defects-v1';
export const LARGEST_CLIP_BYTES = 8 * 1024 ** 3;

export const notAnalysed = () => ({
  analysis: null,
  subtitles: [],
  visionDone: false,
  transcriptDone: false,
  visionWindows: {},
  audioWindows: {},
});

/** True if the clip has results that the user's provider has billed. */
export const isAnalysed = ({ visionWindows, audioWindows }: EditClip): boolean =>
  Object.values(visionWindows).some(({ analysis }) => analysis) ||
  Object.values(audioWindows).some(({ segments, silent }) => segments && !silent);

const only = <Window>(windows: Record<number, Window>, isWanted: (window: Window) => unknown): Record<number, Window> =>
  Object.fromEntries(Object.entries(windows).filter(([, window]) => isWanted(window)));

/** Drops the requests that were not answered, because a changed interface needs requests with new ids. */
export const answeredWindows = ({ visionWindows, audioWindows }: EditClip) => ({
  visionWindows: only(visionWindows, ({ analysis }) => analysis),
  audioWindows: only(audioWindows, ({ segments }) => segments),
});

export function newClip(id: string, file: File, measures: Pick<EditClip, 'duration' | 'width' | 'height'>): EditClip {
  return { id, name: file.name, file, relativePath: file.webkitRelativePath || file.name, ...measures, ...notAnalysed() };
}

export const analysisWindows = (duration: number): AnalysisWindow[] =>
  Array.from({ length: Math.ceil(duration / WINDOW_SECONDS) }, (_, index) => ({
    start: index * WINDOW_SECONDS,
    duration: Math.min(WINDOW_SECONDS, duration - index * WINDOW_SECONDS),
  }));

/** Where the clip starts when all clips are laid end to end. */
export const sourceProjectOffset = (clips: readonly EditClip[], clip: EditClip): number =>
  totalDuration(clips.slice(0, clips.indexOf(clip)));

export const totalDuration = (clips: readonly EditClip[]): number => clips.reduce((sum, clip) => sum + clip.duration, 0);

export const splitsByStory = (settings: EditingSettings): boolean => settings.episodeMode === 'scene';

/** True if each window is sent with the last frame and scene before it, even if these are in the previous clip. */
export const isContinuous = (settings: EditingSettings): boolean => splitsByStory(settings) || settings.flash;

/** True if the analysis has to find more than defects. */
export const needsScenes = (settings: EditingSettings): boolean =>
  isContinuous(settings) || settings.characters || settings.mode === 'montage';

export const needsVision = (settings: EditingSettings): boolean => settings.detect || needsScenes(settings);

export const needsSpeech = (settings: EditingSettings): boolean => settings.subtitles || splitsByStory(settings);

export const clipBefore = (clips: readonly EditClip[], clip: EditClip): EditClip | undefined => clips[clips.indexOf(clip) - 1];

const signatureStart = (clip: EditClip, settings: EditingSettings) => {
  const story = splitsByStory(settings);
  return [
    'physical-scenes-v2',
    VISION_FOCUS,
    settings.mode,
    story,
    settings.characters,
    settings.flash,
    story && clip.transcriptDone,
    story ? clip.subtitles : [],
  ];
};

/** Project snapshots store this text and compare it later, so its format must not change. */
export function visionSignature(clips: readonly EditClip[], clip: EditClip, settings: EditingSettings): string {
  const previous = isContinuous(settings) ? clipBefore(clips, clip) : undefined;
  const scene = previous?.analysis?.scenes.at(-1);
  return JSON.stringify([
    ...signatureStart(clip, settings),
    previous?.id ?? '',
    previous?.visionDone ?? false,
    scene?.sceneKey || scene?.label || '',
    scene?.summary || '',
    previous?.visionRevision ?? '',
  ]);
}

/** True if the vision results of the clip were made for these settings and this order of clips. */
export function fitsVision(clips: readonly EditClip[], clip: EditClip, settings: EditingSettings): boolean {
  const { visionSignature: made = '' } = clip;
  if (made === visionSignature(clips, clip, settings)) return true;
  if (settings.flash) return false;
  // An analysis for black flashes finds more than one without them. So it also serves when the user no longer wants them.
  const withFlash = { ...settings, flash: true };
  if (splitsByStory(settings)) return made === visionSignature(clips, clip, withFlash);
  // Now nothing depends on the order of the clips any more.
  return made.startsWith(JSON.stringify(signatureStart(clip, withFlash)).slice(0, -1));
}

export const hasCurrentVision = (clips: readonly EditClip[], clip: EditClip, settings: EditingSettings): boolean =>
  clip.visionDone && fitsVision(clips, clip, settings);
