// The settings of the one selected card: its prompt with the linked cards, its model and format, and the button that generates.
import type { VNode } from 'preact';
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { Button, IconButton } from '../../kit/design/button.tsx';
import { Field } from '../../kit/design/field.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { Select } from '../../kit/design/select.tsx';
import { type CanvasNode, KINDS, modeOf } from '../board/document.ts';
import { labelOf } from '../board/references.ts';
import { TYPE_ICONS } from '../page/elements.ts';
import type { Catalogs } from './catalogs.ts';
import {
  type Choice,
  countChoice,
  durationChoice,
  generationButton,
  generationNote,
  modelChoice,
  ratioChoice,
  retryOf,
  tierChoice,
} from './choices.ts';
import type { CanvasPanelHost } from './host.ts';

/** An "@" that begins a word, and the rest of that word. */
const OPEN_MENTION = /(?:^|\s)@\S*$/;

interface InspectorProps {
  host: CanvasPanelHost;
  catalogs: Catalogs;
  node: CanvasNode;
  inputs: readonly CanvasNode[];
  /** Places the panel again after its size has changed. */
  position(): void;
}

/**
 * The text lives on the card: typing and inserting both hand it to `editor.type`, and the field
 * shows `node.prompt`. Only the state of the mention menu is kept here.
 */
function Prompt({ host, node, inputs, onEditing }: InspectorProps & { onEditing(editing: boolean): void }): VNode {
  const { store, editor } = host;
  const box = useRef<HTMLTextAreaElement>(null);
  const [mentioning, setMentioning] = useState(false);
  // The text up to the cursor, or to the start of a selection. Empty while the field isn't
  // mounted.
  const beforeCursor = () => box.current?.value.slice(0, box.current.selectionStart) ?? '';

  // Puts an input's label into the prompt, from a chip at the cursor or from the menu in place of
  // the unfinished mention. In both cases selected text is replaced.
  function insert(input: CanvasNode, replacesMention: boolean): void {
    const field = box.current;
    if (!field) return;
    // Focus comes before the change, so that `onFocus` has called `editor.beginTyping` by the time
    // `editor.type` runs.
    field.focus();
    const start = replacesMention ? Math.max(0, beforeCursor().lastIndexOf('@')) : field.selectionStart;
    field.setRangeText(`@${labelOf(node, input)}`, start, field.selectionEnd, 'end');
    // `setRangeText` fires no input event, so the editor has to be told here.
    editor.type(node.id, { prompt: field.value });
    setMentioning(false);
  }

  function chip(input: CanvasNode): VNode {
    // A picture without a URL gets the icon of its type, as do inputs of other types.
    const picture = input.type === 'image' && store.mediaURL(input);
    const described = `插入引用：${input.name}`;
    return (
      <button
        key={input.id}
        type="button"
        class="ref"
        title={described}
        aria-label={described}
        onClick={() => host.run(() => insert(input, false))}
      >
        {picture ? <img src={picture} alt="" draggable={false} /> : <Icon name={TYPE_ICONS[input.type]} />}
        {labelOf(node, input)}
      </button>
    );
  }

  // While an input method is composing, Escape belongs to it and must not close the field.
  // Otherwise the event is stopped so that handlers further up don't act on the same key press.
  // The blur also saves the board through `onBlur`.
  function leaveOnEscape(event: KeyboardEvent): void {
    if (event.key !== 'Escape' || event.isComposing) return;
    event.stopPropagation();
    box.current?.blur();
    setMentioning(false);
    onEditing(false);
  }

  return (
    <>
      <div id="inspectorRefs">
        <span class="label">参考素材</span>
        {inputs.map(chip)}
        <button
          type="button"
          class="ref"
          data-action="node-references"
          title="上传参考素材并连接到当前节点"
          aria-label="上传参考素材并连接到当前节点"
        >
          ＋
        </button>
      </div>
      <textarea
        ref={box}
        id="nodePrompt"
        class="input"
        rows={3}
        aria-label="提示词"
        placeholder={`描述要生成的${KINDS[modeOf(node)]}内容，输入 @ 引用已连接素材`}
        value={node.prompt ?? ''}
        onFocus={() => {
          editor.beginTyping();
          onEditing(true);
        }}
        onInput={event => {
          editor.type(node.id, { prompt: event.currentTarget.value });
          setMentioning(OPEN_MENTION.test(beforeCursor()));
        }}
        onKeyDown={leaveOnEscape}
        onBlur={() => store.saveQuietly()}
      />
      <div id="promptMentions" hidden={!mentioning || !inputs.length}>
        {inputs.map(input => (
          <Button key={input.id} size="s" title={input.name} onClick={() => host.run(() => insert(input, true))}>
            @{labelOf(node, input)}
          </Button>
        ))}
      </div>
    </>
  );
}

