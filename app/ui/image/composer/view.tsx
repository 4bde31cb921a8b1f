/*
 * Draws the form in which the user describes an image, chooses its options, sees the price and
 * orders it. There are two arrangements: the full page, and a reduced one for the script studio,
 * which has neither prompt nor order button. The parts read the shared objects while drawing and
 * send changes through the composer or the batch, which own the state. An active batch takes the
 * place of the single prompt and its reference image. Until the configuration is there, lists and
 * texts use stand-by values.
 */
import './composer.css';
import type { VNode } from 'preact';
import { notice } from '../../../rules/notice.ts';
import { ledgerText } from '../../../rules/prices.ts';
import { SkillPicker } from '../../kit/skills/picker.tsx';
import { FileButton } from '../../kit/design/file-button.tsx';
import { Button, pressedOnce } from '../../kit/design/button.tsx';
import { Field } from '../../kit/design/field.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { useOwnField } from '../../kit/design/own-field.ts';
import { Select, type SelectOption } from '../../kit/design/select.tsx';
import { MAX_IMAGE_PROMPT } from '../../kit/image-job.ts';
import { REFERENCE_TYPES } from '../../kit/media/reference-image.ts';
import type { ImageBatchEditor } from '../batch/editor.ts';
import { BatchRows, BatchSource } from '../batch/view.tsx';
import { IDS } from '../gallery/elements.ts';
import type { SubmissionLock } from '../jobs/submission-lock.ts';
import type { Session } from '../session.ts';
import { COUNTS, type Composer, STEPS } from './composer.ts';
import type { ImageChoices, ImageSettings } from './settings.ts';

/**
 * These must be the same objects that the composer was built with. With another batch or lock, the
 * page would show a state that an order doesn't use.
 */
interface ComposerViewProps {
  session: Session;
  settings: ImageSettings;
  composer: Composer;
  batch: ImageBatchEditor;
  lock: SubmissionLock;
}

type Options = SelectOption<string>[];
const optionsOf = (labels: Record<string, string>): Options => Object.entries(labels).map(([value, label]) => ({ value, label }));

/**
 * Used before the configuration is loaded, and again if loading fails, because `config` is then
 * null. Choices made in this time are taken unchecked; once a configuration arrives, the settings
 * replace those that it doesn't offer.
 */
const BEFORE_CONFIG = {
  tiers: optionsOf({ '1k': '1K 标准（默认）' }),
  ratios: optionsOf({ '1:1': '1:1 方形', '16:9': '16:9 横屏', '9:16': '9:16 竖屏', '4:3': '4:3 横图', '3:4': '3:4 竖图' }),
};

function tierOptions(settings: ImageSettings): Options {
  const { config, resolutionOptions } = settings;
  if (!config) return BEFORE_CONFIG.tiers;
  // With a custom source, the label has no price, in line with `Price`, which then says that the
  // provider does the charging.
  return Object.entries(resolutionOptions).map(([value, tier]) => ({
    value,
    label: config.source === 'custom' ? tier.label : `${tier.label} · ¥${ledgerText(settings.priceOf(tier))}/张`,
  }));
}

function ratioOptions({ config, tier, studioRatio, selectedImageSize }: ImageSettings): Options {
  if (!config) return BEFORE_CONFIG.ratios;
  const offered = Object.entries(tier?.sizes ?? {}).map(([value, pixels]) => ({ value, label: `${value}（${pixels}）` }));
  // A ratio fixed by the studio is kept even if the tier has no size for it. The extra option lets
  // the locked list show it; otherwise the list would fall back to its first option. With 16:9
  // fixed and sizes for 1:1 and 4:3, the list has three options.
  return studioRatio && !selectedImageSize
    ? [...offered, { value: studioRatio, label: `${studioRatio}（当前清晰度不支持）` }]
    : offered;
}

function sizeHint({ config, choices: { ratio, resolution }, selectedImageSize: size, studioRatio }: ImageSettings): string {
  if (!config) return '正在读取可用清晰度…';
  const advice = resolution === '4k' ? '4K 生成可能需要更长时间。' : '清晰度设置同时用于单条和 TXT 批量生成。';
  // A size such as 1024x768 is shown as 1024 × 768. An empty size mostly concerns a ratio fixed by
  // the studio, since a free choice is moved to the nearest offered ratio.
  const hint = size
    ? `输出比例：${ratio} · 输出尺寸：${size.replace('x', ' × ')} 像素。${advice}`
    : `当前清晰度不支持所选比例 ${ratio}，请更换清晰度或明确选择其他比例。`;
  return studioRatio ? `${hint} 画幅跟随剧本顶部设置。` : hint;
}

