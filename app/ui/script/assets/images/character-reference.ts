// All versions of a character share one face. The image of a version is generated from the base version's image, and is accepted
// only after the user has confirmed that it shows the same person.
import { Failure } from '../../../../rules/failure.ts';
import { usable } from '../../../../rules/library-items.ts';
import { isText } from '../../../../rules/text.ts';
import type { StudioImageResult, StudioImageScope } from '../../../kit/contracts/image.ts';
import type { LibraryAsset } from '../../../kit/contracts/projects.ts';
import type { AssetImage, NovelScriptDraft, StudioAsset } from '../../core/types.ts';

type Catalog = Pick<NovelScriptDraft, 'projectAssets'>;
type Result = Pick<StudioImageResult, 'id' | 'dataUrl' | 'pending' | 'error' | 'expired'>;

export const REFERENCE_TYPES = ['image/png', 'image/jpeg', 'image/webp'];

/**
 * A result with a picture still isn't finished while it is pending, has an error or has expired.
 * As a type guard, it also lets callers read dataUrl without another check for undefined.
 */
export const isFinished = <Given extends Result>(result: Given | undefined): result is Given =>
  !!result?.dataUrl && !result.pending && !result.error && !result.expired;

/**
 * An asset { id: 'a', identityId: 'a' } is a base version, { id: 'b', identityId: 'a' } is a
 * variant, and a character with neither field is a base version of its own.
 */
export const isCharacterVariant = (asset: StudioAsset): boolean =>
  asset.kind === 'character' && (!!asset.identityReferenceId || (!!asset.identityId && asset.identityId !== asset.id));

/**
 * An explicit reference wins; otherwise the character's identity is also the id of its base
 * version.
 */
const referenceId = (asset: StudioAsset) => asset.identityReferenceId || asset.identityId;

/** The base version of a variant. */
export function characterReference(draft: Catalog, asset: StudioAsset): StudioAsset | undefined {
  // Undefined means that the asset needs no base. A variant whose base is missing, is another
  // person or is the asset itself throws instead, so that no picture is made with the wrong face.
  if (!isCharacterVariant(asset)) return undefined;
  const base = draft.projectAssets?.find(version => version.id === referenceId(asset));
  // A base without identityId counts as its own identity. Base { id: 'a' } matches { id: 'b',
  // identityId: 'a' }, but not { id: 'b', identityReferenceId: 'a' }, whose identity falls back to
  // 'b'.
  const samePerson = base?.kind === 'character' && (base.identityId || base.id) === (asset.identityId || asset.id);
  if (!samePerson || base.id === asset.id) throw new Failure('人物基础参考已失效，请核对全剧资产或恢复备份');
  return base;
}

/** Identifies the image that a version shows now; empty if there is no finished image. */
export function imageIdentity(asset: AssetImage, result?: Result): string {
  // The order staged, library, generated decides which picture counts, and readSource must follow
  // the same order. The prefixes keep the three sources apart, and the JSON array keeps the parts
  // apart.
  if (asset.stagedImageKey) return `staged:${asset.stagedImageKey}`;
  if (asset.libraryId) return `library:${JSON.stringify([asset.libraryId, asset.libraryUrl || ''])}`;
  return isFinished(result) ? `generated:${JSON.stringify([asset.imageKey, result.id || '', result.dataUrl])}` : '';
}

/**
 * The approval is the identity of the approved picture and not a flag, so it lapses by itself once
 * the version shows another picture. Versions that aren't variants need no approval.
 */
export function characterImageApproved(asset: StudioAsset, result?: Result): boolean {
  if (!isCharacterVariant(asset)) return true;
  const identity = imageIdentity(asset, result);
  return identity !== '' && identity === asset.identityApprovedImage;
}

/**
 * Withdraws the approvals of all versions whose images were compared with this base image, which is being replaced. Their
 * previous images lose their approvals too, because the user could restore them.
 */
export function invalidateCharacterDependents(draft: Catalog, base: StudioAsset): { count: number; undo(): void } {
  // Keyed by the objects themselves, so that undo() puts each approval back where it was, be it in
  // the version or in its previous image.
  const withdrawn = new Map<AssetImage, string>();
  let count = 0;
  for (const version of base.kind === 'character' ? (draft.projectAssets ?? []) : []) {
    // Only direct dependents are affected; versions that refer to one of those dependents keep
    // their approvals.
    if (version.id === base.id || referenceId(version) !== base.id) continue;
    const before = withdrawn.size;
    for (const image of [version, version.previousImage]) {
      if (image?.identityApprovedImage === undefined) continue;
      withdrawn.set(image, image.identityApprovedImage);
      // Takes effect at once, before the draft is saved. A caller whose save fails must call
      // undo().
      delete image.identityApprovedImage;
    }
    // Counts versions, not approvals: a version that loses its own and its previous image's
    // approval adds two map entries but only 1 here.
    if (withdrawn.size > before) count++;
  }
  return {
    count,
    undo() {
      for (const [image, approval] of withdrawn) image.identityApprovedImage = approval;
    },
  };
}

