// The operators' current announcement. It opens automatically until the account has read it or has muted it for the day, but
// never over the account dialog.
import './announcement.css';
import { render, type VNode } from 'preact';
import { onPageEvent } from '../../../rules/events.ts';
import { objectOf, stringOf } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { Button } from '../../kit/design/button.tsx';
import { afterTyping } from '../../kit/page/typing.ts';
import { inView } from '../../kit/page/visible.ts';
import { request } from '../../kit/request.ts';
import { stored } from '../../kit/stored.ts';
import { authState } from '../account/state.ts';
import { localServerUrl } from '../configuration.ts';
import { element } from '../elements.ts';
import { closeModal, isModalOpen, Modal, openModal } from '../modals.tsx';

/**
 * `version` identifies the announcement. It is built in `read` and is what a preference refers to.
 */
interface Announcement {
  title: string;
  content: string;
  updatedAt: string;
  version: string;
}
/**
 * `readVersion` silences an announcement until its version changes. The two muting fields belong
 * together: they silence one version on one day.
 */
interface Preference {
  readVersion?: string;
  mutedVersion?: string;
  mutedDay?: string;
}

const LIMIT_MS = 10_000;
/**
 * Time between two polls. Ticks while the page is out of view do nothing.
 */
const EVERY_MS = 30_000;

export const announcementState = {
  /** The storage key of the current account's preference. */
  owner: '',
  notice: null as Announcement | null,
  pending: null as { owner: string; done: Promise<void> } | null,
  /** What this page has written, in case localStorage can't store it. */
  memory: new Map<string, Preference>(),
};

/**
 * Builds the storage key from the server's origin and the user name, so accounts and servers don't
 * share preferences. It is empty when nobody is signed in, and callers take that to mean there is
 * no account.
 */
export function announcementOwner(): string {
  const user = authState.authenticated ? authState.user?.username : '';
  return user ? storedKeys.announcement(new URL(localServerUrl('/'), location.href).origin, user) : '';
}

/**
 * The local calendar day without padding, so 5 March 2025 gives `2025-3-5`. It is only compared
 * for equality, so it needn't sort; `getMonth` counts from 0, hence the 1.
 */
export function announcementToday(now = new Date()): string {
  return [now.getFullYear(), now.getMonth() + 1, now.getDate()].join('-');
}

export function announcementPreference(): Preference {
  const owner = announcementOwner();
  const known = announcementState.memory.get(owner);
  // Memory wins over localStorage. A change made in another window is therefore seen only once
  // this entry has been deleted, as `followOtherWindows` does.
  if (known) return known;
  try {
    // Nothing stored, or text that isn't JSON, gives an empty preference, and the announcement
    // then counts as unread and not muted.
    return objectOf(JSON.parse(stored(owner).get() || '{}'));
  } catch {
    return {};
  }
}

const isUnread = ({ version }: Announcement) => announcementPreference().readVersion !== version;
/**
 * Both parts must match: a new version shows again on the same day, and the same version shows
 * again on the next.
 */
function isMuted({ version }: Announcement): boolean {
  const { mutedVersion, mutedDay } = announcementPreference();
  return mutedVersion === version && mutedDay === announcementToday();
}

// ---- Drawing

function Body({ notice }: { notice: Announcement | null }): VNode {
  // A missing or unreadable time gives an invalid date, and the time line then stays empty.
  const at = new Date(notice?.updatedAt || Number.NaN);
  const time = Number.isNaN(at.getTime()) ? '' : `发布于 ${at.toLocaleString('zh-CN', { hour12: false })}`;
  return (
    <>
      <span class="eyebrow" id="announcementDialogTime">
        {time}
      </span>
      <h2 id="announcementDialogTitle">{notice?.title || '系统通知'}</h2>
      <p id="announcementDialogContent">{notice ? notice.content || '请留意本次公告。' : '暂无通知'}</p>
      <div class="actions">
        <Button id="announcementMuteBtn" hidden={!notice} onClick={() => dismissAnnouncement(false)}>
          今天不再提醒
        </Button>
        <Button kind="primary" id="announcementReadBtn" onClick={() => dismissAnnouncement(true)}>
          {notice && isUnread(notice) ? '已读' : '关闭'}
        </Button>
      </div>
    </>
  );
}

/** Drawn once; `renderAnnouncement` fills it. The user can close it only with its own buttons, not with Escape. */
export const AnnouncementDialog = (): VNode => (
  <Modal id="announcementDialog" unsaved={false} aria-labelledby="announcementDialogTitle" />
);

export const AnnouncementButton = (): VNode => (
  <Button kind="quiet" class="only-icon" icon="megaphone" id="announcementBtn" title="通知" aria-label="查看通知">
    <i id="announcementUnread" hidden />
  </Button>
);

/**
 * `announcementState` is a plain object that redraws nothing by itself, so code that changes the
 * notice or the preference must call this afterwards. Either element may be absent.
 */
export function renderAnnouncement(): void {
  const { notice } = announcementState;
  const unread = notice !== null && isUnread(notice);
  const bell = element('announcementBtn');
  if (bell) {
    bell.title = unread ? '有未读公告' : '通知';
    bell.ariaLabel = unread ? '查看通知，有未读公告' : '查看通知';
    const dot = bell.querySelector<HTMLElement>('#announcementUnread');
    if (dot) dot.hidden = !unread;
  }
  const dialog = element('announcementDialog');
  if (dialog) render(<Body notice={notice} />, dialog);
}

const close = () => closeModal('announcementDialog');

// ---- Reading and showing

