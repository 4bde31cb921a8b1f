// Small parts that the panel and the shot review share.
import type { ComponentProps, VNode } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { Icon } from '../../../kit/design/icon.tsx';
import type { PageAsset } from '../../assets/state.ts';
import { assetThumbnailCache, thumbnailSource } from '../../assets/thumbnails.ts';
import { mediaIcon } from '../../composer/tags.ts';
import { batchMediaType } from '../../planning/shot-plan.ts';

/** Shown until the picture's thumbnail has loaded. */
const NO_PICTURE = 'data:image/svg+xml,%3Csvg xmlns="http://www.w3.org/2000/svg"/%3E';

function Picture({ source }: { source: string }): VNode {
  const picture = useRef<HTMLImageElement>(null);
  useLayoutEffect(() => {
    const image = picture.current;
    if (!image) return undefined;
    image.src = NO_PICTURE;
    let isWanted = true;
    const seen = new IntersectionObserver(async changes => {
      if (!changes.some(change => change.isIntersecting)) return;
      seen.disconnect();
      const small = await assetThumbnailCache()
        ?.preview(source, () => isWanted)
        .catch(() => undefined);
      if (small && isWanted) image.src = small;
    });
    seen.observe(image);
    return () => {
      isWanted = false;
      seen.disconnect();
    };
  }, [source]);
  return <img ref={picture} class="batch-thumb" alt="" draggable={false} />;
}

/** Returns null for an asset that the library no longer has. */
export function Thumb({ asset }: { asset: PageAsset | undefined }): VNode | null {
  if (!asset) return null;
  const type = batchMediaType(asset);
  return type === 'image' ? <Picture source={thumbnailSource(asset)} /> : <Icon name={mediaIcon(type)} class="batch-thumb" />;
}

/** Returns the ref of a text field. Redrawing the panel keeps what the user is typing; only a new `text` replaces it. */
function useTyped<Field extends HTMLInputElement | HTMLTextAreaElement>(text: string) {
  const field = useRef<Field>(null);
  useLayoutEffect(() => {
    if (field.current && field.current.value !== text) field.current.value = text;
  }, [text]);
  return field;
}

interface Committed {
  text: string;
  /** Called when the user has changed the text and leaves the field. */
  onCommit(text: string): void;
}
type Native<Tag extends 'input' | 'textarea'> = Pick<ComponentProps<Tag>, 'id' | 'disabled' | 'placeholder' | 'aria-label'>;

export function TextField({ text, onCommit, ...native }: Committed & Native<'input'>): VNode {
  return (
    <input
      {...native}
      ref={useTyped<HTMLInputElement>(text)}
      class="input"
      onChange={event => onCommit(event.currentTarget.value)}
    />
  );
}

export function TextArea({ text, onCommit, ...native }: Committed & Native<'textarea'>): VNode {
  const field = useTyped<HTMLTextAreaElement>(text);
  return (
    <textarea {...native} ref={field} class="input" spellcheck={false} onChange={event => onCommit(event.currentTarget.value)} />
  );
}
