/**
 * Knows the account's projects, and which one this page works in. Every project page has its own context; pages share the choice
 * of a project only through the key-value store. A page whose address names a project keeps it, even if another page chooses one.
 */
import { onPageEvent, pageEvent } from '../../../rules/events.ts';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { readGlobal } from '../../../rules/globals.ts';
import { VIDEO_PATHS } from '../../../rules/routes.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import type { DaveduProjects, LocalProject, ProjectDestination } from '../contracts/projects.ts';
import { bridgeMessage, desktop, localMode } from '../desktop.ts';
import { isActive, workspace } from '../page/frame-client.ts';
import { messageInReply, request, withUserMessage } from '../request.ts';
import { stored } from '../stored.ts';

const REQUEST_LIMIT_MS = 20_000;
const CANVAS_ONLY = '这是独立画布项目，请从首页进入画布';
const ACCOUNT_CHANGED = '账号已切换';

export const isCanvas = (project: LocalProject | null | undefined): boolean => project?.projectKind === 'canvas';
const isVideoPage = (): boolean => document.body.id === 'studioRoot';
/** The page of the web edition sets this global before the context is installed. */
export const isWebEdition = (): boolean => Boolean(readGlobal(window, 'DaveduWebVideo'));
const isCanvasPage = (): boolean => location.pathname.includes('canvas');
const isVideoPath = (path: string): boolean => (VIDEO_PATHS as readonly string[]).includes(path);

export const projectIdInAddress = (): string => new URLSearchParams(location.search).get('project') ?? '';

export function destination(): ProjectDestination {
  const next = new URLSearchParams(location.search).get('next');
  const wanted = next === 'generate' || next === 'assets' ? next : location.hash.slice(1);
  return wanted === 'generate' || wanted === 'assets' ? wanted : 'home';
}

/**
 * Opens an address of the workspace. Outside the workspace, the video page moves between its own addresses without loading again,
 * and sends the events that the Back button would send, so that its router follows.
 */
