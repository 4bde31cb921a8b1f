// Lists the providers with their models, and the buttons to change them.
import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import { Failure, messageOf } from '../../../../rules/failure.ts';
import { billingUnit } from '../../../../rules/prices.ts';
import { own } from '../../../../rules/records.ts';
import type { UpstreamProvider, VideoModelCatalogEntry } from '../../../../rules/video-models.ts';
import { Button } from '../../../kit/design/button.tsx';
import { Badge } from '../../../kit/design/marks.tsx';
import { type Column, Table } from '../../../kit/design/table.tsx';
import { siteConfirm } from '../../../kit/site-dialogs.tsx';
import { localTime } from '../../../kit/times.ts';
import type { AdminConsole } from '../../frame/console.ts';
import { ActionButton, number } from '../../frame/parts.tsx';
import { request } from '../../frame/request.ts';
import { isBoundTo, isSwitchedOn, MODEL_CHANGED, modelPath, providerPath } from '../catalog.ts';
import { openProviderKeyStats } from '../keys/key-dialog.tsx';
import { openModelWatermark } from '../watermark/watermark-dialog.tsx';

type Model = VideoModelCatalogEntry;
type Mark = readonly [text: string, title: string];

export const MODEL_FILTERS = {
  active: { label: '隐藏归档', passes: (model: Model) => !model.archived },
  all: { label: '全部', passes: () => true },
  enabled: { label: '启用', passes: (model: Model) => !model.archived && isSwitchedOn(model) },
  disabled: { label: '停用', passes: (model: Model) => !model.archived && !isSwitchedOn(model) },
  archived: { label: '已归档', passes: (model: Model) => Boolean(model.archived) },
};
export type ModelFilter = keyof typeof MODEL_FILTERS;

interface GroupsProps {
  admin: AdminConsole;
  filter: ModelFilter;
  editProvider(provider: UpstreamProvider): void;
  editModel(model: Model): void;
  discover(provider: UpstreamProvider): Promise<void>;
  /** Called when an action begins, to remove the message of the previous action. */
  began(): void;
}

const UNBOUND: UpstreamProvider = { id: 0, name: '未绑定接口', apiBaseUrl: '', enabled: false };

const MASK_MARKS: Record<string, Mark> = {
  'rotate-ai': ['倒转＋AI 声明', '视频参考图自动倒转 180°，右下角添加 AI 生成声明'],
  'face-eyes-mouth': ['挡眼＋挡嘴', '同一张参考图同时遮挡眼睛和嘴部，半透明白色细条保留 5% 原图'],
  'face-four-grid': ['挡眼／挡嘴四宫格', '一张参考图生成四宫格，上排挡眼A/B、下排挡嘴A/B'],
};
const UPSCALE_MARKS = {
  service: [
    '独立 API 视频超分',
    '此模型选择独立视频超分 API。生成后进行视频超分处理；请在独立视频超分服务设置中确认配置和启用状态。',
  ],
  inline: ['接口自带视频超分', '此模型已配置生成接口的视频超分参数，实际支持情况以供应商接口为准。'],
  incomplete: [
    '视频超分待配置',
    '已开启接口自带视频超分，但尚未填写视频超分参数字段。请编辑模型补齐参数，或关闭视频超分；补齐前无法提交生成。',
  ],
} as const;

function marksOf(model: Model): Mark[] {
  const marks: Mark[] = [];
  const upscale = model.callConfig?.request_config?.video_upscale;
  if (model.eyeMaskEnabled === true)
    marks.push(own(MASK_MARKS, model.eyeMaskMode ?? '') ?? ['自动挡眼', '参考图片自动挡眼（正脸 + 侧脸）']);
  if (upscale?.enabled)
    marks.push(UPSCALE_MARKS[upscale.mode === 'service' ? 'service' : upscale.field ? 'inline' : 'incomplete']);
  return marks;
}

