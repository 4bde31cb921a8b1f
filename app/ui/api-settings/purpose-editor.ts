// The form that sets the AI service for one purpose, such as making images. It runs one request at a time, and keeps its input
// while another purpose is shown.
import { Failure } from '../../rules/failure.ts';
import { failed, type Message, NO_MESSAGE } from '../kit/account/account-page.tsx';
import type { RequestOptions } from '../kit/request.ts';
import {
  choiceOf,
  effectiveText,
  type Form,
  formOf,
  lacksKey,
  modelNames,
  normalize,
  PURPOSES,
  type Purpose,
  type Settings,
} from './settings.ts';

/**
 * `models` is unknown because it comes straight from the reply; `listModels` checks that it is an
 * array before use.
 */
export interface Reply {
  settings?: Settings;
  effective?: Settings;
  models?: unknown;
  demo?: boolean;
  message?: string;
}

/**
 * What the editor needs from its page. The editor's fields are plain values, so a change becomes
 * visible only through `draw`.
 */
export interface EditorPage {
  request(path: string, options: RequestOptions): Promise<Reply>;
  saved(purpose: Purpose, settings: Settings): void;
  draw(): void;
}

/**
 * `names` is null until a list has been fetched, while an empty array means the service returned
 * no usable names. This object is shared as the starting value, so changes must replace `list`
 * with a copy, never write into it.
 */
const NO_LIST = { names: null as string[] | null, open: false, query: '', choice: '' };
/**
 * Used where a timeout leaves it open whether the server has acted on the request.
 */
const UNKNOWN_OUTCOME = '请求超时，请重新读取配置确认结果。';

export class PurposeEditor {
  settings: Settings | null = null;
  draft: Form;
  list = NO_LIST;
  work: '' | 'reading' | 'testing' | 'listing' | 'saving' = '';
  /** True if the cloud can't store settings for this purpose yet. */
  unsupported = false;
  message: Message = NO_MESSAGE;

  constructor(
    readonly purpose: Purpose,
    private readonly page: EditorPage,
  ) {
    // Without settings the draft gets the purpose's first source: `site` for images, `custom` for
    // the others.
    this.draft = formOf(purpose, null);
  }

  get dirty(): boolean {
    // Comparing as text relies on both forms having their fields in the same order. `formOf` sets
    // that order and the spread in `edit` keeps it. A typed key makes the form dirty, because
    // `formOf` leaves the key empty.
    return JSON.stringify(this.draft) !== JSON.stringify(formOf(this.purpose, this.settings));
  }

  get locked(): boolean {
    return this.work !== '' || !this.settings || this.unsupported;
  }

  get inForce(): string {
    // Describes the stored settings, not the draft, so unsaved edits don't change it.
    return `${this.settings && choiceOf(this.settings) === 'inherit' ? '跟随通用推理 · ' : ''}${effectiveText(this.settings)}`;
  }

  get summary(): string {
    if (this.unsupported) return '跟随通用推理 · 待服务端更新';
    if (!this.settings) return this.work ? '读取中…' : '读取失败，可重试';
    return `${this.dirty ? '未保存 · ' : ''}${this.inForce}`;
  }

  get saveState(): string {
    if (this.work) return '处理中';
    if (this.unsupported) return '待更新';
    if (this.dirty) return '未保存';
    return this.settings ? '已保存' : '未读取';
  }

