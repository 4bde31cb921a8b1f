// Sections of the form for a video model: resolutions with their prices, durations, and capabilities.
import type { VNode } from 'preact';
import { billingUnit } from '../../../../rules/prices.ts';
import { Button } from '../../../kit/design/button.tsx';
import { Checkbox } from '../../../kit/design/checkbox.tsx';
import { Field } from '../../../kit/design/field.tsx';
import { controlsOf, failed, Group, withChoice } from '../../forms/controls.tsx';
import { Fold, type Message } from '../../frame/parts.tsx';
import {
  durationsOf,
  type ModelDraft,
  secondsFrom,
  UNREADABLE_NUMBER,
  type VariantDraft,
  variantDraftOf,
  variantFieldId,
} from './model-draft.ts';
import { upscaleHint } from './upscale-option.ts';

/**
 * Draws the parts of the model form that edit lists, choices and limits, all working on the draft
 * they are given. Rows, ticks and ratios are replaced by new arrays instead of being altered in
 * place, and a redraw follows. Numbers stay text in the draft, so an empty field remains distinct
 * from 0. The duration section redraws through `tell`, which also clears an earlier message, while
 * the limits call `changed` first so that dependent fields are up to date when the page is drawn.
 */
interface SectionProps {
  page: { redraw(): void };
  draft: ModelDraft;
}

/**
 * `value` and `onInput` carry text. The browser does not stop anyone from typing a number outside
 * `min` and `max`, so these bounds do not guarantee the range of what `onInput` receives.
 */
interface NumberFieldProps {
  id: string;
  label: string;
  placeholder: string;
  value: string;
  min: number;
  max: number;
  step: number;
  onInput(value: string): void;
}

/**
 * Reports a text such as "1e" as `UNREADABLE_NUMBER`. The browser gives an empty value for it, but an empty price or limit has
 * its own meaning.
 */
function NumberField({ label, value, onInput, ...native }: NumberFieldProps): VNode {
  // For unreadable text the input's own value is empty as well. Passing an empty value for the
  // marker therefore matches what the input reports, and a redraw leaves the half-typed characters
  // in place.
  return (
    <Field label={label}>
      <input
        {...native}
        class="input"
        type="number"
        value={value === UNREADABLE_NUMBER ? '' : value}
        onInput={({ currentTarget }) => onInput(currentTarget.validity.badInput ? UNREADABLE_NUMBER : currentTarget.value)}
      />
    </Field>
  );
}

export function Variants({ page, draft }: SectionProps): VNode {
  // Follows the billing mode, so the legend and both price labels change when another mode is
  // selected.
  const unit = `（余额/${billingUnit(draft.billingMode).word}）`;
  const setRows = (rows: VariantDraft[]) => {
    draft.variants = rows;
    page.redraw();
  };
  // Rows have no id of their own, so the index serves as key and as part of the field ids. After a
  // deletion the later rows move up and take their values from the draft. The last remaining row
  // cannot be deleted, which keeps at least one resolution.
  const row = (variant: VariantDraft, index: number) => {
    const { text } = controlsOf(page, variant);
    // Builds both price fields. Input replaces the row with a copy in which one price differs; the
    // text is stored unparsed, so an empty API price can keep its meaning of using the web price.
    const price = (name: 'price' | 'apiPrice', label: string, placeholder: string) => (
      <NumberField
        id={variantFieldId(index, name)}
        label={label + unit}
        placeholder={placeholder}
        min={0.000001}
        max={1_000_000}
        step={0.000001}
        value={variant[name]}
        onInput={value => setRows(draft.variants.with(index, { ...variant, [name]: value }))}
      />
    );
    return (
      <div class="variant" key={index}>
        {text('label', '显示名称', { id: variantFieldId(index, 'label'), placeholder: '例如 4K' })}
        {text('resolution', '上游分辨率', { id: variantFieldId(index, 'resolution'), placeholder: '例如 4kpp' })}
        {price('price', '网页价格', '必填，可填小数')}
        {price('apiPrice', 'API 价格', '留空沿用网页价格')}
        <Button kind="quiet" disabled={draft.variants.length === 1} onClick={() => setRows(draft.variants.toSpliced(index, 1))}>
          删除
        </Button>
      </div>
    );
  };
  // A new row starts with usable values rather than blanks: 1080p, and 1 for both prices.
  const add = () => setRows([...draft.variants, variantDraftOf({ resolution: '1080p', price: 1, apiPrice: 1 })]);
  return (
    <Group id="modelVariantsEditor" legend={`分辨率与价格${unit}`}>
      {draft.variants.map(row)}
      <div class="row">
        <Button icon="plus" onClick={add}>
          添加分辨率
        </Button>
        <p class="hint">API 分辨率填写这里的显示名称；网页和 API 可分别定价，API 价格留空沿用网页价格。</p>
      </div>
    </Group>
  );
}