function stateOf(model: Model): string {
  if (model.archived) return '已归档';
  if (!isSwitchedOn(model)) return '已停用';
  return Number(model.apiEnabled) === 1 ? '已上架' : '模型启用 · 渠道关闭，前台不显示';
}

const REMOVALS = {
  provider: {
    kind: '渠道',
    description:
      '渠道将从配置列表移除，关联模型将变为未绑定，重新关联渠道后才能生成。历史任务、账单以及旧任务的查询和下载能力会保留。',
    confirmText: '确认删除渠道',
    refused: '渠道未删除',
  },
  model: { kind: '模型', description: '删除后，此模型将无法用于新任务。', confirmText: '确认删除模型', refused: '模型未删除' },
};

async function remove(admin: AdminConsole, what: keyof typeof REMOVALS, name: string | number, path: string): Promise<void> {
  const { kind, refused, ...question } = REMOVALS[what];
  if (!(await siteConfirm({ variant: 'danger', title: `删除${kind}“${name}”？`, ...question }))) return;
  try {
    await request(path, { method: 'DELETE' });
  } catch (error) {
    admin.pageError(error);
    const description = messageOf(error, '删除失败，请稍后重试。');
    await siteConfirm({ variant: 'notice', alertOnly: true, note: '', title: refused, description, confirmText: '知道了' });
    return;
  }
  await admin.data.loadData();
}

async function switchProvider(admin: AdminConsole, provider: UpstreamProvider): Promise<void> {
  await request(providerPath(provider), { method: 'PUT', json: { enabled: !provider.enabled } });
  await admin.data.loadData();
}

async function switchModel(
  admin: AdminConsole,
  model: Model,
  change: { enabled: boolean } | { archived: boolean },
): Promise<void> {
  const revision = model.visibilityRevision;
  if (typeof revision !== 'string') throw new Failure('模型开关服务尚未更新，请完成服务更新并刷新后台后操作');
  try {
    await request(modelPath(model.id, '/visibility'), { method: 'PUT', json: { ...change, revision } });
  } finally {
    // Reload after an error too: the next try needs the current revision.
    await admin.data.loadData();
  }
}

function editWatermark(admin: AdminConsole, model: Model): Promise<void> {
  if (!admin.data.models.some(other => other.id === model.id)) throw new Failure(MODEL_CHANGED);
  return openModelWatermark(admin, model);
}

type Action = [name: string, label: string, run: () => unknown];

function Actions({ admin, began, actions }: Pick<GroupsProps, 'admin' | 'began'> & { actions: Action[] }): VNode {
  const start = (run: () => unknown) => {
    began();
    return run();
  };
  return (
    <span class="row-actions">
      {actions.map(([name, label, run]) => (
        <ActionButton
          key={name}
          admin={admin}
          kind="quiet"
          size="s"
          class={name === 'delete' ? 'removes' : undefined}
          data-action={name}
          run={() => start(run)}
        >
          {label}
        </ActionButton>
      ))}
    </span>
  );
}

