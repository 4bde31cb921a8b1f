// The dialog that adds, edits or deletes a platform whose balance is monitored.
import type { VNode } from 'preact';
import { Failure } from '../../../rules/failure.ts';
import { own } from '../../../rules/records.ts';
import { KONTONY_BASE_URL } from '../../../rules/upstream-addresses.ts';
import { CREDENTIAL_NEEDED_AGAIN } from '../../../rules/video-models.ts';
import { Button } from '../../kit/design/button.tsx';
import { changesOrigin } from '../../kit/design/secret-field.tsx';
import { siteConfirm } from '../../kit/site-dialogs.tsx';
import { controlsOf } from '../forms/controls.tsx';
import { creationIn } from '../forms/creation.ts';
import { changesIn } from '../../kit/design/dialog.tsx';
import { openFormDialog } from './form-dialog.tsx';
import type { BalanceMonitor } from './monitor.ts';
import { ADAPTERS, type BalanceMonitorEntry } from './records.ts';

/**
 * Pairs of the value that is sent and the label that is shown.
 */
const AUTH_TYPES = [
  ['bearer', 'Authorization: Bearer'],
  ['sd2', 'X-SD2-Key（无前缀）'],
] as const;
/**
 * Values that the form takes over for this adapter, because `fields` hides the controls for them.
 * The divisor is text like the other form values; `bodyOf` turns it into a number.
 */
const KONTONY = { path: '/api/v1/account', authType: 'sd2', unit: '积分', divisor: '1', allowHttp: false };
/** A change of one of these fields discards the balance fields that an inspection has found. */
const QUERY_FIELDS = ['adapter', 'origin', 'path', 'authType', 'credential', 'allowHttp', 'clearCredential'];
/** The cloud stores only the origin of an address. */
const originOf = (address: string) => URL.parse(address.trim())?.origin ?? address;
/**
 * Shared by the threshold and the divisor, which add their own minimum: 0 for the threshold, but
 * 0.000001 for the divisor, as the balance is divided by it. `step: 'any'` admits decimals.
 */
const AMOUNT = { type: 'number', max: 1e12, step: 'any', required: true } as const;

/**
 * The id becomes one segment of the path, so characters such as a slash have to be encoded.
 */
const pathOf = ({ id }: BalanceMonitorEntry) => `balance-monitor/${encodeURIComponent(id)}`;

/**
 * Turns an entry into form values, or gives the defaults for a new platform. `??` rather than `||`
 * keeps a stored threshold of 0 and a stored `enabled: false`. The credential starts empty because
 * the entry says only whether one is stored.
 */
const formOf = (entry: Partial<BalanceMonitorEntry> = {}) => ({
  adapter: entry.adapter ?? 'newapi',
  name: entry.name ?? '',
  origin: entry.origin ?? '',
  path: entry.path ?? '',
  authType: entry.authType ?? 'bearer',
  field: entry.field ?? '',
  credential: '',
  userId: entry.userId ?? '',
  threshold: String(entry.threshold ?? 10),
  unit: entry.unit ?? '原始额度',
  divisor: String(entry.divisor ?? 1),
  enabled: entry.enabled ?? true,
  allowHttp: entry.allowHttp ?? false,
  clearCredential: false,
});

/**
 * Without `entry` the dialog adds a platform, with it the dialog edits or deletes that one. The
 * functions below use `dialog` before its declaration; that works because they run only from its
 * buttons or on submit, after it has been assigned.
 */
