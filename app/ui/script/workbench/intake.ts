// Opens and closes the dialog in which a text is imported and cut into shots. Some steps of the studio need this dialog: if the
// user closes it, the studio leaves that step.
import { siteConfirm } from '../../kit/site-dialogs.tsx';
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

  function exit(): void {
    shut();
    studio.exitImport();
  }

  /** Asks before typed text is lost: it may be hours of work, and is saved nowhere. Returns false if the user keeps it. */
  async function releaseTypedText(): Promise<boolean> {
    const { manual } = studio.plugins;
    if (!manual.edited()) return true;
    const agreed = await siteConfirm({
      variant: 'notice',
      title: '放弃尚未保存的修改？',
      description: '“手动切分镜”中的文字还没有保存为分镜，放弃后无法找回。',
      confirmText: '放弃修改',
      cancelText: '继续编辑',
    });
    if (agreed) manual.discard();
    return agreed;
  }

  return {
    mode: () => mode,
    exit,
    releaseTypedText,
    /** Called when the user closes the dialog. */
    async leave(): Promise<void> {
      if ((await releaseTypedText()) && mode) exit();
    },
    /** Opens the dialog on a tab, or changes its tab. */
    open(next: IntakeMode): void {
      if (studio.closed() || studio.blocked()) return;
      mode = next;
      if (next === 'ai') studio.openAiSource({ keepSettings: true });
      studio.render();
    },
    /** If the studio's step still needs the dialog, leave that step too. Otherwise the dialog would immediately open again. */
    close: () => (wanted() ? exit() : shut()),
    follow(): void {
      const { step } = studio.view;
      if (step !== 'script' && step !== 'shots') {
        mode = null;
        manualFor = [];
        return;
      }
      if (wanted()) mode ??= 'ai';
      if (mode === 'manual') setUpManual();
      // A finished script needs no adaptation, so its next step is shown immediately.
      const splitsNext =
        mode === 'ai' && step === 'script' && studio.state().readyForAi && !studio.episode()?.adaptation?.applied;
      if (splitsNext && !studio.locked()) studio.prepareAi();
    },
  };
}
