// Edits the announcement for users. It can be saved only after it has been loaded. Reloading keeps typed text.
import './notices.css';
import { Button } from '../../kit/design/button.tsx';
import { Checkbox } from '../../kit/design/checkbox.tsx';
import { Field } from '../../kit/design/field.tsx';
import { mayDiscard } from '../../kit/design/dialog.tsx';
import type { AdminConsole, ConsoleTab } from '../frame/console.ts';
import { type Message, StatusLine, submitting } from '../frame/parts.tsx';
import type { Announcement } from '../frame/records.ts';
import { request } from '../frame/request.ts';

/**
 * Shown until something is loaded, and also what clearing the form puts into it.
 */
const EMPTY: Announcement = { title: '', content: '', enabled: false };

/**
 * The state lives in this closure and not in the view, so it outlasts each redraw. `edited` is
 * null until something is changed, and the form then follows the loaded announcement.
 */
export function createAnnouncementTab(admin: AdminConsole): ConsoleTab {
  let edited: Announcement | null = null;
  let saving = false;
  let message: Message | null = null;
  const shown = () => edited ?? admin.data.announcement ?? EMPTY;
  // Compares contents, so typing a letter and removing it again counts as unchanged. The
  // comparison depends on the order of the properties, which `edit` keeps by spreading the shown
  // announcement first.
  const isChanged = () => JSON.stringify(shown()) !== JSON.stringify(admin.data.announcement ?? EMPTY);

  // Makes a new object for each change and never alters the old one. `save` relies on this to
  // notice typing during its request.
  function edit(change: Partial<Announcement>): void {
    edited = { ...shown(), ...change };
    admin.redraw();
  }

  async function clear(): Promise<void> {
    // Asks only if there is something to lose. The cloud keeps its announcement until the empty
    // form is saved.
    if (!isChanged() || (await mayDiscard())) edit(EMPTY);
  }

  async function save(): Promise<void> {
    const { data } = admin;
    // Keeps a second submission from starting while the first is running.
    if (saving || !data.announcement) return;
    const sent = shown();
    saving = true;
    message = null;
    admin.redraw();
    try {
      await request('/api/admin/announcement', { method: 'PUT', json: sent });
      // Stop a read that began before the save: it would bring the old text back.
      if (data.adminDataScope === 'announcement') data.stopAdminDataLoading();
      // The other tabs' shared data now holds what was sent, so `isChanged` compares with the
      // saved text.
      data.announcement = sent;
      // Text typed during the request has made `edited` a different object. It then stays in the
      // form as unsaved.
      if (edited === sent) edited = null;
      message = { text: '公告已保存。', kind: 'ok' };
    } catch (error) {
      // `edited` is left alone, so the text is still there for another try.
      message = admin.failure(error);
    }
    saving = false;
    admin.redraw();
  }

  return {
    load: () => admin.data.loadData({ reuse: true, scope: 'announcement' }),
    // Drops only the message. Typed text stays.
    forget() {
      message = null;
    },
    // The fields accept text even before loading ends. Such text is held in `edited`, which takes
    // precedence over the announcement that arrives later.
    View: () => (
      <div class="admin-scroll">
        <form
          class="admin-group announcement-form"
          aria-label="系统公告"
          data-unsaved={String(isChanged())}
          onSubmit={submitting(save)}
        >
          <p class="hint">
            启用后，用户进入首页会自动弹出公告；已打开首页会在 30
            秒内检查更新。用户可选择「今天不再提醒」或「已读」，也可点击顶部铃铛重新查看。每次保存都会作为新通知提醒。
          </p>
          <Field label="公告标题">
            <input
              class="input"
              id="announcementTitle"
              maxLength={120}
              placeholder="输入公告标题（可选）"
              value={shown().title}
              onInput={event => edit({ title: event.currentTarget.value })}
            />
          </Field>
          <Field label="公告内容">
            <textarea
              class="input"
              id="announcementContent"
              rows={12}
              maxLength={5000}
              placeholder="输入要显示给用户的公告内容"
              value={shown().content}
              onInput={event => edit({ content: event.currentTarget.value })}
            />
          </Field>
          <Checkbox id="announcementEnabled" checked={shown().enabled} onChange={enabled => edit({ enabled })}>
            启用弹窗通知
          </Checkbox>
          <div class="row">
            <Button kind="primary" type="submit" id="saveAnnouncementBtn" disabled={!admin.data.announcement} busy={saving}>
              保存公告
            </Button>
            <Button onClick={clear}>清空公告</Button>
            <StatusLine id="announcementMsg" message={message} />
          </div>
        </form>
      </div>
    ),
  };
}
