// Shows one image at full size over the page. Until it is decoded, its small preview is shown.
import '../../kit/media/image-preview.css';
import { messageOf } from '../../../rules/failure.ts';
import { notice } from '../../../rules/notice.ts';
import { IconButton } from '../../kit/design/button.tsx';
import { type OpenDialog, openDialog } from '../../kit/design/dialog.tsx';
import type { GalleryMedia } from '../../kit/media/gallery-media.tsx';
import type { ImageResultRecord } from '../records/record.ts';

/**
 * Draws the dialog up to three times: first with the small preview and a loading note, then either
 * with the decoded original or with the small preview again and the reason for the failure.
 */
export function openPreview(
  record: ImageResultRecord,
  media: GalleryMedia<ImageResultRecord>,
  isMine: () => boolean,
): OpenDialog {
  let full = '';
  const name = record.name || '图片预览';
  const body = (source: string, note: string) => (
    <>
      <header>
        <h2 class="one-line">{name}</h2>
        <span class="hint one-line" role="status">
          {note}
        </span>
        <IconButton icon="x" label="关闭预览" autofocus onClick={() => dialog.close()} />
      </header>
      <div class="stage" onClick={event => event.target === event.currentTarget && dialog.close()}>
        {source && <img src={source} alt={name} />}
      </div>
    </>
  );
  const small = media.preview(record);
  const dialog = openDialog({
    id: 'imagePreview',
    label: '图片预览',
    class: 'image-preview',
    unsaved: false,
    body: body(small, '正在加载原图…'),
    // `full` is read when the dialog closes, not when it is opened. If it is still empty because
    // the original has not arrived, the call releases nothing.
    onClose: () => URL.revokeObjectURL(full),
  });

  async function showFull(): Promise<void> {
    const bytes = await media.original(record, { priority: true });
    // The dialog may have been closed during the download. No await stands between this check and
    // the next line, so an object URL is created only while `onClose` can still release it.
    if (!dialog.open || !isMine()) return;
    full = URL.createObjectURL(bytes);
    // Waiting for the decoding keeps the small preview in place until the original can be painted.
    // Bytes that are no readable image make `decode` reject, which leads to the handler below.
    await Object.assign(new Image(), { src: full }).decode();
    if (dialog.open) dialog.update(body(full, ''));
  }
  showFull().catch(error => {
    if (dialog.open) dialog.update(body(small, notice.text(messageOf(error, '原图读取失败，请关闭后重试'))));
  });
  return dialog;
}