export function go(wanted: string): void {
  const address = isWebEdition() ? wanted.replace(/^\/(?=$|[?#])/, '/video') : wanted;
  if (workspace()?.navigate(address)) return;
  const url = new URL(address, location.href);
  if (!(isVideoPage() && isVideoPath(url.pathname))) {
    location.assign(address);
    return;
  }
  const before = location.href;
  history.pushState(null, '', address);
  window.dispatchEvent(new PopStateEvent('popstate', { state: null }));
  window.dispatchEvent(new HashChangeEvent('hashchange', { oldURL: before, newURL: location.href }));
}

export const addressOf = (project: LocalProject, next: ProjectDestination): string => {
  const id = encodeURIComponent(project.id);
  return isCanvas(project) ? `/canvas.html?project=${id}` : `/?project=${id}#${next}`;
};

interface ProjectList {
  ok?: unknown;
  projects?: LocalProject[];
  safeProjectDeletion?: unknown;
  confirmedProjectDeletion?: unknown;
  projectKinds?: unknown;
}

export class ProjectContext {
  owner = '';
  projects: LocalProject[] = [];
  current: LocalProject | null = null;
  /** Grows whenever the account changes. Replies to requests of an earlier revision are dropped. */
  revision = 0;
  /** The last failure, shown by the views. */
  error = '';
  /** True once a list has arrived for this account. */
  loaded = false;
  /** What the library says it can do. */
  can = { safeProjectDeletion: false, confirmedProjectDeletion: false, projectKinds: false };
  creating = false;
  /** The project that is being deleted. */
  deleting = '';
  /** Set by the views once they exist. */
  draw: () => void = () => {};
  openCreation: () => void = () => {};
  /** Grows with every creation and removal: a list that was being read at that time may be out of date. */
  private changes = 0;
  protected loading: Promise<LocalProject[]> | null = null;
  private stopFollowing: () => void = () => {};

  find(id: string): LocalProject | undefined {
    return this.projects.find(project => project.id === id);
  }

  /** A request to the library in the name of the account that is signed in now. */
  async request<T>(path: string, options: { method?: string; json?: unknown } = {}): Promise<T> {
    const { owner, revision } = this;
    if (!owner) throw new Failure('请先登录');
    const asked = request<T & { ok?: unknown }>(`/api/library${path}`, {
      ...options,
      owner,
      timeoutMs: REQUEST_LIMIT_MS,
      message: messageInReply,
      fallback: '项目操作未完成',
      unreadableText: '项目操作未完成',
    });
    const reply = await asked.catch(error => {
      throw revision === this.revision ? withUserMessage(error) : new Failure(ACCOUNT_CHANGED);
    });
    if (revision !== this.revision) throw new Failure(ACCOUNT_CHANGED);
    if (reply?.ok !== true) throw new Failure('项目操作未完成');
    return reply;
  }

  setOwner(name: string): Promise<LocalProject[]> {
    const owner = String(name || '');
    if (owner === this.owner) return this.ready();
    const previous = this.current;
    this.revision += 1;
    this.owner = owner;
    this.projects = [];
    this.loading = null;
    this.current = null;
    this.error = '';
    this.loaded = false;
    this.can = { safeProjectDeletion: false, confirmedProjectDeletion: false, projectKinds: false };
    this.stopFollowing();
    if (owner) this.stopFollowing = stored(storedKeys.project(owner)).onChange(id => this.followChoice(id ?? ''));
    this.draw();
    if (previous) this.announce(previous);
    return this.refresh();
  }

  ready(): Promise<LocalProject[]> {
    return this.loading ?? Promise.resolve([...this.projects]);
  }

  /** Reads the list. Calls during a reading get the result of that reading. */
  refresh(): Promise<LocalProject[]> {
    if (!this.owner) return Promise.resolve([]);
    this.loading ??= this.load();
    return this.loading;
  }

  private async load(): Promise<LocalProject[]> {
    const { revision } = this;
    const current = () => revision === this.revision;
    try {
      const reply = await this.readList();
      if (!current()) return [];
      const library = window.rozudovuLibrary;
      const projects = (reply.projects ?? []).filter(project => !library?.isInternalProject(project));
      // Keep the same object for an unchanged list, so that nothing is drawn again because of it.
      if (JSON.stringify(projects) !== JSON.stringify(this.projects)) this.projects = projects;
      this.can = {
        safeProjectDeletion: reply.safeProjectDeletion === true,
        confirmedProjectDeletion: reply.confirmedProjectDeletion === true,
        projectKinds: reply.projectKinds === true,
      };
      this.error = '';
      this.loaded = true;
      await this.choose();
      return current() ? [...this.projects] : [];
    } catch (error) {
      if (!current()) return [];
      this.error = messageOf(error);
      throw error;
    } finally {
      if (current()) {
        this.loading = null;
        this.draw();
      }
    }
  }

  private async readList(): Promise<ProjectList> {
    for (;;) {
      const { changes } = this;
      const reply = await this.request<ProjectList>(localMode() ? '/projects?storage=local' : '/projects');
      if (changes === this.changes) return reply;
    }
  }

  /** Adds a project that the library has just made, or had already made at an earlier try. */
  adopt(project: LocalProject): void {
    this.changes += 1;
    this.projects = [project, ...this.projects.filter(({ id }) => id !== project.id)];
    this.change(project);
  }

  /** Removes a project that the library has just taken out of its list. */
  drop(id: string): void {
    this.changes += 1;
    this.projects = this.projects.filter(project => project.id !== id);
    if (this.current?.id === id) this.change(null);
  }

  /** Chooses the project of the address or, without one, the account's last choice, but only if it fits this page. */
  protected choose(): void | Promise<void> {
    const fixed = projectIdInAddress();
    const found = this.find(fixed || stored(storedKeys.project(this.owner)).get()) ?? null;
    const canvas = isCanvas(found);
    const fits = isVideoPage() || (fixed ? !canvas || isCanvasPage() : !canvas && !isCanvasPage());
    if (fixed && !fits) throw new Failure(CANVAS_ONLY);
    this.change(fits ? found : null);
  }

  change(project: LocalProject | null): void {
    const previous = this.current;
    this.current = project;
    if (this.owner) stored(storedKeys.project(this.owner)).set(project?.id ?? '');
    this.draw();
    if (project?.id !== previous?.id) this.announce(previous);
  }

  private announce(previous: LocalProject | null): void {
    const { current: project, owner } = this;
    window.dispatchEvent(pageEvent('davedu:project-change', { project, previous, owner }));
  }

  async select(id: string): Promise<LocalProject> {
    const { revision } = this;
    await this.ready();
    if (!this.find(id)) await this.refresh();
    if (revision !== this.revision) throw new Failure(ACCOUNT_CHANGED);
    const project = this.find(id);
    if (!project) throw new Failure('项目不存在，请重新选择或创建项目');
    if (!isVideoPage() && isCanvas(project) && !isCanvasPage()) throw new Failure(CANVAS_ONLY);
    this.change(project);
    if (isVideoPage() && projectIdInAddress() !== id) {
      const url = new URL(location.href);
      url.searchParams.set('project', id);
      history.replaceState(history.state, '', url);
    }
    return project;
  }

  requireCurrent(): LocalProject {
    const { current } = this;
    if (!current || !this.find(current.id)) throw new Failure('请先创建或选择项目，再开始创作');
    if (isCanvas(current) && !isCanvasPage()) throw new Failure(CANVAS_ONLY);
    return current;
  }

  open(next: ProjectDestination = 'home'): void {
    go(next === 'home' ? '/#projects' : `/?next=${next}#projects`);
  }

  enter(id: string): Promise<void> {
    const next = destination();
    return this.attempt(async () => go(addressOf(await this.select(id), next)));
  }

  openFolder(): Promise<void> {
    return this.attempt(async () => {
      const folders = desktop.folders();
      if (folders) await folders.open(this.requireCurrent().id);
    });
  }

  showError(error: unknown): void {
    this.error = bridgeMessage(error);
    this.draw();
  }

  /** Runs an action of the user. A failure is shown, and replaces the earlier one. */
  async attempt(action: () => Promise<unknown>): Promise<void> {
    const { revision } = this;
    if (this.error) {
      this.error = '';
      this.draw();
    }
    try {
      await action();
    } catch (error) {
      if (revision === this.revision) this.showError(error);
    }
  }

  /** Makes the project of the address current. A page out of view waits: its address may be about to change. */
  private async followRoute(): Promise<void> {
    const id = projectIdInAddress();
    if (!id || !this.owner || !isActive()) return;
    try {
      await this.ready();
      // The address may have changed while the list was read.
      if (projectIdInAddress() === id) await this.select(id);
    } catch (error) {
      if (projectIdInAddress() === id) this.showError(error);
    }
  }

  /** Another window has chosen a project. This page follows, unless its address names one. */
  private followChoice(id: string): void {
    if (projectIdInAddress()) return;
    const project = this.find(id);
    if (project || !id) this.change(project ?? null);
    else this.refresh().catch(() => undefined);
  }

  /** Connects the context to the address and the workspace. */
  listen(): void {
    onPageEvent(window, 'workspace:session-end', () => void this.setOwner(''));
    onPageEvent(window, 'workspace:visibility', ({ active }) => {
      if (!active || !this.owner) return;
      this.refresh().catch(() => undefined);
      void this.followRoute();
    });
    window.addEventListener('popstate', () => {
      this.draw();
      void this.followRoute();
    });
    window.addEventListener('hashchange', () => this.draw());
  }

  /** The object that the page's other scripts use. */
  published(): DaveduProjects {
    return {
      enabled: true,
      current: () => this.current,
      id: () => this.current?.id ?? '',
      owner: () => this.owner,
      list: () => [...this.projects],
      isCanvas,
      destination,
      requireCurrent: () => this.requireCurrent(),
      setOwner: name => this.setOwner(name),
      ready: () => this.ready(),
      refresh: () => this.refresh(),
      select: id => this.select(id),
      open: next => this.open(next),
      openFolder: () => this.openFolder(),
      create: () => this.openCreation(),
    };
  }
}
