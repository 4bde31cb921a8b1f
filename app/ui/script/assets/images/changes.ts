// The user's own changes to an asset's picture and to its reference picture. A change is undone if the draft can't be saved.
// Replacing a picture also withdraws the approvals of versions that were compared with the old one.
import { recordKeys } from '../../../../rules/databases.ts';
import { Failure } from '../../../../rules/failure.ts';
import { pickProjectMedia } from '../../../kit/assets/project-exchange.tsx';
import { changeDraft, remember } from '../../../kit/draft-change.ts';
import { siteConfirm } from '../../../kit/site-dialogs.tsx';
import { assetLabel } from '../../core/catalog.ts';
import type { StudioAsset } from '../../core/types.ts';
import { requireDraft } from '../host.ts';
import { imageIdentity, invalidateCharacterDependents } from './character-reference.ts';
import { hasImage, IMAGE_FIELDS, imageFields, isComplete, isUnsettled, reviewNotice, setImageFields } from './fields.ts';
import { type ImageOperation, requireInCatalog } from './operation.ts';
import { LOSS_TEXTS } from './progress.ts';
import { checkUpload, writeStaged } from './staged.ts';

/**
 * These four belong together: the upload key and address describe an upload of the file under
 * referenceImageKey. They are therefore cleared and restored as a group.
 */
const REFERENCE_FIELDS = ['referenceImageKey', 'referenceImageName', 'referenceUploadKey', 'referenceUploadUrl'] as const;

/**
 * Undefined if the page knows no result for the asset's key. isUnsettled treats that as an open
 * job if the asset has a key.
 */
const resultOf = ({ frame }: ImageOperation, asset: StudioAsset) => frame.results().get(asset.imageKey);

/** Returns a notice about the approvals that the change has withdrawn. */
async function changeImage({ host, guard }: ImageOperation, asset: StudioAsset, change: () => void): Promise<string> {
  // The common path of the functions that replace or remove a picture. The old fields are
  // remembered first. Approvals are withdrawn before changeDraft runs, so their undo is handed
  // over too; without it, a failed save would leave the dependent versions unapproved although the
  // base picture is unchanged.
  guard();
  requireInCatalog(host, [asset]);
  const undo = remember(asset, ...IMAGE_FIELDS, 'previousImage', 'imageResetNonce');
  const dependents = invalidateCharacterDependents(requireDraft(host), asset);
  await changeDraft([undo, dependents.undo], change, host.save);
  return reviewNotice(dependents.count);
}

/** Remembers the current picture, so that the user can restore it after it has been replaced. */
function keepAsPrevious(operation: ImageOperation, asset: StudioAsset): void {
  // An unfinished or deleted picture isn't worth restoring, so in that case an older previousImage
  // stays as it is.
  if (isComplete(asset, resultOf(operation, asset)) && operation.lossOf(asset) !== 'deleted')
    asset.previousImage = imageFields(asset);
  // This comes after the copy: the previous picture keeps its own approval, while the new one has
  // to be compared afresh.
  delete asset.identityApprovedImage;
}

/**
 * The file is stored under a new random key before the draft mentions it. So the draft never names
 * a file that wasn't written, and an earlier upload, which previousImage may still name, isn't
 * overwritten.
 */
export async function uploadImage(operation: ImageOperation, asset: StudioAsset, file: File): Promise<void> {
  const { owner, projectId, documentId } = operation.scope;
  await checkUpload(file);
  operation.guard();
  const key = recordKeys.studioImage(owner, projectId, documentId, asset.id, crypto.randomUUID());
  await writeStaged(key, file);
  const notice = await changeImage(operation, asset, () => {
    keepAsPrevious(operation, asset);
    // The job's imageKey stays in the asset; the staged file simply takes precedence over it in
    // imageIdentity.
    asset.stagedImageKey = key;
    delete asset.libraryId;
    delete asset.libraryUrl;
  });
  operation.host.message(`${asset.name} 图片已保存到本机草稿，点击“存入资产库”完成入库。${notice}`);
}

export async function pickImage(operation: ImageOperation, asset: StudioAsset): Promise<void> {
  const item = await pickProjectMedia(operation.scope.owner, operation.scope.projectId, { mediaType: 'image' });
  // Nothing was picked, so nothing changes and no message appears.
  if (!item) return;
  if (!item.mimeType?.startsWith('image/')) throw new Failure('请选择图片资产');
  const notice = await changeImage(operation, asset, () => {
    keepAsPrevious(operation, asset);
    Object.assign(asset, { libraryId: item.id, libraryName: item.name, libraryUrl: item.dataUrl });
    // A staged file takes precedence over a library item, so leaving it here would hide the
    // picture just picked.
    delete asset.stagedImageKey;
  });
  if (notice) operation.host.message(notice);
}

