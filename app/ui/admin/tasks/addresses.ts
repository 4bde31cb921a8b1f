// Checks the addresses in the cloud's replies: they come from outside, and the console loads them with an administrator's rights.
import { type AdminTaskRow, hasSucceeded, taskSelectionId } from './rows.ts';

const MAX_FILE_ID = 80;

function webAddress(raw: string | undefined): URL | null {
  const url = raw && URL.canParse(raw, location.href) ? new URL(raw, location.href) : null;
  return url && ['http:', 'https:'].includes(url.protocol) && !url.username && !url.password ? url : null;
}

/** The address of the final video, or ''. If upscaling is on but hasn't succeeded, the original isn't offered instead. */
export function taskVideoUrl(row: AdminTaskRow, mode: 'preview' | 'download' = 'preview'): string {
  const { upscale } = row;
  if (upscale && upscale.status !== 'not_enabled' && upscale.status !== 'succeeded') return '';
  const source = webAddress(
    upscale?.status === 'succeeded' ? upscale.contentUrl : row.videoUrl || row.video_url || row.contentUrl,
  );
  const foreign = source?.origin !== location.origin;
  if (!source || (foreign && source.protocol !== 'https:')) return '';
  const url = foreign ? new URL('/api/derodo-download', location.origin) : source;
  const query = url.searchParams;
  if (foreign) {
    query.set('url', source.href);
    query.set('media', 'video');
    query.set('inline', mode === 'preview' ? '1' : '0');
  } else if (mode === 'preview') query.set('preview', '1');
  else {
    query.delete('preview');
    query.set('download', '1');
  }
  if (mode === 'download')
    query.set('filename', `rozudovu-${(taskSelectionId(row) || 'video').replace(/[^\w.-]+/g, '_').slice(0, MAX_FILE_ID)}`);
  return url.href;
}

export const taskCanDownload = (row: AdminTaskRow): boolean => hasSucceeded(row) && taskVideoUrl(row, 'download') !== '';

/** A small picture for the preview's button, from the cloud's own origin only. */
export function taskCoverUrl(row: AdminTaskRow): string {
  const url = webAddress(row.coverUrl);
  return url?.origin === location.origin ? url.href : '';
}

export interface ImageAddresses {
  thumbnail: string;
  full: string;
  download: string;
}

export function generatedImageUrls(raw: string | undefined): ImageAddresses | null {
  const url = webAddress(raw);
  if (!url) return null;
  const full = url.href;
  url.searchParams.set('download', '1');
  return { thumbnail: full, full, download: url.href };
}

export interface AdminTaskReference {
  index: number;
  type?: string;
  label?: string;
  url?: string;
  previewUrl?: string;
  processing?: { status?: string; url?: string };
}

/** Returns null unless the reference's address is the console's own path for this task, position and variant. */
export function taskReferenceUrls(
  taskId: string,
  reference: AdminTaskReference,
  variant: 'original' | 'processed',
): ImageAddresses | null {
  const { index } = reference;
  const processed = variant === 'processed';
  const url = webAddress(processed ? reference.processing?.url : reference.url || reference.previewUrl);
  const full = `${location.origin}/api/admin/tasks/${encodeURIComponent(taskId)}/references/${index}${processed ? '/processed' : ''}`;
  if (!Number.isInteger(index) || index < 0 || url?.href !== full) return null;
  return { thumbnail: `${full}?thumbnail=1`, full, download: `${full}?download=1` };
}
