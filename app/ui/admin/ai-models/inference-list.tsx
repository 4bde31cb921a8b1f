// The administrator's list of reasoning models.
import type { VNode } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import { Badge } from '../../kit/design/marks.tsx';
import { type Column, Table } from '../../kit/design/table.tsx';
import { latestRunOnly } from '../../kit/scope.ts';
import { done, failed } from '../forms/controls.tsx';
import type { AdminConsole } from '../frame/console.ts';
import { bind, type Message, number, SearchField, StatusLine } from '../frame/parts.tsx';
import { request } from '../frame/request.ts';
import { INFERENCE_PATH, type InferenceModelSetting, openInferenceEditor } from './inference-editor.tsx';

interface ListReply {
  billingUnit?: string;
  settings?: InferenceModelSetting[];
  modelDiscovery?: boolean;
}

/**
 * An enabled model without configured prices isn't offered, so it doesn't count as listed.
 */
const isListed = (row: InferenceModelSetting) => row.enabled && row.pricingConfigured;

/**
 * One row without an id, a name or token billing makes the whole reply unusable. An empty list
 * passes, so the first model can be added.
 */
const billsByTokens = ({ billingUnit, settings }: ListReply) =>
  billingUnit === 'tokens' &&
  Array.isArray(settings) &&
  settings.every(row => row.id && row.name && row.billingUnit === 'tokens');

export function createInferenceList(admin: AdminConsole) {
  const readings = latestRunOnly();
  const filter = { search: '' };
  let rows: InferenceModelSetting[] = [];
  let loaded = false;
  let reading = false;
  let backendReady = false;
  let discoveryReady = false;
  let status: Message | null = null;

  async function reload(): Promise<void> {
    const turn = readings.begin();
    // `loaded` is set at the start, so choosing the tab again during the read doesn't begin
    // another. It also stays set after a failure; the refresh button then tries again.
    loaded = reading = true;
    status = { text: '正在读取…' };
    admin.redraw();
    try {
      const reply = await request<ListReply>(INFERENCE_PATH, { signal: turn.signal });
      // A later read or a save has replaced this one and looks after `reading` and `status`
      // itself.
      if (!turn.current()) return;
      backendReady = billsByTokens(reply);
      discoveryReady = reply.modelDiscovery === true;
      rows = backendReady ? (reply.settings ?? []) : [];
      status = backendReady
        ? { text: `共 ${rows.length} 个模型，${rows.filter(isListed).length} 个已上架` }
        : failed('后台服务尚未支持 Token 计费，请同步新版后端后配置。');
    } catch (error) {
      if (!turn.current()) return;
      // The rows of the last successful read stay visible next to the error.
      status = failed(error);
    }
    reading = false;
    admin.redraw();
  }

  function saved(all: InferenceModelSetting[]): void {
    // Ignore a read that began before the save: it would bring the old list back.
    readings.end();
    // The ended read returns early and won't clear this itself, so the table would stay busy.
    reading = false;
    // The reply to a save carries the complete list, so no further read is needed. The editor
    // redraws when its save ends.
    rows = all;
    status = done('已保存，用户可从模型列表选择已上架模型。');
  }

  // After an unanswered save, closing the editor reads the list again, because the cloud may hold
  // the change. The editor gets `discoveryReady` as it is when it opens.
  const edit = (row?: InferenceModelSetting) =>
    openInferenceEditor(admin, { row, discoveryReady, saved, unsettled: () => void reload() });

  const columns: Column<InferenceModelSetting>[] = [
    { head: '名称', cell: row => <b>{row.name}</b> },
    { head: '上游模型', cell: row => row.model },
    {
      head: '价格',
      cell: row =>
        row.pricingConfigured
          ? `输入 ${number(row.inputPrice)} / 输出 ${number(row.outputPrice)} 余额／百万 Token`
          : 'Token 价格待配置',
    },
    {
      head: '状态',
      width: 96,
      // Missing prices come first: an enabled model without them shows as waiting for
      // configuration, not as listed.
      cell: row => (
        <Badge kind={isListed(row) ? 'ok' : 'waiting'}>
          {row.pricingConfigured ? (row.enabled ? '已上架' : '已下架') : '待配置'}
        </Badge>
      ),
    },
    {
      head: '操作',
      width: 64,
      cell: row => (
        <span class="row-actions">
          <Button kind="quiet" size="s" onClick={() => edit(row)}>
            编辑
          </Button>
        </span>
      ),
    },
  ];

  function View(): VNode {
    // The search ignores case and covers the name and the upstream model together; an empty search
    // matches every row.
    const wanted = filter.search.trim().toLowerCase();
    // Stays empty if the backend can't bill by tokens or hasn't answered yet, since adding a model
    // is disabled then.
    const none = backendReady ? '暂无模型，点击“上架模型”添加。' : '';
    return (
      <section class="admin-group">
        <h2>推理模型管理</h2>
        <p class="hint">
          上架的模型可用于网文转剧本、资产提取、分镜和 AI 对话，由用户自行选择。按输入、输出实际 Token
          用量结算；预扣估算费用，多退少补，失败退回预扣。
        </p>
        <div class="tools">
          <SearchField label="搜索已配置模型" placeholder="搜索模型名称" {...bind(admin, filter, 'search')} />
          <Button disabled={reading} onClick={reload}>
            刷新列表
          </Button>
          <StatusLine id="inferenceStatus" message={status} />
          <div class="end">
            <Button kind="primary" id="inferenceAddBtn" disabled={reading || !backendReady} onClick={() => edit()}>
              ＋ 上架模型
            </Button>
          </div>
        </div>
        <Table
          label="推理模型"
          columns={columns}
          rows={rows.filter(row => `${row.name} ${row.model}`.toLowerCase().includes(wanted))}
          keyOf={row => row.id}
          busy={reading}
          empty={rows.length ? '没有匹配的模型' : none}
        />
      </section>
    );
  }

  // Also used when the tab is chosen, so returning to it keeps the rows already read; only a
  // refresh, or closing the editor after an unanswered save, reads them again.
  const loadOnce = () => (loaded ? undefined : reload());
  return { View, reload, loadOnce, chosen: loadOnce };
}
