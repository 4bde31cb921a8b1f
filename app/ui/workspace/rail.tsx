/**
 * The navigation rail: the pages of the workbench, and the project of the shown page. It reads that page through mirror.ts.
 * Clicks are passed to the workspace, which opens the address.
 */
import './rail.css';
import { render, type VNode } from 'preact';
import { onPageEvent } from '../../rules/events.ts';
import { messageOf } from '../../rules/failure.ts';
import { storedKeys } from '../../rules/stored-keys.ts';
import { Button } from '../kit/design/button.tsx';
import { Icon } from '../kit/design/icon.tsx';
import { bridgeMessage, desktop } from '../kit/desktop.ts';
import { plainClick } from '../kit/page/links.ts';
import { stored } from '../kit/stored.ts';
import { restoreTheme } from '../kit/page/theme.ts';
import { compactAssets } from './assets-layout.ts';
import {
  contextKey,
  createAdministration,
  isCanvas,
  isSignInScreen,
  shownWindow,
  type ProjectContext,
  projectContext,
} from './mirror.ts';
import { createProjectChooser } from './project-chooser.tsx';
import { admin, addressIn, home, path, projectHome, type RailEntry, selectedEntry, services, tools } from './rail-entries.ts';
import { installNavigationState, syncNavigation } from './rail-state.ts';

interface EntryProps {
  entry: RailEntry;
  address?: string;
  selected: string;
  hidden?: boolean;
}

/**
 * A hidden entry is still in the document. `aria-current` is also what the sliding marker looks
 * for, and the rail's click handler recognises the administration entry by `data-creative-nav`.
 */
function Entry({ entry, address = entry.base, selected, hidden = false }: EntryProps): VNode {
  return (
    <a
      href={address}
      data-creative-nav={entry.id}
      title={entry.label}
      hidden={hidden}
      aria-current={selected === entry.id ? 'page' : undefined}
    >
      <Icon name={entry.icon} />
      <span>{entry.label}</span>
      <i aria-hidden="true">›</i>
    </a>
  );
}

interface CurrentProjectProps {
  context: ProjectContext;
  choosing: boolean;
  opening: boolean;
  error: string;
  openFolder(): void;
}

/**
 * The browser opens the chooser through `popovertarget`, so the switch button has no click
 * handler. The chooser finds this button by `data-current-project-switch` to place its list. The
 * folder button is there only if the desktop program can open folders.
 */
function CurrentProject({ context, choosing, opening, error, openFolder }: CurrentProjectProps): VNode {
  const { name, localFolder } = context.project;
  const place = localFolder ? `${name}\n${localFolder}` : name;
  return (
    <section id="creativeCurrentProject" aria-label="当前项目">
      <p class="label">当前项目</p>
      <div class="project">
        <Button
          class="switch"
          data-current-project-switch
          popovertarget="creativeProjectChooser"
          aria-controls="creativeProjectChooser"
          aria-expanded={choosing}
          aria-label={`切换项目：${name}`}
          title={`当前项目：${place}\n切换项目`}
        >
          <span data-current-project-name title={place}>
            {name}
          </span>
          <Icon name="chevrons-up-down" />
        </Button>
        {desktop.folders() && (
          <Button
            kind="quiet"
            size="s"
            class="only-icon folder"
            icon="folder"
            data-current-project-folder
            disabled={opening}
            aria-label={`打开 ${name} 的文件夹`}
            title={localFolder || '打开项目文件夹'}
            onClick={openFolder}
          />
        )}
      </div>
      <p class="error" role="status" data-current-project-error hidden={!error}>
        {error}
      </p>
    </section>
  );
}

/**
 * Classes for the root element, tested against the address of this window and not of the frame.
 * `draw` also hides the rail for the second one.
 */
const rootClasses: readonly [string, RegExp][] = [
  ['creative-chat-workspace', path('chat')],
  ['creative-admin-workspace', path('(?:admin|balance-monitor)')],
];

