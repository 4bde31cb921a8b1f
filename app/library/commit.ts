/**
 * The last step of a save: gives a new file its final name and writes the asset into the catalog. It runs inside the write queue,
 * so it has to be short: the media has been fetched and checked before.
 */
import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isLibraryKind, type LibraryKind } from '../rules/asset-kinds.ts';
import { Failure } from '../rules/failure.ts';
import { objectOf, own, setOwn, stringOf } from '../rules/records.ts';
import { type SkillPackage, updatePackageContent, validateSkillPackage } from '../rules/skill-package.ts';
import { type AssetVersion, type Catalog, inLibrary, isSkillText, type LibraryAsset, type MediaCategory } from './asset.ts';
import { storedFile } from './content.ts';
import type { AssetInput, KnownProject, MediaLibrary, SavedAsset } from './media-library.ts';
import { ensureProjectFolders, projectKey, writeProjectMarker } from './project-folders.ts';
import { hashFile } from './proved-file.ts';
import { pageAsset, wholePackage } from './skill-files.ts';
import { recordText, replaceFile, syncFolder } from '../disk/record-file.ts';
import { type CatalogProject, exists, jsonFile, key, safeName, validId } from './storage.ts';

/** A complete and checked file, under a temporary name in the folder where it will stay. */
interface StagedFile {
  owner: string;
  projectId: string;
  category: MediaCategory;
  file: string;
  size: number;
  mimeType: string;
  ext: string;
  contentHash: string;
  /**
   * The task of a generated video, or the original's task if the video was upscaled. Such a video is saved even if its project
   * was removed after the order.
   */
  sourceTaskId?: string;
}

/** Options that only the main process may set, never a page. */
export interface CommitOptions {
  /** Stop if new media is needed, and return where to put it. */
  prepare?: true;
  /** The project, if the catalog doesn't have it yet. Looked up before entering the write queue: the cloud may be slow. */
  projectHint?: KnownProject;
  staged?: StagedFile;
}

export interface Prepared {
  prepared: true;
  project: CatalogProject;
  kind: LibraryKind;
  /** The library's root when the place for the media was chosen. */
  root: string;
}

const refused = (message: string, status = 400) => new Failure(message, { status });
const isDataUrl = (value: unknown): boolean => typeof value === 'string' && value.startsWith('data:');
const duplicateAnswer = async (library: MediaLibrary, owner: string, asset: LibraryAsset): Promise<SavedAsset> => ({
  ok: true,
  asset: await pageAsset(library, owner, asset),
  duplicate: true,
});

/** True if a page repeats an edit that is already saved, because it never got the reply. It then still has the old version. */
async function isReplay(library: MediaLibrary, owner: string, input: AssetInput, stored: LibraryAsset): Promise<boolean> {
  if (Number(input.version) !== stored.version - 1 || input.dataUrl) return false;
  const same = (['kind', 'prompt', 'projectId', 'favorite', 'originalName'] as const).every(
    field => input[field] === undefined || input[field] === stored[field],
  );
  const sameName = input.name === undefined || stringOf(input.name).trim() === stored.name;
  if (!same || !sameName || input.skillPackage === undefined) return same && sameName;
  const whole = await wholePackage(library, owner, stored.skillPackage);
  return JSON.stringify(input.skillPackage ?? null) === JSON.stringify(whole ?? null);
}

/** Returns the reply for an asset that is already stored. `inLibrary` adds it to the library if its file is complete. */
async function answerStored(library: MediaLibrary, owner: string, catalog: Catalog, asset: LibraryAsset, input: AssetInput) {
  if (input.inLibrary === true && !inLibrary(asset)) {
    if (asset.kind !== 'prompt') await storedFile(library, owner, asset, asset.version, catalog);
    const kept: LibraryAsset = { ...asset, inLibrary: true, reviewState: 'kept' };
    setOwn(catalog.assets, asset.id, kept);
    await library.writeCatalog(owner, catalog);
    return duplicateAnswer(library, owner, kept);
  }
  return duplicateAnswer(library, owner, asset);
}

interface Described {
  kind: LibraryKind;
  name: string;
  prompt: string;
  skillPackage: SkillPackage | null;
}

