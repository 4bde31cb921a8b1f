// Shows what became of a download: where the file is, or why the download failed. Pages are told about it too.
import { render } from 'preact';
import { pageEvent } from '../../rules/events.ts';
import { type DownloadNotice, type DownloadPreferences, SAVED_TO } from '../../rules/manual-downloads.ts';
import type { DaveduDownloadSettings } from '../kit/contracts/bridges.ts';
import { Button, IconButton } from '../kit/design/button.tsx';
import { Icon, type IconName } from '../kit/design/icon.tsx';
import { bridgeMessage, desktop } from '../kit/desktop.ts';
import { windowOf } from './frames.ts';

const STAY_MS = 8_000;

type Action = 'open' | 'choose';

interface Panel {
  /** The last notice, or null if it was only a text. */
  current: DownloadNotice | null;
  message: string;
  folder: string;
  busy: Action | null;
}

const LOOKS: Partial<Record<DownloadNotice['state'], { icon: IconName; kind: string }>> = {
  completed: { icon: 'circle-check', kind: 'ok' },
  failed: { icon: 'triangle-alert', kind: 'fail' },
};

const folderLine = ({ folder, askEveryTime }: DownloadPreferences) =>
  askEveryTime ? '首次下载时选择保存文件夹' : `下载文件夹：${folder}`;

/** A file that a page made itself has no address from which it could be fetched again. */
const canRetry = (notice: DownloadNotice | null): notice is DownloadNotice =>
  notice?.state === 'failed' && /^https?:/.test(notice.url);

/** Requests the file again as a download, so that an error answer isn't opened as a page. */
function retry({ url, filename }: DownloadNotice): void {
  const address = new URL(url, location.href);
  address.searchParams.set('download', '1');
  address.searchParams.set('inline', '0');
  if (filename) address.searchParams.set('filename', filename.replace(/\.[a-z0-9]{1,8}$/i, ''));
  Object.assign(document.createElement('a'), { href: address.href, download: filename ?? '' }).click();
}

function tellPages(notice: DownloadNotice): void {
  for (const frame of document.querySelectorAll('iframe'))
    windowOf(frame)?.dispatchEvent(pageEvent('davedu:download-state', notice));
}

function startPanel(bridge: DaveduDownloadSettings): void {
  const panel: Panel = { current: null, message: '', folder: '', busy: null };
  let region: HTMLElement | null = null;
  let leaving: ReturnType<typeof setTimeout> | undefined;

  const makeRegion = (): HTMLElement => {
    const made = document.createElement('section');
    made.id = 'desktopDownloadNotice';
    made.setAttribute('aria-label', '下载');
    made.popover = 'manual';
    return made;
  };
  /** Moves the notice into an open dialog, if there is one. Nothing outside a modal dialog can be clicked. */
  const lift = (region: HTMLElement) => {
    const focused = document.activeElement?.closest('dialog[open]');
    const place = focused ?? [...document.querySelectorAll('dialog[open]')].at(-1) ?? document.body;
    if (region.parentElement === place) return;
    place.append(region);
    region.showPopover();
    dialogCloses.disconnect();
    if (place !== document.body) dialogCloses.observe(place, { attributeFilter: ['open'] });
  };
  const dialogCloses = new MutationObserver(() => {
    if (!region) return;
    // The notice was already visible, so it moves without its entry animation.
    region.style.animation = 'none';
    lift(region);
  });
  const close = () => {
    if (region) region.hidden = true;
  };
  /** Closes the notice after a while, but not while the pointer or the focus is on it. */
  const leaveLater = () => {
    leaving = setTimeout(() => (region?.matches(':is(:hover, :focus-within)') ? leaveLater() : close()), STAY_MS);
  };

  const refreshFolder = async () => {
    const info = await bridge.info().catch(() => null);
    if (info) panel.folder = folderLine(info);
    draw();
  };

  const run = async (action: Action) => {
    if (panel.busy) return;
    panel.busy = action;
    draw();
    try {
      const { current } = panel;
      const reveals = action === 'open' && current?.url && current.state === 'completed';
      const answer = await (reveals ? bridge.reveal(current.url) : bridge[action]());
      if ((answer as { cancelled?: true }).cancelled) return;
      if (action === 'choose') panel.message = '之后的下载将保存到此文件夹，已下载文件保留在原位置。';
      await refreshFolder();
    } catch (error) {
      panel.message = bridgeMessage(error) || '操作失败，请重试';
    } finally {
      panel.busy = null;
      draw();
    }
  };

  function draw(): void {
    if (!region) return;
    const { current, message, folder, busy } = panel;
    const { icon, kind } = (current && LOOKS[current.state]) ?? { icon: 'download' as const, kind: '' };
    const button = (action: Action) => ({
      busy: busy === action,
      disabled: busy !== null && busy !== action,
      onClick: () => run(action),
    });
    region.className = `toast download-notice ${kind}`;
    render(
      <>
        <Icon name={icon} />
        <IconButton size="s" icon="x" label="关闭下载提示" onClick={close} />
        <h2>下载</h2>
        <p role="status">{message}</p>
        <small class="one-line" title={folder}>
          {folder}
        </small>
        <div>
          {(!current || current.state === 'completed') && <Button {...button('open')}>打开文件夹</Button>}
          {canRetry(current) && (
            <Button disabled={busy !== null} onClick={() => retry(current)}>
              重试下载
            </Button>
          )}
          <Button kind="quiet" {...button('choose')}>
            更改文件夹
          </Button>
        </div>
      </>,
      region,
    );
  }

  bridge.onNotice(notice => {
    clearTimeout(leaving);
    panel.current = typeof notice === 'string' ? null : notice;
    if (typeof notice !== 'string') {
      tellPages(notice);
      if (notice.silent || notice.state === 'cancelled') return close();
    }
    panel.message = typeof notice === 'string' ? notice : (notice.message ?? '');
    region ??= makeRegion();
    region.hidden = false;
    region.style.animation = '';
    lift(region);
    draw();
    if (typeof notice === 'string' ? notice.startsWith(SAVED_TO) : notice.state === 'completed') leaveLater();
    void refreshFolder();
  });
}

export function installDownloadNotice(): void {
  const bridge = desktop.downloads();
  if (bridge) startPanel(bridge);
}
