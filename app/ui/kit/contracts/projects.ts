// The project context, the library client and the works center, which pages publish on `window`.

/** A project as the media library lists it. Every kind but "canvas" is a creative project. */
export interface LocalProject {
  id: string;
  name: string;
  projectKind?: 'studio' | 'canvas' | string;
  createdAt?: string;
  updatedAt?: string;
  localFolder?: string;
  [field: string]: unknown;
}

export type ProjectDestination = 'generate' | 'assets' | 'home';

export interface DaveduProjects {
  readonly enabled: true;
  current(): LocalProject | null;
  id(): string;
  owner(): string;
  list(): LocalProject[];
  isCanvas(project: LocalProject | null | undefined): boolean;
  destination(): ProjectDestination;
  requireCurrent(): LocalProject;
  setOwner(name: string): Promise<LocalProject[]>;
  ready(): Promise<LocalProject[]>;
  refresh(): Promise<LocalProject[]>;
  select(id: string): Promise<LocalProject>;
  open(next?: ProjectDestination): void;
  openFolder(): Promise<void>;
  create(): void;
}

/** One entry of the media library. Fields that only one feature reads aren't named here. */
export interface LibraryAsset {
  id: string;
  name: string;
  projectId?: string;
  kind?: string;
  mimeType?: string;
  version?: number;
  dataUrl?: string;
  prompt?: string;
  createdAt?: number | string;
  localSaved?: boolean;
  cloudSaved?: boolean;
  saveError?: string;
  [field: string]: unknown;
}

export interface LibraryListOptions {
  projectId?: string;
  localOnly?: boolean;
  signal?: AbortSignal;
  progressive?: boolean;
  /** Gets the newest assets of the project while a long list is being loaded for the first time. */
  onFirst?: (assets: LibraryAsset[]) => void;
  onUpdate?: (assets: LibraryAsset[]) => void;
}

export interface RozudovuLibrary {
  request<T = Record<string, unknown>>(
    path: string,
    options?: { method?: string; body?: string; headers?: Record<string, string>; signal?: AbortSignal },
  ): Promise<T>;
  setOwner(name: string): void;
  list(options?: LibraryListOptions): Promise<LibraryAsset[]>;
  save(asset: Partial<LibraryAsset>, options?: { signal?: AbortSignal }): Promise<LibraryAsset & { duplicate?: boolean }>;
  remove(id: string): Promise<{ deleted: string[]; filesKept?: boolean }>;
  removeMany(ids: string[]): Promise<{ deleted: string[]; filesKept?: boolean }>;
  batch<T>(action: () => Promise<T>): Promise<T>;
  readonly batching: boolean;
  assertRemovable(ids: string[]): Promise<void>;
  discardPending(id: string): Promise<void>;
  retry(): Promise<{ success: number; failed: number; errors: string[] }>;
  restorePending(): Promise<void>;
  projects(): Promise<LocalProject[]>;
  isInternalProject(project: LocalProject | null | undefined): boolean;
  currentProject(): string;
  selectProject(id: string): unknown;
  fileData(file: Blob): Promise<string>;
  readonly pending: Map<string, LibraryAsset>;
  changed(): void;
  isLocal(): boolean;
  lastWarning: string;
}

/** The works center of the top window, where the user looks through what is saved. Absent without a library on this computer. */
export interface DaveduLocalResults {
  open(
    trigger?: Element | null,
    options?: { projectId?: string; mediaType?: 'image' | 'video' | 'skill'; assetId?: string },
  ): Promise<void>;
}

declare global {
  interface PageGlobals {
    DaveduProjects?: DaveduProjects;
    rozudovuLibrary?: RozudovuLibrary;
    DaveduLocalResults?: DaveduLocalResults;
    /** What fills the Skill and text tabs of the asset library. */
    DaveduProjectSkills?: { show(): Promise<void>; isBusy(): boolean };
    DaveduProjectTexts?: { show(): Promise<void> };
  }
}
