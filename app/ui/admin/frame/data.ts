// Data that several tabs show, and its loading. Only one load runs at a time. It reads its sections in parallel and shows each
// as soon as it arrives.
import type { UpstreamProvider, VideoModelCatalogEntry } from '../../../rules/video-models.ts';
import { latestRunOnly } from '../../kit/scope.ts';
import type { AccountUsage, Announcement, OperationsReport, PlatformStats, UserAccount } from './records.ts';
import { refusesSignIn, request } from './request.ts';

export type Scope = 'all' | 'overview' | 'users' | 'api' | 'announcement';

interface ModelsReply {
  models?: VideoModelCatalogEntry[];
  privateFixedPromptSupported?: boolean;
}

interface ProvidersReply {
  apis?: UpstreamProvider[];
}

export const PROVIDERS_PATH = '/api/admin/apis';
export const MODELS_PATH = '/api/admin/models';

interface Host {
  redraw(): void;
  pageError(error: unknown): void;
  showLogin(): void;
}

interface Section {
  label: string;
  scopes: Scope[];
  path: string;
  take(reply: never): void;
  failed?(): void;
}

export class ConsoleData {
  stats: PlatformStats | null = null;
  report: OperationsReport | null = null;
  reportFailed = false;
  /** The usage of each account. Null until it has been read, so that unknown figures aren't shown as 0. */
  usage: Map<string, AccountUsage> | null = null;
  /** Replace this list, never change it in place: sorted copies of it are cached as long as it is the same object. */
  allUsers: readonly UserAccount[] = [];
  accountNamesLoaded = false;
  usersFailed = false;
  /** The upstream providers, or null until they have been read. */
  apis: UpstreamProvider[] | null = null;
  models: VideoModelCatalogEntry[] = [];
  /** The cloud's last reply about models. It also says which features the cloud supports. */
  modelsReply: ModelsReply = {};
  modelsLoadedAt = 0;
  announcement: Announcement | null = null;
  /** The outcome of the last reading of the overview's figures. */
  overviewRefreshStatus: { ok: boolean; at: number } | null = null;
  /** Goes up when a load starts and when the list of users is replaced. A poll that began earlier is out of date. */
  revision = 0;

  private byName = new Map<string, UserAccount>();
  private readonly loads = latestRunOnly();
  private adminDataLoad: { scope: Scope; done: Promise<void> } | null = null;

  constructor(private readonly host: Host) {}

  get adminDataScope(): Scope | null {
    return this.adminDataLoad?.scope ?? null;
  }

  user(username: string): UserAccount | undefined {
    return this.byName.get(username);
  }

  setUsers(users: readonly UserAccount[]): void {
    this.allUsers = users;
    this.byName = new Map(users.map(user => [user.username, user]));
    this.accountNamesLoaded = true;
    this.revision += 1;
    this.host.redraw();
  }

  takeReport(report: OperationsReport): void {
    this.report = report;
    this.reportFailed = false;
    if (Array.isArray(report.usage)) this.usage = new Map(report.usage.map(row => [row.username, row]));
  }

  /** Reads the models again, for a save that depends on their current state. */
  async readModels(): Promise<void> {
    this.takeModels(await this.readNow<ModelsReply>(MODELS_PATH));
  }

  async readProviders(): Promise<UpstreamProvider[]> {
    return this.takeProviders(await this.readNow<ProvidersReply>(PROVIDERS_PATH));
  }

  private async readNow<Reply>(path: string): Promise<Reply> {
    try {
      return await request<Reply>(path);
    } catch (error) {
      if (refusesSignIn(error)) this.host.showLogin();
      throw error;
    }
  }

  private takeProviders({ apis = [] }: ProvidersReply): UpstreamProvider[] {
    this.apis = apis;
    return apis;
  }

  private takeModels(reply: ModelsReply): void {
    this.modelsReply = reply;
    this.models = reply.models ?? [];
    this.modelsLoadedAt = Date.now();
  }

  /**
   * With `reuse`, a running load of the same scope is kept. Any other running load is stopped, because it may have read data from
   * before the last change. Never throws.
   */
  loadData({ reuse = false, scope = 'all' }: { reuse?: boolean; scope?: Scope } = {}): Promise<void> {
    if (reuse && this.adminDataLoad?.scope === scope) return this.adminDataLoad.done;
    const load = { scope, done: this.loadAdminData(scope) };
    this.adminDataLoad = load;
    return load.done;
  }

  stopAdminDataLoading(): void {
    this.loads.end();
    this.adminDataLoad = null;
  }

  private sections(scope: Scope): Section[] {
    const all: Section[] = [
      {
        label: '统计',
        scopes: ['overview'],
        path: '/api/admin/stats',
        take: (reply: { stats?: PlatformStats }) => {
          this.stats = reply.stats ?? {};
        },
      },
      {
        label: '用户',
        scopes: ['users'],
        path: '/api/admin/users',
        take: (reply: { users?: UserAccount[] }) => this.setUsers(reply.users ?? []),
        failed: () => {
          this.usersFailed = true;
        },
      },
      {
        label: '接口',
        scopes: ['overview', 'api'],
        path: PROVIDERS_PATH,
        take: (reply: ProvidersReply) => this.takeProviders(reply),
      },
      {
        label: '模型',
        scopes: ['overview', 'api'],
        path: MODELS_PATH,
        take: (reply: ModelsReply) => this.takeModels(reply),
      },
      {
        label: '公告',
        scopes: ['announcement'],
        path: '/api/admin/announcement',
        take: ({ announcement }: { announcement?: Partial<Announcement> | null }) => {
          const { title, content, enabled } = announcement ?? {};
          this.announcement = { title: title ?? '', content: content ?? '', enabled: Boolean(enabled) };
        },
      },
      {
        label: '运营统计',
        scopes: ['overview', 'users'],
        path: `/api/admin/operations${scope === 'overview' ? '?summary=1' : ''}`,
        take: (reply: OperationsReport) => this.takeReport(reply),
        failed: () => {
          this.reportFailed = true;
        },
      },
    ];
    return all.filter(section => scope === 'all' || section.scopes.includes(scope));
  }

  private async loadAdminData(scope: Scope): Promise<void> {
    const turn = this.loads.begin();
    const sections = this.sections(scope);
    const failed = new Set<Section>();
    this.revision += 1;
    this.host.pageError('');
    await Promise.all(
      sections.map(async section => {
        try {
          const reply = await request<never>(section.path, { signal: turn.signal });
          if (turn.current()) section.take(reply);
        } catch (error) {
          if (!turn.current()) return;
          if (refusesSignIn(error)) return this.host.showLogin();
          failed.add(section);
          section.failed?.();
        }
        this.host.redraw();
      }),
    );
    if (!turn.current()) return;
    this.adminDataLoad = null;
    if (scope === 'all' || scope === 'overview') this.overviewRefreshStatus = { ok: !failed.size, at: Date.now() };
    const labels = sections.filter(section => failed.has(section)).map(section => section.label);
    if (labels.length)
      this.host.pageError(`部分数据暂时无法加载：${labels.join('、')}。可用内容已显示，请点击右上角“刷新”重试。`);
    this.host.redraw();
  }
}
