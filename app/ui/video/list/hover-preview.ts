// A small silent player, shown over the page while the mouse rests on a card's video. At most one is open at a time.
import './hover-preview.css';
import { onPageEvent } from '../../../rules/events.ts';
import { taskPlaybackUrl } from '../../../rules/playback.ts';
import { savedVideoUrl } from '../../../rules/task-presentation.ts';
import { unload } from '../../kit/media/media.ts';
import { authState } from '../account/state.ts';
import { taskManualDownloadRecord } from '../downloads/records.ts';
import { taskSelectionKey } from '../tasks/keys.ts';
import { taskInCurrentProject } from '../tasks/project-scope.ts';
import type { VideoTaskRecord } from '../tasks/record.ts';
import { readCardContext, isSavedAutomatically } from './status.ts';

interface HoverState {
  /** Identifies the video. The preview closes when the key changes. */
  key: string;
  /** Empty while nothing can be played yet. */
  src: string;
  /** Shown while there is no `src`. */
  message: string;
  /** Width divided by height. Used until the video's own ratio is known. */
  ratio: number;
}

interface TaskVideoHover {
  /**
   * Takes a function instead of a state, because the state is read again and again while the
   * preview is open.
   */
  bind(button: HTMLElement, getState: () => HoverState | null): void;
  close(): void;
}

/**
 * A pointer that leaves sooner cancels the timer, so moving across the cards opens nothing.
 */
const HOVER_DELAY_MS = 220;
const WATCH_MS = 250;
const SLOW_MS = 10_000;
const MAX_SIZE_PX = 460;
const MARGIN = 12;
const NOTE_HEIGHT = 44;

function isVisible(element: HTMLElement): boolean {
  // An element that isn't laid out, for example under a hidden parent, has no client rectangles.
  if (!element.isConnected || document.hidden || !element.getClientRects().length) return false;
  const { left, right, top, bottom } = element.getBoundingClientRect();
  return right > 0 && bottom > 0 && left < innerWidth && top < innerHeight;
}

/**
 * If the range is inverted in a tiny window, the lower bound wins: between(50, 12, -8) gives 12.
 */
const between = (value: number, low: number, high: number) => Math.max(low, Math.min(value, high));

/**
 * Shows one video for one key. It never removes itself but calls end(), so that its owner forgets
 * it and then calls remove(), which stops the timers and the observer.
 */
class Preview {
  private readonly panel = document.createElement('div');
  private readonly video = document.createElement('video');
  private readonly note = document.createElement('p');
  private readonly watching: ReturnType<typeof setInterval>;
  /**
   * Closes the preview as soon as the button is removed or hidden, without waiting for the next
   * periodic check.
   */
  private readonly changes = new MutationObserver(() => {
    if (!isVisible(this.button)) this.end();
  });
  private slow?: ReturnType<typeof setTimeout>;
  private src = '';

  constructor(
    private readonly button: HTMLElement,
    private readonly getState: () => HoverState | null,
    private readonly state: HoverState,
    private readonly end: () => void,
  ) {
    const { panel, video, note } = this;
    panel.className = 'task-video-hover';
    panel.ariaHidden = 'true';
    // Browsers generally let a video start without a click only if it is muted.
    Object.assign(video, { muted: true, defaultMuted: true, playsInline: true, loop: true, preload: 'none' });
    video.poster = button.querySelector('video')?.poster || button.querySelector('img')?.currentSrc || '';
    panel.append(video, note);
    video.addEventListener('loadedmetadata', () => this.place());
    video.addEventListener('playing', () => this.say('静音预览 · 点击打开大视频'));
    // Without a source there is nothing to report; emptying the player may also raise an error
    // event.
    video.addEventListener('error', () => this.src && this.say('暂时无法播放 · 点击打开大视频'));
    document.body.append(panel);
    this.changes.observe(document.body, { childList: true, subtree: true, attributeFilter: ['hidden'] });
    this.place();
    this.watching = setInterval(() => this.update(), WATCH_MS);
    requestAnimationFrame(() => panel.classList.add('shown'));
  }

  private say(text: string): void {
    clearTimeout(this.slow);
    this.note.textContent = text;
  }

  private place(): void {
    const { panel, video, button, state } = this;
    // Before the metadata arrives this is 0 / 0, which is NaN and fails the test below. An unknown
    // ratio in the state fails in the same way, which leaves 16:9.
    const own = video.videoWidth / video.videoHeight;
    const ratio = own > 0 ? own : state.ratio > 0 ? state.ratio : 16 / 9;
    // In a window of 1280 by 720, a 16:9 video becomes 460 wide and about 259 high, and a 9:16
    // video about 259 wide and 460 high.
    const width = Math.min(MAX_SIZE_PX, innerWidth - 2 * MARGIN, Math.min(MAX_SIZE_PX, innerHeight - 64) * ratio);
    const height = width / ratio;
    const place = button.getBoundingClientRect();
    // The right edges of panel and button are aligned, then the panel is pushed back into the
    // window.
    const left = between(place.right - width, MARGIN, innerWidth - width - MARGIN);
    const top = between(place.top + place.height / 2 - height / 2, MARGIN, innerHeight - height - NOTE_HEIGHT);
    Object.assign(panel.style, { width: `${width}px`, left: `${left}px`, top: `${top}px` });
    video.style.height = `${height}px`;
  }

