// Chooses the reasoning model that splits documents into shots. It is the same setting as the chat's, and is changed under the
// chat's lock. API keys never reach the page.
import { Failure, messageOf } from '../../../../rules/failure.ts';
import { inferencePriceLabel, isReasoningModel, reasoningModels } from '../../../../rules/inference-models.ts';
import { lockNames } from '../../../../rules/stored-keys.ts';
import {
  customEntry,
  isAvailable,
  type ModelProfile,
  modelRoutes,
  type RouteReading,
  sameReading,
} from '../../../kit/model-route.ts';
import type { SelectedApi } from './ai-boundaries.ts';
import { requestBatchSplit } from './ai-split.ts';

export type ApiKind = SelectedApi['kind'];

interface PickerHost {
  /** The account and project of the batch. Undefined if the page has changed to another account or project. */
  scope(): { owner: string; projectId: string } | undefined;
  /** Runs the work while no other action of the panel can start. */
  lock(work: () => Promise<void>): Promise<void>;
  /**
   * Runs when loading starts and ends and when the reading is replaced, so that the form can read
   * the getters again.
   */
  changed(): void;
}

interface Entry {
  value: string;
  label: string;
}

const CALL_MS = 35_000;
const PURPOSE = 'chat';
const SCOPE_CHANGED = '项目或账号已切换';

const kindOf = (reading: RouteReading): ApiKind => (reading.custom ? 'custom' : 'general');
const profileOf = (reading: RouteReading, kind: ApiKind): ModelProfile =>
  kind === 'custom' ? reading.route.primary : reading.general;
/**
 * A missing or unparsable endpoint gives an empty string, where `new URL` alone would throw.
 */
const hostOf = ({ endpoint = '' }: ModelProfile) => (URL.canParse(endpoint) ? new URL(endpoint).hostname : '');

/**
 * Holds one reading of the setting and the reasoning models listed for it. `load` and `apply`
 * replace the reading; `selection` compares it with a fresh one just before a split.
 */
export class BatchApiPicker {
  loading = false;
  error = '';
  private reading: RouteReading | undefined;
  private models: string[] = [];
  /** Raised by every reset, so that answers to earlier requests are dropped. */
  private version = 0;

  /**
   * The scope is noted before the request and compared after it, because the page may change
   * account or project during the wait. `CALL_MS` takes effect only for calls with a body: without
   * one, `requestBatchSplit` puts its shorter `GET_MS` over it.
   */
  private readonly routes = modelRoutes(async (path, body, options) => {
    const { owner, projectId } = this.scope();
    const answer = await requestBatchSplit(path, body, {
      owner,
      timeoutMs: CALL_MS,
      ...(options && { ...options, fallback: 'API 切换失败' }),
    });
    if (this.scope().owner !== owner || this.scope().projectId !== projectId) throw new Failure(SCOPE_CHANGED);
    return answer;
  }, 'API 列表读取失败，请重试');

  constructor(private readonly host: PickerHost) {}

  private scope(): { owner: string; projectId: string } {
    const scope = this.host.scope();
    if (!scope) throw new Failure(SCOPE_CHANGED);
    return scope;
  }

  private read(): Promise<RouteReading> {
    return this.routes.read({ purpose: PURPOSE, task: PURPOSE, projectId: this.scope().projectId });
  }

  /**
   * The model list belongs to the reading it was fetched for, so it is emptied whenever the
   * reading is replaced.
   */
  private take(reading: RouteReading | undefined): void {
    this.reading = reading;
    this.models = [];
    this.host.changed();
  }

  /**
   * Errors of the work end up in `error` and are not thrown on, so callers of `load` and `apply`
   * must look at that field.
   */
  private async whileLoading(work: (isCurrent: () => boolean) => Promise<void>): Promise<void> {
    const { version } = this;
    const isCurrent = () => this.version === version;
    this.loading = true;
    this.error = '';
    this.host.changed();
    try {
      await work(isCurrent);
    } catch (error) {
      if (isCurrent()) this.error = messageOf(error, 'API 列表读取失败，请重试');
    }
    // After a reset, a newer load may already be running. Its loading flag must not be cleared by
    // the older one.
    if (isCurrent()) this.loading = false;
    this.host.changed();
  }

  /**
   * An unavailable API is no error here: the list just stays empty. The form learns of the new
   * list from the last `changed()` in `whileLoading`.
   */
  private async loadModels(reading: RouteReading, isCurrent: () => boolean): Promise<void> {
    if (!isAvailable(reading.profile)) return;
    const { models } = await this.routes.list(reading, { ownEndpoint: true });
    if (!Array.isArray(models)) throw new Failure('可用模型列表暂未读到，可用当前已保存模型或重新读取');
    if (isCurrent()) this.models = reasoningModels(models);
  }

  /**
   * Requests under way are not aborted. Since `loading` is cleared too, a new `load` can start at
   * once.
   */
  reset(): void {
    this.version++;
    this.loading = false;
    this.error = '';
    this.take(undefined);
  }

  async load(): Promise<void> {
    if (this.loading) return;
    await this.whileLoading(async isCurrent => {
      const reading = await this.read();
      if (!isCurrent()) return;
      // Taken before the models are fetched: if only the list fails, the saved choice is still
      // there and can be used.
      this.take(reading);
      await this.loadModels(reading, isCurrent);
    });
  }

