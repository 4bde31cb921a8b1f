// The last question before a run: which model, and what it will cost.
import type { ComponentChildren, VNode } from 'preact';
import { useState } from 'preact/hooks';
import { Failure } from '../../../../rules/failure.ts';
import { moneyText } from '../../../../rules/prices.ts';
import { DaveduVideoModelChoices, type ModelChoice } from '../../../../rules/video-model-choices.ts';
import type { VideoServiceModel } from '../../../kit/contracts/video.ts';
import { Button } from '../../../kit/design/button.tsx';
import { Checkbox } from '../../../kit/design/checkbox.tsx';
import { DialogClose, openDialog } from '../../../kit/design/dialog.tsx';
import { Field } from '../../../kit/design/field.tsx';
import { Icon } from '../../../kit/design/icon.tsx';
import { Select } from '../../../kit/design/select.tsx';
import { ratioText } from '../../models/selects.ts';
import { batchFallbackCost } from '../records/attempts.ts';
import type { BatchSettings } from '../records/batch.ts';

interface ModelQuestion {
  /**
   * How many shots the run has before any are left out. Without it the count is 0, which disables
   * the confirm button.
   */
  count?: number;
  /**
   * Changes only the wording of the cost line.
   */
  retry?: boolean;
  /**
   * Adds a note that nothing is deducted. The estimate is still shown.
   */
  unlimited?: boolean;
  /** Numbers of the shots whose prompts rely on an asset that isn't sent. `look` shows the user one of these shots. */
  unbound?: { numbers: readonly number[]; look(number: number): void };
  /** Numbers of the shots whose video an earlier batch has made or is making. `leaveOut` takes these shots out of the run. */
  earlier?: { numbers: readonly number[]; leaveOut(): void };
  /** Numbers of the storyboard's shots without a picture, because no assets were extracted for their episode. */
  bare?: readonly number[];
  /** Numbers of shots that name something with several pictures in the library. Only for episodes without extracted assets. */
  ambiguous?: readonly number[];
  /** The dialog closes automatically when this returns false. */
  isCurrent?: () => boolean;
}

/**
 * Several choices can have the same model `id` and differ in resolution, so the list tells its
 * options apart by `choiceKey`.
 */
type Choice = ModelChoice<VideoServiceModel> &
  Pick<VideoServiceModel, 'id' | 'durations' | 'ratios' | 'variants' | 'billingMode'>;

/**
 * Time between two calls of `isCurrent`. An outdated question can stay open for about this long.
 */
const WATCH_MS = 250;
/**
 * Limits for the height of the model list: 1 choice gives 2 rows, 3 give 3, and 8 give 5 with
 * scrolling. With fewer than 2 rows the browser would show a drop-down instead of a list.
 */
const ROWS = { least: 2, most: 5 };

/**
 * A model without a `catalogStatus` counts as ready, because only the three listed words make it
 * unready.
 */
export const isUnreadyModel = (model: { catalogStatus?: unknown }): boolean =>
  ['unavailable', 'loading', 'incomplete'].includes(String(model.catalogStatus));
export const modelChoicesOf = (models: readonly VideoServiceModel[]): Choice[] =>
  DaveduVideoModelChoices.expand(models) as Choice[];

/** Keeps the initial ratio and duration if the model offers them. */
function settingsFor(choice: Choice, initial: BatchSettings): BatchSettings {
  // The resolution comes from the choice, and what isn't named here, such as `concurrency`, stays
  // as it was. If the initial settings are 9:16 and 5 seconds and the choice offers only 16:9 with
  // 4 or 8 seconds, the result is 16:9 and 4 seconds. Durations are compared as text, so "5"
  // matches 5, and the model's own value is kept.
  return {
    ...initial,
    model: choice.id,
    resolution: choice.resolution,
    ratio: choice.ratios.includes(initial.ratio) ? initial.ratio : (choice.ratios[0] ?? ''),
    duration: choice.durations.find(seconds => String(seconds) === String(initial.duration)) ?? choice.durations[0] ?? 0,
  };
}

