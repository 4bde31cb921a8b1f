// The right half of the picture dialog: the asset's picture with its state, and the reference picture.
import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import { messageOf } from '../../../../rules/failure.ts';
import type { StudioImageResult } from '../../../kit/contracts/image.ts';
import { FileButton } from '../../../kit/design/file-button.tsx';
import { Button } from '../../../kit/design/button.tsx';
import { assetLabel } from '../../core/catalog.ts';
import type { NovelScriptDraft, StudioAsset } from '../../core/types.ts';
import { approveImage, deleteImage, pickImage, removeReference, uploadImage, uploadReference } from './changes.ts';
import {
  characterImageApproved,
  characterReference,
  imageIdentity,
  isCharacterVariant,
  REFERENCE_TYPES,
} from './character-reference.ts';
import { hasImage, isUnsettled } from './fields.ts';
import type { PictureLoss } from './library-check.ts';
import { type LoadedPicture, usePicture } from './loader.ts';
import type { StudioMedia } from './media.ts';
import type { AssetImagePreview } from './preview.tsx';
import { customerText, EXPIRED, LOSS_TEXTS } from './progress.ts';

/**
 * The file chooser expects one comma-separated list. It filters what the user is offered and
 * doesn't check the chosen file.
 */
const ACCEPT = REFERENCE_TYPES.join(',');
/**
 * The largest relative difference between the real and the requested ratio that is not reported,
 * here 4%.
 */
const RATIO_TOLERANCE = 0.04;

interface AreaProps {
  media: StudioMedia;
  preview: AssetImagePreview;
  draft: NovelScriptDraft;
  asset: StudioAsset;
  /**
   * Shows another asset in the same dialog, used to go from a version to its base character.
   */
  onShow(asset: StudioAsset): void;
}

/**
 * Chooses the badge's class and text; the first match wins. An upload comes first because it is
 * the current picture even if the asset also has a library id or an old job. A loss comes before
 * the library id, which a lost picture may still have. The job's result counts only when neither
 * an upload nor a library id decides.
 */
function pictureStatus(
  asset: StudioAsset,
  result: StudioImageResult | undefined,
  { available, loss }: { available: boolean; loss: PictureLoss | undefined },
): [look: string, text: string] {
  if (asset.stagedImageKey) return ['yours', '已上传 · 待存入资产库'];
  if (loss) return ['fail', LOSS_TEXTS[loss].status];
  // The file isn't lost here, as that case has returned above; only the library entry is
  // unavailable.
  if (asset.libraryId) return available ? ['ok', '已存入资产库'] : ['yours', '已移出资产库，点击“存入资产库”可重新关联本地原图'];
  if (result?.pending) return ['processing', '生成中 · 原任务已保存'];
  if (result?.error) return ['fail', `生图失败：${customerText(result.error)}`];
  if (result?.expired) return ['fail', EXPIRED];
  // A key without a result means that the job's state isn't known here, so the user is told to
  // refresh, not that there is no picture.
  if (!result?.dataUrl) return ['', asset.imageKey ? '已有生图记录，请刷新状态' : '尚无图片，可生成或上传'];
  if (result.localSaved) return ['yours', '已保存本地 · 待存入资产库'];
  // Without `localPreferred` no local copy is awaited. With it, the picture is either still being
  // saved or its saving has failed.
  if (!result.localPreferred) return ['yours', '图片已就绪 · 待存入资产库'];
  return result.localSaveState === 'error' ? ['fail', '本地保存失败，可重试保存'] : ['processing', '正在保存到本地…'];
}

/**
 * Compares the ratios relatively, so the tolerance is the same for wide and tall pictures. For a
 * requested 9:16 (0.5625), 576 × 1024 matches exactly, while 768 × 1280 (0.6) is about 6.7% off
 * and gets the note.
 */
function dimensionsText(width: number, height: number, requested?: string): string {
  const size = `实际图片：${width} × ${height} 像素`;
  if (!requested) return size;
  // The defaults fill in a missing part only. Text that isn't a number gives NaN, the comparison
  // is then false, and no note appears.
  const [across = 1, down = 1] = requested.split(':').map(Number);
  const differs = Math.abs(width / height / (across / down) - 1) > RATIO_TOLERANCE;
  return `${size} · 本次请求 ${requested}${differs ? ' · 返回图片与请求画幅不一致' : ''}`;
}