function Price({ session, settings, batch, embedded }: ComposerViewProps & { embedded?: boolean }): VNode {
  const { config, tier, choices } = settings;
  if (!config) return <>正在读取生成价格…</>;
  // This case comes before the one for administrators, so with a custom source they also read that
  // the provider charges.
  if (config.source === 'custom') return <>自定义 API：由服务商计费，不扣本站生图余额</>;
  if (session.user?.role === 'admin') return <>管理员生成免扣费</>;
  const price = settings.priceOf(tier);
  // The script studio makes one image of each asset. The count and the imported prompts of this page don't apply there.
  const count = embedded ? 1 : Math.max(1, Number(choices.count));
  // The total is price × images for each prompt × prompts: at a price of 2, with 3 images and 5
  // imported prompts, it is 30. A missing price counts as 0.
  const prompts = batch.active && !embedded ? batch.count : 1;
  return (
    <>
      预计费用 <b>¥{ledgerText(price * count * prompts)}</b>
      <span>
        （{prompts} 条提示词 × {count} 张 × ¥{ledgerText(price)}）
      </span>
    </>
  );
}

function Choices({ settings, composer, embedded }: ComposerViewProps & { embedded?: boolean }): VNode {
  // If the current choice isn't among the options, the first option is shown, or nothing if there
  // are none. That affects the display only, not `settings.choices`. A selection goes through the
  // composer, which also saves the draft and ends the pause after an order. Choosing another tier
  // may move the ratio as well.
  const list = (name: keyof ImageChoices, id: string, label: string, options: Options, disabled = false) => (
    <Field label={label}>
      <Select
        id={id}
        options={options}
        disabled={disabled}
        value={(options.find(({ value }) => value === settings.choices[name]) ?? options[0])?.value ?? ''}
        onChange={value => composer.choose({ [name]: value })}
      />
    </Field>
  );
  // The list is locked when there are fewer than two tiers, as there is nothing to choose.
  const tiers = tierOptions(settings);
  return (
    <div class="two-fields">
      {list('resolution', 'imageResolution', '清晰度', tiers, tiers.length < 2)}
      {list('ratio', 'imageRatio', '画面比例', ratioOptions(settings), settings.studioRatio !== '')}
      {!embedded &&
        list(
          'count',
          'imageCount',
          '生成数量',
          COUNTS.map(value => ({ value, label: `${value} 张` })),
        )}
      {settings.config?.qualityEnabled && list('steps', 'imageSteps', '质量', optionsOf(STEPS))}
      <p class={settings.config && !settings.selectedImageSize ? 'hint error' : 'hint'} id="imageSizeHint">
        {sizeHint(settings)}
      </p>
    </div>
  );
}

function Prompt({ composer, batch }: ComposerViewProps): VNode {
  const field = useOwnField(composer.draftId);
  // During a batch the field is hidden and disabled, not taken out. The text stays in the
  // composer, so it is there again when the batch is no longer active.
  return (
    <div class="prompt-field" hidden={batch.active}>
      <div class="row studio-prompt-label">
        <div class="row">
          <label class="label" for="imagePrompt">
            图片提示词
          </label>
          <SkillPicker />
        </div>
        <span class="label end number">
          {composer.prompt.length}/{MAX_IMAGE_PROMPT}
        </span>
      </div>
      <textarea
        key={field.key}
        ref={field.ref}
        id="imagePrompt"
        class="input"
        maxLength={MAX_IMAGE_PROMPT}
        placeholder="例如：电影感的古风客栈，清晨薄雾，暖色灯笼，一名佩剑侠客站在门前，细节丰富，高质量"
        disabled={batch.active}
        value={composer.prompt}
        onInput={event => composer.setPrompt(event.currentTarget.value)}
      />
    </div>
  );
}

function referenceStatus({ settings, batch, composer: { slot } }: ComposerViewProps): string {
  // The order matters: a missing feature or an active batch makes the state of this slot
  // irrelevant, so these come first.
  if (!settings.referencesAllowed) return '当前生图接口不支持参考图片，请管理员配置支持参考图的生图接口。';
  if (batch.active) return '已导入 TXT，请在下方每条提示词的参考图片框中分别选图。';
  if (slot.busy) return '正在上传参考图，请稍候…';
  if (slot.error) return notice.text(slot.error);
  return slot.reference ? `已选择：${slot.reference.name}` : '支持 PNG、JPG、WebP；配合提示词描述希望保留或修改的内容。';
}

