// The page's list of the account's reusable pictures, sounds and clips.
import { Store } from '../store.ts';

/** A record of the account's library with the fields that this page adds. Fields unknown here pass through unchanged. */
export interface PageAsset {
  id: string;
  name: string;
  originalName?: string;
  projectId?: string;
  kind?: string;
  mediaType?: string;
  type?: string;
  mimeType?: string;
  dataUrl?: string;
  url?: string;
  src?: string;
  thumbnailUrl?: string;
  version?: number;
  createdAt?: number | string;
  updatedAt?: number | string;
  prompt?: string;
  allowDuplicate?: boolean;
  cloudSaved?: boolean;
  localSaved?: boolean;
  inLibrary?: boolean;
  reviewState?: string;
  taskId?: string;
  projectAlias?: boolean;
  projectName?: string;
  projectUses?: string[];
  mediaMissing?: boolean;
  pendingUpload?: boolean;
  saveError?: string;
  sourceImageOwner?: string;
  /** This field and the next three exist only in memory and are never stored. */
  blob?: Blob;
  previewUrl?: string;
  originalFile?: File;
  uploading?: boolean;
  [field: string]: unknown;
}

/** One file of an import; `name` is the name of the file. */
export interface AssetBatchItem {
  name: string;
  /** The id of the file's asset record; empty if none was made. */
  assetId: string;
  status: 'stored' | 'failed';
  error: string;
}

export interface AssetBatchReport {
  id: string;
  startedAt: number;
  completedAt: number;
  total: number;
  ignored: number;
  success: number;
  failed: number;
  verified: number;
  verification: 'pending' | 'verified' | 'unavailable';
  verificationError: string;
  results: AssetBatchItem[];
}

class AssetLibrary extends Store {
  readonly assets: readonly PageAsset[] = [];
  readonly selectedAssetIds: Set<string> = new Set();
  /** True while the library is being changed. */
  readonly assetMutationBusy: boolean = false;
  readonly lastAssetBatch: AssetBatchReport | null = null;
  /** Where the assets are kept; empty while not yet known. */
  readonly assetStorageMode: string = '';
  readonly assetStorageWarning: string = '';
}
export const assetLibrary = new AssetLibrary();

/** Signals that assets were imported or renamed. The composer then searches the prompt for asset names again. */
export const assetNames = new Store();