const columnsOf = ({ admin, began, editModel }: GroupsProps): Column<Model>[] => [
  { head: '模型', class: 'model-id', cell: model => model.id },
  {
    head: '显示名称',
    class: 'model-name',
    cell: model => (
      <>
        <b>{model.name}</b>
        <small>{stateOf(model)}</small>
      </>
    ),
  },
  {
    head: '分辨率 / 前端价 / API价',
    class: 'model-prices',
    cell: model =>
      model.resolutions?.map(({ label, resolution, price, apiPrice }) => (
        <div key={resolution}>
          {label || resolution} · 网页 {number(price)} / API {number(apiPrice ?? price)}{' '}
          <span>余额/{billingUnit(model.billingMode).word}</span>
        </div>
      )),
  },
  { head: '时长', cell: model => `${model.durations?.join(' / ') ?? ''} s` },
  {
    head: '参考能力',
    class: 'model-references',
    cell: model => (
      <>
        {['图片', model.supportsAudio && '音频', model.supportsVideo && '视频'].filter(Boolean).join('、')}
        {marksOf(model).map(([text, title]) => (
          <small key={text} title={title}>
            {text}
          </small>
        ))}
      </>
    ),
  },
  {
    head: '操作',
    class: 'model-actions',
    cell: model => (
      <Actions
        admin={admin}
        began={began}
        actions={[
          ['edit', '编辑', () => editModel(model)],
          ['watermark', '视频去水印', () => editWatermark(admin, model)],
          ['switch', isSwitchedOn(model) ? '停用' : '启用', () => switchModel(admin, model, { enabled: !isSwitchedOn(model) })],
          ['archive', model.archived ? '恢复' : '归档', () => switchModel(admin, model, { archived: !model.archived })],
          ['delete', '删除', () => remove(admin, 'model', model.name || model.id, modelPath(model.id))],
        ]}
      />
    ),
  },
];

function ProviderGroup({ provider, models, ...props }: GroupsProps & { provider: UpstreamProvider; models: Model[] }): VNode {
  const { admin } = props;
  const [open, setOpen] = useState(false);
  const key = provider.providerOptions?.auth_type === 'none' ? '无认证' : provider.apiKeyConfigured ? '已配置' : '未配置';
  const facts = [
    provider.apiBaseUrl,
    `API Key：${key}`,
    `模型：${models.filter(MODEL_FILTERS.enabled.passes).length} 启用 / ${models.length} 总计`,
    `最近同步：${localTime(provider.lastSyncedAt)}`,
  ];
  return (
    <section class="provider" data-provider={provider.id}>
      <header>
        <Button kind="quiet" class="provider-name" icon="chevron-right" aria-expanded={open} onClick={() => setOpen(!open)}>
          <b class="one-line" title={provider.name}>
            {provider.name}
          </b>
          <Badge kind={provider.enabled ? 'ok' : 'waiting'}>{provider.enabled ? '启用' : '停用'}</Badge>
        </Button>
        {provider !== UNBOUND && (
          <Actions
            admin={admin}
            began={props.began}
            actions={[
              ['edit', '编辑', () => props.editProvider(provider)],
              ['replace-key', '更换 Key', () => openProviderKeyStats(admin, provider, true)],
              ['key-stats', '使用记录', () => openProviderKeyStats(admin, provider)],
              ['discover', '拉取模型', () => props.discover(provider)],
              ['switch', provider.enabled ? '停用' : '启用', () => switchProvider(admin, provider)],
              ['delete', '删除', () => remove(admin, 'provider', provider.name || provider.id, providerPath(provider))],
            ]}
          />
        )}
        <p class="hint">{facts.filter(Boolean).join('\u3000')}</p>
      </header>
      {open && (
        <Table
          label={`${provider.name}的模型`}
          columns={columnsOf(props)}
          rows={models.filter(MODEL_FILTERS[props.filter].passes)}
          keyOf={model => model.id}
          rowAttributes={model => ({ 'data-model': model.id })}
          empty="暂无记录"
        />
      )}
    </section>
  );
}

export function ProviderGroups(props: GroupsProps): VNode {
  const { apis, models } = props.admin.data;
  const groups = (apis ?? []).map(provider => ({ provider, models: models.filter(model => isBoundTo(model, provider)) }));
  const unbound = apis ? models.filter(model => !apis.some(provider => isBoundTo(model, provider))) : [];
  if (unbound.length) groups.push({ provider: UNBOUND, models: unbound });
  const unread = props.admin.error ? '接口列表暂时无法加载' : '正在读取接口…';
  return (
    <div id="apiRows">
      {groups.map(group => (
        <ProviderGroup key={group.provider.id} {...props} {...group} />
      ))}
      {!groups.length && <p class="list-empty">{apis ? '暂无接口' : unread}</p>}
    </div>
  );
}
