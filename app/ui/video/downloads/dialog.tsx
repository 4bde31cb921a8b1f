// The dialog that downloads the chosen videos, into a folder or as a package. Only one such download runs at a time.
import './downloads.css';
import { render, type VNode } from 'preact';
import { messageOf } from '../../../rules/failure.ts';
import type { DownloadPreferences } from '../../../rules/manual-downloads.ts';
import { customerErrorMessage } from '../../../rules/notice.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { Button } from '../../kit/design/button.tsx';
import { DialogClose } from '../../kit/design/dialog.tsx';
import { Tabs } from '../../kit/design/tabs.tsx';
import { bridgeMessage, desktop } from '../../kit/desktop.ts';
import { element } from '../elements.ts';
import { closeModal, Modal, openModal } from '../modals.tsx';
import { setStatus } from '../status-line.ts';
import { storageGet, storageSet } from '../storage.ts';
import { type DownloadItem, selectedDownloadableTasks, selectedVideosForDownload } from './chosen.ts';
import {
  grantedDirectoryName,
  hasDirectoryPicker,
  isPickerClosed,
  pickDirectory,
  storedDownloadDirectoryHandle,
} from './directory.ts';
import { downloadSelectedTasksToDirectory } from './folder.ts';
import { grantedFolder } from './granted-folder.ts';
import { showDownloadNotice } from './notices.ts';
import { downloadSelectedTasksAsPackage } from './package.ts';
import { showPackageProgress, updatePackageProgress } from './progress.tsx';
import { followDownloads } from './records.ts';

/**
 * The mode picks the tab, the notices and the stored preference. The work that is done comes
 * separately, as the function handed to `runBackgroundDownload`.
 */
type Mode = 'download' | 'package';

const DIALOG = 'downloadModal';
const MODES = [
  { value: 'download', label: '一键下载' },
  { value: 'package', label: '一键打包' },
] as const;

/**
 * What `Choices` draws. It changes through `change`, so that the form and the page stay in step.
 * The typed package name lives here too, because otherwise a redraw would put back an older text.
 */
const form = { mode: 'download' as Mode, count: 0, folder: '', packageName: '' };
/**
 * This flag isn't part of `form`, so setting it redraws nothing. After each change of it, `change`
 * has to run before the buttons show the new state.
 */
let backgroundDownloadActive = false;

/** Drawn once, and empty. `change` fills it. */
export const DownloadDialog = (): VNode => (
  <Modal id={DIALOG} class="downloads" unsaved={false} aria-labelledby="downloadModalTitle" />
);

function Choices(): VNode {
  // Builds the button for either tab. `disabled` is read while drawing, so it is only as fresh as
  // the last redraw. The check at the top of `runBackgroundDownload` is what stops a second run.
  const start = (mode: Mode, work: (videos: DownloadItem[]) => Promise<void>) => (
    <Button kind="primary" disabled={backgroundDownloadActive} onClick={() => void runBackgroundDownload(mode, work)}>
      下载
    </Button>
  );
  // Closing the picker is a choice and not a failure: `isPickerClosed` is then true, and the `||`
  // skips the status message.
  const choose = () =>
    chooseDownloadDirectory().catch(error => isPickerClosed(error) || setStatus(bridgeMessage(error) || '选择文件夹失败', true));
  return (
    <>
      <h2 id="downloadModalTitle">下载 {form.count} 个视频</h2>
      <Tabs label="下载方式" value={form.mode} choices={MODES} onChange={setDownloadModalMode} />
      {form.mode === 'download' ? (
        <div key="download" role="tabpanel">
          <input
            class="input"
            id="downloadPathInput"
            aria-label="文件夹"
            placeholder="上次使用文件夹"
            readOnly
            value={form.folder}
          />
          <div class="actions">
            <Button icon="folder" onClick={choose}>
              选择文件夹
            </Button>
            {start('download', downloadSelectedTasksToDirectory)}
          </div>
        </div>
      ) : (
        <div key="package" role="tabpanel">
          <input
            class="input"
            id="packageNameInput"
            aria-label="打包文件名称"
            placeholder="打包文件名称，留空自动生成"
            autocomplete="off"
            value={form.packageName}
            onInput={event => change({ packageName: event.currentTarget.value })}
          />
          <div class="actions">{start('package', videos => downloadSelectedTasksAsPackage(videos, form.packageName))}</div>
        </div>
      )}
      <DialogClose onPress={() => closeModal(DIALOG)} />
    </>
  );
}

