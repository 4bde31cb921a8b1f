// How a record is stored, and how it is merged with what another window may have stored since.
import { jobImagePath } from '../../kit/image-job.ts';
import { type ImageResultRecord, isInline, isMissing } from './record.ts';

type Fields = Record<string, unknown>;

/** Returns a copy without the image's bytes: the address of the job's image replaces `data:` and `blob:` addresses. */
export function storageCopy(record: ImageResultRecord): ImageResultRecord {
  const copy: Fields = { ...record };
  const hasPath = record.jobId && Number.isInteger(record.index) && record.index >= 0 && record.index <= 3;
  for (const field of ['dataUrl', 'remoteDataUrl'] as const) {
    if (!/^(?:data|blob):/.test(record[field] ?? '')) continue;
    if (hasPath) copy[field] = jobImagePath(record.jobId, record.index);
    else delete copy[field];
  }
  delete copy.blob;
  delete copy.previewUrl;
  return copy as ImageResultRecord;
}

/** An image that isn't on the disk yet is stored as a pending job, so that a reload asks the job for the address again. */
export function journalEntry(copy: ImageResultRecord): ImageResultRecord | null {
  if (copy.jobProtocol !== 1 && !copy.pending && !copy.error) return null;
  if (copy.localSaved || isMissing(copy)) return copy;
  const { dataUrl: _, ...entry } = copy;
  return copy.jobProtocol === 1 && !copy.error ? { ...entry, pending: true } : entry;
}

/** True if the image is a file in the project's folder, so nothing is left to recover. */
export const isSettled = (record: ImageResultRecord | undefined): boolean =>
  record?.localSaved === true && !record.pending && !record.error;

const LOCAL_SAVE_FIELDS = [
  'localSaved',
  'localSaveState',
  'localSaveError',
  'localAutoSaveNeeded',
  'dataUrl',
  'assetId',
  'assetStorage',
  'mimeType',
  'remoteDataUrl',
] as const;

/** Merges a record into its stored version: only the fields that this page has changed since `baseline` are replaced. */
export function mergeRecord(
  next: ImageResultRecord,
  stored: ImageResultRecord | undefined,
  baseline: ImageResultRecord | undefined,
): ImageResultRecord {
  if (stored?.owner !== next.owner) return next;
  const merged: Fields = { ...stored };
  const [now, before]: [Fields, Fields | undefined] = [next, baseline];
  for (const field of Object.keys({ ...before, ...now })) {
    if (before && JSON.stringify(before[field]) === JSON.stringify(now[field])) continue;
    if (now[field] === undefined) delete merged[field];
    else merged[field] = now[field];
  }
  // Another window may have saved the image locally. An old copy doesn't undo that; only a missing file does.
  if (stored.localSaved && !next.localSaved && !isMissing(next))
    for (const field of LOCAL_SAVE_FIELDS) if (field in stored) merged[field] = stored[field];
  if (!next.localSaved && isInline(stored.dataUrl)) merged.dataUrl = stored.dataUrl;
  return merged as ImageResultRecord;
}
