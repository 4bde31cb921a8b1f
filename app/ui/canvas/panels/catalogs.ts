// The models that a card can generate with, and their prices. They are read when a card's settings are first shown, or when a
// configuration card for pictures is drawn.
import { objectOf, stringOf } from '../../../rules/records.ts';
import type { VideoServiceModel } from '../../kit/contracts/video.ts';
import { type ImageGenerationConfig, readImageConfig } from '../../kit/image-job.ts';
import { request } from '../../kit/request.ts';
import type { Mode } from '../board/document.ts';

const READ_MS = 15_000;

type LoadState = 'idle' | 'loading' | 'ready' | 'error';

/** A row from the price list has only an id and a name: it is shown, but can't be used. */
type VideoRow = Pick<VideoServiceModel, 'id' | 'name'> & Partial<VideoServiceModel>;

export const isReady = (row: VideoRow | undefined): row is VideoServiceModel =>
  !['unavailable', 'loading', 'incomplete'].includes(row?.catalogStatus ?? '') &&
  Boolean(row?.durations?.length && row.ratios?.length && row.variants?.length);

function priceListRows(entries: unknown[]): VideoRow[] {
  const models = entries.map(objectOf).filter(({ id }) => id);
  return models.map(({ id, displayName, name }, index) => ({
    id: stringOf(id),
    name: stringOf(displayName) || stringOf(name) || `视频模型 ${index + 1}`,
  }));
}

export class Catalogs {
  /** The image configuration and the video price list load together and share this state. */
  modelState: LoadState = 'idle';
  videoCatalogState: LoadState = 'idle';
  imageFailed = false;
  imageSettings?: ImageGenerationConfig;
  video: VideoRow[] = [];
  private loading?: Promise<void>;
  private isPreloaded = false;

  constructor(
    private readonly readVideoCatalog: () => Promise<VideoServiceModel[]>,
    private readonly onChange: () => void,
  ) {}

  videoRow(id: string | undefined): VideoRow | undefined {
    return this.videoCatalogState === 'ready' ? this.video.find(row => row.id === id) : undefined;
  }

  /** Loads the models. If they are being loaded already, returns the promise of that load. */
  loadModels(): Promise<void> {
    this.loading ??= this.readModels().finally(() => {
      this.loading = undefined;
    });
    return this.loading;
  }

  /** Loads the models before any settings are shown. Tries only once: after a failure, showing a card's settings loads them. */
  async preloadModels(): Promise<void> {
    const isNeeded = !this.isPreloaded && this.modelState === 'idle';
    if (!isNeeded) return;
    this.isPreloaded = true;
    await this.loadModels();
    if (this.modelState === 'error') Object.assign(this, { modelState: 'idle', imageFailed: false });
  }

  async loadVideoModels(): Promise<void> {
    if (this.videoCatalogState === 'loading') return;
    this.videoCatalogState = 'loading';
    try {
      this.video = await this.readVideoCatalog();
      this.videoCatalogState = 'ready';
    } catch {
      this.videoCatalogState = 'error';
    }
    this.onChange();
  }

  /** Reads the loaded models of this mode again, because prices change. If that fails, the known ones stay. */
  async refresh(mode: Mode): Promise<void> {
    if (mode === 'image' && this.imageSettings) this.imageSettings = await readImageConfig({ timeoutMs: READ_MS });
    if (mode === 'video' && this.videoCatalogState === 'ready') this.video = await this.readVideoCatalog();
    this.onChange();
  }

  private async readModels(): Promise<void> {
    this.modelState = 'loading';
    const limit = { timeoutMs: READ_MS };
    const [image, prices] = await Promise.allSettled([readImageConfig(limit), request('/api/derodo/pricing', limit)]);
    this.imageFailed = image.status === 'rejected';
    this.imageSettings = image.status === 'fulfilled' ? image.value : undefined;
    const listed = prices.status === 'fulfilled' && objectOf(prices.value).data;
    if (this.videoCatalogState !== 'ready' && Array.isArray(listed)) this.video = priceListRows(listed);
    this.modelState = this.imageFailed || prices.status === 'rejected' ? 'error' : 'ready';
    this.onChange();
  }
}
