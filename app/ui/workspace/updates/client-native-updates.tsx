// Shows the state of the program's own updater, and passes on what the user wants. The main process downloads, verifies and
// installs. The updater gets only the name of an action from here, no address or path.
import type { VNode } from 'preact';
import { notice } from '../../../rules/notice.ts';
import { isObject, objectOf, stringOf } from '../../../rules/records.ts';
import type { AvailableUpdate } from '../../../rules/release-validation.ts';
import type { AppRelease, UpdateMode } from '../../../rules/releases.ts';
import type { ClientReleaseInfo, DaveduClientRelease } from '../../kit/contracts/bridges.ts';
import { Button } from '../../kit/design/button.tsx';
import { DialogClose, type OpenDialog, openDialog } from '../../kit/design/dialog.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { bridgeMessage } from '../../kit/desktop.ts';
import { eachFrame } from '../../kit/frames.ts';
import { hasOpenDialog, playsMedia } from './attention.ts';
import { Notes, openInBrowser } from './update-dialog.tsx';

const POLL_MS = 3000;
/**
 * Pressing a key, typing or clicking in a watched page holds back an automatic dialog for this
 * long.
 */
const QUIET_AFTER_INPUT_MS = 1500;
const MIB = 1_048_576;

/** What the updater reports. It may be older or newer than these pages, so every member may be missing. */
type UpdaterState = Partial<{
  enabled: boolean;
  supportsDiscardRestart: boolean;
  status: 'idle' | 'disabled' | 'checking' | 'downloading' | 'verifying' | 'ready' | 'restarting' | 'failed';
  /** "pages": the restart only brings new pages. */
  kind: 'app' | 'pages';
  release: (Partial<AppRelease> & { id?: string }) | null;
  /** The id of the new pages that wait for a restart. */
  pending: string;
  downloadedBytes: number;
  totalBytes: number;
  downloadMethod: 'full' | 'delta';
  transferredBytes: number;
  transferTotalBytes: number;
  error: string;
  installError: string;
  manualDownloadUrl: string;
  manualVersion: string;
}>;

interface NativeUpdateViewOptions {
  bridge: DaveduClientRelease;
  info: ClientReleaseInfo;
  /** The update button in the title bar. */
  button: HTMLButtonElement;
  pollMs?: number;
}

type PromptUpdates = readonly AvailableUpdate[];

export type NativeUpdateView = ReturnType<typeof createNativeUpdateView>;

const clean = (message: unknown): string => notice.text(bridgeMessage(message ?? ''));

/** An address for the browser; the updater's own download doesn't use it. */
function downloadAddress({ manualDownloadUrl, release }: UpdaterState): string {
  // The manual address goes before the one of the release. The result is empty unless the address
  // is https and has no user name, password or fragment, and an empty result removes the download
  // button.
  const address = stringOf(manualDownloadUrl || release?.downloadUrl);
  const url = URL.canParse(address) ? new URL(address) : null;
  return url?.protocol === 'https:' && !url.username && !url.password && !url.hash ? url.href : '';
}

/**
 * A delta has counters of its own, because it transfers less than the full package. Missing or
 * unreadable numbers become 0, and a total of 0 means that the size is unknown.
 */
function progressOf(state: UpdaterState): { done: number; total: number } {
  const delta = state.downloadMethod === 'delta';
  const total = Number(delta ? state.transferTotalBytes : state.totalBytes) || 0;
  const done = Math.max(0, Number(delta ? state.transferredBytes : state.downloadedBytes) || 0);
  return { done, total };
}

const mib = (bytes: number) => (bytes / MIB).toFixed(1);

