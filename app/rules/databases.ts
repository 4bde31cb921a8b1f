/** The IndexedDB databases of the pages: names, versions, stores, and the keys of their records. */

interface StoreSchema {
  /** If absent, each write gives the key. */
  readonly keyPath?: string | readonly string[];
  /**
   * Maps the name of an index to its key path. A list makes a compound index: `scope` in
   * `chatFiles` finds records by owner and scope together.
   */
  readonly indexes?: Readonly<Record<string, string | readonly string[]>>;
}

/**
 * IndexedDB creates or changes stores only while it upgrades, so a change to `stores` reaches
 * existing browsers only with a higher `version`. A lower version than the stored one fails to
 * open, and a new `name` starts an empty database.
 */
export interface DatabaseSchema {
  readonly name: string;
  readonly version: number;
  readonly stores: Readonly<Record<string, StoreSchema>>;
}

/**
 * The record carries its key in its own `key` property. IndexedDB refuses a write that also passes
 * a key separately.
 */
const KEYED = { keyPath: 'key' } as const;
/**
 * These records don't contain their key, so a `put` without a key fails.
 */
const loose = {} as const;

/**
 * `as const satisfies` checks each entry against the schema but keeps the literal names, so the
 * types still know which stores a database has.
 */
export const databases = {
  taskRecords: { name: 'davedu-task-records-v1', version: 1, stores: { snapshots: loose } },
  assetLibrary: {
    name: 'rozudovu_asset_library',
    version: 2,
    stores: {
      assets: { keyPath: 'id', indexes: { name: 'name', createdAt: 'createdAt' } },
      generated_results: { keyPath: 'id' },
    },
  },
  downloadHandles: { name: 'rozudovu_download_handles_v1', version: 1, stores: { handles: loose } },
  libraryPending: { name: 'rozudovu_library_pending', version: 1, stores: { uploads: KEYED } },
  projectEditors: { name: 'davedu-project-editors-v1', version: 1, stores: { drafts: KEYED } },
  scriptDrafts: { name: 'davedu-script-drafts', version: 1, stores: { drafts: KEYED } },
  projectPackages: { name: 'davedu-project-packages', version: 1, stores: { packages: KEYED } },
  assetThumbnails: { name: 'davedu-asset-thumbnails', version: 1, stores: { previews: KEYED } },
  videoPosters: { name: 'davedu-video-posters', version: 1, stores: { posters: KEYED } },
  imagePreviews: { name: 'davedu-image-previews', version: 1, stores: { previews: KEYED } },
  novelDrafts: { name: 'davedu-novel-drafts', version: 1, stores: { drafts: loose } },
  studioImages: { name: 'davedu-studio-images', version: 1, stores: { images: loose } },
  studioStylePreviews: { name: 'davedu-studio-style-previews', version: 1, stores: { catalogs: loose } },
  chatFiles: {
    name: 'davedu-chat-files-v1',
    version: 1,
    stores: { files: { keyPath: ['owner', 'id'], indexes: { scope: ['owner', 'scope'] } } },
  },
  chatImages: { name: 'davedu-chat-images-v1', version: 1, stores: { images: { keyPath: ['owner', 'url'] } } },
  chatRequests: { name: 'davedu-chat-requests-v1', version: 1, stores: { requests: { keyPath: ['owner', 'id'] } } },
  orderedImages: { name: 'davedu-ordered-images', version: 1, stores: { images: { keyPath: ['owner', 'id'] } } },
  creativeCanvas: { name: 'davedu-creative-canvas-v1', version: 1, stores: { boards: KEYED, media: KEYED } },
  workflowVideo: { name: 'rozudovu-workflow-video', version: 1, stores: { runs: KEYED } },
  workflowAudio: { name: 'rozudovu-workflow-audio', version: 1, stores: { audio: KEYED } },
  mobileAdmin: { name: 'davedu-mobile-admin', version: 1, stores: { pending: loose } },
} as const satisfies Record<string, DatabaseSchema>;

/**
 * JSON keeps the borders between parts, whatever they contain: `a,b` and `c` give a different key
 * than `a` and `b,c`. The order and number of parts belong to the key, so changing them makes
 * existing records unreachable.
 */
const list = (...parts: string[]) => JSON.stringify(parts);

/** Builds the keys of records. Some databases have no entry here: their keys are in `storedKeys` or in the record itself. */
export const recordKeys = {
  downloadHandle: 'downloadDir',
  libraryPending: (owner: string, asset: string) => `${owner}:${asset}`,
  projectEditor: (owner: string, project: string) => list(owner, project),
  /** Holds the draft without its files. If this record exists, it is newer than the one at `projectEditor`. */
  projectEditorWords: (owner: string, project: string) => list(owner, project, 'words'),
  scriptDraft: (owner: string, project: string, scope: string) => list(owner, project, scope),
  projectPackage: (owner: string, project: string) => list(owner, project),
  assetThumbnail: (owner: string, address: string) => list(owner, address),
  videoPoster: (owner: string, address: string) => list(owner, address),
  imagePreview: (owner: string, address: string) => list(owner, address),
  novelDraft: (owner: string, project: string) => `davedu-novel-script-v1:${list(owner, project)}`,
  // Begins with the key of its draft, so a key range over that prefix finds all restore points of
  // one draft. JSON escapes control characters, so the raw NUL can't occur earlier in the key.
  novelRestorePoint: (owner: string, project: string, uuid: string) =>
    `davedu-novel-script-v1:${list(owner, project)}\u0000restore:${uuid}`,
  studioImage: (owner: string, project: string, document: string, asset: string, uuid: string) =>
    list(owner, project, document, asset, uuid),
  // The additional part makes six instead of five, so this key can't equal one from `studioImage`.
  studioReference: (owner: string, project: string, document: string, asset: string, uuid: string) =>
    list(owner, project, document, asset, 'reference', uuid),
  studioStylePreviews: (origin: string, owner: string) => list(origin, owner),
  // Encoding turns a colon in the owner into `%3A`, so the second colon always ends the owner.
  canvas: (owner: string, id: string) => `account:${encodeURIComponent(owner)}:${id}`,
  workflowVideo: (owner: string, scope: string) => `${owner}:${scope}`,
  workflowAudio: (owner: string, project: string, id: string) => list(owner, project, id),
} as const;
