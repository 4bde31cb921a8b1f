// The configuration of the image service, and the user's choices.
import { own } from '../../../rules/records.ts';
import { type ImageGenerationConfig, type ImageTier, readImageConfig } from '../../kit/image-job.ts';
import { READY, type Session } from '../session.ts';

const CONFIG_MS = 15_000;

/** The values of the four lists. */
export interface ImageChoices {
  resolution: string;
  ratio: string;
  count: string;
  steps: string;
}

function aspectOf(ratio: string): number {
  const [width = 0, height = 0] = ratio.split(':').map(Number);
  return width > 0 && height > 0 ? width / height : Number.NaN;
}

/**
 * Returns the offered ratio that is nearest to the wanted one. A ratio twice as wide and one half as wide are equally near. If
 * two are equally near, the first one is returned.
 */
function nearestRatio(wanted: string, offered: readonly string[]): string {
  if (offered.includes(wanted)) return wanted;
  let best = { ratio: offered[0] ?? '', distance: Infinity };
  for (const ratio of offered) {
    const distance = Math.abs(Math.log(aspectOf(ratio) / aspectOf(wanted)));
    if (distance < best.distance) best = { ratio, distance };
  }
  return best.ratio;
}

export class ImageSettings {
  config: ImageGenerationConfig | null = null;
  choices: ImageChoices = { resolution: '1k', ratio: '1:1', count: '1', steps: '6' };
  /** Set by the script studio. It replaces the user's choice. */
  studioRatio = '';
  private loading: { version: number; done: Promise<void> } | null = null;
  /** The error about the configuration in the status line. It is cleared when the service turns out to be usable. */
  private shownError: Session['status'] | null = null;

  constructor(
    private readonly session: Session,
    private readonly onConfig: () => void,
  ) {}

  get resolutionOptions(): Record<string, ImageTier> {
    return this.config?.resolutions ?? { '1k': { label: '标准（默认）', sizes: this.config?.sizes ?? {} } };
  }

  get tier(): ImageTier | undefined {
    return own(this.resolutionOptions, this.choices.resolution);
  }

  /** The size for the chosen tier and ratio. Empty if the tier doesn't offer this ratio. */
  get selectedImageSize(): string {
    return own(this.tier?.sizes ?? {}, this.choices.ratio) ?? '';
  }

  get referencesAllowed(): boolean {
    return this.config?.referenceEnabled !== false;
  }

  priceOf(tier: ImageTier | undefined): number {
    return Number(tier?.price ?? this.config?.price) || 0;
  }

  /** Until the configuration is loaded, choices are taken without a check. */
  choose(change: Partial<ImageChoices> = {}): void {
    const choices = { ...this.choices, ...change };
    if (this.config) {
      if (!own(this.resolutionOptions, choices.resolution)) choices.resolution = Object.keys(this.resolutionOptions)[0] ?? '';
      choices.ratio = nearestRatio(choices.ratio, Object.keys(own(this.resolutionOptions, choices.resolution)?.sizes ?? {}));
    }
    choices.ratio = this.studioRatio || choices.ratio;
    if (JSON.stringify(choices) === JSON.stringify(this.choices)) return;
    this.choices = choices;
    this.session.redraw('composer');
  }

  fixRatio(ratio: string): void {
    if (ratio === this.studioRatio) return;
    this.studioRatio = ratio;
    this.choose();
    this.session.redraw('composer');
  }

  loadImageConfig(): Promise<void> {
    const { owner, accountSessionVersion: version } = this.session;
    if (!owner) return Promise.resolve();
    if (this.loading?.version === version) return this.loading.done;
    const done = this.read().finally(() => {
      if (this.loading?.done === done) this.loading = null;
    });
    this.loading = { version, done };
    return done;
  }

  private async read(): Promise<void> {
    const { session } = this;
    const scope = session.capture();
    try {
      const config = (await readImageConfig({ timeoutMs: CONFIG_MS })) ?? {};
      if (!scope.current() || JSON.stringify(config) === JSON.stringify(this.config)) return;
      this.config = config;
      this.choose();
      this.onConfig();
      if (config.configured) {
        if (session.status === this.shownError) session.setStatus(READY);
        return session.redraw('composer');
      }
      session.setStatus('图片生成尚未配置或已停用，请联系管理员在后台配置生图 API。', 'error');
    } catch (error) {
      if (!scope.current()) return;
      this.config = null;
      session.report(error, '无法加载生图配置，请刷新重试');
    }
    this.shownError = session.status;
  }
}
