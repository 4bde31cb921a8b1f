// The dialog where the user writes an extraction prompt for one kind, or goes back to the administrator's template.
import type { VNode } from 'preact';
import { TEMPLATE_LIMIT } from '../../../../rules/prompt-files.ts';
import { Button } from '../../../kit/design/button.tsx';
import { mayDiscard } from '../../../kit/design/dialog.tsx';
import { Field } from '../../../kit/design/field.tsx';
import type { AssetKind, ExtractionTemplate } from '../../core/types.ts';
import { DialogHead, failed, NO_STATUS, panelDialog, StatusLine } from '../parts.tsx';
import { adminTemplate, extractionLabel } from './core.ts';

/**
 * What the surrounding panel supplies. The dialog itself stores nothing: it reads `saving` to lock
 * its controls and passes the finished template to `save`.
 */
interface TemplateSaving {
  saving(): boolean;
  /** `edits`: the text was changed from the chosen template, and not begun again. Returns false if the page was locked. */
  save(template: ExtractionTemplate, edits: boolean): Promise<boolean>;
}

export function createTemplateDialog({ saving, save }: TemplateSaving) {
  // These variables hold the state of the single dialog and outlive its closing, so `open` has to
  // set them anew each time.
  let kind: AssetKind = 'character';
  // The template that the text is compared with. It is the one the dialog was opened with, until
  // `reset` replaces it.
  let opened = adminTemplate(kind);
  let openedName = '';
  let text = '';
  /** Whether saving restores the administrator's template. */
  let toAdmin = true;
  let status = NO_STATUS;

  // Text that was typed back to the original counts as unchanged. `dialog` is declared just below,
  // which works because the name is only looked up when this function is called.
  const unsaved = () => dialog.isOpen && text !== opened.prompt;
  const dialog = panelDialog(view, {
    id: 'studioExtractionSettings',
    label: '提取提示词',
    class: 'wide single',
    busy: saving,
    unsaved,
  });

  // Typing cancels a pending return to the administrator's template, and removes the message that
  // announced it.
  function type(typed: string): void {
    [text, toAdmin, status] = [typed, false, NO_STATUS];
    dialog.redraw();
  }

  // Only prepares the return to the administrator's template. Nothing is stored until the user
  // saves.
  async function reset(): Promise<void> {
    if (unsaved() && !(await mayDiscard())) return;
    // With the administrator's template as the new baseline, `submit` reports `edits` as false,
    // even if the user types a new prompt afterwards.
    opened = adminTemplate(kind);
    [text, toAdmin, status] = ['', true, { text: `保存后恢复使用后台${extractionLabel(kind)}提取模板。` }];
    dialog.redraw();
  }

  // The shortcut for unchanged text needs a text that isn't empty. After a reset the text is
  // empty, so the call goes on to `save`.
  async function submit(): Promise<void> {
    // An unchanged template stays as it is: as a custom one, it would outdate the extractions that were made with it.
    if (text && text === opened.prompt) return dialog.finish();
    const custom: ExtractionTemplate = { source: 'custom', name: `自定义${extractionLabel(kind)}提取模板`, prompt: text };
    try {
      // If `save` returns false or throws, the dialog stays open with the typed text. Only a
      // thrown error also sets a message.
      if (await save(toAdmin ? adminTemplate(kind) : custom, opened.source !== 'admin')) dialog.finish();
    } catch (error) {
      status = failed(error);
      dialog.redraw();
    }
  }

  function view(): VNode {
    const disabled = saving();
    return (
      <>
        <DialogHead
          title={`${extractionLabel(kind)}提取提示词`}
          hint={`当前模板：${openedName}`}
          closeLabel="关闭提示词编辑"
          disabled={disabled}
          onClose={dialog.close}
        />
        <div class="dialog-body">
          <Field label="提取提示词">
            <textarea
              class="input"
              rows={12}
              maxLength={TEMPLATE_LIMIT}
              placeholder={toAdmin ? '当前使用后台模板。填写自己的完整提示词后将改为自定义模板。' : undefined}
              value={text}
              disabled={disabled}
              onInput={event => type(event.currentTarget.value)}
            />
          </Field>
          <p class="hint">只保存到当前类型；人物、场景、道具分别设置。保存不会调用 AI。</p>
        </div>
        <footer>
          <StatusLine status={status} />
          <Button kind="quiet" disabled={disabled} onClick={reset}>
            恢复默认
          </Button>
          <Button disabled={disabled} onClick={dialog.close}>
            取消
          </Button>
          <Button kind="primary" busy={disabled} onClick={submit}>
            保存提示词
          </Button>
        </footer>
      </>
    );
  }

  // `open` fills in the state before it shows the dialog, so that the first drawing doesn't show
  // the previous kind.
  return {
    open(ofKind: AssetKind, template: ExtractionTemplate, adminName: string): void {
      kind = ofKind;
      opened = template;
      toAdmin = template.source === 'admin';
      // The given name only replaces the template's own name for an administrator's template, and
      // only if it isn't empty.
      openedName = (toAdmin && adminName) || template.name;
      text = template.prompt;
      status = NO_STATUS;
      dialog.open();
    },
    update: dialog.redraw,
    unsaved,
    close: dialog.finish,
  };
}
