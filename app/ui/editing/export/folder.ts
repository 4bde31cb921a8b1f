// Writes into the folder that the user has picked. Nothing is overwritten, and unfinished files are removed.
import { Failure } from '../../../rules/failure.ts';
import { splitName } from '../../../rules/file-names.ts';
import { check, type MediaJob, wait } from '../../kit/media/clips/job.ts';

const MAX_NAMES = 1000;

declare global {
  interface Window {
    showDirectoryPicker?(options: { id: string; mode: 'readwrite'; startIn: string }): Promise<FileSystemDirectoryHandle>;
  }
}

export interface ExportFolder {
  handle: FileSystemDirectoryHandle;
  name: string;
  /** Removes the folder if nothing is in it. */
  removeIfEmpty(): Promise<void>;
}

/**
 * Rejects with an `AbortError` if the user closes the picker. The picker starts in the videos folder, because the browser refuses
 * some other folders, for example the desktop itself.
 */
export async function chooseOutputDirectory(): Promise<FileSystemDirectoryHandle> {
  if (!window.showDirectoryPicker) throw new Failure('此浏览器不支持选择文件夹直接保存，请使用桌面新版 Chrome 或 Edge。');
  return window.showDirectoryPicker({ id: 'rozudovu-editing-output', mode: 'readwrite', startIn: 'videos' });
}

/** Fails as soon as the job is cancelled. Otherwise the user couldn't cancel an export while a file operation hangs. */
function exportOperation<T>(operation: Promise<T>, job?: MediaJob): Promise<T> {
  if (!job) return operation;
  operation.catch(() => {});
  return wait<T>(job, null, ({ resolve, reject }) => operation.then(resolve, reject));
}

export async function newExportFolder(parent: FileSystemDirectoryHandle, job?: MediaJob): Promise<ExportFolder> {
  const name = `剪辑_${new Date().toISOString().replace(/[:.]/g, '-')}_${crypto.randomUUID().slice(0, 8)}`;
  const handle = await exportOperation(parent.getDirectoryHandle(name, { create: true }), job);
  return { handle, name, removeIfEmpty: () => parent.removeEntry(name).catch(() => {}) };
}

async function unusedName(folder: FileSystemDirectoryHandle, wanted: string, job?: MediaJob): Promise<string> {
  for (let count = 0; count < MAX_NAMES; count++) {
    const name = count ? splitName(wanted).join(` (${count})`) : wanted;
    try {
      await exportOperation(folder.getFileHandle(name), job);
    } catch (error) {
      if (error instanceof Error && error.name === 'NotFoundError') return name;
      throw error;
    }
  }
  throw new Failure('同名文件过多，请选择其他文件夹');
}

/** After a cancellation nobody waits for this function any more, but it still runs to its end and removes the unfinished file. */
async function writeNewFile(folder: FileSystemDirectoryHandle, name: string, data: Blob, job?: MediaJob) {
  const file = await folder.getFileHandle(name, { create: true });
  let stream: FileSystemWritableFileStream | undefined;
  try {
    stream = await file.createWritable();
    await exportOperation(stream.write(data), job);
    if (job) check(job);
    await stream.close();
    return file;
  } catch (error) {
    // Aborting discards what was written, but leaves the empty file under the video's name.
    await stream?.abort().catch(() => {});
    await folder.removeEntry(name).catch(() => {});
    throw error;
  }
}

export async function writeOutputFile(folder: FileSystemDirectoryHandle, wanted: string, data: Blob, job?: MediaJob) {
  const name = await unusedName(folder, wanted, job);
  return { file: await exportOperation(writeNewFile(folder, name, data, job), job), name };
}
