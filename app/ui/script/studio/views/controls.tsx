// Controls of the studio's steps and of the intake dialog.
import type { ComponentChildren, VNode } from 'preact';
import { Button, type ButtonProps } from '../../../kit/design/button.tsx';
import { studioStale } from '../../core/batches.ts';
import { RATIOS, studioSettings } from '../../core/settings.ts';
import type { StudioBatch } from '../../core/types.ts';
import { ActivityBox } from '../../page/activity-box.tsx';
import { assetsMarkdown, shotsMarkdown } from '../episodes/reports.ts';
import { stopCurrentTask } from '../runner/tasks.ts';
import type { Studio } from '../studio.ts';
import { Choice } from './choice.tsx';
import { offersResubmit, splitRunLabel, stepHint } from './texts.ts';

export interface StudioProps {
  studio: Studio;
}

interface ActionProps extends StudioProps {
  id?: string;
  /** A further reason to disable the button, besides the studio's lock. */
  disabled?: boolean;
  /**
   * May return anything, a promise included. The function goes to `studio.attempt` uncalled, so
   * that a failure happens inside it.
   */
  run(): unknown;
  children: ComponentChildren;
}

/** A button that is disabled while the studio is locked. If its action fails, the studio shows why. */
export function Action({ studio, run, disabled, ...button }: ActionProps & Omit<ButtonProps, 'disabled'>): VNode {
  // The spread comes first, so that the lock and the guarded handler override whatever the caller
  // passed under the same names.
  return <Button {...button} disabled={disabled || studio.locked()} onClick={() => studio.attempt(run)} />;
}

/** `Action` as an entry of the menu "更多". */
export function MenuAction({ studio, run, disabled, ...entry }: ActionProps & { 'aria-haspopup'?: 'dialog' }): VNode {
  return <button type="button" {...entry} disabled={disabled || studio.locked()} onClick={() => studio.attempt(run)} />;
}

/**
 * A script of only spaces and line breaks counts as none, as does a missing episode.
 */
export const hasScript = (studio: Studio): boolean => /\S/.test(studio.episode()?.script ?? '');

export function StudioActivity({ studio }: StudioProps): VNode {
  return <ActivityBox id="studioStatus" task={studio.activity()} />;
}

export function StopButton({ studio }: StudioProps): VNode | null {
  // A task that has ended may still be the current one, so its `active` flag decides, not its
  // presence.
  if (!studio.session.currentTask()?.active) return null;
  return (
    <Button id="studioStop" onClick={() => studio.attempt(() => stopCurrentTask(studio.session))}>
      停止等待
    </Button>
  );
}

/** Returns true if the script or the settings have changed since a model made the shots. */
export function isOutdated(studio: Studio): boolean {
  const episode = studio.episode();
  const batch = episode?.shotBatch;
  // An unfinished batch is never outdated here, and neither is a hand-made one, since no model run
  // would renew it.
  return batch?.complete === true && batch.method !== 'manual' && studioStale(batch, episode, studio.draft());
}

/** Continues an unfinished split. With `renews`, the button also replaces an outdated split. */
export function SplitRunButton({
  studio,
  kind,
  renews = false,
}: StudioProps & Pick<ButtonProps, 'kind'> & { renews?: boolean }): VNode | null {
  const batch = studio.episode()?.shotBatch;
  // Without `renews` a complete batch hides the button. With it, the button returns only once the
  // batch is outdated. An unfinished batch always shows it.
  if (!batch || (batch.complete && !(renews && isOutdated(studio)))) return null;
  // Decided when the button is drawn, so a press does what was offered then, even if the batch
  // changes before the next redraw.
  const resubmit = offersResubmit(batch);
  return (
    <Action id="studioRun" studio={studio} kind={kind} disabled={!hasScript(studio)} run={() => studio.runs.runCurrent(resubmit)}>
      {splitRunLabel(batch)}
    </Action>
  );
}