export function PictureArea(props: AreaProps): VNode {
  const { media, preview, asset } = props;
  const result = media.feedback.resultOf(asset);
  const source = media.sourceOf(asset);
  const picture = usePicture(media.loader, source);
  // The size is stored with the address it was measured for, because the picture can change before
  // the new one has loaded.
  const [size, setSize] = useState({ address: '', width: 0, height: 0 });
  const [look, status] = pictureStatus(asset, result, { available: media.libraryAvailable(asset), loss: media.lossOf(asset) });
  const disabled = media.locked();
  // Hides the old size until the new picture reports its own. The first test is needed because
  // both addresses are empty at the start.
  const measured = picture.address !== '' && size.address === picture.address;
  // Uses the natural size, which is that of the file and not of the scaled picture on the page.
  const measure = ({ currentTarget: image }: { currentTarget: HTMLImageElement }) =>
    setSize({ address: picture.address, width: image.naturalWidth, height: image.naturalHeight });
  return (
    <>
      <div class="row picture-head">
        <h3>资产图 · 生成结果或本地图</h3>
        <span class={`badge plain end ${look}`} role="status">
          {status}
        </span>
      </div>
      {picture.address ? (
        <button
          type="button"
          class="picture whole"
          aria-label={`放大查看 ${asset.name}`}
          onClick={() => preview.open(picture.address, asset.name)}
        >
          <img src={picture.address} alt="" onLoad={measure} />
        </button>
      ) : (
        <div class="viewfinder whole">{result?.pending ? <progress class="progress" /> : picture.note}</div>
      )}
      <p class="hint number dimensions">{measured && dimensionsText(size.width, size.height, source.result?.ratio)}</p>
      <div class="row">
        <FileButton
          size="s"
          title="直接作为资产图使用，无需 AI 生成"
          accept={ACCEPT}
          disabled={disabled}
          onFiles={file => media.work(operation => uploadImage(operation, asset, file))}
        >
          上传本地图
        </FileButton>
        <Button size="s" disabled={disabled} onClick={() => media.work(operation => pickImage(operation, asset))}>
          从资产库选择
        </Button>
        {picture.state === 'failed' && (
          <Button size="s" disabled={disabled} onClick={picture.reload}>
            重新加载图片
          </Button>
        )}
        {picture.state === 'unsaved' && result?.localSaveState === 'error' && (
          <Button size="s" disabled={disabled} onClick={() => media.retryLocalSave(result.id)}>
            重试保存到本地
          </Button>
        )}
        {hasImage(asset) && (
          <Button
            kind="quiet"
            size="s"
            class="removes end"
            disabled={disabled || result?.pending}
            onClick={() => media.work(operation => deleteImage(operation, asset))}
          >
            删除图片
          </Button>
        )}
      </div>
      {isCharacterVariant(asset) ? <IdentityArea {...props} ownPicture={picture} /> : <ReferenceArea {...props} />}
    </>
  );
}

/**
 * Without an address it shows an empty frame instead of a button, so there is nothing to enlarge.
 */
function SmallPicture({ picture, label, onOpen }: { picture: LoadedPicture; label: string; onOpen(): void }): VNode {
  if (!picture.address) return <span class="viewfinder" />;
  return (
    <button type="button" class="picture" onClick={onOpen}>
      <img src={picture.address} alt={label} />
    </button>
  );
}

/**
 * Finding the base character can throw. The message then takes the place of this section, and the
 * rest of the dialog stays usable. The `try` covers the lookup alone: the JSX merely creates the
 * element, and `IdentityCheck` renders after this function has returned.
 */
function IdentityArea(props: AreaProps & { ownPicture: LoadedPicture }): VNode {
  try {
    const base = characterReference(props.draft, props.asset);
    return <IdentityCheck {...props} base={base ?? props.asset} />;
  } catch (error) {
    return (
      <div class="ruled">
        <h3>人物身份参考</h3>
        <p class="hint is-error">{messageOf(error)}</p>
      </div>
    );
  }
}

/**
 * Problems with the base picture come first, even for an approved version, since there is nothing
 * to compare with. A base that is still loading falls through to the last two lines.
 */
