/**
 * Updates of the installed program. A release is accepted only if it is signed and not older than the last accepted one. A failed
 * check never removes an accepted release. The installer is downloaded and verified in the background, and then waits until the
 * user wants it.
 */
import type { Fetch } from '../../road/fetch.ts';
import { setHeaders } from '../../road/fetch.ts';
import { readBounded } from '../../rules/bytes.ts';
import { HEADER_NAMES, inClass, urlOf } from '../../rules/cloud-paths.ts';
import { Failure, messageOf } from '../../rules/failure.ts';
import {
  type AppRelease,
  type ClientReleaseFeed,
  compareVersions,
  DOWNLOAD_CDN,
  DOWNLOAD_SITE,
  isVersion,
  MAX_INSTALLER,
} from '../../rules/releases.ts';
import { PUBLIC_KEY } from '../build-settings.ts';
import { withReply } from '../with-reply.ts';
import { removeProgramCopies } from '../restart/handoff.ts';
import { packageUrl, type VerifiedRelease, verifyAppSignature } from './app-release.ts';
import { download } from './download.ts';
import { hasRoomFor, type TransferProgress, type UpdateStatus } from './transfer.ts';
import { UpdateCache } from './update-cache.ts';
import { installerStartError, isDiskFull, diskFullError, UpdateFailure, updateError } from './update-error.ts';

const MAX_FEED_BYTES = 128 * 1024;
const FIRST_CHECK_MS = 15_000;
const CHECK_EVERY_MS = 30 * 60_000;
const MANUAL_PATH = /^\/releases\/[\d.]+\/[0-9a-f]{64}\/DaveduAI-Setup-[\d.]+-x64\.exe$/;

/** The state of the updates, as it is sent to the pages. */
export interface AppUpdateInfo extends TransferProgress {
  enabled: boolean;
  supportsDiscardRestart: true;
  kind: 'app';
  release: AppRelease | null;
  totalBytes: number;
  error: string;
  /** Says that an earlier installation failed. Empty if none did. */
  installError: string;
  /** Where the browser can download a newer version. Set even if this program can't accept that version. */
  manualDownloadUrl: string;
  manualVersion: string;
  development: boolean;
}

export interface RestartOrder {
  kind: 'app' | 'pages';
  /** The verified installer. */
  file: string;
  release: AppRelease;
  discardUnsaved: boolean;
}

export interface AppUpdatesOptions {
  directory: string;
  origin: string;
  currentVersion: string;
  fetcher: Fetch;
  restart(order: RestartOrder): Promise<void>;
  enabled?: boolean;
  verificationKey?: string;
  /** Other systems than Windows x64 get no installer. */
  system?: { platform: string; arch: string };
  /** True while the media library transfers files. The download of an update waits for them. */
  isBusy?: () => boolean;
  /** Bytes in a second on average; 0 for no limit. */
  maxRate?: number;
  idleMs?: number;
}

export class AppUpdates implements TransferProgress {
  status: UpdateStatus;
  error = '';
  release: VerifiedRelease | null = null;
  /** The version whose verified installer is on this computer. */
  readyVersion = '';
  downloadMethod: 'full' | 'delta' = 'full';
  downloadedBytes = 0;
  transferredBytes = 0;
  transferTotalBytes = 0;
  reusedBytes = 0;

  private readonly options;
  private readonly cache: UpdateCache;
  private baseRelease: VerifiedRelease | null = null;
  /** Like `highestRevision`, this value never decreases. Otherwise an older release could be accepted again. */
  private highestSignedAt = 0;
  private highestRevision = 0;
  private installError = '';
  private manualDownloadUrl = '';
  private manualVersion = '';
  private checking?: Promise<AppUpdateInfo>;
  private controller?: AbortController;
  private restarting?: Promise<AppUpdateInfo>;
  private timers: NodeJS.Timeout[] = [];
  private closed = false;