export function Durations({ page, draft, tell }: SectionProps & { tell(message: Message | null): void }): VNode {
  const { durations } = draft;
  // `offered` holds the seconds that get a checkbox, `ticked` those that are selected.
  const { offered, ticked } = durations;
  const { select } = controlsOf(page, durations);
  const choices = offered.map(seconds => [String(seconds), `${seconds} 秒`] as const);
  // Leaves `offered` alone, so after clearing everything the same checkboxes can be ticked again.
  const tick = (values: number[]) => {
    durations.ticked = values;
    tell(null);
  };
  // Replaces the whole `durations` object, so ticks made earlier are not added to the range. The
  // quick buttons and the two selects share this path.
  const selectModelDurationRange = (start: number, end: number) => {
    // Also limits how many seconds are generated: from 1 to 3601 the difference is 3600 and
    // passes, from 1 to 3602 it is refused. The draft stays as it was after a refusal.
    if (start > end || end - start > 3600) return tell(failed('结束秒数不能小于开始秒数，请从已提供的时长中选择范围。'));
    draft.durations = durationsOf(secondsFrom(start, end));
    tell(null);
  };
  // The hint names the largest ticked second as the default, so 5, 10 and 15 give 15. The empty
  // case is tested first, because `Math.max` without arguments gives -Infinity.
  return (
    <Group id="modelDurationPicker" legend="可用时长（秒）">
      <div class="duration-tools">
        <Button onClick={() => selectModelDurationRange(1, 15)}>1–15 秒</Button>
        <Button onClick={() => selectModelDurationRange(5, 15)}>5–15 秒</Button>
        <Button onClick={() => selectModelDurationRange(1, 30)}>全选 1–30 秒</Button>
        <Button onClick={() => tick([])}>清空</Button>
        {select('start', '开始秒数', choices)}
        {select('end', '结束秒数', choices)}
        <Button onClick={() => selectModelDurationRange(Number(durations.start), Number(durations.end))}>应用范围</Button>
      </div>
      <div class="duration-choices">
        {offered.map(seconds => (
          <Checkbox key={seconds} checked={ticked.includes(seconds)} onChange={on => tick(withChoice(durations, seconds, on))}>
            {`${seconds}s`}
          </Checkbox>
        ))}
      </div>
      <p class="hint">
        <b>{ticked.length ? `已选 ${ticked.length} 个秒数 · 默认 ${Math.max(...ticked)} 秒` : '暂未选择秒数'}</b>
        {'\u3000'}选择起止秒数即可批量设置，也可点选单个秒数微调；前台默认选中最大秒数。
      </p>
    </Group>
  );
}

/**
 * Texts instead of booleans, because a select yields text. They have to match `enabled` in the
 * upscaling draft, which is compared with 'true'.
 */
const UPSCALE_STATES = [
  ['false', '不启用视频超分'],
  ['true', '视频超分'],
] as const;
const UPSCALE_MODES = [
  ['service', '独立 API（生成完成后自动处理）'],
  ['inline', '生成接口内置视频超分'],
] as const;

/**
 * The parameter fields are drawn for the inline mode alone. Their texts live in the draft, so
 * switching to the service and back does not lose them.
 */