  load({ keepForm = false, openOnCustom = false } = {}): Promise<void> {
    return this.#run('reading', '正在读取配置…', async () => {
      const reply = await this.page.request(this.#path('settings'), { timeoutText: '读取超时，请点击“重新读取”。' });
      // Must be decided before `#take`, which replaces both the settings and the draft. Afterwards
      // the form would no longer count as dirty and the user's input would be gone.
      const kept = keepForm && this.dirty ? this.draft : null;
      const { purpose } = this.#take(reply);
      // The reply must name the requested purpose. For these two, any other or absent name is
      // taken to mean that the server has no separate settings for them, and the form stays
      // locked.
      this.unsupported = (this.purpose === 'assets' || this.purpose === 'storyboard') && purpose !== this.purpose;
      if (kept) this.draft = kept;
      if (this.unsupported) return failed('服务端尚未支持此用途的独立配置，当前沿用通用推理。服务端更新后可分别保存。');
      if (openOnCustom) this.draft = { ...this.draft, source: 'custom' };
      return { text: this.dirty ? '已更新当前生效信息；你的修改尚未保存。' : '已读取配置，修改后请保存。' };
    });
  }

  edit(change: Partial<Form>): void {
    if (this.locked) return;
    const before = this.draft;
    this.draft = { ...before, ...change };
    // A list belongs to the address and key it was fetched with, so changing either drops it.
    if (this.draft.endpoint !== before.endpoint || this.draft.apiKey !== before.apiKey) this.list = NO_LIST;
    // Typing another name by hand removes the note about the picked model.
    if (this.draft.model !== this.list.choice) this.list = { ...this.list, choice: '' };
    this.#say({ text: this.dirty ? '有未保存的修改，点击“保存配置”后生效。' : '当前显示的是已保存配置。' });
  }

  /** Returns false and shows the reason if the form needs a key and has none. */
  hasKey(): boolean {
    if (!lacksKey(this.purpose, this.settings, this.draft)) return true;
    this.#say(failed('首次配置或更换 API 地址时，请填写对应的 API Key。'));
    return false;
  }

  test(): Promise<void> {
    return this.#run('testing', '正在测试鉴权与模型列表…', async () => {
      const { demo, message } = await this.page.request(this.#path('test'), {
        method: 'POST',
        json: this.#body(),
        timeoutText: UNKNOWN_OUTCOME,
      });
      return {
        text: `${demo ? '模拟检查完成。' : '连接成功。'}${message || '鉴权与模型列表可用。'} 测试未保存配置。`,
        kind: 'ok',
      };
    });
  }

  save(): Promise<void> {
    return this.#run('saving', '正在保存配置…', async () => {
      const reply = await this.page.request(this.#path('settings'), {
        method: 'PUT',
        json: this.#body(),
        timeoutText: UNKNOWN_OUTCOME,
      });
      const settings = this.#take(reply);
      // For images the page gets the effective settings from the reply, or an empty object; for
      // the other purposes, the settings just taken in.
      this.page.saved(this.purpose, this.purpose === 'image' ? (reply.effective ?? {}) : settings);
      return { text: `配置已保存，后续${PURPOSES[this.purpose].title}任务将使用此选择。`, kind: 'ok' };
    });
  }

  listModels(): Promise<void> {
    // Closes the picker but keeps the old names, so they can still be chosen from if the request
    // fails.
    this.list = { ...this.list, open: false };
    return this.#run('listing', '正在读取此 Key 的模型列表，不会生成内容或保存配置…', async () => {
      // Shares the path of the connection test; this flag asks for names instead.
      const json = { ...this.#body(), listModels: true };
      const { models, demo } = await this.page.request(this.#path('test'), {
        method: 'POST',
        json,
        timeoutText: '拉取超时，请稍后重试。',
      });
      if (!Array.isArray(models)) throw new Failure('服务端尚未支持拉取模型，请更新云端接口后重试；仍可手动填写模型名称。');
      const names = modelNames(models);
      this.list = { ...this.list, names, open: true, query: '' };
      return { text: `${demo ? '模拟列表：' : ''}服务商返回 ${names.length} 个模型。选择后点击“保存配置”生效。` };
    });
  }

  showList(change: { open?: boolean; query?: string }): void {
    this.list = { ...this.list, ...change };
    this.page.draw();
  }

  pick(model: string): void {
    if (this.locked) return;
    this.edit({ model });
    // Must follow `edit`, which clears `choice` when the model differs from it.
    this.list = { ...this.list, choice: model, open: false };
    this.#say({ text: `已选择 ${model}${this.dirty ? '，点击“保存配置”后生效。' : '，当前配置已使用此模型。'}` });
  }

  #path(action: 'settings' | 'test'): string {
    return this.purpose === 'image' ? `/api/image-generation/${action}` : `/api/script-assets/${action}?purpose=${this.purpose}`;
  }

  #body(): Partial<Form> {
    const { source, endpoint, model, apiKey } = this.draft;
    // The address, model and key are sent only for a custom service. For `site` or `inherit` the
    // source alone goes out, even if the draft still holds the other fields.
    return source === 'custom' ? { source, endpoint: endpoint.trim(), model: model.trim(), apiKey: apiKey.trim() } : { source };
  }

  #take({ settings }: Reply): Settings {
    if (!settings) throw new Failure('未能读取有效配置，请重试');
    this.settings = normalize(this.purpose, settings);
    // Resets the draft to what the server stored, which also empties the key field after a save.
    this.draft = formOf(this.purpose, this.settings);
    return this.settings;
  }

  #say(message: Message): void {
    this.message = message;
    this.page.draw();
  }

  async #run(work: PurposeEditor['work'], text: string, task: () => Promise<Message>): Promise<void> {
    // A second call is dropped, not queued, and its promise resolves at once.
    if (this.work) return;
    this.work = work;
    this.#say({ text });
    // A thrown error becomes the message to show, so callers can ignore the promise and `work` is
    // still cleared.
    const outcome = await task().catch(error => failed(error));
    // Cleared before the last draw; otherwise the form would be drawn as locked and stay so.
    this.work = '';
    this.#say(outcome);
  }
}
