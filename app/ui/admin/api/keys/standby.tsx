// A provider's standby keys. The cloud takes the first of them when it replaces the provider's key automatically.
import type { VNode } from 'preact';
import { Failure } from '../../../../rules/failure.ts';
import { own } from '../../../../rules/records.ts';
import type { UpstreamProvider } from '../../../../rules/video-models.ts';
import { Button } from '../../../kit/design/button.tsx';
import { controlsOf, failed } from '../../forms/controls.tsx';
import type { AdminConsole } from '../../frame/console.ts';
import { type Message, StatusLine, submitting } from '../../frame/parts.tsx';
import { type ConsoleRequestOptions, request } from '../../frame/request.ts';
import { providerPath } from '../catalog.ts';

interface ProviderStandbyKeys {
  supported?: boolean;
  keys: { id: number; maskedKey: string }[];
  /** Newest first. */
  events?: { state: string }[];
}

const EVENT_LABELS = {
  rotated: '已自动切换备用 Key',
  key_recovered: '同一 Key 后续提交已受理，已取消此次换 Key',
  already_changed: '渠道已换 Key，无需重复切换',
  no_backup: '无备用 Key，需要补充',
  retry: '换 Key 待重试，请检查凭据',
  pending: '等待自动换 Key',
  cancelled: '旧版超时换 Key 待办已取消',
};

function statusOf({ keys, events }: ProviderStandbyKeys): string {
  const stock = keys.length
    ? `备用 ${keys.length} 个，按顺序使用。`
    : '尚无备用 Key；超时仍结束退款，但需补充备用 Key 才能自动切换。';
  const latest = events?.[0];
  return latest ? `${stock} 最近处理：${own(EVENT_LABELS, latest.state) ?? '待确认'}。` : stock;
}

export function createStandbyKeys(admin: AdminConsole, provider: UpstreamProvider) {
  const form = { standbyKey: '' };
  let keys: ProviderStandbyKeys['keys'] = [];
  let supported = false;
  let running = false;
  let message: Message = { text: '正在读取备用 Key…' };

  /** Returns false if the call failed. */
  async function send(rest: string, options?: ConsoleRequestOptions): Promise<boolean> {
    running = true;
    admin.redraw();
    try {
      const reply = await request<ProviderStandbyKeys>(providerPath(provider, `/standby-keys${rest}`), options);
      if (reply.supported !== true || !Array.isArray(reply.keys)) throw new Failure('云端需更新后才能配置备用 Key。');
      keys = reply.keys;
      message = { text: statusOf(reply) };
      return true;
    } catch (error) {
      message = failed(error);
      return false;
    } finally {
      running = false;
    }
  }

  async function read(): Promise<void> {
    if (running) return;
    supported = await send('');
    if (!supported) message = failed('备用 Key 暂不可用；若云端尚未更新，请先更新云端服务。');
    admin.redraw();
  }

  async function add(): Promise<void> {
    if (!supported || running) return;
    if (await send('', { method: 'POST', json: { apiKey: form.standbyKey } })) form.standbyKey = '';
    admin.redraw();
  }

  async function remove(id: number): Promise<void> {
    await send(`/${encodeURIComponent(id)}`, { method: 'DELETE' });
    admin.redraw();
  }

  const View = (): VNode => (
    <div class="admin-group">
      <ol class="line-list" hidden={!keys.length}>
        {keys.map((key, index) => (
          <li key={key.id}>
            <div>{`${index + 1}. ${key.maskedKey}`}</div>
            <Button kind="quiet" size="s" disabled={!supported || running} onClick={() => remove(key.id)}>
              移除
            </Button>
          </li>
        ))}
      </ol>
      <StatusLine message={message} />
      <form class="key-entry" onSubmit={submitting(add)}>
        {controlsOf(admin, form).secret('standbyKey', '添加备用 Key', {
          placeholder: '填写该渠道的备用 Key',
          required: true,
          maxLength: 8192,
          readOnly: running,
        })}
        <Button type="submit" disabled={!supported || running}>
          添加备用 Key
        </Button>
      </form>
    </div>
  );

  return { View, read };
}
