// One asset in the library's grid. A card whose data hasn't changed isn't redrawn.
import { Component, type VNode } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { Button } from '../../kit/design/button.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { VideoThumbnails } from '../../kit/media/video-posters.ts';
import { signedInName } from '../account/state.ts';
import { assetMediaType } from './helpers.ts';
import { bindImageFallback } from './pictures.ts';
import type { PageAsset } from './state.ts';
import { assetThumbnailCache, thumbnailSource } from './thumbnails.ts';

/** Where an asset can be seen or heard in full. */
export function assetPreviewSrc(asset: PageAsset | null | undefined): string {
  if (!asset) return '';
  // The object URL is kept on the asset, so later calls return the same address. A fresh one at
  // each render would change the player's key and source, and the player would be built anew each
  // time.
  if (!asset.previewUrl && asset.blob) asset.previewUrl = URL.createObjectURL(asset.blob);
  return asset.previewUrl || asset.url || asset.src || asset.dataUrl || '';
}

// ---- Picture, video and sound

function showPicture(image: HTMLImageElement, asset: PageAsset): void {
  const source = thumbnailSource(asset);
  // The fallback list is built when it is needed, so it uses the addresses that the asset has at
  // that moment.
  const further = () => bindImageFallback(image, [source, asset.dataUrl, asset.url, asset.src]);
  image.onerror = () => {
    // The handler removes itself before it hands over, so a later failure can't start the fallback
    // a second time.
    image.onerror = null;
    further();
  };
  // The element is reused when the asset changes, so a mark from an earlier source has to go
  // before a branch is chosen.
  delete image.dataset.thumbnailSrc;
  // A local preview comes first, because it needs neither the thumbnail cache nor the network.
  if (asset.previewUrl) image.src = asset.previewUrl;
  else if (assetThumbnailCache()?.key(source)) {
    // The image is left without a source and only carries the wanted address as a mark. Removing
    // `src` keeps the previous picture from standing in for the new one.
    image.removeAttribute('src');
    image.dataset.thumbnailSrc = source;
  } else {
    image.onerror = null;
    further();
  }
}

function Picture({ asset }: { asset: PageAsset }): VNode {
  const image = useRef<HTMLImageElement>(null);
  const { previewUrl, version } = asset;
  // The source is set by hand and not in the markup, so it has to be set again when one of these
  // values changes. A new `version` does this even if the addresses stay the same.
  useLayoutEffect(() => {
    if (image.current) showPicture(image.current, asset);
  }, [previewUrl, version, thumbnailSource(asset)]);
  return (
    <div class="picture">
      <img ref={image} alt={asset.name} loading="lazy" decoding="async" draggable={false} />
      <Icon name="image" />
    </div>
  );
}

/**
 * Shared by the video players on the page and created with the first one, so a library with sound
 * alone doesn't create it.
 */
let posters: VideoThumbnails | undefined;

/** The player loads its file only when the user plays it. */
function Player({ asset, type }: { asset: PageAsset; type: 'audio' | 'video' }): VNode {
  const player = useRef<HTMLVideoElement & HTMLAudioElement>(null);
  const source = assetPreviewSrc(asset);
  useLayoutEffect(() => {
    // The element is captured here for the cleanup. A new source also changes the `key`, so by the
    // time the cleanup runs the ref may be empty or hold the new player.
    const element = player.current;
    if (!element) return undefined;
    if (type === 'video') {
      posters ??= new VideoThumbnails(signedInName);
      posters.add(element, source, () => undefined);
    }
    return () => {
      posters?.remove(element);
      // A removed player would otherwise keep its file open.
      element.pause();
      element.removeAttribute('src');
      // Removing the attribute alone doesn't unload a media element; `load()` makes it drop the
      // old file.
      element.load();
    };
  }, [source]);
  if (type === 'video')
    return (
      <div class="picture">
        <video key={source} ref={player} src={source} controls playsInline preload="none" aria-label={asset.name} />
      </div>
    );
  return (
    <>
      <span class="sound" role="img" aria-label="音频资产">
        <Icon name="music" />
      </span>
      <audio key={source} ref={player} src={source} controls preload="none" aria-label={asset.name} />
    </>
  );
}

// ---- The card

export interface CardActions {
  rename(asset: PageAsset): void;
  /** Ends the renaming. Without `text`, the asset keeps its old name. */
  endRename(asset: PageAsset, text?: string): void;
  copy(asset: PageAsset): void;
  retry(asset: PageAsset): void;
  /** The card has come near the view and waits for its picture. */
  filled(): void;
}

/**
 * `busy` disables every button on the card, while `duplicating` disables only the one that copies.
 * `renaming` replaces the name and its buttons with a text field.
 */
export interface CardProps {
  asset: PageAsset;
  selected: boolean;
  /** The one card that Tab stops at. */
  reachable: boolean;
  renaming: boolean;
  busy: boolean;
  duplicating: boolean;
  actions: CardActions;
}

