// The options and texts in a card's settings. A saved choice that is no longer offered stays on the card, and is marked. But a
// video card's duration, resolution and ratio are replaced: see `videoDefaults`.
import { own } from '../../../rules/records.ts';
import { DaveduVideoModelChoices } from '../../../rules/video-model-choices.ts';
import { attemptPrice } from '../../../rules/workflow/video-settings.ts';
import type { SelectOption } from '../../kit/design/select.tsx';
import { type CanvasJob, type CanvasNode, RESULT_COUNTS, type Mode, modeOf, RATIOS } from '../board/document.ts';
import { tiersOf } from '../jobs/image-jobs.ts';
import { type Catalogs, isReady } from './catalogs.ts';

/**
 * A patch for a card, holding just the fields to change. An option's `sets` goes to `editor.set`,
 * and the result of `videoDefaults` is assigned onto the card.
 */
type Fields = Partial<CanvasNode>;

/**
 * One control of the settings. Values are strings even for numbers, while `sets` keeps the real
 * type: the duration option "5" sets the number 5, which `videoDefaults` can find among the
 * model's durations.
 */
export interface Choice {
  value: string;
  /** `sets` has the fields that the card gets when the option is chosen. */
  options: (SelectOption<string> & { sets?: Fields })[];
  disabled?: boolean;
}

export const COUNT_UNITS: Record<Mode, string> = { image: '张', video: '段', audio: '段', text: '条' };

/**
 * Shared by every card without a usable video model, so it must not be changed in place.
 */
const NO_MODEL: Choice = { value: '', options: [{ value: '', label: '请先选择模型' }], disabled: true };

/**
 * Ends with a separator because the notes append their sentence directly: 1.5 gives "预计 ¥1.50 · ".
 */
const estimate = (amount: number) => `预计 ¥${amount.toFixed(2)} · `;
const ratioOption = (ratio: string) => ({ value: ratio, label: ratio, sets: { ratio } });

/**
 * Keeps a saved value visible after its option has gone. With the ratios 1:1 and 16:9 and the
 * saved value 5:4, a third option "5:4（不支持）" is added to a copy of the list. It has no `sets`, so
 * choosing it changes nothing on the card.
 */
function choiceIncluding(value: string, options: Choice['options'], mark: string): Choice {
  const isOffered = options.some(option => option.value === value);
  return { value, options: isOffered ? options : [...options, { value, label: value + mark }] };
}

/**
 * Undefined until the image settings are loaded. A card without a resolution counts as "1k", and
 * `tierChoice` has to use the same default, or the shown tier and the price would differ.
 */
const tierOf = (node: CanvasNode, { imageSettings }: Catalogs) =>
  imageSettings && own(tiersOf(imageSettings), node.resolution ?? '1k');

/**
 * Returns a row only while the video catalog is ready and the row has durations, ratios and
 * variants. Callers can therefore take the first entry of each list without a check. During a
 * reload the result is undefined, which disables the video button for that time.
 */
function usableModel(node: CanvasNode, catalogs: Catalogs) {
  const row = catalogs.videoRow(node.model);
  return isReady(row) ? row : undefined;
}

/** The fields that a video card has to change because its model doesn't offer their values. Empty if all values fit. */
export function videoDefaults(node: CanvasNode, catalogs: Catalogs): Fields {
  const model = modeOf(node) === 'video' && usableModel(node, catalogs);
  if (!model) return {};
  const resolutions = model.variants.map(({ resolution }) => resolution);
  // Spreading `false` adds nothing, so a field that fits is absent from the result. With durations
  // 5 and 10, a card set to 8 gets `{ duration: 5 }`. The first entry is one the model offers, so
  // after it is assigned the next call returns an empty object, and the redraw that `prepare` asks
  // for doesn't repeat endlessly.
  return {
    ...(!model.durations.includes(node.duration ?? 0) && { duration: model.durations[0] }),
    ...(!resolutions.some(one => one === node.videoResolution) && { videoResolution: resolutions[0] }),
    ...(!model.ratios.some(one => one === node.ratio) && { ratio: model.ratios[0] }),
  };
}

