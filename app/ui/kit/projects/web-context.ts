// The web edition has no page for choosing a project. It opens the project in the address, or else the account's own project,
// which it creates if needed. An event tells the page the current state.
import { sha256 } from '../../../rules/bytes.ts';
import { pageEvent } from '../../../rules/events.ts';
import type { LocalProject } from '../contracts/projects.ts';
import { isCanvas, ProjectContext, projectIdInAddress } from './context.ts';

const KEPT_VIEWS = new Set(['#assets', '#api']);

export class WebProjectContext extends ProjectContext {
  override draw = (): void => {
    const { current, error, owner } = this;
    const state = { ready: current !== null, error, loading: this.loading !== null, owner };
    window.dispatchEvent(pageEvent('web-video:workspace-state', state));
  };

  protected override async choose(): Promise<void> {
    const { revision } = this;
    const id = `web-video-${await sha256(this.owner)}`;
    if (revision !== this.revision) return;
    const named = this.find(projectIdInAddress());
    let project = named && !isCanvas(named) ? named : this.find(id);
    if (!project) {
      ({ project } = await this.request<{ project: LocalProject }>('/workflow', {
        method: 'POST',
        json: { id, name: '网页版视频' },
      }));
      this.projects = [project, ...this.projects];
    }
    const url = new URL(location.href);
    url.searchParams.set('project', project.id);
    url.searchParams.delete('next');
    if (!KEPT_VIEWS.has(url.hash)) url.hash = '#generate';
    history.replaceState(history.state, '', url);
    this.change(project);
  }
}
