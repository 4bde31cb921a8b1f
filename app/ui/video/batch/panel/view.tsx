// The batch panel. Its upper sections scroll; the cost and the start button stay visible below them.
import './panel.css';
import type { VNode } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { moneyText } from '../../../../rules/prices.ts';
import { BATCH_PANEL } from '../../../kit/contracts/batch.ts';
import { Button } from '../../../kit/design/button.tsx';
import { hasUnlimitedCredits } from '../../account/state.ts';
import { estimate } from '../records/progress.ts';
import type { BatchRun } from '../run/run.ts';
import { start } from '../run/start.ts';
import type { BatchSession } from '../session.ts';
import type { BatchSource } from '../source.ts';
import type { StudioImport } from '../studio-import.ts';
import { cannotRetry, noticeLine, type PanelState, shotStatus, startButton, tallyText } from './controls.ts';
import type { BatchFloatingPanel } from './floating-panel.ts';
import { RangeSection } from './range-section.tsx';
import { FallbackSection, SourceSection } from './source-section.tsx';

export interface PanelProps {
  panelState: PanelState;
  project: string;
  /** True while a task of the batch may still give a video, or its outcome is unknown. */
  hasOpenTasks: boolean;
  session: BatchSession;
  source: BatchSource;
  run: BatchRun;
  studio: StudioImport;
  panel: BatchFloatingPanel;
  openReview(): void;
  openLibrary(): void;
}

const BRAND = '/playful-davedu.svg';
/**
 * Names the ways to use the grip, as its tooltip and its label. It has to agree with the grip's
 * handlers at the end of Panel and with the keys in resizeByKey.
 */
const RESIZING = '拖动或方向键调整大小；双击或 Home 键恢复紧凑布局';

/**
 * The row with the tally and its buttons needs at least one shot, while the two general hints show
 * even for an empty batch. Retrying uses the same start() as the main button, limited by
 * `retryOnly`.
 */
function Summary({ panelState, session, run, openReview }: PanelProps): VNode {
  const { batch, taskFor, failures } = panelState;
  // A shot that has neither a task nor a finished plan yet is left out.
  const statuses = batch.shots.flatMap(shot => {
    // A shot with a task is judged by that task, so its plan isn't looked up. Because shots can be
    // left out, the tally may add up to less than the number of shots in front of it.
    const plan = shot.taskId ? undefined : session.plans.peek(shot);
    return shot.taskId || plan ? [shotStatus(shot, taskFor(shot), plan)] : [];
  });
  // Compares with the text that the user sees, so this string must stay the same as the category
  // that shotStatus gives. If only one of them changes, the reminders and the other button label
  // no longer appear.
  const hasIssues = statuses.some(({ category }) => category === '素材提醒');
  return (
    <>
      {batch.shots.length > 0 && (
        <div class="row">
          <p class="batch-tally number" id="batchSummary">
            <b>{batch.shots.length} 个分镜</b>
            {tallyText(statuses)}
          </p>
          {failures.length > 0 && (
            <Button
              size="s"
              id="batchRetry"
              disabled={cannotRetry(panelState)}
              onClick={() => void start(run, { retryOnly: true })}
            >
              重试失败分镜（{failures.length}）
            </Button>
          )}
          <Button
            size="s"
            id="batchReview"
            aria-haspopup="dialog"
            title={hasIssues ? '仅提醒，不影响运行；使用已匹配素材，未匹配内容保留原提示词。' : undefined}
            onClick={openReview}
          >
            {hasIssues ? '查看素材提醒' : '查看分镜'}
          </Button>
        </div>
      )}
      <p class="hint">点击运行选择模型；每镜在左侧显示 2 秒后提交，失败不暂停后续。</p>
      <p class="hint">运行时请停留在本页面，窗口可以最小化。</p>
      {hasIssues && <p class="hint">素材提醒不影响运行：使用已匹配素材，未匹配内容保留原提示词。</p>}
    </>
  );
}

/**
 * Shows an estimate. New shots count with the settings of the last run, or with the composer's if the batch hasn't run. The model
 * dialog shows the price of the run itself.
 */
function Cost({ panelState, session, run }: PanelProps): VNode | null {
  const { batch, rangeError } = panelState;
  // A wrong range takes the place of the cost. In an empty batch the error stays hidden here, as
  // it does in the range section, and the estimate below decides what to show.
  if (rangeError && batch.shots.length) return <p class="batch-cost batch-wrong">{rangeError}</p>;
  const { count, price } = estimate(panelState, session.catalog, batch.execution ? batch.settings : run.generatorSettings());
  // Nothing to generate means no cost line at all. That differs from an undefined price: then the
  // number of shots still shows, with a request to choose a model.
  if (!count) return null;
  return (
    <p class="batch-cost number" id="batchCost">
      {count} 镜待生成 ·{' '}
      {price === undefined ? (
        '选择模型后显示预计费用'
      ) : (
        <>
          预估 <b>{moneyText(price)}</b> 余额
          {hasUnlimitedCredits() && '（免扣费）'}。
        </>
      )}
    </p>
  );
}

