// The card of a reference sound, with a small player. A sound keeps its card while it is in the list, so playback continues when
// an upload ends or the list is redrawn.
import { render, type VNode } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { unload } from '../../kit/media/media.ts';
import { referenceLibraryPreviewUrl } from '../assets/pictures.ts';
import type { ReferenceMediaItem } from '../tasks/record.ts';
import { keepsCaret } from './caret.ts';
import { referenceAudioTime } from './helpers.ts';
import { RemoveClip } from './remove-clip.tsx';

interface ReferenceAudioCard {
  element: HTMLElement;
  player: HTMLAudioElement;
  item: ReferenceMediaItem;
  /** The picked file. `address` is its blob address, and `source` the address that the player loads. */
  file: File | null;
  /**
   * Empty if there is nothing to play: the button is then disabled, and `fail` ignores errors.
   */
  source: string;
  address: string;
  /** The sound failed to play. It is loaded again when the user presses play. */
  failed: boolean;
}

export type AudioCards = Map<string, ReferenceAudioCard>;

interface AudioCardOptions {
  /** Only one of these cards plays at a time. */
  cards: AudioCards;
  insert(item: ReferenceMediaItem): void;
  remove(item: ReferenceMediaItem): void;
}

/**
 * `URL.protocol` includes the colon: `https:` and `blob:` match, `data:` doesn't.
 */
const PLAYABLE = /^(?:https?|blob):$/;
const options = new WeakMap<ReferenceAudioCard, AudioCardOptions>();

// ---- Playing

/** Prefers the picked file, so that the end of its upload doesn't interrupt the sound. */
function sourceOf(card: ReferenceAudioCard): string {
  const { item } = card;
  if (item.originalFile instanceof File) {
    // A new blob address is made only for another file. One made at each call would differ from
    // `card.source`, and `updateReferenceAudioCard` would start the sound over.
    if (card.file !== item.originalFile) {
      URL.revokeObjectURL(card.address);
      card.file = item.originalFile;
      card.address = URL.createObjectURL(item.originalFile);
    }
    return card.address;
  }
  const address = referenceLibraryPreviewUrl(item, 'audio') || item.url || item.preview || '';
  // Relative addresses are resolved against the page. An empty one is left out first, because it
  // would resolve to the page itself and pass the protocol test.
  const url = address && URL.canParse(address, location.href) ? new URL(address, location.href) : null;
  return url && PLAYABLE.test(url.protocol) ? url.href : '';
}

function load(card: ReferenceAudioCard): void {
  const { player, source } = card;
  card.failed = false;
  player.pause();
  if (source) player.src = source;
  else player.removeAttribute('src');
  // Without `src`, this makes the player drop the old sound. With it, the sound is loaded again
  // even if the address is the same as before, which a retry in `toggle` needs.
  player.load();
}

async function toggle(card: ReferenceAudioCard): Promise<void> {
  const { player } = card;
  // A sound that has ended counts as stopped, and `play` starts it from the beginning.
  if (!player.paused && !player.ended) return player.pause();
  for (const other of options.get(card)?.cards.values() ?? []) if (other !== card) other.player.pause();
  // Only a failed sound is loaded again, since loading would put a paused one back to its start.
  if (card.failed) load(card);
  // Takes the failure message away at once, before `play` settles.
  draw(card);
  try {
    await player.play();
  } catch (error) {
    // An AbortError isn't a failure: playback was only interrupted, for example by another card.
    if (!(error instanceof DOMException && error.name === 'AbortError')) fail(card);
  }
}

function fail(card: ReferenceAudioCard): void {
  // `disposeReferenceAudioCard` empties `source` first, so an error that arrives later can't draw
  // into the removed element.
  if (!card.source) return;
  card.failed = true;
  draw(card);
}

// ---- Drawing

const statusOf = ({ failed, item }: ReferenceAudioCard): string => {
  if (failed) return '试听失败，点击播放重试';
  return item.status === 'uploading' ? '上传中…' : item.status === 'failed' ? '上传失败，请重新添加' : '';
};

