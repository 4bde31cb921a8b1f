// Plays a video in a dialog over the workspace. Pages inside the workspace can open it.
import { DialogClose, type OpenDialog, openDialog } from '../kit/design/dialog.tsx';
import { release } from '../kit/media/media.ts';

let shown: OpenDialog | null = null;

/** Plays the video. If the dialog is already open, it changes to this video. */
export function openVideoPreview(address: string): void {
  shown ??= openDialog({
    label: '视频预览',
    class: 'video-preview',
    unsaved: false,
    body: (
      <>
        <DialogClose label="关闭视频预览" onPress={() => shown?.close()} />
        <video controls playsInline />
      </>
    ),
    onClose() {
      const player = shown?.element.querySelector('video');
      shown = null;
      if (player) release(player);
    },
  });
  const player = shown.element.querySelector('video');
  if (!player) return;
  player.src = address;
  player.load();
  // The browser may refuse to play without a click in this page. The user can still press play.
  void player.play().catch(() => {});
}