async function describe(
  library: MediaLibrary,
  owner: string,
  id: string,
  input: AssetInput,
  previous: LibraryAsset | undefined,
): Promise<Described> {
  const kind = input.kind ?? previous?.kind ?? 'reference';
  if (!isLibraryKind(kind)) throw refused('素材类型无效');
  const name = stringOf(input.name ?? previous?.name).trim();
  const prompt = stringOf(input.prompt ?? previous?.prompt);
  const skill = isSkillText(kind, id);
  if (!name || name.length > 160 || (!skill && prompt.length > 30_000)) throw refused('素材名称或提示词长度无效');
  if (!skill) {
    if (input.skillPackage) throw refused('文件包只能保存为 Skill 或模板');
    return { kind, name, prompt, skillPackage: null };
  }
  if (!prompt.trim() || prompt.includes('\0')) throw refused('正文为空或不是有效文本');
  const brought =
    input.skillPackage === undefined
      ? updatePackageContent(await wholePackage(library, owner, previous?.skillPackage), prompt)
      : input.skillPackage;
  return { kind, name, prompt, skillPackage: validateSkillPackage(brought, prompt) };
}

/** Returns the project's name. Fails for a removed project, unless the file is a video that was ordered before the removal. */
async function projectName(library: MediaLibrary, owner: string, catalog: Catalog, projectId: string, options: CommitOptions) {
  const entry = own(catalog.projects, projectKey(projectId));
  if (!projectId) return entry?.name ?? '未分类素材';
  if (!validId(projectId)) throw refused('项目编号无效');
  let project = await library.getProject?.(owner, projectId);
  const { staged } = options;
  if (!project && staged?.sourceTaskId && staged.owner === owner)
    project = await library.getResultProject?.(owner, projectId, staged.sourceTaskId);
  library.assertOwner(owner);
  if (!project) {
    const { removed } = objectOf(await jsonFile<unknown>(library.projectsPath(owner), {}));
    if (Array.isArray(removed) && removed.includes(projectId)) throw refused('项目已删除，请重新选择项目', 404);
  }
  const name = entry?.name ?? project?.name ?? options.projectHint?.name;
  if (name === undefined) throw refused('项目不存在或不属于当前账号', 404);
  return name;
}

type FileFields = Pick<AssetVersion, 'relative' | 'size' | 'mimeType' | 'contentHash' | 'storageProjectId'>;

/** Gives a staged file its final name. */
async function place(
  library: MediaLibrary,
  owner: string,
  project: CatalogProject,
  asset: { id: string; name: string; version: number; projectId: string },
  staged: StagedFile,
): Promise<{ path: string; fields: FileFields }> {
  if (staged.owner !== owner || staged.projectId !== asset.projectId) throw refused('保存目标已变化，请重试', 409);
  // If the program crashed before it wrote the catalog, the same file is already here. Take its name, so that there aren't two.
  const isFree = async (path: string) =>
    !(await exists(path)) || (await hashFile(path).catch(() => null))?.sha256 === staged.contentHash;
  let mark = staged.contentHash;
  let name: string;
  let path: string;
  do {
    name = `${safeName(asset.name)}-${key(asset.id)}-v${asset.version}-${mark.slice(0, 8)}${staged.ext}`;
    path = await library.resolveProject(owner, project, join(staged.category, name));
    mark = randomUUID();
  } while (!(await isFree(path)));
  library.assertOwner(owner);
  await replaceFile(staged.file, path);
  await syncFolder(dirname(path));
  const relative = join(project.folder, staged.category, name);
  const { size, mimeType, contentHash } = staged;
  return { path, fields: { relative, size, mimeType, contentHash, storageProjectId: projectKey(asset.projectId) } };
}

function reviewFields(input: AssetInput, previous: LibraryAsset | undefined, finished: boolean) {
  const kept = input.inLibrary === true;
  const reviewState = kept
    ? 'kept'
    : (previous?.reviewState ?? (input.reviewState === 'pending' || finished ? 'pending' : 'kept'));
  const member = kept || (previous?.inLibrary ?? (input.inLibrary !== false && reviewState !== 'pending'));
  return { reviewState, inLibrary: member } as const;
}

