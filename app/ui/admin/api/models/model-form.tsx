// The form in which a sellable video model is created or edited.
import type { VNode } from 'preact';
import { Failure } from '../../../../rules/failure.ts';
import { BILLING_MODES } from '../../../../rules/prices.ts';
import { cut } from '../../../../rules/text.ts';
import type {
  DiscoveredModel,
  UpstreamProvider,
  VideoModelCatalogEntry,
  VideoModelSettings,
} from '../../../../rules/video-models.ts';
import { Button } from '../../../kit/design/button.tsx';
import { changesIn, mayDiscard } from '../../../kit/design/dialog.tsx';
import { controlsOf, done, failed, Group } from '../../forms/controls.tsx';
import type { AdminConsole } from '../../frame/console.ts';
import { MODELS_PATH } from '../../frame/data.ts';
import { Fold, type Message, StatusLine } from '../../frame/parts.tsx';
import { isUnanswered, request, statusOf } from '../../frame/request.ts';
import { CallFields, type CallWording } from '../call-fields.tsx';
import { BILLING, bringIntoView, modelPath } from '../catalog.ts';
import { createMaskMode } from './mask-mode.tsx';
import {
  discoveredDraft,
  FieldFailure,
  updateDependentFields,
  reconcileWithCatalog,
  type ModelDraft,
  modelBody,
  modelDraftOf,
  providerChoice,
  refreshedModel,
} from './model-draft.ts';
import { Capabilities, Durations, Variants } from './sections.tsx';

/**
 * Keeps one model draft in a closure, draws it as a foldable form and saves it on the server. A
 * draft enters through `fillModelForm`, the controls write straight into that object, and saving
 * turns it into a request body, sends it, reloads the data and empties the form. Another draft may
 * take its place while a save waits for the server, so the save holds on to the object it began
 * with. `isChanged` belongs to one draft and has to be made anew when `draft` is replaced. Most
 * functions end in a redraw, because the state consists of plain variables.
 */
const BILLING_CHOICES = BILLING_MODES.map(mode => [mode, BILLING[mode].name] as const);

const MODEL_CALL: CallWording = {
  prefix: 'model_call_',
  requestMode: 'Request Mode',
  paths: [
    ['content_path', '视频内容路径', '/v1/videos/{id}/content'],
    ['create_path', 'Create Path', '/v1/videos'],
    ['query_path', 'Query Path', '/v1/videos/{id}'],
    ['task_id_path', 'Task ID Path', '任务 ID 路径'],
    ['status_path', 'Status Path', '状态路径'],
    ['video_url_path', 'Video URL Path', '视频 URL 路径'],
    ['error_path', 'Error Path', '错误路径'],
  ],
  json: [
    ['success_values', 'Success Values', '成功状态 JSON'],
    ['failed_values', 'Failed Values', '失败状态 JSON'],
    ['request_config', 'Request Config', '请求配置 JSON；可配置 idempotency_field、media_format 等协议字段'],
  ],
};

/**
 * The keys are also the values that `addDiscovered` accepts for `as`, so a new kind of draft needs
 * its note here.
 */
const DISCOVERY_NOTES = {
  plain: '',
  renamed: '同名模型已存在，已为当前接口分配独立的本站模型 ID；上游模型 ID 保持不变，填写价格后保存。',
  version: '已新建独立售卖版本草稿。请设置显示名称、按秒或按条计费及售价；保存后上架，原版本保持不变。',
};

/**
 * Posts the complete settings to the address of the old id, while `json.id` carries the new one.
 * The rename counts as done when the reply names the new id.
 */
