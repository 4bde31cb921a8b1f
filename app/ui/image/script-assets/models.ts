// Reads and changes the reasoning model that extracts assets.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { isReasoningModel, modelChoices, reasoningModels } from '../../../rules/inference-models.ts';
import { lockNames } from '../../../rules/stored-keys.ts';
import { EXTRACT_PATH, plainStudioRequest, type SendRequest } from '../../kit/durable-request.ts';
import { type ModelProfile, type ModelRoutes, modelRoutes, type RouteReading, sameReading } from '../../kit/model-route.ts';
import { withUserMessage } from '../../kit/request.ts';
import { currentRequest } from './draft.ts';
import type { Ticket, Workspace } from './workspace.ts';

const PLACE = { purpose: 'assets' };
/**
 * Milliseconds: an extraction may take four and a half minutes, any other request 35 seconds.
 */
const LIMIT_MS = { extraction: 270_000, other: 35_000 };
const OUTDATED =
  '当前解析服务尚未更新，原文引用修复还未生效；请联系管理员更新服务后，再点击“检查解析服务更新”。本次未调用模型，请勿反复重试或修改原文来绕过。原文与已完成进度保留。';

/** Sends requests for the draft that is open now. A request fails if this draft is closed before the answer arrives. */
export const requestFor =
  (workspace: Workspace, { guard, signal }: Ticket): SendRequest =>
  async (path, body, options) => {
    // This check stops a request for a closed draft before it is sent. The one after the answer
    // keeps a late result from reaching the caller.
    guard();
    const answer = await plainStudioRequest(path, body, {
      owner: workspace.composer.context().owner,
      method: options?.method,
      signal,
      timeoutMs: path === EXTRACT_PATH ? LIMIT_MS.extraction : LIMIT_MS.other,
      fallback: '推理请求失败',
      unreadable: '推理请求失败',
    });
    guard();
    return answer;
  };

/**
 * The version must be a whole number from 2 up. A missing version, 1 or the string "2" counts as
 * outdated.
 */
const isUpToDate = ({ extractionProtocol: version }: ModelProfile) => Number.isInteger(version) && Number(version) >= 2;
/**
 * Leaves out the protocol version, so that an updated service alone doesn't look like a changed
 * configuration. The comparison is of JSON text, so the order of the keys matters too.
 */
const besideProtocol = ({ extractionProtocol: _, ...rest }: ModelProfile) => JSON.stringify(rest);

interface ModelState {
  held: RouteReading | null;
  listed: string[];
  loading: boolean;
  /** True while the button "重新读取模型" is shown. */
  needsReload: boolean;
}

/**
 * Keeps the last reading of the settings in `held`, which the three operations share. `load` fills
 * it and then the model list, `choose` hands it over as the expected value when it saves another
 * model, and `confirmSettings` compares it with a new reading before a paid request.
 */
export class ExtractionModels {
  /** A draft gets a new state each time it is opened, so that a late answer can't change the draft that is open now. */
  private readonly states = new WeakMap<AbortSignal, ModelState>();

  constructor(private readonly workspace: Workspace) {}

  /**
   * The state is created on first use and keyed by the signal of the open draft. The weak map lets
   * it go together with that signal.
   */
  get state(): ModelState {
    const { signal } = this.workspace.ticket();
    const state = this.states.get(signal) ?? { held: null, listed: [], loading: false, needsReload: false };
    this.states.set(signal, state);
    return state;
  }

  get settings(): ModelProfile | undefined {
    return this.state.held?.profile;
  }

  get isUsable(): boolean {
    return this.settings?.configured === true && isReasoningModel(this.settings.model);
  }

  get isOutdated(): boolean {
    return this.settings?.configured === true && !isUpToDate(this.settings);
  }

  /**
   * If no reasoning model is set, an empty choice comes first, and its label tells why: still
   * loading, nothing chosen yet, or service not configured.
   */
  get field(): { value: string; choices: { value: string; label: string }[]; hasModels: boolean } {
    const { settings, state } = this;
    const choices = modelChoices(settings?.model, state.listed, settings?.catalog);
    const hasModels = Boolean(settings?.catalog?.length) || state.listed.length > 0;
    if (isReasoningModel(settings?.model)) return { value: settings.model, choices, hasModels };
    const label = state.loading ? '正在读取模型…' : settings?.configured ? '请选择推理模型' : '平台服务尚未开通，请联系管理员';
    return { value: '', choices: [{ value: '', label }, ...choices], hasModels };
  }

  private updateMessage(): string {
    const request = currentRequest(this.workspace.draft);
    return request ? `${OUTDATED}原请求编号：${request.requestId}` : OUTDATED;
  }

  private routes(ticket: Ticket): ModelRoutes {
    return modelRoutes(requestFor(this.workspace, ticket), '推理模型读取失败');
  }

