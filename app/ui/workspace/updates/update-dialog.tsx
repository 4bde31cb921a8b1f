// The dialog that offers updates, and the small one for a check that found none or failed.
import type { VNode } from 'preact';
import { messageOf } from '../../../rules/failure.ts';
import { notice } from '../../../rules/notice.ts';
import type { AvailableUpdate } from '../../../rules/release-validation.ts';
import type { ClientReleaseInfo, DaveduClientRelease } from '../../kit/contracts/bridges.ts';
import { copyText } from '../../kit/copy.ts';
import { Button } from '../../kit/design/button.tsx';
import { DialogClose, type OpenDialog, openDialog } from '../../kit/design/dialog.tsx';
import { bridgeMessage, desktop } from '../../kit/desktop.ts';
import { installPrompts } from '../../kit/published-prompts.ts';
import { pageUpdateSummary } from './page-update-summary.ts';

interface UpdateDialogOptions {
  bridge: DaveduClientRelease;
  info: ClientReleaseInfo;
  /** Called when prompt templates have been installed. */
  onInstalled(): void;
}

/** Opens an address in the user's browser. The desktop program asks the user first, and a refusal isn't an error. */
export async function openInBrowser(address: string): Promise<void> {
  const link = desktop.externalLink();
  if (link) await link.open(address);
  else window.open(address, '_blank', 'noopener,noreferrer');
}

export const Notes = ({ text }: { text: string }): VNode => (
  // biome-ignore lint/a11y/noNoninteractiveTabindex: long notes are scrolled by keyboard
  <section class="notes" tabIndex={0} aria-label="更新说明">
    {text}
  </section>
);

/**
 * The order decides which hint wins. A mandatory update comes first, then a client update, and the
 * version requirement is mentioned just for prompts that this client can't take yet.
 */
function tipFor(item: AvailableUpdate, mandatory: boolean): string {
  if (mandatory) return '此版本为必须更新版本。请下载安装新版后继续生成，已提交的云端任务会继续运行。';
  if (item.kind === 'app') return '下载后运行新版安装包。请先完成正在进行的本地任务，再退出软件安装。';
  if (!item.compatible) return `请先将客户端升级至 v${item.minClientVersion}，再安装提示词。`;
  return '无需重装。安装后可在画面风格中载入新版，现有项目与个人修改会保留。';
}

/**
 * A client release of 1.3.0 with the size `173 MB` gives `客户端 v1.3.0 · 173 MB`. Without a size the
 * separator disappears as well.
 */
const versionLine = (item: AvailableUpdate) =>
  item.kind === 'app' ? `客户端 v${item.version}${item.size ? ` · ${item.size}` : ''}` : `提示词 v${item.version}`;

/**
 * `open` is shared by all calls of `showUpdates` on the returned object, so a newer offer replaces
 * the previous dialog. Message dialogs aren't tracked here.
 */
