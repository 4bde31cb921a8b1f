// The object database that the image page shares with the video page.
import { databases } from '../../../rules/databases.ts';
import { Failure } from '../../../rules/failure.ts';
import type { LibraryAsset } from '../../kit/contracts/projects.ts';
import { database, type Tx } from '../../kit/database.ts';
import type { ImageResultRecord } from './record.ts';

/** Replaces a deleted record under its id. It is never overwritten, so the record can't come back. */
interface Tombstone {
  id: string;
  owner: string;
  deleted: true;
  updatedAt: number;
}

interface Rows {
  generated_results: ImageResultRecord | Tombstone;
  assets: LibraryAsset;
}

export const isTombstone = (value: Rows['generated_results'] | undefined): value is Tombstone =>
  value !== undefined && 'deleted' in value && value.deleted === true;

// A job is sent as soon as its record is written, so the record must be on the disk by then.
const assetDb = database<Rows>(databases.assetLibrary, { durable: true });

/** Runs one transaction. If it fails, the user sees the given text. */
export async function inAssetDb<T>(
  store: keyof Rows,
  mode: 'readonly' | 'readwrite',
  texts: { failed: string; aborted?: string },
  work: (tx: Tx<Rows>) => Promise<T>,
): Promise<T> {
  if (typeof indexedDB === 'undefined') throw new Failure('当前浏览器不支持本地资产库');
  let opened = false;
  try {
    return await assetDb.run([store], mode, tx => {
      opened = true;
      return work(tx);
    });
  } catch (cause) {
    if (cause instanceof Failure) throw cause;
    if (!opened) throw new Failure('资产库打开失败', { cause });
    const aborted = cause instanceof DOMException && cause.name === 'AbortError';
    throw new Failure((aborted && texts.aborted) || texts.failed, { cause });
  }
}
