// The state of each asset's picture, and the counts of jobs. Progress isn't estimated: only known results count.
import { notice } from '../../../../rules/notice.ts';
import type { StudioImageResult } from '../../../kit/contracts/image.ts';
import type { StudioAsset } from '../../core/types.ts';
import type { Results } from './image-frame.ts';
import type { PictureLoss } from './library-check.ts';

/**
 * These names drive more than the cards: `jobCounts` sorts jobs into groups by them, and
 * `MediaBar` in tools.tsx chooses its highlighted button from them. A new name that is added here
 * but to no group in `jobCounts` is counted as waiting.
 */
export type ImageStateName =
  'uploaded' | 'saved' | 'done' | 'lost' | 'failed' | 'running' | 'queued' | 'preparing' | 'recovering' | 'empty';

export interface ImageState {
  state: ImageStateName;
  label: string;
  detail?: string;
  /** The finished job whose picture is shown, if any. */
  result?: StudioImageResult;
}

export const BUSY_STATES: readonly ImageStateName[] = ['preparing', 'queued', 'running', 'recovering'];

export const EXPIRED = '图片已过期 · 请重新生成';

/**
 * The keys must match the values of `PictureLoss`, because `imageState` looks up the label with
 * the loss itself.
 */
export const LOSS_TEXTS = {
  deleted: { label: '图片已删除 · 点击补图', status: '图片已删除，可重新生成或另选图片' },
  missing: { label: '找不到图片文件', status: '找不到图片文件，磁盘可能未连接' },
} as const;

/**
 * Falls back to the raw error when `notice.error` gives no text, so a failure with a message is
 * never shown without one.
 */
export const customerText = (error: string): string => notice.error(error) || error;

/** The text for a picture that is being saved in the project's folder. */
export const localSaveText = (result: Pick<StudioImageResult, 'localSaveState'>, failedText: string): string => {
  // Any value other than the three tested here, including none at all, counts as still waiting to
  // be saved.
  if (result.localSaveState === 'error') return failedText;
  if (result.localSaveState === 'missing') return LOSS_TEXTS.missing.label;
  return result.localSaveState === 'saving' ? '正在下载并保存…' : '等待保存到本地…';
};

/**
 * A picture that is already in the local folder gets the first label even if `localPreferred`
 * isn't set. The state of a local save matters only for pictures that are meant to be saved there.
 */
function finishedLabel(result: StudioImageResult): string {
  if (result.localSaved) return '已保存本地 · 待入库';
  return result.localPreferred ? localSaveText(result, '本地保存失败 · 点击重试') : '已完成 · 待入库';
}

/**
 * The first test that matches wins, so the order of the lines is the order of importance. An asset
 * with an upload, a library id and a failed job is shown as uploaded, and its failure appears only
 * once the other two are gone.
 */
export function imageState(
  asset: StudioAsset,
  result: StudioImageResult | undefined,
  { missing = false, loss, preparing = false }: { missing?: boolean; loss?: PictureLoss; preparing?: boolean } = {},
): ImageState {
  if (asset.stagedImageKey) return { state: 'uploaded', label: '已上传 · 待入库' };
  // Comes before the test of `libraryId`, since an asset can keep its library id after the file is
  // gone and would otherwise be shown as saved.
  if (loss) return { state: 'lost', label: LOSS_TEXTS[loss].label };
  if (asset.libraryId)
    return missing ? { state: 'done', label: '已移出资产库 · 可重新入库' } : { state: 'saved', label: '已入库' };
  if (result?.error) return { state: 'failed', label: '生成失败 · 点击查看', detail: customerText(result.error) };
  if (result?.expired) return { state: 'failed', label: EXPIRED };
  // Only this branch passes the result on. `jobCounts` relies on that to find the pictures with a
  // local save.
  if (result?.dataUrl) return { state: 'done', label: finishedLabel(result), result };
  if (result?.pending) {
    if (!result.accepted) return { state: 'queued', label: '正在提交…' };
    // A job that has been accepted can still be waiting its turn, which shows only in the text of
    // its status. With an empty status the job counts as running and gets a general label.
    return { state: result.progressStatus.includes('排队') ? 'queued' : 'running', label: result.progressStatus || '生成中…' };
  }
  // Tested after the job's own result, so an asset of the current run that already has a pending
  // job shows that job's progress instead.
  if (preparing) return { state: 'preparing', label: '正在准备…' };
  // The asset has a job key, but `results` holds nothing usable for it yet.
  if (asset.imageKey) return { state: 'recovering', label: '正在读取原任务…' };
  return { state: 'empty', label: asset.referenceImageKey ? '参考图已选 · 待生图' : '' };
}

