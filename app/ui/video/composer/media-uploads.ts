// Uploads reference sounds and clips as soon as they are added, unless there are more than the chosen model takes.
import { messageOf } from '../../../rules/failure.ts';
import { mediaTypeForFile } from '../files/kinds.ts';
import { uid } from '../ids.ts';
import { modelCapabilitiesFor } from '../models/catalog.ts';
import { CLIP_LIMITS } from '../models/checks.ts';
import { selectedDerodoModel } from '../models/chosen.ts';
import { requireGenerationProject } from '../project.ts';
import { api } from '../request.ts';
import { setStatus } from '../status-line.ts';
import type { ReferenceMediaItem } from '../tasks/record.ts';
import { projectEditorScope, projectEditorScopeMatches } from './drafts.ts';
import { type IntakeCounts, NOTHING } from './image-uploads.ts';
import { composer } from './state.ts';
import { UNNAMED } from './tags.ts';
import { showUploadProblems } from './upload-problems.ts';

/**
 * Returns an error message if there would be too many sounds or clips for the model, else an empty text. Both kinds are always
 * checked: while one of them is over its limit, nothing more is accepted.
 */
function overLimit(added: readonly ReferenceMediaItem['type'][]): string {
  const model = modelCapabilitiesFor(selectedDerodoModel());
  for (const { kind, limit, label } of CLIP_LIMITS) {
    const most = model[kind] ? model[limit] : 0;
    // Failed clips do not count, so the user can add a replacement without removing them first.
    // With a limit of 3, two good clips and one failed clip, one more passes because 2 + 1 is not
    // above 3, but two more are refused. A kind that the model does not take has the limit 0, and
    // a limit that is not a number is not checked.
    const kept = composer.referenceMedia.filter(item => item.type === kind && item.status !== 'failed').length;
    if (typeof most === 'number' && kept + added.filter(type => type === kind).length > most)
      return `当前模型最多选择 ${most} 个参考${label}`;
  }
  return '';
}

interface MediaReply {
  media: Partial<ReferenceMediaItem>;
}

/**
 * Only returns the server's fields and leaves the composer alone, so that the caller can first
 * check whether the project is still the same.
 */
async function upload(item: ReferenceMediaItem, file: File): Promise<Partial<ReferenceMediaItem>> {
  const form = new FormData();
  form.append('file', file, file.name);
  form.append('originalName', file.name || item.name);
  form.append('mediaType', item.type);
  return (await api<MediaReply>('/api/upload-media', { method: 'POST', body: form })).media;
}

/**
 * Lists the picked files at once as uploading, sends them in parallel and resolves when all have
 * settled. Files without a media type are dropped and not counted. Failed uploads are counted, not
 * thrown.
 */
export async function uploadReferenceMedia(files: readonly File[]): Promise<IntakeCounts> {
  const picked = files.flatMap(file => {
    const type = mediaTypeForFile(file);
    return type ? [{ file, type }] : [];
  });
  const total = picked.length;
  if (!total) return NOTHING;
  try {
    requireGenerationProject();
  } catch (error) {
    setStatus(messageOf(error), true);
    return { ...NOTHING, cancelled: true };
  }
  // Taken before the first wait, so that every later answer is compared with the project in which
  // the files were picked.
  const scope = projectEditorScope();
  const isCurrent = () => projectEditorScopeMatches(scope);
  // The pick is accepted or refused as a whole. If 5 files are picked and 3 fit, all 5 count as
  // failed and none enters the list.
  const refusal = overLimit(picked.map(({ type }) => type));
  if (refusal) {
    setStatus(refusal, true);
    return { total, success: 0, failed: total, problem: { text: refusal, failed: [] } };
  }

  const added = picked.map(({ file, type }): ReferenceMediaItem & { originalFile: File } => ({
    id: uid(),
    type,
    name: file.name || UNNAMED,
    originalName: file.name,
    mimeType: file.type,
    originalFile: file,
    status: 'uploading',
    error: '',
    url: '',
    preview: '',
    localPreview: type === 'video' ? URL.createObjectURL(file) : '',
  }));
  composer.referenceMedia.push(...added);
  composer.changed();

  // Opening a draft again creates new objects, so find the clip by its id.
  const find = (item: ReferenceMediaItem) => composer.referenceMedia.find(({ id }) => id === item.id) ?? item;
  const counts = { total, success: 0, failed: 0 };
  // Each callback catches its own upload error, so one failed file does not end the wait for the
  // others.
  await Promise.all(
    added.map(async item => {
      const { id, type, name, originalName, originalFile } = item;
      try {
        const media = await upload(item, originalFile);
        if (!isCurrent()) return;
        // The reply goes first and the local fields after it, so the server cannot replace the id
        // that `find` needs or the name that the user sees.
        Object.assign(find(item), media, { id, type, name, originalName, status: 'ok', error: '' });
        counts.success += 1;
      } catch (error) {
        if (!isCurrent()) return;
        Object.assign(find(item), { status: 'failed', error: messageOf(error, '上传失败') });
        counts.failed += 1;
      }
      composer.changed();
    }),
  );
  // Answers that came after the switch were not counted, so success and failed may add up to less
  // than the total.
  if (!isCurrent()) return { ...counts, cancelled: true };
  const { success, failed } = counts;
  const said = `参考素材上传完成：成功 ${success} 个`;
  if (!failed) {
    setStatus(said);
    return counts;
  }
  const problem = { text: `${said}，失败 ${failed} 个`, failed: added.map(({ id }) => id) };
  showUploadProblems([problem]);
  return { ...counts, problem };
}