  /** Switches to the other API, or to another model of the current one. */
  async apply(kind: ApiKind, model?: string): Promise<void> {
    // Captured before waiting for the lock, so that the change is compared with what the user saw
    // when choosing.
    const expected = this.reading;
    if (this.loading || !expected) return;
    const change = async (isCurrent: () => boolean) => {
      const reading = await this.routes.change({
        lock: lockNames.chatModel(this.scope().owner),
        expected,
        same: sameReading,
        changedText: 'API 配置已变化，请重新读取后选择',
        save: found => this.save(found, kind, model),
      });
      this.take(reading);
      // The reading that comes back must show the requested choice. It has already been taken, so
      // on a mismatch the form shows that reading together with the error.
      if (kindOf(reading) !== kind || (model && reading.profile.model !== model))
        throw new Failure('API 选择尚未确认，请重新读取');
      await this.loadModels(reading, isCurrent);
    };
    await this.host.lock(() => this.whileLoading(change));
  }

  /**
   * Both checks come before the first write, so a refused choice changes nothing. The route is
   * written if the kind changes, or if the custom API gets another model. Without a model, only
   * the kind can change.
   */
  private async save(reading: RouteReading, kind: ApiKind, model: string | undefined): Promise<void> {
    const profile = profileOf(reading, kind);
    if (!isAvailable(profile)) throw new Failure('所选 API 尚未配置');
    if (model && !isReasoningModel(model)) throw new Failure('请选择推理模型，生图或视频模型不能识别分镜');
    const isOtherModel = Boolean(model) && model !== profile.model;
    if (kind !== kindOf(reading) || (kind === 'custom' && isOtherModel)) {
      await this.routes.saveRoute(reading, kind === 'custom' ? customEntry(profile, model) : { source: 'inherit' });
    }
    // The general API's model is kept in the settings, not in the route. Going from custom to
    // general with another model therefore takes two writes, the route first; changing the model
    // while already on general takes only this one.
    if (kind === 'general' && isOtherModel) await this.routes.saveSettings(PURPOSE, customEntry(profile, model));
  }

  /**
   * Returns the API and model for one split. Reads the setting again, and throws if it has changed: the user must pay only for
   * the model that is shown.
   */
  async selection(): Promise<SelectedApi> {
    const shown = this.reading;
    if (this.loading) throw new Failure('请等待 API 列表加载完成');
    if (!shown) throw new Failure('请先读取并选择 API');
    const reading = await this.read();
    if (!sameReading(shown, reading)) {
      // The form now shows the changed setting, but the split still stops: the user has to see it
      // and start again.
      this.take(reading);
      throw new Failure('API 配置已变化，请核对当前选择后再次识别');
    }
    const { endpoint = '', model } = reading.profile;
    if (!isAvailable(reading.profile)) throw new Failure('平台尚未开通服务，请联系管理员');
    if (!isReasoningModel(model)) throw new Failure('请先选择推理模型，生图或视频模型不能识别分镜');
    // `batchAiInput` puts this into the request text, from which the key of the stored request is
    // made. The same chunk with another model is thus a new request.
    return { kind: kindOf(reading), endpoint, model };
  }

  // ---- What the form shows

  get kind(): ApiKind {
    return this.reading ? kindOf(this.reading) : 'general';
  }

  get isAvailable(): boolean {
    return this.reading !== undefined && isAvailable(this.reading.profile);
  }

  /**
   * Empty if nothing has been read or the saved model is not a reasoning model; `modelEntries`
   * then asks for a choice.
   */
  get model(): string {
    const model = this.reading?.profile.model;
    return isReasoningModel(model) ? model : '';
  }

  /**
   * Lists the available APIs, the general one first. If there are none, the single entry has an
   * empty value and its label tells why; `status` relies on that empty value.
   */
  apiEntries(): Entry[] {
    const { reading } = this;
    const entries = Object.entries({ general: '通用 API', custom: '对话 API' }).flatMap(([value, name]) => {
      const profile = reading && profileOf(reading, value as ApiKind);
      return profile && isAvailable(profile) ? [{ value, label: `${name} · ${hostOf(profile)}` }] : [];
    });
    return entries.length
      ? entries
      : [{ value: '', label: this.loading ? '正在读取…' : this.error ? '读取失败' : '尚未配置 API' }];
  }

  modelEntries(): Entry[] {
    // The saved model goes in front of the fetched ones, so it can be offered even while that list
    // is empty.
    const entries = reasoningModels([this.model, ...this.models]).map(id => ({ value: id, label: id }));
    if (this.model) return entries;
    const hasNone = this.isAvailable && !entries.length && !this.loading;
    const label = hasNone ? '没有可用的推理模型' : this.isAvailable ? '请选择推理模型' : '请先选择可用 API';
    return [{ value: '', label }, ...entries];
  }

  status(): string {
    if (this.error) return this.error;
    if (this.loading) return '正在读取 API 与模型…';
    // A first entry with a value means that another API is available, though the current one is
    // not.
    if (!this.isAvailable) return this.apiEntries()[0]?.value ? '请选择一个已配置的 API' : '平台尚未开通服务，请联系管理员。';
    const profile = this.reading?.profile;
    // A profile without its own billing unit gets its price from the catalog entry of the same
    // model, if there is one.
    const priced = profile?.billingUnit ? profile : profile?.catalog?.find(({ id }) => id === profile.model);
    return `平台推理服务 · ${inferencePriceLabel(priced)}；每批按实际用量结算。`;
  }
}
