// Reads the model list: one load at a time for each account and service. Ready models stay usable while others load or after
// others have failed. A failed refresh leaves the models in the list, but may mark them as unavailable.
import { messageOf } from '../../../rules/failure.ts';
import { isObject, objectOf, stringOf } from '../../../rules/records.ts';
import { authState } from '../account/state.ts';
import { element } from '../elements.ts';
import { factsOf } from '../failure.ts';
import { derodoRequest } from '../request.ts';
import { setStatus, setStatusSuccess } from '../status-line.ts';
import { modelCapabilitiesFor, modelCatalogScope, modelsEndpoint } from './catalog.ts';
import { readModel } from './rows.ts';
import { renderDerodoModels } from './selects.ts';
import { type ModelCatalogRow, videoModels } from './state.ts';

/** The load that is running. `done` resolves when everything is read, `ready` as soon as some models can be used. */
interface DerodoModelsRequest {
  scope: string;
  checkOnly: boolean;
  done: Promise<ModelCatalogRow[]>;
  ready: Promise<ModelCatalogRow[]>;
  refresh?: Promise<ModelCatalogRow[]> | null;
}
let derodoModelsRequest: DerodoModelsRequest | null = null;

type Rows = ModelCatalogRow[];

export interface LoadOptions {
  /** Says nothing on the status line. */
  silent?: boolean;
  /** Waits for every group of models instead of the first usable ones. */
  waitForAll?: boolean;
  /** A check in the background: nothing is drawn when nothing has changed. */
  checkOnly?: boolean;
}

export function loadDerodoModels({ silent = false, waitForAll = false, checkOnly = false }: LoadOptions = {}): Promise<Rows> {
  const scope = modelCatalogScope();
  const running = derodoModelsRequest;
  if (running?.scope === scope) {
    if (!running.checkOnly || checkOnly) return waitForAll ? running.done : running.ready;
    // A check may skip models. All callers who want the whole list share one load that follows the check.
    running.refresh ??= running.done.then(() =>
      modelCatalogScope() === scope ? loadDerodoModels({ silent, waitForAll: true }) : [],
    );
    return running.refresh;
  }

  let usable: (rows: Rows) => void = () => {};
  const ready = new Promise<Rows>(resolve => {
    usable = resolve;
  });
  const load: DerodoModelsRequest = { scope, checkOnly, ready, done: ready };
  derodoModelsRequest = load;
  const run = new CatalogRun({ silent, checkOnly }, () => derodoModelsRequest === load && modelCatalogScope() === scope, usable);
  if (videoModels.modelCatalogScope !== scope) {
    forgetCatalog();
    videoModels.set({ modelLoadError: '' });
    renderDerodoModels([]);
    videoModels.set({ modelCatalogScope: scope });
  }
  load.done = run.whole().finally(() => {
    if (derodoModelsRequest === load) derodoModelsRequest = null;
  });
  load.done.then(usable);
  return waitForAll ? load.done : load.ready;
}

function forgetCatalog(): void {
  videoModels.set({ modelManifestEntries: null, modelCatalogMode: '', modelSyncWarning: '' });
}

function showLoading(loading: boolean): void {
  videoModels.set({ modelsLoading: loading });
  const button = element('refreshDerodoModelsBtn');
  if (button) {
    button.disabled = loading;
    button.ariaBusy = String(loading);
    const words = loading ? '加载中' : '刷新';
    if (button.querySelector('svg')) button.ariaLabel = words;
    else button.textContent = words;
  }
}

const groupOf = (row: ModelCatalogRow) => stringOf(row.catalogGroup);
const idOf = (row: ModelCatalogRow) => readModel(row).id;
const byId = (rows: Rows | null | undefined) => new Map((rows ?? []).map(row => [idOf(row), row]));
const published = (): Rows => videoModels.modelCatalogEntries ?? [];
/** The form in which values are compared. The time of the last check doesn't count. */
const comparableText = (value: unknown) =>
  JSON.stringify(value, (key, field: unknown) => (key === 'capabilitiesCheckedAt' ? undefined : field));
const statusOf = (row: ModelCatalogRow) => modelCapabilitiesFor(idOf(row)).catalogStatus ?? '';
const unusable = (rows: Rows) => rows.filter(row => ['unavailable', 'incomplete'].includes(statusOf(row))).length;

const unavailable = (row: ModelCatalogRow, catalogError: string, more: object = {}): ModelCatalogRow => ({
  ...row,
  catalogStatus: 'unavailable',
  catalogError,
  ...more,
});

/** True if there was no answer, or if the failure may be over in a minute. */
const isTransient = (error: unknown) => {
  const { status } = factsOf(error);
  return !status || [200, 408, 425, 429].includes(status) || status >= 500;
};

class CatalogRun {
  /** True once the cloud has given a valid list of models. */
  private manifestRead = false;

  constructor(
    private readonly options: { silent: boolean; checkOnly: boolean },
    /** Returns false once another load has started or the account has changed. Nothing may be published or recorded then. */
    private readonly isCurrent: () => boolean,
    private readonly usable: (rows: Rows) => void,
  ) {}

  async whole(): Promise<Rows> {
    if (!authState.authenticated) {
      forgetCatalog();
      videoModels.set({ modelLoadError: '' });
      renderDerodoModels([]);
      showLoading(false);
      return [];
    }
    if (!this.options.checkOnly) showLoading(true);
    try {
      return await this.read();
    } catch (error) {
      return this.isCurrent() ? this.failed(error) : [];
    } finally {
      if (this.isCurrent()) showLoading(false);
    }
  }

