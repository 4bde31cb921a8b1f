// The list that opens at an "@": everything that can be named in the prompt right now.
import { render, type VNode } from 'preact';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { Icon } from '../../kit/design/icon.tsx';
import { assetMediaType } from '../assets/helpers.ts';
import type { PageAsset } from '../assets/state.ts';
import { libraryTypeAssets } from '../assets/store.ts';
import { editor, element, mentionPopup } from '../elements.ts';
import { setStatus } from '../status-line.ts';
import { getCaretRect, getTextBeforeCaret, isInside, setSelectionRange } from './caret.ts';
import { projectEditorScope, projectEditorScopeMatches } from './drafts.ts';
import { captureEditorRange } from './helpers.ts';
import { attachSavedPromptAssets, uploadAssetsToMediaList } from './library-references.ts';
import { composer } from './state.ts';
import { mediaIcon, type Referable, showThumbnail } from './tags.ts';

/**
 * An entry without `asset` can be inserted at once. With `asset`, the item is the library clip
 * itself and must become a reference first.
 */
interface Candidate {
  item: Referable;
  /** A clip of the library that is no reference of the composer yet. */
  asset?: PageAsset;
}

/**
 * Strict on purpose of the list: an item without a status is not offered.
 */
const isReady = (item: { status?: string }) => item.status === 'ok';
const videos = () => composer.referenceMedia.filter(item => item.type === 'video');

function candidates(): Candidate[] {
  // A video with the same name blocks the library clip whatever its status. Binding also treats
  // the same name as present, so choosing such a clip would add nothing and end in an error.
  const taken = (asset: PageAsset) =>
    composer.referenceMedia.some(item => isReady(item) && item.assetId === asset.id) ||
    videos().some(item => item.name === asset.name);
  const clips = libraryTypeAssets('video').filter(asset => !asset.pendingUpload && !asset.mediaMissing && !taken(asset));
  return [
    ...composer.images.filter(isReady).map(item => ({ item })),
    ...composer.referenceMedia.filter(isReady).map(item => ({ item })),
    ...clips.map(asset => ({ item: asset, asset })),
  ];
}

// ---- Choosing

async function bindClip(asset: PageAsset): Promise<Referable | undefined> {
  const scope = projectEditorScope();
  const isCurrent = () => projectEditorScopeMatches(scope);
  const bound = () => composer.referenceMedia.find(item => item.assetId === asset.id && isReady(item));
  attachSavedPromptAssets([asset], { isCurrent });
  // Binding by address is immediate, so `bound` already shows whether an upload is needed. A
  // failed upload does not throw here, which is why `bound` is asked again afterwards.
  if (!bound()) await uploadAssetsToMediaList([asset], { isCurrent, renderFn: () => composer.changed() });
  // Undefined means that the project was switched, and the caller then stops without a message.
  if (!isCurrent()) return undefined;
  const item = bound();
  if (!item) throw new Failure('参考视频尚未准备好，请重试');
  return item;
}

/**
 * Set by `followMentions`, which must run before an entry can be chosen.
 */
let insert: (item: Referable) => void;
/**
 * Ids of the library clips that are being bound. They block a second choice of the same clip and
 * survive a redraw of the list.
 */
const busy = new Set<string>();

async function choose({ item, asset }: Candidate): Promise<void> {
  const root = editor();
  if (!root || busy.has(item.id)) return;
  if (!asset) return insert(item);
  const scope = projectEditorScope();
  // Remembers the caret before the wait, because the user may move it while the clip uploads.
  const range = captureEditorRange(root);
  busy.add(item.id);
  draw();
  try {
    const clip = await bindClip(asset);
    if (!clip) return;
    // The old place is used only if it is still inside the editor. Otherwise the caret is left
    // where it is.
    if (range?.startContainer.isConnected && isInside(root, range)) setSelectionRange(range);
    insert(clip);
  } catch (error) {
    if (projectEditorScopeMatches(scope)) setStatus(messageOf(error, '参考视频关联失败'), true);
  } finally {
    busy.delete(item.id);
    if (isMentionShown()) draw();
  }
}

// ---- The list

/** Index of the entry chosen with the arrow keys. Until an arrow key is pressed it is -1, and Enter starts a new line. */
let active = -1;
/**
 * The entries as last drawn. `active` is an index into this array, so the two must change
 * together.
 */
let shown: Candidate[] = [];

const entryId = (index: number) => `mention-${index}`;

function Entry({ candidate, index }: { candidate: Candidate; index: number }): VNode {
  const { item } = candidate;
  const type = assetMediaType(item);
  return (
    <button
      type="button"
      role="option"
      id={entryId(index)}
      tabIndex={-1}
      title={item.name}
      aria-selected={index === active}
      aria-busy={busy.has(item.id)}
      // Choose when the pointer goes down, and prevent the default, so that the editor keeps its caret.
      onPointerDown={event => {
        event.preventDefault();
        if (event.button === 0) void choose(candidate);
      }}
      onMouseDown={event => event.preventDefault()}
    >
      {type === 'image' ? (
        <img key={item.id} alt="" ref={image => showThumbnail(image, item)} />
      ) : (
        <Icon name={mediaIcon(type)} />
      )}
      <span class="one-line">@{item.name}</span>
    </button>
  );
}