/**
 * `first` is selected when the dialog opens. Calling `answer` without settings means that the user
 * declines.
 */
interface Props extends ModelQuestion {
  choices: readonly Choice[];
  first: Choice;
  initial: BatchSettings;
  answer(settings?: BatchSettings): void;
}

/** A warning about some of the shots before they are paid for, with what the user can do about it. */
function Reminder({ id, text, children }: { id: string; text: string; children?: ComponentChildren }): VNode {
  return (
    <div class="batch-issue batch-reminder" id={id}>
      <Icon name="triangle-alert" />
      <span>{text}</span>
      {children}
    </div>
  );
}

function ModelForm({ choices, first, initial, answer, retry, unlimited, ...question }: Props): VNode {
  // The choice and its settings share one state, so no render can combine a model with the ratio
  // or duration of another.
  const [{ choice, settings }, choose] = useState({ choice: first, settings: settingsFor(first, initial) });
  const [isLeftOut, leaveOut] = useState(false);
  const earlier = question.earlier?.numbers ?? [];
  // The count and the other three warnings follow from this set. With a count of 3 and shot 1 as
  // the only earlier one, ticking the box gives a count of 2 and removes shot 1 from those
  // warnings. The reminder about earlier videos uses the full list, so it stays visible and the
  // box can be unticked.
  const left = new Set(isLeftOut ? earlier : []);
  const count = (question.count ?? 0) - left.size;
  const unbound = question.unbound?.numbers.filter(number => !left.has(number)) ?? [];
  const bare = question.bare?.filter(number => !left.has(number)) ?? [];
  const ambiguous = question.ambiguous?.filter(number => !left.has(number)) ?? [];
  const confirm = () => {
    // Ticking the box changes nothing outside the dialog until the user confirms. The shots must
    // be taken out before the answer, because the caller goes on with the run once it has the
    // settings.
    if (isLeftOut) question.earlier?.leaveOut();
    answer(settings);
  };
  const change = (more: Partial<BatchSettings>) => choose({ choice, settings: { ...settings, ...more } });
  // Settings hold seconds and the cost function takes milliseconds, so 5 becomes 5000. The amount
  // covers the shots that remain after leaving some out.
  const amount = batchFallbackCost(choice, { resolution: choice.resolution, duration_ms: settings.duration * 1000 }, count);
  return (
    <>
      <h2>选择本次生成模型</h2>
      <p class="hint">确认后开始运行，提示词和素材沿用当前分镜。</p>
      <div class="batch-model-fields">
        <Field label="视频模型">
          <select
            class="input"
            id="batchModel"
            aria-label="视频模型"
            autofocus
            size={Math.min(ROWS.most, Math.max(ROWS.least, choices.length))}
            value={choice.choiceKey}
            onChange={({ currentTarget }) => {
              // The options are rendered in the order of `choices`, so the index finds the choice.
              // With nothing selected the index is -1, and the present choice stays.
              const next = choices[currentTarget.selectedIndex] ?? choice;
              // Starts again from `initial`, so a ratio or duration picked for the previous model
              // isn't carried over.
              choose({ choice: next, settings: settingsFor(next, initial) });
            }}
          >
            {choices.map(({ choiceKey, name }) => (
              <option key={choiceKey} value={choiceKey}>
                {name}
              </option>
            ))}
          </select>
        </Field>
        <Field label="画面比例">
          <Select
            id="batchRatio"
            value={settings.ratio}
            options={choice.ratios.map(ratio => ({ value: ratio, label: ratioText(ratio) }))}
            onChange={ratio => change({ ratio })}
          />
        </Field>
        <Field label="时长">
          <Select
            id="batchDuration"
            value={String(settings.duration)}
            options={choice.durations.map(seconds => ({ value: String(seconds), label: `${seconds} 秒` }))}
            onChange={seconds => change({ duration: Number(seconds) })}
          />
        </Field>
      </div>
      <p class="batch-cost number" id="batchModelEstimate" role="status">
        {retry ? '重试失败分镜' : '本次生成'} {count} 镜 · 预估 <b>{moneyText(amount)}</b> 余额{unlimited && '（免扣费）'}
        {retry ? '。将创建新任务，原记录保留。' : '。'}
      </p>
      {earlier.length > 0 && (
        <Reminder id="batchModelEarlier" text={`${earlier.length} 镜在本项目已有提示词和素材相同的视频，或正在生成。`}>
          <Checkbox checked={isLeftOut} onChange={leaveOut}>
            本次不生成
          </Checkbox>
        </Reminder>
      )}
      {unbound.length > 0 && (
        <Reminder id="batchModelUnbound" text={`${unbound.length} 镜的主体或 @ 引用有素材未绑定，将不带这些素材生成。`}>
          <Button
            size="s"
            onClick={() => {
              // The reminder is rendered only if `unbound` has an entry, so the first number
              // exists. `leaveOut` isn't called on this path: a ticked box has no effect if the
              // user goes to look at a shot.
              question.unbound?.look(unbound[0]!);
              answer();
            }}
          >
            查看第 {unbound[0]} 镜
          </Button>
        </Reminder>
      )}
      {bare.length > 0 && (
        <Reminder
          id="batchModelBare"
          text={`${bare.length} 镜没有参考图片，所在剧集尚未提取资产。可先在剧本工作台“提取本集全部资产”并生图，再重新导入。`}
        />
      )}
      {ambiguous.length > 0 && (
        <Reminder
          id="batchModelAmbiguous"
          text={`${ambiguous.length} 镜涉及同名图片，所在剧集尚未提取资产。可先在剧本工作台“提取本集全部资产”，再重新导入。`}
        />
      )}
      <div class="actions">
        <Button onClick={() => answer()}>取消</Button>
        <Button kind="primary" id="batchModelConfirm" disabled={!count} onClick={confirm}>
          确认并运行
        </Button>
      </div>
      <DialogClose label="关闭模型选择" onPress={() => answer()} />
    </>
  );
}

