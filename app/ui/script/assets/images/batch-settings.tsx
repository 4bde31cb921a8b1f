// The texts that go before and after the image prompts of all assets of one kind.
import type { VNode } from 'preact';
import { ASSET_KINDS, isAssetKind } from '../../../../rules/asset-kinds.ts';
import { messageOf } from '../../../../rules/failure.ts';
import { createActions } from '../../../kit/action.ts';
import { Button } from '../../../kit/design/button.tsx';
import { Field } from '../../../kit/design/field.tsx';
import { Filter } from '../../../kit/design/tabs.tsx';
import { changeDraft, remember } from '../../../kit/draft-change.ts';
import { capture } from '../../../kit/scope.ts';
import { validateImageBatchSettings } from '../../core/asset-profile.ts';
import type { AssetKind, ImageBatchSettings } from '../../core/types.ts';
import { extractionLabel } from '../extraction/core.ts';
import { type AssetHost, assetsInView, requireDraft } from '../host.ts';
import { DialogHead, Fold, failed, NO_STATUS, panelDialog, StatusLine } from '../parts.tsx';
import { studioImagePrompt } from './prompts.ts';

/**
 * Stands in for a kind that has no entry yet, and is also the change that clears a kind. It's only
 * spread or read, so sharing one object is fine.
 */
const NO_AFFIXES = { prefix: '', suffix: '' };
const FIELDS = [
  { key: 'prefix', label: '前缀提示词', placeholder: '放在每项资产描述之前' },
  { key: 'suffix', label: '后缀提示词', placeholder: '放在每项资产描述之后' },
] as const;

export function createImageBatchSettings(host: AssetHost) {
  // Taken again on each open. save() checks it before it touches the draft, so that texts typed
  // for one project can't end up in another.
  let opened = capture();
  let values: ImageBatchSettings = {};
  let initial = '';
  let kind: AssetKind = 'character';
  let status = NO_STATUS;

  const saving = createActions({
    onChange: () => host.render(),
    report(error) {
      status = failed(error);
    },
  });
  // `unsaved` reads `written`, which is declared below, so it can only be called once this
  // function has run past that line.
  const dialog = panelDialog(view, {
    id: 'studioImageBatchSettings',
    label: '批量生图提示词',
    class: 'wide single',
    busy: () => saving.busy,
    unsaved: () => written() !== initial,
  });

  /** Returns the texts of all kinds as one string. Looking at a kind adds an empty entry, which must not count as a change. */
  const written = () => JSON.stringify(ASSET_KINDS.map(each => values[each] ?? NO_AFFIXES));

  // Switches to a kind and merges its texts: defaults first, then the present entry, then the
  // change. With { prefix: 'a', suffix: 'b' } and the change { prefix: 'c' }, the result is {
  // prefix: 'c', suffix: 'b' }. Passing NO_AFFIXES as the change empties both.
  function show(next: AssetKind, change: Partial<typeof NO_AFFIXES> = {}): void {
    kind = next;
    values[kind] = { ...NO_AFFIXES, ...values[kind], ...change };
    dialog.redraw();
  }

  // Builds the prompt from the texts being edited, not from the saved ones, using the first asset
  // of this kind in the current list. It runs on each redraw, so an error from the prompt builder
  // is shown in place of the prompt instead of breaking the dialog.
  function preview(): string {
    const asset = assetsInView(host).find(known => known.kind === kind);
    if (!asset) return `当前列表暂无${extractionLabel(kind)}，添加后即可预览。`;
    try {
      return studioImagePrompt({ studio: host.draft()?.studio, imageBatchSettings: values }, asset);
    } catch (error) {
      return messageOf(error);
    }
  }

  async function save(): Promise<void> {
    if (host.blocked()) return;
    // An error thrown in here goes to `report` above and appears in the status line. The dialog
    // then stays open with the typed texts, because finish() is the last step.
    await saving.run(async () => {
      host.guard();
      opened.guard('账号或项目已变化');
      validateImageBatchSettings(values);
      const draft = requireDraft(host);
      // The draft gets its own copy. Otherwise later typing in the dialog would change the draft
      // without a save.
      const store = () => Object.assign(draft, { imageBatchSettings: structuredClone(values) });
      await changeDraft([remember(draft, 'imageBatchSettings')], store, host.save);
      dialog.finish();
    });
  }

  function view(): VNode {
    const disabled = saving.busy;
    return (
      <>
        <DialogHead title="批量生图提示词" closeLabel="关闭批量配置" disabled={disabled} onClose={dialog.close} />
        <div class="dialog-body">
          <div class="row">
            <span class="label">资产类型</span>
            <Filter
              label="资产类型"
              value={kind}
              choices={ASSET_KINDS.map(value => ({ value, label: extractionLabel(value), disabled }))}
              onChange={next => show(next)}
            />
          </div>
          {FIELDS.map(({ key, label, placeholder }) => (
            <Field key={key} label={label}>
              <textarea
                class="input"
                rows={3}
                maxLength={1200}
                placeholder={placeholder}
                value={values[kind]?.[key] ?? ''}
                disabled={disabled}
                onInput={event => show(kind, { [key]: event.currentTarget.value })}
              />
            </Field>
          ))}
          <Fold title="预览当前分类第一项的完整提示词">
            <pre class="text-preview">{preview()}</pre>
          </Fold>
          <p class="hint">配置保存在当前项目，按分类应用于后续新生图。原任务重试继续使用原参数。参考图在单项资产中设置。</p>
        </div>
        <footer>
          <StatusLine status={status} />
          <Button kind="quiet" disabled={disabled} onClick={() => show(kind, NO_AFFIXES)}>
            清空当前分类
          </Button>
          <Button disabled={disabled} onClick={dialog.close}>
            取消
          </Button>
          <Button kind="primary" busy={disabled} onClick={save}>
            保存配置
          </Button>
        </footer>
      </>
    );
  }

  return {
    open(filter: string): void {
      // Opening again during a save would replace `values` and `opened` while that save still
      // needs them.
      if (host.blocked() || saving.busy) return;
      host.guard();
      opened = capture(host.owner, host.draft);
      values = structuredClone(requireDraft(host).imageBatchSettings ?? {});
      initial = written();
      status = NO_STATUS;
      // The filter of the asset list may be something other than a kind; the dialog then starts
      // with characters.
      show(isAssetKind(filter) ? filter : 'character');
      dialog.open();
    },
    update: dialog.redraw,
    // A save that is still running counts as unsaved. After closing, the old values remain in
    // memory but no longer count.
    unsaved: () => dialog.isOpen && (saving.busy || written() !== initial),
    close: dialog.finish,
  };
}