/**
 * Merges the fields into `form`, then draws the dialog from it. Without arguments it only redraws,
 * which is how a change of `backgroundDownloadActive` reaches the buttons. If the dialog isn't on
 * the page, the form still keeps the new values for the next drawing.
 */
function change(fields: Partial<typeof form> = {}): void {
  Object.assign(form, fields);
  const dialog = element(DIALOG);
  if (!dialog) return;
  dialog.dataset.mode = form.mode;
  render(<Choices />, dialog);
}

/**
 * Accepts any text, because the stored value may be absent or outdated. Everything except
 * 'package' becomes 'download', and the result is stored again.
 */
export function setDownloadModalMode(wanted: string): void {
  const mode = wanted === 'package' ? wanted : 'download';
  storageSet(storedKeys.downloadModalMode, mode);
  change({ mode });
}

/**
 * While the desktop asks for a folder, there is no settled path to show, so a sentence about the
 * first download takes its place.
 */
const folderText = ({ askEveryTime, folder }: DownloadPreferences): string =>
  askEveryTime ? '首次下载时选择文件夹，以后默认保存到这里' : folder;

/**
 * The desktop's own folder setting comes first, then the browser's picker. A browser without a
 * picker gets only a status message, and the form stays as it is. Errors, including a closed
 * picker, go to the caller.
 */
export async function chooseDownloadDirectory(): Promise<void> {
  const bridge = desktop.downloads();
  if (bridge) return change({ folder: folderText(await bridge.choose()) });
  if (!hasDirectoryPicker()) return setStatus('当前浏览器不支持文件夹授权写入，将使用浏览器默认下载', true);
  await pickDirectory();
  change({ folder: grantedDirectoryName() });
}

export async function openSelectedDownloadModal(): Promise<void> {
  // Counted before anything is opened or stored, so an empty selection leaves the dialog
  // untouched.
  const count = selectedDownloadableTasks().length;
  if (!count) return setStatus('请先选中已生成成功且包含视频的任务', true);
  setDownloadModalMode(storageGet(storedKeys.downloadModalMode));
  // Has to come before `grantedDirectoryName` below, which reads this shared handle. The folder
  // download reads it later as well.
  grantedFolder.directory = await storedDownloadDirectoryHandle();
  // Without the desktop this is undefined, and if reading the settings fails it is null. Both lead
  // to the name of the granted folder below.
  const settings = await desktop
    .downloads()
    ?.info()
    .catch(() => null);
  // The package name is emptied on each opening from the selection. When a failed run reopens the
  // dialog, this line isn't passed, so the typed name is still there.
  change({ count, folder: settings ? folderText(settings) : grantedDirectoryName(), packageName: '' });
  openModal(DIALOG);
}

/** `work` gets the videos that are chosen now. A later change of the selection doesn't affect it. */
export async function runBackgroundDownload(mode: Mode, work: (videos: DownloadItem[]) => Promise<void>): Promise<void> {
  // There is no `await` between this check and setting the flag below, so two quick clicks can't
  // both get through. The second one shows the progress panel instead.
  if (backgroundDownloadActive) return showPackageProgress();
  const packing = mode === 'package';
  const videos = selectedVideosForDownload();
  if (!videos.length) {
    const text = '没有可下载的选中视频，请选择已生成成功的视频';
    if (packing) updatePackageProgress({ title: '无法开始打包', detail: text, status: 'error' });
    else showDownloadNotice(text, true);
    return setStatus(text, true);
  }
  // Set before the next line, whose redraw then disables the buttons.
  backgroundDownloadActive = true;
  setDownloadModalMode(mode);
  closeModal(DIALOG);
  if (packing) updatePackageProgress({ title: '准备打包下载', detail: '正在获取选中的视频…' });
  else showDownloadNotice('后台下载中');
  try {
    await work(videos);
  } catch (error) {
    // The panel gets the wording for customers, while the page notice stays short and the status
    // line carries the message itself.
    const detail = customerErrorMessage(messageOf(error, '下载失败，请重试'));
    if (packing) updatePackageProgress({ title: '打包下载失败', detail, status: 'error' });
    else showDownloadNotice('下载失败请重试', true);
    setStatus(messageOf(error, '下载失败'), true);
    // Goes back to the tab of the failed run, even if the other one was picked in the meantime.
    setDownloadModalMode(mode);
    openModal(DIALOG);
  } finally {
    // Cleared first, because `change` draws the buttons from it. In `finally`, this happens after
    // failures too, or no further download could start.
    backgroundDownloadActive = false;
    change();
  }
}

/**
 * The first drawing fills the empty dialog, so its element must already be on the page.
 */
export function bindDownloadUi(): void {
  change();
  followDownloads();
}