function Reference(props: ComposerViewProps): VNode {
  const { session, settings, composer, batch } = props;
  const { slot } = composer;
  const status = referenceStatus(props);
  // The thumbnail appears during the upload already, from a local address. If it can't be loaded
  // later, the slot asks the cloud, and an expired image gives way to the icon and an error. The
  // remove button is there during an upload too, and pressing it ends that upload.
  return (
    <section class="image-reference" hidden={batch.active}>
      <div class="row">
        <h3 class="label">单独生成 · 参考图片</h3>
        <span class="label">可选</span>
        <FileButton
          fieldId="imageReferenceFile"
          kind="quiet"
          size="s"
          icon="upload"
          accept={REFERENCE_TYPES.join()}
          disabled={!session.owner || !settings.referencesAllowed || batch.active}
          onFiles={file => void composer.uploadReference(file)}
        >
          选择参考图片
        </FileButton>
      </div>
      <div class="card">
        {slot.picture ? (
          <span class="picture">
            <img src={slot.picture} alt="参考图片" onError={() => void slot.checkPicture()} />
          </span>
        ) : (
          <Icon name="image" />
        )}
        <p
          id="imageReferenceStatus"
          class={slot.error ? 'hint error' : slot.reference ? 'one-line' : 'hint'}
          title={status}
          role="status"
        >
          {status}
        </p>
        {!slot.isEmpty && (
          <Button kind="quiet" size="s" onClick={() => composer.clearReference()}>
            移除
          </Button>
        )}
      </div>
    </section>
  );
}

function Generate({ session, settings, composer, batch, lock }: ComposerViewProps): VNode {
  // The pause after an order is left out here on purpose of the presses: the button must stay
  // enabled to receive those that extend the pause. An empty prompt doesn't disable it either;
  // `generateImages` then reports the problem and moves the focus to the prompt.
  const possible = session.owner && settings.config?.configured && settings.selectedImageSize && !composer.blockingError;
  // The composer marks the order while the lock is still held, so the button first shows that it
  // is sending and changes to the check mark only after the release.
  const isOrdered = composer.justOrdered && !lock.held;
  const label = batch.active ? `一键批量生成（${batch.count} 条）` : '开始生成图片';
  // The capture handler runs in the phase before bubbling click handlers and restarts the pause of
  // 3 seconds. After an order at second 0, presses at seconds 2 and 4 move its end to second 7.
  // `generateImages` returns early during the pause, so these presses order nothing.
  return (
    <Button
      // After a batch, the next Enter must not order the single prompt. A new button doesn't have the focus.
      key={batch.active}
      id={IDS.generate}
      kind="primary"
      size="l"
      icon={isOrdered ? 'check' : undefined}
      busy={lock.held}
      disabled={!possible}
      title={composer.blockingError || undefined}
      onClickCapture={() => composer.justOrdered && composer.showOrdered()}
      {...pressedOnce(() => composer.generateImages())}
    >
      {isOrdered ? '已提交' : lock.held ? '正在提交…' : label}
    </Button>
  );
}

/**
 * A service that isn't configured and one without a model name give the same text.
 */
const modelName = ({ config }: ImageSettings) =>
  !config ? '加载配置中' : (config.configured && config.model) || '未配置生图模型';

const Status = ({ session: { status } }: ComposerViewProps): VNode => (
  <p id="imageStatus" class={`hint ${status.type}`} role="status">
    {status.text}
  </p>
);

export function ComposerView(props: ComposerViewProps): VNode {
  const { settings, batch } = props;
  // `BatchSource` is drawn even without a batch, because importing a file there is how one starts.
  return (
    <>
      <header class="head">
        <span class="muted number">01</span>
        <h2>描述想要的画面</h2>
        <span id="imageModel" class="muted end one-line">
          {modelName(settings)}
        </span>
      </header>
      <div class="say">
        <Prompt {...props} />
        <Reference {...props} />
        <BatchSource batch={batch} />
        {batch.active && <BatchRows batch={batch} />}
      </div>
      <div class="pay">
        <Choices {...props} />
        <div class="checkout">
          <p id="imageCost" class="number">
            <Price {...props} />
          </p>
          <p class="muted">生成失败自动退回</p>
          <Generate {...props} />
        </div>
        <Status {...props} />
      </div>
    </>
  );
}

/** What the script studio shows of this page. */
export function EmbeddedView(props: ComposerViewProps): VNode {
  // `embedded` removes the list of counts and makes the price that of a single image. Both
  // arrangements use the same element ids, such as `imageCost`, so a document may hold only one of
  // them.
  return (
    <>
      <p class="row">
        <span class="muted">当前生图模型</span>
        <b id="imageModel">{modelName(props.settings)}</b>
      </p>
      <Choices {...props} embedded />
      <div class="checkout">
        <p id="imageCost" class="number">
          <Price {...props} embedded />
        </p>
        <p class="muted">生成失败自动退回</p>
      </div>
      <Status {...props} />
    </>
  );
}