  private request(query: string, timeoutMs?: number): Promise<unknown> {
    const endpoint = modelsEndpoint();
    return derodoRequest(`${endpoint}${endpoint.includes('?') ? '&' : '?'}${query}`, { timeoutMs });
  }

  private async read(): Promise<Rows> {
    const reply = await this.request('catalog=manifest', 20_000);
    if (!this.isCurrent()) return [];
    const fields = objectOf(reply);
    const list = [reply, fields.data, fields.models, fields.pricing, fields.list].find(Array.isArray) as unknown[] | undefined;
    if (!list) throw new Error('接口未返回模型列表');
    const mode = fields.catalogMode === 'configured' || fields.catalogMode === 'progressive' ? fields.catalogMode : '';
    if (mode === 'configured') {
      const ids = list.map(row => (isObject(row) && typeof row.id === 'string' ? row.id.trim() : ''));
      if (ids.includes('') || new Set(ids).size !== ids.length) throw new Error('接口返回的模型列表无效');
    }
    this.manifestRead = true;
    const manifest = list.map(row => (isObject(row) ? row : { id: stringOf(row) }));

    const known = videoModels.modelCatalogMode === mode ? videoModels.modelManifestEntries : null;
    const text = mode === 'configured' ? JSON.stringify : comparableText;
    if (this.options.checkOnly && known && text(manifest) === text(known)) {
      if (mode === 'configured') this.settle(published());
      return published();
    }
    const rows = mode === 'progressive' ? await this.readGroups(manifest) : manifest;
    if (!this.isCurrent()) return [];
    videoModels.set({ modelManifestEntries: mode ? manifest : null, modelCatalogMode: mode });
    renderDerodoModels(rows);
    this.settle(rows);
    if (!this.options.silent) {
      if (videoModels.modelLoadError) setStatus(videoModels.modelLoadError, true);
      else setStatusSuccess(`已加载视频模型 ${rows.length} 个`);
    }
    return rows;
  }

  private settle(rows: Rows): void {
    const count = unusable(rows);
    videoModels.set({
      modelSyncWarning: '',
      modelLoadError: count ? `${count} 个模型目录或参数暂不可用，已就绪的模型仍可使用` : '',
    });
  }

  /** Asks for each group of models separately, so that some can be used while others are still loading. */
  private async readGroups(manifest: Rows): Promise<Rows> {
    const before = byId(published());
    const kept = byId(videoModels.modelManifestEntries);
    const isChanged = (row: ModelCatalogRow) =>
      !this.options.checkOnly || !before.has(idOf(row)) || comparableText(row) !== comparableText(kept.get(idOf(row)));
    const groups = new Set(manifest.filter(isChanged).map(groupOf));
    let rows = manifest.map(row =>
      groups.has(groupOf(row)) ? row : { ...(before.get(idOf(row)) ?? row), catalogGroup: row.catalogGroup },
    );
    const publish = () => {
      renderDerodoModels(rows);
      const count = unusable(rows);
      videoModels.set({ modelLoadError: count ? `${count} 个模型暂不可用，其他已就绪模型可直接使用` : '' });
      if (rows.some(row => statusOf(row) === 'ready')) this.usable(rows);
    };

    if (groups.size) showLoading(true);
    publish();
    await Promise.all(
      [...groups].filter(Boolean).map(async group => {
        const answer = await this.readGroup(
          group,
          manifest.filter(row => groupOf(row) === group),
        );
        if (!this.isCurrent()) return;
        rows = rows.map(row => (groupOf(row) === group ? (answer.get(idOf(row)) ?? row) : row));
        publish();
      }),
    );
    return rows;
  }

  private async readGroup(group: string, rows: Rows): Promise<Map<string, ModelCatalogRow>> {
    try {
      const { data } = objectOf(await this.request(`catalog_group=${encodeURIComponent(group)}`));
      if (!Array.isArray(data)) throw new Error('模型目录响应无效');
      const answered = byId(data.map(objectOf));
      return byId(
        rows.map(row => {
          const full = answered.get(idOf(row));
          if (full) return { ...full, catalogGroup: group };
          return unavailable(row, '该模型已上架，但当前参数未返回，请刷新或联系管理员核对', { catalogRetryable: false });
        }),
      );
    } catch (error) {
      return byId(rows.map(row => unavailable(row, messageOf(error, '当前模型加载失败，请稍后重试'))));
    }
  }

  private failed(error: unknown): Rows {
    videoModels.set({ modelLoadError: messageOf(error, '视频模型加载失败') });
    const keeps = videoModels.modelCatalogMode === 'configured' && videoModels.modelManifestEntries && published().length > 0;
    if (!this.manifestRead && isTransient(error) && keeps) {
      videoModels.set({ modelSyncWarning: '模型列表暂未刷新，已保留上次选项，稍后自动重试。价格和可用性以提交时校验为准。' });
      return published();
    }
    forgetCatalog();
    // Keep only ids and names, so that the user's choice isn't lost. Everything else may have changed.
    renderDerodoModels(
      published().map(row => {
        const { id, name } = readModel(row);
        return unavailable({ id, name, capabilitiesSource: 'live' }, '模型目录读取失败，请稍后刷新重试');
      }),
    );
    if (!this.options.silent) setStatus(messageOf(error, 'DerODO 模型列表加载失败'), true);
    return [];
  }
}