export function tierChoice(node: CanvasNode, { imageSettings }: Catalogs): Choice {
  const tiers = Object.entries(tiersOf(imageSettings ?? {}));
  // Each tier has its own model, so choosing a tier clears the model.
  const options = tiers.map(([key, { label }]) => ({ value: key, label: label || key, sets: { resolution: key, model: '' } }));
  // Before the settings are loaded nobody can tell whether the tier is offered, so it is added
  // without a mark.
  return choiceIncluding(node.resolution ?? '1k', options, imageSettings ? '（不可用）' : '');
}

/**
 * A video ratio needs no mark for a missing option, because `prepare` has already replaced a ratio
 * that the model lacks. An image ratio is kept and marked instead.
 */
export function ratioChoice(node: CanvasNode, catalogs: Catalogs): Choice {
  const { ratio = '1:1' } = node;
  if (modeOf(node) === 'video') {
    const model = usableModel(node, catalogs);
    return model ? { value: ratio, options: model.ratios.map(ratioOption) } : NO_MODEL;
  }
  // Until the settings are loaded, the general list stands in. If they are loaded but lack the
  // card's tier, the list is empty and the saved ratio is the one option, marked as unsupported.
  const ratios = catalogs.imageSettings ? Object.keys(tierOf(node, catalogs)?.sizes ?? {}) : RATIOS;
  return choiceIncluding(ratio, ratios.map(ratioOption), '（不支持）');
}

/**
 * Relies on `videoDefaults` having been applied first, so that the card's duration is one of the
 * options.
 */
export function durationChoice(node: CanvasNode, catalogs: Catalogs): Choice {
  const options = usableModel(node, catalogs)?.durations.map(duration => ({
    value: String(duration),
    label: `${duration} 秒`,
    sets: { duration },
  }));
  return options ? { value: String(node.duration), options } : NO_MODEL;
}

export const countChoice = (node: CanvasNode): Choice => ({
  value: String(node.count ?? 1),
  options: RESULT_COUNTS.map(count => ({
    value: String(count),
    label: `${count} ${COUNT_UNITS[modeOf(node)]}`,
    sets: { count },
  })),
});

/**
 * Text and audio cards get an empty list, which `modelChoice` turns into its "not connected" text.
 */
function modelOptions(node: CanvasNode, catalogs: Catalogs): Choice['options'] {
  const { imageSettings, video } = catalogs;
  if (modeOf(node) === 'video')
    return video.flatMap(row => {
      // Rows from the price list carry no status or parameters, so they get the second text and
      // are disabled.
      const trouble = row.catalogStatus === 'unavailable' ? ' · 目录同步失败' : ' · 参数未确认';
      return DaveduVideoModelChoices.expand([row]).map(({ choiceKey, name, resolution }) => ({
        value: choiceKey,
        label: isReady(row) ? name : name + trouble,
        disabled: !isReady(row),
        sets: { model: row.id, videoResolution: resolution },
      }));
    });
  // The tier's own model wins. An empty name also falls back to the general model, hence `||`.
  const model = tierOf(node, catalogs)?.model || imageSettings?.model;
  return modeOf(node) === 'image' && imageSettings?.configured && model ? [{ value: model, label: model, sets: { model } }] : [];
}

export function modelChoice(node: CanvasNode, catalogs: Catalogs): Choice {
  const mode = modeOf(node);
  const models = modelOptions(node, catalogs);
  const without = mode === 'text' || mode === 'audio' ? '暂未接入此类模型' : '暂无可用模型';
  const invitation = models.length ? '选择模型' : without;
  const first = { value: '', label: catalogs.modelState === 'loading' ? '正在读取模型…' : invitation, sets: { model: '' } };
  // An image card without a saved model shows the configured one as chosen. A video card without
  // one stays on the invitation, so the user has to pick.
  const ofModel = models.filter(({ sets }) => (node.model ? sets?.model === node.model : mode === 'image'));
  // One video model can have several options that differ in resolution. For a card with 1080p, the
  // 1080p option of its model is shown, and the model's first option if there is no match.
  const shown = ofModel.find(({ sets }) => sets?.videoResolution === node.videoResolution) ?? ofModel[0];
  // The empty value is offered by `first`, so a card without a model never gets the mark. A saved
  // model that isn't listed appears by its id, marked.
  return choiceIncluding(shown?.value ?? node.model ?? '', [first, ...models], '（已保存，待核对）');
}

