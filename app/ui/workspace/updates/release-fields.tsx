// The form for a release's version, texts and contents.
import type { VNode } from 'preact';
import { type PromptCatalog, PUBLISHED_STYLES, PURPOSE_KEYS, type ReleaseKind } from '../../../rules/release-validation.ts';
import type { UpdateMode } from '../../../rules/releases.ts';
import { TEMPLATE_LABELS } from '../../../rules/workflow-core.ts';
import { Button } from '../../kit/design/button.tsx';
import { Field } from '../../kit/design/field.tsx';
import { Select, type SelectOption } from '../../kit/design/select.tsx';

const KINDS: readonly SelectOption<ReleaseKind>[] = [
  { value: 'app', label: '软件功能更新 · EXE 下载通知' },
  { value: 'prompts', label: '仅提示词模板 · 无需重装' },
];
const MODES: readonly SelectOption<UpdateMode>[] = [
  { value: 'optional', label: '普通更新 · 可稍后重启' },
  { value: 'required', label: '强制更新 · 准备好后重启' },
  { value: 'urgent', label: '紧急修复 · 立即暂停新生成' },
];
/**
 * The prefixes `style:` and `template:` keep the two sets of ids apart in one list. `promptOf` and
 * `withPrompt` build the same strings to find the chosen prompt, so a changed prefix has to change
 * in all three places.
 */
const PROMPTS: readonly SelectOption<string>[] = [
  ...PUBLISHED_STYLES.map(([id, label]) => ({ value: `style:${id}`, label })),
  ...PURPOSE_KEYS.map(key => ({ value: `template:${key}`, label: `${TEMPLATE_LABELS[key]}模板` })),
];

/**
 * The fields hold the input exactly as typed, including while it is incomplete. `size` is free
 * text such as `173 MB`, not a number of bytes.
 */
export interface ReleaseForm {
  kind: ReleaseKind;
  version: string;
  notes: string;
  size: string;
  downloadUrl: string;
  updateMode: UpdateMode;
  minClientVersion: string;
  /** All prompts of the release. */
  catalog: PromptCatalog;
  /** The prompt that is being edited. */
  promptKey: string;
}

interface FieldsProps {
  form: ReleaseForm;
  disabled: boolean;
  /**
   * Receives just the fields that changed, for example `{ size }`. The owner of the form has to
   * merge them into the current form and pass the result back, because the inputs take their
   * values from `form`.
   */
  change(part: Partial<ReleaseForm>): void;
  /** Replaces all prompts in the form with those that this program contains. */
  resetPrompts(): void;
}

/**
 * Looks for a style first and then for a template. The `??` matters for a style whose prompt has
 * been emptied: the empty text counts as its value. A key that matches neither gives an empty
 * text.
 */
function promptOf({ catalog, promptKey }: ReleaseForm): string {
  const style = catalog.styles.find(({ id }) => promptKey === `style:${id}`);
  const purpose = PURPOSE_KEYS.find(key => promptKey === `template:${key}`);
  return style?.prompt ?? (purpose ? catalog.templates[purpose] : '');
}

/**
 * Builds a new catalog and leaves the old one untouched, so the form's previous state stays valid.
 * With `style:x` the one style is replaced by a copy and the templates object is passed on as it
 * is. With `template:y` one entry of a copied templates object is overwritten. An unknown key
 * changes no prompt.
 */
function withPrompt({ catalog, promptKey }: ReleaseForm, prompt: string): PromptCatalog {
  const purpose = PURPOSE_KEYS.find(key => promptKey === `template:${key}`);
  return {
    styles: catalog.styles.map(style => (promptKey === `style:${style.id}` ? { ...style, prompt } : style)),
    templates: purpose ? { ...catalog.templates, [purpose]: prompt } : catalog.templates,
  };
}

