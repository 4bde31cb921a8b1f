// The form of a provider: in the page for a new one, in a dialog for one that exists.
import type { VNode } from 'preact';
import { Failure } from '../../../../rules/failure.ts';
import type { UpstreamProvider } from '../../../../rules/video-models.ts';
import { Button } from '../../../kit/design/button.tsx';
import { changesIn, type OpenDialog } from '../../../kit/design/dialog.tsx';
import { controlsOf, failed, Group, unfoldWrongField } from '../../forms/controls.tsx';
import { creationIn } from '../../forms/creation.ts';
import type { AdminConsole } from '../../frame/console.ts';
import { PROVIDERS_PATH } from '../../frame/data.ts';
import { Fold, type Message, openConsoleDialog, StatusLine, submitting } from '../../frame/parts.tsx';
import { request } from '../../frame/request.ts';
import { CallFields, type CallWording } from '../call-fields.tsx';
import { providerPath, updateProviderList } from '../catalog.ts';
import {
  activationField,
  type DiscoveryPath,
  emptySecrets,
  followAuthType,
  type ProviderDraft,
  providerBody,
  providerDraftOf,
} from './provider-draft.ts';

const AUTH_TYPES = [
  ['', '请选择服务方规定的鉴权方式', true],
  ['bearer', 'Bearer'],
  ['api_key', 'API Key'],
  ['none', '无认证'],
] as const;
const STATES = [
  ['1', '启用'],
  ['0', '停用'],
] as const;

const ADVANCED: [DiscoveryPath | 'auth_header' | 'auth_prefix', label: string, placeholder: string][] = [
  ['auth_header', 'Auth Header', '认证 Header'],
  ['auth_prefix', 'Auth Prefix', '认证前缀'],
  ['array_path', 'Models Array Path', '模型数组路径'],
  ['id_path', 'Model ID Path', '模型 ID 字段'],
  ['name_path', 'Model Name Path', '模型名称字段'],
  ['durations_path', 'Durations Path', '时长字段'],
  ['ratios_path', 'Ratios Path', '比例字段'],
  ['max_images_path', 'Max Images Path', '最大图片字段'],
  ['max_videos_path', 'Max Videos Path', '最大视频字段'],
  ['max_audios_path', 'Max Audios Path', '最大音频字段'],
  ['requires_media_path', 'Requires Media Path', '必须素材字段'],
];

const DEFAULT_CALL: CallWording = {
  prefix: 'default_call_',
  upstreamModel: '上游模型名称 / ID',
  requestMode: '请求方式',
  paths: [
    ['content_path', '视频内容路径', '例如 /v1/videos/{id}/content'],
    ['create_path', '创建接口路径', '例如 /v1/videos'],
    ['query_path', '查询接口路径', '例如 /v1/videos/{id}'],
    ['task_id_path', '任务 ID 字段路径', '例如 task_id'],
    ['status_path', '状态字段路径', '例如 status'],
    ['video_url_path', '视频地址字段路径', '例如 object'],
    ['error_path', '错误字段路径', '例如 status'],
  ],
  json: [
    ['success_values', '成功状态 JSON', '例如 ["SUCCEEDED"]'],
    ['failed_values', '失败状态 JSON', '例如 ["FAILED","ERROR"]'],
    ['request_config', '请求字段映射 JSON', '例如 {"model_field":"model","prompt_field":"input.prompt"}'],
  ],
};

const ACTIVATIONS = {
  wanzhouActivation: {
    label: '晚舟卡密激活码',
    placeholder: '首次填写；编辑时留空保持原值',
    note: '首次生成会自动激活卡密并开始计时。',
  },
  wanxiangActivation: {
    label: '万相卡密激活码',
    placeholder: '填写供应商卡密；编辑时留空保持原值',
    note: '与 App Key 分开填写。支持文生视频、参考图片、音频和视频，2–30 秒；参考数量以实时模型目录为准。本站转传上限：单图 8 MiB、图片合计 24 MiB、单段音视频 32 MiB、全部素材合计 64 MiB。',
  },
};

interface Entry {
  draft: ProviderDraft;
  isChanged(): boolean;
  creation: ReturnType<typeof creationIn<UpstreamProvider>>;
  advancedOpen: boolean;
  saving: boolean;
  message: Message | null;
}

function entryOf(admin: AdminConsole, stored?: UpstreamProvider): Entry {
  const draft = providerDraftOf(stored);
  const creation = creationIn({
    known: () => admin.data.apis,
    read: () => admin.data.readProviders(),
    nameOf: ({ name, apiBaseUrl }: UpstreamProvider) => ({ name, address: apiBaseUrl }),
  });
  return { draft, isChanged: changesIn(draft), creation, advancedOpen: false, saving: false, message: null };
}

interface FormProps {
  admin: AdminConsole;
  entry: Entry;
  save(): unknown;
  cancel?(): void;
}

