// The models that a provider offers now. Choosing one only fills the model form: nothing is saved here.
import type { VNode } from 'preact';
import { billingModeOf } from '../../../../rules/prices.ts';
import type { DiscoveredModel, UpstreamProvider, VideoModelCatalogEntry } from '../../../../rules/video-models.ts';
import { Button } from '../../../kit/design/button.tsx';
import { Select } from '../../../kit/design/select.tsx';
import { latestRunOnly } from '../../../kit/scope.ts';
import { failed } from '../../forms/controls.tsx';
import type { AdminConsole } from '../../frame/console.ts';
import { bind, type Message, openConsoleDialog, SearchField, StatusLine } from '../../frame/parts.tsx';
import { request, withQuery } from '../../frame/request.ts';
import { BILLING, isSwitchedOn, providerPath, updateProviderList } from '../catalog.ts';
import type { ModelForm } from '../models/model-form.tsx';
import { discoveredModelVersions, factsOf, isAddable, resolveDiscoveredModel, withPresets } from './discovered.ts';

interface DiscoveryReply {
  models?: DiscoveredModel[];
  channels?: { id: string; name: string }[];
  channel?: string;
  lastSyncedAt?: string;
}

function versionLabel(model: VideoModelCatalogEntry): string {
  const state = model.archived ? ' · 已归档' : isSwitchedOn(model) ? '' : ' · 已停用';
  return `${model.name || model.id} · ${BILLING[billingModeOf(model.billingMode)].short}${state}`;
}

function channelNote({ channels }: DiscoveryReply): Message | null {
  if (!channels) return null;
  return {
    text: channels.length ? '仅显示上游当前开放的通道。图片模型仅供查看，不能添加到视频配置。' : '上游当前没有开放通道。',
  };
}

