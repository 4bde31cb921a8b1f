import { createRef } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import { localTime, timeOf } from '../../kit/times.ts';
import type { AdminConsole } from '../frame/console.ts';
import { type Message, openConsoleDialog, StatusLine } from '../frame/parts.tsx';
import { taskVideoUrl } from './addresses.ts';
import type { TaskDownloads } from './downloads.ts';
import { playTaskVideo } from './playback.ts';
import { type AdminTaskRow, createdAtOf, expiresAtOf, modelNameOf, taskSelectionId } from './rows.ts';

export function openTaskPreview(admin: AdminConsole, row: AdminTaskRow, downloads: TaskDownloads): void {
  const url = taskVideoUrl(row);
  if (!url) {
    admin.pageError('视频地址无效或已过期');
    return;
  }
  const player = createRef<HTMLVideoElement>();
  const closing = new AbortController();
  const earlierNotice = downloads.notice();
  let status: Message | null = null;

  function ownNotice(): Message | null {
    const notice = downloads.notice();
    return notice !== earlierNotice && notice?.id === taskSelectionId(row) ? notice : null;
  }

  openConsoleDialog(admin, {
    id: 'taskPreviewDialog',
    class: 'wide',
    unsaved: false,
    onClose: () => closing.abort(),
    content: close => ({
      title: `视频预览 · ${taskSelectionId(row)}`,
      line: `${modelNameOf(row)} · ${localTime(createdAtOf(row))}`,
      body: (
        <>
          <div class="task-stage">
            <video ref={player} controls playsInline autoplay />
            <StatusLine message={status} />
          </div>
          <StatusLine message={ownNotice()} />
          <div class="actions">
            <Button icon="download" busy={downloads.isBusy(row)} onClick={() => downloads.downloadAdminTask(row)}>
              {downloads.isBusy(row) ? '正在下载…' : '下载视频'}
            </Button>
            <Button onClick={close}>关闭</Button>
          </div>
        </>
      ),
    }),
  });

  function show(next: Message | null): void {
    status = next;
    admin.redraw();
  }
  if (player.current) playTaskVideo(player.current, { url, expiresAt: timeOf(expiresAtOf(row)), signal: closing.signal, show });
}