export function generationButton(
  node: CanvasNode,
  catalogs: Catalogs,
  generating: boolean,
): { label: string; disabled: boolean } {
  const mode = modeOf(node);
  if (generating) return { label: '生成中…', disabled: true };
  // Video needs a usable model before the press. An image card stays enabled after a failed load,
  // because `generate` then loads the settings again.
  if (mode === 'video') return { label: '生成视频', disabled: !usableModel(node, catalogs) };
  // The price isn't known until the settings are loaded.
  if (mode === 'image') return { label: '生成图片', disabled: catalogs.modelState === 'loading' };
  return { label: '此类型暂未接入', disabled: true };
}

/** What the card's generation costs here, if that is known. The user's own image service bills its pictures itself. */
export function priceOf(node: CanvasNode, catalogs: Catalogs): number | undefined {
  // Undefined means that the price is unknown, and 0 that nothing is charged here. `generate`
  // words its price warning by that difference, so don't merge the two.
  const { duration = 0, ratio = '', videoResolution: resolution = '', count = 1 } = node;
  const model = usableModel(node, catalogs);
  if (modeOf(node) === 'video') {
    const price = model && attemptPrice({ model: model.id, duration, ratio, resolution, retries: 0 }, [model]);
    return typeof price === 'number' ? price * count : undefined;
  }
  const settings = catalogs.imageSettings;
  if (modeOf(node) !== 'image' || !settings) return undefined;
  if (settings.source === 'custom') return 0;
  // A tier price of 0 counts as a price, hence `??`. A tier price of 0.3 with a count of 4 gives
  // 1.2.
  return (tierOf(node, catalogs)?.price ?? settings.price ?? 0) * count;
}

/**
 * The state of the catalog is checked before the row, because `videoRow` also returns undefined
 * while the catalog is loading or has failed.
 */
function videoNote(node: CanvasNode, catalogs: Catalogs): string {
  if (catalogs.videoCatalogState === 'error') return '视频模型读取失败，点击这里重试。';
  if (catalogs.videoCatalogState !== 'ready') return '正在读取视频模型与参数…';
  const row = catalogs.videoRow(node.model);
  if (!row) return '选择模型后可设置时长并生成视频。';
  if (row.catalogStatus === 'unavailable') return '当前模型目录同步失败，点击这里刷新后重试。';
  if (!isReady(row)) return '当前模型参数尚未确认，点击这里刷新后重试。';
  const price = priceOf(node, catalogs);
  return `${price === undefined ? '' : estimate(price)}生成结果保存到画布，可在任务历史和后台查看。`;
}

function imageNote(node: CanvasNode, catalogs: Catalogs): string {
  const settings = catalogs.imageSettings;
  // The failure comes first: it leaves the settings undefined too, and the next line would report
  // that as still checking.
  if (catalogs.imageFailed) return '生图配置读取失败，点击这里重试。';
  if (!settings?.configured) return settings ? '图片生成尚未配置，请检查 API 设置。' : '正在检查生图配置…';
  if (settings.source === 'custom') return '使用已配置的生图 API，结果自动保存到画布。';
  return `${estimate(priceOf(node, catalogs) ?? 0)}生成结果自动保存到画布。`;
}

export function generationNote(node: CanvasNode, catalogs: Catalogs, job: CanvasJob | undefined): string {
  const mode = modeOf(node);
  if (mode === 'video') return job?.message ?? videoNote(node, catalogs);
  if (mode !== 'image') return '当前类型暂未接入生成，可保存配置或复制提示词。';
  if (!job) return imageNote(node, catalogs);
  // The card shows the state of its job. In a small window this panel covers the card, so the upload before the order is said
  // here, too.
  return job.id ? '' : job.message;
}

/** Returns what a click on the note loads again, or undefined if there is nothing to load. */
export function retryOf(node: CanvasNode, catalogs: Catalogs): (() => Promise<void>) | undefined {
  // This also covers a card with no model chosen yet. A click during a load does no harm, since
  // `loadVideoModels` returns at once.
  if (modeOf(node) === 'video' && !usableModel(node, catalogs)) return () => catalogs.loadVideoModels();
  // The image settings and the price list share one state, so a failure of either offers the
  // reload.
  return catalogs.modelState === 'error' ? () => catalogs.loadModels() : undefined;
}