function isDue(): boolean {
  const { owner, notice } = announcementState;
  // The notice belongs to the account it was read for. Comparing with the current account keeps it
  // from opening between a change of account and `syncAnnouncementAccount`.
  const isNews = owner && owner === announcementOwner() && notice && isUnread(notice) && !isMuted(notice);
  return Boolean(isNews) && inView() && !isModalOpen('configModal');
}

export function maybeShowAnnouncement(): void {
  // The condition is checked again in the callback, because the account, the view or the
  // preference may have changed by the time it runs.
  if (isDue()) afterTyping(() => isDue() && openModal('announcementDialog'));
}

async function read(owner: string): Promise<void> {
  const reply = await request('/api/announcement', { timeoutMs: LIMIT_MS });
  // The account may have changed during the request. The reply is dropped unless both the sign-in
  // state and this module still name the account it was requested for.
  if (announcementOwner() !== owner || announcementState.owner !== owner) return;
  const found = objectOf(reply.announcement);
  // Trimmed first, so a title and content of mere whitespace count as no announcement. The version
  // is a JSON array, which keeps the parts apart: title `a` with content `bc` differs from title
  // `ab` with content `c`.
  const [title, content] = [stringOf(found.title).trim(), stringOf(found.content).trim()];
  const updatedAt = stringOf(found.updatedAt);
  const before = announcementState.notice;
  // The version contains the title and text, too, because the service may send no time.
  announcementState.notice =
    found.enabled === true && (title || content)
      ? { title, content, updatedAt, version: JSON.stringify([updatedAt, title, content]) }
      : null;
  // Closes the dialog only when an announcement has been withdrawn. If there was none before, a
  // dialog the user opened from the bell stays open and says so.
  if (before && !announcementState.notice) close();
  renderAnnouncement();
  maybeShowAnnouncement();
}

/** Reads the current announcement. If that fails, the last one stays. */
export function loadAnnouncement(): Promise<void> {
  const owner = announcementOwner();
  if (!owner) return Promise.resolve();
  // Calls for the same account share one request. Another account starts its own, which takes the
  // place of the pending one.
  if (announcementState.pending?.owner === owner) return announcementState.pending.done;
  const done = read(owner)
    .catch(() => undefined)
    .finally(() => {
      // A request for the previous account may end after a newer one has started, and must not
      // clear the newer entry. `finally` runs asynchronously, so `pending` has been set by then.
      if (announcementState.pending?.done === done) announcementState.pending = null;
    });
  announcementState.pending = { owner, done };
  return done;
}

/**
 * Handles both buttons: `true` marks the version as read, `false` mutes it for today.
 */
export function dismissAnnouncement(read: boolean): void {
  const { owner, notice, memory } = announcementState;
  if (notice && owner === announcementOwner()) {
    const { version } = notice;
    const change = read ? { readVersion: version } : { mutedVersion: version, mutedDay: announcementToday() };
    // Merged with the earlier preference, so muting version B keeps the note that version A was
    // read.
    const preference = { ...announcementPreference(), ...change };
    memory.set(owner, preference);
    stored(owner).set(JSON.stringify(preference));
  }
  // Also runs without a notice, because the same button then simply closes the empty dialog.
  close();
  renderAnnouncement();
  element('announcementBtn')?.focus({ preventScroll: true });
}

/**
 * Drops the old account's notice before redrawing, so that neither the bell nor the dialog goes on
 * showing it.
 */
function switchAccount(owner: string): void {
  announcementState.owner = owner;
  announcementState.notice = null;
  close();
  renderAnnouncement();
}

export function syncAnnouncementAccount(): void {
  const owner = announcementOwner();
  // The sign-in state can change without a change of account; the notice and the dialog are then
  // left alone.
  if (owner === announcementState.owner) return;
  switchAccount(owner);
  if (owner) void loadAnnouncement();
}

export function refreshAnnouncementWhenVisible(): void {
  if (!inView()) return;
  // Shows what is already known without waiting for the network. `read` tries again once the reply
  // is in.
  maybeShowAnnouncement();
  void loadAnnouncement();
}

/** Closes the announcement in this window when the user has dismissed it in another one. */
function followOtherWindows(event: StorageEvent): void {
  const { owner, notice, memory } = announcementState;
  // The key is null when the whole storage was cleared, which concerns this account too.
  if (!owner || (event.key !== null && event.key !== owner)) return;
  // Must come before the redraw and the check below, or both would use the remembered preference
  // instead of the stored one.
  memory.delete(owner);
  renderAnnouncement();
  if (notice && (!isUnread(notice) || isMuted(notice))) close();
}

export function installAnnouncements(): void {
  authState.onChange(syncAnnouncementAccount);
  renderAnnouncement();
  element('announcementBtn')?.addEventListener('click', () => {
    // A click opens the dialog even if the announcement was read or muted, but only for a
    // signed-in user. It shows the last known state first, and the request started below fills in
    // anything newer.
    if (!authState.authenticated) return;
    renderAnnouncement();
    openModal('announcementDialog');
    void loadAnnouncement();
  });
  window.addEventListener('focus', refreshAnnouncementWhenVisible);
  document.addEventListener('visibilitychange', refreshAnnouncementWhenVisible);
  onPageEvent(window, 'workspace:visibility', refreshAnnouncementWhenVisible);
  // Resetting the owner also makes the next sign-in count as a change, so even the same user's
  // announcement is read again.
  onPageEvent(window, 'workspace:session-end', () => switchAccount(''));
  window.addEventListener('storage', followOtherWindows);
  setInterval(refreshAnnouncementWhenVisible, EVERY_MS);
}
