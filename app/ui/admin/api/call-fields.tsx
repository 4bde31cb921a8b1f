/*
 * Draws the controls for a call configuration, bound to a CallDraft that the surrounding form
 * owns. What is typed goes into that draft as text; turning it into numbers and JSON is left to
 * the collecting functions in call-draft.ts. The wording decides which paths and JSON fields
 * appear, in what order, and under which ids.
 */
import type { VNode } from 'preact';
import { controlsOf, plainChoices } from '../forms/controls.tsx';
import type { CallDraft, JsonField, PathField } from './call-draft.ts';

const METHODS = plainChoices(['GET', 'POST', 'PUT', 'PATCH']);
const REQUEST_MODES = [
  ['json', 'JSON'],
  ['multipart', 'Multipart'],
] as const;

/** Labels and placeholders of the fields, which differ between the provider form and the model form. */
export interface CallWording {
  /** Put before a field's name to make its id. */
  prefix: string;
  /** Left out if the form already has the upstream model among its basic fields. */
  upstreamModel?: string;
  requestMode: string;
  /**
   * The order of the tuples is the order on the page, and a field missing from the list gets no
   * control here.
   */
  paths: readonly [name: PathField, label: string, placeholder: string][];
  json: readonly [name: JsonField, label: string, placeholder: string][];
}

export function CallFields({
  page,
  draft,
  wording,
}: {
  page: { redraw(): void };
  draft: CallDraft;
  wording: CallWording;
}): VNode {
  const { text, area, select } = controlsOf(page, draft);
  // The prefix keeps ids apart when two forms with the same draft fields stand on one page, as in
  // the API tab.
  const named = (name: keyof CallDraft, placeholder?: string) => ({
    id: wording.prefix + name,
    name: wording.prefix + name,
    placeholder,
  });
  // The limits are attributes of the input, in seconds. The draft still holds a string, which
  // collectProtocolControls passes through Number, and an emptied field removes the member instead
  // of storing 0.
  const waiting = { ...named('result_url_grace_seconds', '300'), type: 'number', min: 30, max: 3600 } as const;
  return (
    <>
      <div class="fields">
        {select('create_method', '创建方法', METHODS, named('create_method'))}
        {select('query_method', '查询方法', METHODS, named('query_method'))}
        {wording.upstreamModel && text('upstream_model', wording.upstreamModel, named('upstream_model'))}
        {text('query_task_id_field', '查询任务 ID 参数', named('query_task_id_field'))}
        {text('result_url_grace_seconds', '视频地址等待上限（秒）', waiting)}
        {select('request_mode', wording.requestMode, REQUEST_MODES, named('request_mode'))}
        {wording.paths.map(([name, label, placeholder]) => text(name, label, named(name, placeholder)))}
      </div>
      <div class="fields two">
        {area('processing_values', '处理中状态 JSON', named('processing_values', '["accepted","queued","processing"]'))}
        {wording.json.map(([name, label, placeholder]) => area(name, label, named(name, placeholder)))}
      </div>
    </>
  );
}
