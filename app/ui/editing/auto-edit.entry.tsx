// Puts the editing page into its document and ties it to the window's events.
import { render } from 'preact';
import { onPageEvent } from '../../rules/events.ts';
import { isDiscarding, allowPageUpdateWhen, onRestart } from '../kit/page/restart.ts';
import { onWindowHidden } from '../kit/page/visible.ts';
import { installProjects } from '../kit/projects/index.ts';
import { isEmbedded } from './page/embedding.ts';
import { createEditingPage, type EditingPage } from './page/page.ts';
import { publishWindowObjects } from './page/window-objects.ts';
import { PageView } from './views/page-view.tsx';

function listen({ shell, playback, cleanup, holdsWork, mayRestart }: EditingPage): void {
  onWindowHidden(playback.onHidden);
  // Playback pauses only when the workspace becomes inactive; becoming active doesn't resume it.
  onPageEvent(window, 'workspace:visibility', ({ active }) => active || playback.pauseAll());
  onPageEvent(window, 'workspace:session-end', cleanup);
  window.addEventListener('pagehide', cleanup);
  window.addEventListener('beforeunload', event => {
    // Makes the browser ask before leaving while there is work or a running job, unless the page
    // is already being discarded.
    if ((holdsWork() || shell.state.job) && !isDiscarding()) event.preventDefault();
  });
  allowPageUpdateWhen(() => !shell.locked() && !holdsWork());
  onRestart(mayRestart);
}

/** The rail shows the project that the page was opened from. The edit itself belongs to no project. */
async function showProjectInRail({ ready, ai }: EditingPage): Promise<void> {
  installProjects();
  // The user name is read only after the page is ready.
  await ready;
  window.rozudovuLibrary?.setOwner(ai.username());
}

function start(root: HTMLElement): void {
  document.documentElement.toggleAttribute('data-framed', window.parent !== window);
  document.body.classList.toggle('workflow-embedded-edit', isEmbedded());
  try {
    // The callback refers to `page`, which has no value until `createEditingPage` returns.
    // Rendering during that call would throw a ReferenceError.
    const page: EditingPage = createEditingPage(() => render(<PageView page={page} />, root));
    publishWindowObjects(page);
    // The listeners are in place before the page starts.
    listen(page);
    page.start();
    if (!isEmbedded()) void showProjectInRail(page);
  } catch (error) {
    render(
      <p class="blank wrong-text" id="autoEditMessage" role="alert">
        剪辑组件加载失败，请刷新页面后重试。
      </p>,
      root,
    );
    // The message replaces the view, and the error is thrown again so that it still shows up as
    // uncaught.
    throw error;
  }
}

/**
 * In a document without this element nothing starts.
 */
const root = document.getElementById('autoEditApp');
if (root) start(root);