  constructor(options: AppUpdatesOptions) {
    this.options = {
      enabled: true,
      verificationKey: PUBLIC_KEY,
      system: process as { platform: string; arch: string },
      isBusy: () => false,
      maxRate: 4 * 1024 * 1024,
      idleMs: 45_000,
      ...options,
    };
    const { origin } = options;
    if (!origin.startsWith('https://') || URL.parse(origin)?.origin !== origin) throw new Failure('更新服务地址无效');
    this.cache = new UpdateCache(options.directory);
    this.status = this.options.enabled ? 'idle' : 'disabled';
  }

  info(): AppUpdateInfo {
    const { enabled } = this.options;
    return {
      enabled,
      supportsDiscardRestart: true,
      status: this.status,
      kind: 'app',
      release: this.release,
      downloadedBytes: this.downloadedBytes,
      totalBytes: this.release?.bytes ?? 0,
      downloadMethod: this.downloadMethod,
      transferredBytes: this.transferredBytes,
      transferTotalBytes: this.transferTotalBytes,
      reusedBytes: this.reusedBytes,
      error: this.error,
      installError: this.installError,
      manualDownloadUrl: this.manualDownloadUrl,
      manualVersion: this.manualVersion,
      development: !enabled,
    };
  }

  /** Restores the state of the last run. */
  async init(): Promise<AppUpdateInfo> {
    if (!this.options.enabled) return this.info();
    await this.cache.ensureDirectory();
    // Ignore missing or damaged data: the next check fetches it again.
    await this.restore().catch(error => isDiskFull(error) && this.fail(error));
    if (await this.cache.lastInstallationFailed(this.options.currentVersion).catch(() => false)) {
      this.installError = '上次自动安装未完成，已保留更新包。请重试重启更新，或从官网下载完整安装包。';
    }
    return this.info();
  }

  private async restore(): Promise<void> {
    const { currentVersion } = this.options;
    const state = await this.cache.readState();
    const atLeastZero = (value: unknown) => (Number.isSafeInteger(value) && (value as number) > 0 ? (value as number) : 0);
    this.highestSignedAt = atLeastZero(state.highestSignedAt);
    this.highestRevision = atLeastZero(state.highestRevision);
    for (const stored of [state.release, state.base]) this.baseRelease ??= await this.asBase(stored).catch(() => null);
    if (!state.release) return;
    const release = this.verified(state.release);
    if (release.bytes > MAX_INSTALLER || compareVersions(release.version, currentVersion) <= 0) return;
    this.release = release;
    await this.cache.verify(release);
    await this.becomeReady(release);
  }

  /** Returns the running version's release if its installer is still there. The file is hashed only when a delta needs it. */
  private async asBase(stored: unknown): Promise<VerifiedRelease | null> {
    const release = this.verified(stored);
    if (release.version !== this.options.currentVersion || release.bytes > MAX_INSTALLER) return null;
    const { size } = await this.cache.safeFile(this.cache.file(release.sha256));
    return size === release.bytes ? release : null;
  }

  private verified(value: unknown): VerifiedRelease {
    const release = verifyAppSignature(value, this.options.verificationKey);
    packageUrl(release, this.options.origin);
    return release;
  }

  /** Offers the verified installer. Fails if the disk has no room for starting it. */
  private async becomeReady(release: VerifiedRelease): Promise<void> {
    this.downloadedBytes = release.bytes;
    if (!(await hasRoomFor(0, { cache: this.cache }))) throw diskFullError();
    this.readyVersion = release.version;
    this.status = 'ready';
  }

  /** Shows why the update failed. An installer that is ready stays ready, unless the disk has no room for starting it. */
  private fail(error: unknown): void {
    const told = isDiskFull(error) ? diskFullError() : error;
    if (isDiskFull(error)) this.readyVersion = '';
    this.status = this.isReady() ? 'ready' : 'failed';
    this.error =
      told instanceof UpdateFailure ? told.updateMessage : '更新准备失败，当前版本可以继续使用；请稍后重试或从官网下载安装';
  }

