// Without the desktop program, the page itself writes videos into a folder that the user has chosen. The page remembers this
// folder.
import { databases, recordKeys } from '../../../rules/databases.ts';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { freeName } from '../../../rules/file-names.ts';
import { objectOf, stringOf } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { database } from '../../kit/database.ts';
import { storageGet, storageSet } from '../storage.ts';
import { grantedFolder } from './granted-folder.ts';

type Access = { mode: 'readwrite' };

/** Only some browsers have these two functions. */
export interface GrantedDirectory extends FileSystemDirectoryHandle {
  /**
   * Both methods are optional, and `ensureDirectoryPermission` decides what their absence means.
   */
  queryPermission?(access: Access): Promise<PermissionState>;
  requestPermission?(access: Access): Promise<PermissionState>;
}
interface DirectoryPicker {
  showDirectoryPicker?(options: Access & { id: string; startIn: string }): Promise<GrantedDirectory>;
}

const WRITING: Access = { mode: 'readwrite' };
const handles = () => database<{ handles: GrantedDirectory }>(databases.downloadHandles);
const picker = () => globalThis as DirectoryPicker;

export const hasDirectoryPicker = (): boolean => typeof picker().showDirectoryPicker === 'function';

/** Returns null if no folder is stored, or if it can't be read. */
export async function storedDownloadDirectoryHandle(): Promise<GrantedDirectory | null> {
  // A failing database counts the same as no stored folder: the user can simply choose one again.
  try {
    return (await handles().run(['handles'], 'readonly', tx => tx.get('handles', recordKeys.downloadHandle))) ?? null;
  } catch {
    return null;
  }
}

/**
 * The handle itself goes into IndexedDB, which can hold such objects. Its name is stored
 * separately, and only after the handle, so that a name isn't remembered for a folder that
 * couldn't be kept.
 */
async function storeDirectory(directory: GrantedDirectory): Promise<void> {
  if (!globalThis.indexedDB) throw new Failure('当前浏览器不支持保存文件夹授权');
  try {
    await handles().run(['handles'], 'readwrite', tx => tx.put('handles', directory, recordKeys.downloadHandle));
  } catch (cause) {
    throw new Failure('文件夹授权保存失败', { cause });
  }
  storageSet(storedKeys.selectedDownloadDir, directory.name || '已授权文件夹');
}

/**
 * The handle in memory wins. The stored name is used when there is no handle, or when its name is
 * empty.
 */
export const grantedDirectoryName = (): string => grantedFolder.directory?.name || storageGet(storedKeys.selectedDownloadDir);

/**
 * With `request`, the browser may ask the user, which it generally allows only shortly after a
 * click. Otherwise the present state is just read. No directory gives false. If the browser can't
 * be queried, the answer is true, and a missing permission shows up when writing.
 */
export async function ensureDirectoryPermission(directory: GrantedDirectory | null, request: boolean): Promise<boolean> {
  if (!directory) return false;
  if (request && directory.requestPermission) return (await directory.requestPermission(WRITING)) === 'granted';
  return directory.queryPermission ? (await directory.queryPermission(WRITING)) === 'granted' : true;
}

/** Returns null if the browser has no folder picker. */
export async function pickDirectory(): Promise<GrantedDirectory | null> {
  const directory = await picker().showDirectoryPicker?.({ ...WRITING, id: 'rozudovu-video-downloads', startIn: 'downloads' });
  if (!directory) return null;
  // Only a query, since the picker was already opened for writing and a second question would be
  // needless.
  if (!(await ensureDirectoryPermission(directory, false))) throw new Failure('未获得文件夹写入授权');
  // Stored before it is shared: if storing throws, `grantedFolder` keeps the previous folder.
  await storeDirectory(directory);
  grantedFolder.directory = directory;
  return directory;
}

const nameOf = (error: unknown): string => stringOf(objectOf(error).name);

export const isPickerClosed = (error: unknown): boolean => nameOf(error) === 'AbortError';

/**
 * Tells a folder that the browser refuses from other failures, by the error's name or else by its
 * message. `downloadSelectedTasksToDirectory` then turns to the default download folder instead of
 * giving up.
 */
export const isProtectedDirectoryError = (error: unknown): boolean =>
  ['SecurityError', 'NotAllowedError', 'NoModificationAllowedError'].includes(nameOf(error)) ||
  /system|sensitive|protected|not allowed|permission|权限|系统文件/i.test(messageOf(error));

export function uniqueFileNameInDirectory(directory: GrantedDirectory, name: string): Promise<string> {
  // Without `create`, looking up a missing file rejects, and that makes the name free. If a.mp4
  // and a(1).mp4 exist, a.mp4 becomes a(2).mp4.
  const exists = (candidate: string) =>
    directory.getFileHandle(candidate).then(
      () => true,
      () => false,
    );
  return freeName(name, exists, 'a(1).x');
}

/** Returns the file name that was used. If writing fails, the incomplete file is removed. */
export async function writeBlobToDirectory(directory: GrantedDirectory, filename: string, bytes: Blob): Promise<string> {
  const name = await uniqueFileNameInDirectory(directory, filename);
  // This creates an empty file at once, which is why a failure further down has to remove it.
  const file = await directory.getFileHandle(name, { create: true });
  let writer: FileSystemWritableFileStream | undefined;
  try {
    writer = await file.createWritable();
    await writer.write(bytes);
    // The written bytes reach the file itself only on closing, so the name is returned after that.
    await writer.close();
    return name;
  } catch (error) {
    // The writer is undefined if `createWritable` failed. Errors while tidying up are swallowed,
    // so that the caller gets the error that caused them.
    await writer?.abort().catch(() => undefined);
    await directory.removeEntry(name).catch(() => undefined);
    throw error;
  }
}