export function openPlatformDialog(monitor: BalanceMonitor, entry?: BalanceMonitorEntry): void {
  // One object that is changed in place. The controls, `fillKontonySettings` and `changesIn` all
  // hold it, so replacing it would cut them off from each other.
  const form = formOf(entry);
  // Lets an addition whose reply was lost be matched with the list by name and address, so that a
  // second attempt can find the platform that the first one made.
  const creation = creationIn({
    known: () => monitor.snapshot?.monitors,
    read: () => monitor.readMonitors(),
    nameOf: ({ name, origin }: BalanceMonitorEntry) => ({ name, address: origin }),
  });
  // Null means that no inspection result applies. An empty list means that the inspection worked
  // but found nothing, which `customFields` reports with a different text.
  let candidates: { field: string; value: unknown }[] | null = null;

  // Does nothing for other adapters, so it can be called at opening and after each change of the
  // adapter. A name already typed is kept; only an empty one becomes "Kontony".
  function fillKontonySettings(origin: string): void {
    if (form.adapter === 'kontony') Object.assign(form, KONTONY, { name: form.name || 'Kontony', origin });
  }

  /**
   * Returns the request's body. Throws if the address has a new origin but the credential wasn't entered again, because the cloud
   * would send the stored credential there.
   */
  function bodyOf() {
    // A credential of spaces alone counts as not entered. For a new platform this is undefined, so
    // the comparison of origins is skipped.
    const usesStored = entry?.configured && !form.credential.trim() && !form.clearCredential;
    if (usesStored && changesOrigin(entry.origin, form.origin)) throw new Failure(CREDENTIAL_NEEDED_AGAIN);
    const { authType, ...fields } = form;
    const numbers = { threshold: Number(form.threshold), divisor: Number(form.divisor) };
    // The numbers are spread after the fields and so replace their text: a divisor typed as
    // "500000" is sent as 500000. For Kontony `authType` is left out of the body.
    return { ...fields, ...numbers, ...(form.adapter === 'kontony' ? {} : { authType }) };
  }

  // Sends the unsaved form. The old candidates go first, so a failed inspection doesn't leave
  // results that belong to earlier settings.
  async function inspect(): Promise<void> {
    candidates = null;
    const reply = await monitor.send<{ fields?: typeof candidates }>('POST', 'balance-monitor/inspect', {
      ...bodyOf(),
      id: entry?.id ?? '',
    });
    candidates = reply.fields ?? [];
  }

  async function submit(): Promise<void> {
    // Built before anything is sent, so a missing credential stops the save while the dialog is
    // still open.
    const body = bodyOf();
    // Updates when it gets an entry and creates when it doesn't. The revision tells the cloud
    // which state of the entry the change is based on.
    const send = (existing?: BalanceMonitorEntry) =>
      existing
        ? monitor.send<{ id: string }>('PUT', pathOf(existing), { ...body, revision: existing.revision })
        : monitor.send<{ id: string }>('POST', 'balance-monitor', body);
    // The name is trimmed and the address cut down to its origin because they are compared with
    // stored entries, which hold only the origin.
    const { id } = await (entry ? send(entry) : creation.save({ name: body.name.trim(), address: originOf(body.origin) }, send));
    dialog.finish();
    // Once the credential is being removed, a check would have nothing to query with, so the save
    // is only confirmed.
    const checks = form.enabled && !form.clearCredential;
    await monitor.refresh(checks ? undefined : '平台设置已保存');
    // Has to wait for the refresh: `check` returns at once while a read is running. The refresh
    // gets no success text in this case, as the check tells its own outcome.
    if (checks) await monitor.check({ id });
  }

  // Takes the entry as a parameter, since the outer `entry` may be undefined. Declining the
  // confirmation leaves the dialog open and unchanged.
  async function remove(existing: BalanceMonitorEntry): Promise<void> {
    if (
      !(await siteConfirm({
        variant: 'danger',
        title: '删除监控平台？',
        description: '仅移除此监控和查询凭据。',
        confirmText: '删除',
      }))
    )
      return;
    await monitor.send('DELETE', pathOf(existing));
    dialog.finish();
    await monitor.refresh('监控平台已删除');
  }

  // Runs with the name of the changed field. A new threshold or unit keeps the candidates, because
  // neither affects what the platform replies; a new path or credential drops them.
  const { text, secret, select, check } = controlsOf(monitor, form, name => {
    if (name === 'adapter') fillKontonySettings(KONTONY_BASE_URL);
    if (QUERY_FIELDS.includes(name)) candidates = null;
  });

  const customFields = (): VNode => (
    <>
      <div class="fields two">
        {text('path', '余额查询路径', { required: true, maxLength: 300, placeholder: '按上游文档填写，如 /account/balance' })}
        {select('authType', '鉴权方式', AUTH_TYPES)}
        {text('field', '余额字段', {
          required: true,
          maxLength: 200,
          list: 'balanceFields',
          placeholder: '检测后选择，或按实际响应填写',
        })}
        <div>
          <Button onClick={() => dialog.run(inspect)}>检测余额字段</Button>
        </div>
      </div>
      <datalist id="balanceFields">
        {candidates?.map(({ field, value }) => (
          <option key={field} value={field} label={`原始值：${value}`} />
        ))}
      </datalist>
      {candidates && (
        <p class="status-line" role="status">
          {candidates.length
            ? `查询成功，找到 ${candidates.length} 个候选字段。点击余额字段输入框选择；请核对剩余额度、单位和换算基数。`
            : '查询成功，但未找到常见余额字段。请按平台文档手动填写，或向上游确认余额查询接口。'}
        </p>
      )}
      <p class="hint">只读查询，不保存设置、不发送提醒。候选字段需自行确认；单位与换算基数按平台说明填写。</p>
    </>
  );

  function fields(): VNode {
    const { adapter } = form;
    const kontony = adapter === 'kontony';
    const imported = adapter === 'gateway';
    // Imported platforms get a list with just `gateway`, in a disabled control. The others are
    // offered the remaining four, so an imported type can't be chosen by hand.
    const adapters = Object.entries(ADAPTERS).flatMap(([value, { choice }]) =>
      (value === 'gateway') === imported ? [[value, choice] as const] : [],
    );
    // Matches `bodyOf`, where an empty credential on a configured entry means that the stored one
    // is used.
    const placeholder = entry?.configured ? '已保存 · 留空保留' : '留空可稍后配置';
    return (
      <>
        <div class="fields two">
          {select('adapter', '平台类型', adapters, { disabled: imported })}
          {text('name', '平台名称', { required: true, maxLength: 60 })}
        </div>
        {!kontony && text('origin', '平台网址', { type: 'url', required: true, maxLength: 2048, readOnly: imported })}
        <p class="hint">
          {kontony ? `查询地址：${form.origin}。` : '填写网站地址，自动去除页面路径。'}
          {own(ADAPTERS, adapter)?.help}
        </p>
        {adapter === 'custom' && customFields()}
        <div class="fields two">
          {!imported && secret('credential', kontony ? 'API Key' : '查询凭据', { maxLength: 4096, placeholder })}
          {adapter === 'newapi' && text('userId', '用户 ID', { pattern: '[0-9]{1,16}', placeholder: '部分 New API 必填' })}
          {text('threshold', kontony ? '低余额预警线（积分）' : '低余额预警线', { ...AMOUNT, min: 0 })}
          {!kontony && text('unit', '显示单位', { required: true, maxLength: 20, readOnly: imported })}
          {!kontony && !imported && text('divisor', '换算基数', { ...AMOUNT, min: 0.000001 })}
        </div>
        {!kontony && !imported && (
          <p class="hint">显示余额 = 上游原始值 ÷ 基数。默认 1；上游若约定 500000 额度 = 1 美元，请填 500000、单位填美元。</p>
        )}
        <div class="choices">
          {check('enabled', '启用监控')}
          {!kontony && check('allowHttp', '允许 HTTP（凭据传输不加密）')}
          {entry && !imported && check('clearCredential', '移除已保存凭据')}
        </div>
      </>
    );
  }

  const buttons = (close: () => void): VNode => (
    <>
      {entry && (
        <Button kind="quiet" class="removes" onClick={() => dialog.run(() => remove(entry))}>
          删除平台
        </Button>
      )}
      <Button onClick={close}>取消</Button>
      <Button kind="primary" type="submit">
        保存
      </Button>
    </>
  );

  // Must come before `changesIn` receives the form, so that values filled in here don't pass for
  // the user's edits. A stored origin is kept; the default address is only for an entry without
  // one.
  fillKontonySettings(form.origin || KONTONY_BASE_URL);
  const dialog = openFormDialog(monitor, {
    id: 'platformDialog',
    title: entry ? '平台设置' : '添加平台',
    fields,
    buttons,
    submit,
    unsaved: changesIn(form),
    // If adding a platform got no reply, the list shows whether it was added.
    onClose: () => creation.open && void monitor.refresh(),
  });
}
