// Plays one video over the page.
import './player.css';
import type { VNode } from 'preact';
import { release } from '../../kit/media.ts';
import { DialogClose } from '../../kit/design/dialog.tsx';
import { installPreviewGuard } from '../../kit/page-chrome.tsx';
import { element } from '../elements.ts';
import { closeModal, openModal } from '../services/page-hooks.ts';

/** Drawn once; a video moves in and out. */
export function PreviewDialog(): VNode {
  return (
    <dialog id="videoModal" class="dialog hidden preview" aria-label="视频预览">
      <DialogClose id="closeVideoModal" label="关闭视频预览" onPress={closeVideoPreview} />
      <div class="stage" />
    </dialog>
  );
}

const stage = () => element('videoModal')?.querySelector('.stage');

export function openVideoPreview(address: string): void {
  const video = Object.assign(document.createElement('video'), { src: address, controls: true, autoplay: true });
  stage()?.replaceChildren(video);
  openModal('videoModal');
}

export function closeVideoPreview(): void {
  for (const video of stage()?.querySelectorAll('video') ?? []) {
    release(video);
    video.remove();
  }
  closeModal('videoModal');
}

export const installPlayer = (): void =>
  installPreviewGuard({ isOpen: () => element('videoModal')?.open === true, close: closeVideoPreview });
