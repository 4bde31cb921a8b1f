// The model that answers a conversation. The project's own setting for chat comes first, then the account's.
import type { EventDetails } from '../../../rules/events.ts';
import { Failure } from '../../../rules/failure.ts';
import { type InferenceModel, inferencePriceLabel } from '../../../rules/inference-models.ts';
import { lockNames } from '../../../rules/stored-keys.ts';
import { isFilled } from '../../../rules/text.ts';
import { isAvailable, type ModelRoutes, modelRoutes, type RouteReading } from '../../kit/model-route.ts';
import { messageInReply, request } from '../../kit/request.ts';
import { type AssistantHost, failureText } from '../assistant/host.ts';

const REQUEST_MS = 35_000;
/**
 * Five minutes. Within this time, opening the menu again reuses the fetched list if its source is
 * the same.
 */
const LIST_FRESH_MS = 300_000;
const UNREADABLE = '模型读取失败，请重试';

/**
 * Shortens ids of one known form: `gpt-5.1-LUNA` becomes "5.1 Luna" and `gpt-5` becomes "5". An id
 * with another ending, such as `gpt-5-mini`, doesn't match and is returned unchanged.
 */
export function chatModelLabel(id: string): string {
  const [, version, variant] = /^gpt-(\d+(?:\.\d+)?)(?:-(sol|astra|luna|terra))?$/i.exec(id) ?? [];
  if (!version) return id;
  return variant ? `${version} ${variant.charAt(0).toUpperCase()}${variant.slice(1).toLowerCase()}` : version;
}

/**
 * Tells which service a model list belongs to. The result contains a colon even without a reading,
 * so it never equals the empty source that `fetched` starts with.
 */
const sourceKey = (reading: RouteReading | null) => `${reading?.custom ? 'chat' : 'reasoning'}:${reading?.profile.endpoint}`;

export class ChatModelPicker {
  data: RouteReading | null = null;
  /** The model that is being saved. */
  saving: string | false = false;
  error = '';
  isOpen = false;
  /**
   * True only after a successful read. A failed read leaves the old `data` in place, so `model`
   * and `configured` test this flag too.
   */
  private ready = false;
  private loading: Promise<void> | null = null;
  private fetching = false;
  private offered: string[] = [];
  private entries: InferenceModel[] = [];
  private fetched = { at: 0, source: '' };
  private readonly routes: ModelRoutes;

  constructor(
    private readonly host: AssistantHost,
    private readonly projectId: () => string,
  ) {
    const texts = { message: messageInReply, fallback: UNREADABLE, unreadableText: UNREADABLE };
    this.routes = modelRoutes(async (path, json, options) => {
      host.guard();
      // An explicit method wins; otherwise a request with a body is a POST and one without is a
      // GET.
      const method = options?.method ?? (json ? 'POST' : 'GET');
      const reply = await request(path, { method, json, owner: host.owner, timeoutMs: REQUEST_MS, ...texts });
      // Checked again after the wait, so that a guard that throws by now keeps the reply from
      // being used.
      host.guard();
      return reply;
    }, '平台模型配置不完整，请联系管理员');

    const reload = () => void (host.shown && this.load(true));
    const settingsChanged = (event: Event) => {
      if ((event as CustomEvent<EventDetails['workflow:api-settings']>).detail?.owner !== host.owner) return;
      // The old list may belong to the old settings. Zeroing the time makes `read` replace it even
      // if the source key stays the same.
      this.offered = [];
      this.fetched.at = 0;
      reload();
    };
    window.addEventListener('workspace:visibility', reload, { signal: host.life });
    window.addEventListener('workflow:api-settings', settingsChanged, { signal: host.life });
  }

  /** The id of the current model. Empty until it has been read. */
  get model(): string {
    return (this.ready && this.data?.profile.model) || '';
  }

  get configured(): boolean {
    return this.ready && this.data !== null && isAvailable(this.data.profile);
  }

  get reading(): boolean {
    return this.fetching || this.loading !== null;
  }

  get names(): string[] {
    // The current model comes first, even if it is no longer offered. With "b" current and "a",
    // "b" offered, the result is "b", "a". Before the first read, the filter drops the empty id.
    return [...new Set([this.data?.profile.model ?? '', ...this.offered])].filter(Boolean);
  }

  label(model: string): string {
    return this.entry(model)?.name || chatModelLabel(model);
  }

  price(model: string): string {
    return inferencePriceLabel(this.entry(model));
  }

