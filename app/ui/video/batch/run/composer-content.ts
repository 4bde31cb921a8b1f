// Puts a shot into the composer, reads it back, and restores the user's own content.
import { placeCaretAtEnd } from '../../composer/caret.ts';
import { currentFixedPrompt, fixedPromptInput } from '../../composer/drafts.ts';
import { clearUndoHistory, holdUndoHistory } from '../../composer/editor.ts';
import { appendPlainTextWithBreaksTo } from '../../composer/helpers.ts';
import { hideMention } from '../../composer/mention.tsx';
import { exportPromptFromEditor } from '../../composer/prompt-text.ts';
import { composer } from '../../composer/state.ts';
import { createRefTag, type Referable } from '../../composer/tags.ts';
import { editor, element } from '../../elements.ts';
import { syncGenerateButtonState } from '../../models/controls.ts';
import { renderDurations } from '../../models/selects.ts';
import { videoModels } from '../../models/state.ts';
import type { ReferenceImageItem, ReferenceMediaItem, TaskOptions } from '../../tasks/record.ts';

export interface ComposerValue {
  prompt: string;
  fixedPrompt: string;
  images: ReferenceImageItem[];
  media: ReferenceMediaItem[];
}

const HEADER = 'batch-shot-references';

export const composerPanel = (): HTMLElement | null => element('studioGenerateView')?.querySelector('.composer') ?? null;
const optionSelects = () => [...(composerPanel()?.querySelectorAll<HTMLSelectElement>('.pay select') ?? [])];
const copiesOf = <T extends object>(items: readonly T[]): T[] => items.map(item => ({ ...item }));

// ---- Reading

export function signatureOf({ prompt, fixedPrompt, images, media }: ComposerValue): string {
  const references = [...images, ...media].map(item => [
    item.id,
    item.assetId,
    item.name,
    'type' in item && item.type,
    item.url,
    item.status,
  ]);
  return JSON.stringify([prompt, fixedPrompt, references]);
}

export function readComposer(): ComposerValue {
  const root = editor();
  return {
    prompt: root ? exportPromptFromEditor(root) : '',
    fixedPrompt: currentFixedPrompt(),
    images: composer.images,
    media: composer.referenceMedia,
  };
}

/** Changes whenever the composer's prompt, fixed prompt or references change. */
export const composerFingerprint = (): string => signatureOf(readComposer());

// ---- Showing a shot

const referenceRows = () => document.querySelector<HTMLElement>(`.${HEADER}`);

/**
 * Lists all references above the prompt, also those that the prompt doesn't mention. The rows stand outside the editor: before
 * its text, they would prevent the user from selecting the whole prompt.
 */
export function showReferenceRows(): void {
  const rows: [label: string, items: readonly Referable[]][] = [
    ['图片参考：', composer.images],
    ['音色参考：', composer.referenceMedia.filter(item => item.type === 'audio')],
    ['视频参考：', composer.referenceMedia.filter(item => item.type === 'video')],
  ];
  const listed = JSON.stringify(rows.map(([, items]) => items.map(({ id }) => id)));
  const shown = referenceRows();
  if (shown?.dataset.listed === listed) return;
  const header = Object.assign(document.createElement('div'), { className: HEADER });
  header.dataset.listed = listed;
  for (const [label, items] of rows.filter(([, items]) => items.length)) {
    const row = document.createElement('div');
    row.append(label, ...items.flatMap((item, index) => [index ? '，' : '', createRefTag(item)]));
    header.append(row);
  }
  shown?.remove();
  if (header.childElementCount) editor()?.before(header);
}

export const removeReferenceRows = (): void => referenceRows()?.remove();

function showLists({ fixedPrompt, images, media }: Omit<ComposerValue, 'prompt'>): void {
  composer.set({ images, referenceMedia: media, fixedPrompt });
  const field = fixedPromptInput();
  if (field) field.value = fixedPrompt;
}

function redraw(): void {
  // Undo must never carry a shot into the user's draft, or the draft into a shot.
  clearUndoHistory();
  hideMention();
  syncGenerateButtonState();
}

export function showShotOptions({ model = '', resolution = '', video_aspect_ratio, duration_ms }: TaskOptions): void {
  const [models, resolutions, count] = [element('derodoModel'), element('modelResolutionSelect'), element('count')];
  if (models) models.value = model;
  videoModels.set({ selectedRatio: video_aspect_ratio || '16:9' });
  renderDurations(model, String(duration_ms ?? ''));
  resolutions?.replaceChildren(new Option(resolution, resolution));
  if (count) count.value = '1';
  for (const select of optionSelects()) select.disabled = true;
  syncGenerateButtonState();
}

export function showShot(value: ComposerValue, options: TaskOptions): void {
  showLists({ fixedPrompt: value.fixedPrompt, images: copiesOf(value.images), media: copiesOf(value.media) });
  showShotOptions(options);
  const root = editor();
  root?.replaceChildren();
  if (root) appendPlainTextWithBreaksTo(root, value.prompt);
  showReferenceRows();
  redraw();
  moveCaretToEnd();
}

/** After the text was replaced, the caret would be before its first word. */
function moveCaretToEnd(): void {
  const root = editor();
  if (root && document.activeElement === root) placeCaretAtEnd(root);
}

/** Scrolls to the note above the prompt. In a low window both would be out of view, below the pictures. */
export function scrollToNote(note: HTMLElement): void {
  const area = note.parentElement;
  if (area) area.scrollTop += note.getBoundingClientRect().top - area.getBoundingClientRect().top;
}

// ---- The user's own content

const stateOf = (select: HTMLSelectElement) => ({ options: [...select.options], value: select.value, disabled: select.disabled });

/** The composer's content before a shot was shown: the original nodes and lists, because running uploads still change them. */
export class HeldComposer {
  private readonly nodes = [...(editor()?.childNodes ?? [])];
  private readonly lists = { fixedPrompt: currentFixedPrompt(), images: composer.images, media: composer.referenceMedia };
  private readonly bringBackHistory = holdUndoHistory();
  private readonly ratio = videoModels.selectedRatio;
  private readonly selects = new Map(optionSelects().map(select => [select, stateOf(select)]));

  get resolution(): string {
    const select = element('modelResolutionSelect');
    return (select && this.selects.get(select)?.value) ?? '';
  }

  /** Called when the model list has changed while a shot is shown, so that `restoreOptions` brings back the new list. */
  takeModelList(): void {
    for (const select of [element('derodoModel'), element('modelResolutionSelect')]) {
      if (select) this.selects.set(select, stateOf(select));
    }
  }

  restoreOptions(): void {
    videoModels.set({ selectedRatio: this.ratio });
    for (const [select, { options, value, disabled }] of this.selects) {
      select.replaceChildren(...options);
      Object.assign(select, { value, disabled });
    }
  }

  restoreContent(): void {
    showLists(this.lists);
    editor()?.replaceChildren(...this.nodes);
    redraw();
    this.bringBackHistory();
    moveCaretToEnd();
  }
}
