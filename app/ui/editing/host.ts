// What the preview, the imported sounds and the export need from the page.
import type { MediaJob } from '../kit/media/clips/job.ts';
import type { EditingSettings } from './plan/settings.ts';
import type { EditPlan, Episode, Segment, SourceClip, TimelineEntry } from './plan/types.ts';

export interface EditingHost {
  readonly state: {
    readonly clips: readonly SourceClip[];
    readonly plan: EditPlan | null;
    readonly dialogue: { buffer: AudioBuffer } | null;
    readonly hooksConfirmed: readonly boolean[];
    /** `job` and `configBusy` lock the page. The code that sets one of them also clears it. */
    job: MediaJob | null;
    configBusy: boolean;
  };
  /** Settles when the page has started. */
  readonly ready: Promise<unknown>;
  /** Returns true after the page was cleaned up. It then takes no more work. */
  ended(): boolean;
  locked(): boolean;
  render(): void;
  message(text: string, error?: boolean): void;
  badge(text: string): void;
  settings(): EditingSettings;
  /** Puts the values into their controls and saves the preferences, and does nothing else. */
  changeSettings(patch: Partial<EditingSettings>): void;
  activeSegments(): readonly Segment[];
  timeline(): TimelineEntry[];
  /** True if the dialogue track may no longer fit the timeline. */
  dialogueIsStale(): boolean;
  needsVision(settings: EditingSettings): boolean;
  hasCurrentVision(clipId: string, settings: EditingSettings): boolean;
  effectsReviewed(): boolean;
  invalidateEffectsReview(): void;
  /** Called with true for every painted frame of the project preview, and with false when the preview failed. */
  effectsShown(shown: boolean): void;
  episodes(): Episode[];
  route(): string;
  /** Goes to the route and brings the element into view. */
  reveal(route: 'music' | 'edit', elementId: string): void;
}
