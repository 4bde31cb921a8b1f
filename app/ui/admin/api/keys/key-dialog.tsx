// The dialog of a provider's keys: use and replacement, standby keys, rotation. Each part loads and fails on its own.
import type { VNode } from 'preact';
import { messageOf } from '../../../../rules/failure.ts';
import type { UpstreamProvider } from '../../../../rules/video-models.ts';
import { Button } from '../../../kit/design/button.tsx';
import { inView } from '../../../kit/page/visible.ts';
import { controlsOf, done, failed } from '../../forms/controls.tsx';
import type { AdminConsole } from '../../frame/console.ts';
import { Fold, type Message, openConsoleDialog, StatusLine, submitting } from '../../frame/parts.tsx';
import { request } from '../../frame/request.ts';
import { providerPath, updateProviderList } from '../catalog.ts';
import { KeyUsageCard, type ProviderKeyStats, statsStatus } from './key-usage.tsx';
import { createRotation } from './rotation.tsx';
import { createStandbyKeys } from './standby.tsx';

const READ_AGAIN_MS = { pending: 500, settled: 15_000 };
/**
 * Matched against the text of an error. The JSON alternatives catch a reply that wasn't JSON at
 * all, such as an HTML page.
 */
const UNKNOWN_PATH = /404|接口不存在|不支持的后台接口|尚未启用|Not Found|JSON|Unexpected token/i;
/**
 * Thrown in readStats and then tested against UNKNOWN_PATH, which it matches through "尚未启用".
 * Rewording it without those characters would leave `supported` unchanged after such a reply.
 */
const UNSUPPORTED = '云端尚未启用 Key 使用记录，请先更新云端服务。只刷新客户端无法启用，当前不能在此保存新 Key。';

