// The framing controls beneath the preview, with a button for each segment.
import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import { Button } from '../../kit/design/button.tsx';
import { Select } from '../../kit/design/select.tsx';
import type { FrameScope } from '../cutting/framing.ts';
import { clock } from '../plan/clock.ts';
import { frameSettings } from '../plan/settings.ts';
import type { Segment } from '../plan/types.ts';
import { type PageProps, Slider, useRedrawOnPosition } from './parts.tsx';

/**
 * In percent, where 100 is the original framing. The slider, the number field and the check made
 * while typing all read these bounds, so changing them here changes all three together.
 */
const ZOOM = { min: 50, max: 300 };
/**
 * In percent for both axes, with 0 in the middle as the unshifted position.
 */
const SHIFT = { min: -50, max: 50 };
/**
 * Each key is used both to read the current value and as the name of the setting to write, so it
 * must match a field of the frame settings. "as const" keeps the keys as literals so that
 * shown[key] can be typed.
 */
const SHIFTS = [
  { id: 'autoEditFrameX', key: 'frameX', label: '左右位置' },
  { id: 'autoEditFrameY', key: 'frameY', label: '上下位置' },
] as const;
const SCOPES = [
  { value: 'project', label: '整个项目' },
  { value: 'segment', label: '当前分段' },
] as const;

/**
 * The order of the tests matters: in project scope the segment is ignored even if there is one,
 * and only segment scope can complain that none is chosen. The times given are those in the source
 * clip, while the segment buttons show times on the timeline.
 */
function scopeHint(scope: FrameScope, segment: Segment | undefined): string {
  if (scope === 'project') return '全局设置 · 独立设置的分段保留';
  if (!segment) return '请点选下方分段；闪黑画面不能缩放';
  return `仅当前段 · 原片 ${clock(segment.start)}–${clock(segment.end)} · ${segment.frame ? '独立设置' : '跟随全局'}`;
}

/** While the user is typing, the text isn't corrected, because a "1" may become a "100". */
function ZoomField({ page: { form, framing }, zoom, disabled }: PageProps & { zoom: number; disabled: boolean }): VNode {
  // null means that the field follows the zoom it is given. Any string, even an empty one, is
  // shown as typed, because "??" passes over null but not over ''.
  const [typed, setTyped] = useState<string | null>(null);
  return (
    <span class="unit">
      <input
        class="input number"
        id="autoEditFrameZoomValue"
        type="number"
        aria-label="缩放比例"
        {...ZOOM}
        value={typed ?? zoom}
        disabled={disabled}
        onInput={({ currentTarget: { value, valueAsNumber: frameZoom } }) => {
          // The raw text is kept on each input, so a redraw with the applied zoom doesn't replace
          // a half-typed number.
          setTyped(value);
          // Only a number within the bounds is applied while typing. For "120", the steps "1" and
          // "12" are below 50 and change nothing, then 120 is applied. An emptied field gives NaN,
          // which fails both comparisons.
          if (frameZoom >= ZOOM.min && frameZoom <= ZOOM.max) framing.applyFrameSettings({ frameZoom });
        }}
        onChange={({ currentTarget: { value } }) => {
          // Ends the typing state, so the field shows the applied zoom again. The blur handler
          // does the same for a field that is left without a change event.
          setTyped(null);
          // The committed value goes on as text and without the range test above, so
          // applyFrameSettings has to accept strings and numbers outside the bounds. An empty
          // field falls back to the zoom in the form's settings.
          framing.applyFrameSettings({ frameZoom: value || form.settings().frameZoom });
        }}
        onBlur={() => setTyped(null)}
      />
      <span>%</span>
    </span>
  );
}

