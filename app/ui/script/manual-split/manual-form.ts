// The input of a manual split and its preview. A change of the input drops the preview, so that an outdated split can't be saved.
import { messageOf } from '../../../rules/failure.ts';
import { isFilled } from '../../../rules/text.ts';
import { needsScriptPreparation } from '../core/adaptation.ts';
import { detectManualPattern } from '../core/manual/detect.ts';
import { splitManualShots } from '../core/manual/split.ts';
import { manualSettings } from '../core/settings.ts';
import type { ManualRules, ManualSplitSnapshot, NovelScriptDraft, StudioEpisode } from '../core/types.ts';
import type { StudioContext } from '../studio/contract.ts';

/** How many shots a preview lists. */
export const PREVIEW_SHOTS = 50;
/**
 * Each change starts this wait again, so the detection runs once the typing pauses and not on each
 * key press.
 */
const TYPING_PAUSE_MS = 120;

export type ManualHost = Pick<StudioContext, 'draft' | 'episode' | 'locked' | 'guard' | 'applyManual' | 'render'> & {
  plugins: { workbench: Pick<StudioContext['plugins']['workbench'], 'intakeMode' | 'closeIntake' | 'leaveIntake'> };
};

export interface ManualInput {
  text: string;
  rule: 'auto' | 'custom';
  /** Whether there is a number between the two markers. */
  numbered: boolean;
  prefix: string;
  suffix: string;
}

export interface StatusLine {
  text: string;
  error?: boolean;
}

/**
 * The number checkbox counts only under the custom rule: with 'auto' the pattern is 'auto'
 * whatever numbered holds. Prefix and suffix are handed on in every case.
 */
const rulesOf = ({ rule, numbered, prefix, suffix }: ManualInput): ManualRules => ({
  pattern: rule === 'auto' ? 'auto' : numbered ? 'numbered' : 'markers',
  prefix,
  suffix,
});

/**
 * Runs the detection again only to name the pattern, since the shots have been split already.
 * Parts that don't apply are falsy and filtered out, so 60 shots under a custom rule give the
 * count, the notice about the first 50 and the closing line.
 */
function previewText({ text, rules, shots }: ManualSplitSnapshot): string {
  const found = rules.pattern === 'auto' ? detectManualPattern(text) : undefined;
  return [
    found && `已检测：${found.label}。`,
    found?.confidence && `判断依据：${found.confidence}。`,
    found?.ignored && '段内其他编号保留，不另拆镜。',
    `已识别 ${shots.length} 镜。`,
    shots.length > PREVIEW_SHOTS && '预览前 50 镜，保存包含全部分镜。',
    '原文、标记及段外文字全部保留；确认后保存。',
  ]
    .filter(Boolean)
    .join('');
}

export type ManualForm = ReturnType<typeof createManualForm>;

export function createManualForm(host: ManualHost) {
  // The input as last loaded or saved. Changes replace input with a copy and never write into it,
  // so this object stays intact as the baseline for edited, discard and unsaved.
  let opened: ManualInput = { text: '', rule: 'auto', numbered: true, prefix: '', suffix: '' };
  let input = opened;
  let episode: StudioEpisode | undefined;
  let preview: ManualSplitSnapshot | null = null;
  let status: StatusLine = { text: '' };
  let saving = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const shown = () => host.plugins.workbench.intakeMode() === 'manual';
  const disabled = () => saving || host.locked();
  const edited = () => input.text !== opened.text;
  /** An edited text, or an episode that can't take shots yet, is saved as a new episode. */
  const target = () => (episode && episode.script === input.text && !needsScriptPreparation(episode) ? episode : null);

  // Clears a waiting timer first, so a detection by button isn't followed by a second one. A
  // locked or hidden form keeps the preview it has. An error from the guard or the splitting drops
  // the preview, which blocks saving; if the text is empty, a hint is shown in place of the error.
  function makePreview(): void {
    clearTimeout(timer);
    if (disabled() || !shown()) return;
    try {
      host.guard();
      const rules = rulesOf(input);
      // Text, rules, shots and target are taken in the same moment, and save hands on exactly this
      // object, so they belong together.
      preview = { text: input.text, rules, shots: splitManualShots(input.text, rules), target: target() };
      status = { text: previewText(preview) };
    } catch (error) {
      preview = null;
      status = isFilled(input.text) ? { text: messageOf(error), error: true } : { text: '粘贴剧本后自动检测，无需填写前后缀。' };
    }
  }

  // The episode's own script comes first; the draft's source is used if the script is missing or
  // blank. A stored 'markers' gives the custom rule without numbers, 'numbered' the custom rule
  // with numbers, and other patterns give auto.
  function inputOf(draft: NovelScriptDraft | undefined): ManualInput {
    const { pattern, prefix, suffix } = manualSettings(draft);
    return {
      text: episode?.script.trim() ? episode.script : (draft?.source ?? ''),
      rule: pattern === 'numbered' || pattern === 'markers' ? 'custom' : 'auto',
      numbered: pattern !== 'markers',
      prefix,
      suffix,
    };
  }

  /** Switches to the selected episode, but keeps text that the user has typed. The caller redraws. */
  function open(): void {
    if (disabled()) return;
    episode = host.episode();
    // Setting both makes the loaded text the new baseline. Typed text stays although episode has
    // changed, and target() then compares it with the script of the new episode.
    if (!edited()) input = opened = inputOf(host.draft());
    preview = null;
    makePreview();
  }

  function detect(): void {
    makePreview();
    host.render();
  }

  return {
    state: () => ({ input, preview, status, saving, disabled: disabled(), replaces: target() !== null }),
    detect,

    open,

    /** Called when the form is shown again. Takes over a text changed elsewhere, but keeps typed text and the chosen rules. */
    resume(): void {
      if (!disabled() && !edited()) {
        const { text } = inputOf(host.draft());
        // Only the text moves in both objects, so rules that the user has changed still differ
        // from the baseline and still count as unsaved.
        opened = { ...opened, text };
        input = { ...input, text };
      }
      makePreview();
      host.render();
    },

    change(fields: Partial<ManualInput>): void {
      if (disabled()) return;
      input = { ...input, ...fields };
      // Dropped at once and not after the pause, so save does nothing until a detection of the new
      // input has succeeded.
      preview = null;
      status = { text: '正在检测…' };
      clearTimeout(timer);
      timer = setTimeout(detect, TYPING_PAUSE_MS);
      host.render();
    },

    async save(): Promise<void> {
      if (disabled() || !preview) return;
      // Set before the first await: a second press then ends at disabled(), and change() can't
      // alter the input that becomes the baseline below.
      saving = true;
      host.render();
      try {
        await host.applyManual(preview);
        preview = null;
        // From here on edited() is false, so the next open() may load another episode's text. If
        // applyManual fails, this isn't reached, and the preview stays for another try.
        opened = input;
        host.plugins.workbench.closeIntake();
      } catch (error) {
        status = { text: messageOf(error), error: true };
      }
      saving = false;
      host.render();
    },

    cancel(): void {
      if (!saving) host.plugins.workbench.leaveIntake();
    },

    edited,
    discard(): void {
      clearTimeout(timer);
      input = opened;
    },

    close: (): void => clearTimeout(timer),
    // Typed text counts even while the form is hidden. A running save, a preview or changed rules
    // count only while it is shown.
    unsaved: (): boolean =>
      edited() || (shown() && (saving || preview !== null || JSON.stringify(input) !== JSON.stringify(opened))),
  };
}