async function renameModel(originalId: string, json: VideoModelSettings): Promise<void> {
  const unsupported = new Failure('服务端尚未支持修改模型标识，请更新配套服务端后再保存');
  const reply = await request<{ model?: { id?: string } }>(modelPath(originalId, '/rename'), { method: 'POST', json }).catch(
    (error: Failure) => {
      // A server without this route answers 404 or 405, which becomes the message about the
      // unsupported rename. A 404 with the code `model_not_found` is about the model itself and is
      // passed on unchanged, as are other errors.
      throw [404, 405].includes(statusOf(error)) && error.code !== 'model_not_found' ? unsupported : error;
    },
  );
  // A successful reply without the new id shows that the server did not carry out the rename, so
  // it must not pass as saved.
  if (reply.model?.id !== json.id) throw unsupported;
}

/**
 * Picks the route by id. A draft with `originalId` "a" and a body with id "b" is renamed; a new
 * model, or one that keeps its id, is posted to the common path.
 */
async function send(draft: ModelDraft, json: VideoModelSettings): Promise<void> {
  try {
    if (draft.originalId && draft.originalId !== json.id) await renameModel(draft.originalId, json);
    else await request(MODELS_PATH, { method: 'POST', json });
  } catch (error) {
    // Without an answer it is unknown whether the server stored the model. The body stays on the
    // draft, which the next save hands to `reconcileWithCatalog` together with a freshly read
    // catalog.
    if (isUnanswered(error)) draft.unanswered = json;
    throw error;
  }
}

export type ModelForm = ReturnType<typeof createModelForm>;

