// The extraction settings of each asset kind: its source, its scope and its template. Every change is saved immediately. No
// change calls a model.
import { isAssetKind } from '../../../../rules/asset-kinds.ts';
import { Failure } from '../../../../rules/failure.ts';
import { TEMPLATE_LIMIT } from '../../../../rules/prompt-files.ts';
import { styleReference } from '../../../../rules/studio-styles.ts';
import { cut } from '../../../../rules/text.ts';
import { changeDraft, remember } from '../../../kit/draft-change.ts';
import { choosePromptFile } from '../../../kit/prompt-import/picker.tsx';
import { capture, type Scope } from '../../../kit/scope.ts';
import { studioSettings } from '../../core/settings.ts';
import type { AssetKind, ExtractionOptions, ExtractionTemplate, NovelScriptDraft, StudioSettings } from '../../core/types.ts';
import { type AssetHost, requireDraft } from '../host.ts';
import { failed, NO_STATUS } from '../parts.tsx';
import { createStudioSkillPicker } from '../skills/picker.tsx';
import { adminTemplate, extractionKind, extractionTemplate, validateExtractionTemplate } from './core.ts';
import { createTemplateDialog } from './template-dialog.tsx';

const CHANGED = '项目或提取类型已变化，请重新选择';

type SettingsChange = Partial<
  ExtractionOptions & Pick<StudioSettings, 'extractionKind' | 'extractionTemplates' | 'ownTemplates'>
>;

interface Snapshot {
  place: Scope;
  kind: AssetKind;
}

/** Each kind has its own `extractionOptions`. The same fields at the top level belong to the kind that is shown. */
export function changedSettings(draft: NovelScriptDraft, kind: AssetKind, change: SettingsChange): StudioSettings {
  const current = studioSettings(draft, kind);
  const { scope = current.scope, extractionSource = current.extractionSource, extractionShotIds } = change;
  const extractionOptions = {
    ...current.extractionOptions,
    [kind]: { ...current.extractionOptions?.[kind], ...(extractionShotIds && { extractionShotIds }), scope, extractionSource },
  };
  const target = change.extractionKind ?? kind;
  const next = { ...draft.studio, ...current, ...change };
  // The shots chosen for one kind must not apply to a kind without a choice of its own.
  delete next.extractionShotIds;
  return {
    ...next,
    extractionKind: target,
    extractionConfigVersion: 1,
    extractionStyleRef: styleReference(draft),
    ...(extractionOptions[target] ?? { scope: 'all', extractionSource: 'script' }),
    extractionOptions,
  };
}

export type ExtractionSettings = ReturnType<typeof createExtractionSettings>;

/** `templateName` returns the name of the administrator's template for a kind, or an empty text. */
export function createExtractionSettings(host: AssetHost, templateName: (kind: AssetKind) => string) {
  let saving = false;
  let disposed = false;
  let status = NO_STATUS;

  const currentKind = () => extractionKind(host.draft()?.studio);
  const snapshot = (): Snapshot => ({ place: capture(host.draft, host.owner, host.episode), kind: currentKind() });
  const locked = () => saving || host.locked();
  /** The state when a dialog or the file chooser was opened. */
  let opened = snapshot();

  function check({ place, kind }: Snapshot): void {
    host.guard();
    if (disposed || !place.current() || kind !== currentKind()) throw new Failure(CHANGED);
  }

  /** Returns false when the page is locked. The user may switch to another kind even while a task is running. */
  async function apply(taken: Snapshot, change: SettingsChange): Promise<boolean> {
    check(taken);
    if (saving || (change.extractionKind ? host.blocked() : host.locked())) return false;
    const draft = requireDraft(host);
    saving = true;
    status = NO_STATUS;
    try {
      host.busy(true);
      const replace = () => {
        draft.studio = changedSettings(draft, taken.kind, change);
        host.render();
      };
      await changeDraft([remember(draft, 'studio')], replace, host.save);
      check({ ...taken, kind: change.extractionKind ?? taken.kind });
      return true;
    } finally {
      saving = false;
      host.busy(false);
      host.render();
    }
  }

  /**
   * Without a template, the kind follows the art style again. A replaced template that the user wrote or uploaded stays in the
   * list, unless the new one is an edit of it.
   */
  function saveTemplate(taken: Snapshot, template?: ExtractionTemplate, edits = false): Promise<boolean> {
    const { extractionTemplates: chosen = {}, ownTemplates = {} } = host.draft()?.studio ?? {};
    const { [taken.kind]: replaced, ...others } = chosen;
    if (template) validateExtractionTemplate(template);
    const isOwn = replaced?.source === 'custom' || replaced?.source === 'file';
    const own = [...(isOwn && !edits ? [replaced] : []), ...(ownTemplates[taken.kind] ?? [])];
    return apply(taken, {
      extractionTemplates: { ...others, ...(template && { [taken.kind]: template }) },
      ownTemplates: { ...ownTemplates, [taken.kind]: own.filter(one => one.prompt !== template?.prompt) },
    });
  }

  async function attempt(action: () => unknown): Promise<void> {
    try {
      await action();
    } catch (error) {
      status = failed(error);
      host.message(status.text, true);
      host.render();
    }
  }

  const picker = createStudioSkillPicker(host, {
    dialogId: 'studioExtractionSkillDialog',
    libraryOnly: true,
    maxCharacters: TEMPLATE_LIMIT,
    apply: (_stage, prompt, skill) => saveTemplate(opened, { source: 'library', name: skill.name, prompt, skill }),
  });
  const editor = createTemplateDialog({
    saving: () => saving,
    save: (template, edits) => saveTemplate(opened, template, edits),
  });
  const template = () => extractionTemplate(studioSettings(requireDraft(host)), currentKind());

  async function upload(file: File): Promise<void> {
    const taken = opened;
    const chosen = await choosePromptFile(file, { guard: () => check(taken) });
    if (!chosen) return;
    if (locked()) throw new Failure('当前操作尚未结束，请稍后重新上传');
    await saveTemplate(taken, { source: 'file', name: cut(chosen.name, 300), prompt: chosen.content });
  }

  async function selectKind(kind: AssetKind): Promise<boolean> {
    if (!isAssetKind(kind)) throw new Failure('提取类型无效');
    return kind === currentKind() || apply(snapshot(), { extractionKind: kind });
  }

  function begin(): void {
    opened = snapshot();
  }

  return {
    templateName,
    selectKind,
    locked,
    busy: () => saving,
    status: () => status,
    switchKind: (kind: AssetKind) => attempt(() => selectKind(kind)),
    change: (change: Partial<ExtractionOptions>) => attempt(() => apply(snapshot(), change)),
    useDefault: () => attempt(() => saveTemplate(snapshot(), adminTemplate(currentKind()))),
    followStyle: () => attempt(() => saveTemplate(snapshot())),
    useOwn: (template: ExtractionTemplate) => attempt(() => saveTemplate(snapshot(), template)),
    chooseSkill: () =>
      attempt(() => {
        begin();
        return picker.open('assets', template().prompt, template().skill);
      }),
    beginUpload: begin,
    upload: (file: File) => attempt(() => upload(file)),
    editTemplate(): void {
      if (locked()) return;
      begin();
      editor.open(opened.kind, template(), templateName(opened.kind));
    },
    update: editor.update,
    unsaved: () => saving || editor.unsaved(),
    close(): void {
      disposed = true;
      editor.close();
      picker.destroy();
    },
  };
}