export function createUpdateDialogs({ bridge, info, onInstalled }: UpdateDialogOptions) {
  const offersPages = Boolean(bridge.pageUpdates) && !info.development;
  let open: OpenDialog | null = null;

  /** Returns the button that downloads new pages. `say` shows its progress and result. */
  function pageDownload(say: (text: string) => void) {
    // The flag lives outside the component and setting it draws nothing. It is therefore changed
    // before `say` in both places, because `say` redraws the dialog and with it the button.
    let busy = false;
    const download = async () => {
      if (busy) return;
      busy = true;
      say('正在检查并下载页面更新，当前工作区保持不变…');
      let outcome: string;
      try {
        // The summary is read after the check has finished, so it describes the state that the
        // check left. If the check fails, the error's own message is shown instead.
        await bridge.pageUpdates?.('check');
        outcome = await pageUpdateSummary(bridge);
      } catch (error) {
        outcome = `页面更新下载失败：${bridgeMessage(error) || '请稍后重试'}`;
      }
      busy = false;
      say(notice.text(outcome));
    };
    // Returns a component, so callers create it once per dialog, outside their body. Created
    // during a draw, it would be a new component type each time and the button would be rebuilt.
    return () => (
      <span class="apart">
        <Button kind="quiet" busy={busy} onClick={download}>
          检查并下载页面更新
        </Button>
      </span>
    );
  }

  function showUpdates(found: readonly AvailableUpdate[], { preview = false } = {}): void {
    // A single required client update makes the whole dialog mandatory: prompt updates are then
    // left out, and the close buttons disappear. A preview is never mandatory, so it can be closed
    // even for a required release.
    const mandatory = !preview && found.some(item => item.kind === 'app' && item.required);
    const items = mandatory ? found.filter(item => item.kind === 'app') : found;
    let selected = items[0];
    // An empty list opens nothing and leaves a dialog that is already open as it is.
    if (!selected) return;
    let status = '';
    let installed = false;

    // `dialog` is declared further down. That works because `say` first runs from a click, when
    // `openDialog` has returned.
    const say = (text: string) => {
      status = text;
      dialog.update(<Body />);
    };
    const close = () => dialog.close();
    const DownloadPages = pageDownload(say);
    const eyebrow = preview ? '本地预览 · 尚未发布' : info.demo ? '模拟更新 · 仅本地测试' : 'Rezove DA 更新';

    const accept = (item: AvailableUpdate) => {
      if (item.kind === 'app') {
        // A demo release stops at a message and never opens the download address.
        if (info.demo) say('模拟预览不下载真实安装包。');
        else void openInBrowser(item.downloadUrl).catch(() => {});
        return;
      }
      try {
        installPrompts(item);
      } catch (error) {
        // Leaves before `installed` is set, so the install button stays enabled for another try,
        // and `onInstalled` isn't called.
        return say(`保存失败，旧版提示词已保留：${notice.error(error)}`);
      }
      installed = true;
      say('提示词已安装。进入工作流 → 画面风格，点击“载入新版提示词”。');
      onInstalled();
    };
    const copy = async (address: string) => {
      try {
        await copyText(address, '下载地址');
        say('下载地址已复制');
      } catch {
        // Shows the address itself, so that the user can still select and copy it by hand.
        say(`复制失败，下载地址：${address}`);
      }
    };

    function Body(): VNode {
      const item = selected as AvailableUpdate;
      return (
        <>
          {!mandatory && <DialogClose label="关闭更新提醒" onPress={close} />}
          <header>
            <small class="eyebrow">{eyebrow}</small>
            <h2 id="clientUpdateTitle">{mandatory ? '请升级客户端' : '发现新版本'}</h2>
            <p class="number">{versionLine(item)}</p>
          </header>
          <div class="tabs" role="group" aria-label="更新内容" hidden={items.length < 2}>
            {items.map(one => (
              <button
                key={one.kind}
                type="button"
                aria-pressed={one === item}
                onClick={() => {
                  // `selected` is a plain variable, so the choice becomes visible through the
                  // redraw in `say('')`, which also clears a status that belonged to the other
                  // tab.
                  selected = one;
                  say('');
                }}
              >
                {one.kind === 'app' ? '客户端版本' : '提示词更新'}
              </button>
            ))}
          </div>
          <Notes key={item.kind} text={item.notes} />
          <p class="hint">{tipFor(item, mandatory)}</p>
          <p class="status" role="status">
            {status}
          </p>
          <div class="actions">
            {!mandatory && !preview && offersPages && <DownloadPages />}
            {!mandatory && (
              <Button title="关闭提醒，继续使用当前版本" onClick={close}>
                关闭
              </Button>
            )}
            {item.kind === 'app' && (
              <Button disabled={preview} onClick={() => copy(item.downloadUrl)}>
                复制下载地址
              </Button>
            )}
            <Button
              kind="primary"
              disabled={preview || !item.compatible || (item.kind === 'prompts' && installed)}
              onClick={() => accept(item)}
            >
              {item.kind === 'app' ? '浏览器下载新版' : '安装提示词更新'}
            </Button>
          </div>
        </>
      );
    }

    // The old dialog gives up its id before it is finished, so the new one can take
    // `clientUpdateDialog` even if the old element is still in the page. The restart checks find
    // the update dialog by that id.
    open?.element.removeAttribute('id');
    open?.finish();
    // For a mandatory update `refused` goes together with the missing close buttons: Escape must
    // not become a way around them.
    const dialog = openDialog({
      id: 'clientUpdateDialog',
      label: '更新',
      class: 'update-dialog',
      dismiss: mandatory ? 'refused' : 'escape',
      unsaved: false,
      body: <Body />,
    });
    open = dialog;
    dialog.element.setAttribute('aria-labelledby', 'clientUpdateTitle');
  }

  function showMessage(message: string, { withPages = false } = {}): void {
    let text = notice.text(message);
    const say = (next: string) => {
      text = next;
      dialog.update(<Body />);
    };
    const DownloadPages = pageDownload(say);
    const Body = () => (
      <>
        <p role="status">{text}</p>
        <div class="actions">
          {withPages && offersPages && <DownloadPages />}
          <Button onClick={() => dialog.close()}>关闭</Button>
        </div>
      </>
    );
    const dialog = openDialog({ label: '检查更新', class: 'update-dialog', unsaved: false, body: <Body /> });
    // This dialog has no id, so the attribute is what makes the restart checks skip it. Without
    // it, an open message could be judged as part of the user's work.
    dialog.element.dataset.updateDialog = '';
  }

  return {
    // Passes on the list alone, so callers outside can't reach the preview option except through
    // `preview`.
    showUpdates: (items: readonly AvailableUpdate[]) => showUpdates(items),
    /** Shows the update dialog for a release that isn't published yet. */
    preview: (item: AvailableUpdate) => showUpdates([item], { preview: true }),
    showMessage,
  };
}

/** The reason of a failed check, to be followed by a full stop. */
export const reasonOf = (error: unknown): string => messageOf(error, '请稍后重试').replace(/。$/, '');
