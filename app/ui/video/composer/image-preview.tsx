// Shows one reference picture in a large view over the page.
import type { VNode } from 'preact';
import { DialogClose } from '../../kit/design/dialog.tsx';
import { bindImageFallback } from '../assets/pictures.ts';
import { element } from '../elements.ts';
import { closeModal, Modal, openModal } from '../modals.tsx';

export function ImagePreviewDialog(): VNode {
  return (
    <Modal id="previewModal" class="picture-preview" unsaved={false} aria-label="图片预览">
      <DialogClose label="关闭图片预览" onPress={() => closeModal('previewModal')} />
      <img id="previewImage" alt="参考图片" />
    </Modal>
  );
}

/** Shows an item's picture. If one of its addresses doesn't load, the next one is tried. */
export function preview(item: unknown): void {
  const image = element('previewImage');
  if (!image) return;
  image.removeAttribute('src');
  bindImageFallback(image, item);
  openModal('previewModal');
}