/**
 * The parent keys this component by card and mode, so another card or mode starts with a fresh
 * `editing` state. Buttons with `data-action` have no handler here: their names are those in the
 * `actions` table of the panels, which works on the selected card.
 */
export function Inspector(props: InspectorProps): VNode {
  const { host, catalogs, node, position } = props;
  const mode = modeOf(node);
  const generates = mode === 'image' || mode === 'video';
  const panel = useRef<HTMLElement>(null);
  const [editing, setEditing] = useState(false);
  // Entering or leaving the enlarged prompt changes the panel's class and can change its size. A
  // layout effect places it before the browser paints, so it isn't seen in the old place.
  useLayoutEffect(position, [editing]);

  // Runs once per mount and so keeps the first `position` it was given. That works because the
  // parent passes the same function on every render.
  useEffect(() => {
    // Leaves the enlarged prompt when the pointer or the keyboard focus goes outside the panel.
    // The listeners capture, so they hear the event even if an element stops it from bubbling.
    const leave = ({ target }: Event) => target instanceof Node && !panel.current?.contains(target) && setEditing(false);
    const listening = new AbortController();
    for (const name of ['pointerdown', 'focusin'])
      document.addEventListener(name, leave, { capture: true, signal: listening.signal });
    // Wait for the next frame, because placing the panel may change the size that is being reported.
    const observer = new ResizeObserver(() => requestAnimationFrame(position));
    if (panel.current) observer.observe(panel.current);
    // The listeners are on the document and would outlive the panel, so they are removed with it.
    return () => {
      listening.abort();
      observer.disconnect();
    };
  }, []);

  function control(id: string, label: string, { value, options, disabled }: Choice): VNode {
    // An option without `sets`, such as a saved value that is no longer offered, passes an empty
    // patch.
    const choose = (chosen: string) => host.editor.set(node, options.find(option => option.value === chosen)?.sets ?? {});
    return (
      <Field key={id} label={label}>
        <Select id={id} value={value} options={options} disabled={disabled} onChange={choose} />
      </Field>
    );
  }

  const button = generationButton(node, catalogs, host.jobs.isGenerating(node));
  const retry = retryOf(node, catalogs);
  const note = generationNote(node, catalogs, host.jobs.state(node));
  // Both loaders set their state to "loading" before they first wait, so this redraw shows it at
  // once. The catalogs ask for another redraw when the load ends.
  const readAgain = () => {
    void retry?.();
    host.redraw();
  };
  return (
    <section
      ref={panel}
      id="nodeInspector"
      class={editing ? 'inspector prompt-editing' : 'inspector'}
      aria-labelledby="inspectorTitle"
    >
      <header>
        <span id="inspectorTitle">{node.type === 'config' ? '组装提示词' : `${KINDS[node.type]} · 创作设置`}</span>
        <Button
          id="shrinkNodePrompt"
          kind="quiet"
          size="s"
          aria-label="缩小提示词输入框"
          hidden={!editing}
          onClick={() => setEditing(false)}
        >
          缩小
        </Button>
        <IconButton data-action="close-inspector" size="s" icon="x" label="收起节点编辑" />
      </header>
      <Prompt {...props} onEditing={setEditing} />
      <div class="settings">
        {control('nodeModel', '选择模型', modelChoice(node, catalogs))}
        {mode === 'image' && control('nodeResolution', '图片清晰度', tierChoice(node, catalogs))}
        {mode === 'video' && control('nodeDuration', '时长', durationChoice(node, catalogs))}
        {generates && control('nodeRatio', '画面比例', ratioChoice(node, catalogs))}
        {mode !== 'text' && control('nodeCount', '生成数量', countChoice(node))}
      </div>
      <footer class="row">
        {retry && note ? (
          <button type="button" id="generationNote" class="hint" onClick={readAgain}>
            {note}
          </button>
        ) : (
          <span id="generationNote" class="hint">
            {note}
          </span>
        )}
        <Button data-action="copy-prompt" kind="quiet" class="end">
          复制提示词
        </Button>
        {generates && (
          <Button
            id={mode === 'video' ? 'generateCanvasVideo' : 'generateCanvasImage'}
            data-action={`generate-${mode}`}
            kind="primary"
            disabled={button.disabled}
          >
            {button.label}
          </Button>
        )}
      </footer>
    </section>
  );
}
