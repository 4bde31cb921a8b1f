// The desktop's bridges: objects on `window` through which pages use the desktop program. They exist only in the top window.
// `DaveduReferenceProcessing` also exists in frames.
import type { DownloadNotice, DownloadPreferences, DownloadStatus } from '../../../rules/manual-downloads.ts';

interface LocalFilesInfo {
  ok: true;
  enabled: boolean;
  canTrashLocalFiles: boolean;
  root: string;
  folder: string;
  owner: string;
  count: number;
}

export interface RozudovuLocalFiles {
  readonly enabled: boolean;
  readonly runtimeReady: boolean;
  info(): Promise<LocalFilesInfo>;
  open(): Promise<{ ok: true }>;
  choose(): Promise<LocalFilesInfo & { previousFilesKept?: true }>;
  repairEditorPaths(): Promise<unknown>;
}

export interface DaveduProjectFolders {
  default(): Promise<{ folder: string }>;
  choose(): Promise<{ folder: string; token: string; cancelled?: undefined } | { cancelled: true }>;
  open(id: string): Promise<{ ok: true }>;
}

export interface DaveduDownloadSettings {
  info(): Promise<DownloadPreferences>;
  /** `cancelled` is set if the user chose nothing, or if a chooser was open already. */
  choose(): Promise<DownloadPreferences & { cancelled?: true }>;
  setAsk(value: boolean): Promise<DownloadPreferences>;
  open(): Promise<DownloadPreferences>;
  statuses(urls: string[]): Promise<{ owner: string; items: DownloadStatus[] }>;
  reveal(url: string): Promise<unknown>;
  onNotice(callback: (notice: string | DownloadNotice) => void): () => void;
}

export interface ClientReleaseInfo {
  version: string;
  development: boolean;
  demo: boolean;
  platform: string;
  arch: string;
}

export interface DaveduClientRelease {
  info(): Promise<ClientReleaseInfo>;
  pageUpdates?(action: 'info' | 'check'): Promise<unknown>;
  appUpdates?(action: 'info' | 'check' | 'restart' | 'restart-discard'): Promise<unknown>;
  readDraft?(): Promise<unknown>;
  saveDraft?(value: unknown): Promise<unknown>;
}

export interface DaveduInvitation {
  read(): Promise<string>;
  clear(code: string): Promise<boolean>;
  onLink(callback: (code: string) => void): () => void;
}

export interface DaveduPaymentCheckout {
  open(url: string, options?: unknown): Promise<{ ready: true; loadMs: number }>;
  warm(): Promise<boolean>;
  complete(orderId: string): Promise<boolean>;
  onReturn(callback: (result: { orderId: string; reason: 'merchant-return' | 'closed' }) => void): () => void;
}

export interface RozudovuJianyingDesktop {
  begin(data: unknown): Promise<unknown>;
  chunk(data: unknown): Promise<unknown>;
  finish(token: string): Promise<unknown>;
  abort(token: string): Promise<unknown>;
}

export interface DesktopBridges {
  RozudovuLocalFiles: RozudovuLocalFiles;
  DaveduProjectFolders: DaveduProjectFolders;
  DaveduDownloadSettings: DaveduDownloadSettings;
  DaveduVideoDownloads: { readonly compatible: boolean; readonly original: boolean };
  DaveduReferenceProcessing: { readonly nativePolicy: true };
  DaveduClientRelease: DaveduClientRelease;
  DaveduExternalLink: { open(url: string): Promise<true> };
  DaveduInvitation: DaveduInvitation;
  DaveduPaymentCheckout: DaveduPaymentCheckout;
  RozudovuJianyingDesktop: RozudovuJianyingDesktop;
  DaveduSystemSpeech: { voices(): Promise<unknown>; synthesize(data: unknown): Promise<unknown> };
  /**
   * Encrypted texts that only this user of the computer can read. `read` gives an empty text when nothing is stored, and fails
   * when the stored text can't be read. `write` gives false when it stored nothing, as on every computer without a key store.
   */
  DaveduProtectedText: { read(name: string): Promise<string>; write(name: string, text: string): Promise<boolean> };
}

declare global {
  interface Window extends Partial<DesktopBridges> {}
}
