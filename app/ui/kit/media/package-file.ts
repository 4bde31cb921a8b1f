// A ZIP package that goes to the disk while its next entries are still being fetched.
import type { DownloadEnd } from '../../../rules/manual-downloads.ts';
import { type ZipProgress, zipHeaders } from '../../../rules/zip.ts';
import type { GrowingFile } from './save-file.ts';

const REPORT_MS = 100;

export interface PackageEntry {
  parts: readonly Uint8Array<ArrayBuffer>[];
  size: number;
  /** CRC-32 */
  checksum: number;
}

export interface PackageFile {
  /** Waits until the previous entry is written, so that no more than two entries are in memory. */
  add(name: string, entry: PackageEntry): Promise<void>;
  /** Sends the rest and finishes the package. While it sends, it calls `progress` with how much has been sent. */
  close(progress?: (sent: ZipProgress) => void): Promise<DownloadEnd>;
}

export function openPackage(file: GrowingFile, count: number): PackageFile {
  const headers = zipHeaders(new Date());
  const sent: ZipProgress = { loaded: 0, total: 0, index: 0, count };
  let report: ((sent: ZipProgress) => void) | undefined;
  let reportedAt = 0;
  let writing = Promise.resolve();
  const write = async (parts: readonly Uint8Array<ArrayBuffer>[]) => {
    for (const part of parts) {
      if (file.end) return;
      await file.write(part);
      sent.loaded += part.length;
      if (!report || performance.now() - reportedAt < REPORT_MS) continue;
      reportedAt = performance.now();
      report(sent);
    }
  };
  return {
    async add(name, { parts, size, checksum }) {
      await writing;
      sent.index += 1;
      sent.total += size;
      writing = write([...headers.entry(name, size, checksum), ...parts]);
    },
    async close(progress) {
      report = progress;
      await writing;
      await write(headers.end());
      return file.close();
    },
  };
}
