/** Remembers how each manual download ended, by account and address, so that a page says "saved" only while the file is there. */
import { lstat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { type DownloadStatus, manualDownloadKey } from '../../rules/manual-downloads.ts';
import { newestWriter } from '../../rules/queue.ts';
import { isObject } from '../../rules/records.ts';
import { readIfIntact, writeRecord } from '../../disk/record-file.ts';

export interface DownloadEntry {
  state: 'downloading' | 'completed' | 'failed' | 'cancelled';
  filename: string;
  message?: string;
  /** Only for completed downloads. */
  path?: string;
  bytes?: number;
}

export interface ManualDownloadRecord extends DownloadEntry {
  /** The download is running. Always false for records from an earlier run: downloads end with the program. */
  active: boolean;
  /** The last completed copy. It is kept even if a later download of the same file fails. */
  completed?: Omit<ManualDownloadRecord, 'completed' | 'updatedAt'>;
  updatedAt: number;
}

const MAX_RECORDS = 2000;

async function isWhole({ path, bytes }: DownloadEntry): Promise<boolean> {
  const file = path ? await lstat(path).catch(() => null) : null;
  return file?.isFile() === true && file.size > 0 && file.size === bytes;
}

export class ManualDownloads {
  private readonly records = new Map<string, ManualDownloadRecord>();
  private readonly saving: { put(list: [string, ManualDownloadRecord][]): Promise<void> };
  private readonly origin: string;

  private constructor(file: string, origin: string) {
    this.origin = origin;
    this.saving = newestWriter(list => writeRecord(file, Object.fromEntries(list), { indent: 0 }));
  }

  static async open(file: string, origin: string): Promise<ManualDownloads> {
    const downloads = new ManualDownloads(file, origin);
    const stored = await readIfIntact<unknown>(file, {});
    for (const [key, record] of Object.entries(isObject(stored) ? stored : {}))
      if (isObject(record)) downloads.records.set(key, { ...(record as unknown as ManualDownloadRecord), active: false });
    return downloads;
  }

  /** The key of an address on the cloud's origin, or of a `blob:` address that its pages made. Empty for any other address. */
  keyOf(address: string): string {
    return URL.canParse(address) && new URL(address).origin === this.origin ? manualDownloadKey(address) : '';
  }

  /** Stores a record. Resolves even if the file can't be written. `owner` and `url` must not be empty. */
  set(owner: string, url: string, entry: DownloadEntry): Promise<void> {
    const key = JSON.stringify([owner, url]);
    const { updatedAt: _time, completed, ...previous } = this.records.get(key) ?? ({} as Partial<ManualDownloadRecord>);
    const next = { ...entry, active: entry.state === 'downloading' };
    const last = entry.state === 'completed' ? next : (completed ?? (previous.state === 'completed' ? previous : undefined));
    this.records.set(key, { ...next, ...(last && { completed: last as typeof next }), updatedAt: Date.now() });
    const list = [...this.records].sort(([, a], [, b]) => b.updatedAt - a.updatedAt);
    for (const [old] of list.splice(MAX_RECORDS)) this.records.delete(old);
    // A record that can't be written must not make the download fail.
    return this.saving.put(list).catch(() => {});
  }

  async status(owner: string, url: string): Promise<DownloadStatus> {
    const record = owner && url ? this.records.get(JSON.stringify([owner, url])) : undefined;
    if (!record) return { url, state: 'none' };
    const state = record.state === 'downloading' && !record.active ? 'failed' : record.state;
    const earlier = (state === 'failed' || state === 'cancelled') && record.completed;
    const shown = earlier || { ...record, state };
    const { filename, path = '' } = shown;
    const message = record.message ?? '';
    if (shown.state !== 'completed') return { url, state: shown.state, filename, message };
    if (await isWhole(shown)) return { url, state: 'completed', filename, path, folder: dirname(path), message };
    return { url, state: 'missing', filename, message: '本地文件已移动或删除，可重新下载。' };
  }
}
