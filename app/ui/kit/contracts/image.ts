// The functions of the image page that the script studio calls. The studio shows this page in a frame
// (`/image.html?project=…&studioEmbed=1`). The page itself keeps the image jobs and their records, and saves the images. When a
// function refuses a request, the error's message is meant for the user.
import type { AssetKind } from '../../../rules/asset-kinds.ts';
import type { ImageStyleRef } from '../image-job.ts';
import type { LibraryAsset } from './projects.ts';

/** An uploaded reference image. */
export interface ImageReference {
  url: string;
  name: string;
}

export interface StudioImageScope {
  owner: string;
  projectId: string;
  documentId: string;
}

/** An image that the studio wants. `generateStudioAssets` skips it if the document already has a job for its key. */
export interface StudioImageEntry {
  key: string;
  name: string;
  kind: AssetKind;
  /** 1 to 2048 characters. */
  prompt: string;
  reference?: ImageReference | null;
  styleRef?: ImageStyleRef;
}

/** Compared as JSON text, so the order of the fields counts. */
export interface StudioImageOptions {
  ratio: string;
  resolution: string;
  steps: number;
  /** "1024x1024"; empty if the resolution isn't offered in this ratio. */
  size: string;
}

export type LocalSaveState = 'queued' | 'saving' | 'saved' | 'error' | 'missing';

export interface StudioImageResult {
  id: string;
  key: string;
  assetId?: string;
  /** True after the image was saved to the asset library. */
  saved: boolean;
  pending: boolean;
  accepted: boolean;
  progressStatus: string;
  error: string;
  dataUrl: string;
  name: string;
  ratio: string;
  resolution: string;
  steps: number;
  /** On a failed image: the job of its newest retry. */
  retryJobId?: string;
  /** Absent after the image was saved locally. */
  expiresAt?: number | string;
  /** The cloud removed the image before it could be saved: it has to be made again. */
  expired?: boolean;
  localPreferred: boolean;
  localSaved: boolean;
  localSaveState: LocalSaveState;
  localSaveError: string;
}

/** A script asset as a ready prompt for the batch editor. */
export interface ScriptAssetEntry {
  name: string;
  kind: AssetKind;
  prompt: string;
}

export interface ImagePageAccount {
  username: string;
  role?: string;
  loginName?: string;
  credits?: number;
}

export interface DaveduImageComposer {
  /** Loads the account, its records and the configuration again. */
  refreshStudioState(): Promise<ImagePageAccount | null>;
  /** From now on the finished images of this document are saved into the project's folder. */
  openStudioDocument(scope: StudioImageScope): void;
  retryStudioLocalSave(documentId: string, id: string): void;
  context(): { owner: string; projectId: string; ready: boolean };
  /** Gives the image options for this ratio, and locks the page to the ratio. */
  studioOptions(ratio: string): StudioImageOptions;
  /** Returns the document's images. A retry comes after the failed image that it replaces, so the last result of a key counts. */
  studioResults(documentId: string): StudioImageResult[];
  /** What one picture costs the account with the page's current options. 0 if the account doesn't pay for pictures. */
  studioPrice(): number;
  studioReferenceSupported(): boolean;
  uploadStudioReference(upload: { owner: string; projectId: string; documentId?: string; file: File }): Promise<ImageReference>;
  generateStudioAssets(
    run: StudioImageScope & { entries: StudioImageEntry[]; ratio: string; options?: StudioImageOptions },
  ): Promise<StudioImageResult[]>;
  /** Adds each newly saved image to `existing`. */
  saveStudioImages(
    documentId: string,
    keys: string[],
    options?: { signal?: AbortSignal; existing?: LibraryAsset[] },
  ): Promise<StudioImageResult[]>;
  /** Asks the user first. */
  retryStudioImage(id: string): Promise<void>;
  /** Doesn't ask the user. `failed` holds one "name：message" for each retry that could not be made. */
  retryStudioImages(run: StudioImageScope & { ids: string[] }): Promise<{ retried: number; failed: string[]; cancelled: false }>;
  /**
   * Puts the entries into the batch editor. Returns false if the user prefers to keep the batch that is being edited. Called by
   * the image page itself, not by the studio.
   */
  useAssets(entries: ScriptAssetEntry[]): Promise<boolean>;
}

declare global {
  interface PageGlobals {
    DaveduImageComposer?: DaveduImageComposer;
  }
}
