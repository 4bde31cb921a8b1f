// Lets the user choose the shots of the next run, and shows the assets of the shot that is generated next.
import type { VNode } from 'preact';
import { useLayoutEffect, useMemo, useRef, useState } from 'preact/hooks';
import { cut } from '../../../../rules/text.ts';
import { Button } from '../../../kit/design/button.tsx';
import { Field } from '../../../kit/design/field.tsx';
import type { BatchShot } from '../records/batch.ts';
import { runRange } from '../records/progress.ts';
import type { BatchSession } from '../session.ts';
import { planLine, type PanelState } from './controls.ts';
import { Thumb } from './parts.tsx';

interface Props {
  panelState: PanelState;
  session: BatchSession;
}

const LONGEST_TITLE = 36;
/** With more shots than this, the strip that shows the range has no room for gaps between them. */
const MAX_WITH_GAPS = 60;
/**
 * A longer list gets all its options only when the user clicks or focuses it: the browser measures every option each time it lays
 * out the list.
 */
const MAX_INITIAL_OPTIONS = 100;
const KINDS = { image: '图片', audio: '音频', video: '视频' };

function NextReferences({ panelState: { batch, pending, continuationShots, selected }, session }: Props): VNode {
  // The first pending shot comes first, then a shot to be continued, then the first selected one.
  // If all three lists are empty, there is no shot and the hint asks for an import.
  const shot = pending[0] ?? continuationShots[0] ?? selected[0];
  // The two lists run in parallel: assets[index] belongs to bindings[index]. If an asset is
  // missing there, Thumb draws nothing and the name still shows.
  const { bindings = [], assets = [] } = shot ? session.plans.of(shot) : {};
  const without = shot ? '本镜未绑定素材，可在“查看分镜”中选择。' : '导入分镜后显示对应素材。';
  return (
    <div class="batch-next" role="group" aria-label="本镜素材引用">
      <p class="label">{shot ? `第 ${batch.shots.indexOf(shot) + 1} 镜 · 素材引用` : '素材引用'}</p>
      <p class="hint">{bindings.length ? '运行时会将这些素材带入当前镜头。' : without}</p>
      {bindings.length > 0 && (
        <p class="batch-refs">
          {bindings.map(({ assetId, name, type }, index) => (
            <span key={assetId} class="ref" title={`${KINDS[type]} · ${name}`} data-asset-id={assetId} data-type={type}>
              <Thumb asset={assets[index]} />@{name}
            </span>
          ))}
        </p>
      )}
    </div>
  );
}

export function RangeSection({ panelState, session }: Props): VNode {
  const { batch, busy, waiting, unfinished, rangeError } = panelState;
  const { shots } = batch;
  const { from, to } = runRange(batch);
  // The list needs a value that one of its options has. A start of 0 or NaN becomes 1, and with 12
  // shots a start of 20 becomes 12. Without shots it is 1, the value of the placeholder option.
  const start = Math.min(Math.max(1, from || 1), Math.max(1, shots.length));
  const disabled = busy || !shots.length || waiting || unfinished;

  // Holds the shots array for which the list was opened, not a flag. When another array takes its
  // place, the comparison fails and a long list is short again until the next click or focus.
  const [turnedTo, turnTo] = useState<readonly BatchShot[]>();
  const isWhole = shots.length <= MAX_INITIAL_OPTIONS || turnedTo === shots;
  // The options are built again only for another shots array. Until a long list is opened, just
  // the option at start - 1 is drawn, so that the select can show its value.
  const entries = useMemo(
    () =>
      shots.map(({ id, title }, index) => (
        <option key={id} value={index + 1}>
          {`第 ${index + 1} 镜${title ? ` · ${cut(title, LONGEST_TITLE)}` : ''}`}
        </option>
      )),
    [shots],
  );
  const count = useRef<HTMLInputElement>(null);
  // Writes the field directly, but not while the user is in it: a redraw would otherwise replace a
  // half-typed number. Shots 3 to 7 show as 5. Leaving the field calls this too, so the text then
  // matches the range again.
  const showCount = () => {
    if (count.current && document.activeElement !== count.current) count.current.value = String(shots.length ? to - from + 1 : 0);
  };
  // Has no dependency list on purpose: it runs after each render, so the field also follows a
  // range that was changed elsewhere, for example by the start list.
  useLayoutEffect(showCount);

  // Both ends are included: 5 shots from shot 3 give runTo 3 + 5 - 1 = 7. An emptied count field
  // gives a length of 0, and runTo is then one less than runFrom.
  const choose = (runFrom: number, length: number) =>
    session.edit(() => Object.assign(batch, { runScope: 'range', runFrom, runTo: runFrom + length - 1 }));
  // Keeps the count when the start moves, but cuts it to the shots that are left. With 10 shots
  // and a start at 8, 3 are left, so a count of 5 becomes 3. An empty field or 0 takes all that
  // are left, and a negative number becomes 1.
  const chooseStart = (first: number) => {
    const left = shots.length - first + 1;
    choose(first, Math.min(left, Math.max(1, Number(count.current?.value) || left)));
  };
  // An empty batch isn't marked as wrong, even if there is a range error: the user hasn't had
  // anything to choose from yet.
  const isWrong = Boolean(rangeError) && shots.length > 0;
  return (
    <section aria-label="本次运行">
      <div class="row">
        <h3>本次运行</h3>
        <span class="hint number batch-total">共 {shots.length} 镜</span>
        <p class="batch-plan end number" id="batchPlan" aria-live="polite" data-error={isWrong || undefined}>
          {planLine(panelState)}
        </p>
      </div>
      <div
        class={shots.length > 1 && shots.length <= MAX_WITH_GAPS ? 'batch-strip gaps' : 'batch-strip'}
        aria-hidden="true"
        style={{ '--from': rangeError ? 1 : from, '--to': rangeError ? 0 : to, '--of': Math.max(1, shots.length) }}
      />
      <div class="batch-range">
        <Field label="从哪一镜开始">
          <select
            class="input"
            id="batchFrom"
            aria-label="开始分镜"
            value={start}
            disabled={disabled}
            onPointerDown={() => turnTo(shots)}
            onFocus={() => turnTo(shots)}
            onChange={event => chooseStart(Number(event.currentTarget.value))}
          >
            {!shots.length && <option value={1}>等待切分分镜</option>}
            {isWhole ? entries : entries.slice(start - 1, start)}
          </select>
        </Field>
        <label class="field">
          <span>本次跑几镜</span>
          <span class="input batch-unit" aria-invalid={isWrong}>
            <input
              ref={count}
              id="batchCount"
              class="number"
              type="number"
              min={1}
              max={Math.max(0, shots.length - from + 1)}
              step={1}
              aria-label="本次运行镜数"
              disabled={disabled}
              onInput={event => choose(start, Number(event.currentTarget.value))}
              onBlur={showCount}
            />
            镜
          </span>
        </label>
        <Button disabled={disabled} onClick={() => choose(start, shots.length - start + 1)}>
          全部剩余
        </Button>
      </div>
      <NextReferences panelState={panelState} session={session} />
    </section>
  );
}
