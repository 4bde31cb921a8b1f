/**
 * Writes a project to the disk: its folder, the marker file that identifies the folder, its script as files, and its entry in the
 * catalog. If a step fails, its error names the folder concerned, so that the user knows where to look.
 */
import { randomUUID } from 'node:crypto';
import { lstat, readdir, readFile, rm, rmdir, unlink } from 'node:fs/promises';
import { join } from 'node:path';
import { userMessageOf } from '../road/user-message.ts';
import { objectOf, own, stringOf } from '../rules/records.ts';
import { lineFeeds } from '../rules/text.ts';
import { tries } from '../rules/waits.ts';
import { CATEGORIES } from './asset.ts';
import type { MediaLibrary } from './media-library.ts';
import type { ProjectMarker } from './project-folders.ts';
import { MARKER_NAME } from './project-places.ts';
import type { LocalProject, ProjectDocumentRecord } from './projects.ts';
import { addName } from './rename.ts';
import { isMissing, recordText } from '../disk/record-file.ts';
import { atomicJson, atomicText, type CatalogProject } from './storage.ts';

/** True for steps in the account's records: if one fails, another folder for the project doesn't help. */
const IS_ACCOUNT_STAGE = {
  project_records_read: true,
  asset_index_read: true,
  account_write_check: true,
  project_folders: false,
  project_files_write: false,
  asset_index_write: true,
  project_records_write: true,
} as const;

export type StorageStage = keyof typeof IS_ACCOUNT_STAGE;

interface LocalFailure {
  stage: StorageStage;
  folder: string;
  /** An error code such as ENOSPC, or empty. */
  code: string;
}

const LOCKED_CODES = ['EACCES', 'EPERM', 'EBUSY'];
const codeOf = (error: unknown): string => stringOf((error as NodeJS.ErrnoException | null | undefined)?.code);
const failureOf = (error: unknown) => (error as { localFailure?: LocalFailure } | null | undefined)?.localFailure;

/**
 * Runs one step. If access is denied, the step is tried again, because another program may have a file open. With `retry` false
 * it runs only once.
 */
export async function storageStep<T>(
  library: MediaLibrary,
  owner: string,
  stage: StorageStage,
  folder: string,
  action: () => Promise<T>,
  retry = true,
): Promise<T> {
  const again = (error: unknown) => LOCKED_CODES.includes(codeOf(error));
  return tries({ count: retry ? 3 : 1, pauseMs: n => (n === 1 ? 120 : 300), again }, async () => {
    library.assertOwner(owner);
    try {
      return await action();
    } catch (error) {
      // The innermost step knows best where it failed.
      if (error instanceof Error && !failureOf(error)) {
        const code = codeOf(error);
        const localFailure: LocalFailure = { stage, folder, code: /^[A-Z][A-Z0-9_]{1,40}$/.test(code) ? code : '' };
        Object.assign(error, { localFailure });
      }
      throw error;
    }
  });
}

/** Returns the message for the user, and the details that the page shows below it. */
export function describeFailure(error: unknown): { message: string; localFailure?: LocalFailure } {
  const localFailure = failureOf(error);
  const stage = localFailure?.stage ?? 'project_files_write';
  const account = IS_ACCOUNT_STAGE[stage];
  const code = codeOf(error);
  const text = () => {
    if ([...LOCKED_CODES, 'EROFS'].includes(code)) {
      const target = account ? '账号记录目录' : '项目目录';
      const reason = code === 'EROFS' ? '只读' : code === 'EBUSY' ? '文件被占用' : '访问被拒绝或文件被占用';
      const advice = account
        ? '请检查下方目录的访问权限或文件占用；更换项目目录不能解决账号记录问题。'
        : '请检查目录权限或文件占用，也可重新选择项目保存位置。';
      return `${target}${stage.endsWith('_read') ? '无法读取' : '无法写入'}（${reason}）。${advice}`;
    }
    if (code === 'ENOTDIR') return `${account ? '账号记录位置' : '项目保存位置'}不是文件夹，请检查下方路径。`;
    if (code === 'ENOSPC') return `${account ? '账号记录所在磁盘' : '项目所在磁盘'}空间不足，请释放空间后重试。`;
    return userMessageOf(error, String(error));
  };
  return { message: text(), localFailure };
}

