// The script workbench: one project's novel or screenplay becomes episodes, screenplays, assets and shots.
import './page/base.css';
import { render } from 'preact';
import { installProjects } from '../kit/projects/index.ts';
import { dropOldGreeting, followWindow, startPage } from './page/lifecycle.ts';
import { createPageParts } from './page/parts.ts';
import { PageView } from './page/page-view.tsx';
import { refuseStrayFiles } from './page/source-editor.tsx';

/**
 * The steps before drawing need a loaded page that isn't dead, but the drawing itself happens in
 * every state, so that loading and failures can be shown too.
 */
function draw(): void {
  const { page, studio, models } = parts;
  if (page.load.state === 'ready' && !page.dead) {
    // Read before studio.beforeRender(), which may change it. The second argument below is true
    // only in the drawing in which the flag goes from set to unset.
    const { stylePending } = studio.view;
    studio.beforeRender();
    dropOldGreeting(parts, stylePending && !studio.view.stylePending);
    studio.plugins.workbench.beforeRender();
    models.follow();
  }
  render(<PageView parts={parts} />, document.getElementById('novelApp') ?? document.body);
}

installProjects();
refuseStrayFiles();
/**
 * The function draw reads this constant, so it must not be called before createPageParts has
 * returned.
 */
const parts = createPageParts(new URLSearchParams(location.search).get('project') ?? '', draw);
followWindow(parts);
draw();
void startPage(parts);