  /** Never fails: a failure becomes `error`. */
  async load(force = false): Promise<void> {
    // An unforced call shares the read that is running. A forced call needs newer data, so it
    // waits and then starts its own read; the loop makes it wait again if another forced caller
    // got there first.
    while (this.loading) {
      await this.loading;
      if (!force) return;
    }
    if (this.host.dead || (this.ready && !force)) return;
    this.loading = this.read().finally(() => {
      this.loading = null;
      this.host.redraw();
    });
    await this.loading;
  }

  async open(): Promise<void> {
    if (this.locked || this.host.dead) return;
    // Started before the redraw, so that the flyout already shows the loading state when it
    // appears.
    const loaded = this.load(true);
    this.isOpen = true;
    this.host.redraw();
    await loaded;
    // The user may have closed the menu, or the read may have failed, during the wait.
    if (this.isOpen && this.configured && Date.now() - this.fetched.at >= LIST_FRESH_MS) await this.fetchModels();
  }

  close(): void {
    this.isOpen = false;
    this.host.redraw();
  }

  async fetchModels(refresh = false): Promise<void> {
    if (this.fetching || this.saving || this.host.busy) return;
    this.fetching = true;
    this.error = '';
    this.host.redraw();
    try {
      if (refresh) await this.load(true);
      const reading = this.data;
      // `load` doesn't throw, so a failed refresh shows up here as `configured` being false, with
      // its message in `error`.
      if (!reading || !this.configured) throw new Failure(this.error || '平台服务尚未开通，请联系管理员');
      const { models, catalog = [] } = await this.routes.list(reading, { ownEndpoint: true });
      if (!Array.isArray(models)) throw new Failure('暂时无法获取模型列表，请稍后重试');
      // The route may have been read again while the list was on its way. A list from the former
      // source is dropped, and the `finally` block still ends the loading state.
      if (sourceKey(reading) !== sourceKey(this.data)) return;
      this.entries = catalog;
      this.offered = models.filter(name => isFilled(name, 200));
      this.fetched = { at: Date.now(), source: sourceKey(reading) };
    } catch (error) {
      this.error = failureText(error);
    } finally {
      this.fetching = false;
      this.host.redraw();
    }
  }

  async apply(model: string): Promise<void> {
    const { host, data: expected } = this;
    if (this.saving || this.reading || this.locked || !this.ready || !expected || !this.names.includes(model)) return;
    if (model === this.model) return this.close();
    this.saving = model;
    // `locked` includes this flag, so it is set only after the check above. Failures are caught
    // below, so the lines after the `catch` release it in either case.
    host.busy = true;
    host.redraw();
    try {
      this.data = await this.routes.change({
        lock: lockNames.chatModel(host.owner),
        expected,
        changedText: '模型配置已变化，请刷新列表后选择',
        save: found => this.routes.saveModel(found, model, { ownPurpose: true }),
      });
      // A reply that names another model counts as a failure: the menu stays open and shows the
      // message.
      if (this.data.profile.model !== model) throw new Failure('模型切换未获确认，请刷新后查看');
      this.error = '';
      this.isOpen = false;
    } catch (error) {
      this.error = failureText(error);
    }
    this.saving = false;
    host.busy = false;
    host.redraw();
  }

  private get locked(): boolean {
    return this.host.busy || Boolean(this.host.doc.value.pending);
  }

  private entry(model: string): InferenceModel | undefined {
    // The route's own catalog is searched first, so its entry wins over a fetched one with the
    // same id.
    return [...(this.data?.general.catalog ?? []), ...this.entries].find(({ id }) => id === model);
  }

  private async read(): Promise<void> {
    try {
      this.data = await this.routes.read({ purpose: 'chat', task: 'chat', projectId: this.projectId() });
      // Opening the menu reads the route again, but doesn't fetch a list that is still fresh. So keep such a list.
      const keepsList = this.fetched.source === sourceKey(this.data) && Date.now() - this.fetched.at < LIST_FRESH_MS;
      if (!keepsList) {
        this.entries = this.data.general.catalog ?? [];
        this.offered = this.entries.map(({ id }) => id);
        // Marks the list as not fetched. The age computed in `open` is then far above five
        // minutes, so the full list is requested.
        this.fetched.at = 0;
      }
      this.ready = true;
      this.error = '';
    } catch (error) {
      this.ready = false;
      this.error = failureText(error);
    }
  }
}
