// A task's video over the workspace, for pages that list videos but don't play them.
import { DialogClose, type OpenDialog, openDialog } from '../kit/design/dialog.tsx';
import { release } from '../kit/media/media.ts';

let shown: OpenDialog | null = null;

/** Plays the video; a second call switches it. */
export function openVideoPreview(address: string): void {
  shown ??= openDialog({
    label: '视频预览',
    class: 'video-preview',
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
  // Playing without a click of this page may be refused; the controls are there.
  void player.play().catch(() => {});
}
