// What the preview, the imported sounds and the export need of the page that holds them.
import type { MediaJob } from '../kit/media/clips/job.ts';
import type { EditingSettings } from './plan/settings.ts';
import type { EditPlan, Episode, Segment, SourceClip, TimelineEntry } from './plan/types.ts';

export interface EditingHost {
  readonly state: {
    readonly clips: readonly SourceClip[];
    readonly plan: EditPlan | null;
    readonly dialogue: { buffer: AudioBuffer } | null;
    readonly hooksConfirmed: readonly boolean[];
    /** The page's lock: whoever sets one of the two clears it again. */
    job: MediaJob | null;
    configBusy: boolean;
  };
  /** Settles when the page has started. */
  readonly ready: Promise<unknown>;
  /** The page was cleaned up and takes no more work. */
  ended(): boolean;
  locked(): boolean;
  render(): void;
  message(text: string, error?: boolean): void;
  badge(text: string): void;
  settings(): EditingSettings;
  /** Puts the values into their controls and saves the preferences; nothing else follows from it. */
  changeSettings(patch: Partial<EditingSettings>): void;
  activeSegments(): readonly Segment[];
  timeline(): TimelineEntry[];
  /** A dialogue track is attached that was made for another order or length of the segments. */
  dialogueIsStale(): boolean;
  needsVision(settings: EditingSettings): boolean;
  hasCurrentVision(clipId: string, settings: EditingSettings): boolean;
  effectsReviewed(): boolean;
  invalidateEffectsReview(): void;
  /** A frame of the project preview was painted (told on every frame), or the preview failed. */
  effectsShown(shown: boolean): void;
  episodes(): Episode[];
  route(): string;
  /** Goes to the route and brings the element into view. */
  reveal(route: 'music' | 'edit', elementId: string): void;
}
