// Adds the project bar and the dialog "new project" to a page. The video page also gets the project list, and its home view and
// links are updated for the current project.
import './projects.css';
import { render } from 'preact';
import { Bar, keepCanvasBelow } from './bar.tsx';
import type { ProjectContext } from './context.ts';
import { openCreation } from './creation.tsx';
import { Hub } from './hub.tsx';
import { installVideoPlaces } from './video-places.ts';

function place<Tag extends 'section' | 'div'>(tag: Tag, id: string, before: Element | null): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
  element.id = id;
  if (before) before.before(element);
  else document.body.prepend(element);
  return element;
}

/** Puts the views into the page, unless they are already there. */
export function mountProjectViews(context: ProjectContext): void {
  if (document.getElementById('projectContextBar')) return;
  const home = document.getElementById('studioHomeView');
  const hub = home && place('section', 'studioProjectsView', home);
  if (hub) {
    hub.className = 'studio-view';
    hub.hidden = true;
  }
  const bar = place('div', 'projectContextBar', home ?? document.querySelector('.image-app, .workflow-layout'));
  bar.setAttribute('role', 'region');
  bar.setAttribute('aria-label', '当前项目');
  const canvas = document.getElementById('canvasApp');
  if (canvas) keepCanvasBelow(bar, canvas);
  const drawPlaces = home ? installVideoPlaces(context, home) : () => {};

  context.draw = () => {
    if (hub) render(<Hub context={context} />, hub);
    // Until the projects have loaded, it isn't known whether the sidebar will show the project's name instead of the bar.
    bar.hidden = !context.owner || !(context.loaded || context.error) || document.body.classList.contains('chat-page');
    render(<Bar context={context} />, bar);
    drawPlaces();
  };
  context.openCreation = () => openCreation(context);
  context.draw();
}
