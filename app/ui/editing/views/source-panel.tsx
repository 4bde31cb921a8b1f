// The preview that the first three steps share: the picture, with the timeline and the framing below.
import type { VNode } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import type { EditingPage } from '../page/page.ts';
import { clock } from '../plan/clock.ts';
import type { Episode } from '../plan/types.ts';
import { FramingControls } from './framing.tsx';
import { Mounted, type PageProps, Slider, Tools, useRedrawOnPosition } from './parts.tsx';
import { Timeline } from './timeline.tsx';

/**
 * A component of its own, so that the redraw on every frame of playback stays within this row and
 * doesn't reach the whole panel with its tools.
 */
function ViewerTools({ page: { preview, expanded } }: PageProps): VNode {
  useRedrawOnPosition(preview);
  // Asked for at every redraw and in one call, so that the button, the slider and the clock text
  // describe the same moment.
  const { total, position, playing, playDisabled, seekDisabled, expandDisabled } = expanded.controls();
  // Decides both the extra playback controls and the look of the toggle button. The controls are
  // hidden instead of removed, so their ids stay in the page.
  const isExpanded = expanded.previewIsExpanded();
  return (
    <div class="row viewer-tools">
      <div class="row expanded-controls" id="autoEditExpandedControls" hidden={!isExpanded}>
        <Button
          id="autoEditExpandedPlay"
          icon={playing ? 'pause' : 'play'}
          disabled={playDisabled}
          onClick={() => expanded.toggleExpandedPlayback()}
        >
          {playing ? '暂停' : '播放'}
        </Button>
        <Slider
          id="autoEditExpandedSeek"
          label="放大预览播放进度"
          max={total}
          step={0.01}
          value={position}
          disabled={seekDisabled}
          onInput={expanded.seek}
        />
        <span class="number" id="autoEditExpandedPosition">{`${clock(position)} / ${clock(total)}`}</span>
      </div>
      <Button
        id="autoEditExpandPreview"
        kind="quiet"
        size="s"
        icon={isExpanded ? 'x' : 'maximize'}
        aria-expanded={isExpanded}
        disabled={expandDisabled}
        onClick={() => void expanded.toggleExpandedPreview()}
      >
        {isExpanded ? '退出放大' : '放大观看'}
      </Button>
    </div>
  );
}

/**
 * Names the first step that is still open, so the order of the tests matters: no plan, then
 * missing analysis, then effects not yet reviewed. If none of them applies, the text says that the
 * plan can be adjusted and, once the episodes are confirmed, exported.
 */
function planFeedback({ shell, project, review }: EditingPage): string {
  if (!shell.state.plan)
    return '导入素材后，点击“生成剪辑方案”查看可编辑的保留区间。方案只记录剪辑边界，不会自动导出或改写源视频。';
  // Built after the test for a plan, since the three remaining answers begin with it and the first
  // has no plan to sum up.
  const summary = `当前方案：${project.timelineSummary()}。`;
  if (!review.effectsReady()) return `${summary}请先在第1步完成已启用的画面/字幕分析，再到第2步复核效果。`;
  if (!review.effectsReviewed()) return `${summary}请到第2步预览并确认完整项目效果，再确认分集钩子。`;
  return `${summary}可在剪辑方案中调整起止时间或取消保留区间；确认分集后再导出。`;
}

/**
 * A failure of the plan list takes the place of the usual advice and gets the error style. Once
 * the failure is empty again, the advice returns by itself at the next redraw.
 */
function Notes({ page }: PageProps): VNode {
  const { failure } = page.plans.list;
  return (
    <>
      <p id="autoEditPlanFeedback" class={failure ? 'wrong-text' : undefined}>
        {failure || planFeedback(page)}
      </p>
      <p class="hint">
        素材页的片段播放器用于单独试听原片，不含配乐；第2步效果复核页点击视频播放，会同步预览项目配乐与画面效果。下方项目总时间轴可连续播放完整项目。
      </p>
    </>
  );
}

/**
 * The stage holds two elements owned by the preview, its source and its surface. They are mounted
 * and not drawn here, so a redraw of this panel leaves them in place. The viewer around them is
 * handed to `expanded.attach`, which Preact calls with the element, and with null when it is
 * removed.
 */
export function SourcePanel({ page, episodes }: PageProps & { episodes: Episode[] }): VNode {
  const { preview, expanded, layout } = page;
  // The first entry is what `Tools` shows until the user picks a tab. The content of all three is
  // rendered at every redraw, including the hidden panes, so none of them may assume that it is
  // visible.
  const tools = [
    { name: 'player', label: '播放与切割', class: 'player', content: <Timeline page={page} episodes={episodes} /> },
    { name: 'framing', label: '画面调整', class: 'framing', content: <FramingControls page={page} /> },
    { name: 'notes', label: '使用说明', class: 'notes', content: <Notes page={page} /> },
  ];
  // A double click counts only while the surface is showing; on a stage without it, nothing
  // happens. As this is a toggle, a second double click leaves the expanded view. `void` drops the
  // result, so the event handler returns nothing.
  const expandPainted = () => void (!preview.surface.hidden && expanded.toggleExpandedPreview());
  return (
    <section class="source" id="autoEditSourcePanel">
      <header class="head">
        <h2>视频预览与项目时间轴</h2>
        <span class="hint">总时间轴</span>
        <p class="end now">
          <span class="hint">当前片段与项目时间轴</span>
          <span class="one-line" id="autoEditSourceTitle" title={preview.title}>
            {preview.title}
          </span>
        </p>
      </header>
      <section class="viewer" id="autoEditPreviewViewer" aria-label="视频放大预览" ref={expanded.attach}>
        <div class="stage" id="autoEditPreviewStage" onDblClick={expandPainted}>
          <div class="viewfinder" id="autoEditSourceEmpty" hidden={!preview.isEmpty}>
            <p class="hint">
              <b>从素材开始，保留你的判断</b>
              导入后即可连续预览整个项目；分析后复核保留区间。
            </p>
          </div>
          <Mounted element={preview.source} />
          <Mounted element={preview.surface} />
        </div>
        <ViewerTools page={page} />
      </section>
      <div class="tools">
        <Tools layout={layout} label="预览工具" tools={tools} />
      </div>
    </section>
  );
}