/**
 * Swaps the two pictures, so a second call swaps them back: showing A with B remembered becomes
 * showing B with A remembered.
 */
export async function restorePrevious(operation: ImageOperation, asset: StudioAsset): Promise<void> {
  const previous = asset.previousImage;
  if (!previous) return;
  const notice = await changeImage(operation, asset, () => {
    // Must come before setImageFields, which clears the fields that are copied here.
    asset.previousImage = imageFields(asset);
    setImageFields(asset, previous);
    // The old value belongs to the job of the replaced picture. With it, the next run could bring that picture back.
    asset.imageResetNonce = crypto.randomUUID();
  });
  // Asked after the swap, so it concerns the restored picture and not the one it replaced.
  const loss = operation.lossOf(asset);
  const files = loss ? `但${LOSS_TEXTS[loss].status}` : '两个版本的文件与任务均保留';
  operation.host.message(`已恢复上一张图片，${files}。${notice}`);
}

export async function deleteImage(operation: ImageOperation, asset: StudioAsset): Promise<void> {
  requireInCatalog(operation.host, [asset]);
  // The job's state is read only after the image page is available. A job without a known result
  // blocks the deletion just like a pending one, since its picture could still arrive.
  if (asset.imageKey) {
    await operation.frame.composer();
    operation.guard();
    if (isUnsettled(asset, resultOf(operation, asset))) throw new Failure('图片任务尚未结束或状态未确认，请刷新状态后再删除');
  }
  if (!hasImage(asset)) return;
  const label = assetLabel(asset);
  const confirmed = await siteConfirm({
    variant: 'danger',
    title: `删除「${label}」的配图？`,
    description: '此资产版本全剧共用，删除后所有关联章节将不再显示这张配图。资产名称、提示词、剧本和分镜保留。',
    note: '资产库中的图片和本地原文件保留，可通过“打开资产库”另行管理；原生图任务不会重发。',
    confirmText: '删除图片',
  });
  if (!confirmed) return;
  // The user may have taken a while to answer; changeImage therefore checks the scope and the
  // catalog again.
  const notice = await changeImage(operation, asset, () => {
    setImageFields(asset, {});
    delete asset.previousImage;
    // Without a new value, the same inputs would give the same key and bring back the deleted picture.
    asset.imageResetNonce = crypto.randomUUID();
  });
  operation.host.message(`已删除「${label}」的配图，可重新上传或从资产库选择。${notice}`);
}

/** `seen` identifies the picture that the user has compared with the character's base picture. */
export async function approveImage(operation: ImageOperation, asset: StudioAsset, seen: string): Promise<void> {
  // `seen` is empty if there was no finished picture to compare. If the user compared 'staged:k1'
  // and the asset now shows 'staged:k2', the approval is refused.
  if (!seen || seen !== imageIdentity(asset, resultOf(operation, asset))) throw new Failure('当前图片已变化，请重新对照确认');
  const approve = () => Object.assign(asset, { identityApprovedImage: seen });
  await changeDraft([remember(asset, 'identityApprovedImage')], approve, operation.host.save);
  operation.host.message(`${assetLabel(asset)} 已确认人物一致性。`);
}

/**
 * Clears the old reference before it writes the new one, so an empty `reference` removes it.
 */
async function setReference({ host }: ImageOperation, asset: StudioAsset, reference: Partial<StudioAsset>): Promise<void> {
  const change = () => {
    for (const field of REFERENCE_FIELDS) delete asset[field];
    Object.assign(asset, reference);
  };
  await changeDraft([remember(asset, ...REFERENCE_FIELDS)], change, host.save);
}

export async function uploadReference(operation: ImageOperation, asset: StudioAsset, file: File): Promise<void> {
  const { owner, projectId, documentId } = operation.scope;
  if (isUnsettled(asset, resultOf(operation, asset))) throw new Failure('请等待当前生图任务完成后更换参考图');
  await checkUpload(file);
  operation.guard();
  const key = recordKeys.studioReference(owner, projectId, documentId, asset.id, crypto.randomUUID());
  await writeStaged(key, file);
  // Writing the file took time, so the scope is checked once more before the draft is changed.
  operation.guard();
  // No upload address is passed on, so the next run uploads the new file instead of using the
  // address of the old one.
  await setReference(operation, asset, { referenceImageKey: key, referenceImageName: file.name });
  operation.host.message(`${asset.name} 参考图已保存，生图时会自动使用。`);
}

export async function removeReference(operation: ImageOperation, asset: StudioAsset): Promise<void> {
  if (isUnsettled(asset, resultOf(operation, asset))) throw new Failure('请等待当前任务完成');
  await setReference(operation, asset, {});
}
