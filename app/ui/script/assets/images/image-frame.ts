// Keeps the image page in a frame. That page runs, records and saves the image jobs; the studio only calls it.
import type { DaveduImageComposer, StudioImageResult, StudioImageScope } from '../../../kit/contracts/image.ts';
import { embedded, windowOfFrame } from '../../../kit/frames.ts';
import { studioSettings } from '../../core/settings.ts';
import { type AssetHost, requireDraft } from '../host.ts';

const READY_WITHIN_MS = 15_000;
const MIN_FRAME_HEIGHT = 120;

/** The newest result of each job key. */
export type Results = ReadonlyMap<string | undefined, StudioImageResult>;

export interface ImageFrame {
  /** Contains the frame once the frame exists. Don't move this element within the page: the frame would load again. */
  readonly holder: HTMLElement;
  readonly started: boolean;
  /** The page's bridge, when it is ready for this account and project. */
  bridge(): DaveduImageComposer | undefined;
  /** Loads the page when needed and waits until it is ready. */
  composer(): Promise<DaveduImageComposer>;
  /** Reads the current results from the page. Empty while the page isn't loaded. */
  results(): Results;
  close(): void;
}

export interface Scopes {
  scope(): StudioImageScope;
  /** Throws when the draft must not be changed now, or no longer belongs to the scope. */
  guard(scope: StudioImageScope): void;
}

export function createImageFrame(host: AssetHost, { scope, guard }: Scopes): ImageFrame {
  const holder = document.createElement('div');
  let frame: HTMLIFrameElement | undefined;
  let waiting: Promise<DaveduImageComposer> | undefined;
  let layoutPass = 0;

  const page = () => (frame ? windowOfFrame(frame) : null);
  const pageRoot = () => page()?.document.querySelector('.image-app');
  const sizes = new ResizeObserver(scheduleLayout);
  const themes = new MutationObserver(copyTheme);

  /** Makes the frame as high as its content, so that only the dialog scrolls. */
  function scheduleLayout(): void {
    layoutPass ||= requestAnimationFrame(() => {
      layoutPass = 0;
      const root = pageRoot();
      if (!frame?.checkVisibility() || !root) return;
      const height = Math.max(MIN_FRAME_HEIGHT, Math.ceil(root.getBoundingClientRect().bottom + (page()?.scrollY ?? 0) + 2));
      if (Math.abs(height - frame.offsetHeight) > 1) frame.style.height = `${height}px`;
    });
  }

  function copyTheme(): void {
    page()?.document.documentElement.setAttribute('data-theme', document.documentElement.dataset.theme || 'mono');
  }

  function watchSizes(): void {
    sizes.disconnect();
    for (const element of [frame, pageRoot()]) if (element) sizes.observe(element);
  }

  function createFrame(): void {
    frame = document.createElement('iframe');
    frame.title = '图片生成模型与参数';
    frame.className = 'studio-image-frame';
    frame.src = `/image.html?project=${encodeURIComponent(host.projectId)}&studioEmbed=1`;
    frame.addEventListener('load', () => {
      const loaded = page();
      if (loaded) host.observeOptions(loaded.document);
      copyTheme();
      watchSizes();
    });
    themes.observe(document.documentElement, { attributeFilter: ['data-theme'] });
    holder.replaceChildren(frame);
  }

  function bridge(): DaveduImageComposer | undefined {
    const offered = page()?.DaveduImageComposer;
    const context = offered?.context();
    return context?.ready && context.owner === host.owner() && context.projectId === host.projectId ? offered : undefined;
  }

  function synchronised(ready: DaveduImageComposer): DaveduImageComposer {
    ready.openStudioDocument(scope());
    ready.studioOptions(studioSettings(requireDraft(host)).ratio);
    return ready;
  }

  async function waitForPage(): Promise<DaveduImageComposer> {
    const began = scope();
    if (!frame) createFrame();
    // Errors can be ignored here: the page then doesn't get ready, and the wait below reports that.
    else
      page()
        ?.DaveduImageComposer?.refreshStudioState()
        .catch(() => undefined);
    const checkedFrame = () => {
      guard(began);
      return frame;
    };
    const ready = await embedded(checkedFrame, bridge, { ms: READY_WITHIN_MS, late: '生图设置尚未就绪，请刷新状态后重试' });
    watchSizes();
    return synchronised(ready);
  }

  return {
    holder,
    get started() {
      return !!frame;
    },
    bridge,
    async composer() {
      scheduleLayout();
      const ready = bridge();
      if (ready) return synchronised(ready);
      waiting ??= waitForPage().finally(() => {
        waiting = undefined;
      });
      return waiting;
    },
    results() {
      const offered = page()?.DaveduImageComposer;
      const now = scope();
      // Tells the page which draft's finished pictures to save. Needed on each call, because a reload makes the page forget it.
      offered?.openStudioDocument(now);
      return new Map(offered?.studioResults(now.documentId).map(result => [result.key, result]));
    },
    close() {
      sizes.disconnect();
      themes.disconnect();
      cancelAnimationFrame(layoutPass);
      frame?.remove();
    },
  };
}
