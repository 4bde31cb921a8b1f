// The records of an edit. Times are seconds. `start` and `end` are positions in one clip. `timelineStart` and `timelineEnd` are
// positions in the whole project, which includes the black flashes.
import type { EditingSettings, Framing } from './settings.ts';
import type { Interval } from './values.ts';

export interface Cue extends Interval {
  text: string;
}

/** One item of an analysis. Its fields come from the service unchecked, so code that reads them must check them. */
export type AnalysisItem = Interval & Record<string, unknown>;

export interface ClipAnalysis {
  scenes: AnalysisItem[];
  issues: AnalysisItem[];
  characters: AnalysisItem[];
  highlights: AnalysisItem[];
}

/** What the plan engine reads from a clip. */
export interface PlanClip {
  id?: string;
  name?: string;
  relativePath?: string;
  file?: { name?: string; webkitRelativePath?: string };
  duration: number;
  analysis?: Partial<ClipAnalysis> | null;
  subtitles?: Cue[];
}

/** What preview and export read from a clip. The page's own record of a clip adds the state of the analysis. */
export interface SourceClip extends PlanClip {
  id: string;
  name: string;
  file: File;
  width: number;
  height: number;
  frameRate?: number;
  bitrate?: number;
  subtitles: Cue[];
  transcriptDone: boolean;
}

export interface PictureIssue extends Interval {
  reason: string;
  confidence: number;
}

/** An interval of one clip. Most of the optional fields are missing until there is a plan. */
export interface Segment extends Interval {
  id: string;
  clipId: string;
  enabled?: boolean;
  /** The times that the plan has chosen, before the user has trimmed the segment. */
  planned?: Interval;
  kind?: 'video' | 'black';
  duration?: number;
  sourceStart?: number;
  sourceEnd?: number;
  sourceRange?: unknown;
  label?: string;
  summary?: string;
  sceneKey?: string;
  source?: 'full' | 'highlight';
  sceneChange?: boolean;
  sceneFromKey?: string;
  storyBoundary?: boolean;
  boundaryAt?: number;
  boundaryReason?: string;
  boundaryConfidence?: number;
  issues?: PictureIssue[];
  frame?: Framing;
  /** In a piece of a segment: the id of the segment that it was cut from. In a black flash: the flash's own id. */
  originalSegmentId?: string;
}

export interface TimelineEntry extends Segment {
  duration: number;
  sourceStart: number;
  sourceEnd: number;
  sceneKey: string;
  storyBoundary: boolean;
  issues: PictureIssue[];
  timelineStart: number;
  timelineEnd: number;
  /** In a black flash: the id of the video segment after it. */
  videoSegmentId?: string;
}

interface Point {
  clipId: string;
  segmentId: string;
  timelineTime: number;
}

export type TimelinePoint =
  (Point & { kind?: 'video'; sourceTime: number }) | (Point & { kind: 'black'; videoSegmentId?: string; blackOffset: number });

export interface Episode {
  id: string;
  name: string;
  timelineStart: number;
  timelineEnd: number;
  /** In these entries, `timelineStart` and `timelineEnd` count from the episode's start. */
  segments: TimelineEntry[];
  duration: number;
  warnings: string[];
  /** True if the segments already contain the project's flashes. */
  effectsPrepared: boolean;
  projectDuration: number;
  projectClipIds: string[];
}

export interface CharacterAppearance extends Interval {
  clipId: string;
  name: string;
  description: string;
  characterId: string;
  identityStatus: 'unconfirmed' | 'confirmed';
}

export interface EditPlan {
  settings: EditingSettings;
  segments: Segment[];
  warnings: string[];
  characters: CharacterAppearance[];
  episodes: Episode[];
}
