// The dialog that shows a public style in detail, or edits the user's own style.
import type { VNode } from 'preact';
import { PUBLISHED_STYLES } from '../../../../rules/release-validation.ts';
import type { PromptsRelease } from '../../../../rules/releases.ts';
import {
  STYLE_PURPOSES,
  type StyleChoice,
  type StyleEntry,
  type StylePurpose,
  stylePromptLimit,
} from '../../../../rules/studio-styles.ts';
import { Button } from '../../../kit/design/button.tsx';
import { Field } from '../../../kit/design/field.tsx';
import { Filter } from '../../../kit/design/tabs.tsx';
import { capture } from '../../../kit/scope.ts';
import { siteConfirm } from '../../../kit/site-dialogs.tsx';
import type { AssetHost } from '../host.ts';
import { DialogHead, NO_STATUS, panelDialog, type Status, StatusLine } from '../parts.tsx';

type CustomStyle = Extract<StyleChoice, { type: 'custom' }>;

const IMAGE_PURPOSES: readonly StylePurpose[] = ['character', 'scene', 'prop'];
/**
 * The choices in the dialog and the comparison in `textsOf` share this list, so a purpose left out
 * here can neither be edited nor count as a change.
 */
const EDITED_PURPOSES = (Object.keys(STYLE_PURPOSES) as StylePurpose[]).filter(
  key => key !== 'extraction' && key !== 'adaptation',
);

/**
 * The underscore matters: the single old `extraction` key doesn't match, but
 * `extraction_character` does.
 */
const isExtraction = (purpose: StylePurpose) => purpose.startsWith('extraction_');
const buttonLabel = (purpose: StylePurpose) => STYLE_PURPOSES[purpose] + (IMAGE_PURPOSES.includes(purpose) ? '生图' : '');

function purposeNote(purpose: StylePurpose): string {
  if (purpose === 'base') return '全项目统一的视觉风格。';
  if (isExtraction(purpose)) return `只用于${STYLE_PURPOSES[purpose]}，不用于生图。提取页另选的模板优先；留空使用默认模板。`;
  return `用于${buttonLabel(purpose)}的专用要求。`;
}

/** Older styles have one extraction prompt. It is now used for the characters. */
function editableStyle(choice: StyleChoice | undefined): CustomStyle {
  // Without an own style, editing starts from a fresh one with a default name. It exists in the
  // dialog alone until it is saved.
  if (choice?.type !== 'custom') return { type: 'custom', name: '我的画风', prompts: { base: '' } };
  const { extraction } = choice.prompts;
  // The stored prompts are spread last, so an existing `extraction_character` wins over the old
  // prompt. For example, `{ base: 'a', extraction: 'b' }` gains `extraction_character: 'b'` and
  // keeps `extraction`.
  return { ...choice, prompts: { ...(extraction && { extraction_character: extraction }), ...choice.prompts } };
}

/** The texts of a style as one string. A field that was filled and emptied again must not count as a change. */
const textsOf = ({ name, prompts }: CustomStyle) =>
  JSON.stringify([name, ...EDITED_PURPOSES.map(purpose => prompts[purpose] ?? '')]);

interface StyleSaving {
  locked(): boolean;
  saving(): boolean;
  /** The user's own style, also while a public one is chosen. */
  ownStyle(): StyleChoice | undefined;
  save(choice: StyleChoice): Promise<boolean>;
}

/**
 * The dialog edits `custom`, a working copy that `open` builds anew from the stored style. Nothing
 * reaches the draft before `apply` hands a choice to `save`, so closing the dialog simply leaves
 * the copy unused until the next `open` replaces it.
 */