  private isReady(): boolean {
    return this.readyVersion !== '' && this.readyVersion === this.release?.version;
  }

  private persist(): Promise<void> {
    const { highestSignedAt, highestRevision, release, baseRelease: base } = this;
    return this.cache.writeState({ highestSignedAt, highestRevision, release, base });
  }

  /** Reads what the cloud publishes. */
  private readFeed(signal: AbortSignal): Promise<ClientReleaseFeed> {
    const { origin, fetcher, idleMs } = this.options;
    const ask = (signal: AbortSignal) => fetcher(new Request(`${origin}/api/client-release`, { signal }));
    return withReply({ signal, totalMs: idleMs }, ask, async ({ status, body }, limit) => {
      if (status !== 200 || !body) throw updateError('暂时无法检查更新，稍后会自动重试');
      const invalid = () => updateError('更新信息格式无效');
      const text = new TextDecoder().decode(await limit.wait(() => readBounded(body, MAX_FEED_BYTES, invalid)));
      const feed = JSON.parse(text) as ClientReleaseFeed | null;
      if (feed?.ok !== true || !Number.isSafeInteger(feed.revision) || feed.revision < 0) throw invalid();
      return feed;
    });
  }

  /** Looks for a new release and downloads its installer. Calls during a running check share its result. */
  check(): Promise<AppUpdateInfo> {
    if (!this.options.enabled || this.closed || this.restarting) return Promise.resolve(this.info());
    this.checking ??= this.runCheck().finally(() => {
      this.checking = undefined;
    });
    return this.checking;
  }

  private async runCheck(): Promise<AppUpdateInfo> {
    const { signal } = (this.controller = new AbortController());
    this.error = '';
    // A verified installer stays on offer while the cloud is asked for a newer one.
    if (!this.isReady()) this.status = 'checking';
    // Remove the program copies that installed earlier updates. Try it at each check: right after the start, the last copy may
    // still be running, and Windows can't delete it then.
    await removeProgramCopies(this.options.directory);
    try {
      const release = await this.accept(await this.readFeed(signal), signal);
      if (release) await this.prepare(release, signal);
    } catch (error) {
      // If the check was stopped, the code that stopped it sets the status.
      if (!signal.aborted) this.fail(error);
    }
    return this.info();
  }

  /** Returns the published release, or null if there is no newer one. Throws if the release can't be accepted. */
  private async accept(feed: ClientReleaseFeed, signal: AbortSignal): Promise<VerifiedRelease | null> {
    signal.throwIfAborted();
    const { currentVersion, system } = this.options;
    if (feed.revision < this.highestRevision) throw updateError('更新信息早于已验证发布，已保留准备好的更新');
    const candidate = feed.availableReleases?.app ?? feed.app ?? null;
    if (candidate && !isVersion(candidate.version)) throw updateError('更新信息格式无效，已保留已验证版本');
    const offered = candidate && compareVersions(candidate.version, currentVersion) > 0 ? candidate : null;
    if (this.release && (!offered || compareVersions(offered.version, this.release.version) < 0)) {
      throw updateError('更新信息未包含已验证版本，已保留准备好的更新');
    }
    this.offerManually(offered);
    if (!offered) {
      Object.assign(this, { readyVersion: '', status: 'idle', downloadedBytes: 0 });
      await this.persist();
      return null;
    }

    if (system.platform !== 'win32' || system.arch !== 'x64') throw updateError('当前系统请使用对应平台的完整安装包');
    const release = this.verified(offered);
    if (release.bytes > MAX_INSTALLER) throw updateError('更新包超出支持范围，请使用完整安装包');
    if (release.signature.issuedAt < this.highestSignedAt) throw updateError('更新信息早于已验证版本，已保留当前软件');
    const { version, sha256, bytes } = this.release ?? {};
    if (release.version !== version || release.sha256 !== sha256 || release.bytes !== bytes) {
      Object.assign(this, { readyVersion: '', status: 'checking', downloadedBytes: 0 });
    }
    this.release = release;
    this.highestSignedAt = release.signature.issuedAt;
    this.highestRevision = feed.revision;
    await this.persist();
    signal.throwIfAborted();
    return release;
  }