/** Checks that the account's records can be written. Otherwise a project's folder would be made for nothing. */
export function checkAccountWrite(library: MediaLibrary, owner: string): Promise<void> {
  const folder = library.accountRoot(owner);
  return storageStep(library, owner, 'account_write_check', folder, async () => {
    await library.assertOrdinaryPath(folder);
    const probe = join(folder, `.project-write-${randomUUID()}.tmp`);
    try {
      await atomicText(probe, 'project write check');
    } finally {
      await rm(probe, { force: true }).catch(() => {});
    }
  });
}

/** Removes the folder of a project whose creation failed, unless anything in it could be the user's. Ignores errors. */
export async function discardEmptyCreation(
  library: MediaLibrary,
  owner: string,
  folder: string,
  marker: ProjectMarker,
): Promise<void> {
  const file = join(folder, MARKER_NAME);
  const unchanged = async () => (await lstat(file)).isFile() && (await readFile(file, 'utf8')) === recordText(marker);
  const isEmptyFolder = async (path: string) => (await lstat(path)).isDirectory() && !(await readdir(path)).length;
  try {
    library.assertOwner(owner);
    await library.assertOrdinaryPath(folder);
    const ours: readonly string[] = [...CATEGORIES, MARKER_NAME];
    if (!(await readdir(folder)).every(name => ours.includes(name)) || !(await unchanged())) return;
    const inner = CATEGORIES.map(category => join(folder, category));
    for (const path of inner) if (!(await isEmptyFolder(path))) return;
    for (const path of inner) await rmdir(path);
    library.assertOwner(owner);
    if (!(await unchanged())) return;
    await unlink(file);
    await rmdir(folder);
  } catch {
    // What is left is harmless.
  }
}

/**
 * Returns the file's text, or undefined if there is no such file. Returns null if the file can't be read, for example because
 * another program has it open or its cloud drive can't be reached.
 */
const textOf = (file: string): Promise<string | null | undefined> =>
  readFile(file, 'utf8').catch(error => (isMissing(error) ? undefined : null));

/** Autosaves come often and change little, so a file that already has this text isn't written again. */
async function writeIfChanged(file: string, text: string): Promise<void> {
  const current = await readFile(file, 'utf8').catch(() => undefined);
  if (current !== text) await atomicText(file, text);
}

/** Keeps the file's content under a second name with a number. Does nothing if such a file already has the same content. */
async function keepNumberedCopy(file: string): Promise<void> {
  const content = await readFile(file);
  for (let n = 1; ; n++) {
    const kept = file.replace(/(?=\.txt$)/, ` (${n})`);
    try {
      return await addName(file, kept);
    } catch (error) {
      if (codeOf(error) !== 'EEXIST') throw error;
      if ((await readFile(kept).catch(() => null))?.equals(content)) return;
    }
  }
}

/** Some editors add a byte-order mark and change the line ends, even when the user changed nothing. */
const plain = (text: string): string => lineFeeds(text.replace(/^\uFEFF/, ''));

interface Script {
  text?: unknown;
  /** The draft's id and the number of its version. Only drafts that a page has written have them. */
  id?: unknown;
  draftRevision?: unknown;
}

function recordIn(text: string | undefined): Partial<ProjectDocumentRecord> {
  try {
    return objectOf(JSON.parse(text ?? ''));
  } catch {
    return {};
  }
}

/** Whether `next` is the same draft in the same or a later version. False for an old copy of the draft from a backup. */
const isContinuedBy = (written: Script, next: Script): boolean =>
  written.id === next.id && !(Number(written.draftRevision) > Number(next.draftRevision));