/** Saves an asset, or prepares a place for its media. Call this only inside the write queue. */
export async function save(
  library: MediaLibrary,
  owner: string,
  input: AssetInput,
  old: LibraryAsset | null | undefined,
  options: CommitOptions = {},
): Promise<SavedAsset | Prepared> {
  library.assertOwner(owner);
  const catalog = await library.catalog(owner);
  const id = old?.id || input.id || randomUUID();
  if (!validId(id)) throw refused('素材编号无效');
  if (catalog.removed?.includes(id)) throw refused('此素材已从本地素材库移除，请重新导入后使用', 410);
  const stored = own(catalog.assets, id);
  if (!old && stored) return answerStored(library, owner, catalog, stored, input);
  const previous = stored ?? old ?? undefined;
  if (previous && Number(input.version) !== previous.version) {
    if (await isReplay(library, owner, input, previous)) return duplicateAnswer(library, owner, previous);
    throw refused('素材已更新，请刷新后重试', 409);
  }

  const { kind, name, prompt, skillPackage } = await describe(library, owner, id, input, previous);
  const projectId = stringOf(input.projectId ?? previous?.projectId);
  const known = recordText(own(catalog.projects, projectKey(projectId)) ?? null);
  const called = await projectName(library, owner, catalog, projectId, options);
  const project = await ensureProjectFolders(library, owner, catalog, projectId, called);

  const media = isDataUrl(input.dataUrl) || !previous || input.replaceMedia === true;
  if (options.prepare && kind !== 'prompt' && media) {
    if (recordText(project) !== known) await library.writeCatalog(owner, catalog);
    return { prepared: true, project, kind, root: library.root };
  }

  const version = (previous?.version ?? (Number(input._cloudVersion) || 0)) + 1;
  const placed = options.staged && (await place(library, owner, project, { id, name, version, projectId }, options.staged));
  try {
    const file: FileFields = placed?.fields ?? {
      relative: previous?.relative ?? '',
      size: previous?.size ?? 0,
      mimeType: previous?.mimeType ?? '',
      contentHash: previous?.contentHash ?? '',
      storageProjectId: previous?.storageProjectId,
    };
    if (kind !== 'prompt' && !file.relative) throw refused('没有可保存的文件');
    if (previous && !inLibrary(previous) && input.inLibrary === true && kind !== 'prompt' && !placed)
      await storedFile(library, owner, previous, previous.version, catalog);

    const now = new Date().toISOString();
    const taskId = stringOf(input.taskId ?? previous?.taskId);
    const { storageProjectId, ...fileFields } = file;
    const record: AssetVersion = {
      id,
      name,
      kind,
      prompt,
      projectId,
      projectName: project.name,
      version,
      ...fileFields,
      cloudOriginal: Boolean(previous?.cloudOriginal || input._cloudVersion || input.cloudSaved === true),
      originalName: stringOf(input.originalName) || previous?.originalName || name,
      favorite: Boolean(input.favorite ?? previous?.favorite),
      sourceImageId: stringOf(input.sourceImageId ?? previous?.sourceImageId),
      sourceImageOwner: owner,
      taskId,
      createdAt: previous?.createdAt ?? now,
      updatedAt: now,
      ...(storageProjectId && { storageProjectId }),
      ...(skillPackage && { skillPackage }),
      ...(isSkillText(kind, id) &&
        previous?.skillNoteVersion && {
          skillNote: previous.skillNote,
          skillNoteVersion: previous.skillNoteVersion,
          skillNoteUpdatedAt: previous.skillNoteUpdatedAt,
        }),
      ...(previous?.numberedFile && !placed && { numberedFile: previous.numberedFile }),
      ...reviewFields(input, previous, kind === 'video' && taskId !== ''),
    };
    const asset: LibraryAsset = { ...record, versions: [...versionsOf(previous), record] };
    setOwn(catalog.assets, id, asset);
    library.assertOwner(owner);
    await writeProjectMarker(library, owner, project);
    await library.writeCatalog(owner, catalog);
    return { ok: true, asset: await pageAsset(library, owner, asset) };
  } catch (error) {
    // Without a record, nobody would ever find this file again.
    if (placed) await rm(placed.path, { force: true }).catch(() => {});
    if (options.staged?.sourceTaskId && error instanceof Error) Object.assign(error, { saveStage: 'record_result' });
    throw error;
  }
}

/** Every version so far. The oldest catalogs have no list of versions, only the asset itself. */
export function versionsOf(asset: LibraryAsset | undefined): AssetVersion[] {
  if (!asset) return [];
  if (asset.versions) return asset.versions;
  const { versions: _none, ...record } = asset;
  return [record];
}
