// The composer's reference sounds and clips: uploaded as soon as they are added, within what the chosen model takes.
import { render, type VNode } from 'preact';
import { messageOf } from '../../../rules/failure.ts';
import { safePlaybackVideoUrl } from '../../../rules/playback.ts';
import { Icon } from '../../kit/design/icon.tsx';
import { syncGenerateButtonState } from '../credits.ts';
import { referenceLibraryPreviewUrl } from '../display.ts';
import { drawWith } from '../drawing.ts';
import { element, editor } from '../elements.ts';
import { primeVideoThumbnail } from '../list/thumbnails.ts';
import { modelCapabilitiesFor, selectedDerodoModel } from '../models/catalog.ts';
import { api } from '../request.ts';
import { uid } from '../ids.ts';
import { setStatus } from '../status-line.ts';
import type { ReferenceMediaItem } from '../tasks/record.ts';
import { type AudioCards, createReferenceAudioCard, disposeReferenceAudioCard, updateReferenceAudioCard } from './audio-card.tsx';
import { projectEditorScope, projectEditorScopeMatches, requireGenerationProject, scheduleProjectEditorSave } from './drafts.ts';
import { forgetReferences } from './editor.ts';
import { mediaTypeForFile } from './helpers.ts';
import { type IntakeCounts, NOTHING } from './intake.ts';
import { isMentionShown, showMention } from './mention.tsx';
import { removeTags, UNNAMED } from './tags.ts';
import { composer } from './content.ts';

export { createReferenceAudioCard, disposeReferenceAudioCard, updateReferenceAudioCard } from './audio-card.tsx';

// ---- Adding

const LIMITS = [
  { type: 'audio', limit: 'maxAudios', label: '音频' },
  { type: 'video', limit: 'maxVideos', label: '视频' },
] as const;

/** Both kinds are counted whatever is added: a list that is over the limit takes nothing more. */
function overLimit(added: readonly ReferenceMediaItem['type'][]): string {
  const model = modelCapabilitiesFor(selectedDerodoModel());
  for (const { type, limit, label } of LIMITS) {
    const most = model[type] ? model[limit] : 0;
    const kept = composer.referenceMedia.filter(item => item.type === type && item.status !== 'failed').length;
    if (typeof most === 'number' && kept + added.filter(other => other === type).length > most)
      return `当前模型最多选择 ${most} 个参考${label}`;
  }
  return '';
}

interface MediaReply {
  media: Partial<ReferenceMediaItem>;
}

async function upload(item: ReferenceMediaItem, file: File): Promise<Partial<ReferenceMediaItem>> {
  const form = new FormData();
  form.append('file', file, file.name);
  form.append('originalName', file.name || item.name);
  form.append('mediaType', item.type);
  return (await api<MediaReply>('/api/upload-media', { method: 'POST', body: form })).media;
}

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
  const scope = projectEditorScope();
  const isCurrent = () => projectEditorScopeMatches(scope);
  const refusal = overLimit(picked.map(({ type }) => type));
  if (refusal) {
    setStatus(refusal, true);
    return { total, success: 0, failed: total, problem: refusal };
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
  renderReferenceMedia();

  // A draft that was left and entered again has made its clips anew.
  const find = (item: ReferenceMediaItem) => composer.referenceMedia.find(({ id }) => id === item.id) ?? item;
  const counts = { total, success: 0, failed: 0 };
  await Promise.all(
    added.map(async item => {
      const { id, type, name, originalName, originalFile } = item;
      try {
        const media = await upload(item, originalFile);
        if (!isCurrent()) return;
        Object.assign(find(item), media, { id, type, name, originalName, status: 'ok', error: '' });
        counts.success += 1;
      } catch (error) {
        if (!isCurrent()) return;
        Object.assign(find(item), { status: 'failed', error: messageOf(error, '上传失败') });
        counts.failed += 1;
      }
      renderReferenceMedia();
    }),
  );
  if (!isCurrent()) return { ...counts, cancelled: true };
  const { success, failed } = counts;
  const said = `参考素材上传完成：成功 ${success} 个${failed ? `，失败 ${failed} 个` : ''}`;
  setStatus(said, failed > 0);
  return failed ? { ...counts, problem: said } : counts;
}

