// The small pieces that the views of this page have in common.
import type { ComponentChildren, ComponentProps, VNode } from 'preact';
import { useCallback, useLayoutEffect, useReducer, useRef } from 'preact/hooks';
import { Button, type ButtonProps } from '../../kit/design/button.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { Tabs } from '../../kit/design/tabs.tsx';
import type { Layout } from '../page/layout.ts';
import type { EditingPage } from '../page/page.ts';
import { type EditRoute, routeAddress } from '../page/router.ts';
import { useStill } from './stills.ts';

export interface PageProps {
  page: EditingPage;
}

/**
 * Counts in units of 1024 × 1024 bytes and keeps one decimal: 1,572,864 bytes give "1.5 MB", and a
 * file of 10,000 bytes shows as "0.0 MB".
 */
export const megabytes = (bytes: number): string => `${(bytes / 1024 ** 2).toFixed(1)} MB`;

/** Redraws the calling component after each reported change for which `matters` returns true. */
export function useRedraw(subscribe: (listener: () => void) => () => void, matters = () => true): void {
  // The count is never read. It exists because a state that differs from the last one is what
  // makes Preact render the component again.
  const [, redraw] = useReducer<number, void>(count => count + 1, 0);
  const asks = useRef(matters);
  // Stored anew at every render, so that the listener, which is subscribed just once, asks the
  // newest `matters` with the values of the latest render in its closure.
  asks.current = matters;
  // `subscribe` must stay the same function between renders, or the effect would unsubscribe and
  // subscribe again after each of them. The function it returns serves as the cleanup when the
  // component goes away.
  useLayoutEffect(() => subscribe(() => asks.current() && redraw()), [subscribe]);
}

/** Redraws the calling component when the preview's position changes. During playback, this happens on every frame. */
export function useRedrawOnPosition(preview: EditingPage['preview'], matters?: () => boolean): void {
  // Keeps one function per preview, which is what the effect in `useRedraw` depends on. An inline
  // arrow there would renew the subscription at every redraw, so on every frame of playback.
  const subscribe = useCallback((listener: () => void) => preview.onPosition(listener), [preview]);
  useRedraw(subscribe, matters);
}

export interface Tool {
  name: string;
  label: string;
  class?: string;
  content: ComponentChildren;
}

/** A tab list and its panes. Hidden panes stay in the page, so that typed text isn't lost and `layout.reveal` can show them. */
export function Tools({ layout, label, tools }: { layout: Layout; label: string; tools: Tool[] }): VNode {
  // The layout remembers the chosen tab under the label, so two tab lists with the same label
  // would share their choice. Until something is chosen, the first tool is shown.
  const shown = layout.tabOf(label) ?? tools[0]?.name ?? '';
  const choices = tools.map(tool => ({ value: tool.name, label: tool.label }));
  return (
    <>
      <Tabs label={label} value={shown} choices={choices} onChange={name => layout.select(label, name)} />
      {tools.map(tool => (
        <div
          key={tool.name}
          class={`pane ${tool.class ?? ''}`}
          role="tabpanel"
          aria-label={tool.label}
          data-edit-dock={label}
          data-edit-tool={tool.name}
          hidden={tool.name !== shown}
        >
          {tool.content}
        </div>
      ))}
    </>
  );
}

export function RouteLink({ to, ...native }: { to: EditRoute } & ComponentProps<'a'> & { role?: never }): VNode {
  // The address and the route attribute come after the spread, so a caller's own `href` can't
  // replace the one made from `to`.
  return <a {...native} href={routeAddress(to)} data-edit-route={to} />;
}

type StepLink = [route: EditRoute, text: string];

/**
 * `isNextStep` changes nothing but the look of the last link. The link works either way, so it
 * must not be relied on to hold the user back.
 */
export function StepLinks({
  before,
  next,
  isNextStep = false,
}: {
  before?: StepLink;
  next: StepLink;
  isNextStep?: boolean;
}): VNode {
  return (
    <nav class="onward">
      <RouteLink to="home" class="btn quiet">
        ← 返回剪辑入口
      </RouteLink>
      {before && (
        <RouteLink to={before[0]} class="btn quiet">
          {before[1]}
        </RouteLink>
      )}
      <RouteLink to={next[0]} class={isNextStep ? 'btn primary' : 'btn'}>
        {next[1]}
      </RouteLink>
    </nav>
  );
}