export function createStyleDetail(host: AssetHost, { locked, saving, ownStyle, save }: StyleSaving) {
  /** The public style that the dialog shows. Undefined while it shows the user's own style. */
  let entry: StyleEntry | undefined;
  let custom = editableStyle(undefined);
  // Both sides go through `editableStyle`; otherwise the extraction prompt that it copies to the
  // characters would look like an edit of the user. A public style can't be edited here, so it has
  // no changes.
  const changed = () => !entry && textsOf(custom) !== textsOf(editableStyle(ownStyle()));
  let purpose: StylePurpose = 'base';
  let preview = '';
  // Replaced on each `open` by a capture of the account and draft of that moment, which `apply`
  // checks before saving.
  let opened = capture();
  let status = NO_STATUS;

  const dialog = panelDialog(view, {
    id: 'studioStyleDetail',
    label: '画风详情',
    class: 'wide single style-detail',
    busy: saving,
    unsaved: changed,
  });
  const enlarged = panelDialog(
    () => (
      <>
        <DialogHead title={entry?.name ?? ''} closeLabel="关闭大图" onClose={() => enlarged.close()} />
        <img src={preview} alt="画风预览大图" />
      </>
    ),
    { unsaved: false, label: '画风预览大图', class: 'enlarged', dismiss: 'free' },
  );

  function tell(next: Status): void {
    status = next;
    dialog.redraw();
  }

  function write(change: Partial<CustomStyle>): void {
    // Merges the top level only. Whoever changes one prompt must therefore pass the whole
    // `prompts` object, or the others are lost.
    custom = { ...custom, ...change };
    dialog.redraw();
  }

  async function apply(): Promise<void> {
    // The dialog may still be open after a switch of account or project. Saving then would put the
    // text of one project into another.
    if (!opened.current()) return tell({ text: '账号或项目已变化，请重新打开画风设置', error: true });
    // Save an unchanged style as it is stored: a storyboard is outdated even by an empty prompt that is added to its style.
    const own = (!changed() && ownStyle()) || custom;
    // If the user declines the question about outdated results, or saving fails, `save` gives
    // false and the dialog stays open with the text intact.
    if (await save(entry ? { type: 'preset', id: entry.id, version: entry.version } : own)) dialog.finish();
  }

  function previewBox(): VNode {
    if (!preview) return <div class="viewfinder frame">预览图待添加</div>;
    // A picture that can't be loaded is replaced by the placeholder box, which also removes the
    // button for the large view. The next `open` sets the preview again.
    const unreadable = () => {
      preview = '';
      dialog.redraw();
    };
    return (
      <div class="picture frame">
        <img src={preview} alt="画风预览" onError={unreadable} />
        <Button size="s" disabled={locked()} onClick={enlarged.open}>
          查看大图
        </Button>
      </div>
    );
  }

  function view(): VNode {
    // The inputs and the save button follow `locked`, which also covers other work of the host.
    // Cancelling and closing are barred by `saving` alone, so the user can leave the dialog while
    // something else runs.
    const disabled = locked();
    return (
      <>
        <DialogHead
          title={entry?.name ?? '自定义画风'}
          hint={entry ? entry.description : '你的自定义内容只保存到当前剧本。'}
          closeLabel="关闭画风详情"
          disabled={saving()}
          onClose={dialog.close}
        />
        <div class="dialog-body">
          {entry ? (
            previewBox()
          ) : (
            <Field label="画风名称">
              <input
                class="input"
                maxLength={60}
                value={custom.name}
                disabled={disabled}
                onInput={event => write({ name: event.currentTarget.value })}
              />
            </Field>
          )}
          <Filter
            label="画风提示词用途"
            value={purpose}
            choices={EDITED_PURPOSES.map(value => ({ value, label: buttonLabel(value), disabled }))}
            onChange={next => {
              // Switching the purpose saves nothing and loses nothing, since the texts of all
              // purposes stay in `custom`. The field below is keyed by the purpose, so each one
              // gets its own textarea, without the cursor or undo history of the previous one.
              purpose = next;
              dialog.redraw();
            }}
          />
          <p class="hint">{purposeNote(purpose)}</p>
          {!entry && (
            <Field key={purpose} label={`${STYLE_PURPOSES[purpose]}提示词`}>
              <textarea
                class="input"
                rows={9}
                maxLength={stylePromptLimit(purpose)}
                placeholder={
                  isExtraction(purpose) ? '填写此类资产的提取提示词；留空使用默认模板' : '填写你的风格、造型与构图要求'
                }
                value={custom.prompts[purpose] ?? ''}
                disabled={disabled}
                onInput={event => write({ prompts: { ...custom.prompts, [purpose]: event.currentTarget.value } })}
              />
            </Field>
          )}
        </div>
        <footer>
          <StatusLine status={status} />
          <Button disabled={saving()} onClick={dialog.close}>
            取消
          </Button>
          <Button kind="primary" disabled={disabled} onClick={apply}>
            {entry ? '选择此画风' : '保存画风'}
          </Button>
        </footer>
      </>
    );
  }

  function open(style?: StyleEntry): void {
    // Called without a style, this opens the user's own one. The entry `none` stands for no style
    // and has no details.
    if (locked() || style?.id === 'none') return;
    entry = style;
    custom = editableStyle(ownStyle());
    purpose = 'base';
    preview = style?.preview ?? '';
    opened = capture(host.owner, host.draft);
    status = NO_STATUS;
    dialog.open();
  }

  return {
    open,
    /** Loads a published style into the user's own style, to be edited there. Prompts that the release doesn't contain stay. */
    async openPublished({ version, styles, templates }: PromptsRelease, id: string): Promise<void> {
      // The release supplies the prompt and `PUBLISHED_STYLES` the display name, so the id must be
      // in both. Otherwise nothing opens.
      const style = styles.find(one => one.id === id);
      const name = PUBLISHED_STYLES.find(([preset]) => preset === id)?.[1];
      if (locked() || !style || !name) return;
      const own = ownStyle();
      // Asks only if there is an own style to lose; with none, `replaces` is false and the prompts
      // load at once.
      const replaces = own?.type === 'custom' && {
        variant: 'style',
        title: `替换「${own.name}」？`,
        description: `“${name}”的新版提示词会替换你的自定义画风，保存画风后生效。`,
        note: '',
        confirmText: '载入提示词',
      };
      if (replaces && !(await siteConfirm(replaces))) return;
      // Must come before `write` and `tell`, because `open` resets both the working copy and the
      // status.
      open();
      // The order decides which text wins: the release's templates replace prompts of the same
      // purpose, and `base` comes last. With `extraction_prop` filled by the user and absent from
      // the templates, that prompt survives while the old `base` is replaced.
      write({ name, prompts: { ...custom.prompts, ...templates, base: style.prompt } });
      tell({ text: `已载入“${name}”的新版提示词 v${version}，保存画风后生效。` });
    },
    tell,
    update: dialog.redraw,
    // The working copy outlives the dialog, so without the check for an open dialog, abandoned
    // edits would still count as unsaved.
    unsaved: () => dialog.isOpen && changed(),
    close(): void {
      enlarged.finish();
      dialog.finish();
    },
  };
}
