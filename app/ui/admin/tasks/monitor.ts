// Shows the tasks of all users page by page, and refreshes the page every few seconds. If the operator asks for another list, the
// running list request is aborted. An automatic refresh waits until the running request has ended.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { inView } from '../../kit/page/visible.ts';
import { latestRunOnly } from '../../kit/scope.ts';
import type { AdminConsole } from '../frame/console.ts';
import { pageText } from '../frame/parts.tsx';
import type { ModelSummary } from '../frame/records.ts';
import { refusesSignIn, request, withQuery } from '../frame/request.ts';
import { createVideoModels, modelChoices } from './model-options.ts';
import { type AdminTaskRow, type AdminUpscaleJob, isAccepted, taskApiBase, taskSelectionId } from './rows.ts';

type TaskKind = 'video' | 'image' | 'canvas' | 'upscale';

export interface TaskFilters {
  kind: TaskKind;
  model: string;
  q: string;
  status: string;
  source: string;
}

interface ListReply {
  tasks?: AdminTaskRow[];
  rows?: AdminTaskRow[];
  data?: AdminTaskRow[];
  total?: number;
  page?: number;
  pageSize?: number;
  limit?: number;
  models?: ModelSummary[];
  taskKindsSupported?: string[];
}

const EVERY_MS = 2000;
const SOON_MS = 150;
const MAX_BACK_OFF_MS = 15_000;
const IDS_AT_ONCE = 100;
const NO_TASKS = '暂无任务记录';

const whole = (value: unknown) => (Number.isInteger(value) && Number(value) > 0 ? Number(value) : undefined);

export class TaskMonitor {
  filters: TaskFilters = { kind: 'video', model: '', q: '', status: '', source: '' };
  rows: AdminTaskRow[] = [];
  tasksPage = 1;
  tasksPages = 1;
  pagerText = '';
  /** Shown in the table while it has no rows. */
  emptyText = NO_TASKS;
  /** The operator is waiting for a request. */
  busy = false;
  readonly taskSources = new Set(['web', 'api', 'desktop']);
  /** The selected tasks by id, in the order in which they were selected. Turning the page keeps them. */
  readonly taskSelection = new Map<string, AdminTaskRow>();
  readonly videoModels: ReturnType<typeof createVideoModels>;

