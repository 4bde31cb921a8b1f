// The large player over the page. It shows one video at a time; opening.ts loads it.
import './player.css';
import { render, type VNode } from 'preact';
import { customerErrorMessage } from '../../../rules/notice.ts';
import { safePlaybackVideoUrl } from '../../../rules/playback.ts';
import { Button } from '../../kit/design/button.tsx';
import { DialogClose } from '../../kit/design/dialog.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { desktop } from '../../kit/desktop.ts';
import { installPreviewGuard } from '../../kit/page/page-chrome.tsx';
import { setPreviewDownloadNotice } from '../downloads/notices.ts';
import { downloadVideo } from '../downloads/single.ts';
import { element } from '../elements.ts';
import { closeModal, isModalOpen, Modal, openModal, whenModalCloses } from '../modals.tsx';
import { projectWorkspaceEnabled } from '../project.ts';
import { setStatus } from '../status-line.ts';
import { Opening } from './opening.ts';

export {
  downloadUserHistoryVideo,
  isUnavailableUserTaskContentError,
  removeUnavailableVideoTask,
  syncTaskToPendingVideoResult,
  videoMediaErrorKind,
} from './results.ts';

const PREVIEW = 'videoModal';

/** Drawn once; `openVideoPreview` puts a video into it. */
export function PreviewDialog(): VNode {
  // The notice is an empty element here because `setVideoPreviewNotice` renders into it
  // separately. The download button gets its text and action from `openVideoPreview`.
  return (
    <Modal id={PREVIEW} class="preview" unsaved={false} aria-label="视频预览">
      <div class="screen">
        <video id="previewVideo" controls playsInline />
        <div class="player-notice" role="status" hidden />
      </div>
      <DialogClose id="closeVideoModal" label="关闭视频预览" onPress={closeVideoPreview} />
      <footer>
        <Button id="downloadPreviewBtn">下载视频</Button>
      </footer>
    </Modal>
  );
}

// ---- The notice over the picture

export type NoticeKind = '' | 'loading' | 'network' | 'source' | 'unsupported' | 'unknown';

/**
 * Each call replaces the whole notice, and a call without arguments hides it. `has-notice` on the
 * parent lets the styles react to it.
 */
export function setVideoPreviewNotice(text = '', kind: NoticeKind = '', retry?: () => void): void {
  const notice = element(PREVIEW)?.querySelector<HTMLElement>('.player-notice');
  if (!notice) return;
  notice.hidden = !text;
  notice.dataset.kind = kind;
  notice.parentElement?.classList.toggle('has-notice', Boolean(text));
  // An empty text renders nothing, which also removes an earlier retry button together with its
  // link to an earlier video.
  render(
    text && (
      <>
        {kind === 'loading' ? <span class="turning" /> : <Icon name="triangle-alert" />}
        <span>{customerErrorMessage(text)}</span>
        {retry && <Button onClick={retry}>重试预览</Button>}
      </>
    ),
    notice,
  );
}

// ---- Opening and closing

let opening: Opening | null = null;

const isPageBlob = (address: string) =>
  /^blob:/i.test(address) && URL.canParse(address) && new URL(address).origin === location.origin;

/**
 * `taskNo` gives a download its name. `localCopy` is played when the video itself can't be read. A file that the user has just
 * added plays from its `blob:` address, which `safePlaybackVideoUrl` doesn't accept.
 */
export function openVideoPreview(videoUrl: string, taskNo = '', localCopy = ''): void {
  // An empty address is ignored silently, while a refused one is reported. In both cases a video
  // that is already open stays as it is.
  if (!videoUrl) return;
  const address = isPageBlob(videoUrl) ? videoUrl : safePlaybackVideoUrl(videoUrl);
  if (!address) setStatus('视频地址无效或已过期，请刷新任务状态后重试', true);
  const player = element('previewVideo');
  const download = element('downloadPreviewBtn');
  if (!address || !player || !download) return;
  const savedAutomatically = projectWorkspaceEnabled() && desktop.files()?.runtimeReady === true;
  // Has to happen before the new `Opening` starts: both use the same video element, and `end`
  // unloads it.
  opening?.end();
  opening = new Opening({
    player,
    address,
    localCopy,
    savedAutomatically,
    notice: setVideoPreviewNotice,
    // Passes the original arguments, so a retry checks the address again and gets a fresh
    // `Opening` with all its attempts.
    again: () => openVideoPreview(videoUrl, taskNo, localCopy),
  });
  // A file from this computer doesn't need a download button.
  download.hidden = isPageBlob(address);
  download.textContent = savedAutomatically ? '另存副本' : '下载视频';
  // Assigned as a property, so it replaces the previous video's handler. With `addEventListener`,
  // one click would download every video opened so far.
  download.onclick = () => void downloadVideo(address, taskNo, setPreviewDownloadNotice, { saveAs: savedAutomatically });
  openModal(PREVIEW);
  opening.start();
}

/**
 * Ends the opening before clearing the notices, so that a late answer can't write a new one into
 * the closed dialog.
 */
function endPreview(): void {
  opening?.end();
  opening = null;
  setVideoPreviewNotice();
  setPreviewDownloadNotice('');
}

/**
 * Only closes the dialog. The video is stopped by `endPreview`, which runs because `installPlayer`
 * has registered it for this dialog.
 */
export const closeVideoPreview = (): void => closeModal(PREVIEW);

export function installPlayer(): void {
  whenModalCloses(PREVIEW, endPreview);
  installPreviewGuard({ isOpen: () => isModalOpen(PREVIEW), close: closeVideoPreview });
}