export function Heading({ title, tag }: { title: string; tag?: string }): VNode {
  return (
    <header class="row">
      <h3>{title}</h3>
      {tag && <span class="hint">{tag}</span>}
    </header>
  );
}

export function Usage({ children }: { children: ComponentChildren }): VNode {
  return (
    <details class="fold usage">
      <summary>
        <Icon name="chevron-right" class="turns" />
        使用说明
      </summary>
      {children}
    </details>
  );
}

/**
 * `title` is taken out of the native attributes, or the browser would show it as a tooltip. A
 * `class` passed by the caller replaces "fold" instead of adding to it, because the spread comes
 * later.
 */
export function Fold({ title, tag, children, ...native }: { title: string; tag: string } & ComponentProps<'details'>): VNode {
  return (
    <details class="fold" {...native}>
      <summary>
        <Icon name="chevron-right" class="turns" />
        <h3>{title}</h3>
        <span class="hint">{tag}</span>
      </summary>
      {children}
    </details>
  );
}

/**
 * An empty text hides the paragraph but leaves it in the page, so its id can be referred to
 * whether or not there is something to warn about.
 */
export function Warning({ id, text }: { id?: string; text: string }): VNode {
  return (
    <p class="warns" id={id} hidden={!text}>
      <Icon name="triangle-alert" />
      {text}
    </p>
  );
}

/**
 * The frame is drawn even while `useStill` has no address yet, and the image joins it once the
 * picture is made.
 */
export function Still({ file, at }: { file: Blob | undefined; at: number }): VNode {
  const address = useStill(file, at);
  return <span class="picture">{address && <img src={address} alt="" />}</span>;
}

/** Shows an element that another part of the page creates and changes, such as a player. */
export function Mounted({ element }: { element: HTMLElement }): VNode {
  const place = useRef<HTMLDivElement>(null);
  // Appending moves the element, as a DOM node has one parent: mounting it in a second place takes
  // it out of the first. The element isn't created or destroyed here, so its state outlives this
  // component.
  useLayoutEffect(() => place.current?.append(element), [element]);
  return <div class="mount" ref={place} />;
}

interface FileButtonProps extends ButtonProps {
  fieldId: string;
  accept: string;
  multiple?: boolean;
  onFiles(files: [File, ...File[]]): void;
}

/**
 * The visible button passes its click on to a hidden file input, which opens the browser's file
 * dialog. Both share `disabled`, so the field is blocked along with the button.
 */
export function FileButton({ fieldId, accept, multiple, onFiles, ...button }: FileButtonProps): VNode {
  const field = useRef<HTMLInputElement>(null);
  const take = ({ currentTarget }: { currentTarget: HTMLInputElement }) => {
    // Copies the files into variables first, because emptying the field below also empties its
    // list.
    const [first, ...more] = currentTarget.files ?? [];
    // Empty the field, or the user couldn't pick the same file again.
    currentTarget.value = '';
    // An empty choice calls nothing, which keeps the promise of the `onFiles` type that there is
    // at least one file.
    if (first) onFiles([first, ...more]);
  };
  return (
    <>
      <Button {...button} onClick={() => field.current?.click()} />
      <input
        ref={field}
        id={fieldId}
        type="file"
        accept={accept}
        multiple={multiple}
        disabled={button.disabled}
        hidden
        onChange={take}
      />
    </>
  );
}

interface SliderProps {
  id: string;
  label: string;
  min?: number;
  max: number;
  step?: number;
  value: number;
  disabled: boolean;
  class?: string;
  onInput(value: number): void;
}

export function Slider({ label, min = 0, class: look = 'slider', onInput, ...native }: SliderProps): VNode {
  // The share of the track left of the thumb, for the style sheet: from 10 to 30, a value of 15
  // gives 100 × 5 / 20 = 25%. If the range is empty, as with a project of length 0, it is 0 and
  // nothing is divided by zero.
  const filled = native.max > min ? (100 * (native.value - min)) / (native.max - min) : 0;
  // The browser clamps a range input to the limits in force when its value is set, so `value` is
  // split off and passed after them. Under the default maximum of 100, a value of 250 would become
  // 100.
  const { value, ...limits } = native;
  return (
    <input
      type="range"
      class={look}
      aria-label={label}
      min={min}
      {...limits}
      value={value}
      style={{ '--filled': `${filled}%` }}
      onInput={event => onInput(event.currentTarget.valueAsNumber)}
    />
  );
}
