// Adds or edits one reasoning model. The upstream model is chosen from the provider's own list, which the cloud reads.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { cut, isText } from '../../../rules/text.ts';
import { Button } from '../../kit/design/button.tsx';
import { changesIn } from '../../kit/design/dialog.tsx';
import { latestRunOnly } from '../../kit/scope.ts';
import { type Choices, controlsOf, failed, Group, plainChoices } from '../forms/controls.tsx';
import type { AdminConsole } from '../frame/console.ts';
import { bind, type Message, openConsoleDialog, SearchField, StatusLine, submitting } from '../frame/parts.tsx';
import { isUnanswered, request } from '../frame/request.ts';

export const INFERENCE_PATH = '/api/admin/inference-settings';

export interface InferenceModelSetting {
  id: string;
  /** 0 until it is saved. */
  revision: number;
  name: string;
  endpoint: string;
  model: string;
  keyConfigured?: boolean;
  /** Price of a million tokens, in units of the account balance. */
  inputPrice?: number;
  outputPrice?: number;
  enabled: boolean;
  pricingConfigured?: boolean;
  billingUnit?: string;
}

interface EditorOptions {
  row?: InferenceModelSetting;
  discoveryReady: boolean;
  saved(all: InferenceModelSetting[]): void;
  /** Called when the dialog closes after a save that got no reply: the cloud may have stored it. */
  unsettled(): void;
}

/**
 * The fields that must match exactly when an unanswered save is looked up again. The address is
 * compared separately, in its completed form.
 */
const SENT_FIELDS = ['name', 'model', 'enabled', 'inputPrice', 'outputPrice'] as const;
type Sent = Pick<InferenceModelSetting, (typeof SENT_FIELDS)[number] | 'endpoint'>;

/**
 * Limits only the options drawn in the list; the search still looks through all the models that
 * were read.
 */
const MAX_LISTED_MODELS = 200;
const DISCOVERY_LIMIT_MS = 45_000;
const NO_DISCOVERY = '后台服务尚未支持读取模型列表，请同步新版后端。';
const PRICE = { type: 'number', min: 0, max: 100_000, step: 0.000001, required: true } as const;

/** The address that the cloud would call, or '' if the text isn't a URL. */
function completionsAddress(text: string): string {
  const url = URL.parse(text.trim());
  if (!url) return '';
  // Trailing slashes are dropped and an empty path becomes "/v1". So "/", "/v1/" and
  // "/v1/chat/completions" all end as "/v1/chat/completions" and count as the same address.
  const path = url.pathname.replace(/\/+$/, '') || '/v1';
  url.pathname = path.endsWith('/chat/completions') ? path : `${path}/chat/completions`;
  return url.href;
}