/**
 * Writes the script as two files: the text, which the user may edit, and the whole draft. `last` is the draft before this change.
 *
 * The text file is replaced only when the draft has changed. The old text stays in a numbered file if the user has edited it, if it
 * belongs to another draft, or if this folder is another version of the project, such as an older one that the user has kept. Its
 * draft is then older than `last` or newer than `draft`.
 */
async function writeScript(
  textFile: string,
  draftFile: string,
  draft: ProjectDocumentRecord,
  last: ProjectDocumentRecord | undefined,
): Promise<void> {
  const script: Script = objectOf(draft.value);
  const [found, before] = [await textOf(textFile), (await textOf(draftFile)) ?? undefined];
  const inFolder = recordIn(before);
  const revision = Number(inFolder.revision);
  const isOtherVersion = revision < (last?.revision ?? 0) || revision > draft.revision;
  // Don't replace a file that can't be read, but let the project open. The next change or opening tries again. When the script is
  // cleared, its files stay until there is a new script.
  if (found === null || !script.text || typeof script.text !== 'string') {
    // Raise the number of the revision. Otherwise this folder would look like an older version at the next change.
    if (!isOtherVersion && revision < draft.revision)
      await atomicText(draftFile, recordText({ ...inFolder, revision: draft.revision })).catch(() => {});
    return;
  }
  const { text } = script;
  const record = recordText(draft);
  if (found === undefined) await atomicText(textFile, text);
  else if (before !== record && plain(found) !== plain(text)) {
    const written: Script = objectOf(inFolder.value);
    const isUntouched = typeof written.text === 'string' && plain(found) === plain(written.text);
    if (found.trim() && !(isUntouched && !isOtherVersion && isContinuedBy(written, script))) await keepNumberedCopy(textFile);
    await atomicText(textFile, text);
  }
  // Written last, because it records what the program wrote into the text file.
  if (before !== record) await atomicText(draftFile, record);
}

/**
 * Writes the project's folder, files and catalog entry. Call this inside the write queue, and write the project records only
 * afterwards. Otherwise a project without a folder could be listed. `last` is the draft that these records still contain.
 */
export async function writeProject(
  library: MediaLibrary,
  owner: string,
  project: LocalProject,
  draft: ProjectDocumentRecord | undefined,
  last: ProjectDocumentRecord | undefined,
  parent?: string,
): Promise<void> {
  const step = <T>(stage: StorageStage, folder: string, action: () => Promise<T>, retry?: boolean) =>
    storageStep(library, owner, stage, folder, action, retry);
  const account = library.accountRoot(owner);
  const catalog = await step('asset_index_read', account, () => library.catalog(owner));
  const known = own(catalog.projects, project.id);
  const before = JSON.stringify(known);
  if (!known) await checkAccountWrite(library, owner);

  let marker: ProjectMarker | undefined;
  const writeMarker = async (file: string, next: ProjectMarker) => {
    await step('project_files_write', next.root ?? account, () => atomicJson(file, next));
    marker = next;
  };
  const make = () =>
    library.ensureProjectFolders(owner, catalog, project.id, project.name, { ...(parent && { parent }), writeMarker });
  const entry: CatalogProject = await step('project_folders', known?.root ?? parent ?? account, make, false);
  const folder = entry.root ?? (await library.resolve(owner, entry.folder));
  project.localFolder = folder;
  try {
    await step('project_files_write', folder, async () => {
      const inScripts = (name: string) => library.resolveProject(owner, entry, join('剧本', name));
      if (draft) await writeScript(await inScripts('剧本.txt'), await inScripts('剧本草稿.json'), draft, last);
      const whole = { ...entry, owner, projectKind: project.projectKind ?? 'studio' };
      await writeIfChanged(await library.resolveProject(owner, entry, MARKER_NAME), recordText(whole));
      marker = whole;
    });
    if (JSON.stringify(entry) !== before) await step('asset_index_write', account, () => library.writeCatalog(owner, catalog));
  } catch (error) {
    if (!known && marker) await discardEmptyCreation(library, owner, folder, marker);
    throw error;
  }
}