function UpscaleOption({ page, draft: { upscale }, openService }: SectionProps & { openService(): void }): VNode {
  const { text, select } = controlsOf(page, upscale);
  return (
    <>
      <div class="fields three">
        {select('enabled', '视频超分', UPSCALE_STATES, { id: 'modelVideoUpscale' })}
        {select('mode', '视频超分方式', UPSCALE_MODES, { id: 'modelUpscaleMode' })}
        <div>
          <Button id="modelUpscaleApiEntry" hidden={upscale.mode !== 'service'} onClick={openService}>
            配置独立视频超分 API
          </Button>
        </div>
      </div>
      <p class="hint" id="modelUpscaleHint">
        {upscaleHint(upscale)}
      </p>
      {upscale.mode === 'inline' && (
        <Fold id="modelUpscaleMapping" title="视频超分接口参数">
          <div class="admin-group">
            <p class="hint">
              用于生成接口自带的视频超分能力，按供应商文档填写参数。使用另一家视频超分服务时，请在上方改选“独立 API”。
            </p>
            <div class="fields three">
              {text('field', '视频超分参数字段', { id: 'modelUpscaleField', placeholder: '填写供应商文档中的字段路径' })}
              {text('on', '开启值（JSON）', { id: 'modelUpscaleOn' })}
              {text('off', '关闭值（JSON）', { id: 'modelUpscaleOff' })}
            </div>
          </div>
        </Fold>
      )}
    </>
  );
}

/**
 * The first item of each entry is the name of the draft's field and also supplies the type that
 * `setLimit` accepts.
 */
const LIMITS = [
  ['maxImages', '图片', 'modelMaxImagesInput'],
  ['maxAudios', '音频', 'modelMaxAudiosInput'],
  ['maxVideos', '视频', 'modelMaxVideosInput'],
] as const;

export function Capabilities(props: SectionProps & { changed(name: keyof ModelDraft): void; openService(): void }): VNode {
  const { page, draft, changed } = props;
  const { check } = controlsOf(page, draft);
  const { offered, ticked } = draft.ratios;
  // Sets `own` with the first tick or untick, which tells ratios chosen by the operator from those
  // the draft started with.
  const tick = (ratio: string, on: boolean) => {
    draft.ratios = { offered, ticked: withChoice(draft.ratios, ratio, on), own: true };
    page.redraw();
  };
  // The order matters: `changed` reads the new limit from the draft, and the redraw then shows
  // what it adjusted. Empty text means no limit was given, while "0" means the material is not
  // supported.
  const setLimit = (name: (typeof LIMITS)[number][0], value: string) => {
    draft[name] = value;
    changed(name);
    page.redraw();
  };
  return (
    <Group legend="前端参数与素材上限">
      <UpscaleOption {...props} />
      <div class="choices" id="modelRatioOptions" role="group" aria-label="可选视频比例">
        <span class="label">可选视频比例</span>
        {offered.map(ratio => (
          <Checkbox key={ratio} checked={ticked.includes(ratio)} onChange={on => tick(ratio, on)}>
            {ratio === 'auto' ? '自动' : ratio}
          </Checkbox>
        ))}
      </div>
      <div class="fields three">
        {LIMITS.map(([name, kind, id]) => (
          <NumberField
            key={id}
            id={id}
            label={`参考${kind}数量上限`}
            placeholder="未提供时留空；0 表示不支持"
            min={0}
            max={100}
            step={1}
            value={draft[name]}
            onInput={value => setLimit(name, value)}
          />
        ))}
      </div>
      <div class="choices">
        {check('requiresMedia', '必须提供参考素材', { id: 'modelRequiresMediaInput' })}
        {check('supportsFirstFrame', '支持原生首帧（须接口已验证）', { id: 'modelFirstFrameInput' })}
        {check('supportsLastFrame', '支持原生尾帧（须接口已验证）', { id: 'modelLastFrameInput' })}
      </div>
    </Group>
  );
}