export function createNativeUpdateView({ bridge, info, button, pollMs = POLL_MS }: NativeUpdateViewOptions) {
  let state: UpdaterState | null = null;
  let dialog: OpenDialog | null = null;
  let polling = false;
  // `acting` is set during a check and during a restart, and keeps a second one from starting.
  // `restarting` is set during a restart alone and makes the view busy, which disables the buttons
  // for closing the dialog.
  let acting = false;
  let restarting = false;
  let actionError = '';
  /** The user wants to restart without saving, and still has to confirm it. */
  let discarding = false;
  // Minus infinity makes the time since the last input infinite, so the quiet period counts as
  // over until the user does something.
  let lastInput = Number.NEGATIVE_INFINITY;
  let prompts: PromptUpdates = [];
  let openPrompts: (items: PromptUpdates) => void = () => {};
  // Each document gets its listeners once. Being weak, the set doesn't keep the document of a
  // removed frame in memory.
  const watched = new WeakSet<Document>();
  /** Updates that the user has been told of. */
  const reminded = new Set<string>();

  /** What the parts of the view need to know, worked out from the last state. */
  function facts() {
    const now = state ?? {};
    const { release, status = 'idle' } = now;
    // A release without `updateMode` is judged by its `required` flag, and counts as optional
    // without that too.
    const mode: UpdateMode = release?.updateMode ?? (release?.required === true ? 'required' : 'optional');
    const ready = now.enabled === true && status === 'ready';
    // An urgent release counts from the moment it is known, even while it is still downloading. A
    // required one makes `required` true only when it is ready to install.
    const urgent = now.enabled === true && Boolean(release) && mode === 'urgent';
    return {
      ...{ now, release, status, ready, urgent },
      required: urgent || (ready && mode === 'required'),
      busy: restarting || status === 'restarting',
      identity: [now.kind ?? 'app', now.pending || release?.id || release?.version || '', mode].join(':'),
    };
  }
  type Facts = ReturnType<typeof facts>;

  // The first match wins, so the order is the priority: an open question about unsaved work hides
  // an error, and an error hides the plain status. Text that comes from the updater passes through
  // clean().
  function statusText({ now, status, ready, busy }: Facts): string {
    if (discarding && !busy) return '确认放弃尚未保存的编辑并更新？已保存的项目、文件和任务记录会保留。';
    if (actionError) return actionError;
    if (busy) return '正在检查当前操作并准备重启，请稍候…';
    if (now.installError) return clean(now.installError);
    if (now.enabled !== true) {
      const unsupported = info.development
        ? '开发预览使用本地文件。更新器不会安装或覆盖此开发版；正式客户端使用同一更新界面。'
        : '此客户端暂不支持自动安装，请使用官方完整安装包。';
      return clean(now.error) || unsupported;
    }
    if (ready) return now.kind === 'pages' ? '页面更新已准备好，重启后生效。' : '新版已准备好，重启后自动安装。';
    if (status === 'checking') return '正在检查最新版本…';
    if (status === 'downloading') return '正在后台下载更新，你可以继续使用软件。';
    if (status === 'verifying') return '下载已完成，正在检查并准备更新…';
    if (status === 'failed') return clean(now.error) || '更新暂未准备好，请稍后重试。';
    return '当前没有待安装的更新。';
  }

  function titleText({ now, ready, required, urgent }: Facts): string {
    // A refused restart is named ahead of the other titles, since the update itself is still ready
    // and would otherwise be announced as such.
    if (actionError && ready) return '暂未重启更新';
    if (now.installError) return '上次安装未完成';
    if (ready) return required ? '请重启完成升级' : '新版已准备好';
    return urgent ? '正在准备必要更新' : '软件更新';
  }

  function versionText({ now, release }: Facts): string {
    if (now.kind === 'pages') return `页面更新 · 客户端 v${info.version}`;
    const target = release?.version || now.manualVersion;
    return target ? `v${info.version} → v${target}` : `当前客户端 v${info.version}`;
  }

  function policyText({ required }: Facts): string {
    if (discarding) return '本次不补存编辑草稿；正在进行的操作或文件写入仍需先完成。';
    if (required) return '升级后可继续生成。已提交任务会继续运行，查询和视频保存仍可使用。';
    return '重启前会检查保存状态。你也可以选择放弃未保存内容并更新。';
  }

  function updateBadge(): void {
    const { status, ready, required, urgent } = facts();
    // False unless an update is ready. The badge then falls back to an urgent release in
    // preparation, next to waiting prompt updates, and last to the plain offer to check.
    const text = ready && (required ? '请重启更新' : '重启更新');
    button.textContent = text || (urgent ? '正在准备更新' : prompts.length ? '发现更新' : '检查更新');
    button.title = required
      ? '升级后可继续生成；已提交任务的查询和视频保存继续进行。'
      : status === 'downloading'
        ? '更新正在后台准备，完成后会提醒你。'
        : '检查软件和提示词更新';
    button.dataset.updateState = status;
    button.classList.toggle('has-news', ready || urgent || prompts.length > 0);
  }

  function redraw(): void {
    updateBadge();
    dialog?.update(<Body />);
  }

  function Progress({ now }: Facts): VNode {
    const { done, total } = progressOf(now);
    // A progress element without a value shows activity but no amount, which suits an unknown size
    // and avoids a division by zero.
    if (total <= 0) return <progress class="progress" aria-label="更新下载进度" />;
    // Rounding down keeps 100% from showing early: 999 of 1000 bytes is 99%. The upper limit
    // covers a count that runs past the total.
    const percent = Math.min(100, Math.floor((done / total) * 100));
    return (
      <>
        <progress class="progress" aria-label="更新下载进度" max={total} value={Math.min(done, total)} />
        <p class="hint number">
          {percent}% · {mib(done)} / {mib(total)} MB
        </p>
      </>
    );
  }

  // Chooses the buttons from the same facts as the texts. A check is offered only when nothing is
  // ready or underway, and a restart when an update is ready or the restart is already running.
  // Discarding also needs an updater that reports support for it.
  function Actions(at: Facts): VNode {
    const { now, status, ready, required, busy } = at;
    const underway = status === 'downloading' || status === 'verifying' || status === 'restarting';
    const failed = status === 'failed' || status === 'disabled' || actionError || now.installError;
    // The button closes the dialog in each case and only its label changes. An open question or a
    // refused restart comes first, because the user then goes back to save.
    const later = discarding || (actionError && ready) ? '返回保存' : required ? '查看已有任务' : ready ? '稍后' : '关闭';
    return (
      <div class="actions">
        <span class="apart">
          {failed && downloadAddress(now) && (
            <Button kind="quiet" disabled={busy} onClick={download}>
              手动下载安装包
            </Button>
          )}
          {prompts.length > 0 && (
            <Button kind="quiet" disabled={busy} onClick={showPrompts}>
              提示词更新
            </Button>
          )}
        </span>
        <Button disabled={busy} onClick={() => dialog?.close()}>
          {later}
        </Button>
        {!ready && !underway && (
          <Button disabled={acting || status === 'checking'} onClick={manualCheck}>
            {status === 'failed' ? '重试准备更新' : '检查更新'}
          </Button>
        )}
        {ready && now.supportsDiscardRestart === true && (
          <Button disabled={busy} onClick={toggleDiscard}>
            {discarding ? '取消放弃' : '放弃未保存内容并更新'}
          </Button>
        )}
        {(ready || busy) && (
          <Button kind={discarding ? 'danger' : 'primary'} busy={busy} onClick={restart}>
            {busy ? '正在准备重启…' : discarding ? '确认放弃并更新' : '重启更新'}
          </Button>
        )}
      </div>
    );
  }

  function Body(): VNode {
    const at = facts();
    const { now, release, status, ready, busy } = at;
    const notes = clean(release?.notes);
    // An error outranks a ready update here, so the check mark doesn't stand beside a refusal.
    const mark = actionError || now.installError ? 'blocked' : ready ? 'ready' : status;
    return (
      <>
        <DialogClose label="关闭更新提醒" disabled={busy} onPress={() => dialog?.close()} />
        <header>
          <small class="eyebrow">{info.development ? '开发预览 · 更新状态' : 'Rezove DA 更新'}</small>
          <h2 id="clientNativeUpdateTitle">{titleText(at)}</h2>
          <p class="number">{versionText(at)}</p>
        </header>
        {notes && <Notes text={notes} />}
        <p class="status" role="status" data-state={mark}>
          {mark === 'ready' && !busy && !discarding && <Icon name="circle-check" />}
          {statusText(at)}
        </p>
        {status === 'downloading' && <Progress {...at} />}
        {now.enabled === true && (release || now.kind === 'pages') && <p class="hint">{policyText(at)}</p>}
        <Actions {...at} />
      </>
    );
  }

  // Opens the dialog, or brings the one that is already open up to date. There is one at a time,
  // held in `dialog` until onClose() clears it.
  function show(): void {
    if (!dialog) {
      const opened = openDialog({
        id: 'clientNativeUpdateDialog',
        label: '软件更新',
        class: 'update-dialog',
        dismiss: 'escape',
        // A function, so that the dialog can ask for the present state instead of keeping the one
        // from when it was opened.
        busy: () => facts().busy,
        unsaved: false,
        body: <Body />,
        onClose() {
          dialog = null;
          // The next opening must not begin in the middle of a confirmation.
          discarding = false;
          // Closing counts as having been told, also when the user opened the dialog by hand.
          // poll() then doesn't open it again for the same identity.
          reminded.add(facts().identity);
        },
      });
      opened.element.dataset.updateDialog = '';
      opened.element.setAttribute('aria-labelledby', 'clientNativeUpdateTitle');
      dialog = opened;
    }
    redraw();
  }

  /** Starts to watch the input in pages that have come since the last call. Returns whether a dialog may open now. */
  function mayInterrupt(): boolean {
    const pages: Document[] = [];
    eachFrame(window, page => pages.push(page.document));
    for (const page of pages) {
      if (watched.has(page)) continue;
      watched.add(page);
      // Capturing on the document notices the input even if an element in the page stops the event
      // from bubbling. The pages share one `lastInput`, so typing in a frame also delays the
      // dialog in the main window.
      for (const event of ['input', 'keydown', 'pointerdown'])
        page.addEventListener(event, () => (lastInput = Date.now()), { capture: true, passive: true });
    }
    // A hidden window or recent input refuses at once: input 1499 ms ago still blocks, 1500 ms ago
    // doesn't. After that, one visible dialog or playing video or audio in a page is enough to
    // refuse.
    if (document.hidden || Date.now() - lastInput < QUIET_AFTER_INPUT_MS) return false;
    return !pages.some(page => hasOpenDialog(page) || playsMedia(page));
  }

  // Takes in an answer of the updater. Anything but an object throws before `state` is touched,
  // including the undefined that comes from a bridge without `appUpdates`. The callers catch this
  // and show it as `actionError`.
  function accept(answer: unknown, { notify = false } = {}): void {
    if (!isObject(answer)) throw new Error('更新状态暂时无法读取，请稍后重试。');
    // Must be read before `state` is replaced, or a change of identity couldn't be seen.
    const before = facts().identity;
    state = answer as UpdaterState;
    const { identity, ready, urgent } = facts();
    // An error or a half-given confirmation belongs to the earlier update and must not carry over
    // to a new one.
    if (identity !== before) {
      actionError = '';
      discarding = false;
    }
    redraw();
    // An update is marked as told only after mayInterrupt() agrees. If the user is busy it stays
    // unmarked, and the next poll tries again.
    if (!notify || dialog || reminded.has(identity) || !(ready || urgent) || !mayInterrupt()) return;
    reminded.add(identity);
    show();
  }

  async function poll(): Promise<UpdaterState | null> {
    // A call during a running poll doesn't wait for it but gets the last known state, so slow
    // answers don't pile up.
    if (polling) return state;
    polling = true;
    try {
      accept(await bridge.appUpdates?.('info'), { notify: true });
    } catch (error) {
      // With no dialog open a failed poll stays silent and the last state is kept.
      if (dialog) {
        actionError = clean(error);
        redraw();
      }
    } finally {
      polling = false;
    }
    return state;
  }

  /** Asks the updater; its refusal is shown in the dialog. */
  async function ask(action: 'info' | 'check'): Promise<void> {
    try {
      accept(await bridge.appUpdates?.(action));
    } catch (error) {
      actionError = clean(error);
    }
  }

  async function manualCheck(): Promise<void> {
    if (acting) return;
    // Asks for the state first, so that the dialog opens with a current one, and then starts the
    // check. If the first question fails the dialog still opens and shows the reason.
    actionError = '';
    await ask('info');
    show();
    const { ready, status } = facts();
    // Don't start a second check while an update is ready, being downloaded or verified, or about to be installed.
    if (ready || ['downloading', 'verifying', 'restarting'].includes(status)) return;
    acting = true;
    redraw();
    await ask('check');
    acting = false;
    redraw();
  }

  function toggleDiscard(): void {
    const { now, ready, busy } = facts();
    // Repeats the conditions of the button, because the state may have changed since it was drawn.
    if (!ready || busy || acting || now.supportsDiscardRestart !== true) return;
    discarding = !discarding;
    actionError = '';
    redraw();
  }

  async function restart(): Promise<void> {
    const { now, ready, busy } = facts();
    if (!ready || busy || acting) return;
    // Has to be chosen before `discarding` is reset below, or a confirmed discard would be sent as
    // a plain restart.
    const action = discarding && now.supportsDiscardRestart === true ? 'restart-discard' : 'restart';
    acting = restarting = true;
    discarding = false;
    actionError = '';
    // Draws the busy state before the wait, so the buttons are locked while the updater decides.
    redraw();
    try {
      accept(await bridge.appUpdates?.(action));
    } catch (error) {
      actionError = clean(error) || '当前工作尚未保存完成，请稍后再重启。';
    }
    // Cleared after an accepted restart too. The view then stays busy only if the updater itself
    // reports `restarting`.
    acting = restarting = false;
    redraw();
  }

  async function download(): Promise<void> {
    const address = downloadAddress(objectOf(state));
    if (!address || facts().busy) return;
    try {
      await openInBrowser(address);
    } catch {
      actionError = '下载页面未能打开，请稍后重试。';
      redraw();
    }
  }

  function showPrompts(): void {
    if (facts().busy) return;
    dialog?.finish();
    openPrompts(prompts);
  }

  return {
    start(): void {
      // Called for its side effect: it starts to watch the input before the first poll can want to
      // open a dialog. The returned answer isn't needed.
      mayInterrupt();
      void poll();
      const timer = setInterval(() => void poll(), pollMs);
      addEventListener('pagehide', () => clearInterval(timer), { once: true });
    },
    poll,
    show,
    manualCheck,
    // Takes the waiting prompt updates and the function that shows them. A list with items adds a
    // button to the dialog and marks the badge, even when the program itself has no update.
    setPromptUpdates(items: PromptUpdates, open: (items: PromptUpdates) => void): void {
      prompts = items;
      openPrompts = open;
      redraw();
    },
    updateBadge,
    getState: () => state,
  };
}