function AppFields({ form, disabled, change }: FieldsProps): VNode {
  return (
    <>
      <Field label="更新方式">
        <Select
          name="updateMode"
          value={form.updateMode}
          options={MODES}
          disabled={disabled}
          onChange={updateMode => change({ updateMode })}
        />
      </Field>
      <Field label="安装包大小">
        <input
          class="input"
          name="size"
          maxLength={50}
          placeholder="例如 173 MB"
          value={form.size}
          disabled={disabled}
          onInput={event => change({ size: event.currentTarget.value })}
        />
      </Field>
      <div class="whole">
        <Field label="新版安装包下载地址">
          <input
            class="input"
            name="downloadUrl"
            type="url"
            required
            maxLength={2048}
            placeholder="https://…/DaveduAI-Setup-1.3.0-x64.exe"
            value={form.downloadUrl}
            disabled={disabled}
            onInput={event => change({ downloadUrl: event.currentTarget.value })}
          />
        </Field>
      </div>
    </>
  );
}

/**
 * Typing stores the text in the whole catalog through `withPrompt`, so edits to one prompt survive
 * a switch to another. The textarea has `promptKey` as its key: choosing another prompt creates a
 * new element, and the cursor, scroll position and undo history of the previous prompt don't carry
 * over.
 */
function PromptFields({ form, disabled, change, resetPrompts }: FieldsProps): VNode {
  return (
    <>
      <Field label="最低客户端版本">
        <input
          class="input"
          name="minClientVersion"
          required
          maxLength={20}
          value={form.minClientVersion}
          disabled={disabled}
          onInput={event => change({ minClientVersion: event.currentTarget.value })}
        />
      </Field>
      <Field label="编辑提示词">
        <Select
          name="promptKey"
          value={form.promptKey}
          options={PROMPTS}
          disabled={disabled}
          onChange={promptKey => change({ promptKey })}
        />
      </Field>
      <textarea
        key={form.promptKey}
        class="input whole"
        name="promptText"
        aria-label="待发布提示词"
        rows={4}
        maxLength={4000}
        value={promptOf(form)}
        disabled={disabled}
        onInput={event => change({ catalog: withPrompt(form, event.currentTarget.value) })}
      />
      <Button kind="quiet" size="s" class="whole" icon="rotate-cw" disabled={disabled} onClick={resetPrompts}>
        载入本地代码中的模板
      </Button>
    </>
  );
}

/**
 * A change of kind or version also sets `updateMode` back to `optional`, so a forced update has to
 * be chosen after the version is entered. For example, with `urgent` chosen for 1.3.0, editing the
 * version to 1.3.1 makes it an ordinary update again. A change of kind empties the version too,
 * but keeps notes, address and prompts.
 */
export function ReleaseFields(props: FieldsProps): VNode {
  const { form, disabled, change } = props;
  const forApp = form.kind === 'app';
  return (
    <div class="release-fields">
      <Field label="更新类型">
        <Select
          name="kind"
          value={form.kind}
          options={KINDS}
          disabled={disabled}
          onChange={kind => change({ kind, version: '', updateMode: 'optional' })}
        />
      </Field>
      <Field label="发布版本号">
        <input
          class="input"
          name="version"
          required
          maxLength={20}
          placeholder="例如 1.3.0"
          value={form.version}
          disabled={disabled}
          onInput={event => change({ version: event.currentTarget.value, updateMode: 'optional' })}
        />
      </Field>
      {forApp ? <AppFields {...props} /> : <PromptFields {...props} />}
      <div class="whole">
        <Field label="更新说明">
          <textarea
            class="input"
            name="notes"
            required
            rows={5}
            maxLength={10_000}
            placeholder="写明新增功能、优化和修复，用户将直接看到这些内容。"
            value={form.notes}
            disabled={disabled}
            onInput={event => change({ notes: event.currentTarget.value })}
          />
        </Field>
      </div>
      <p class="hint whole">
        {forApp
          ? '本窗口用于模拟客户端与提示词更新，保存草稿或预览不会发布真实版本。正式版本需完成构建、上传和线上验收。'
          : '这里只更新提示词模板，不会更新注册、充值、权限等软件功能。包含9种画风与角色、场景、道具、分镜图、视频模板，用户安装后自行载入。'}
      </p>
    </div>
  );
}
