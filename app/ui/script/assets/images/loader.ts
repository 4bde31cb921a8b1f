// Loads the pictures that cards and dialogs show. A redraw doesn't load a picture again.
import type { RefObject } from 'preact';
import { useEffect, useState } from 'preact/hooks';
import type { StudioImageResult } from '../../../kit/contracts/image.ts';
import { createImageGalleryMedia, type GalleryImage, jobPreviewSource } from '../../../kit/media/gallery-media.tsx';
import type { StudioAsset } from '../../core/types.ts';
import { localSaveText } from './progress.ts';
import { readStaged } from './staged.ts';

interface PictureSource {
  stagedKey?: string;
  dataUrl?: string;
  /** The job that made the picture. */
  result?: StudioImageResult;
}

/** Prefers an uploaded picture, then the library's, then the job's. */
export function pictureSource(asset: StudioAsset, result: StudioImageResult | undefined): PictureSource {
  if (asset.stagedImageKey) return { stagedKey: asset.stagedImageKey };
  if (asset.libraryUrl) return { dataUrl: asset.libraryUrl };
  return result?.dataUrl && !result.expired ? { dataUrl: result.dataUrl, result } : {};
}

type ImageLoader = ReturnType<typeof createStudioImageLoader>;

export function createStudioImageLoader(scopeKey: () => string) {
  const media = createImageGalleryMedia<GalleryImage>(null, { thumbnailSource: image => jobPreviewSource(image.dataUrl) });
  const waiting = new WeakMap<Element, () => void>();
  const nearView = new IntersectionObserver(
    changes => {
      for (const { target, isIntersecting } of changes) if (isIntersecting) waiting.get(target)?.();
    },
    { rootMargin: '200px', scrollMargin: '200px' } as IntersectionObserverInit,
  );
  return {
    scopeKey,
    /** Returns the loaded pictures, without those of another account, project or draft. */
    media() {
      media.reset(scopeKey());
      return media;
    },
    /** Calls `near` once, when the element comes near the visible part. Returns a function that stops the waiting. */
    whenNear(element: Element, near: () => void): () => void {
      const end = () => nearView.unobserve(element);
      waiting.set(element, () => {
        end();
        near();
      });
      nearView.observe(element);
      return end;
    },
    close(): void {
      nearView.disconnect();
      media.reset();
    },
  };
}

export interface LoadedPicture {
  /** "none": there is no picture. "unsaved": the picture loads after it has been saved in the project's folder. */
  state: 'none' | 'unsaved' | 'loading' | 'shown' | 'failed';
  address: string;
  /** The text shown instead of the picture. */
  note: string;
  reload(): void;
}

interface Outcome {
  key: string;
  /** Empty if the picture couldn't be loaded. */
  address: string;
}

async function preloadImage(address: string): Promise<void> {
  const image = new Image();
  await new Promise((resolve, reject) => Object.assign(image, { onload: resolve, onerror: reject, src: address }));
}

/**
 * Loads the whole picture immediately. With `card`, waits until that element is nearly visible, and then loads only a small
 * preview, unless the picture has a `stagedKey`.
 */
export function usePicture(loader: ImageLoader, source: PictureSource, card?: RefObject<Element | null>): LoadedPicture {
  const { stagedKey, dataUrl, result } = source;
  const [outcome, setOutcome] = useState<Outcome>();
  const [attempt, setAttempt] = useState(0);
  const image: GalleryImage = { dataUrl, localSaved: result?.localSaved, expiresAt: result?.expiresAt };
  const unsaved = !!result?.localPreferred && !result.localSaved;
  const key = unsaved || !(stagedKey || dataUrl) ? '' : `${attempt} ${loader.scopeKey()} ${stagedKey ?? dataUrl}`;
  const ready = key && card && dataUrl ? loader.media().preview(image) : '';

  useEffect(() => {
    if (!key || ready) return;
    let current = true;
    let ownAddress = '';
    const addressOf = async () => {
      if (card && dataUrl) return loader.media().thumbnail(image);
      const blob = stagedKey ? await readStaged(stagedKey) : await loader.media().original(image, { priority: true });
      if (!blob || !current) return '';
      ownAddress = URL.createObjectURL(blob);
      await preloadImage(ownAddress);
      return ownAddress;
    };
    const load = async () => {
      const address = await addressOf().catch(() => '');
      if (current) setOutcome({ key, address });
    };
    const endWait = card?.current ? loader.whenNear(card.current, load) : void load();
    return () => {
      current = false;
      endWait?.();
      if (ownAddress) URL.revokeObjectURL(ownAddress);
      setOutcome(undefined);
    };
  }, [key]);

  const picture = (state: LoadedPicture['state'], note = '', address = '') => ({
    state,
    note,
    address,
    reload: () => setAttempt(attempt + 1),
  });
  if (unsaved) return picture('unsaved', localSaveText(result, '本地保存未完成，请重试保存'));
  if (!key) return picture('none');
  if (ready) return picture('shown', '', ready);
  if (outcome?.key !== key) return picture('loading', card ? '正在加载图片…' : '正在加载完整图片…');
  if (outcome.address) return picture('shown', '', outcome.address);
  return picture('failed', card ? '加载失败 · 点击查看' : '图片加载失败，请重新加载');
}
