// Looks for new versions of the program and of the prompt templates, and offers them to the user. On Windows, updates of the
// program have their own view, because the program downloads and installs them itself.
import { Failure } from '../../../rules/failure.ts';
import { pageFiles } from '../../../rules/page-files.ts';
import { type AvailableUpdate, availableUpdates } from '../../../rules/release-validation.ts';
import type { ClientReleaseFeed } from '../../../rules/releases.ts';
import { sessionKeys } from '../../../rules/stored-keys.ts';
import type { ClientReleaseInfo, DaveduClientRelease } from '../../kit/contracts/bridges.ts';
import { desktop } from '../../kit/desktop.ts';
import { afterTyping } from '../../kit/page/typing.ts';
import { installedPrompts } from '../../kit/published-prompts.ts';
import { request, RequestFailure, withUserMessage } from '../../kit/request.ts';
import { stored } from '../../kit/stored.ts';
import { windowOf } from '../frames.ts';
import { hasOpenDialog } from './attention.ts';
import { createNativeUpdateView, type NativeUpdateView } from './client-native-updates.tsx';
import { pageUpdateSummary } from './page-update-summary.ts';
import { createUpdateDialogs, reasonOf } from './update-dialog.tsx';

const FIRST_CHECK_MS = 2500;
const CHECK_EVERY_MS = 30 * 60_000;
const FEED_LIMIT_MS = 12_000;

type Feed = Pick<ClientReleaseFeed, 'app' | 'prompts'>;

async function readFeed(): Promise<Feed> {
  // After a failed request this stays empty and fails the test below, so the user gets the same
  // message as for an unusable answer.
  let reply: Partial<ClientReleaseFeed> = {};
  try {
    reply = await request<Partial<ClientReleaseFeed>>('/api/client-release', { timeoutMs: FEED_LIMIT_MS, okFalse: 'passes' });
  } catch (error) {
    if (!(error instanceof RequestFailure)) throw withUserMessage(error);
  }
  if (reply.ok !== true || !Number.isSafeInteger(reply.revision)) throw new Failure('更新服务尚未就绪，请稍后重试');
  // Spread last, so `app` and `prompts` from `availableReleases` win over the fields of the same
  // name at the top level.
  return { ...reply, ...reply.availableReleases };
}

/**
 * With nothing installed, 0.0.0 makes any higher published version count as new.
 */
const promptVersion = () => installedPrompts()?.version ?? '0.0.0';

/** The document of this page, and those of the pages that it shows in frames. */
function shownDocuments(): Document[] {
  // Only active frames count, because a dialog in a hidden one doesn't disturb the user. A frame
  // without a reachable window is skipped.
  const frames = document.querySelectorAll<HTMLIFrameElement>('iframe[data-active="true"]');
  return [document, ...[...frames].flatMap(frame => windowOf(frame)?.document ?? [])];
}

function createButton(id: string, text: string, onPress: () => void): HTMLButtonElement {
  const button = Object.assign(document.createElement('button'), {
    id,
    type: 'button',
    className: 'btn quiet',
    textContent: text,
  });
  button.addEventListener('click', onPress);
  // Without a `desktopMenu` element the button exists but isn't shown.
  document.getElementById('desktopMenu')?.before(button);
  return button;
}

/**
 * Joins the feed, the title bar button and the dialogs. `feed` holds the last valid answer, from
 * which `showBadge` works out what is pending, so the button can be refreshed without another
 * request.
 */