export function createDiscovery(admin: AdminConsole, form: ModelForm) {
  const reads = latestRunOnly();

  function noteSync(provider: UpstreamProvider, { lastSyncedAt }: DiscoveryReply): void {
    const listed = admin.data.apis?.find(other => other.id === provider.id);
    if (listed && lastSyncedAt) updateProviderList(admin, { ...listed, lastSyncedAt });
  }

  function show(provider: UpstreamProvider, first: DiscoveryReply): void {
    const context = () => ({ provider, models: admin.data.models });
    const chosenVersions = new Map<string, string>();
    const filter = { search: '' };
    let reply = first;
    let state: 'listed' | 'loading' | 'failed' = 'listed';
    let message = channelNote(first);

    async function loadDiscoveryChannel(channel = reply.channel): Promise<void> {
      if (!channel) return;
      const turn = reads.begin();
      reply = { ...reply, channel, models: [] };
      state = 'loading';
      message = null;
      chosenVersions.clear();
      admin.redraw();
      try {
        const read = await request<DiscoveryReply>(withQuery(providerPath(provider, '/models'), { channel }), {
          signal: turn.signal,
        });
        if (!turn.current()) return;
        if (read.channel !== channel) throw new Error('返回的模型与所选通道不一致，请重试');
        noteSync(provider, read);
        reply = read;
        state = 'listed';
        message = channelNote(read);
      } catch (error) {
        if (!turn.current()) return;
        state = 'failed';
        message = failed(error);
      }
      admin.redraw();
    }

    /** Looks the model up in the current catalog, which may have changed since the row was drawn. */
    async function pick(item: DiscoveredModel, choice: { createNew?: boolean; localId?: string }): Promise<void> {
      if (!(await form.mayReplace())) return;
      const { candidate, existing } = resolveDiscoveredModel(item, context(), choice);
      if (choice.localId && !existing) {
        admin.redraw();
        return;
      }
      if (existing) form.editDiscovered(existing, item);
      else form.addDiscovered(provider, candidate, choice.createNew ? 'version' : candidate.id === item.id ? 'plain' : 'renamed');
      dialog.finish();
    }

    function row(item: DiscoveredModel): VNode {
      const addable = isAddable(item);
      const isImage = item.type === 'image';
      const refusal = isImage ? '图片模型 · 使用生图接口，不能添加到视频配置' : '未识别的模型类型 · 暂不支持添加';
      const versions = addable ? discoveredModelVersions(item, context()) : [];
      const sold = versions.length > 0;
      const localId = (versions.find(model => model.id === chosenVersions.get(item.id)) ?? versions[0])?.id;
      const offeredId = addable ? resolveDiscoveredModel(item, context()).candidate.id : item.id;
      const chooseVersion = (id: string) => {
        chosenVersions.set(item.id, id);
        admin.redraw();
      };
      return (
        <li key={item.id} data-model={item.id}>
          <div>
            <b>{item.name || item.id}</b> <span class="hint">{item.id}</span>
            <p class="hint">{addable ? factsOf(item) : refusal}</p>
            {sold && <p class="hint">已配置 {versions.length} 个售卖版本，可分别设置名称、计费方式和售价</p>}
            {offeredId !== item.id && <p class="hint">同名模型已存在，本站 ID：{offeredId}</p>}
          </div>
          {versions.length > 1 && (
            <Select
              label="选择已配置的售卖版本"
              value={localId ?? ''}
              options={versions.map(model => ({ value: model.id, label: versionLabel(model) }))}
              onChange={chooseVersion}
            />
          )}
          {addable && <Button onClick={() => pick(item, { localId })}>{sold ? '查看配置' : '选择添加'}</Button>}
          {sold && <Button onClick={() => pick(item, { createNew: true })}>新增售卖版本</Button>}
          {!addable && <Button disabled>{isImage ? '图片模型' : '暂不支持'}</Button>}
        </li>
      );
    }

    function content() {
      const { models = [], channels, channel = '' } = reply;
      const wanted = filter.search.trim().toLowerCase();
      const found = models.filter(item => `${item.name ?? ''} ${item.id}`.toLowerCase().includes(wanted));
      const channelName = channels?.find(one => one.id === channel)?.name;
      const emptyText = { listed: '没有找到匹配的模型', loading: '正在拉取所选通道的模型…', failed: '未加载模型' }[state];
      const body = (
        <>
          <div class="tools">
            <SearchField label="搜索上游模型" placeholder="搜索模型名称或 ID" {...bind(admin, filter, 'search')} />
            {channels && (
              <>
                <span class="label">通道</span>
                <Select
                  label="选择上游通道"
                  value={channel}
                  options={channels.map(({ id, name }) => ({ value: id, label: name }))}
                  onChange={loadDiscoveryChannel}
                />
                <Button disabled={!channels.length} busy={state === 'loading'} onClick={() => loadDiscoveryChannel()}>
                  重新拉取
                </Button>
              </>
            )}
          </div>
          <StatusLine message={message} />
          <div class="dialog-scroll">
            {found.length ? <ul class="line-list">{found.map(row)}</ul> : <p class="list-empty">{emptyText}</p>}
          </div>
          <p class="hint">选择模型后，设置分辨率、价格和时长，再点击保存。拉取不会自动添加或修改模型。</p>
        </>
      );
      return {
        title: '拉取模型',
        line: [provider.name, channelName, `共 ${models.length} 个实时模型`].filter(Boolean).join(' · '),
        body,
      };
    }

    const dialog = openConsoleDialog(admin, {
      unsaved: false,
      id: 'modelDiscoveryDialog',
      class: 'wide',
      content,
      onClose: reads.end,
    });
    dialog.element.addEventListener('close', form.takeFocus);
  }

  async function openModelDiscovery(provider: UpstreamProvider): Promise<void> {
    const turn = reads.begin();
    const reply = await request<DiscoveryReply>(providerPath(provider, '/models'));
    noteSync(provider, reply);
    const models = withPresets(reply.models ?? [], { provider, models: admin.data.models });
    if (turn.current()) show(provider, { ...reply, models });
  }

  return { openModelDiscovery, stop: reads.end };
}
