// The composer's reference sounds and clips.
import { render, type VNode } from 'preact';
import { safePlaybackVideoUrl } from '../../../rules/playback.ts';
import { Icon } from '../../kit/design/icon.tsx';
import { referenceLibraryPreviewUrl } from '../assets/pictures.ts';
import { editor, element } from '../elements.ts';
import type { ReferenceMediaItem } from '../tasks/record.ts';
import { primeVideoThumbnail } from '../video-thumbnails.ts';
import { type AudioCards, createReferenceAudioCard, disposeReferenceAudioCard, updateReferenceAudioCard } from './audio-card.tsx';
import { changeComposerReferences, insertReference } from './editor.ts';
import { isMentionShown, showMention } from './mention.tsx';
import { RemoveClip } from './remove-clip.tsx';
import { composer } from './state.ts';
import { removeTags, UNNAMED } from './tags.ts';

/** The address that a clip plays from. Files picked in this session play as they are, other addresses are checked first. */
export function referenceMediaVideoUrl(item: ReferenceMediaItem): string {
  if (item.type !== 'video') return '';
  const local = (item.localPreview || item.preview || '').trim();
  // The picked file wins even after the upload has given the clip an address. The source therefore
  // stays the same when the status changes to ok, and the video element, which is keyed by its
  // source, is not replaced.
  if (/^blob:/i.test(local)) return local;
  return safePlaybackVideoUrl(referenceLibraryPreviewUrl(item, 'video') || item.url || local);
}

/** Defined once: Preact calls a new ref function after every render, and each call would request the picture again. */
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
      <RemoveClip title="删除" label={`删除 ${name}`} onPress={() => removeReferenceMedia(item)} />
    </>
  );
}

/**
 * Both maps hold the elements by clip id between renders, so a clip keeps its element.
 * `renderReferenceMedia` removes the entries of clips that have left the list.
 */
const referenceAudioCards: AudioCards = new Map();
const videoChips = new Map<string, HTMLElement>();

function audioElement(item: ReferenceMediaItem): HTMLElement {
  const known = referenceAudioCards.get(item.id);
  if (known) {
    updateReferenceAudioCard(known, item);
    return known.element;
  }
  const card = createReferenceAudioCard(item, {
    cards: referenceAudioCards,
    insert: insertReference,
    remove: removeReferenceMedia,
  });
  referenceAudioCards.set(item.id, card);
  return card.element;
}

function videoElement(item: ReferenceMediaItem): HTMLElement {
  // The same element is the Preact root each time, so a new status updates the chip in place. A
  // missing status counts as ok.
  const chip = videoChips.get(item.id) ?? document.createElement('div');
  videoChips.set(item.id, chip);
  chip.className = `clip video reference-media-chip ${item.status ?? 'ok'}`;
  chip.title = item.error || item.name;
  render(<VideoChip item={item} />, chip);
  return chip;
}

/**
 * Brings the page in line with the composer's list. Clips that are gone must leave first, because
 * the last loop compares positions: if A is removed from A, B, C, then B and C are already in
 * place and neither is moved.
 */
export function renderReferenceMedia(): void {
  const list = element('referenceMediaList');
  if (!list) return;
  const listed = new Set(composer.referenceMedia.map(({ id }) => id));
  for (const [id, card] of referenceAudioCards) {
    if (listed.has(id)) continue;
    disposeReferenceAudioCard(card);
    referenceAudioCards.delete(id);
  }
  for (const [id, chip] of videoChips) {
    if (listed.has(id)) continue;
    // Unmounts the chip through Preact before its element goes, so that refs are called with null.
    render(null, chip);
    chip.remove();
    videoChips.delete(id);
  }
  // Move only what is in the wrong place, because moving an element stops its playback.
  for (const [index, item] of composer.referenceMedia.entries()) {
    const shown = item.type === 'audio' ? audioElement(item) : videoElement(item);
    // Going from A, B to B, A moves only B: it is put before A, and A is then in the right place.
    // Without an element at that index, `null` appends the clip at the end.
    if (list.children[index] !== shown) list.insertBefore(shown, list.children[index] ?? null);
  }
}

export function removeReferenceMedia(item: ReferenceMediaItem): void {
  // The address of the clip's file stays valid, because undo may bring the clip back.
  changeComposerReferences(() => {
    composer.set({ referenceMedia: composer.referenceMedia.filter(({ id }) => id !== item.id) });
    // A tag with an id is matched by that id alone, so removing one of two clips with the same
    // name keeps the other's tags. Only tags without an id are matched by name.
    removeTags(editor(), ({ type, id, name }) => type === item.type && (id ? id === item.id : name === item.name));
  });
  // The open list may still offer the removed clip, so it is built again from what is left.
  if (isMentionShown()) showMention();
}