function identityStatus(basePicture: LoadedPicture, base: StudioAsset, approved: boolean, hasPicture: boolean): string {
  if (basePicture.state === 'none') return '基础角色尚无图片，请先生成或上传基础角色图。';
  // An uploaded original can't be generated again, so the user is sent to the base character to
  // attach the file once more.
  if (basePicture.state === 'failed' && base.stagedImageKey) return '基础角色图读取失败，请查看基础角色重新关联原图。';
  if (basePicture.state === 'failed' || basePicture.state === 'unsaved') return basePicture.note;
  if (approved) return '此图已确认，可以用于分镜。';
  return hasPicture ? '对照两张图，确认五官和人物身份一致后再用于分镜。' : '新版本生成或上传图片后，在这里核对人物一致性。';
}

/** The user can approve the picture only while both pictures are shown. */
function IdentityCheck(props: AreaProps & { base: StudioAsset; ownPicture: LoadedPicture }): VNode {
  const { media, preview, asset, base, ownPicture, onShow } = props;
  const result = media.feedback.resultOf(asset);
  const basePicture = usePicture(media.loader, media.sourceOf(base));
  // The identity of the picture on screen at this rendering. The button passes it to
  // `approveImage`, which refuses it if the asset's picture has changed since.
  const seen = imageIdentity(asset, result);
  const approved = characterImageApproved(asset, result);
  // Having an address isn't enough: both pictures must have reached the state `shown`, and there
  // must be an unapproved picture to confirm.
  const ready = seen !== '' && !approved && ownPicture.state === 'shown' && basePicture.state === 'shown';
  const label = assetLabel(base);
  return (
    <div class="ruled identity">
      <SmallPicture
        picture={basePicture}
        label="基础角色原图"
        onOpen={() => preview.open(basePicture.address, `${label} · 身份参考`)}
      />
      <div>
        <h3>人物身份参考</h3>
        <p class="hint">{`自动参考「${label}」，保持脸型、五官与体型，仅修改本版本的造型和状态。请将基础角色图与新图对照。`}</p>
      </div>
      <div class="row">
        <Button size="s" disabled={media.locked()} onClick={() => onShow(base)}>
          查看基础角色
        </Button>
        <Button
          size="s"
          disabled={media.locked() || !ready}
          onClick={() => media.work(operation => approveImage(operation, asset, seen))}
        >
          {approved ? '已确认人物一致' : '确认是同一人物'}
        </Button>
      </div>
      <p class="hint" role="status">
        {identityStatus(basePicture, base, approved, seen !== '')}
      </p>
    </div>
  );
}

function ReferenceArea({ media, preview, asset }: AreaProps): VNode {
  const { referenceImageKey: stagedKey, referenceImageName } = asset;
  // Loads the reference by its staged key alone; the asset's own picture plays no part here.
  const picture = usePicture(media.loader, { stagedKey });
  // The reference is an input of the job, so it can't be changed or removed until the current job
  // is settled.
  const waiting = isUnsettled(asset, media.feedback.resultOf(asset));
  const disabled = media.locked() || waiting;
  const label = `${asset.name} 生图参考`;
  return (
    <div class="ruled identity">
      <SmallPicture picture={picture} label={label} onOpen={() => preview.open(picture.address, label)} />
      <div>
        <h3>AI 生图参考</h3>
        <p class="hint">仅用于指导生成，不会作为成图入库。</p>
      </div>
      <div class="row">
        <FileButton
          size="s"
          accept={ACCEPT}
          disabled={disabled}
          onFiles={file => media.work(operation => uploadReference(operation, asset, file))}
        >
          {stagedKey ? '更换参考图' : '上传参考图'}
        </FileButton>
        {stagedKey && (
          <Button
            kind="quiet"
            size="s"
            disabled={disabled}
            onClick={() => media.work(operation => removeReference(operation, asset))}
          >
            移除
          </Button>
        )}
      </div>
      <p class="hint one-line" role="status">
        {waiting ? '当前任务完成后可更换参考图。' : (stagedKey && referenceImageName) || 'PNG / JPG / WebP，最大 8 MB'}
      </p>
    </div>
  );
}
