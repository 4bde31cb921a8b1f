/*
 * Bundles the long-lived parts of the page into one type, so that a feature can take them as a
 * single argument. The preview, the expanded preview, the sounds and the outputs come from the
 * playback.
 */
import type { AnalysisProgress } from '../analysis/progress-display.ts';
import type { EffectsReview } from '../cutting/review.ts';
import type { Playback } from '../playback.ts';
import type { Layout } from './layout.ts';
import type { Project } from './project.ts';
import type { Router } from './router.ts';
import type { SettingsForm } from './settings-form.ts';
import type { Shell } from './shell.ts';

/** The parts of the page that the user's actions work on. */
export interface Editor extends Pick<Playback, 'preview' | 'expanded' | 'sounds' | 'outputs'> {
  shell: Shell;
  form: SettingsForm;
  project: Project;
  review: EffectsReview;
  progress: AnalysisProgress;
  router: Router;
  layout: Layout;
}
