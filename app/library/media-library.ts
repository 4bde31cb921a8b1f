/**
 * The media library: the files that an account made or imported, on the user's disk. This class lists what the library can do;
 * the code for it is in the files beside this one.
 */
import type { Fetch } from '../road/fetch.ts';
import { Failure } from '../rules/failure.ts';
import type { SaveFailure, SaveStage } from '../rules/save-failures.ts';
import { type Pool, pool } from '../rules/queue.ts';
import { type Catalog, inLibrary, type LibraryAsset, type PageAsset } from './asset.ts';
import * as changes from './asset-changes.ts';
import { handle, info } from './api.ts';
import { content } from './content.ts';
import type { ProjectReferenceDocument, ProjectUse } from './project-references.ts';
import { ensureProjectFolders, type FolderOptions } from './project-folders.ts';
import * as saves from './staged-saves.ts';
import { type CatalogProject, LibraryStorage, type StorageOptions } from './storage.ts';
import { relocate } from './relocate.ts';
import { renameAsset } from './rename.ts';
import { removeSkillFiles, storeSkillFiles } from './skill-files.ts';
import { AssetThumbnails } from './thumbnails.ts';
import { type TransferBudgets, transferPolicy } from './transfers/policy.ts';
import { SentLists } from './list-changes.ts';

/** What the library needs to know of a project. */
export interface KnownProject {
  id: string;
  name: string;
}

/** One step of a video's save, for the connection diagnostics. */
export interface VideoSaveEvent extends Partial<SaveFailure> {
  taskId: string;
  stage?: SaveStage | 'unknown';
  outcome: 'failed' | 'retrying' | 'recovered' | 'saved';
  attempt?: number;
  route?: 'direct' | 'proxy' | 'unknown';
  elapsedMs?: number;
  downloadedBytes?: number;
  totalBytes?: number;
}

export interface LibraryOptions extends StorageOptions {
  /** The cloud's origin. */
  origin: string;
  networkFetch: Fetch;
  /** Fetches pictures from signed addresses on other hosts, without the user's cookies. */
  directFetch?: Fetch;
  /** Moves a file to the system's trash; rejects when it is still there. */
  trashItem: (path: string) => Promise<void>;
  showItemInFolder: (path: string) => Promise<void> | void;
  /**
   * Reads what only the pages know of their projects. It runs inside the write queue, so nothing in it may enter that queue
   * again: it would wait forever.
   */
  getProjectReferenceDocuments?: (owner: string) => Promise<ProjectReferenceDocument[]>;
  resolveProjectLocation?: (owner: string, token: string) => Promise<string> | string;
  recordVideoSave?: (event: VideoSaveEvent) => unknown;
  transferOptions?: Partial<TransferBudgets>;
}

/** The fields of an asset to save. They come from a page or from the cloud, so each is checked before it is used. */
export type AssetInput = Partial<
  Record<
    | 'id'
    | 'name'
    | 'kind'
    | 'prompt'
    | 'projectId'
    | 'dataUrl'
    | 'version'
    | 'favorite'
    | 'originalName'
    | 'sourceImageId'
    | 'taskId'
    | 'inLibrary'
    | 'reviewState'
    | 'cloudSaved'
    | 'skillPackage'
    | 'replaceMedia',
    unknown
  >
> & {
  /**
   * The local copy's first version is this number plus one, so that it continues the cloud's versions. Only the main process sets
   * this field and the next.
   */
  _cloudVersion?: number;
  _expectedHash?: string;
};

export interface ResultInput {
  id: string;
  projectId: string;
  taskId: string;
  name: string;
  /** The task whose video was upscaled. */
  _upscaleSourceTaskId?: string;
  _optionalUpscaleId?: string;
  _expectedHash?: string;
}

export interface SavedAsset {
  ok: true;
  asset: PageAsset;
  /** Set if the asset had already been saved. */
  duplicate?: true;
}

export interface TransferProgress {
  downloadedBytes: number;
  totalBytes: number;
}

export interface ResultTransfer extends TransferProgress {
  operation: Promise<SavedAsset>;
}

export interface LibraryInfo {
  ok: true;
  enabled: true;
  canTrashLocalFiles: true;
  root: string;
  folder: string;
  owner: string;
  count: number;
  previousFilesKept?: true;
}

export class MediaLibrary extends LibraryStorage<LibraryAsset> {
  readonly origin: string;
  /** Sends the library's own requests. `createLocalFirst` replaces it, so that files on this computer aren't fetched again. */
  networkFetch: Fetch;
  /** Always asks the cloud: a video whose local file is gone has to be downloaded again. */
  resultNetworkFetch?: Fetch;
  getProject?: (owner: string, id: string) => Promise<KnownProject | null | undefined>;
  /** Like `getProject`, but also finds a removed project if the task already belonged to it. */
  getResultProject?: (owner: string, id: string, taskId: string) => Promise<KnownProject | null | undefined>;
  /** Temporary libraries that earlier runs used while this library was out of reach. Pictures ordered there are saved there. */
  interim: readonly MediaLibrary[] = [];
  readonly options: LibraryOptions;
  readonly transferPolicy: Readonly<TransferBudgets>;
  readonly transferPools: Readonly<Record<'image' | 'library' | 'migration' | 'local', Pool>>;

