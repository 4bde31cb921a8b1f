// The dialog that adds an asset to the episode: a new asset, an existing version, or a new version of an existing asset.
import type { VNode } from 'preact';
import { ASSET_KINDS } from '../../../../rules/asset-kinds.ts';
import { Failure } from '../../../../rules/failure.ts';
import { MAX_PROMPT } from '../../../../rules/script/asset-prompts.ts';
import { isFilled } from '../../../../rules/text.ts';
import { Button } from '../../../kit/design/button.tsx';
import { Field } from '../../../kit/design/field.tsx';
import { assetLabel, EPISODE_ASSET_LIMIT, newAssetVersion } from '../../core/catalog.ts';
import type { AssetKind, CharacterRole, StudioAsset } from '../../core/types.ts';
import { Choice } from '../../studio/views/choice.tsx';
import { extractionLabel } from '../extraction/core.ts';
import { type AssetHost, catalogOf, requireDraft } from '../host.ts';
import { olderPreset } from '../images/prompts.ts';
import { DialogHead, GENDER_OPTIONS, NO_STATUS, panelDialog, ROLE_OPTIONS, type Status, StatusLine } from '../parts.tsx';
import { hasLabel } from '../review/rules.ts';
import type { CatalogWork } from './work.ts';

/**
 * The values also form the type of `Form.mode` and the keys of the messages in `save`, so a new
 * mode needs a message there.
 */
const MODES = [
  { value: 'new', label: '新建全剧资产' },
  { value: 'reuse', label: '关联已有版本到本章' },
  { value: 'version', label: '新建换装／状态版本' },
] as const;
const KINDS = ASSET_KINDS.map(value => ({ value, label: extractionLabel(value) }));

/**
 * One form serves all three modes, and each mode reads only its own fields. What was entered for
 * one mode therefore survives a switch to another and back.
 */
interface Form {
  mode: (typeof MODES)[number]['value'];
  baseId: string;
  versionName: string;
  kind: AssetKind;
  gender: NonNullable<StudioAsset['gender']>;
  role: CharacterRole;
  age: string;
  name: string;
  prompt: string;
}

/**
 * Shared by all openings. That works because the form is always replaced by a copy and never
 * changed in place.
 */
const BLANK: Form = {
  mode: 'new',
  baseId: '',
  versionName: '',
  kind: 'character',
  gender: '',
  role: '',
  age: '',
  name: '',
  prompt: '',
};

/**
 * Builds an asset that exists nowhere yet. All checks come before the object is made, and each
 * throws a `Failure` with a text for the user.
 */
function newAsset({ kind, gender, role, age, ...form }: Form, shown: StudioAsset[], catalog: StudioAsset[]): StudioAsset {
  const [name, prompt] = [form.name.trim(), form.prompt.trim()];
  if (!isFilled(name, 100) || !isFilled(prompt, MAX_PROMPT)) throw new Failure('请选择类型，填写名称及 1–2048 字的生图提示词');
  if (shown.length >= EPISODE_ASSET_LIMIT) throw new Failure('当前集最多保存 300 项资产');
  // NFKC makes full-width and ordinary characters equal, so "Ａ１" and "A1" count as the same name.
  // The same name is allowed for another kind, for example a character and a prop.
  if (catalog.some(asset => asset.kind === kind && asset.name.normalize('NFKC') === name.normalize('NFKC')))
    throw new Failure('全剧已有同类同名资产，请选择关联已有版本或新建状态版本');
  // For a scene or a prop this is false, and spreading false adds no fields. `roleEdited` is set
  // only if a role was chosen.
  const profile = kind === 'character' && { gender, role, age, ...(role && { roleEdited: true }) };
  // With `manual` set, prompts.ts never takes the prompt for one of its own templates, so the
  // user's text isn't rewritten.
  return { id: crypto.randomUUID(), kind, name, prompt, description: '', aliases: [], evidence: [], manual: true, ...profile };
}

/**
 * Serves both modes that start from an existing asset. Reusing returns the very object from the
 * catalog, so picture and voice are shared; the other mode makes a separate version.
 */
