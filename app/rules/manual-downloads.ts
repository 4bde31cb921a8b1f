/** Downloads that a user starts by hand: their keys, and what pages learn about them. */

export interface DownloadStatus {
  /** The download's key; empty when it has none. */
  url: string;
  /** "missing": the saved file was moved, changed or deleted since. */
  state: 'none' | 'downloading' | 'completed' | 'failed' | 'cancelled' | 'missing';
  filename?: string;
  /** Only for a completed download: the file and its folder. */
  path?: string;
  folder?: string;
  message?: string;
}

/** What the main process pushes when a download starts, ends or fails. */
export interface DownloadNotice extends DownloadStatus {
  /** The account that started the download. */
  owner: string;
  /** Only for "failed": tells whether an earlier copy of the file is still on the disk. */
  savedState?: DownloadStatus['state'];
  /** Set for a cancelled download: the user needs no notice. */
  silent?: true;
}

/** How a download ended, as the user was told. */
export type DownloadEnd = Pick<DownloadStatus, 'state' | 'message'>;

/**
 * A page can send a file here while it is still making the file. The file is the body of a POST; the query gives its `name`. The
 * reply is a `DownloadEnd` and comes after the end of the file: only "completed" means that the file is on the disk. If the page
 * closes too early, the body still looks complete. So a complete body ends with the query's `mark`, which isn't part of the file.
 */
export const PAGE_FILE_PATH = '/desktop/page-file';

/** Messages about a finished download begin with this, and pages recognise them by it. */
export const SAVED_TO = '已保存到：';

export const BROKEN_OFF = '下载中断，请检查网络和保存位置后重试。';

export interface DownloadPreferences {
  folder: string;
  askEveryTime: boolean;
}

/** These parameters change how a file is saved, not which file it is. */
const SAVE_PARAMETERS = ['download', 'inline', 'filename', 'saveAs'];

/** Returns a download's key: its address without the parameters above. Empty if the text isn't an address. */
export function manualDownloadKey(address: string, base?: string): string {
  if (!URL.canParse(address, base)) return '';
  const url = new URL(address, base);
  for (const name of SAVE_PARAMETERS) url.searchParams.delete(name);
  url.hash = '';
  url.searchParams.sort();
  return url.href;
}