// ---- The list

/** Where a clip can be seen: a file of this session as it is, everything else by the rules for players. */
export function referenceMediaVideoUrl(item: ReferenceMediaItem): string {
  if (item.type !== 'video') return '';
  const local = (item.localPreview || item.preview || '').trim();
  if (/^blob:/i.test(local)) return local;
  return safePlaybackVideoUrl(referenceLibraryPreviewUrl(item, 'video') || item.url || local);
}

/** One function for all, or every drawing would ask for the picture anew. */
const prime = (video: HTMLVideoElement | null) =>
  primeVideoThumbnail(video, { readyClass: 'has-video', errorClass: 'thumb-load-failed' });

function VideoChip({ item }: { item: ReferenceMediaItem }): VNode {
  const name = item.name || item.originalName || UNNAMED;
  const source = referenceMediaVideoUrl(item);
  return (
    <>
      <span class="picture">
        {source && <video key={source} muted playsInline preload="none" data-thumbnail-src={source} ref={prime} />}
        <Icon name="play" />
      </span>
      <span class="name one-line">{name}</span>
      {item.status === 'uploading' && <span class="status">上传中</span>}
      {item.status === 'failed' && <span class="status">{item.error || '上传失败，请重新添加'}</span>}
      {(item.status ?? 'ok') === 'ok' && <span class="status unplayable">无法预览，请检查视频文件</span>}
      <button type="button" class="remove" title="删除" aria-label={`删除 ${name}`} onClick={() => removeReferenceMedia(item)}>
        <Icon name="x" />
      </button>
    </>
  );
}

const referenceAudioCards: AudioCards = new Map();
const videoChips = new Map<string, HTMLElement>();

function audioElement(item: ReferenceMediaItem): HTMLElement {
  const known = referenceAudioCards.get(item.id);
  if (known) {
    updateReferenceAudioCard(known, item);
    return known.element;
  }
  const card = createReferenceAudioCard(item, { cards: referenceAudioCards, remove: removeReferenceMedia });
  referenceAudioCards.set(item.id, card);
  return card.element;
}

function videoElement(item: ReferenceMediaItem): HTMLElement {
  const chip = videoChips.get(item.id) ?? document.createElement('div');
  videoChips.set(item.id, chip);
  chip.className = `clip video reference-media-chip ${item.status ?? 'ok'}`;
  chip.title = item.error || item.name;
  render(<VideoChip item={item} />, chip);
  return chip;
}

export function renderReferenceMedia(): void {
  const list = element('referenceMediaList');
  if (!list) return;
  scheduleProjectEditorSave();
  const listed = new Set(composer.referenceMedia.map(({ id }) => id));
  for (const [id, card] of referenceAudioCards) {
    if (listed.has(id)) continue;
    disposeReferenceAudioCard(card);
    referenceAudioCards.delete(id);
  }
  for (const [id, chip] of videoChips) {
    if (listed.has(id)) continue;
    render(null, chip);
    chip.remove();
    videoChips.delete(id);
  }
  // An element that stays where it is keeps playing.
  for (const [index, item] of composer.referenceMedia.entries()) {
    const shown = item.type === 'audio' ? audioElement(item) : videoElement(item);
    if (list.children[index] !== shown) list.insertBefore(shown, list.children[index] ?? null);
  }
  syncGenerateButtonState();
}
drawWith({ renderReferenceMedia });

export function removeReferenceMedia(item: ReferenceMediaItem): void {
  forgetReferences([item]);
  composer.set({ referenceMedia: composer.referenceMedia.filter(({ id }) => id !== item.id) });
  removeTags(editor(), ({ type, id, name }) => type === item.type && (id ? id === item.id : name === item.name));
  if (/^blob:/i.test(item.localPreview ?? '')) URL.revokeObjectURL(item.localPreview ?? '');
  renderReferenceMedia();
  if (isMentionShown()) showMention();
}
