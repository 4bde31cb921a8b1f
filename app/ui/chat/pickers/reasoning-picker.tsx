// How hard the model thinks in this conversation. The choice is stored in the conversation's document and used for the next turn.
import type { VNode } from 'preact';
import { useEffect, useMemo, useRef, useState } from 'preact/hooks';
import { CHAT_REASONING_LEVELS as LEVELS } from '../../../rules/chat-conversation.ts';
import { Button, IconButton } from '../../kit/design/button.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { Popover } from '../../kit/design/popover.tsx';
import { type AssistantHost, failureText } from '../assistant/host.ts';
import type { ChatModelPicker } from './model-picker.ts';
import { placeAbove } from './placement.ts';

/**
 * The width in pixels is an upper limit: in a window 360 wide, the flyout gets 360 - 2 * 12 = 336.
 */
const PLACE = placeAbove(344);

/**
 * The level is read from the conversation's document and each choice is saved there at once.
 * Component state holds just the wish to be open and the last save error.
 */
export function ChatReasoningPicker(props: { host: AssistantHost; models: ChatModelPicker; locked: boolean }): VNode {
  const { host, models, locked } = props;
  const button = useRef<HTMLButtonElement>(null);
  const range = useRef<HTMLInputElement>(null);
  // Kept for the life of the component, because `aria-controls` on the button and the id of the
  // popover must stay equal across renders.
  const id = useMemo(() => `chat-reasoning-${crypto.randomUUID()}`, []);
  const [wanted, setWanted] = useState(false);
  const [error, setError] = useState('');
  // Derived, so a lock or the opening of the model menu hides this flyout in the same render,
  // without a call to `close`.
  const isOpen = wanted && !locked && !models.isOpen;
  // When a lock or the model menu has hidden the flyout, `wanted` is still true. Without the
  // reset, the flyout would open again by itself as soon as the lock ended or the model menu
  // closed.
  useEffect(() => {
    if (isOpen) range.current?.focus({ preventScroll: true });
    else setWanted(false);
  }, [isOpen]);

  const { pending, reasoningEffort } = host.doc.value;
  // During a pending turn, this shows the level that the turn was sent with, not the one stored
  // for the next. A value that isn't in the list falls back to the first level.
  const level = LEVELS.find(({ value }) => value === (pending ? pending.reasoningEffort : reasoningEffort)) ?? LEVELS[0];
  // Also the position of the slider. Index 0 stands for the model's default and disables the reset
  // button; each step fills 25% of the track, so index 3 gives 75%.
  const index = LEVELS.indexOf(level);
  const model = models.model ? models.label(models.model) : '选择模型';
  const close = () => setWanted(false);
  // Shared by the slider, the level buttons and the reset button, which all pass a position in
  // `LEVELS`.
  const choose = (chosen: number) => {
    // A position outside the list, or NaN from the slider, gives no value, and nothing is saved.
    const value = LEVELS[chosen]?.value;
    if (!value) return;
    try {
      // Starts from the document's value at the time of the click, so the rest of the conversation
      // is kept.
      host.save({ ...host.doc.value, reasoningEffort: value });
      setError('');
    } catch (error) {
      setError(failureText(error));
    }
    // The level lives in the document, not in component state, so saving alone wouldn't update the
    // screen.
    host.redraw();
  };

  return (
    <>
      <button
        ref={button}
        id="chatReasoning"
        type="button"
        class="btn quiet"
        aria-label={`思考强度：${level.label}`}
        aria-haspopup="dialog"
        aria-controls={id}
        aria-expanded={isOpen}
        disabled={locked}
        onClick={() => setWanted(!isOpen)}
      >
        <Icon name="gauge" />
        {`思考 · ${level.label}`}
        <Icon name="chevron-down" class="small" />
      </button>
      {isOpen && (
        <Popover anchor={button} id={id} label="思考强度" class="flyout reasoning-menu" place={PLACE} onClose={close}>
          <header class="row">
            <h3>思考强度</h3>
            <IconButton icon="x" size="s" class="end" label="关闭思考强度" title="关闭" onClick={close} />
          </header>
          <Button
            class="current"
            title={`${model} · 选择模型`}
            aria-label={`选择模型，当前为 ${model}`}
            onClick={() => models.open()}
          >
            <span class="hint">当前模型</span>
            <span class="one-line">{model}</span>
            <Icon name="chevron-right" class="small" />
          </Button>
          <div>
            <p class="level">{index ? `${level.label}强度思考` : '模型默认'}</p>
            <p class="hint">{level.description}</p>
          </div>
          <div class="levels">
            <input
              ref={range}
              class="slider"
              type="range"
              min={0}
              max={LEVELS.length - 1}
              value={index}
              style={{ '--filled': `${index * 25}%` }}
              aria-label="思考强度"
              aria-valuetext={level.label}
              onInput={event => choose(event.currentTarget.valueAsNumber)}
            />
            <div role="group" aria-label="选择思考强度">
              {LEVELS.map(({ value, label }, at) => (
                <Button key={value} kind="quiet" size="s" aria-pressed={at === index} onClick={() => choose(at)}>
                  {label}
                </Button>
              ))}
            </div>
          </div>
          <footer class="row ruled">
            <span class="hint">按模型支持情况生效</span>
            <Button kind="quiet" size="s" class="end" aria-label="恢复模型默认" disabled={!index} onClick={() => choose(0)}>
              恢复默认
            </Button>
          </footer>
          <p class="hint status" role="status" data-failed hidden={!error}>
            {error}
          </p>
        </Popover>
      )}
    </>
  );
}