function SegmentButtons({ page, currentId }: PageProps & { currentId: string | undefined }): VNode {
  const { shell, form, project, framing } = page;
  // Without a plan the timeline isn't asked for. Black entries are dropped before numbering, so in
  // clip, black, clip the buttons read 1 and 2. A click passes on the entry's start on the
  // timeline, not its id.
  const entries = shell.state.plan ? project.timeline().filter(entry => entry.kind !== 'black') : [];
  return (
    <section class="segments" id="autoEditFrameSegments" aria-label="点选分段以单独调整画面">
      {entries.map((entry, index) => (
        <button
          key={entry.id}
          type="button"
          class="card pressable"
          aria-pressed={entry.id === currentId}
          title={`${project.clipOf(entry.clipId)?.name ?? '素材'} · 点选后仅调整这一段`}
          disabled={shell.locked()}
          onClick={() => framing.chooseSegment(entry.timelineStart)}
        >
          <b>{`段 ${index + 1} · ${frameSettings(form.settings(), entry).frameZoom}%`}</b>
          <span>{`${clock(entry.timelineStart)}–${clock(entry.timelineEnd)}`}</span>
          <small>{entry.frame ? '独立画面' : '跟随全局'}</small>
        </button>
      ))}
    </section>
  );
}

/**
 * The sliders, the number field and the reset all write through applyFrameSettings without naming
 * a scope; framing holds the scope and decides what is changed.
 */
export function FramingControls({ page }: PageProps): VNode {
  const { shell, preview, framing } = page;
  const { scope, segment, framing: shown } = framing.target();
  // Compares the segment at the new position with the one drawn, by identity. While
  // framing.target() returns the same object, the test is false and moving within a segment needs
  // no redraw.
  useRedrawOnPosition(preview, () => framing.target().segment !== segment);
  const locked = shell.locked();
  // In segment scope the controls also need a segment to work on. The scope menu uses only the
  // lock, so the user can still go back to the whole project when no segment is chosen.
  const disabled = locked || !shell.state.clips.length || (scope === 'segment' && !segment);
  // Writes the neutral values to the scope in use. Making a segment follow the project again is a
  // separate action, followProject.
  const reset = () => framing.applyFrameSettings({ frameZoom: 100, frameX: 0, frameY: 0 });
  // setScope and followProject are passed as bare references, so they must not depend on being
  // called on framing. The plus sign is added only above zero: 12 reads "+12%", 0 reads "0%" and
  // -12 keeps its own sign.
  return (
    <>
      <div class="row">
        <h3 class="only-read">画面调整</h3>
        <span class="hint one-line number" id="autoEditFrameScopeHint">
          {shell.state.loading ? '应用到整个项目' : scopeHint(scope, segment)}
        </span>
        <Button id="autoEditFrameReset" kind="quiet" size="s" class="end" disabled={disabled} onClick={reset}>
          重置画面
        </Button>
        <label class="row scope" htmlFor="autoEditFrameScope">
          <span class="label">调整范围</span>
          <Select id="autoEditFrameScope" value={scope} options={SCOPES} disabled={locked} onChange={framing.setScope} />
        </label>
        <Button
          id="autoEditFrameInherit"
          size="s"
          hidden={scope !== 'segment'}
          disabled={locked || !segment?.frame}
          onClick={framing.followProject}
        >
          恢复跟随全局
        </Button>
      </div>
      <div class="three">
        <div class="row">
          <span class="label">缩放比例</span>
          <Slider
            id="autoEditFrameZoom"
            label="缩放比例"
            {...ZOOM}
            value={shown.frameZoom}
            disabled={disabled}
            onInput={frameZoom => framing.applyFrameSettings({ frameZoom })}
          />
          <ZoomField page={page} zoom={shown.frameZoom} disabled={disabled} />
        </div>
        {SHIFTS.map(({ id, key, label }) => (
          <div key={key} class="row">
            <span class="label">{label}</span>
            <Slider
              id={id}
              label={label}
              {...SHIFT}
              value={shown[key]}
              disabled={disabled}
              onInput={shift => framing.applyFrameSettings({ [key]: shift })}
            />
            <output class="number" id={`${id}Value`}>{`${shown[key] > 0 ? '+' : ''}${shown[key]}%`}</output>
          </div>
        ))}
      </div>
      <p class="hint" id="autoEditFrameHelp">
        100% 为原始取景。只放大局部时，在起点和终点分别切割，再点选下方分段，设置该段的缩放与位置；预览与导出同步生效。
      </p>
      <SegmentButtons page={page} currentId={segment?.id} />
    </>
  );
}
