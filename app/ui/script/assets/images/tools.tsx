// The bar above the cards: the image model, the actions on many pictures at once, and their progress.
import './tools.css';
import type { ComponentChildren, VNode } from 'preact';
import { Button } from '../../../kit/design/button.tsx';
import type { StudioAsset } from '../../core/types.ts';
import { MoreMenu } from '../../studio/views/more-menu.tsx';
import { hasFailed } from './fields.ts';
import type { StudioMedia } from './media.ts';
import { type ImageStateName, jobCounts } from './progress.ts';

interface BarProps {
  media: StudioMedia;
  /** The assets that the actions apply to, and the name of this group. */
  targets: StudioAsset[];
  /**
   * The name for the whole catalog has to be exactly the text that `MediaBar` compares it with,
   * because the captions of two buttons depend on it.
   */
  targetLabel: string;
  /** True when the user's next step is to make the pictures, or to save them in the library. */
  due: boolean;
  onSettings(): void;
  /** Further buttons, before the bar's own. */
  children: ComponentChildren;
}

/**
 * All actions apply to `targets` and are disabled together while `media` is locked. The retry
 * button appears only if at least one target has failed, and shows how many.
 */
export function MediaBar({ media, targets, targetLabel, due, onSettings, children }: BarProps): VNode {
  const disabled = media.locked();
  const model = media.model();
  const failures = targets.filter(asset => hasFailed(asset, media.feedback.resultOf(asset))).length;
  const all = targetLabel === '全部资产';
  // Returns false for all states while `due` is false, so that neither button is highlighted
  // before the pictures are the next step.
  const isAny = (...states: ImageStateName[]) =>
    due && targets.some(asset => states.includes(media.feedback.stateOf(asset).state));
  const toMake = isAny('empty', 'failed');
  // At most one button is highlighted, and making comes before saving. With one picture done and
  // one failed, the button for making is primary; once both are done, the button for saving takes
  // over.
  const toSave = !toMake && isAny('done', 'uploaded');
  return (
    <div class="bar studio-media-bar">
      <p class="model one-line" title={model.text}>
        生图模型：{model.named ? <b>{model.text}</b> : model.text}
      </p>
      <div class="row studio-image-actions">
        <span class="aside">
          {children}
          <Button kind="quiet" size="s" disabled={disabled} onClick={media.openLibrary}>
            打开资产库
          </Button>
          <Button kind="quiet" size="s" aria-haspopup="dialog" disabled={disabled} onClick={onSettings}>
            生图模型
          </Button>
        </span>
        <Button
          id="studioGenerateImages"
          kind={toMake ? 'primary' : undefined}
          disabled={disabled}
          onClick={() => media.startGeneration(targets)}
        >
          {all ? '一键生图' : `生成${targetLabel}`}
        </Button>
        {failures > 0 && (
          <Button disabled={disabled} onClick={() => media.retryFailed(targets)}>
            {`重试失败（${failures}）`}
          </Button>
        )}
        <Button
          id="studioSaveImages"
          kind={toSave ? 'primary' : undefined}
          disabled={disabled}
          onClick={() => media.saveToLibrary(targets)}
        >
          {all ? '一键入库' : `入库${targetLabel}`}
        </Button>
        <MoreMenu>
          <button type="button" disabled={disabled} onClick={media.refreshModel}>
            刷新图片模型
          </button>
          <button type="button" disabled={disabled} onClick={media.refreshState}>
            刷新图片状态
          </button>
        </MoreMenu>
      </div>
    </div>
  );
}

/**
 * Shows three things in one line: the preparation of a run, the progress of its jobs and an error.
 * An error takes the place of the counts, while the bar stays.
 */
export function ImageProgress({ media, assets }: { media: StudioMedia; assets: StudioAsset[] }): VNode | null {
  const { preparation, error } = media.feedback.texts();
  const jobs = jobCounts(assets, media.feedback.stateOf);
  if (!preparation && !error && !jobs.total) return null;
  // Failed jobs count as ended. With 10 jobs, 6 finished and 1 failed, the text shows 7 / 10.
  const ended = jobs.finished + jobs.failed;
  // Without a `value`, the browser shows a bar of unknown length. That is the case while no job
  // has ended, or while jobs are being prepared and none exists yet. The flag is also the
  // element's key, so a change between the two kinds of bar creates a new element.
  const unknown = jobs.total ? ended === 0 : preparation !== '';
  // Local saves that are still open keep the line busy after the last job. With 4 of 4 jobs ended,
  // 3 pictures to save locally, 1 saved and 1 failed, 2 < 3 still means busy.
  const busy = preparation !== '' || ended < jobs.total || jobs.localSaved + jobs.localFailed < jobs.local;
  return (
    <div class="row jobs number" id="studioImageProgress" role="status" aria-busy={busy}>
      <b>{preparation || `生图进度 ${ended} / ${jobs.total}`}</b>
      <progress
        key={unknown}
        class="progress"
        aria-label="已结束的生图任务"
        max={jobs.total || 1}
        {...(unknown ? {} : { value: ended })}
      />
      {error && (
        <p class="hint one-line is-error" title={error}>
          {error}
        </p>
      )}
      {!error && jobs.total > 0 && (
        <p class="hint one-line">
          {`成功 ${jobs.finished} · 生成中 ${jobs.running} · 等待 ${jobs.waiting} · `}
          <span class={jobs.failed ? 'is-error' : undefined}>{`失败 ${jobs.failed}`}</span>
          {jobs.local > 0 && ` ｜ 本地已保存 ${jobs.localSaved} / ${jobs.local}`}
          {jobs.localFailed > 0 && <span class="is-error">{` · 保存失败 ${jobs.localFailed}`}</span>}
        </p>
      )}
    </div>
  );
}

/**
 * Shows nothing until there is a save to report. The button for stopping appears only while the
 * save offers a `stop`. A total of 0 is replaced by 1, because the maximum of a progress element
 * must be greater than zero.
 */
export function SaveProgressLine({ media }: { media: StudioMedia }): VNode | null {
  const save = media.saveProgress();
  if (!save) return null;
  return (
    <div class="row jobs number" id="studioSaveProgress">
      <p class="one-line" role="status" title={save.text}>
        {save.text}
      </p>
      <progress class="progress" aria-label="资产入库进度" max={save.total || 1} value={save.done} />
      {save.stop && (
        <Button kind="quiet" size="s" onClick={save.stop}>
          停止等待
        </Button>
      )}
    </div>
  );
}