/** Returns the settings that the user has chosen, or undefined if the user declines. */
export function chooseBatchModel(
  models: readonly VideoServiceModel[],
  initial: BatchSettings,
  question: ModelQuestion = {},
): Promise<BatchSettings | undefined> {
  // Without a duration, a ratio or a variant, a model can't give complete settings, so it isn't
  // offered.
  const usable = models.filter(
    model => !isUnreadyModel(model) && model.durations.length && model.ratios.length && model.variants.length,
  );
  const choices = modelChoicesOf(usable);
  const ofModel = choices.filter(({ id }) => id === initial.model);
  // The same model in another resolution is preferred to another model. If the initial settings
  // ask for model a in 1080p, and the choices are b in 1080p and a in 720p, a in 720p is selected.
  const first = ofModel.find(({ resolution }) => resolution === initial.resolution) ?? ofModel[0] ?? choices[0];
  // Thrown before the promise is made, so the caller gets it directly from the call and not as a
  // rejection.
  if (!first) throw new Failure('暂无可用视频模型，请稍后刷新重试');

  return new Promise(resolve => {
    // Resolve before closing: `onClose` resolves with undefined, and only the first call counts.
    // In the other order the chosen settings could be lost.
    const answer = (settings?: BatchSettings) => {
      resolve(settings);
      dialog.close();
    };
    // Only an explicit false closes the dialog. Without `isCurrent` the comparison fails, and the
    // dialog stays open.
    const watch = setInterval(() => question.isCurrent?.() === false && answer(), WATCH_MS);
    const dialog = openDialog({
      id: 'batchModelDialog',
      label: '选择本次生成模型',
      unsaved: false,
      body: <ModelForm {...question} choices={choices} first={first} initial={initial} answer={answer} />,
      // Also covers a dialog that closes without `answer`, so the promise doesn't stay pending.
      // The timer must end here, or it would go on checking after the dialog is gone.
      onClose() {
        clearInterval(watch);
        resolve(undefined);
      },
    });
  });
}
