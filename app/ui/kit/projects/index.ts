// `installProjects` must run before code that uses `window.DaveduProjects` or `window.rozudovuLibrary`.
import { publish } from '../publish.ts';
import { installLibraryClient } from '../assets/library-client.ts';
import { isWebEdition, ProjectContext } from './context.ts';
import { mountProjectViews } from './views.tsx';
import { WebProjectContext } from './web-context.ts';

let context: ProjectContext | null = null;

/** Publishes the library client and the project context. The views are added once the page's document is complete. */
export function installProjects(): void {
  installLibraryClient();
  if (window.DaveduProjects) return;
  context = isWebEdition() ? new WebProjectContext() : new ProjectContext();
  publish('DaveduProjects', context.published());
  context.listen();
  if (document.readyState === 'complete') mountProjects();
  else document.addEventListener('DOMContentLoaded', mountProjects, { once: true });
}

/** Adds the views now. For a page that draws its own markup and shows one of these views right away. */
export function mountProjects(): void {
  if (context && !isWebEdition()) mountProjectViews(context);
}
