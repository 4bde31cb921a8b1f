// The settings of the WeChat notices, and the import of a relay plug-in's channels.
import { Failure } from '../../../rules/failure.ts';
import { PUSHPLUS_URL } from '../../../rules/upstream-addresses.ts';
import { Button } from '../../kit/design/button.tsx';
import { controlsOf } from '../forms/controls.tsx';
import { changesIn } from '../../kit/design/dialog.tsx';
import { openFormDialog } from './form-dialog.tsx';
import type { BalanceMonitor } from './monitor.ts';
import type { BalanceNotificationSettings } from './records.ts';

/**
 * Seconds as text, because the form's controls work with strings: 6 hours are 6 × 3600 = 21600.
 * `submit` converts the choice back to a number.
 */
const COOLDOWNS = [
  ['21600', '每 6 小时'],
  ['43200', '每 12 小时'],
  ['86400', '每天一次'],
] as const;

export function openNotificationDialog(monitor: BalanceMonitor, saved: BalanceNotificationSettings): void {
  // The token starts empty since the saved settings tell only whether one is stored.
  const form = { token: '', cooldown: String(saved.cooldown), enabled: saved.enabled, clearToken: false };
  const { secret, select, check } = controlsOf(monitor, form);

  async function test(): Promise<string> {
    // The test request carries no token, so it can only use the stored one. With a newly typed
    // token it would report on a different token from the one in the field.
    if (form.token) throw new Failure('请先保存 Token，再发送测试');
    await monitor.send('POST', 'balance-notifications/test', {});
    return '推送服务已受理，请到微信确认收到。';
  }

  const dialog = openFormDialog(monitor, {
    id: 'notificationDialog',
    unsaved: changesIn(form),
    title: '微信提醒',
    line: '重要的事，微信告诉你',
    fields: () => (
      <>
        <p class="muted">
          在{' '}
          <a class="link" href={PUSHPLUS_URL} target="_blank" rel="noopener noreferrer">
            PushPlus
          </a>{' '}
          登录并复制 Token，保存后可发送测试。
        </p>
        <div class="fields two">
          {secret('token', 'PushPlus Token', {
            maxLength: 256,
            placeholder: saved.configured ? '已保存 · 留空保留' : '填写 PushPlus Token',
          })}
          {select('cooldown', '持续异常再次提醒', COOLDOWNS)}
        </div>
        <div class="choices">
          {check('enabled', '开启微信提醒')}
          {check('clearToken', '移除已保存 Token')}
        </div>
        <p class="hint">首次低余额、连续 3 次查询失败和状态恢复时提醒。查询失败会保留上次成功余额。</p>
      </>
    ),
    // The test goes through `dialog.run` instead of the form's submit, so it neither saves the
    // settings nor closes the dialog.
    buttons: () => (
      <>
        <Button onClick={() => dialog.run(test)}>发送测试</Button>
        <Button kind="primary" type="submit">
          保存设置
        </Button>
      </>
    ),
    async submit() {
      // An untouched token is sent as an empty string, which the field's placeholder describes as
      // keeping the stored one. `clearToken` is therefore a separate flag for removal.
      await monitor.send('PUT', 'balance-notifications', { ...form, cooldown: Number(form.cooldown) });
      dialog.finish();
      await monitor.refresh('微信提醒设置已保存');
    },
  });
}

/**
 * Imports channels as platforms of the `gateway` adapter. Thresholds aren't asked for here; they
 * are set afterwards in each platform's own dialog, as the success text says.
 */
export function openPluginDialog(monitor: BalanceMonitor): void {
  const form = { origin: '', token: '' };
  const { text, secret } = controlsOf(monitor, form);
  const dialog = openFormDialog(monitor, {
    id: 'pluginDialog',
    unsaved: changesIn(form),
    title: '接入中转插件',
    fields: () => (
      <>
        <p class="muted">在插件“真实余额 → 外部监控接入”创建只读 Token。导入渠道后，分别设置预警线并启用。</p>
        {text('origin', '插件网址', { type: 'url', required: true })}
        {secret('token', '只读 Token', { required: true, maxLength: 4096 })}
        <p class="hint">重复接入会更新已有渠道的 Token，保留预警设置。不同单位和凭据单独显示，不合计；新渠道需再次接入导入。</p>
      </>
    ),
    buttons: close => (
      <>
        <Button onClick={close}>取消</Button>
        <Button kind="primary" type="submit">
          保存并导入
        </Button>
      </>
    ),
    async submit() {
      // `imported` is the cloud's count of new channels and is used only in the text. If this
      // request fails, the lines after it don't run and the dialog keeps the typed values.
      const { imported } = await monitor.send('POST', 'balance-monitor/gateway', form);
      dialog.finish();
      // The text appears only if the snapshot could be read again. Otherwise `refresh` shows the
      // reading failure in its place, although the import has succeeded.
      await monitor.refresh(`已导入 ${imported} 个新渠道，已有渠道 Token 已更新。请设置预警线并启用。`);
    },
  });
}
