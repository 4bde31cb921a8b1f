/**
 * Files that the user downloads by hand. `app/shell` fetches them. This module chooses a folder and a free name for each file,
 * and waits until the download ends. A file counts as saved only if it is as long on the disk as what was received.
 */
import { rm, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { Failure } from '../../rules/failure.ts';
import {
  BROKEN_OFF,
  type DownloadEnd,
  type DownloadNotice,
  type DownloadPreferences,
  type DownloadStatus,
  SAVED_TO,
} from '../../rules/manual-downloads.ts';
import { serial } from '../../rules/queue.ts';
import type { Channels, DesktopApp, DesktopDownload, DesktopSession, NativeDialogs, ShellOperations } from '../../shell/types.ts';
import { openPreferences, reserve, safeFilename, validateFolder } from './preferences.ts';
import { type DownloadEntry, ManualDownloads } from './records.ts';

interface DownloadOptions {
  app: Pick<DesktopApp, 'folder'>;
  session: Pick<DesktopSession, 'onDownload'>;
  channels: Channels;
  dialogs: Pick<NativeDialogs, 'chooseFolder'>;
  operations: Pick<ShellOperations, 'openPath' | 'showInFolder'>;
  origin: string;
  getOwner(): string;
}

export interface DownloadService {
  info(): DownloadPreferences;
  /** Opens the download folder in the system's file manager. */
  open(): Promise<DownloadPreferences>;
  /** From now on a new download is cancelled at its start. */
  pauseForUpdate(): void;
  resumeAfterUpdate(): void;
  updateBusy(): boolean;
  /** How many downloads failed or were cancelled after they began to write. This number never goes down. */
  updateFailures(): number;
}

type Ended = Awaited<ReturnType<DesktopDownload['save']>>;

const isAddressList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.length <= 200 && value.every(url => typeof url === 'string' && url.length <= 16_000);

export async function registerDownloadPreferences(options: DownloadOptions): Promise<DownloadService> {
  const { app, channels, dialogs, operations, origin, getOwner } = options;
  const preferences = await openPreferences(join(app.folder('userData'), 'download-preferences.json'), app.folder('downloads'));
  const records = await ManualDownloads.open(join(app.folder('userData'), 'manual-downloads.json'), origin);
  const askInTurn = serial();
  let choosing = false;
  let paused = false;
  let running = 0;
  let failures = 0;

  const info = (): DownloadPreferences => ({ ...preferences.current });
  const push = (notice: string | DownloadNotice) => channels.push('desktop:download-notice', notice);
  const ask = (title: string) => dialogs.chooseFolder({ title, startIn: preferences.current.folder });
  const useFolder = async (folder: string) => preferences.set({ folder: await validateFolder(folder), askEveryTime: false });

  async function open(): Promise<DownloadPreferences> {
    const failed = await operations.openPath(preferences.current.folder).catch(() => 'failed');
    if (failed) throw new Failure('无法打开下载文件夹，请重新选择位置');
    return info();
  }

  /** One download of one account, from its start to its end. */
  function follow(download: DesktopDownload) {
    const owner = getOwner();
    const source = download.urlChain.find(address => records.keyOf(address)) ?? '';
    const url = source && records.keyOf(source);

    /** Records a state and tells the window. Without an account or a known address, nothing is recorded. */
    const report = async (entry: DownloadEntry, text = entry.message): Promise<DownloadEnd> => {
      const { state, message } = entry;
      if (!owner || !url) {
        if (text && state !== 'cancelled') push(text);
        return { state, message };
      }
      await records.set(owner, url, entry);
      const status = await records.status(owner, url);
      if (getOwner() !== owner) return { state, message };
      const notice: DownloadNotice = { ...status, owner };
      if (state === 'failed') push({ ...notice, state, savedState: status.state });
      else push(state === 'cancelled' ? { ...notice, silent: true } : notice);
      return { state, message };
    };

    /** Creates the empty file to save to and returns its path, or an empty text if the user chose no folder. */
    const target = async (): Promise<string> => {
      const name = download.suggestedName;
      if (source && new URL(source).searchParams.get('saveAs') === '1') {
        const folder = await askInTurn(() => ask('另存为：选择额外副本的文件夹'));
        return folder && reserve(folder, name);
      }
      const choose = async (): Promise<boolean> => {
        const folder = await ask('选择下载文件夹（以后默认保存到这里）');
        if (folder) await useFolder(folder);
        return Boolean(folder);
      };
      const place = async (again: boolean): Promise<string> => {
        const undecided = () => again || preferences.current.askEveryTime;
        // Check once more after the wait: by then, the user may have chosen a folder for another download.
        const decided = !undecided() || (await askInTurn(async () => !undecided() || choose()));
        return decided ? reserve(preferences.current.folder, name) : '';
      };
      return place(false).catch(() => place(true));
    };

    const end = async (path: string, ended: Ended): Promise<DownloadEnd> => {
      const filename = basename(path);
      const bytes = await stat(path).then(
        file => file.size,
        () => 0,
      );
      if (ended === 'completed' && bytes > 0 && bytes === download.receivedBytes)
        return report({ state: 'completed', filename, path, bytes, message: SAVED_TO + path });
      failures++;
      // Remove an empty file: nothing was saved to it. Keep an incomplete one: the user may still need it.
      if (ended !== 'completed' && !bytes) await rm(path, { force: true }).catch(() => {});
      if (ended === 'cancelled') return report({ state: 'cancelled', filename });
      const message = ended === 'completed' ? '文件保存校验失败，请重试下载。' : BROKEN_OFF;
      return report({ state: 'failed', filename, message });
    };

    return { report, target, end };
  }

  async function onDownload(download: DesktopDownload): Promise<DownloadEnd> {
    if (paused) {
      download.cancel();
      const message = '正在准备重启更新，下载尚未开始，请更新后重试。';
      push(message);
      return { state: 'failed', message };
    }
    running++;
    const { report, target, end } = follow(download);
    try {
      const path = await target();
      if (!path) {
        download.cancel();
        return await report({ state: 'cancelled', filename: safeFilename(download.suggestedName) });
      }
      const filename = basename(path);
      const ending = download.save(path).catch((): Ended => 'interrupted');
      await report({ state: 'downloading', filename, message: `正在下载：${filename}` }, `开始下载：${filename}`);
      return await end(path, await ending);
    } catch {
      download.cancel();
      const message = '无法保存到所选文件夹，请更改文件夹后重新下载。';
      return await report({ state: 'failed', filename: safeFilename(download.suggestedName), message });
    } finally {
      running--;
    }
  }

  async function choose(): Promise<DownloadPreferences & { cancelled?: true }> {
    if (choosing) return { ...info(), cancelled: true };
    choosing = true;
    const owner = getOwner();
    try {
      const folder = await ask('选择下载文件夹（以后直接保存到这里）');
      if (!folder || getOwner() !== owner) return { ...info(), cancelled: true };
      await useFolder(folder);
      return info();
    } finally {
      choosing = false;
    }
  }

  async function setAsk(value: unknown): Promise<DownloadPreferences> {
    if (typeof value !== 'boolean') throw new Failure('下载设置无效');
    const { folder } = preferences.current;
    if (!value) await validateFolder(folder);
    await preferences.set({ folder, askEveryTime: value });
    return info();
  }

  async function statuses(urls: unknown): Promise<{ owner: string; items: DownloadStatus[] }> {
    if (!isAddressList(urls)) throw new Failure('下载查询无效');
    const owner = getOwner();
    return { owner, items: await Promise.all(urls.map(url => records.status(owner, records.keyOf(url)))) };
  }

  async function reveal(url: unknown): Promise<DownloadStatus> {
    const status = await records.status(getOwner(), typeof url === 'string' ? records.keyOf(url) : '');
    if (!status.path) throw new Failure('文件已移动、删除或尚未下载完成，请重新下载');
    await operations.showInFolder(status.path);
    return status;
  }

  const actions: Record<string, (value: unknown) => unknown> = { info, ask: setAsk, open, statuses, reveal, choose };
  channels.handle('desktop:download-settings', '不允许的调用', async (action: unknown, value: unknown) => {
    const run = typeof action === 'string' && Object.hasOwn(actions, action) ? actions[action] : undefined;
    if (!run) throw new Failure('不支持的下载设置操作');
    return run(value);
  });
  options.session.onDownload(onDownload);

  return {
    info,
    open,
    pauseForUpdate: () => {
      paused = true;
    },
    resumeAfterUpdate: () => {
      paused = false;
    },
    updateBusy: () => choosing || running > 0,
    updateFailures: () => failures,
  };
}