export function openInferenceEditor(admin: AdminConsole, { discoveryReady, saved, unsettled, ...options }: EditorOptions): void {
  // A working copy, so that changing its revision doesn't touch the list's row. A new model gets
  // its id here, once per dialog, which lets a repeated save and `followSave` refer to the same
  // model.
  const row: InferenceModelSetting = {
    id: `model-${crypto.randomUUID()}`,
    revision: 0,
    name: '',
    endpoint: '',
    model: '',
    enabled: true,
    ...options.row,
  };
  // Prices are kept as texts while they are edited. `model` is filled in by `invalidate` before
  // the dialog opens.
  const form = {
    name: row.name,
    endpoint: row.endpoint,
    apiKey: '',
    search: '',
    model: '',
    inputPrice: String(row.inputPrice ?? 0),
    outputPrice: String(row.outputPrice ?? 0),
    enabled: row.enabled,
  };
  const discoveries = latestRunOnly();
  let discovered: string[] = [];
  let loading = false;
  let saving = false;
  let note: Message | null = null;
  let message: Message | null = null;
  /** The last save whose reply never came. */
  let unanswered: Sent | null = null;

  // The stored key counts only while the key field is empty and the address still leads to the
  // same place. Adding a trailing slash keeps it; another host or path requires a new key.
  const reusesKey = () =>
    Boolean(row.keyConfigured) && !form.apiKey.trim() && completionsAddress(form.endpoint) === completionsAddress(row.endpoint);
  const canRead = () => discoveryReady && URL.canParse(form.endpoint.trim()) && (Boolean(form.apiKey.trim()) || reusesKey());
  const connection = () => ({ id: row.id, revision: row.revision, endpoint: form.endpoint, apiKey: form.apiKey });

  function stopDiscovery(): void {
    // An ended run returns without touching the state, so `loading` has to be cleared here.
    discoveries.end();
    loading = false;
  }

  // Runs when the address or key changes, because a model list belongs to one connection. The
  // stored model is selected again if the connection is back to the stored one; otherwise the
  // choice is emptied, which blocks saving.
  function invalidate(): void {
    stopDiscovery();
    discovered = [];
    form.search = '';
    form.model = reusesKey() ? row.model : '';
    note = { text: discoveryReady ? '填写 API 地址和 Key 后自动读取，也可点击“读取模型列表”。' : NO_DISCOVERY };
  }

  function takeModels(models: unknown): void {
    // One invalid id rejects the whole reply, and the earlier list and choice stay. An empty array
    // passes and is reported as an empty list.
    if (!Array.isArray(models) || !models.every(id => id && isText(id, 200))) throw new Failure('服务商未返回有效模型列表');
    discovered = [...new Set<string>(models)];
    const unlisted = form.model && !discovered.includes(form.model);
    // A choice that the provider doesn't list is dropped, except the stored model on its unchanged
    // connection: editing only a price must remain possible when the list omits that model.
    if (unlisted && !(reusesKey() && form.model === row.model)) form.model = '';
    const sentences = [
      discovered.length
        ? `已读取 ${discovered.length} 个模型，请选择后设置售价并保存上架。`
        : '上游返回的模型列表为空，请检查 Key 权限。',
      discovered.length > MAX_LISTED_MODELS && ' 输入名称可搜索全部模型。',
      unlisted && form.model && ' 当前已保存模型未出现在列表中，保留原配置。',
    ];
    note = { text: sentences.filter(Boolean).join('') };
  }

  async function discover(): Promise<void> {
    // `dialog` is assigned after this function is defined, so the first call has to wait until the
    // dialog has been opened.
    if (!dialog.open || saving || loading) return;
    admin.redraw();
    if (!canRead()) {
      note = failed(discoveryReady ? '请先填写有效的 API 地址和对应的 API Key。' : NO_DISCOVERY);
      return;
    }
    const { signal, current } = discoveries.begin();
    loading = true;
    note = { text: '正在读取上游模型列表…' };
    try {
      const { models } = await request(`${INFERENCE_PATH}/models`, {
        method: 'POST',
        json: connection(),
        timeoutMs: DISCOVERY_LIMIT_MS,
        signal,
      });
      // A reply that is no longer current must leave everything alone: the connection may have
      // changed, or a newer run may own `loading` and `note`.
      if (!current()) return;
      takeModels(models);
    } catch (error) {
      if (!current()) return;
      note = failed(`读取失败：${messageOf(error)}`);
    }
    loading = false;
    admin.redraw();
  }

  // Reads the list when the operator leaves the address or key field. It doesn't when focus moves
  // to the read button, which starts its own read, or to a button that closes the dialog.
  function onBlur({ relatedTarget }: FocusEvent): void {
    const toButton = relatedTarget instanceof Element && relatedTarget.matches('[data-keeps-list], .close');
    if (!toButton && canRead() && !discovered.length) void discover();
  }

  /**
   * After a save without a reply: if the cloud did store it, continue from the stored revision. If the cloud has other values,
   * keep the old revision, so that another operator's change is reported as a conflict.
   */
  async function followSave(sent: Sent): Promise<void> {
    const { settings = [] } = await request<{ settings?: InferenceModelSetting[] }>(INFERENCE_PATH);
    const stored = settings.find(({ id }) => id === row.id);
    const isSame = completionsAddress(stored?.endpoint ?? '') === completionsAddress(sent.endpoint);
    // Compares with what was sent, not with the form, which may have been edited since. If the
    // save sent revision 3 and the same values are now stored as revision 4, the next save
    // continues from 4.
    if (stored && isSame && SENT_FIELDS.every(name => stored[name] === sent[name])) row.revision = stored.revision;
  }

  async function save(): Promise<void> {
    if (saving || !form.model) return;
    // A list that arrived during the save could still change `form.model`, so the read is ended
    // first.
    stopDiscovery();
    saving = true;
    message = { text: '正在保存…' };
    admin.redraw();
    try {
      // Has to come before `connection()`, which reads `row.revision`. If this lookup fails,
      // nothing is sent and `unanswered` stays set for the next attempt.
      if (unanswered) await followSave(unanswered);
      const { model, enabled } = form;
      const prices = { inputPrice: Number(form.inputPrice), outputPrice: Number(form.outputPrice) };
      const sent = { name: form.name.trim(), model, enabled, ...prices };
      const json = { ...connection(), ...sent };
      const { settings } = await request<{ settings: InferenceModelSetting[] }>(INFERENCE_PATH, { method: 'PUT', json }).catch(
        error => {
          // Only a save without an answer is remembered. A refusal is an answer, so it is just
          // shown to the operator.
          if (isUnanswered(error)) unanswered = { ...sent, endpoint: json.endpoint };
          throw error;
        },
      );
      // Cleared before the dialog closes, because `onClose` asks for a new read of the list while
      // it is set.
      unanswered = null;
      saved(settings);
      dialog.finish();
    } catch (error) {
      message = failed(error);
    }
    saving = false;
    admin.redraw();
  }

  function modelChoices(): Choices {
    // Filters first and cuts afterwards, so a match beyond the first 200 models can still be
    // found.
    const matching = discovered
      .filter(id => id.toLowerCase().includes(form.search.trim().toLowerCase()))
      .slice(0, MAX_LISTED_MODELS);
    const first = matching.length ? '请选择上游模型' : discovered.length ? '没有匹配的模型' : '请先读取模型列表';
    const label = discovered.includes(form.model) ? form.model : `${form.model}（当前已保存）`;
    // The chosen model stays among the options when the search hides it or the list lacks it;
    // otherwise the select would have no option for its value.
    const selected: Choices = form.model && !matching.includes(form.model) ? [[form.model, label]] : [];
    return [['', first], ...selected, ...plainChoices(matching)];
  }

  // Called with the name of the changed field. Picking a model fills in the display name only if
  // that is empty, cut to the 120 characters that the field accepts.
  const { text, secret, select, check } = controlsOf(admin, form, name => {
    if (name === 'endpoint' || name === 'apiKey') invalidate();
    if (name === 'model' && !form.name.trim()) form.name = cut(form.model, 120);
  });

  function content(close: () => void) {
    // A single entry is just the prompt, so the select is disabled until there is a model to pick.
    const choices = modelChoices();
    const body = (
      <form onSubmit={submitting(save)}>
        <div class="dialog-scroll">
          <Group disabled={saving}>
            {text('name', '模型展示名称', { required: true, maxLength: 120, autofocus: true })}
            {text('endpoint', 'API 地址', { type: 'url', required: true, placeholder: 'https://api.example.com/v1', onBlur })}
            {secret('apiKey', 'API Key（留空保留）', {
              placeholder: row.keyConfigured ? '已配置，留空保留' : '请填写密钥',
              onBlur,
            })}
            <div class="tools">
              <SearchField label="搜索上游模型" disabled={!discovered.length} {...bind(admin, form, 'search')} />
              <Button data-keeps-list="" disabled={!discoveryReady} busy={loading} onClick={discover}>
                {loading ? '正在读取…' : '读取模型列表'}
              </Button>
            </div>
            {select('model', '上游模型', choices, { required: true, disabled: choices.length === 1 })}
            <StatusLine message={note} />
            <div class="fields two">
              {text('inputPrice', '输入价格（余额／百万 Token）', PRICE)}
              {text('outputPrice', '输出价格（余额／百万 Token）', PRICE)}
            </div>
            <p class="hint">费用＝输入 Token × 输入价 ÷ 100万 ＋ 输出 Token × 输出价 ÷ 100万。未返回有效用量时不扣费。</p>
            <div>{check('enabled', '上架，供用户选择')}</div>
          </Group>
        </div>
        <div class="actions">
          <StatusLine message={message} />
          <Button data-keeps-list="" disabled={saving} onClick={close}>
            取消
          </Button>
          <Button kind="primary" type="submit" disabled={!form.model} busy={saving}>
            保存模型
          </Button>
        </div>
      </form>
    );
    return { title: row.revision ? '编辑模型' : '上架模型', body };
  }

  // Must run before `changesIn(form)` below, so that filling in the stored model doesn't count as
  // an edit by the operator.
  invalidate();
  const dialog = openConsoleDialog(admin, {
    id: 'inferenceDialog',
    class: 'medium',
    dismiss: 'escape',
    busy: () => saving,
    unsaved: changesIn(form),
    content,
    onClose() {
      stopDiscovery();
      if (unanswered) unsettled();
    },
  });
  dialog.element.setAttribute('aria-label', '编辑推理模型');
  // Reads the list at once for a model whose stored key can be used. A new model has no address
  // yet, so nothing is requested.
  if (canRead()) void discover();
}
