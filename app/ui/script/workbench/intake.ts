// When the dialog in which an episode's text is worked on is open, and on which tab. It follows the studio's step: only a close
// that the user asked for moves the studio.
import type { IntakeMode, StudioContext } from '../studio/contract.ts';

export function createIntake(studio: StudioContext) {
  let mode: IntakeMode | null = null;
  /** The draft and episode that the manual tab was last filled from. */
  let manualFor: unknown[] = [];

  const wanted = () => studio.view.step === 'script' || studio.view.aiOpen;

  function setUpManual(): void {
    const now = [studio.draft(), studio.episode()?.id];
    if (now.every((part, index) => part === manualFor[index]) || studio.locked()) return;
    manualFor = now;
    studio.plugins.manual.open();
  }

  function shut(): void {
    mode = null;
    manualFor = [];
    studio.render();
  }

  /** The user has closed it. */
  function leave(): void {
    shut();
    studio.exitImport();
  }

  return {
    mode: () => mode,
    leave,
    /** Opens the dialog on a tab, or changes its tab. */
    open(next: IntakeMode): void {
      if (studio.closed() || studio.blocked()) return;
      mode = next;
      if (next === 'ai') studio.openAiSource({ keepSettings: true });
      studio.render();
    },
    /** A studio that still asks for the dialog would have it opened again at once. */
    close: () => (wanted() ? leave() : shut()),
    follow(): void {
      const { step } = studio.view;
      if (step !== 'script' && step !== 'shots') {
        mode = null;
        manualFor = [];
        return;
      }
      if (wanted()) mode ??= 'ai';
      if (mode === 'manual') setUpManual();
      // A finished script needs no adaptation, so its next step is shown at once.
      const splitsNext =
        mode === 'ai' && step === 'script' && studio.state().readyForAi && !studio.episode()?.adaptation?.applied;
      if (splitsNext && !studio.locked()) studio.prepareAi();
    },
  };
}