  private tasksPageSize = 20;
  private listedModels: ModelSummary[] | null = null;
  /** The query whose rows are on the screen. */
  private tasksQueryKey = '';
  private readonly reads = latestRunOnly();
  private readonly upscaleReads = latestRunOnly();
  private taskUpscaleQueryKey = '';
  private reading = false;
  private taskRefreshPending = false;
  private taskRefreshFailures = 0;
  /** The error line shows a message of this monitor, which the next successful request removes. */
  private complains = false;
  private taskPollTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly admin: AdminConsole) {
    this.videoModels = createVideoModels(admin.data, () => {
      if (this.dropUnofferedModel()) void this.loadTasks({ background: true });
      admin.redraw();
    });
    const { signal } = admin;
    const refresh = () => this.requestAdminTaskRefresh();
    for (const name of ['focus', 'online', 'workspace:visibility']) window.addEventListener(name, refresh, { signal });
    document.addEventListener('visibilitychange', refresh, { signal });
    window.addEventListener('storage', event => event.key?.startsWith(storedKeys.taskListPrefix) && refresh(), { signal });
  }

  get listsVideos(): boolean {
    return this.filters.kind === 'video' || this.filters.kind === 'canvas';
  }

  modelOptions(): { value: string; label: string }[] {
    return modelChoices(this.offeredModels() ?? []);
  }

  /** Sets the filters for the next request, clears the selection and goes back to the first page. */
  setFilters(change: Partial<TaskFilters>): void {
    const otherKind = change.kind !== undefined && change.kind !== this.filters.kind;
    this.filters = { ...this.filters, ...change };
    if (otherKind) {
      this.listedModels = null;
      this.filters.model = '';
      if (this.filters.status === 'partial') this.filters.status = '';
    }
    this.taskSelection.clear();
    this.tasksPage = 1;
  }

  /** Shows errors itself instead of throwing. */
  async loadTasks({ background = false } = {}): Promise<void> {
    if (background && this.reading) {
      this.taskRefreshPending = true;
      return;
    }
    if (this.admin.tab !== 'tasks' || this.admin.signal.aborted) return;
    clearTimeout(this.taskPollTimer);
    const turn = this.reads.begin();
    const query = this.address();
    const rowsStay = query === this.tasksQueryKey;
    this.reading = true;
    this.taskRefreshPending = false;
    this.busy = !background;
    if (query !== this.taskUpscaleQueryKey) this.cancelUpscaleRead();
    if (!background && rowsStay) this.pagerText = '正在刷新，当前显示上次查询结果…';
    if (!background && !rowsStay) this.showNoRows('正在读取任务列表…', '正在查询…');
    if (this.listsVideos) void this.videoModels.refreshAdminTaskModels(!background);
    this.admin.redraw();

    const outcome = await request<ListReply>(query, { signal: turn.signal }).then(
      reply => ({ reply }),
      (error: unknown) => ({ error }),
    );
    if (!turn.current()) return;
    this.reading = false;
    this.busy = false;
    if ('error' in outcome) this.showFailure(outcome.error, background || rowsStay);
    else if (!this.show(outcome.reply)) {
      if (!background) return this.loadTasks();
      this.taskRefreshPending = true;
    }
    if (turn.current()) this.scheduleTaskRefresh(this.taskRefreshPending ? SOON_MS : EVERY_MS);
    this.admin.redraw();
  }

  cancelAdminTaskLoading(): void {
    clearTimeout(this.taskPollTimer);
    this.reads.end();
    this.videoModels.cancel();
    this.cancelUpscaleRead();
    this.reading = this.busy = this.taskRefreshPending = this.complains = false;
    this.taskRefreshFailures = 0;
  }

  private offeredModels(): ModelSummary[] | null {
    return this.listsVideos ? this.videoModels.onSale() : this.listedModels;
  }

  private dropUnofferedModel(): boolean {
    const { model } = this.filters;
    const gone = model !== '' && this.offeredModels()?.every(offered => offered.id !== model) === true;
    if (gone) this.setFilters({ model: '' });
    return gone;
  }

  private address(): string {
    const { kind, q, status, source, model } = this.filters;
    const query = {
      page: this.tasksPage,
      limit: this.tasksPageSize,
      q: q.trim(),
      status,
      source,
      model,
      compact: 1,
      view: 'list',
    };
    return withQuery(taskApiBase({ kind }), {
      ...query,
      ...(this.listsVideos && { kind }),
      ...(kind === 'image' && { includeModels: 1 }),
    });
  }

  private showNoRows(emptyText: string, pagerText: string): void {
    Object.assign(this, { rows: [], tasksQueryKey: '', tasksPages: 1, emptyText, pagerText });
  }

  private complain(error: unknown): void {
    this.complains = true;
    this.admin.pageError(error);
  }

  private showFailure(error: unknown, keepsRows: boolean): void {
    this.taskRefreshFailures += 1;
    const noImageList = this.filters.kind === 'image' && messageOf(error).includes('不支持的后台接口');
    if (refusesSignIn(error)) this.admin.showLogin();
    else if (noImageList)
      this.showNoRows('当前服务器尚未提供图片任务查询接口，需更新服务端后读取工作流生图记录。', '未读取到任务数据');
    else if (keepsRows) {
      if (this.tasksQueryKey) this.pagerText = '刷新未完成，当前显示上次查询结果';
      this.complain('任务状态刷新失败，正在重试；当前显示上次查询结果。');
    } else {
      this.showNoRows(messageOf(error, '任务加载失败，请重试'), '未读取到任务数据');
      this.complain(this.emptyText);
    }
  }

  /** Returns false if another query is needed, because the page or the chosen model no longer exists. */
  private show(reply: ListReply): boolean {
    if (this.filters.kind === 'canvas' && !reply.taskKindsSupported?.includes('canvas')) {
      this.showNoRows(NO_TASKS, '');
      this.complain(new Failure('当前服务端尚未支持画布生成分类，请更新配套服务端后查看'));
      return true;
    }
    this.taskRefreshFailures = 0;
    this.listedModels = reply.models ?? this.listedModels;
    if (this.dropUnofferedModel()) return false;

    const rows = [reply.tasks, reply.rows, reply.data].find(Array.isArray) ?? [];
    const total = typeof reply.total === 'number' && reply.total >= 0 ? reply.total : null;
    const page = whole(reply.page) ?? this.tasksPage;
    const servedSize = whole(reply.pageSize) ?? whole(reply.limit);
    const lastPage = Math.max(1, Math.ceil((total ?? Number.POSITIVE_INFINITY) / (servedSize ?? this.tasksPageSize)));
    this.tasksPage = Math.min(page, lastPage);
    if (this.tasksPage < page) return false;

    if (this.complains) this.admin.pageError('');
    this.complains = false;
    this.tasksPageSize = servedSize ?? (page === 1 && rows.length ? rows.length : this.tasksPageSize);
    this.emptyText = NO_TASKS;
    this.tasksQueryKey = this.address();
    const known = new Map(this.rows.map(row => [taskSelectionId(row), row.upscale]));
    const upscaleOf = (row: AdminTaskRow) =>
      this.listsVideos && isAccepted(row) ? (known.get(taskSelectionId(row)) ?? { status: 'loading' }) : undefined;
    this.setRows(rows.map(row => ({ ...row, upscale: upscaleOf(row) })));
    this.renderTaskPagination(total);
    if (this.listsVideos) void this.refreshAdminTaskUpscales();
    return true;
  }

  /** If the total is unknown, a full page means that there may be another one. */
  private renderTaskPagination(total: number | null): void {
    const { tasksPage: page, tasksPageSize: size } = this;
    this.tasksPages = total === null ? page + Number(this.rows.length >= size) : Math.max(1, Math.ceil(total / size));
    this.pagerText = total === null ? `第 ${page} 页` : pageText(page, this.tasksPages, total);
  }

  private setRows(rows: AdminTaskRow[]): void {
    this.rows = rows;
    for (const row of rows) {
      const source = row.source?.trim().toLowerCase();
      if (source) this.taskSources.add(source);
      // Keep selected tasks up to date, because their downloads need the newest address.
      if (this.taskSelection.has(taskSelectionId(row)) && row.upscale?.status !== 'loading')
        this.taskSelection.set(taskSelectionId(row), row);
    }
  }

  private cancelUpscaleRead(): void {
    this.upscaleReads.end();
    this.taskUpscaleQueryKey = '';
  }

  private async refreshAdminTaskUpscales(): Promise<void> {
    if (this.taskUpscaleQueryKey === this.tasksQueryKey) return;
    const turn = this.upscaleReads.begin();
    const ids = this.rows.filter(isAccepted).map(taskSelectionId);
    const jobs = new Map<string | undefined, AdminUpscaleJob>();
    let failed = false;
    this.taskUpscaleQueryKey = this.tasksQueryKey;
    try {
      for (let at = 0; at < ids.length; at += IDS_AT_ONCE) {
        const address = withQuery('/api/admin/video-upscales', { ids: ids.slice(at, at + IDS_AT_ONCE).join(',') });
        const reply = await request<{ jobs?: AdminUpscaleJob[] }>(address, { signal: turn.signal });
        for (const job of reply.jobs ?? []) jobs.set(job.taskId, job);
      }
    } catch {
      failed = true;
    }
    if (!turn.current()) return;
    this.taskUpscaleQueryKey = '';
    const stateOf = ({ upscale }: AdminTaskRow, id: string) => {
      if (!failed) return jobs.get(id) ?? { status: 'unknown' };
      return upscale?.status === 'loading' ? { status: 'unknown', readError: true } : upscale;
    };
    this.setRows(
      this.rows.map(row => (ids.includes(taskSelectionId(row)) ? { ...row, upscale: stateOf(row, taskSelectionId(row)) } : row)),
    );
    this.admin.redraw();
  }

  private scheduleTaskRefresh(delayMs: number): void {
    clearTimeout(this.taskPollTimer);
    const waitMs = this.taskRefreshFailures ? Math.min(MAX_BACK_OFF_MS, EVERY_MS * 2 ** (this.taskRefreshFailures - 1)) : delayMs;
    this.taskPollTimer = setTimeout(() => {
      this.taskRefreshPending = false;
      if (inView()) void this.loadTasks({ background: true });
      else this.scheduleTaskRefresh(EVERY_MS);
    }, waitMs);
  }

  /** Refreshes the list soon, but not while a request is running. Several calls cause one refresh. */
  private requestAdminTaskRefresh(): void {
    if (this.admin.tab !== 'tasks' || !inView() || this.taskRefreshPending) return;
    this.taskRefreshPending = true;
    if (!this.reading) this.scheduleTaskRefresh(SOON_MS);
  }
}