/**
 * Lists values and not just the asset, because an asset can be changed in place, as
 * `assetPreviewSrc` does, and the object would then look unchanged. A new field that the card
 * draws must be added here, or its changes won't show. `projectUses` is joined so that its content
 * is compared, not the array. `actions` is left out, so a new actions object alone doesn't reach
 * the buttons already drawn.
 */
const shownOf = ({ asset, reachable, renaming, busy, duplicating }: CardProps): unknown[] => [
  asset,
  asset.name,
  asset.mimeType,
  asset.previewUrl,
  asset.dataUrl,
  asset.url,
  asset.thumbnailUrl,
  asset.version,
  asset.pendingUpload,
  asset.saveError,
  asset.mediaMissing,
  asset.projectAlias,
  asset.projectName,
  asset.projectUses?.join(),
  reachable,
  renaming,
  busy,
  duplicating,
];

function NameField({ asset, actions }: Pick<CardProps, 'asset' | 'actions'>): VNode {
  const field = useRef<HTMLInputElement>(null);
  // Runs once, when the field appears, so later renders don't select the text again while the user
  // types.
  useLayoutEffect(() => {
    field.current?.focus();
    field.current?.select();
  }, []);
  return (
    <input
      ref={field}
      class="input"
      defaultValue={asset.name}
      aria-label="名称"
      onKeyDown={event => {
        // Keeps typed keys from the handlers of the elements around the field. On the card, for
        // example, the space bar switches the selection.
        event.stopPropagation();
        // During input with an IME, Enter confirms a candidate and must not end the renaming.
        if (event.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
        // Both are read before `endRename`, since ending the renaming can take the field out of
        // the card.
        const { value, parentElement: card } = event.currentTarget;
        actions.endRename(asset, event.key === 'Enter' ? value : undefined);
        // Returns the keyboard to the card. If the field is still in the page, losing focus fires
        // `onBlur`, so `endRename` can be called a second time for the same asset.
        card?.focus({ preventScroll: true });
      }}
      onBlur={event => actions.endRename(asset, event.currentTarget.value)}
    />
  );
}

function CardBody({ asset, reachable, renaming, busy, duplicating, actions }: CardProps): VNode {
  const type = assetMediaType(asset);
  // The condition is the alias or a non-empty list of uses, and only then is a name chosen: the
  // project's name first, else the joined uses. A `projectName` alone shows nothing.
  const uses = asset.projectAlias || asset.projectUses?.length ? asset.projectName || asset.projectUses?.join('、') : '';
  // The buttons follow their card, so Tab passes through the controls of one card and not of the
  // whole grid.
  const tabIndex = reachable ? 0 : -1;
  return (
    <>
      {asset.mediaMissing ? (
        <p class="picture missing">原文件失效，请在项目资产库重新上传</p>
      ) : type === 'image' ? (
        <Picture asset={asset} />
      ) : (
        <Player asset={asset} type={type} />
      )}
      {renaming ? (
        <NameField asset={asset} actions={actions} />
      ) : (
        <div class={`name ${uses ? 'short' : ''}`.trim()}>
          <b title={asset.name}>{asset.name}</b>
          <span class="acts">
            {type === 'image' && (
              <Button
                kind="quiet"
                size="s"
                title="复制图片并创建独立素材"
                tabIndex={tabIndex}
                disabled={busy || duplicating || asset.pendingUpload}
                onClick={() => actions.copy(asset)}
              >
                复制
              </Button>
            )}
            <Button
              kind="quiet"
              size="s"
              class="only-icon"
              icon="pencil"
              title="修改名称"
              aria-label={`修改名称 ${asset.name}`}
              tabIndex={tabIndex}
              disabled={busy}
              onClick={() => actions.rename(asset)}
            />
          </span>
        </div>
      )}
      {uses && <small class="one-line">剧目：{uses}</small>}
      {asset.pendingUpload && (
        <Button
          size="s"
          class="retry"
          icon="triangle-alert"
          title={asset.saveError}
          tabIndex={tabIndex}
          disabled={busy}
          onClick={() => actions.retry(asset)}
        >
          重试保存
        </Button>
      )}
    </>
  );
}

export class AssetCard extends Component<CardProps> {
  /**
   * The values at the last render; `render` writes them and `shouldComponentUpdate` compares
   * against them.
   */
  private shown: unknown[] = [];

  override componentDidMount(): void {
    this.props.actions.filled();
  }

  override shouldComponentUpdate(next: CardProps): boolean {
    // The old and new props may hold the very same asset object, so comparing them would miss
    // changes made in place. The saved values reveal these. `selected` is a plain prop and can be
    // compared directly.
    return next.selected !== this.props.selected || shownOf(next).some((value, index) => !Object.is(value, this.shown[index]));
  }

  override render(props: CardProps): VNode {
    const { asset, selected, reachable } = props;
    this.shown = shownOf(props);
    return (
      <figure
        class="asset"
        data-asset={asset.id}
        data-selected={selected || undefined}
        role="group"
        tabIndex={reachable ? 0 : -1}
        aria-label={`${asset.name}，${selected ? '已选中' : '未选中'}，按空格切换选择`}
      >
        <CardBody {...props} />
      </figure>
    );
  }
}