  /** Transfers that are running. The first three must be empty before an update restarts the program or the library is moved. */
  readonly resultTransfers = new Map<string, ResultTransfer>();
  readonly imageTransfers = new Map<string, { signature: string; operation: Promise<SavedAsset> }>();
  readonly assetTransfers = new Map<symbol, { operation: Promise<SavedAsset> }>();
  readonly assetSources = new Map<string, { signature: string; operation: Promise<SavedAsset> }>();
  readonly thumbnails = new AssetThumbnails();
  readonly sentLists = new SentLists<LibraryAsset>(inLibrary);

  constructor(options: LibraryOptions) {
    super(options);
    this.options = options;
    this.origin = options.origin;
    this.networkFetch = options.networkFetch;
    this.transferPolicy = transferPolicy(options.transferOptions);
    const { imageConcurrency, libraryConcurrency, migrationConcurrency } = this.transferPolicy;
    this.transferPools = {
      image: pool(imageConcurrency),
      library: pool(libraryConcurrency),
      migration: pool(migrationConcurrency),
      local: pool(libraryConcurrency),
    };
  }

  /** For the diagnostics only: an error here must never make a save fail. */
  reportVideoSave(event: VideoSaveEvent): void {
    try {
      Promise.resolve(this.options.recordVideoSave?.(event)).catch(() => {});
    } catch {}
  }

  override async writeCatalog(owner: string, catalog: Catalog): Promise<void> {
    this.assertOwner(owner);
    const before = await this.snapshot(owner);
    await storeSkillFiles(this, owner, catalog);
    await super.writeCatalog(owner, catalog);
    // If this fails, the program tries again after the next start.
    await removeSkillFiles(this, owner, before, catalog).catch(() => {});
  }

  /** Call it inside `exclusive`, and write the catalog afterwards. */
  ensureProjectFolders(
    owner: string,
    catalog: Catalog,
    projectId: string,
    name: string,
    options?: FolderOptions,
  ): Promise<CatalogProject> {
    return ensureProjectFolders(this, owner, catalog, projectId, name, options);
  }

  // These saves enter the write queue themselves.
  saveAsset(
    owner: string,
    input: AssetInput,
    old: LibraryAsset | null | undefined,
    request: Request,
    options?: { migration?: boolean },
  ): Promise<SavedAsset> {
    return saves.saveAsset(this, owner, input, old, request, options);
  }
  saveResult(
    owner: string,
    input: ResultInput,
    request: Request,
    options?: { onProgress?: (progress: TransferProgress) => void },
  ): Promise<SavedAsset> {
    return saves.saveResult(this, owner, input, request, options);
  }
  saveImage(owner: string, input: AssetInput, request: Request): Promise<SavedAsset> {
    return saves.saveImage(this, owner, input, request);
  }

  // Call `references` and `managedFile` inside the write queue. The other async methods, up to `relocate`, enter it themselves.
  references(owner: string, ids: string[]): Promise<Map<string, ProjectUse[]>> {
    return changes.references(this, owner, ids);
  }
  assertUnused(projects: ProjectUse[]): void {
    changes.assertUnused(projects);
  }
  removeAssets(owner: string, ids: unknown): Promise<{ ok: true; deleted: string[]; filesKept: true }> {
    return changes.removeAssets(this, owner, ids);
  }
  managedFile(owner: string, asset: LibraryAsset, relative: string): Promise<string>;
  managedFile(owner: string, asset: LibraryAsset, relative: string, options: { optional: true }): Promise<string | null>;
  managedFile(owner: string, asset: LibraryAsset, relative: string, options?: { optional?: boolean }): Promise<string | null> {
    return changes.managedFile(this, owner, asset, relative, options);
  }
  revealAsset(owner: string, id: unknown): Promise<{ ok: true }> {
    return changes.revealAsset(this, owner, id);
  }
  renameAsset(
    owner: string,
    id: unknown,
    name: unknown,
    options?: { taskNumberFilename?: boolean },
  ): Promise<{ ok: true; asset: PageAsset }> {
    return renameAsset(this, owner, id, name, options);
  }
  trashAssets(owner: string, ids: unknown, options: { checkOnly: true }): Promise<changes.TrashWarnings>;
  trashAssets(owner: string, ids: unknown, options?: changes.TrashConsent): Promise<changes.TrashOutcome>;
  trashAssets(
    owner: string,
    ids: unknown,
    options?: changes.TrashConsent & { checkOnly?: boolean },
  ): Promise<changes.TrashWarnings | changes.TrashOutcome> {
    return changes.trashAssets(this, owner, ids, options);
  }
  relocate(parent: string): Promise<LibraryInfo> {
    return relocate(this, parent);
  }

  // The local API.
  handle(request: Request): Promise<Response | null> {
    return handle(this, request);
  }
  content(request: Request, owner: string, asset: LibraryAsset, version: number = asset.version): Promise<Response> {
    return content(this, request, owner, asset, version);
  }
  info(): Promise<LibraryInfo> {
    return info(this);
  }
  /** Fails if the library's disk is away. A damaged record is no reason to fail: to repair it, the user needs the folder. */
  async assertThere(): Promise<void> {
    await this.info().catch(error => {
      if (error instanceof Failure && error.status === 503) throw error;
    });
  }
}