  /**
   * State and ticket are taken once at the start. If another draft is opened during the work, the
   * flags are still reset on the state they were set on, and the error message is dropped.
   */
  private async whileLoading(work: (routes: ModelRoutes, state: ModelState, ticket: Ticket) => Promise<void>): Promise<void> {
    const { workspace, state } = this;
    const ticket = workspace.ticket();
    state.loading = true;
    workspace.redraw();
    try {
      await work(this.routes(ticket), state, ticket);
    } catch (error) {
      state.needsReload = true;
      // fetch reports an abort or a timeout as a DOMException, whose wording comes from the
      // browser, so a fixed text is shown instead.
      const isLate = error instanceof DOMException;
      if (ticket.current()) workspace.say(isLate ? '推理请求失败' : messageOf(withUserMessage(error), '推理请求失败'), true);
    }
    state.loading = false;
    workspace.redraw();
  }

  async load(): Promise<void> {
    const { workspace } = this;
    if (!workspace.scope || workspace.conflict || this.state.loading) return;
    // The old reading is cleared first, so a failed load leaves no settings that look valid.
    Object.assign(this.state, { held: null, listed: [], needsReload: false });
    await this.whileLoading(async (routes, state) => {
      const held = await routes.read(PLACE);
      state.held = held;
      // Shows the settings before the slower step of listing the models, which is skipped if the
      // service isn't configured.
      workspace.redraw();
      if (!held.profile.configured) return;
      const { models } = await routes.list(held);
      if (!Array.isArray(models)) throw new Failure('模型列表读取失败，请重新读取');
      state.listed = reasoningModels(models);
      if (!this.isUsable)
        workspace.say(state.listed.length ? '请选择一个推理模型后开始提取。' : '平台暂无可用推理模型，请联系管理员。');
      else if (this.isOutdated) workspace.say(this.updateMessage(), true);
    });
  }

  async choose(model: string): Promise<void> {
    const { workspace, field } = this;
    const { held, loading } = this.state;
    // Nothing is saved for a choice that is impossible or changes nothing. The redraw shows the
    // current value again.
    if (!held || workspace.busy || loading || !field.hasModels || !isReasoningModel(model) || model === field.value) {
      workspace.redraw();
      return;
    }
    await this.whileLoading(async (routes, state, ticket) => {
      try {
        const confirmed = await routes.change({
          lock: lockNames.chatModel(workspace.composer.context().owner),
          expected: held,
          check() {
            if (!ticket.current()) throw new Failure('项目已切换');
          },
          same: sameReading,
          changedText: 'API 配置已变化，请重新读取模型后选择',
          save: found => routes.saveModel(found, model),
        });
        const { profile } = confirmed;
        // The new reading must itself name the chosen model. Until then the choice doesn't count
        // as made.
        if (profile.model !== model || !profile.configured) throw new Failure('模型选择尚未确认，请重新读取');
        state.held = confirmed;
        workspace.say(profile.selectionSource === 'inherit' ? `已选择 ${model}，沿用通用推理模型。` : `已选择 ${model}。`);
      } catch (error) {
        // After a failure it is unknown which model is in force, so the reading is dropped.
        // whileLoading catches the error, shows it and asks for a reload.
        state.held = null;
        throw error;
      }
    });
  }

  /**
   * Reads the settings again before a paid request. Returns false if the service was outdated until now: the user has then only
   * pressed "检查解析服务更新", so no paid request may follow.
   */
  async confirmSettings(ticket: Ticket): Promise<boolean> {
    // `before` must be taken before `held` is replaced below. Without an earlier reading it is
    // empty, so an up-to-date service is then reported as changed and nothing is paid.
    const { workspace, state, settings: before = {} } = this;
    const found = await this.routes(ticket).read(PLACE);
    // Stores the message in the run, so it is saved with the draft. Without a run there is nowhere
    // to keep it.
    const keepError = (error: string) => {
      if (!workspace.draft.work) return;
      workspace.draft.work.error = error;
      workspace.save();
    };
    if (!isUpToDate(found.profile)) {
      state.held = found;
      keepError(this.updateMessage());
      throw new Failure(this.updateMessage());
    }
    // If only the protocol went from 1 to 2, both sides are equal and the method goes on. Another
    // model makes them differ and ends the request.
    if (besideProtocol(found.profile) !== besideProtocol(before)) {
      state.held = null;
      state.needsReload = true;
      throw new Failure('推理模型配置已变化，请重新读取模型后选择');
    }
    state.held = found;
    // True means that the service was up to date at the earlier reading as well, so the click was
    // meant for the extraction itself.
    if (isUpToDate(before)) return true;
    keepError('');
    workspace.say('解析服务已更新，原文与进度保留。请点击提取或重试本批；本次检查没有调用模型。');
    return false;
  }
}
