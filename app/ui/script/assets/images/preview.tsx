// One picture as large as the window allows.
import { DialogHead, NO_STATUS, panelDialog, StatusLine } from '../parts.tsx';

export type AssetImagePreview = ReturnType<typeof createAssetImagePreview>;

export function createAssetImagePreview() {
  let shown = { address: '', name: '', status: NO_STATUS };
  // Hides the broken picture and shows the reason in its place. The error belongs to the current
  // `shown` object.
  const unreadable = () => {
    shown.status = { text: '图片暂时无法加载，请关闭后重试', error: true };
    dialog.redraw();
  };
  const dialog = panelDialog(
    () => (
      <>
        <DialogHead title={shown.name} closeLabel="关闭图片预览" onClose={() => dialog.close()} />
        <img src={shown.address} alt={shown.name} hidden={shown.status.error} onError={unreadable} />
        <StatusLine status={shown.status} />
      </>
    ),
    { unsaved: false, id: 'studioImagePreview', label: '资产图片放大预览', class: 'enlarged', dismiss: 'free' },
  );
  return {
    open(address: string, name: string): void {
      // Without an address there is nothing to show, so the dialog stays as it is.
      if (!address) return;
      // A new object also clears the error of the last picture, which would otherwise keep this
      // one hidden.
      shown = { address, name, status: NO_STATUS };
      dialog.open();
    },
    close: dialog.finish,
  };
}
