/** Downloads that a user starts by hand: how page and main process name one, and what the pages see of it. */

export interface DownloadStatus {
  /** The download's key; empty when it has none. */
  url: string;
  /** "missing": the saved file was moved, changed or deleted since. */
  state: 'none' | 'downloading' | 'completed' | 'failed' | 'cancelled' | 'missing';
  filename?: string;
  /** Of a completed download: the file, and the folder it lies in. */
  path?: string;
  folder?: string;
  message?: string;
}

/** What the main process pushes when a download starts, ends or fails. */
export interface DownloadNotice extends DownloadStatus {
  /** The account that started it. */
  owner: string;
  /** Beside "failed": what the status says, since an earlier copy may still be there. */
  savedState?: DownloadStatus['state'];
  /** The user cancelled and knows it. */
  silent?: true;
}

/** How a download ended, as the user was told. */
export type DownloadEnd = Pick<DownloadStatus, 'state' | 'message'>;

/**
 * Takes a file as the body of a POST while the page is still making it, under the `name` in the query. The reply is a `DownloadEnd`
 * and comes when the file has ended: only "completed" means that it lies on the disk. The body of a page that is gone ends like a
 * whole one, so a whole one ends with the query's `mark`, which is no part of the file.
 */
export const PAGE_FILE_PATH = '/desktop/page-file';

/** Begins what is said of a finished download, also where it has no address and so no notice but a text. */
export const SAVED_TO = '已保存到：';

export const BROKEN_OFF = '下载中断，请检查网络和保存位置后重试。';

export interface DownloadPreferences {
  folder: string;
  askEveryTime: boolean;
}

/** They steer how a file is saved, not which one. */
const STEERING = ['download', 'inline', 'filename', 'saveAs'];

/** One address for every way of asking for the same file; empty when the text is no address. */
export function manualDownloadKey(address: string, base?: string): string {
  if (!URL.canParse(address, base)) return '';
  const url = new URL(address, base);
  for (const name of STEERING) url.searchParams.delete(name);
  url.hash = '';
  url.searchParams.sort();
  return url.href;
}
