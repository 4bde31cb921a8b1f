// Checks what a package says about its media, before any of it is stored or shown.
// No screen uses this module. Only tests and other unused modules import it.
import { isLibraryKind } from '../../../../rules/asset-kinds.ts';
import { isId, isObject, type JsonObject, objectOf, own, stringOf } from '../../../../rules/records.ts';
import type { PackageMetadata } from '../package-cache.ts';
import { demand, itemsOf, type ProjectBackup, validateBackup } from './backup.ts';
import { SOUNDS } from './editors.ts';

export const MAX_ENTRIES = 20_000;
const MAX_CLIPS = 1000;
const LONGEST_ID = 120;
const LONGEST_PROMPT = 20_000;

export const MEDIA_TYPE = /^(?:image|video|audio)\//;
/**
 * The payload group needs at least one character, so an address with an empty payload doesn't
 * match. readAsset in package.ts takes the type and the payload from the two groups by position.
 */
export const PICTURE_ADDRESS = /^data:(image\/(?:png|jpeg|webp));base64,([A-Za-z0-9+/]+={0,2})$/;

export interface ProjectPackage {
  backup: ProjectBackup;
  metadata: PackageMetadata;
  /** Keyed by entry name. */
  files: Record<string, Blob>;
}

/**
 * Id hero with version 1 gives assets/hero-v1. capturePackage names its files with this function
 * and checkAsset compares against it, so a new format would make packages written earlier fail the
 * check.
 */
export const assetEntry = (id: unknown, version: unknown): string => `assets/${id}-v${version}`;

export function validatePackageMedia(value: unknown, owner: string, project: string): ProjectPackage {
  const { backup: given, metadata, files } = objectOf(value);
  const backup = validateBackup(given, owner, project);
  demand(isObject(metadata) && isObject(files), '项目包媒体资料无效');
  // A missing list counts as empty, so metadata of {} passes.
  const list = (items: unknown) => itemsOf(items ?? [], '项目包媒体目录无效', MAX_ENTRIES);
  // One set serves the three lists. The prefixes assets/, audio/, prompt: and episode: keep their
  // identities apart.
  const claimed = new Set<unknown>();
  const claim = (identity: unknown) => {
    demand(!claimed.has(identity), '项目包媒体编号重复');
    claimed.add(identity);
  };
  const checkFile = (name: unknown, folder: string, type?: RegExp) => {
    // A name that isn't text or lies outside the folder leads to an empty object. Its size is
    // undefined, which Number turns into NaN, and NaN > 0 is false. So such a name is refused just
    // like an empty file.
    const file = typeof name === 'string' && name.startsWith(`${folder}/`) ? objectOf(own(files, name)) : {};
    demand(Number(file.size) > 0 && (type?.test(stringOf(file.type)) ?? true), `项目包媒体引用无效：${name}`);
  };

  function checkAsset({ name, asset }: JsonObject): void {
    const { id, version, kind, projectId, dataUrl, prompt } = objectOf(asset);
    const isVersion = Number.isInteger(version) && Number(version) >= 1;
    demand(projectId === project && isId(id, LONGEST_ID) && isVersion && isLibraryKind(kind), '项目包素材归属或版本无效');
    if (kind === 'prompt') {
      demand(!name && !dataUrl && typeof prompt === 'string' && prompt.length <= LONGEST_PROMPT, '项目包提示词素材无效');
      claim(`prompt:${id}:${version}`);
      return;
    }
    demand(name === assetEntry(id, version), '项目包素材文件无效');
    const isOwnContent = dataUrl === `/api/library/assets/${id}/content?version=${version}`;
    demand(isOwnContent || PICTURE_ADDRESS.test(stringOf(dataUrl)), '项目包素材地址无效');
    claim(name);
    checkFile(name, 'assets', MEDIA_TYPE);
  }

  function checkAudio({ name, id }: JsonObject): void {
    demand(isId(id, LONGEST_ID) && name === `audio/${id}`, '项目包音频编号无效');
    claim(name);
    checkFile(name, 'audio', /^audio\//);
  }

  function checkEditor(editor: JsonObject): void {
    const invalid = '剪辑快照归属或文件无效';
    // A snapshot without an episode id needs a run entry whose id is the empty string.
    const episode = editor.episodeId ?? '';
    const isKnown = backup.runs.some(({ episodeId }) => episodeId === episode);
    demand(editor.owner === owner && editor.projectId === project && isKnown, invalid);
    const clips = itemsOf(editor.clips, invalid, MAX_CLIPS);
    const outputs = itemsOf(editor.outputs ?? [], invalid, MAX_CLIPS);
    claim(`episode:${episode}`);
    // Clip ids have to differ within one snapshot, but two episodes may use the same id.
    const ids = new Set<unknown>();
    for (const { id, fileEntry } of clips) {
      demand(id && !ids.has(id), '剪辑素材编号重复');
      ids.add(id);
      checkFile(fileEntry, 'editor', /^video\//);
    }
    for (const field of SOUNDS) if (editor[field]) checkFile(objectOf(editor[field]).fileEntry, 'editor', /^audio\//);
    for (const { blobEntry, srtEntry } of outputs) {
      checkFile(blobEntry, 'editor', /^video\//);
      // Subtitles are optional and get no type pattern, so their folder and size alone are
      // checked.
      if (srtEntry) checkFile(srtEntry, 'editor');
    }
  }

  list(metadata.assets).forEach(checkAsset);
  list(metadata.audio).forEach(checkAudio);
  list(metadata.editors).forEach(checkEditor);
  // This is the given object itself, not a copy, so a change made to it later isn't checked.
  return value as ProjectPackage;
}