/** Returns true while the progress of a split is shown in the intake dialog instead of the step behind it. */
export const reportsInDialog = (studio: Studio): boolean =>
  studio.view.step === 'shots' && studio.plugins.workbench.intakeMode() === 'ai';

export function SplitControls({ studio }: StudioProps): VNode | null {
  // The same condition tells other views where the progress belongs. Drawing these controls in
  // both places would put `studioStatus`, `studioRun` and `studioStop` into the page twice.
  if (!reportsInDialog(studio)) return null;
  return (
    <>
      <StudioActivity studio={studio} />
      <div class="row split-controls">
        <SplitRunButton studio={studio} />
        <StopButton studio={studio} />
      </div>
    </>
  );
}

export function StepHint({ studio, batch }: StudioProps & { batch: StudioBatch | undefined }): VNode {
  const draft = studio.draft();
  const episode = studio.episode();
  // Stays falsy until both the draft and the episode exist, so a page that is still loading shows
  // no warning.
  const stale = draft && episode && studioStale(batch, episode, draft);
  // For 12345 characters in an English locale this starts with "12,345 字 · ". The closing
  // separator is added only when a warning follows, because the warning is a separate element.
  const lead =
    episode && `${episode.script.length.toLocaleString()} 字 · ${stepHint(studio.session, episode)}${stale ? ' · ' : ''}`;
  const warning = stale ? '剧本或本步骤设置已变化，旧结果待更新' : '';
  // `|| undefined` removes the attribute altogether when nothing is stale; a style that tests for
  // its presence would otherwise match `false` too. The title joins both parts, as each is held to
  // one line.
  return (
    <p id="studioHint" class="hint step-hint number" data-stale={stale || undefined} title={lead && lead + warning}>
      <span class="one-line">{lead}</span>
      {warning && <b class="one-line">{warning}</b>}
    </p>
  );
}

export function ExportAction({ studio, of }: StudioProps & { of: 'shots' | 'assets' }): VNode {
  const save = () => {
    const episode = studio.episode();
    // The shots need only the episode, while the asset report also reads the open draft. That
    // draft is fetched on the press, not on drawing.
    const text = episode && (of === 'shots' ? shotsMarkdown(episode) : assetsMarkdown(studio.session.openDraft(), episode));
    // No episode or an empty report downloads nothing. The title "A" gives the name "A-分镜" for
    // shots and "A-资产" for assets.
    if (text) studio.download(`${episode.title}-${of === 'shots' ? '分镜' : '资产'}`, text);
  };
  return (
    <MenuAction id="studioExport" studio={studio} disabled={!hasScript(studio)} run={save}>
      导出本集
    </MenuAction>
  );
}

export function NoEpisode(): VNode {
  return <p class="studio-empty">先在“剧本”中新增一集，或导入已有剧本。</p>;
}

const RATIO_NAMES: Record<string, string> = { '9:16': '9:16 · 竖屏', '16:9': '16:9 · 横屏' };
/**
 * A ratio without an entry in `RATIO_NAMES` is shown as its bare value, so adding one to `RATIOS`
 * is enough to offer it. The cast widens the values to plain strings, as the lookup table has
 * string keys.
 */
const RATIO_OPTIONS = RATIOS.map(ratio => ({ value: ratio as string, label: RATIO_NAMES[ratio] ?? ratio }));

/**
 * Without a draft the value is undefined and the field asks for a choice. If the studio locks or
 * gets work while the options are open, `Choice` closes them. `setRatio` is passed on its own, so
 * it must work without its object.
 */
export function RatioField({ studio }: StudioProps): VNode {
  const draft = studio.draft();
  return (
    <label class="scope" htmlFor="studioRatio">
      <span class="label">画面比例</span>
      <Choice
        id="studioRatio"
        label="剧本画幅"
        value={draft && studioSettings(draft).ratio}
        options={RATIO_OPTIONS}
        disabled={studio.locked() || studio.hasWork()}
        onChange={studio.navigation.setRatio}
      />
    </label>
  );
}