function draw(): void {
  const popup = mentionPopup();
  if (!popup) return;
  const entries = shown.map((candidate, index) => <Entry key={candidate.item.id} candidate={candidate} index={index} />);
  render(entries, popup);
  const root = editor();
  // The focus stays in the editor, so this attribute tells screen readers which entry is chosen.
  // It must go when nothing is chosen, as no entry has the index -1.
  if (active < 0) root?.removeAttribute('aria-activedescendant');
  else root?.setAttribute('aria-activedescendant', entryId(active));
  if (active >= 0) popup.children[active]?.scrollIntoView({ block: 'nearest' });
}

export const isMentionShown = (): boolean => mentionPopup()?.classList.contains('hidden') === false;

export function showMention(): void {
  const popup = mentionPopup();
  if (!popup) return;
  shown = candidates();
  if (!shown.length) {
    hideMention();
    return;
  }
  // The keyup after an arrow key comes through here too, so the choice is reset only when the list
  // opens. If the list shrinks from 5 entries to 3 while the last is chosen, the index goes from 4
  // to 2.
  if (!isMentionShown()) active = -1;
  active = Math.min(active, shown.length - 1);
  draw();
  popup.classList.remove('hidden');
  // Placing comes after showing, because an element that is not displayed has no offset parent to
  // measure from.
  positionMentionPopup();
}

export function hideMention(): void {
  const popup = mentionPopup();
  if (!popup || popup.classList.contains('hidden')) return;
  popup.classList.add('hidden');
  active = -1;
  shown = [];
  // Drawing the empty list removes the entries and also clears the editor's
  // `aria-activedescendant`.
  draw();
}

const EDGE = 8;

/** Places the list above the line of the caret, or below it if there is no room above. */
function positionMentionPopup(): void {
  const popup = mentionPopup();
  const panel = popup?.offsetParent?.getBoundingClientRect();
  const root = editor();
  if (!popup || !panel || !root) return;
  const caret = getCaretRect(root);
  const width = popup.offsetWidth || 230;
  const height = popup.offsetHeight || 190;
  // Positions are relative to the popup's offset parent. In a panel 600 wide, a list 230 wide with
  // the caret at 500 starts at 362. If the panel is too narrow for the list, the left edge wins
  // and it starts at 8.
  const left = Math.max(EDGE, Math.min(caret.left - panel.left, panel.width - width - EDGE));
  const above = caret.top - panel.top - height - EDGE;
  // With the caret's top at 100 and a list 190 high, the place above would be -98, so the list
  // goes 8 below the caret's bottom.
  const top = above < EDGE ? caret.bottom - panel.top + EDGE : above;
  Object.assign(popup.style, { left: `${left}px`, top: `${top}px` });
}

// ---- Opening and closing

/** The text before the caret when the user closed the list with Escape. The list stays closed until that text changes. */
let dismissed: string | null = null;

export function followMentions(root: HTMLElement, insertReference: typeof insert): void {
  insert = insertReference;
  const follow = (pattern: RegExp) => {
    const before = getTextBeforeCaret(root);
    // Any change of the text before the caret ends the dismissal, even if an "@" still stands
    // there.
    if (before !== dismissed) dismissed = null;
    if (dismissed === null && pattern.test(before)) showMention();
    else hideMention();
  };
  // Typing keeps the list open when spaces follow the "@", while a click opens it only directly
  // after the "@".
  root.addEventListener('keyup', () => follow(/@\s*$/));
  root.addEventListener('click', () => follow(/@$/));
  root.addEventListener('blur', ({ relatedTarget: next }) => {
    // The list stays open when the user removes a clip, or when another window gets the focus.
    const stays = next instanceof Node && element('referenceMediaList')?.contains(next);
    if (document.hasFocus() && !stays) hideMention();
  });
  root.addEventListener('keydown', event => {
    // During composition, Enter and the arrow keys belong to the input method.
    if (!isMentionShown() || event.isComposing) return;
    const { key } = event;
    const step = key === 'ArrowDown' ? 1 : key === 'ArrowUp' ? -1 : 0;
    const chosen = shown[active];
    if (step) {
      // With 4 entries, Down from -1 gives 0 and Up from -1 gives 3. The added length keeps the
      // sum from going negative, so Up from 0 also gives 3.
      active = active < 0 && step < 0 ? shown.length - 1 : (active + step + shown.length) % shown.length;
      draw();
    } else if (key === 'Escape') {
      // The keyup of Escape follows with the same text and would open the list again without this.
      dismissed = getTextBeforeCaret(root);
      hideMention();
    } else if ((key === 'Enter' || key === 'Tab') && chosen) void choose(chosen);
    else return;
    // Reached only by keys that the list has used. Enter or Tab without a chosen entry returns
    // earlier and keeps its normal effect in the editor.
    event.preventDefault();
    event.stopPropagation();
  });
}
