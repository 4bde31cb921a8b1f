// One version of a character, scene or prop in the grid.
import './cards.css';
import type { ComponentChildren, VNode } from 'preact';
import { useRef } from 'preact/hooks';
import { ROLE_LABELS } from '../../../../rules/script/character-role.ts';
import { Button } from '../../../kit/design/button.tsx';
import { Icon } from '../../../kit/design/icon.tsx';
import { assetLabel } from '../../core/catalog.ts';
import type { StudioAsset } from '../../core/types.ts';
import { extractionLabel } from '../extraction/core.ts';
import { deleteImage } from './changes.ts';
import { hasImage } from './fields.ts';
import { usePicture } from './loader.ts';
import type { StudioMedia } from './media.ts';
import { BUSY_STATES, type ImageState } from './progress.ts';

/**
 * Only characters have a role to show; the other kinds show the name of their kind.
 */
const roleText = ({ kind, role }: StudioAsset): string => {
  if (kind !== 'character') return extractionLabel(kind);
  return role ? ROLE_LABELS[role] : '未标注';
};

/**
 * Picks the badge's style; the first match wins, so the order matters. A picture that should be
 * kept on this device but isn't yet goes before the finished states: 'done' with localPreferred
 * set and localSaved unset gives 'processing', or 'fail' if localSaveState is 'error', and not
 * 'yours'.
 */
function badgeLook({ state, result }: ImageState): string {
  if (state === 'failed' || state === 'lost') return 'fail';
  if (result?.localPreferred && !result.localSaved) return result.localSaveState === 'error' ? 'fail' : 'processing';
  if (state === 'uploaded' || state === 'done') return 'yours';
  if (state === 'saved') return 'ok';
  return state === 'running' ? 'processing' : '';
}

/**
 * What the frame shows when the asset has no picture. Busy states other than 'running' leave it
 * empty, so that the invitation to upload doesn't appear while a job is under way.
 */
function Placeholder({ state }: ImageState): ComponentChildren {
  if (state === 'running') return <progress class="progress" />;
  if (BUSY_STATES.includes(state)) return null;
  return [state === 'failed' && <Icon key="failed" name="triangle-alert" />, '＋ 上传 / 生图'];
}

interface CardProps {
  media: StudioMedia;
  asset: StudioAsset;
  /**
   * When set, the card stands for a version shared by the whole series: this text appears as a
   * hint line and the button's spoken label changes.
   */
  appearances?: string;
  /** Set only while the user is selecting cards. A press then selects the card instead of opening it. */
  pressed?: boolean;
  /**
   * Independent of `pressed`: it adds the tag and the data attribute, while `pressed` decides what
   * the button announces.
   */
  selected: boolean;
  onPress(): void;
  /** Further lines below the state. */
  children?: ComponentChildren;
}

/**
 * Combines two sources: the job's state and result from media.feedback, and the picture from the
 * loader. The frame's ref goes to usePicture, so it must stay on an element that is rendered in
 * each state.
 */
export function AssetCard({ media, asset, appearances, pressed, selected, onPress, children }: CardProps): VNode {
  const frame = useRef<HTMLSpanElement>(null);
  const result = media.feedback.resultOf(asset);
  const state = media.feedback.stateOf(asset);
  const picture = usePicture(media.loader, media.sourceOf(asset), frame);
  const label = assetLabel(asset);
  const opens = appearances ? `${label} · 编辑全剧共用版本` : `编辑资产 ${asset.name}`;
  // A press on a picture that failed to load tries the loading again, and still opens or selects
  // the card.
  const press = () => {
    if (picture.state === 'failed') picture.reload();
    onPress();
  };
  // Preact writes false in data- and aria- attributes as the text "false", so `|| undefined` is
  // what leaves them out. The delete button stands beside the large button, not in it, because
  // HTML doesn't allow a button inside a button.
  return (
    <article
      class="asset"
      data-asset-id={asset.id}
      data-kind={asset.kind}
      data-image-state={state.state}
      data-selected={selected || undefined}
      aria-busy={BUSY_STATES.includes(state.state) || undefined}
    >
      <button
        type="button"
        class="studio-asset-open"
        aria-label={pressed === undefined ? opens : `选择资产 ${asset.name}`}
        aria-pressed={pressed}
        disabled={media.locked()}
        onClick={press}
      >
        <span ref={frame} class={picture.state === 'none' ? 'viewfinder frame' : 'picture frame'}>
          {picture.state === 'none' ? Placeholder(state) : picture.note}
          {picture.address && <img src={picture.address} alt="" decoding="async" />}
          {selected && <span class="tag">已选</span>}
        </span>
        <span class="name">
          <b title={label}>{label}</b>
          <small>{roleText(asset)}</small>
        </span>
        {state.label && (
          <span class={`badge plain ${badgeLook(state)}`} title={state.detail || state.label}>
            <span class="one-line">{state.label}</span>
          </span>
        )}
        {children}
        {appearances && (
          <span class="hint one-line" title={appearances}>
            {appearances}
          </span>
        )}
      </button>
      {hasImage(asset) && (
        <Button
          size="s"
          class="over"
          aria-label={`删除 ${label} 的配图`}
          disabled={media.locked() || result?.pending}
          onClick={() => media.work(operation => deleteImage(operation, asset))}
        >
          删除图片
        </Button>
      )}
    </article>
  );
}

/** Only the asset's picture, for other views that show the assets of a shot. */
export function AssetPicture({ media, asset }: { media: StudioMedia; asset: StudioAsset }): VNode {
  const frame = useRef<HTMLSpanElement>(null);
  const picture = usePicture(media.loader, media.sourceOf(asset), frame);
  const label = assetLabel(asset);
  // Without a picture, the last two characters of the name fill the frame: '林小雨' gives '小雨'.
  // Spreading the string splits it by code points, so a rare character made of a surrogate pair
  // isn't cut in half.
  return (
    <span ref={frame} class={picture.address ? 'picture' : 'viewfinder'} title={label}>
      {picture.address ? <img src={picture.address} alt={label} decoding="async" /> : [...asset.name].slice(-2).join('')}
    </span>
  );
}
