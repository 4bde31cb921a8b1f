// The dialog for the pictures' style and for the prompt of each kind of asset. It edits a copy, which is lost unless it is saved.
import { ASSET_KINDS, ASSET_KIND_LABELS, type AssetKind } from '../../../rules/asset-kinds.ts';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { Button } from '../../kit/design/button.tsx';
import { changesIn, DialogClose, openDialog } from '../../kit/design/dialog.tsx';
import { Field } from '../../kit/design/field.tsx';
import { Tabs } from '../../kit/design/tabs.tsx';
import { CATEGORY_PROMPT_LIMIT, categoryPrompts } from './prompts.ts';
import type { Workspace } from './workspace.ts';

const STYLE_LIMIT = 600;
const EXAMPLES: Record<AssetKind, string> = {
  character: '留空默认：同一人物正面、侧面、背面全身三视图，横向并排，造型和比例一致。填写后按你的要求构图。',
  scene: '例如：宽幅场景空镜，展示完整空间、入口与陈设，不出现人物，光线柔和。',
  prop: '例如：白底道具展示，主体居中，配一张局部细节图，突出材质和结构。',
};

export interface PromptDialog {
  hasEdits(): boolean;
}

/**
 * Throws if the draft is already closed. Edits go to `copy` and reach the workspace only through
 * `save`; every input redraws the whole body from the local variables.
 */
export function openPromptDialog(workspace: Workspace): PromptDialog {
  const ticket = workspace.ticket();
  ticket.guard();
  // categoryPrompts builds a new object, so typing doesn't change the prompts of the open draft.
  const copy = { style: workspace.draft.style, imagePrompts: categoryPrompts(workspace.draft.imagePrompts) };
  const hasEdits = changesIn(copy);
  // The dialog opens on the kind that the page is filtered by, or on characters if all kinds are
  // shown.
  let kind: AssetKind = workspace.filter === 'all' ? 'character' : workspace.filter;
  let error = '';

  function save(): void {
    try {
      // The state is checked again because a run may have started, or the draft been closed, since
      // the dialog was opened.
      if (!ticket.current() || workspace.busy || workspace.editingBlocked)
        throw new Failure('当前状态已变化，请重新打开提示词设置');
      // `maxLength` on a textarea limits typing only. A longer prompt that came with the draft is
      // caught here, also if its tab isn't the one shown.
      if (Object.values(copy.imagePrompts).some(({ length }) => length > CATEGORY_PROMPT_LIMIT))
        throw new Failure(`每类提示词最多 ${CATEGORY_PROMPT_LIMIT} 字`);
      // The draft gets its own clone, with no link to `copy`. If this throws, the dialog stays
      // open with the edits and shows the error.
      workspace.replace({ ...workspace.draft, ...structuredClone(copy) });
      dialog.finish();
      workspace.say('生图提示词已保存，送去生图时会自动带上。');
    } catch (failure) {
      error = messageOf(failure);
      dialog.update(body());
    }
  }

  // Wraps a setter so that the body is built anew after each change. Without that the counter, the
  // tabs and the placeholder would keep their old content.
  const change =
    <Value,>(apply: (value: Value) => unknown) =>
    (value: Value) => {
      apply(value);
      dialog.update(body());
    };
  const setStyle = change((style: string) => (copy.style = style));
  const setKind = change((next: AssetKind) => (kind = next));
  // `kind` is read at the time of typing, so the text goes to the tab that is open then.
  const setPrompt = change((prompt: string) => (copy.imagePrompts[kind] = prompt));
  const close = () => dialog.close();

  // The first call happens before `dialog` has a value, so `dialog` may be used here only inside
  // handlers. The key on the second field gives each kind its own textarea.
  const body = () => (
    <>
      <div>
        <h2>生图提示词</h2>
        <p class="muted">写下你喜欢的构图、背景与展示方式。</p>
      </div>
      <DialogClose label="关闭提示词设置" onPress={close} />
      <Field
        label={
          <>
            统一画面风格 <span class="hint">用于所有资产 · 可选</span>
          </>
        }
      >
        <textarea
          class="input"
          rows={2}
          autofocus
          maxLength={STYLE_LIMIT}
          placeholder="例如：水墨动漫、黑白线稿、写实摄影…"
          value={copy.style}
          onInput={event => setStyle(event.currentTarget.value)}
        />
      </Field>
      <Tabs
        label="提示词分类"
        value={kind}
        choices={ASSET_KINDS.map(value => ({ value, label: ASSET_KIND_LABELS[value] }))}
        onChange={setKind}
      />
      <Field key={kind} label={`${ASSET_KIND_LABELS[kind]}生图提示词`}>
        <textarea
          class="input"
          rows={5}
          maxLength={CATEGORY_PROMPT_LIMIT}
          placeholder={EXAMPLES[kind]}
          value={copy.imagePrompts[kind]}
          onInput={event => setPrompt(event.currentTarget.value)}
        />
      </Field>
      <p class="row hint">
        留空使用默认效果 · 示例不会自动填入
        <span class="end number">
          {copy.imagePrompts[kind].length} / {CATEGORY_PROMPT_LIMIT}
        </span>
      </p>
      <p class="hint">保存到当前剧本草稿，送去生图时与对应资产描述组合。单项内容仍可继续编辑。</p>
      <p class="hint error" role="alert" hidden={!error}>
        {error}
      </p>
      <div class="actions">
        <Button onClick={close}>取消</Button>
        <Button kind="primary" onClick={save}>
          保存提示词
        </Button>
      </div>
    </>
  );

  // The dialog belongs to the account and the project it was opened in.
  const leave = () => dialog.finish();
  const dialog = openDialog({
    label: '生图提示词',
    class: 'asset-prompt-dialog',
    unsaved: hasEdits,
    body: body(),
    // Removes the listener however long the ticket lives on, so a later abort doesn't act on a
    // closed dialog.
    onClose: () => ticket.signal.removeEventListener('abort', leave),
  });
  // Added only now, because `leave` needs `dialog` to exist.
  ticket.signal.addEventListener('abort', leave);
  // Once the dialog is closed, the answer is false even if the copy was changed.
  return { hasEdits: () => dialog.open && hasEdits() };
}