  /** Offers a download with the browser. No signature is needed for this, because nothing is installed automatically. */
  private offerManually(release: AppRelease | null): void {
    const url = URL.parse(String(release?.downloadUrl));
    const official =
      url &&
      [this.options.origin, DOWNLOAD_SITE, DOWNLOAD_CDN].includes(url.origin) &&
      !url.username &&
      !url.password &&
      !url.hash &&
      MANUAL_PATH.test(url.pathname);
    this.manualDownloadUrl = official ? url.href : '';
    this.manualVersion = official && release ? release.version : '';
  }

  private async prepare(release: VerifiedRelease, signal: AbortSignal): Promise<void> {
    try {
      await this.cache.verify(release, { reuseUnchanged: true, signal });
    } catch {
      signal.throwIfAborted();
      this.readyVersion = '';
      this.status = 'checking';
      await download({ ...this.options, cache: this.cache, release, base: this.baseRelease, signal, progress: this });
    }
    signal.throwIfAborted();
    await this.becomeReady(release);
  }

  /** Returns true if a paid request must wait until an update is installed. */
  blocksGeneration(request: Request): boolean {
    const { release } = this;
    if (!release || urlOf(request).origin !== this.options.origin || !inClass(request, 'updateBlocked')) return false;
    return release.updateMode === 'urgent' || (release.updateMode === 'required' && this.isReady());
  }

  /** Tells the cloud in the request's headers about updates, and replaces what a page wrote there. */
  request(request: Request): Request {
    if (urlOf(request).origin !== this.options.origin) return request;
    return setHeaders(request, {
      [HEADER_NAMES.updater]: this.options.enabled ? '1' : null,
      [HEADER_NAMES.updateReady]: this.readyVersion || null,
    });
  }

  /** Ends the program to install the update that is ready. If that fails, the program keeps running and the call throws. */
  restart({ discardUnsaved = false } = {}): Promise<AppUpdateInfo> {
    this.restarting ??= this.runRestart(discardUnsaved === true).finally(() => {
      this.restarting = undefined;
    });
    return this.restarting;
  }

  private async runRestart(discardUnsaved: boolean): Promise<AppUpdateInfo> {
    if (this.closed || this.status !== 'ready' || !this.release) throw new Failure('更新尚未准备完成');
    // Install this release, even if the running check accepts another one before it stops.
    const release = Object.freeze(verifyAppSignature(this.release, this.options.verificationKey));
    this.status = 'restarting';
    this.error = '';
    this.installError = '';
    try {
      this.controller?.abort(new Failure('更新下载已停止'));
      await this.checking;
      const file = await this.cache.verify(release).catch(error => Promise.reject(installerStartError(error)));
      await this.options.restart({ kind: 'app', file, release, discardUnsaved });
      return this.info();
    } catch (cause) {
      const error = isDiskFull(cause) ? diskFullError() : cause;
      const lost = isDiskFull(error) || (error instanceof UpdateFailure && error.reset);
      if (lost) this.readyVersion = '';
      this.status = lost ? 'failed' : 'ready';
      this.error = messageOf(error, '当前工作尚未保存，请稍后重启');
      throw error;
    }
  }

  start(): void {
    if (!this.options.enabled || this.closed) return;
    const look = () => void this.check();
    this.timers = [setTimeout(look, FIRST_CHECK_MS), setInterval(look, CHECK_EVERY_MS)];
    for (const timer of this.timers) timer.unref();
  }

  close(): void {
    this.closed = true;
    for (const timer of this.timers) clearTimeout(timer);
    this.controller?.abort(new Failure('更新下载已停止'));
  }
}
