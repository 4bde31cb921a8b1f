// Puts the image page into its document and connects it to the window's events and timers.
import './image.css';
import { render } from 'preact';
import { onPageEvent } from '../../rules/events.ts';
import { storedKeys } from '../../rules/stored-keys.ts';
import type { DaveduImageComposer } from '../kit/contracts/image.ts';
import { installSecondaryChrome } from '../kit/page/page-chrome.tsx';
import { isDiscarding, allowPageUpdateWhen, onRestart } from '../kit/page/restart.ts';
import { onViewChange, poll } from '../kit/page/visible.ts';
import { installProjects } from '../kit/projects/index.ts';
import { publish } from '../kit/publish.ts';
import { stored } from '../kit/stored.ts';
import { ComposerView, EmbeddedView } from './composer/view.tsx';
import { IDS } from './gallery/elements.ts';
import { galleryView } from './gallery/view.tsx';
import { createImagePage, type ImagePage } from './page.ts';
import { createStudioBridge } from './studio-bridge.ts';

/** The page gets the focus when it opens. Ignore focus events for this long: the account is already loading. */
const OPENING_MS = 1000;
/**
 * The gallery is redrawn each minute, saving is retried every ten seconds, and the settings are
 * polled every thirty.
 */
const EVERY = { expiryMs: 60_000, savesMs: 10_000, configMs: 30_000 };

/**
 * Fails at once with the missing id, rather than later with a null somewhere in the drawing code.
 */
export function pageElement(id: string): HTMLElement {
  const found = document.getElementById(id);
  if (!found) throw new Error(`The page has no element ${id}.`);
  return found;
}

/**
 * Coming back online, getting the focus and becoming visible all load the account again, since the
 * sign-in may have changed in the meantime.
 */
function listen(page: ImagePage): void {
  const { session, results, account, savedAssets, settings, composer } = page;
  const load = () => void account.loadAccount();
  window.addEventListener('online', load);
  // A focus event 400 ms after the page began to load is ignored, and one after 1500 ms loads the
  // account.
  window.addEventListener('focus', () => performance.now() > OPENING_MS && load());
  onViewChange(shown => shown && load());
  // When the user has chosen to discard, saving here would bring the discarded draft back.
  window.addEventListener('pagehide', () => isDiscarding() || composer.saveImageProjectDraft());
  onPageEvent(window, 'workspace:session-end', () => account.endSession());
  // Events that name another account are ignored. The owner is read when the event arrives,
  // because it changes with the sign-in.
  onPageEvent(window, 'davedu:project-change', ({ owner }) => owner === session.owner && page.projectChanged());
  onPageEvent(window, 'workflow:image-api-settings', ({ owner }) => owner === session.owner && void settings.loadImageConfig());
  for (const key of [storedKeys.libraryChanged, storedKeys.assetLibraryFallback])
    stored(key).onChange(() => void savedAssets.syncSavedAssets());
  // Browsers send this event only to the other windows of the same origin, so it reports deletions
  // made elsewhere.
  window.addEventListener(
    'storage',
    ({ key }) => key === storedKeys.deletedImages(session.owner) && results.refreshDeletedResults(),
  );
}

function startTimers({ session, account, results, localSaves, settings }: ImagePage): void {
  setInterval(() => session.redraw('gallery'), EVERY.expiryMs);
  setInterval(async () => {
    // Images that are ready don't wait for the retry. The second call is for those that the retry
    // may have made ready.
    localSaves.saveReadyImagesLocally();
    if (await results.retryResultPersistence()) localSaves.saveReadyImagesLocally();
  }, EVERY.savesMs);
  const refresh = async () => {
    // If the cloud couldn't be asked who is signed in, ask again.
    if (session.checked) await settings.loadImageConfig();
    else await account.loadAccount();
  };
  poll(refresh, { everyMs: EVERY.configMs });
}

/**
 * The order matters: the page is created before the listeners, the bridge and the timers that use
 * it, and the bridge is published before the account load begins.
 */
export function startImagePage({ embedded }: { embedded: boolean }): DaveduImageComposer {
  const root = document.documentElement;
  root.toggleAttribute('data-studio-embed', embedded);
  root.toggleAttribute('data-framed', window.parent !== window);
  installSecondaryChrome();
  installProjects();

  const panel = pageElement('imageComposer');
  const grid = pageElement(IDS.grid);
  const View = embedded ? EmbeddedView : ComposerView;
  const page: ImagePage = createImagePage({
    projects: window.DaveduProjects,
    library: window.rozudovuLibrary,
    grid,
    embedded,
    draw(what) {
      // An embedded page draws no gallery, so this ends there without doing anything.
      if (what === 'gallery') return embedded || drawGallery();
      panel.toggleAttribute('data-has-draft', page.composer.hasDraftScope);
      render(<View {...page} />, panel);
    },
  });
  // The draw callback above uses this constant, so it must not draw the gallery before this line.
  // A redraw asked of the session waits for a microtask and therefore runs after this function has
  // returned.
  const drawGallery = galleryView(page.gallery, pageElement('imageGalleryTop'), grid);

  listen(page);
  const bridge = createStudioBridge(page);
  publish('DaveduImageComposer', bridge);
  // Without a panel named, both are marked, which gives the page its first drawing.
  page.session.redraw();
  void page.account.loadAccount();
  startTimers(page);
  allowPageUpdateWhen(page.isIdle);
  onRestart(page.prepareRestart);
  return bridge;
}
