// Writes a project's backup and all its media into one file, and restores the project from such a file.
// No screen uses this module. Only tests and other unused modules import it.
import { fromBase64 } from '../../../../rules/bytes.ts';
import { videoVersions } from '../../../../rules/workflow/video-outputs.ts';
import type { LibraryAsset } from '../../contracts/projects.ts';
import { exportProjectAudio, isVersionedContent } from '../../media/continuity-media.ts';
import type { PackageMetadata } from '../package-cache.ts';
import { captureProject, demand, episodeIds, type ProjectBackup, type WorkflowProjectManager } from './backup.ts';
import { openEditors, packagedEditor, packEditor } from './editors.ts';
import { encodeProjectPackage, type Progress } from './package-file.ts';
import { assetEntry, MEDIA_TYPE, PICTURE_ADDRESS, validatePackageMedia } from './package-media.ts';
import { restoreProject } from './restore.ts';

/**
 * Three minutes for a single asset, as each fetch gets its own signal.
 */
const READ_MS = 180_000;

/** Returns the saved videos of all queues, including the earlier versions of each shot. */
const videosOfQueues = ({ runs, projectId }: ProjectBackup): LibraryAsset[] =>
  runs
    .flatMap(({ run }) => run?.jobs.flatMap(job => [job, ...videoVersions(run, job)]) ?? [])
    .flatMap(({ saved }) => (saved ? [{ ...saved, projectId, kind: 'video' }] : []));

async function readAsset({ name, dataUrl = '' }: LibraryAsset, progress: Progress): Promise<Blob> {
  // An address that isn't an embedded picture gives null, and the empty list leaves both parts
  // undefined. A match has a payload that isn't empty, so `base64` alone tells the cases apart.
  const [, type, base64] = PICTURE_ADDRESS.exec(dataUrl) ?? [];
  demand(base64 || isVersionedContent(dataUrl), `素材地址无效：${name}`);
  progress(`收集项目素材：${name}`);
  if (base64) return new Blob([fromBase64(base64)], { type });
  const reply = await fetch(dataUrl, { credentials: 'same-origin', signal: AbortSignal.timeout(READ_MS) });
  demand(reply.ok, `素材无法读取：${name}（${reply.status}），项目包未导出`);
  const file = await reply.blob();
  // A successful reply can still carry something else, such as JSON or a web page, which must not
  // be packed as media.
  demand(MEDIA_TYPE.test(file.type), `素材不是有效媒体：${name}`);
  return file;
}

/** `assets` are the project's library assets. */
export async function capturePackage(
  manager: WorkflowProjectManager,
  assets: readonly LibraryAsset[],
  progress: Progress = () => {},
): Promise<Blob> {
  const backup = await captureProject(manager);
  const { owner, projectId } = backup;
  const metadata: Required<PackageMetadata> = { assets: [], audio: [], editors: [] };
  const files: Record<string, Blob> = {};

  // The first asset with a given id and version wins. Library assets come before the videos of the
  // queues, so a video that is also in the library is read once and keeps its library record.
  const packed = new Set<string>();
  for (const asset of [...assets, ...videosOfQueues(backup)]) {
    // Asked again for each asset, because reading the previous one may have taken minutes.
    manager.guard();
    demand(asset.id && asset.projectId === projectId, '素材归属无效');
    const name = assetEntry(asset.id, asset.version);
    if (packed.has(name)) continue;
    packed.add(name);
    if (asset.kind !== 'prompt') files[name] = await readAsset(asset, progress);
    // A prompt gets no name, as checkAsset refuses a prompt that has one.
    metadata.assets.push(asset.kind === 'prompt' ? { asset } : { name, asset });
  }

  for (const { id, blob } of await exportProjectAudio(owner, projectId)) {
    files[`audio/${id}`] = blob;
    metadata.audio.push({ name: `audio/${id}`, id });
  }

  const open = await openEditors(owner, projectId);
  for (const episodeId of episodeIds(backup.series)) {
    // An open editor takes precedence over the edit kept from an earlier package. An episode with
    // neither is left out.
    const snapshot = open.get(episodeId) ?? (await packagedEditor(owner, projectId, episodeId));
    if (snapshot) metadata.editors.push(packEditor(snapshot, files));
  }

  const documentsOf = ({ entries, runs }: ProjectBackup) => JSON.stringify([entries, runs]);
  // The backup was captured before the media were read. A second capture must give the same
  // entries and runs, or the file could combine documents with media of another moment.
  demand(documentsOf(await captureProject(manager)) === documentsOf(backup), '打包期间项目发生变化，请停止编辑后重试');
  // The same check runs before a restore, so a media problem shows up now and not when the package
  // is needed.
  validatePackageMedia({ backup, metadata, files }, owner, projectId);
  const media = Object.entries(files).map(([name, blob]) => ({ name, blob }));
  return encodeProjectPackage(backup, media, metadata, progress);
}

export async function restorePackage(value: unknown, manager: WorkflowProjectManager): Promise<void> {
  manager.guard();
  const { owner } = manager;
  const { id: project } = manager.project;
  const { backup, metadata, files } = validatePackageMedia(value, owner, project);
  // The media are handed over, not stored here. restoreProject replaces them under its locks and
  // after its journal is written, so that an interrupted restore can put the old ones back.
  await restoreProject(backup, manager, { metadata, files });
}