function Card({ card }: { card: ReferenceAudioCard }): VNode {
  const { item, player, source } = card;
  const name = item.name || item.originalName || '参考音频';
  // The duration is NaN before the metadata is read and Infinity for an endless stream. In both
  // cases the slider is disabled and the length is shown as --:--.
  const known = Number.isFinite(player.duration);
  const playing = !player.paused && !player.ended;
  const status = statusOf(card);
  const now = referenceAudioTime(player.currentTime);
  const whole = known ? referenceAudioTime(player.duration) : '';
  return (
    <>
      <button
        type="button"
        class="toggle"
        disabled={!source}
        aria-label={`${playing ? '暂停' : '试听'} ${name}`}
        onClick={() => void toggle(card)}
      >
        <Icon name="music" class="rest" />
        <Icon name={playing ? 'pause' : 'play'} class="point" />
        <span class="level" aria-hidden="true">
          <i />
          <i />
          <i />
        </span>
      </button>
      <span class="name one-line">{name}</span>
      <span class={`time number ${playing || player.currentTime ? 'begun' : ''}`}>
        <span>{now} / </span>
        {whole || '--:--'}
      </span>
      <span class="status one-line" role="status">
        {status}
      </span>
      <Button
        kind="quiet"
        size="s"
        disabled={(item.status ?? 'ok') !== 'ok'}
        aria-label={`引用音频 ${name}`}
        onMouseDown={keepsCaret}
        onClick={() => {
          if ((item.status ?? 'ok') === 'ok') options.get(card)?.insert(card.item);
        }}
      >
        引用
      </Button>
      <RemoveClip title="移除音频" label={`移除音频 ${name}`} onPress={() => options.get(card)?.remove(card.item)} />
      <input
        type="range"
        min={0}
        max={known ? player.duration : 1}
        step={0.01}
        value={player.currentTime}
        disabled={!known}
        style={{ '--at': known && player.duration ? player.currentTime / player.duration : 0 }}
        aria-label={`${name} 播放进度`}
        aria-valuetext={`${now} / ${whole || '未知时长'}`}
        onInput={event => {
          if (known) player.currentTime = Math.min(player.duration, Number(event.currentTarget.value));
        }}
      />
    </>
  );
}

function draw(card: ReferenceAudioCard): void {
  const { element, item, player } = card;
  element.title = item.error || item.name || item.originalName || '参考音频';
  element.classList.toggle('failed', item.status === 'failed' || card.failed);
  element.classList.toggle('playing', !player.paused && !player.ended);
  // Preact updates the nodes it drew before, so the slider keeps its focus while the sound plays.
  // The player isn't among them, so drawing doesn't touch playback.
  render(<Card card={card} />, element);
}

// ---- Creating and removing

export function createReferenceAudioCard(item: ReferenceMediaItem, cardOptions: AudioCardOptions): ReferenceAudioCard {
  const element = document.createElement('div');
  element.className = 'clip audio';
  const player = new Audio();
  player.preload = 'metadata';
  const card: ReferenceAudioCard = { element, player, item, file: null, source: '', address: '', failed: false };
  options.set(card, cardOptions);
  // The player's state isn't Preact state, so the card has to be redrawn on these events.
  for (const name of ['loadedmetadata', 'durationchange', 'timeupdate', 'play', 'pause', 'ended'])
    player.addEventListener(name, () => draw(card));
  player.addEventListener('error', () => fail(card));
  // The card starts with an empty source, so this loads the sound if it has a usable address, and
  // draws the card in either case.
  updateReferenceAudioCard(card, item);
  return card;
}

export function updateReferenceAudioCard(card: ReferenceAudioCard, item: ReferenceMediaItem): void {
  card.item = item;
  const source = sourceOf(card);
  // When an upload ends and the item still has the same file, `sourceOf` returns the same blob
  // address. Playback then goes on, and only the card's text and buttons are redrawn.
  if (source !== card.source) {
    card.source = source;
    load(card);
  }
  draw(card);
}

/**
 * The caller has to delete the card's entry from `AudioCards`, where `toggle` would otherwise
 * still find it.
 */
export function disposeReferenceAudioCard(card: ReferenceAudioCard): void {
  card.source = '';
  unload(card.player);
  // Comes after `unload`, so that the address isn't revoked while the player still uses it.
  URL.revokeObjectURL(card.address);
  render(null, card.element);
  card.element.remove();
}
