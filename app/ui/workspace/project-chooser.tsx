// The menu at the project name in the navigation bar, for switching to another project.
import { render, type VNode } from 'preact';
import { placeAt } from '../kit/design/popover.tsx';
import { messageOf } from '../../rules/failure.ts';
import type { LocalProject } from '../kit/contracts/projects.ts';
import { contextKey, isCanvas, type ProjectContext, projectView } from './mirror.ts';

interface ProjectChooser {
  isOpen(): boolean;
  close(): void;
}

interface ChooserOptions {
  /**
   * Asked again at each step instead of being kept, because the shown page can change while the
   * list is open. Null keeps the list from opening.
   */
  context(): ProjectContext | null;
  /** Returns false if the workspace doesn't take the address. */
  navigate(address: string): boolean;
  /** Called when the list has opened or closed. */
  changed(): void;
}

/** Returns the address that opens the chosen project, if possible in the same view as the current project. */
export function destination({ window: page, project }: ProjectContext, chosen: LocalProject): string {
  const id = encodeURIComponent(chosen.id);
  if (isCanvas(chosen)) return `/canvas.html?project=${id}`;
  const view = projectView(page);
  // Only the path is kept: `/chat.html?project=p1&thread=7` becomes `/chat.html?project=p2`,
  // because the thread belongs to the old project. From a canvas project there is no page to keep,
  // so the choice falls through to the home view.
  if (view === 'page' && !isCanvas(project)) return `${page.location.pathname}?project=${id}`;
  return `/?project=${id}#${view === 'page' || !view ? 'home' : view}`;
}

/**
 * Adds the list to the page once and leaves it there. Opening runs in two steps: `beforetoggle`
 * checks that there is a project, shows a waiting text and places the list, and `toggle` then
 * starts `fill`, which loads the projects.
 */
export function createProjectChooser({ context, navigate, changed }: ChooserOptions): ProjectChooser {
  const list = document.createElement('div');
  list.id = 'creativeProjectChooser';
  list.className = 'menu project-chooser';
  list.popover = 'auto';
  list.setAttribute('aria-label', '切换项目');
  document.body.append(list);

  const isOpen = () => list.matches(':popover-open');
  const close = () => {
    if (isOpen()) list.hidePopover();
  };

  function choose(from: ProjectContext, chosen: LocalProject): void {
    // The list may have been drawn a while ago. The account must still be the same and the project
    // must still exist, or the click does nothing but close the list.
    const now = context();
    close();
    if (!now || now.owner !== from.owner || !now.projects.list().some(({ id }) => id === chosen.id)) return;
    if (chosen.id === now.project.id) return;
    // Uses the present context, not the one the list was drawn for, so that the view shown now is
    // kept.
    const address = destination(now, chosen);
    if (!navigate(address)) location.assign(address);
  }

  const Projects = ({ from, projects }: { from: ProjectContext; projects: LocalProject[] }): VNode => (
    <>
      <h2 class="label">切换项目</h2>
      {projects.map(project => (
        <button
          key={project.id}
          type="button"
          data-switch-project={project.id}
          aria-pressed={project.id === from.project.id}
          onClick={() => choose(from, project)}
        >
          <b class="one-line" title={project.name}>
            {project.name}
          </b>
          <small>{isCanvas(project) ? '独立画布' : '创作项目'}</small>
        </button>
      ))}
      {!projects.length && <p class="muted">暂时没有可切换的项目</p>}
    </>
  );

  async function fill(from: ProjectContext): Promise<void> {
    // The list can be closed, or the page can move to another project or account, while the
    // projects are loading. A late answer is then dropped.
    const current = () => isOpen() && contextKey(context()) === contextKey(from);
    try {
      const projects = await from.projects.refresh();
      if (!current()) return;
      render(<Projects from={from} projects={projects} />, list);
      list.querySelector<HTMLElement>('[aria-pressed="true"]')?.focus();
    } catch (failure) {
      if (isOpen()) render(<p role="alert">{messageOf(failure, '项目读取失败，请重试')}</p>, list);
    }
  }

  // The browser opens and closes the list for the button (`popovertarget`), so a press never closes the list and opens it again.
  list.addEventListener('beforetoggle', event => {
    if (event.newState !== 'open') return;
    const from = context();
    const button = document.querySelector<HTMLElement>('[data-current-project-switch]');
    // Cancelling the event keeps the list closed when there is no project to switch from or no
    // button to place it at.
    if (!from || !button) return event.preventDefault();
    render(<p class="muted">正在读取项目…</p>, list);
    placeAt(list, button);
  });
  list.addEventListener('toggle', () => {
    const from = isOpen() ? context() : null;
    if (from) void fill(from);
    changed();
  });
  list.addEventListener('keydown', event => {
    const buttons = [...list.querySelectorAll<HTMLElement>('button')];
    const at = buttons.indexOf(document.activeElement as HTMLElement);
    // The arrows wrap around: with three buttons, down from the last gives 3 % 3 = 0, and up from
    // the first gives (0 - 1 + 3) % 3 = 2. Without buttons the result is undefined, and the key
    // keeps its usual effect.
    const next = {
      ArrowDown: buttons[(at + 1) % buttons.length],
      ArrowUp: buttons[(at - 1 + buttons.length) % buttons.length],
      Home: buttons[0],
      End: buttons.at(-1),
    }[event.key];
    if (!next) return;
    event.preventDefault();
    next.focus();
  });
  // The list is placed only when it opens, so it would stand in the wrong spot after a change of
  // size.
  window.addEventListener('resize', close);

  return { isOpen, close };
}