/** Builds the rail in the desktop client: in the workspace, and beside a chat page that is open without the workspace. */
export function startRail(): void {
  // The rail is built once and then kept up to date by two functions. `synchronise` handles a
  // changed address or set of frames, watches newly loaded pages and ends with `draw`. `draw`
  // alone is enough when something changes within a page that is already watched.
  const { body, documentElement: root } = document;
  const hosts = body.hasAttribute('data-workspace-host');
  if (!desktop.release()?.info || (!hosts && !(body.classList.contains('chat-page') && window.top === window))) return;

  const rail = document.createElement('aside');
  rail.id = 'creativeRail';
  rail.className = 'rail';
  rail.hidden = true;
  // Preact renders only into this element, so it can't remove the collapse button, which may be in the rail too.
  const drawn = document.createElement('div');
  drawn.className = 'rail-content';
  rail.append(drawn);
  body.prepend(rail);
  root.classList.add('creative-trial-host');

  // Keyed by document, because a frame gets a new one with every page it loads. Weak, so that
  // documents which are gone can be freed.
  const bound = new WeakSet<Document>();
  const frames = new WeakSet<HTMLIFrameElement>();
  // Starts as signed out, so the rail stays hidden until a page has shown otherwise.
  let signedOut = true;
  // The account and project that were drawn last, or empty without a project.
  let key = '';
  /** The document that hides its own project bar because the rail shows its project. */
  let marked: HTMLElement | null = null;
  /** Whether the services are unfolded. Null means: unfolded only without a project. */
  let moreOpen: boolean | null = null;
  let opening = false;
  let error = '';

  // `draw` uses `toggle`, which is declared near the end of this function, so it must not run
  // before that. This callback comes later, with the cloud's reply or a change in a page.
  const administration = createAdministration(() => draw());
  const chooser = createProjectChooser({
    // While the rail is hidden the chooser gets no project, so it can't open.
    context: () => (rail.hidden ? null : projectContext()),
    navigate,
    changed: () => draw(),
  });
  // The list doesn't move along with its button.
  rail.addEventListener('scroll', () => chooser.close(), { passive: true });

  function navigate(address: string): boolean {
    const workspace = window.RozudovuWorkspaceHost ?? window.RozudovuWorkspace;
    // Anything but true, including a missing workspace, means that the caller has to open the
    // address itself.
    return workspace?.navigate(address) === true;
  }

  async function openFolder(): Promise<void> {
    const context = projectContext();
    const folders = desktop.folders();
    if (!context || !folders) return;
    // If another project is shown by the time the folder fails to open, the message would appear
    // under the wrong name, so it is dropped.
    const asked = key;
    opening = true;
    error = '';
    draw();
    try {
      await folders.open(context.project.id);
    } catch (failure) {
      if (asked === key) error = bridgeMessage(messageOf(failure)) || '无法打开项目文件夹';
    }
    // Reached after success and after failure, since the error is caught above. Otherwise the
    // button would stay disabled.
    opening = false;
    draw();
  }

  // May run as often as needed: frames and documents that are already known aren't bound a second
  // time.
  function synchronise(): void {
    for (const [name, pattern] of rootClasses) root.classList.toggle(name, pattern.test(location.pathname));
    const studio = path('novel-script').test(location.pathname) && new URLSearchParams(location.search).get('project');
    root.classList.toggle('creative-studio-workbench', Boolean(studio));
    for (const frame of document.querySelectorAll<HTMLIFrameElement>('#workspaceViews > .workspace-view')) bindFrame(frame);
    const selected = selectedEntry(location, true);
    // Unfolds the services so that the selected entry can be seen. They stay unfolded on other
    // pages until the user folds them.
    if (services.some(({ id }) => id === selected)) moreOpen = true;
    draw();
  }

  function draw(): void {
    const signIn = isSignInScreen();
    // While the answer is unknown, the last known one stays, so the rail doesn't flicker when a
    // page loads.
    signedOut = signIn ?? signedOut;
    // The sign-in page is dark in every theme, and the window around it has to match.
    if (signIn !== null && body.classList.contains('auth-locked') !== signIn) {
      // Copies the state of the framed page to the workspace's own body. Without the workspace
      // both are the same body, so they can't differ.
      body.classList.toggle('auth-locked', signIn);
      restoreTheme();
    }
    root.classList.toggle('creative-auth-workspace', signedOut);
    const whole = ['creative-admin-workspace', 'creative-studio-workbench'].some(name => root.classList.contains(name));
    // The rail is also hidden for pages that take the whole window. The button needs its own line,
    // because it may sit in the title bar instead of the rail.
    rail.hidden = signedOut || whole;
    toggle.hidden = rail.hidden;

    const context = rail.hidden ? null : projectContext();
    const now = contextKey(context);
    if (now !== key) {
      // Another project or account makes an old error and an open list meaningless. Closing the
      // list leads to one more `draw`, which finds the key already up to date.
      key = now;
      error = '';
      chooser.close();
    }
    const page = context?.window.document.documentElement ?? null;
    // The page that was shown before gets its own project bar back. At most one document is marked
    // at a time.
    if (marked && marked !== page) delete marked.dataset.projectContextPlacement;
    if (page) page.dataset.projectContextPlacement = 'sidebar';
    marked = page;
    render(<Rail context={context} />, drawn);
    // Comes after rendering, because the marker is measured from the entry that has just been
    // selected.
    syncNavigation();
  }

  function Rail({ context }: { context: ProjectContext | null }): VNode {
    // The second argument matters only for a home address, which selects `projectHome` only while
    // there is a project.
    const selected = selectedEntry(location, context !== null);
    const canvas = context !== null && isCanvas(context.project);
    const atProjects = shownWindow()?.document.body?.dataset.studioView === 'projects';
    // Without a click or a selected service, the services are unfolded exactly when there is no
    // project. Once `moreOpen` is set, it decides in both cases.
    const more = moreOpen ?? !context;
    const link = (entry: RailEntry) => (context ? addressIn(context.project.id, entry) : entry.base);
    return (
      <>
        <a class="creative-brand" href="/#projects">
          <img src="/playful-davedu.svg" alt="躺着喝奶茶的Davedu" />
          <b>Rezove DA</b>
          <small>创作工作台</small>
        </a>
        {context && (
          <CurrentProject
            context={context}
            choosing={chooser.isOpen()}
            opening={opening}
            error={error}
            openFolder={() => void openFolder()}
          />
        )}
        <nav aria-label="项目" hidden={atProjects && !context}>
          <Entry entry={home} selected={selected} hidden={atProjects} />
          <Entry
            entry={projectHome}
            address={canvas ? `/canvas.html?project=${encodeURIComponent(context.project.id)}` : link(projectHome)}
            selected={selected}
            hidden={!context}
          />
        </nav>
        <section class="creative-nav-group" data-project-tools hidden={!context}>
          <div class="creative-nav-marker" aria-hidden="true" />
          <p class="label creative-rail-label">{canvas ? '画布项目' : '项目创作'}</p>
          <nav aria-label="项目创作">
            {tools.map(entry => (
              <Entry
                key={entry.id}
                entry={entry}
                address={link(entry)}
                selected={selected}
                hidden={canvas && entry.id !== 'canvas'}
              />
            ))}
          </nav>
        </section>
        <div class="creative-services">
          <details class="creative-management" open={more}>
            <summary
              title="更多服务"
              aria-label="更多服务"
              onClick={event => {
                // The browser would toggle the element by itself. Here `moreOpen` decides, so that
                // the next drawing doesn't undo the click.
                event.preventDefault();
                moreOpen = !more;
                draw();
              }}
            >
              <Icon name="ellipsis" />
              <span>更多服务</span>
            </summary>
            <nav aria-label="更多服务">
              {services.map(entry => (
                <Entry key={entry.id} entry={entry} selected={selected} />
              ))}
            </nav>
          </details>
          <nav class="creative-admin-shortcut" aria-label="管理" hidden={!administration.allowed()}>
            <Entry entry={admin} selected={selected} />
          </nav>
          <footer class="creative-rail-footer">
            <a href="/#services" title="账户与服务">
              <Icon name="circle-user-round" />
              <span>账户与服务</span>
              <i aria-hidden="true">›</i>
            </a>
          </footer>
        </div>
      </>
    );
  }

  /** Watches each page that the frame shows, so that the rail follows its changes. */
  function bindFrame(frame: HTMLIFrameElement): void {
    // The listener belongs to the frame and outlives its pages, so it is added once. Each load
    // brings the new document to `bindPage`.
    if (!frames.has(frame)) frame.addEventListener('load', synchronise);
    frames.add(frame);
    try {
      const page = frame.contentWindow;
      // A frame that is still empty is skipped. Its load event leads back here.
      if (page?.document.body && page.location.href !== 'about:blank') bindPage(page);
    } catch {
      // The browser's own error page can't be read.
    }
  }

  function bindPage(page: Window): void {
    if (bound.has(page.document)) return;
    bound.add(page.document);
    administration.bind(page);
    compactAssets(page.document);
    const watch = new MutationObserver(draw);
    watch.observe(page.document.body, { attributeFilter: ['class', 'data-studio-view'] });
    // `draw` sets `data-project-context-placement` on this same element. Without the filter each
    // drawing would cause the next one, without end.
    watch.observe(page.document.documentElement, { attributeFilter: ['class'] });
    onPageEvent(page, 'davedu:project-change', draw);
    onPageEvent(page, 'workspace:session-end', () => {
      // Only the page whose project the rail shows matters here. The end of a session in another
      // frame leaves the mark alone.
      if (marked !== page.document.documentElement) return;
      delete marked.dataset.projectContextPlacement;
      marked = null;
      draw();
    });
  }

  rail.addEventListener('click', event => {
    const link = plainClick(event);
    if (!link) return;
    // The right may have been lost since the entry was drawn. The click is then cancelled, and
    // drawing again hides the entry.
    if (link.dataset.creativeNav === admin.id && !administration.allowed()) {
      event.preventDefault();
      draw();
    } else if (navigate(link.getAttribute('href') ?? '')) {
      // Only when the workspace has taken the address. Otherwise the browser follows the link as
      // usual.
      event.preventDefault();
    }
  });

  const collapsed = stored(storedKeys.sidebarCollapsed);
  // Has to come before the first `draw`, which sets `toggle.hidden`.
  const toggle = installNavigationState(rail, collapsed.get() === '1', value => collapsed.set(value ? '1' : '0'));

  if (hosts) {
    const views = document.getElementById('workspaceViews');
    // Sees frames that are added or removed, and through `data-active` also a switch between
    // frames that are already loaded, which causes no load event.
    if (views)
      new MutationObserver(synchronise).observe(views, { childList: true, subtree: true, attributeFilter: ['data-active'] });
  } else {
    // Without the workspace there are no frames, and this window is itself the page to watch.
    bindPage(window);
  }
  onPageEvent(window, 'workspace:navigation', synchronise);
  window.addEventListener('hashchange', synchronise);
  document.addEventListener('DOMContentLoaded', synchronise);
  // Draws at once instead of waiting for an event. It stands last because everything that `draw`
  // uses has to exist by now.
  synchronise();
}
