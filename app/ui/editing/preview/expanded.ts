// Shows the viewer in full screen or, if the browser refuses that, over the whole window.
import { messageOf } from '../../../rules/failure.ts';
import type { EditingHost } from '../host.ts';
import { clamp } from '../plan/values.ts';
import type { PreviewPlayer } from './player.ts';

const EXPAND_BUTTON = 'autoEditExpandPreview';
/**
 * Tab moves through these ids in this order and wraps around; Shift+Tab goes the other way.
 */
const TAB_ORDER = ['autoEditExpandedPlay', 'autoEditExpandedSeek', EXPAND_BUTTON];

export function createExpandedPreview(host: EditingHost, preview: PreviewPlayer) {
  const { timeline, source } = preview;
  let viewer: HTMLElement | null = null;
  /** Counts openings and closings, so that the answer to an older request is ignored. */
  let previewRequest = 0;
  // True while the viewer covers the window because full screen was refused.
  // `document.fullscreenElement` can't tell this, so it is kept here.
  let previewFallback = false;
  // Kept outside the closing call because full screen ends later, and only the `fullscreenchange`
  // event then moves the focus.
  let previewRestoreFocus = true;
  let previewOpening = false;
  let wasExpanded = false;

  const isFullScreen = () => viewer !== null && document.fullscreenElement === viewer;
  const previewIsExpanded = () => isFullScreen() || previewFallback;
  const showsProject = () => timeline.effects || preview.hasFrameTransform();
  const isPlaying = () => timeline.playing || !source.paused;
  const isBusy = () => host.locked() || timeline.loading;

  function leaveFullScreen(): void {
    if (isFullScreen()) document.exitFullscreen().catch(() => {});
  }

  // Brings the page in line with the real state, so it can run at any time and more than once. The
  // attributes are written on every call, which lets a newly attached viewer get them too. Focus
  // and redraw follow only when the state has changed.
  function syncExpandedPreview(): void {
    const isExpanded = previewIsExpanded();
    document.body.dataset.editPreviewExpanded = String(isExpanded);
    if (viewer) {
      viewer.dataset.expanded = String(isExpanded);
      viewer.role = isExpanded ? 'dialog' : null;
      viewer.ariaModal = isExpanded ? 'true' : null;
    }
    if (isExpanded === wasExpanded) return;
    // Set before the redraw, so that a call made during it finds nothing left to change.
    wasExpanded = isExpanded;
    if (isExpanded || previewRestoreFocus) document.getElementById(EXPAND_BUTTON)?.focus({ preventScroll: true });
    host.render();
  }

  // The fallback view closes at once. Full screen is still active when the sync below runs, so the
  // `fullscreenchange` event completes that case. Raising the counter also cancels an opening that
  // is still waiting.
  function closeExpandedPreview(restoreFocus = true): void {
    previewRequest++;
    previewFallback = false;
    previewRestoreFocus = restoreFocus;
    leaveFullScreen();
    syncExpandedPreview();
  }

  async function toggleExpandedPreview(): Promise<void> {
    if (previewIsExpanded()) return closeExpandedPreview();
    if (!viewer || host.locked() || !host.state.clips.length || previewOpening) return;
    const request = ++previewRequest;
    previewRestoreFocus = true;
    previewOpening = true;
    try {
      await viewer.requestFullscreen();
    } catch {
      if (request === previewRequest) previewFallback = true;
    }
    previewOpening = false;
    // The viewer was closed while the browser was still deciding. If full screen was granted after
    // all, it is left again.
    if (request !== previewRequest) leaveFullScreen();
    syncExpandedPreview();
  }

  function toggleExpandedPlayback(): void {
    if (isBusy()) return;
    if (isPlaying()) preview.pause();
    else if (showsProject()) preview.play();
    else {
      if (source.ended) source.currentTime = 0;
      source.play().catch(error => host.message(`预览播放失败：${messageOf(error)}`, true));
    }
  }

  function seek(seconds: number): void {
    if (host.locked()) return;
    if (showsProject()) preview.dragTo(seconds);
    else source.currentTime = seconds;
  }

  /** What the controls of the expanded viewer show. */
  function controls() {
    const isProject = showsProject();
    const total = isProject ? preview.duration() : (preview.clip?.duration ?? 0);
    return {
      total,
      position: clamp(isProject ? timeline.position : source.currentTime || 0, 0, total),
      playing: isPlaying(),
      playDisabled: isBusy() || total === 0,
      // The slider stays enabled while the chosen frame loads, because disabling it would end the user's drag.
      seekDisabled: host.locked() || total === 0,
      expandDisabled: !previewIsExpanded() && (host.locked() || !host.state.clips.length),
    };
  }

  // Disabled or absent controls are skipped. With all three enabled, Tab on the last one looks up
  // index 3, finds nothing and takes index 0. If the focus is elsewhere, `indexOf` gives -1, and
  // -1 + 1 also leads to the first one.
  function keepFocusInside(event: KeyboardEvent): void {
    const enabled = TAB_ORDER.flatMap(id => document.querySelector<HTMLElement>(`#${id}:enabled`) ?? []);
    if (event.shiftKey) enabled.reverse();
    const next = enabled[enabled.indexOf(document.activeElement as HTMLElement) + 1] ?? enabled[0];
    event.preventDefault();
    next?.focus();
  }

  document.addEventListener('fullscreenchange', syncExpandedPreview);
  document.addEventListener('keydown', event => {
    if (!previewIsExpanded()) return;
    if (event.key === 'Tab') keepFocusInside(event);
    if (event.key !== 'Escape') return;
    event.preventDefault();
    closeExpandedPreview();
  });

  /** Called by the view with its viewer element, or with null when the element is removed. */
  function attach(element: HTMLElement | null): void {
    viewer = element;
    // Without an element there is nothing to mark, so the state stays as it is until the next
    // viewer arrives.
    if (element) syncExpandedPreview();
  }

  return { attach, previewIsExpanded, toggleExpandedPreview, closeExpandedPreview, toggleExpandedPlayback, seek, controls };
}