function createUpdateCheck(bridge: DaveduClientRelease, info: ClientReleaseInfo) {
  const { version, platform } = info;
  // Holds the key of the last offer for this session, so that a reloaded page doesn't repeat it.
  const reminded = stored(sessionKeys.updateReminded, { session: true });
  // After an installation the pending updates are worked out again with the new prompt version,
  // and the button returns to its normal text.
  const dialogs = createUpdateDialogs({ bridge, info, onInstalled: () => void showBadge() });
  const button = createButton('desktopCheckUpdates', '检查更新', () => void check(true));
  // Where this view exists it is given the button, and `showBadge` no longer changes the text
  // itself.
  const native: NativeUpdateView | null =
    bridge.appUpdates && platform === 'win32' && !info.demo ? createNativeUpdateView({ bridge, info, button }) : null;
  native?.start();
  let checking = false;
  let feed: Feed = {};

  /** Shows in the title bar whether there are updates. Returns those that this module offers itself. */
  function showBadge(): AvailableUpdate[] {
    const pending = availableUpdates(feed, version, promptVersion(), platform);
    if (native) {
      // Program updates are dropped here, because the native view handles them; only prompts are
      // left for the dialogs of this module.
      const prompts = pending.filter(item => item.kind === 'prompts');
      native.setPromptUpdates(prompts, items => dialogs.showUpdates(items));
      return prompts;
    }
    button.textContent = pending.length ? '发现更新' : '检查更新';
    button.classList.toggle('has-news', pending.length > 0);
    return pending;
  }

  async function nothingFound(): Promise<void> {
    const state =
      platform === 'darwin'
        ? `暂无提示词更新。Mac 客户端暂需手动安装新版，当前客户端 v${version}。`
        : `安装包与提示词暂无更新。客户端 v${version}，提示词 v${promptVersion()}。`;
    // The message appears only after the summary of the page updates has arrived.
    dialogs.showMessage(`${state} ${await pageUpdateSummary(bridge)}`, { withPages: true });
  }

  async function look(manual: boolean): Promise<void> {
    const latest = await readFeed();
    // Throws if a release is malformed. The previous feed is then kept.
    availableUpdates(latest, version, promptVersion(), platform);
    feed = latest;
    const items = showBadge();
    // `manualCheck` has already answered the user, so here only the prompt updates are passed on.
    if (manual && native) return;
    if (!items.length) return manual ? nothingFound() : undefined;
    // Names every offered version, for example `prompts:1.0.3`. If one version changes or an
    // update is added, the key differs and the user is reminded again.
    const key = items.map(item => `${item.kind}:${item.version}`).join('|');
    const required = items.some(item => item.kind === 'app' && item.required);
    // The reminder is recorded only when the dialog is really shown. An offer held back by another
    // open dialog comes again at the next check.
    const show = () => {
      dialogs.showUpdates(items);
      reminded.set(key);
    };
    // A manual check shows the result at once. An automatic one offers a required program update
    // every time and anything else once per key, and gives way to an open dialog in any shown
    // page.
    if (manual) show();
    else if (required || reminded.get() !== key) afterTyping(() => shownDocuments().some(hasOpenDialog) || show());
  }

  async function check(manual: boolean): Promise<void> {
    // The program's own updates don't wait for the feed, so that the user can restart immediately if one is ready.
    if (manual) await native?.manualCheck();
    // A second check doesn't start another reading of the feed, but a manual one has by now done
    // its native part.
    if (checking) return;
    checking = true;
    if (manual) button.setAttribute('aria-busy', 'true');
    try {
      await look(manual);
    } catch (error) {
      // Automatic checks fail silently, since the user didn't ask for them.
      if (manual && !native) dialogs.showMessage(`检查更新失败：${reasonOf(error)}。可以继续使用当前版本。`);
    } finally {
      // Must also happen after a failure, or no later check would get past the guard.
      checking = false;
      button.removeAttribute('aria-busy');
    }
  }

  return { check, dialogs, button };
}

export async function startClientUpdates(): Promise<void> {
  const bridge = desktop.release();
  if (!bridge) return;
  const { gate, style } = pageFiles.updateAdditions;
  // Added before `info` is awaited, so the gate is loaded even if that call fails.
  document.head.append(Object.assign(document.createElement('script'), { type: 'module', src: `/${gate}` }));
  const info = await bridge.info();
  document.head.append(Object.assign(document.createElement('link'), { rel: 'stylesheet', href: `/${style}` }));

  const { check, dialogs, button } = createUpdateCheck(bridge, info);
  if (info.development && info.demo) {
    const open = async () => {
      // Imported only when the button is pressed, so other users never load the release center.
      const { openReleaseCenter } = await import('./client-release-center.tsx');
      openReleaseCenter({ bridge, info, preview: dialogs.preview, onPublished: () => check(true) });
    };
    button.before(createButton('desktopReleaseCenter', '模拟更新测试', () => void open()));
  }
  // In development there are no automatic checks; the button still works.
  if (info.development) return;
  setTimeout(() => void check(false), FIRST_CHECK_MS);
  setInterval(() => void check(false), CHECK_EVERY_MS);
}