export function openProviderKeyStats(admin: AdminConsole, provider: UpstreamProvider, replacing = false): void {
  const standby = createStandbyKeys(admin, provider);
  const rotation = createRotation(admin, provider);
  const form = { newKey: '' };
  let stats: ProviderKeyStats | null = null;
  let readAt = 0;
  // Sent along with a new key. It starts from the provider's record and then follows the latest
  // reading or successful save.
  let revision = provider.updatedAt;
  // Stays false until the first good reply, which keeps the button for a new key disabled.
  let supported = false;
  let reading = false;
  let saving = false;
  let status: Message = { text: '正在读取…' };
  let outcome: Message | null = null;
  let nextRead: ReturnType<typeof setTimeout> | undefined;

  // While records are pending, reads follow every half second even if the page is hidden.
  // Otherwise a visible page reads after 15 seconds; a hidden one waits another 15 and then reads
  // anyway, so about every 30 seconds.
  function scheduleRead(pending: boolean): void {
    const readOrWait = () => {
      if (pending || inView()) void readStats();
      else nextRead = setTimeout(readStats, READ_AGAIN_MS.settled);
    };
    nextRead = setTimeout(readOrWait, pending ? READ_AGAIN_MS.pending : READ_AGAIN_MS.settled);
  }

  async function readStats(): Promise<void> {
    // A read that falls into a save is dropped, not queued; replaceKey starts a new one when it
    // has finished.
    if (reading || saving || !dialog.open) return;
    // A read started by hand replaces the waiting one, so two chains of timers can't run side by
    // side.
    clearTimeout(nextRead);
    reading = true;
    admin.redraw();
    try {
      const reply = await request<ProviderKeyStats>(providerPath(provider, '/key-stats'));
      if (!dialog.open) return;
      if (reply.supported !== true || !Array.isArray(reply.keys)) throw new Error(UNSUPPORTED);
      stats = reply;
      readAt = Date.now();
      revision = reply.revision;
      supported = true;
      status = { text: statsStatus(reply) };
      // Reached after a good reply alone. After a failure no further read is planned until the
      // refresh button or a key replacement starts one.
      scheduleRead(Boolean(reply.pending));
    } catch (error) {
      // Other failures, such as a lost connection, keep the last figures and leave `supported`
      // alone, so a key can still be replaced.
      const unknown = UNKNOWN_PATH.test(messageOf(error));
      if (unknown) supported = false;
      status = failed(unknown ? UNSUPPORTED : error);
    }
    reading = false;
    admin.redraw();
  }

  async function replaceKey(): Promise<void> {
    // Not during a read either: its reply could arrive after the save and put an older `revision`
    // back.
    if (saving || reading || !supported) return;
    clearTimeout(nextRead);
    saving = true;
    outcome = { text: '正在保存…' };
    admin.redraw();
    try {
      const json = { apiKey: form.newKey, revision };
      const { api } = await request<{ api: UpstreamProvider }>(providerPath(provider, '/replace-key'), { method: 'PUT', json });
      updateProviderList(admin, api);
      // Cleared after success alone; when the save fails, the typed key stays in the field for
      // another try.
      form.newKey = '';
      revision = api.updatedAt;
      outcome = done('已更换，新任务使用新 Key；旧任务和成功计数已保留。');
    } catch (error) {
      outcome = failed(error);
    }
    // Must come before readStats, which returns at once while `saving` is true.
    saving = false;
    // If the new key was a standby key, the list of standby keys no longer has it.
    await Promise.all([readStats(), standby.read()]);
  }

  const readAll = () => Promise.all([readStats(), standby.read(), rotation.read()]);

  function Usage(): VNode {
    // Clamped because the device's clock may be set back after the read.
    const ageMs = Math.max(0, Date.now() - readAt);
    const cards = (current: boolean) =>
      (stats?.keys ?? [])
        .filter(key => Boolean(key.current) === current)
        .map(key => <KeyUsageCard key={key.label} usage={key} ageMs={ageMs} />);
    const replaced = cards(false);
    return (
      <section class="admin-group">
        <div class="row">
          <h3>Key 使用记录</h3>
          <Button class="end" size="s" disabled={reading || saving} onClick={readAll}>
            刷新记录
          </Button>
        </div>
        {cards(true)}
        {stats && (
          <Fold key="replaced" title={`使用过的 Key（${replaced.length}）`} hint="展开查看使用时长、成功与失败">
            <div class="admin-group">{replaced.length ? replaced : <p class="hint">暂无已换下的 Key。</p>}</div>
          </Fold>
        )}
        <StatusLine message={status} />
        <p class="hint">
          {
            '使用条数按任务、提交和账务记录核对，仅绑定 Key 的请求不计入。成功、失败和进行中分别统计，重复查询不重复计数。使用时长从启用记到换下，同一 Key 再启用时累计，停用间隔不计入。原视频保存期限不变。'
          }
        </p>
      </section>
    );
  }

  const Replacement = (): VNode => (
    <form class="key-replacement" onSubmit={submitting(replaceKey)}>
      <div class="key-entry">
        {controlsOf(admin, form).secret('newKey', '新 API Key', {
          placeholder: '输入新 Key；不会显示旧 Key',
          required: true,
          maxLength: 8192,
          readOnly: saving,
        })}
        <Button kind="primary" type="submit" disabled={!supported || reading} busy={saving}>
          保存新 Key
        </Button>
      </div>
      <StatusLine message={outcome} />
    </form>
  );

  // Redraws once a second without a request, so the running duration of the current key advances
  // between reads.
  const clock = setInterval(() => stats && inView() && admin.redraw(), 1000);
  const dialog = openConsoleDialog(admin, {
    id: 'providerKeyDialog',
    class: 'wide',
    dismiss: 'escape',
    busy: () => saving,
    unsaved: rotation.unsaved,
    // Called as a function so that a redraw picks up the current state of this closure.
    content: () => ({
      title: replacing ? '更换 Key' : 'Key 使用记录',
      line: provider.name,
      body: (
        <>
          <div class="dialog-scroll">
            <p class="muted">
              更换后新任务使用新 Key，旧任务保留原凭据和视频记录。每个成功视频只计一次，旧 Key 的后续成功仍计入旧 Key。
            </p>
            <Usage />
            <rotation.View />
            <standby.View />
          </div>
          {replacing && <Replacement />}
        </>
      ),
    }),
    onClose() {
      // Stops the planned read. One already under way sees that the dialog is closed and discards
      // its reply.
      clearTimeout(nextRead);
      clearInterval(clock);
    },
  });
  dialog.element.querySelector<HTMLElement>(replacing ? '[name="newKey"]' : '.close')?.focus();
  // Has to follow the assignment of `dialog`, because readStats checks `dialog.open` first.
  void readAll();
}