function chosenVersion(form: Form, shown: StudioAsset[], catalog: StudioAsset[]): StudioAsset {
  const base = catalog.find(asset => asset.id === form.baseId);
  if (!base) throw new Failure('请选择已有资产版本');
  if (shown.length >= EPISODE_ASSET_LIMIT) throw new Failure('本章最多关联 300 个版本');
  // A version with an empty prompt takes over the prompt of its base.
  const asset = form.mode === 'reuse' ? base : newAssetVersion(base, form.versionName, form.prompt.trim() || base.prompt);
  if (!asset.prompt || asset.prompt.length > 12_000) throw new Failure('请填写有效的版本提示词');
  // Compares objects and not ids, which relies on the catalog and the episode sharing the same
  // asset objects.
  if (shown.includes(asset)) throw new Failure('本章已关联该版本');
  // Needed only for a new version. A reused asset is in the catalog itself and would always find
  // its own label.
  if (asset !== base && hasLabel(catalog, asset)) throw new Failure('该资产已有同名版本，请换一个版本名称');
  return asset;
}

/**
 * `open` resets the state below, the input handlers change it through `set`, and `save` reads it.
 * `view` draws from the same variables, so a change becomes visible only after a redraw.
 */
export function createAddDialog(host: AssetHost, work: CatalogWork) {
  let form = BLANK;
  // Taken when the dialog opens and handed to `work.run` on saving, so that the save is tied to
  // the state in which the user began.
  let opened = work.snapshot();
  let episodeTitle = '';
  let status = NO_STATUS;
  let newAssetPrompt = '';
  /** The prompts that the user has typed: for a version, by the id of its base, and for a new asset without an id. */
  const typed = new Map<string | undefined, string>();
  const baseOf = ({ mode, baseId }: Pick<Form, 'mode' | 'baseId'>) => (mode === 'new' ? undefined : baseId);
  // For a new asset `base` is undefined, no asset matches, and the text derived from the style is
  // used.
  const givenPrompt = (base: string | undefined) => catalogOf(host).find(asset => asset.id === base)?.prompt ?? newAssetPrompt;
  // Typed text that has been changed back to the given prompt isn't counted as unsaved, nor is a
  // mere change of mode, kind or base.
  const written = () =>
    [form.versionName, form.name, form.gender, form.role, form.age].some(Boolean) ||
    [...typed].some(([base, prompt]) => prompt !== givenPrompt(base));
  const dialog = panelDialog(view, {
    id: 'studioAddAsset',
    label: '添加资产',
    class: 'wide single',
    busy: () => work.busy,
    unsaved: written,
  });

  function set(fields: Partial<Form>): void {
    form = { ...form, ...fields };
    dialog.redraw();
  }

  /** A version begins with the prompt of its base, and never shows what was typed for another asset. */
  function choose(fields: Pick<Partial<Form>, 'mode' | 'baseId'>): void {
    const base = baseOf({ ...form, ...fields });
    set({ ...fields, prompt: typed.get(base) ?? givenPrompt(base) });
  }

  function typePrompt(prompt: string): void {
    // Stored under the current base before the redraw. `choose` reads it from here, because
    // `form.prompt` is overwritten with each change of base.
    typed.set(baseOf(form), prompt);
    set({ prompt });
  }

  function open(base?: StudioAsset): void {
    if (work.locked()) return;
    opened = work.snapshot();
    work.check(opened);
    episodeTitle = work.episode().title;
    const [preset, , description] = olderPreset(requireDraft(host));
    const { filter } = host.view;
    // A new asset starts with the description of the draft's art style, unless the preset is the
    // one without a style.
    newAssetPrompt = preset === 'none' ? '' : `${description}。\n`;
    typed.clear();
    // Must be complete before `choose` is called below, since `choose` builds on the current form.
    // The first asset of the catalog is preselected as the base, so the other modes start with a
    // valid choice if there is one.
    form = {
      ...BLANK,
      kind: filter === 'all' ? 'character' : filter,
      prompt: newAssetPrompt,
      baseId: catalogOf(host)[0]?.id ?? '',
    };
    status = NO_STATUS;
    if (base) choose({ mode: 'version', baseId: base.id });
    dialog.open();
    // The field can be focused only after the dialog has opened, and which one exists depends on
    // the mode: a version has no `name` field.
    dialog.element?.querySelector<HTMLElement>(base ? '[name="versionName"]' : '[name="name"]')?.focus();
  }

  const save = () =>
    work.run(opened, async () => {
      // Read at the moment of saving and not when the dialog opened, so the checks for the limit
      // and for duplicates use the current list.
      const shown = work.episode().assets ?? [];
      // Both functions take the same arguments and throw on invalid input, so nothing has been
      // changed yet if the form is refused.
      const asset = (form.mode === 'new' ? newAsset : chosenVersion)(form, shown, catalogOf(host));
      await work.setAssets([...shown, asset]);
      // Reached only after the assets have been set. If that fails, the dialog stays open and the
      // input is kept.
      dialog.finish();
      const texts = {
        new: `已添加「${asset.name}」，可点击资产卡片生图或上传图片。`,
        reuse: '已关联已有版本，图片与音色直接复用。',
        version: '已新建独立版本，请为新版本配图。',
      };
      host.message(texts[form.mode]);
    });

  function view(): VNode {
    const { mode } = form;
    const disabled = work.busy;
    // `name` is both the key in the form and the name of the input, and `open` uses the latter to
    // find the field to focus.
    const line = (name: 'versionName' | 'age' | 'name', label: string, maxLength: number, placeholder: string) => (
      <Field label={label}>
        <input
          class="input"
          {...{ name, maxLength, placeholder, disabled }}
          value={form[name]}
          onInput={event => set({ [name]: event.currentTarget.value })}
        />
      </Field>
    );
    // The type parameter ties the options and the callback to the field's own values, so a wrong
    // value is found by the type checker.
    const list = <Value extends string>(
      label: string,
      value: Value,
      options: readonly { value: Value; label: string }[],
      onChange: (value: Value) => void,
    ) => (
      <Field label={label}>
        <Choice {...{ label, value, options, disabled, onChange }} />
      </Field>
    );
    const versions = catalogOf(host).map(asset => ({ value: asset.id, label: assetLabel(asset) }));
    return (
      <>
        <DialogHead title="添加资产" closeLabel="关闭添加资产" disabled={disabled} onClose={dialog.close} />
        <div class="dialog-body">
          <div class="pair">
            {list('添加方式', mode, MODES, next => choose({ mode: next }))}
            {mode === 'new'
              ? list('资产类型', form.kind, KINDS, kind => set({ kind }))
              : list('已有资产版本', form.baseId, versions, baseId => choose({ baseId }))}
          </div>
          {mode === 'version' && line('versionName', '新版本名称', 80, '例如：红衣、雨夜受伤')}
          {mode === 'new' && form.kind === 'character' && (
            <div class="triple">
              {list('性别', form.gender, GENDER_OPTIONS, gender => set({ gender }))}
              {list('角色定位', form.role, ROLE_OPTIONS, role => set({ role }))}
              {line('age', '年龄设定', 80, '例如：少年、约二十岁')}
            </div>
          )}
          {mode === 'new' && line('name', '名称', 100, '例如：青衣剑客、竹林、长剑')}
          {mode !== 'reuse' && (
            <Field label="生图提示词">
              <textarea
                class="input"
                rows={5}
                maxLength={MAX_PROMPT}
                placeholder="填写外观、材质、构图等要求"
                value={form.prompt}
                disabled={disabled}
                onInput={event => typePrompt(event.currentTarget.value)}
              />
            </Field>
          )}
          <p class="hint">
            全剧共用同一版本。换装、受伤、破损请新建版本；人物新版本生图自动参考基础角色图，成图需核对人物一致性；旧图保留。同章使用多个版本时，请在分镜中手动选择本镜版本。
          </p>
        </div>
        <footer>
          <StatusLine status={status} />
          <Button disabled={disabled} onClick={dialog.close}>
            取消
          </Button>
          <Button kind="primary" class="names-episode" busy={disabled} onClick={save}>
            <span class="one-line">{`保存并关联「${episodeTitle}」`}</span>
          </Button>
        </footer>
      </>
    );
  }

  return {
    open,
    // Only stores the status; it appears with the next redraw, which `update` triggers.
    tell(next: Status): void {
      status = next;
    },
    update: dialog.redraw,
    // The form keeps its contents after closing, so without the test of `isOpen` a closed dialog
    // could still report unsaved input.
    unsaved: () => dialog.isOpen && written(),
    close: dialog.finish,
  };
}