function ProviderForm({ admin, entry, save, cancel }: FormProps): VNode {
  const { draft } = entry;
  const { stored } = draft;
  const { text, area, secret, select } = controlsOf(admin, draft, name => name === 'auth_type' && followAuthType(draft));
  const activation = activationField(draft);
  const showAdvanced = (open: boolean) => {
    entry.advancedOpen = open;
  };
  return (
    <form class={stored ? undefined : 'long-form'} onSubmit={submitting(save)} onInvalidCapture={unfoldWrongField}>
      <div class={stored ? 'dialog-scroll long-form' : 'long-form'}>
        <Group legend="基本设置">
          <div class="fields three">
            {text('name', 'Provider名称', { placeholder: '例如：上游视频平台', required: true, maxLength: 80 })}
            {text('base_url', 'Base URL', {
              type: 'url',
              required: true,
              placeholder: 'https://api.example.com 或 http://api.example.com',
            })}
            {select('auth_type', '鉴权方式', AUTH_TYPES, { required: true })}
            {secret('api_key', 'API Key', {
              placeholder: stored ? '留空保持原 API Key' : '仅保存时提交，不会在列表显示',
              required: draft.auth_type !== 'none' && !stored?.apiKeyConfigured,
            })}
            {text('models_path', 'Models Path', { placeholder: '例如 /v1/models' })}
            {stored && select('enabled', '启用状态', STATES)}
            {activation &&
              secret(activation, ACTIVATIONS[activation].label, {
                id: activation,
                placeholder: ACTIVATIONS[activation].placeholder,
              })}
          </div>
          {activation && <p class="hint">{ACTIVATIONS[activation].note}</p>}
        </Group>
        <Fold title="高级设置" open={entry.advancedOpen} onToggle={showAdvanced}>
          <div class="admin-group">
            <div class="fields">{ADVANCED.map(([name, label, placeholder]) => text(name, label, { placeholder }))}</div>
            <div class="fields two">
              {area('extra_headers_json', 'Extra Headers', { placeholder: '额外 Header JSON' })}
              {area('model_discovery_config', '其他模型发现 JSON', { placeholder: '其他模型发现 JSON' })}
            </div>
            <Group legend="默认模型调用配置">
              <CallFields page={admin} draft={draft.call} wording={DEFAULT_CALL} />
            </Group>
          </div>
        </Fold>
      </div>
      <div role="alert">
        <StatusLine id="settingsMsg" message={entry.message} />
      </div>
      <div class={stored ? 'actions' : 'row'}>
        {cancel && (
          <Button id="cancelApiBtn" onClick={cancel}>
            取消
          </Button>
        )}
        <Button kind="primary" type="submit" id="saveApiBtn" busy={entry.saving}>
          {stored ? '保存' : '新增 Provider'}
        </Button>
      </div>
    </form>
  );
}

export function createProviderForm(admin: AdminConsole, saved: (provider: UpstreamProvider, notice: string) => void) {
  let fresh = entryOf(admin);
  let open = false;
  let editing = false;

  async function save(entry: Entry, form: Pick<OpenDialog, 'open' | 'finish'>): Promise<void> {
    if (entry.saving) return;
    const { stored } = entry.draft;
    entry.saving = true;
    entry.message = null;
    admin.redraw();
    try {
      const json = providerBody(entry.draft);
      const send = async (existing?: UpstreamProvider) => {
        const path = existing ? providerPath(existing) : PROVIDERS_PATH;
        const { api } = await request<{ api?: UpstreamProvider }>(path, { method: existing ? 'PUT' : 'POST', json });
        // This failure counts as a lost reply, so the next try looks for the provider instead of adding it a second time.
        if (!api) throw new Failure('云端响应不完整，请重试。');
        return api;
      };
      const api = await (stored ? send(stored) : entry.creation.save({ name: json.name, address: json.apiBaseUrl }, send));
      updateProviderList(admin, api);
      form.finish();
      saved(api, `Provider“${api.name}”已${stored ? '保存' : '添加'}。`);
    } catch (error) {
      entry.message = { ...failed(error), verbatim: true };
      // If the form was closed during the save, show the error on the page.
      if (!form.open) admin.pageError(error);
    }
    entry.saving = false;
    admin.redraw();
  }

  const fold = {
    get open() {
      return open;
    },
    finish() {
      fresh = entryOf(admin);
      open = false;
    },
  };

  function fillApiForm(provider: UpstreamProvider): void {
    const entry = entryOf(admin, provider);
    editing = true;
    const dialog = openConsoleDialog(admin, {
      id: 'providerEditDialog',
      class: 'wide',
      dismiss: 'escape',
      unsaved: entry.isChanged,
      content: close => ({
        title: '编辑 Provider',
        line: 'API Key 留空保持原值，填写后用于新任务；技术字段收在高级设置中。',
        body: <ProviderForm admin={admin} entry={entry} save={() => save(entry, dialog)} cancel={close} />,
      }),
      onClose() {
        editing = false;
        admin.redraw();
      },
    });
  }

  function toggle(now: boolean): void {
    open = now;
    admin.redraw();
  }

  const View = (): VNode => (
    <Fold
      id="providerForm"
      class="card"
      title="新增 Provider"
      open={open}
      onToggle={toggle}
      data-unsaved={String(fresh.isChanged())}
    >
      {open && !editing && <ProviderForm admin={admin} entry={fresh} save={() => save(fresh, fold)} />}
    </Fold>
  );

  return {
    View,
    fillApiForm,
    forget() {
      emptySecrets(fresh.draft);
      fresh.message = null;
    },
  };
}