interface JobCounts {
  total: number;
  finished: number;
  failed: number;
  running: number;
  waiting: number;
  /** Finished pictures that are to be saved in the project's folder. */
  local: number;
  localSaved: number;
  localFailed: number;
}

/** Ignores the job of an asset whose picture the user has uploaded. */
export function jobCounts(assets: readonly StudioAsset[], stateOf: (asset: StudioAsset) => ImageState): JobCounts {
  const states = assets.filter(asset => asset.imageKey && !asset.stagedImageKey).map(stateOf);
  const count = (...names: ImageStateName[]) => states.filter(({ state }) => names.includes(state)).length;
  // A lost picture counts as finished because its job has ended. Otherwise it would count as
  // waiting, and the progress could never reach the total.
  const finished = count('done', 'saved', 'lost');
  const local = states.flatMap(({ result }) => (result?.localPreferred ? [result] : []));
  return {
    total: states.length,
    finished,
    failed: count('failed'),
    running: count('running'),
    waiting: states.length - finished - count('failed', 'running'),
    local: local.length,
    localSaved: local.filter(result => result.localSaved).length,
    localFailed: local.filter(result => !result.localSaved && result.localSaveState === 'error').length,
  };
}

/** Shows messages while a run prepares its jobs. */
export interface RunFeedback {
  prepare(assets: readonly StudioAsset[], text: string): void;
  note(text: string): void;
  finish(): void;
  fail(text: string): void;
}

interface FeedbackOptions {
  results(): Results;
  libraryAvailable(asset: StudioAsset): boolean;
  lossOf(asset: StudioAsset): PictureLoss | undefined;
  onChange(): void;
}

/**
 * Holds the texts, the ids in preparation and the last results for all cards. `update` has to be
 * called for `stateOf` and `resultOf` to see new results; until then they answer from `known`.
 */
export function createImageFeedback({ results, libraryAvailable, lossOf, onChange }: FeedbackOptions) {
  let preparation = '';
  let error = '';
  let preparing = new Set<string>();
  /** The results as last read, so that all cards of one redraw show the same state. */
  let known: Results = new Map();
  let signature = '';

  const run: RunFeedback = {
    prepare(assets, text) {
      error = '';
      // Filled before `note` is called, because `note` triggers `onChange` and the cards should
      // already find their ids here.
      preparing = new Set(assets.map(asset => asset.id));
      run.note(text);
    },
    note(text) {
      preparation = text;
      onChange();
    },
    // Leaves `error` alone, so a message from `fail` stays visible after the run has ended, until
    // the next `prepare` or `clearError`.
    finish() {
      preparing.clear();
      run.note('');
    },
    fail(text) {
      error = text;
      onChange();
    },
  };

  return {
    ...run,
    clearError: () => run.fail(''),
    texts: () => ({ preparation, error }),
    resultOf: (asset: StudioAsset) => known.get(asset.imageKey),
    stateOf: (asset: StudioAsset): ImageState =>
      imageState(asset, known.get(asset.imageKey), {
        missing: !libraryAvailable(asset),
        loss: lossOf(asset),
        preparing: preparing.has(asset.id),
      }),
    /** Reads the image page's results again. Returns true if any of them has changed. */
    update(): boolean {
      const before = signature;
      known = results();
      // Comparing the text finds a changed field even if the result objects are the same ones as
      // before. The first call returns true even without results, because '[]' differs from the
      // initial empty text.
      signature = JSON.stringify([...known.values()]);
      return signature !== before;
    },
  };
}