  /**
   * Runs once after opening and then at every tick. A null state has no key, so it closes the
   * preview just as another video does. A new source under the same key is loaded in place.
   */
  update(): void {
    const state = isVisible(this.button) ? this.getState() : null;
    if (state?.key !== this.state.key) this.end();
    else if (state.src !== this.src || !state.src) this.show(state);
  }

  private show({ src, message }: HoverState): void {
    if (this.src) unload(this.video);
    this.src = src;
    this.say(src ? '正在加载预览…' : message || '点击打开大视频');
    if (!src) return;
    // Must follow say(), which cancels this timer. The next text, such as the one for "playing",
    // cancels it again.
    this.slow = setTimeout(() => this.say('预览加载较慢 · 点击打开大视频'), SLOW_MS);
    this.video.src = src;
    // play() also rejects when the source is changed or removed while loading. Only a refusal by
    // the browser calls for a click.
    this.video.play().catch((error: unknown) => {
      if (error instanceof DOMException && error.name === 'NotAllowedError') this.say('点击打开大视频播放');
    });
  }

  remove(): void {
    clearInterval(this.watching);
    clearTimeout(this.slow);
    this.changes.disconnect();
    // Emptied before unloading, so the error listener stays quiet.
    this.src = '';
    unload(this.video);
    this.panel.remove();
  }
}

export function createTaskVideoHover(): TaskVideoHover {
  let open: Preview | null = null;
  let waiting: ReturnType<typeof setTimeout> | undefined;

  const close = () => {
    clearTimeout(waiting);
    const closing = open;
    // Forgotten before it is removed, so a nested close() finds nothing to remove twice.
    open = null;
    closing?.remove();
  };
  const show = (button: HTMLElement, getState: () => HoverState | null) => {
    // Read after the delay, since the button may have gone or the task may have changed by then.
    const state = isVisible(button) ? getState() : null;
    if (!state) return;
    // Must be assigned before update(), which may close at once: close() can only remove the
    // preview that is stored here.
    open = new Preview(button, getState, state, close);
    open.update();
  };

  for (const name of ['resize', 'blur', 'pagehide']) window.addEventListener(name, close);
  // Scroll events of inner elements don't bubble to the document, but capturing catches them.
  document.addEventListener('scroll', close, { capture: true, passive: true });
  document.addEventListener('pointerdown', close, true);
  document.addEventListener('visibilitychange', close);
  document.addEventListener('keydown', event => event.key === 'Escape' && close(), true);
  for (const name of ['workspace:session-end', 'davedu:project-change'] as const) onPageEvent(window, name, close);
  onPageEvent(window, 'workspace:visibility', ({ active }) => {
    if (!active) close();
  });

  return {
    close,
    bind(button, getState) {
      // A second call for the same element is ignored, so the first getState stays in use.
      if (button.dataset.hoverPreviewBound) return;
      button.dataset.hoverPreviewBound = 'true';
      button.addEventListener('pointerenter', ({ pointerType }) => {
        // Touch never opens a preview. A pointer of unknown type does so only if some input device
        // can hover.
        const rests = pointerType === 'mouse' || pointerType === 'pen';
        if (pointerType === 'touch' || !(rests || matchMedia('(any-hover: hover)').matches)) return;
        close();
        waiting = setTimeout(() => show(button, getState), HOVER_DELAY_MS);
      });
      for (const name of ['pointerleave', 'blur']) button.addEventListener(name, close);
    },
  };
}

// ---- The cards' videos

function hoverState(task: VideoTaskRecord, user: string | undefined): HoverState | null {
  // After a change of account or project the state is null, which closes an open preview at its
  // next check.
  if (!authState.authenticated || authState.user?.username !== user || !taskInCurrentProject(task)) return null;
  const context = readCardContext();
  const isLoading = taskManualDownloadRecord(task).state === 'downloading';
  const isComing = isSavedAutomatically(task, context) && !savedVideoUrl(task, context.services);
  // "16:9" gives 16 and 9. A missing or non-numeric ratio ends as NaN, and the preview then uses
  // its default.
  const [width = Number.NaN, height = Number.NaN] = (task.options.video_aspect_ratio ?? '').split(':').map(Number);
  const isSaving = isLoading || task.localResult?.state === 'saving' || task.localResult?.state === 'queued';
  // The key includes the selected version, so choosing another one closes the preview. The source
  // stays empty while a file is being downloaded or is still to be saved automatically.
  return {
    key: [user, taskSelectionKey(task), task.selectedVersionId ?? ''].join(':'),
    ratio: width / height,
    src: isLoading || isComing ? '' : taskPlaybackUrl(task),
    message: isSaving ? '视频正在保存 · 完成后自动播放' : '点击打开大视频预览',
  };
}

let hover: TaskVideoHover | undefined;

export const taskVideoHover = {
  bind(button: HTMLElement | null, task: VideoTaskRecord): void {
    // Remembered when the card is bound, so that a later user of the page doesn't see this user's
    // video.
    const user = authState.user?.username;
    // Created at the first binding, so the listeners on the page are added only once.
    hover ??= createTaskVideoHover();
    if (button) hover.bind(button, () => hoverState(task, user));
  },
  close: (): void => hover?.close(),
};
