/**
 * Updates of the installed program. This build has no source for them: the service says "disabled", checks nothing and can't
 * restart into anything. What the road asks of it, the refusal of generation and the headers, already works.
 */
import type { Fetch } from '../../road/fetch.ts';
import { stamp } from '../../road/fetch.ts';
import { HEADER_NAMES, inClass, urlOf } from '../../rules/cloud-paths.ts';
import { Failure } from '../../rules/failure.ts';
import type { AppRelease } from '../../rules/releases.ts';

export interface AppUpdateInfo {
  enabled: boolean;
  supportsDiscardRestart: true;
  status: 'idle' | 'disabled' | 'checking' | 'downloading' | 'verifying' | 'ready' | 'restarting' | 'failed';
  kind: 'app';
  release: AppRelease | null;
  downloadedBytes: number;
  totalBytes: number;
  downloadMethod: 'full' | 'delta';
  transferredBytes: number;
  transferTotalBytes: number;
  reusedBytes: number;
  error: string;
  installError: string;
  manualDownloadUrl: string;
  manualVersion: string;
  development: boolean;
}

export interface RestartOrder {
  kind: 'app' | 'pages';
  file: string;
  release: AppRelease;
  discardUnsaved: boolean;
}

export interface AppUpdatesOptions {
  directory: string;
  origin: string;
  currentVersion: string;
  enabled?: boolean;
  fetcher?: Fetch;
  pageUpdates?: unknown;
  isBusy?: () => boolean;
  restart?: (order: RestartOrder) => Promise<void>;
}

export class AppUpdates {
  status: AppUpdateInfo['status'] = 'disabled';
  error = '';
  release: AppRelease | null = null;
  /** Version whose installer lies verified on this computer. */
  readyVersion = '';

  constructor(private readonly options: AppUpdatesOptions) {}

  async init(): Promise<AppUpdateInfo> {
    return this.info();
  }

  start(): void {}

  close(): void {}

  info(): AppUpdateInfo {
    return {
      enabled: false,
      supportsDiscardRestart: true,
      status: this.status,
      kind: 'app',
      release: this.release,
      downloadedBytes: 0,
      totalBytes: 0,
      downloadMethod: 'full',
      transferredBytes: 0,
      transferTotalBytes: 0,
      reusedBytes: 0,
      error: this.error,
      installError: '',
      manualDownloadUrl: '',
      manualVersion: '',
      development: true,
    };
  }

  async check(): Promise<AppUpdateInfo> {
    return this.info();
  }

  async restart(_options: { discardUnsaved?: boolean } = {}): Promise<AppUpdateInfo> {
    throw new Failure('没有可安装的更新');
  }

  /** Whether a paid request must wait for an update. */
  blocksGeneration(request: Request): boolean {
    const { release } = this;
    if (!release || urlOf(request).origin !== this.options.origin || !inClass(request, 'updateBlocked')) return false;
    return release.updateMode === 'urgent' || (release.updateMode === 'required' && this.readyVersion === release.version);
  }

  /** The request with the truth about updates in its headers, whatever a page wrote there. */
  request(request: Request): Request {
    if (urlOf(request).origin !== this.options.origin) return request;
    return stamp(request, {
      [HEADER_NAMES.updater]: this.status === 'disabled' ? null : '1',
      [HEADER_NAMES.updateReady]: this.readyVersion || null,
    });
  }
}
