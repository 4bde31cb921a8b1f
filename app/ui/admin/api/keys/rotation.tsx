// Chooses the models for which the cloud replaces a provider's key automatically.
import type { VNode } from 'preact';
import { Failure, messageOf } from '../../../../rules/failure.ts';
import type { UpstreamProvider } from '../../../../rules/video-models.ts';
import { Button } from '../../../kit/design/button.tsx';
import { Checkbox } from '../../../kit/design/checkbox.tsx';
import { changesIn } from '../../../kit/design/dialog.tsx';
import { done, failed, Group } from '../../forms/controls.tsx';
import type { AdminConsole } from '../../frame/console.ts';
import { type Message, StatusLine } from '../../frame/parts.tsx';
import { type ConsoleRequestOptions, request } from '../../frame/request.ts';
import { providerPath } from '../catalog.ts';

interface KeyRotationPolicy {
  supported?: boolean;
  waitSeconds?: number;
  recoveryGuardSupported?: boolean;
  models: { id: string; name: string; selected: boolean }[];
}

/** The texts below speak of two minutes, so a cloud with another waiting time counts as unsupported. */
const WAIT_SECONDS = 120;

const statusOf = ({ models }: KeyRotationPolicy) =>
  models.some(model => model.selected)
    ? '已启用所选模型；未选模型不会触发这条自动换 Key 规则。'
    : '尚未选择模型，这条自动换 Key 规则未启用。';

const protectionOf = (policy: KeyRotationPolicy) =>
  policy.recoveryGuardSupported === true
    ? '换 Key 保护已启用：若异常提交之后，同一 Key 的其他提交已取得上游编号，将取消该次自动换 Key，保留备用 Key；超时任务仍按原规则结束退款。'
    : '云端尚未确认支持换 Key 保护：当前仍可能因单条任务缺编号而自动换 Key。';

export function createRotation(admin: AdminConsole, provider: UpstreamProvider) {
  let policy: KeyRotationPolicy | null = null;
  let running = false;
  let isChanged = () => false;
  let message: Message | null = null;

  async function send(options?: ConsoleRequestOptions): Promise<string> {
    running = true;
    admin.redraw();
    try {
      const reply = await request<KeyRotationPolicy>(providerPath(provider, '/key-rotation-policy'), options);
      if (reply.supported !== true || reply.waitSeconds !== WAIT_SECONDS || !Array.isArray(reply.models))
        throw new Failure('云端尚未支持新规则');
      policy = reply;
      isChanged = changesIn(reply);
      return statusOf(reply);
    } finally {
      running = false;
    }
  }

  async function read(): Promise<void> {
    if (running || isChanged()) return;
    try {
      message = { text: await send() };
    } catch {
      policy = null;
      message = failed('云端尚未支持或暂时无法读取新规则，不能保存；当前云端规则未改变。');
    }
    admin.redraw();
  }

  async function save(): Promise<void> {
    if (running || !policy) return;
    const modelIds = policy.models.filter(model => model.selected).map(model => model.id);
    try {
      message = done(`已保存。${await send({ method: 'PUT', json: { modelIds } })}`);
    } catch (error) {
      message = failed(`保存失败：${messageOf(error)}；你的选择已保留，请重试。`);
    }
    admin.redraw();
  }

  function choose(model: { selected: boolean }, selected: boolean): void {
    model.selected = selected;
    message = { text: isChanged() ? '选择尚未保存。' : '' };
    admin.redraw();
  }

  const View = (): VNode => (
    <section class="admin-group">
      <h3>指定模型自动换 Key · 提交后等待 2 分钟</h3>
      <p class="hint">
        {
          '仅对下方选中的模型生效：从后台正式提交上游开始等待 2 分钟，仍未取得上游任务编号时结束任务、退回原钱包，并按顺序切换备用 Key，由用户重新提交。准备素材、提交前核对的时间不计入。已取得编号的任务继续等待成片，不再按 20 分钟结束。换 Key 后，同渠道的新任务使用新 Key。后台每分钟检查，实际处理时间以检查完成为准。'
        }
      </p>
      {policy && <p class="hint">{protectionOf(policy)}</p>}
      <Group legend="适用模型" disabled={running || !policy}>
        {!policy && <p class="hint">{message ? '暂时无法读取' : '正在读取模型…'}</p>}
        {policy?.models.length === 0 && <p class="hint">此渠道尚未绑定模型，请先添加模型。</p>}
        <div class="fields">
          {policy?.models.map(model => (
            <Checkbox key={model.id} checked={model.selected} onChange={selected => choose(model, selected)}>
              {model.name}
              <br />
              <small class="hint">{model.id}</small>
            </Checkbox>
          ))}
        </div>
      </Group>
      <div class="row">
        <Button disabled={running || !policy} onClick={save}>
          保存适用模型
        </Button>
        <StatusLine message={message} />
      </div>
    </section>
  );

  return { View, read, unsaved: () => isChanged() };
}