function Footer(props: PanelProps): VNode {
  const { panelState, session, run, studio } = props;
  const { busy, running, delay } = panelState;
  const { label, title, disabled } = startButton(panelState);
  // While there is a delay, the line doesn't look like an error, even if the session's last notice
  // is one.
  const isError = !delay && session.notice.kind === 'error';
  return (
    <footer>
      <Summary {...props} />
      <div class="batch-run" data-error={isError || undefined}>
        <div class="batch-said">
          <Cost {...props} />
          <p class={isError ? 'notice fail' : 'hint'} id="batchNotice" role="status">
            {noticeLine(panelState, session.notice)}
          </p>
        </div>
        <div class="row">
          {studio.hasRetryCopy && (
            <Button id="batchReceive" disabled={busy || studio.receiving} onClick={() => void studio.receiveAgain()}>
              重新接收剧本分镜
            </Button>
          )}
          <Button id="batchPause" disabled={!running} onClick={() => run.pause()}>
            暂停后续任务
          </Button>
          <Button kind="primary" size="l" id="batchStart" title={title} disabled={disabled} onClick={() => void start(run)}>
            {label}
          </Button>
        </div>
      </div>
    </footer>
  );
}

export function Panel(props: PanelProps): VNode {
  const { panelState, project, hasOpenTasks, session, source, run, panel, openLibrary } = props;
  // The backup model is locked while the panel is busy. A running batch locks it only as long as
  // it also has open tasks.
  const { batch, busy, running } = panelState;
  const projectLine = `${project} · 使用本项目素材，视频自动保存到本项目`;
  // As soon as there are shots, scroll down to the range: in a low window it would be out of view.
  const body = useRef<HTMLDivElement>(null);
  // Shots of a batch marked `dirty` count as absent here, so the panel scrolls to the top, where
  // the document and the splitting are.
  const hasShots = batch.shots.length > 0 && !batch.dirty;
  // Waits for the next frame, when the new sections can be measured; the panel may be gone by
  // then, hence the check of `body.current`. It depends on the array of shots, so a new list
  // scrolls again, but choosing another range, which leaves that array alone, doesn't move the
  // view.
  useLayoutEffect(() => {
    requestAnimationFrame(() => body.current?.scrollTo({ top: hasShots ? body.current.scrollHeight : 0 }));
  }, [batch.shots, hasShots]);
  // The whole header is the handle for moving the dialog, and beginMove leaves out presses on its
  // buttons. With tabIndex and autofocus the header takes the focus when the dialog opens, so no
  // button or field gets it first. The grip at the end resizes by pointer or arrow keys, and a
  // double click or Home resets place and size.
  return (
    <>
      <header onPointerDown={panel.beginMove} tabIndex={-1} autofocus>
        <img src={BRAND} alt="" draggable={false} />
        <div>
          <h2>批量挂机</h2>
          <p class="hint one-line" title={projectLine}>
            {projectLine}
          </p>
        </div>
        <Button
          kind="quiet"
          size="s"
          id="batchMinimize"
          class={BATCH_PANEL.windowControl}
          title="收起面板，任务继续运行"
          onClick={() => panel.minimize()}
        >
          收起
        </Button>
        <Button
          kind="quiet"
          size="s"
          id="batchClose"
          class={BATCH_PANEL.windowControl}
          aria-label="关闭批量挂机"
          onClick={() => panel.hide()}
        >
          关闭
        </Button>
      </header>
      <div class={BATCH_PANEL.body} ref={body}>
        <SourceSection batch={batch} session={session} source={source} openLibrary={openLibrary} />
        <FallbackSection batch={batch} run={run} disabled={busy || (running && hasOpenTasks)} />
        <RangeSection panelState={panelState} session={session} />
      </div>
      <Footer {...props} />
      <button
        type="button"
        class={`batch-grip ${BATCH_PANEL.windowControl}`}
        title={RESIZING}
        aria-label={RESIZING}
        onPointerDown={panel.beginResize}
        onKeyDown={panel.resizeByKey}
        onDblClick={panel.reset}
      />
    </>
  );
}

/**
 * Draws only the contents, without a button or a click handler of its own. The picture isn't
 * draggable because the browser's own image drag would cancel the pointer events that a move by
 * hand relies on.
 */
export function Dock({ project, status }: { project: string; status: string }): VNode {
  return (
    <>
      <img src={BRAND} alt="" draggable={false} />
      <b class="one-line">批量挂机 · {project}</b>
      <span class="hint one-line number">{status}</span>
      <i>展开 ↗</i>
    </>
  );
}
