// The dialog for the picture of one asset version. Without an asset, it shows only the image model's settings. Its element stays
// in the page after the dialog is closed, because the image jobs continue in a frame inside it.
import './picture-dialog.css';
import { render, type VNode } from 'preact';
import { Failure } from '../../../../rules/failure.ts';
import { Button } from '../../../kit/design/button.tsx';
import { keepTabInside, onBackdropPress } from '../../../kit/design/dialog.tsx';
import { assetLabel } from '../../core/catalog.ts';
import type { StudioAsset } from '../../core/types.ts';
import { type AssetHost, catalogOf } from '../host.ts';
import { DialogHead, Fold, failed, NO_STATUS, type Status, StatusLine } from '../parts.tsx';
import { AssetEditor } from './asset-editor.tsx';
import { restorePrevious } from './changes.ts';
import { isComplete } from './fields.ts';
import type { StudioMedia } from './media.ts';
import { PictureArea } from './picture-area.tsx';
import { createAssetImagePreview } from './preview.tsx';

const SETTINGS_TITLE = '生图模型与参数';
const PICTURE_WORDS = { character: '角色形象', scene: '场景图', prop: '道具图' };
/**
 * The first status of each opened asset, until `tell` replaces it.
 */
const SHARED: Status = { text: '此版本全剧共用，修改会同步到所有关联章节。换装或受伤请点击下方“新建换装／状态版本”。' };

/**
 * Saving needs a complete picture that isn't lost or already saved. Generating is blocked only by
 * the lock or a pending job, so it stays possible for a lost picture.
 */
function AssetActions({ media, asset }: { media: StudioMedia; asset: StudioAsset }): VNode {
  const result = media.feedback.resultOf(asset);
  const complete = isComplete(asset, result);
  // A new upload makes the asset unsaved again even if it still has a library id, and so does an
  // entry that is no longer available.
  const saved = !!asset.libraryId && !asset.stagedImageKey && media.libraryAvailable(asset);
  const idleText = complete ? '重新生成此版本' : result?.error ? '重试生图' : '开始生成';
  return (
    <>
      <Button
        disabled={media.locked() || !complete || saved || media.lossOf(asset) !== undefined}
        onClick={() => media.saveToLibrary([asset])}
      >
        {saved ? '已入库' : '存入资产库'}
      </Button>
      <Button kind="primary" disabled={media.locked() || result?.pending} onClick={() => media.generateOne(asset)}>
        {result?.pending ? '生成中' : idleText}
      </Button>
    </>
  );
}

/**
 * The state below is held in plain variables, not in hooks, so a change shows up only after
 * `draw`.
 */
export function createPictureDialog(host: AssetHost, media: StudioMedia, newVersion: (asset: StudioAsset) => void) {
  const preview = createAssetImagePreview();
  const element = document.createElement('dialog');
  let shown: StudioAsset | undefined;
  let status = NO_STATUS;
  let settingsOpen = false;

  // Moving a frame within the page reloads it, which would interrupt its jobs, so the holder is
  // appended only if it isn't in this place yet.
  function holdFrame(place: HTMLElement | null): void {
    if (place && media.frame.holder.parentNode !== place) place.append(media.frame.holder);
  }

  function view(): VNode {
    const draft = host.draft();
    // Without a draft the dialog falls back to the settings, even if an asset is still remembered.
    const asset = draft && shown;
    const disabled = media.locked();
    // Remembers the state for the next `draw`, which would otherwise reset the section to its old
    // state.
    const toggled = (open: boolean) => {
      settingsOpen = open;
    };
    return (
      <>
        <DialogHead
          title={asset ? `生成${PICTURE_WORDS[asset.kind]}「${assetLabel(asset)}」` : SETTINGS_TITLE}
          closeLabel="关闭图片设置"
          onClose={close}
        />
        <div class="halves">
          {asset && <AssetEditor key={asset.id} draft={draft} asset={asset} disabled={disabled} host={host} />}
          <div key="media">
            {asset && <PictureArea key={asset.id} media={media} preview={preview} draft={draft} asset={asset} onShow={open} />}
            <Fold key="settings" title="调整生图模型与参数" class="image-settings" open={settingsOpen} onToggle={toggled}>
              <div ref={holdFrame} />
            </Fold>
          </div>
        </div>
        <footer>
          <StatusLine status={status} />
          {asset?.previousImage && (
            <Button
              kind="quiet"
              disabled={disabled || media.feedback.resultOf(asset)?.pending}
              onClick={() => media.work(operation => restorePrevious(operation, asset))}
            >
              恢复上一张
            </Button>
          )}
          {asset && (
            <Button
              kind="quiet"
              disabled={disabled}
              onClick={() => {
                // Closes first, so that this dialog has dropped its asset before the new version
                // is handled.
                close();
                newVersion(asset);
              }}
            >
              新建换装／状态版本
            </Button>
          )}
          <Button onClick={close}>完成</Button>
          {asset && <AssetActions media={media} asset={asset} />}
        </footer>
      </>
    );
  }

  function draw(): void {
    element.classList.toggle('single', !shown);
    render(view(), element);
  }

  // A message that arrives after closing is dropped, so it can't appear later under another asset.
  function tell(next: Status): void {
    if (!element.open) return;
    status = next;
    draw();
  }

  // Also used while the dialog is open, to switch to the base character. The checks come before
  // any change, so a refused call leaves the shown asset as it was.
  function open(asset?: StudioAsset): void {
    if (media.locked()) return;
    host.guard();
    // Compares objects, not ids: an asset that was replaced by a copy counts as changed.
    if (asset && !catalogOf(host).includes(asset)) throw new Failure('资产已变化');
    shown = asset;
    status = asset ? SHARED : NO_STATUS;
    settingsOpen = !asset;
    draw();
    if (!element.open) element.showModal();
    element.querySelector<HTMLElement>('.dialog-head')?.focus();
    // Not awaited, so the dialog appears at once while the frame loads. A failure to load goes to
    // the status line.
    media.frame.composer().then(
      () => host.render(),
      error => tell(failed(error)),
    );
    host.render();
  }

  // `close` calls this directly, and the browser's `close` event calls it again a little later. If
  // the dialog has been reopened in between, the first line keeps the late event from clearing the
  // new asset.
  function forget(): void {
    if (element.open) return;
    shown = undefined;
    draw();
    host.render();
  }

  function close(): void {
    element.close();
    forget();
  }

  element.id = 'studioImageSettings';
  element.className = 'dialog wide pictures';
  element.setAttribute('aria-label', SETTINGS_TITLE);
  element.addEventListener('keydown', event => keepTabInside(element, event));
  // Covers closing without the function above, for example with the Escape key.
  element.addEventListener('close', forget);
  onBackdropPress(element, close);
  document.body.append(element);
  // Draws once before the dialog is ever opened, which gives the frame's holder its place in the
  // page.
  draw();

  return {
    open,
    tell,
    isOpen: () => element.open,
    update(): void {
      if (!element.open) return;
      // The asset has left the catalog. The `close` event then runs `forget`, which clears it.
      if (shown && !catalogOf(host).includes(shown)) element.close();
      else draw();
    },
    // The final removal, unlike the inner `close`, which keeps the element and its frame.
    close(): void {
      preview.close();
      // The `close` event comes late, and `forget` would then draw into the removed element.
      element.removeEventListener('close', forget);
      element.close();
      render(null, element);
      element.remove();
    },
  };
}