export function createModelForm(admin: AdminConsole, host: { saved(notice: string): void; openUpscaleService(): void }) {
  // A function rather than a constant, because the providers may be loaded or replaced after the
  // form is created. Until then the list is empty.
  const modelApis = () => admin.data.apis ?? [];
  const mask = createMaskMode(admin);
  let draft = modelDraftOf(undefined, []);
  let isChanged = changesIn(draft);
  /** The key of the form's fields. A new key folds the sections of the form again. */
  let fills = 0;
  // Folding the form by hand changes `open` alone. The draft lives outside the drawn fields, so it
  // survives folding, and `cancellable` keeps the cancel button for a draft that was put in from
  // outside.
  let open = false;
  let cancellable = false;
  let focusDue = false;
  let saving = false;
  let message: Message | null = null;

  // Sets or clears the status line and redraws. Other functions rely on this redraw to show the
  // state they changed just before.
  function tell(next: Message | null): void {
    message = next;
    admin.redraw();
  }

  /** Asks before the operator's changes in the form are replaced. */
  const mayReplace = async (): Promise<boolean> => !isChanged() || mayDiscard();

  // Puts `next` into an open form, or an empty draft into a folded one. It replaces the old draft
  // without asking, so callers that may lose changes have to await `mayReplace` first, as `cancel`
  // and `edit` do.
  function fillModelForm(next?: ModelDraft): void {
    draft = next ?? modelDraftOf(undefined, modelApis());
    isChanged = changesIn(draft);
    fills += 1;
    open = cancellable = Boolean(next);
    // Not awaited, so the form appears at once while the mode is still loading.
    void mask.loadMode(draft.originalId);
    tell(null);
    if (next) bringIntoView('modelForm');
  }

  // Has to run after the field itself was written, because the dependent fields are worked out
  // from the draft's present values.
  const changed = (name: keyof ModelDraft) => updateDependentFields(draft, name, modelApis());

  /**
   * Selects `fallback` if no provider is selected. If that provider doesn't exist, selects the only existing one, or none if
   * there are several.
   */
  function keepProviderChoice(fallback = ''): void {
    // Before the providers are loaded, the list is empty and a model's existing choice would look
    // like a missing provider.
    if (!admin.data.apis) return;
    const choice = providerChoice(draft.apiConfigId || fallback, modelApis());
    if (choice === draft.apiConfigId) return;
    // Read before the draft is altered. An automatic choice must not count as the operator's
    // change: an untouched draft that receives its provider here gets a new snapshot and stays
    // unchanged, while a draft with a typed name keeps its old snapshot and stays changed.
    const isUntouched = !isChanged();
    draft.apiConfigId = choice;
    changed('apiConfigId');
    if (isUntouched) isChanged = changesIn(draft);
  }

  async function cancel(): Promise<void> {
    if (await mayReplace()) fillModelForm();
  }

  async function saveModelEntry(): Promise<void> {
    if (saving) return;
    // The draft of this save. After each wait, comparing it with `draft` tells whether the form
    // still shows the same model.
    const sent = draft;
    saving = true;
    tell(null);
    try {
      // The catalog is read again first, so that reconciling and building the body work with the
      // models the server has now.
      await admin.data.readModels();
      reconcileWithCatalog(sent, admin.data.models);
      if (draft === sent) mask.follow(sent.originalId);
      // The generated id is written into the draft, so another attempt after a failed request
      // finds it filled in. With a blank name no id is made up.
      if (!sent.id.trim() && sent.name.trim()) sent.id = `model-${crypto.randomUUID()}`;
      const body = modelBody(sent, {
        providers: modelApis(),
        models: admin.data.models,
        eyeMaskMode: mask.readyMode(),
        privateFixedPromptSupported: admin.data.modelsReply.privateFixedPromptSupported === true,
      });
      await send(sent, body);
      const notice = `模型“${body.id}”已保存。`;
      tell(done(notice));
      await admin.data.loadData();
      // Another model may have been opened in the meantime.
      if (draft === sent) fillModelForm();
      // Emptying the form has just cleared its status line, so the host receives the notice too.
      host.saved(notice);
    } catch (error) {
      // Set directly, since the redraw at the end shows the message and releases the save button
      // together.
      message = failed(error);
      if (error instanceof FieldFailure) document.getElementById(error.fieldId)?.focus();
    }
    saving = false;
    admin.redraw();
  }

  // Declared once per form, so Preact sees the same component on each redraw and keeps the inputs
  // and their focus. A changed `key` replaces them.
  function Fields(): VNode {
    const { text, area, select, check } = controlsOf(admin, draft, changed);
    const takesPrompt = admin.data.modelsReply.privateFixedPromptSupported === true;
    // Ids become text because the select compares text. Disabled providers stay in the list with a
    // mark, so a model bound to one still shows its choice.
    const providerChoices = modelApis().map(
      ({ id, name, enabled }) => [String(id), `${name || `接口 ${id}`}${enabled ? '' : '（已停用）'}`] as const,
    );
    return (
      <div class="long-form">
        <div class="admin-group">
          <div class="fields model-basics">
            {text('name', '显示名称（API 调用名称）', { id: 'modelNameInput', placeholder: '例如 P1 Rozudovu-2.5 720P' })}
            {controlsOf(admin, draft.call).text('upstream_model', '上游模型 ID', {
              id: 'model_call_upstream_model',
              placeholder: '例如 nt2.5；留空沿用接口默认值',
            })}
            {select('apiConfigId', '所属接口', [['', '请选择绑定接口'], ...providerChoices], { id: 'modelApiInput' })}
            {select('billingMode', '计费方式', BILLING_CHOICES, { id: 'modelBillingMode' })}
          </div>
          <p class="hint">{BILLING[draft.billingMode].hint}</p>
        </div>
        <Variants page={admin} draft={draft} />
        <Durations page={admin} draft={draft} tell={tell} />
        <Group legend="参考素材">
          <div class="choices">
            {check('supportsAudio', '参考音频', { id: 'modelAudioInput' })}
            {check('supportsVideo', '参考视频', { id: 'modelVideoInput' })}
            {check('eyeMaskEnabled', '自动处理视频参考图', { id: 'modelEyeMaskInput' })}
            <span class="hint">只对当前模型生效：勾选后按下方方式处理参考图，再提交视频；未勾选直接使用原图。</span>
          </div>
          <mask.View />
        </Group>
        <div class="admin-group">
          {area('privateFixedPrompt', '内置固定提示词（客户不可见）', {
            id: 'modelPrivateFixedPrompt',
            maxLength: 2000,
            disabled: !takesPrompt,
            placeholder: '例如：角色去掉眼部遮挡，并保持人脸自然、不失真。留空则不追加。',
          })}
          <p class="hint">
            {takesPrompt
              ? '仅对当前模型生效。服务端在客户提示词末尾追加；前台输入框和任务记录只显示客户原文。最多 2000 字，留空关闭。'
              : '此服务端尚未启用内置固定提示词，发布配套服务端后即可设置。'}
          </p>
        </div>
        <Capabilities page={admin} draft={draft} changed={changed} openService={host.openUpscaleService} />
        <Fold id="modelCallSection" title="高级调用配置">
          <div class="admin-group">
            <div class="fields three">
              {text('id', '内部模型标识', { id: 'modelIdInput', placeholder: '新模型自动生成，已有模型保持原值' })}
            </div>
            {check('independent', '使用此模型的独立调用配置', { id: 'modelCallEnabled' })}
            <p class="hint">
              未勾选时使用所属 Provider 的默认模型调用配置；未设置默认配置的旧接口继续使用原有适配。单图模型可在 Request Config
              中填写 <code>{'{"image_field":"ImageUrl"}'}</code>。
            </p>
            <Group id="modelCallFields" disabled={!draft.independent}>
              <CallFields page={admin} draft={draft.call} wording={MODEL_CALL} />
            </Group>
          </div>
        </Fold>
        <div class="row form-foot">
          <Button kind="primary" id="saveModelBtn" busy={saving} onClick={saveModelEntry}>
            保存模型
          </Button>
          <Button id="cancelModelBtn" hidden={!cancellable} onClick={cancel}>
            取消编辑
          </Button>
          <StatusLine id="modelMsg" message={message} />
        </div>
      </div>
    );
  }

  function toggle(now: boolean): void {
    open = now;
    admin.redraw();
  }

  function View(): VNode {
    // May write to the draft while drawing, so it comes before `isChanged` is read and the fields
    // are drawn.
    keepProviderChoice();
    return (
      <Fold
        id="modelForm"
        class="card"
        title={draft.originalId ? '编辑模型' : '新增模型'}
        open={open}
        onToggle={toggle}
        data-unsaved={String(isChanged())}
      >
        {open && <Fields key={fills} />}
      </Fold>
    );
  }

  const fillFrom = (model: VideoModelCatalogEntry) => fillModelForm(modelDraftOf(model, modelApis()));

  return {
    View,
    mayReplace,
    async edit(model: VideoModelCatalogEntry): Promise<void> {
      if (await mayReplace()) fillFrom(model);
    },
    forget() {
      mask.forget();
      message = null;
    },
    /** Called when the tab is chosen or refreshed. */
    load: mask.load,
    offerProvider: (provider: UpstreamProvider) => keepProviderChoice(String(provider.id)),

    // The values from the provider's list are merged before the snapshot is taken, so they alone
    // do not make the form count as changed. It does not ask about unsaved changes.
    editDiscovered(model: VideoModelCatalogEntry, item: DiscoveredModel): void {
      fillFrom(refreshedModel(model, item));
      focusDue = true;
    },

    addDiscovered(provider: UpstreamProvider, item: DiscoveredModel, as: keyof typeof DISCOVERY_NOTES): void {
      const next = discoveredDraft(item, provider);
      // The name is cut to 123 and the suffix has 5 characters, which makes 128 together.
      if (as === 'version') next.name = `${cut(next.name, 123)}（新版本）`;
      fillModelForm(next);
      // Has to follow `fillModelForm`, which clears the status line.
      tell(done(DISCOVERY_NOTES[as]));
      focusDue = true;
    },

    /** Call this after the dialog for picking a model has closed, because an open modal dialog keeps the focus. */
    takeFocus(): void {
      // The form was already brought into view when it was filled, so focusing must not scroll
      // again. The flag is cleared in either case, so closing a later dialog does not move the
      // focus here.
      if (focusDue) document.getElementById('modelNameInput')?.focus({ preventScroll: true });
      focusDue = false;
    },
  };
}
