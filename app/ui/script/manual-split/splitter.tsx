// The tab "手动切分镜" of the intake dialog: the text and its rule on the left, the shots that they give on the right.
import type { VNode } from 'preact';
import { useEffect, useRef } from 'preact/hooks';
import { Button } from '../../kit/design/button.tsx';
import { Checkbox } from '../../kit/design/checkbox.tsx';
import { Field } from '../../kit/design/field.tsx';
import { Filter } from '../../kit/design/tabs.tsx';
import { MARKER_LIMIT } from '../core/manual/split.ts';
import { createManualForm, type ManualForm, type ManualHost, type ManualInput } from './manual-form.ts';
import { PreviewList, SplitStatus } from './preview-list.tsx';

/**
 * Checks the cases in the same order as the form does when it makes the rules: auto first, and the
 * checkbox only under the custom rule.
 */
function exampleFor({ rule, numbered }: ManualInput): string {
  if (rule === 'auto')
    return '自动识别中英文分镜标题、连续编号、分镜表格和时间段；优先保留外层视频或分段，结合镜头内容判断边界。请预览确认切分位置。';
  return numbered
    ? '例如：前缀“【视频”，后缀“】”，识别“【视频33】”；支持中文数字。取消勾选可按普通前后标记切分。'
    : '例如：前缀“开始”，后缀“结束”；只填前缀时在标记前切分，只填后缀时在标记后切分。';
}

/**
 * Keeps no state of its own: the controls report to form.change, which drops the preview and
 * starts the detection. Checkbox and markers are drawn only under the custom rule, but their
 * values stay in the input, so they are back when the user switches to auto and returns.
 */
function Rules({ form }: { form: ManualForm }): VNode {
  const { input, disabled } = form.state();
  const custom = input.rule === 'custom';
  // The name is both the field that is read and the key that is changed, so prefix and suffix
  // share this code. The length limit comes from the module that does the splitting.
  const marker = (name: 'prefix' | 'suffix', id: string, placeholder: string) => (
    <input
      id={id}
      class="input"
      maxLength={MARKER_LIMIT}
      placeholder={placeholder}
      value={input[name]}
      disabled={disabled}
      onInput={event => form.change({ [name]: event.currentTarget.value })}
    />
  );
  return (
    <>
      <div class="split-rule">
        <h3>切分规则</h3>
        <Filter
          label="切分规则"
          value={input.rule}
          choices={[
            { value: 'auto', label: '自动检测', disabled },
            { value: 'custom', label: '自定义切分', disabled },
          ]}
          onChange={rule => form.change({ rule })}
        />
        {custom && (
          <Checkbox
            id="studioManualNumbered"
            checked={input.numbered}
            disabled={disabled}
            onChange={numbered => form.change({ numbered })}
          >
            标记之间包含编号
          </Checkbox>
        )}
      </div>
      {custom && (
        <div class="pair">
          <Field label="前缀">{marker('prefix', 'studioManualPrefix', '镜头 或 开始')}</Field>
          <Field label="后缀">{marker('suffix', 'studioManualSuffix', '： 或 结束，可留空')}</Field>
        </div>
      )}
      <p class="hint">{exampleFor(input)}</p>
    </>
  );
}

/**
 * Draws what form.state() returns at this moment. That state lives in the form's closure and not
 * in Preact, so a change becomes visible only when the host draws again; the form's methods call
 * host.render() for that.
 */
function ManualSplit({ form }: { form: ManualForm }): VNode {
  const { input, preview, status, saving, disabled, replaces } = form.state();
  const area = useRef<HTMLTextAreaElement>(null);
  // The empty list of dependencies matters: resume() ends in host.render(), so an effect that ran
  // after each drawing would keep causing the next one. Run once per mounting, it refreshes the
  // form whenever the view is put on the page again.
  useEffect(() => {
    form.resume();
    // Keep the focus on the tab when the user switches tabs with the arrow keys.
    if (document.activeElement?.matches('[role="tab"]:focus-visible')) return;
    // The cursor is moved to the start before the focus is set, so that a long script opens at its
    // beginning.
    area.current?.setSelectionRange(0, 0);
    area.current?.focus();
  }, []);
  return (
    <>
      <div class="halves manual-split">
        <section aria-label="手动切分镜">
          <Rules form={form} />
          <label class="field grows">
            <span>已有分镜文本</span>
            <textarea
              id="studioManualText"
              ref={area}
              class="input"
              placeholder="粘贴带分镜编号的剧本，或选择自定义规则指定切分位置…"
              value={input.text}
              disabled={disabled}
              onInput={event => form.change({ text: event.currentTarget.value })}
            />
          </label>
        </section>
        <section aria-label="分镜预览">
          <div>
            <h3>分镜预览</h3>
            <p class="hint">粘贴已有分镜，自动识别并预览；确认后保存，不调用 AI。</p>
          </div>
          <SplitStatus id="studioManualStatus" status={status} />
          <PreviewList
            id="studioManualPreview"
            shots={preview?.shots ?? []}
            entry={({ title, text }) => ({ title, text, hint: ` · ${text.length.toLocaleString()} 字` })}
          />
        </section>
      </div>
      <footer>
        <p id="studioManualDestination" class="hint">
          {replaces ? '保存到当前集，替换当前分镜。' : '保存时追加为新集，已有剧本与待查询请求保留。'}
        </p>
        <Button id="studioManualDetect" kind="quiet" disabled={disabled} onClick={form.detect}>
          重新检测
        </Button>
        <Button id="studioManualCancel" disabled={disabled} onClick={form.cancel}>
          取消
        </Button>
        <Button
          id="studioManualSave"
          kind="primary"
          busy={saving}
          disabled={!saving && (disabled || !preview)}
          onClick={form.save}
        >
          保存分镜
        </Button>
      </footer>
    </>
  );
}

/**
 * Makes one form for the host, and Body closes over it. The typed text and the rules therefore
 * outlive the view when it is taken off the page and mounted again. Detecting, changing, saving
 * and cancelling stay between the view and the form; the caller gets only what it needs to open,
 * check and close it.
 */
export function createManualSplitter(host: ManualHost) {
  const form = createManualForm(host);
  // The methods can be taken out of the form like this because they work on its closure and not on
  // "this". The view relies on the same when it passes form.save as a handler.
  const { open, edited, discard, close, unsaved } = form;
  return { open, edited, discard, close, unsaved, Body: () => <ManualSplit form={form} /> };
}
