// Workbench state that isn't part of the draft. Changes to the draft go through the studio.
import type { StudioBatchPayload } from '../../kit/contracts/batch.ts';
import type { NovelScriptDraft } from '../core/types.ts';
import type { AssetFilter, StudioContext } from '../studio/contract.ts';
import { BatchFrame } from './batch-frame.ts';
import { createIntake } from './intake.ts';

export type ProjectWorkbench = ReturnType<typeof createProjectWorkbench>;

export function createProjectWorkbench(studio: StudioContext) {
  const intake = createIntake(studio);
  const batch = new BatchFrame(studio);
  /** Set while a dialog asks the user from which episode to extract assets. */
  let extraction: { draft: NovelScriptDraft | undefined; filter: AssetFilter } | undefined;
  let revealAsked = false;

  return {
    intake,
    batch,
    intakeMode: intake.mode,
    open: intake.open,
    closeIntake: intake.close,
    leaveIntake: intake.leave,
    releaseTypedText: intake.releaseTypedText,

    // Brings this state into line with the studio's current view. Intake follows first, then the
    // batch frame is hidden outside its own step.
    beforeRender(): void {
      const { step, filter } = studio.view;
      intake.follow();
      if (step !== 'batch') batch.shown = false;
      // The dialog belongs to one draft and one filter, compared by identity. If it opened on the
      // character filter and the user picks another filter or the draft object is replaced, the
      // comparison fails and the dialog closes.
      if (step !== 'assets' || extraction?.draft !== studio.draft() || extraction?.filter !== filter) extraction = undefined;
    },

    revealScreenplay(): void {
      revealAsked = true;
      studio.render();
    },
    /** Returns true only for the first call after each `revealScreenplay`. */
    takeReveal(): boolean {
      // The flag is cleared as it is read, so a later render doesn't reveal the screenplay again.
      const asked = revealAsked;
      revealAsked = false;
      return asked;
    },

    openExtraction(): void {
      if (studio.closed() || studio.blocked() || studio.view.step !== 'assets') return;
      // Remembers what the question was asked about, which beforeRender compares on later renders.
      extraction = { draft: studio.draft(), filter: studio.view.filter };
      studio.render();
    },
    extractionOpen: () => extraction !== undefined,
    closeExtraction(): void {
      extraction = undefined;
      studio.render();
    },

    enterBatch(): void {
      studio.switchStep('batch');
      // The switch may be turned down, so the step is read again before the runner opens.
      if (studio.view.step === 'batch') studio.attempt(() => batch.openRunner());
    },
    importBatch: (payload: StudioBatchPayload) => batch.importBatch(payload),
    prepareRestart: (options: { discardUnsaved?: boolean }) => batch.prepareRestart(options),
    close: () => batch.close(),
  };
}