export function characterReferenceInstruction(asset: StudioAsset): string {
  if (!isCharacterVariant(asset)) return '';
  // JSON.stringify quotes the user's version name and escapes line breaks, so the name stays one
  // marked piece of the instruction.
  return (
    `本版本造型／状态：${JSON.stringify(asset.versionName || '当前版本')}。服装和伤势以本版本变化及单项要求为准，基础图仅用于保持身份。\n` +
    '人物一致性约束：以所附基础角色图为身份参考，保持相同的脸型、五官比例、眼睛、鼻子、嘴型、年龄感、肤色与体型；' +
    '仅改变本版本要求的服装、妆发、伤势与状态。不得另造一张脸，不得把旧服装或旧伤势带入新版本；参考图中的其他人物不得成为主体。'
  );
}

/**
 * A missing id is fine, but an empty one is not. characterReference is called only because it
 * throws if the base doesn't fit; its result isn't needed.
 */
export function validateCharacterReference(draft: Catalog, asset: StudioAsset): void {
  const { identityReferenceId: id, identityApprovedImage: approved } = asset;
  if (id !== undefined) {
    if (!isText(id, 100) || !id || asset.kind !== 'character') throw new Failure('人物基础参考编号无效');
    characterReference(draft, asset);
  }
  if (approved !== undefined && !isText(approved, 12_001_000)) throw new Failure('人物一致性确认无效');
}

/** Whether the parts of a staged image's key belong to this asset of this draft. */
export const keyPartsMatch = (parts: unknown, scope: StudioImageScope, assetId: string): boolean =>
  Array.isArray(parts) && [scope.owner, scope.projectId, scope.documentId, assetId].every((part, at) => parts[at] === part);

/**
 * The storage, the job results and the library are passed in as functions, so only the source that
 * is really used gets read.
 */
interface ReferenceReading {
  draft: Catalog;
  asset: StudioAsset;
  scope: StudioImageScope;
  staged(key: string): Promise<Blob | undefined>;
  result(asset: StudioAsset): StudioImageResult | undefined;
  library(): Promise<LibraryAsset[]>;
  file(media: Pick<LibraryAsset, 'projectId' | 'name' | 'mimeType' | 'dataUrl'>): Promise<Blob>;
  guard(): void;
}

interface BaseImage {
  base: StudioAsset;
  blob: Blob;
  sourceKey: string;
}

/** Reads the original file of the base image, not a preview. */
export async function readCharacterReference(reading: ReferenceReading): Promise<BaseImage | undefined> {
  const base = characterReference(reading.draft, reading.asset);
  if (!base) return undefined;
  const { blob, sourceKey } = await readSource(base, reading);
  // The user may have changed account or project during the reading, so the scope is checked
  // before the file is used.
  reading.guard();
  // Also catches a file that is no longer there (undefined) and an empty one.
  if (!blob?.size || !REFERENCE_TYPES.includes(blob.type)) throw new Failure('基础角色图需为 PNG、JPG 或 WebP 原图');
  return { base, blob, sourceKey };
}

async function readSource(base: StudioAsset, reading: ReferenceReading): Promise<{ blob?: Blob; sourceKey: string }> {
  const { scope } = reading;
  const { projectId } = scope;
  if (base.stagedImageKey) {
    let parts: unknown;
    try {
      parts = JSON.parse(base.stagedImageKey);
    } catch {
      throw new Failure('基础角色图的本地记录无效');
    }
    // The key is a JSON array, and its parts are compared by position. A draft that names another
    // project's file is refused before the file is read.
    if (!keyPartsMatch(parts, scope, base.id)) throw new Failure('基础角色图不属于当前项目');
    return { blob: await reading.staged(base.stagedImageKey), sourceKey: `staged:${base.stagedImageKey}` };
  }
  if (base.libraryId) {
    const item = (await reading.library()).find(item => item.id === base.libraryId && usable(item, { projectId, type: 'image' }));
    if (!item) throw new Failure(`基础角色图不可用，请打开「${base.name}」重新关联原图`);
    // updatedAt is part of the source key, so an item that was updated under the same id counts as
    // a different source.
    return { blob: await reading.file(item), sourceKey: `library:${JSON.stringify([item.id, item['updatedAt'], item.dataUrl])}` };
  }
  const result = reading.result(base);
  if (!isFinished(result)) throw new Failure(`请先完成「${base.name}」的基础角色图，再生成换装／受伤版本`);
  // The picture exists, but its file should be on this device and isn't yet, so the user has to
  // wait or retry the saving.
  if (result.localPreferred && !result.localSaved) throw new Failure('基础角色图尚未保存到本机，请等待保存完成或重试原图保存');
  const blob = await reading.file({ projectId, name: base.name, mimeType: 'image/png', dataUrl: result.dataUrl });
  return { blob, sourceKey: imageIdentity(base, result) };
}
