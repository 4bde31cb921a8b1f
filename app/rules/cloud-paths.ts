/**
 * Finds the cloud resource that an address means, and the classes that a request belongs to. Some classes look alike but differ
 * on purpose, so don't merge them.
 */

export type Resource =
  | 'userVideo'
  | 'adminVideo'
  | 'teamVideo'
  /** A video task of the website's own API, and its video. */
  | 'siteTask'
  | 'siteVideo'
  /** A video task of the public API, and its video. */
  | 'openTask'
  | 'openVideo'
  | 'upscaledVideo'
  | 'imageJob'
  | 'jobImage'
  | 'libraryAsset'
  | 'relay'
  | 'uploadedImage'
  | 'uploadedMedia';

interface ResourceRef {
  kind: Resource;
  /** The decoded id. For uploads, the path after the folder. For the relay, the address that it reads. */
  id: string;
  /** Number of a job's image. */
  index?: number;
  /** Version of a library asset. */
  version?: number;
  /** Attempt of an upscaled video. */
  attempt?: number;
}

const SEGMENT = '([^/]+)';
const PATTERNS: readonly (readonly [Resource, RegExp])[] = [
  ['userVideo', new RegExp(`^/api/user/tasks/${SEGMENT}/content$`)],
  ['adminVideo', new RegExp(`^/api/admin/tasks/${SEGMENT}/content$`)],
  ['teamVideo', new RegExp(`^/api/agent/tasks/${SEGMENT}/content$`)],
  ['siteTask', new RegExp(`^/api/derodo/v1/videos/${SEGMENT}$`)],
  ['siteVideo', new RegExp(`^/api/derodo/v1/videos/${SEGMENT}/content$`)],
  ['openTask', new RegExp(`^/v1/videos/${SEGMENT}$`)],
  ['openVideo', new RegExp(`^/v1/videos/${SEGMENT}/content$`)],
  ['upscaledVideo', new RegExp(`^/api/user/video-upscales/${SEGMENT}/content$`)],
  ['imageJob', new RegExp(`^/api/image-generation/jobs/${SEGMENT}$`)],
  ['jobImage', new RegExp(`^/api/image-generation/jobs/${SEGMENT}/images/([0-3])$`)],
  ['libraryAsset', new RegExp(`^/api/library/assets/${SEGMENT}/content$`)],
  ['relay', /^\/api\/derodo-download$/],
  ['uploadedImage', /^\/api\/uploaded-image\/(.*)$/s],
  ['uploadedMedia', /^\/api\/uploaded-media\/(.*)$/s],
];

const decoded = (text: string): string | null => {
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
};

const kindOfPath = (path: string): Resource | null => PATTERNS.find(([, pattern]) => pattern.test(path))?.[0] ?? null;

let lastUrl: URL | undefined;

/** Parses a request's address. Callers often parse the same address again, so the last result is reused. Never change it. */
export function urlOf({ url }: Pick<Request, 'url'>): Readonly<URL> {
  if (lastUrl?.href !== url) lastUrl = new URL(url);
  return lastUrl;
}

/**
 * Returns the resource that an address means, or null. `origin` is the cloud's origin; relative addresses belong to it. If it is
 * null, every host is accepted, but the address must be absolute.
 */
export function resourceOf(address: string | URL, origin: string | null): ResourceRef | null {
  const base = origin ?? undefined;
  if (typeof address === 'string' && !URL.canParse(address, base)) return null;
  const url = typeof address === 'string' ? new URL(address, base) : address;
  if (origin !== null && url.origin !== origin) return null;
  for (const [kind, pattern] of PATTERNS) {
    const match = pattern.exec(url.pathname);
    if (!match) continue;
    const query = url.searchParams;
    const id = kind === 'relay' ? (query.get('url') ?? '') : decoded(match[1] ?? '');
    if (id === null) return null;
    const found: ResourceRef = { kind, id };
    if (kind === 'jobImage') found.index = Number(match[2]);
    const version = query.get('version') ?? '';
    if (kind === 'libraryAsset' && /^\d{1,15}$/.test(version)) found.version = Number(version);
    if (kind === 'upscaledVideo') {
      const attempt = query.get('attempt') ?? '';
      // Without a valid attempt the address names no video.
      if (!/^[1-9]\d{0,8}$/.test(attempt)) return null;
      found.attempt = Number(attempt);
    }
    return found;
  }
  return null;
}

/** The path and query under which the cloud offers the resource. */
export function resourcePath(resource: ResourceRef): string {
  const id = encodeURIComponent(resource.id);
  switch (resource.kind) {
    case 'userVideo':
      return `/api/user/tasks/${id}/content`;
    case 'adminVideo':
      return `/api/admin/tasks/${id}/content`;
    case 'teamVideo':
      return `/api/agent/tasks/${id}/content`;
    case 'siteTask':
      return `/api/derodo/v1/videos/${id}`;
    case 'siteVideo':
      return `/api/derodo/v1/videos/${id}/content`;
    case 'openTask':
      return `/v1/videos/${id}`;
    case 'openVideo':
      return `/v1/videos/${id}/content`;
    case 'upscaledVideo':
      return `/api/user/video-upscales/${id}/content?attempt=${resource.attempt}`;
    case 'imageJob':
      return `/api/image-generation/jobs/${id}`;
    case 'jobImage':
      return `/api/image-generation/jobs/${id}/images/${resource.index}`;
    case 'libraryAsset':
      return `/api/library/assets/${id}/content${resource.version === undefined ? '' : `?version=${resource.version}`}`;
    case 'relay':
      return `/api/derodo-download?url=${id}`;
    case 'uploadedImage':
    case 'uploadedMedia': {
      const folder = resource.kind === 'uploadedImage' ? 'uploaded-image' : 'uploaded-media';
      return `/api/${folder}/${resource.id.split('/').map(encodeURIComponent).join('/')}`;
    }
  }
}

/** The cloud's own paths; everything else on its origin is a page file. */
export const isCloudRoute = (path: string): boolean => /^\/(?:api|auth|v1)(?:\/|$)/.test(path);

export type PathClass =
  | 'statusRead'
  | 'backgroundRead'
  | 'referenceProbe'
  | 'videoRead'
  | 'signedDelivery'
  | 'hostPreview'
  | 'compatibleRead'
  | 'localFirst'
  | 'stagedSource'
  | 'documentReference'
  | 'videoSubmission'
  | 'paidSubmission'
  | 'updateBlocked'
  | 'imageUpload'
  | 'prepared'
  | 'accountChange'
  | 'answeredLocally';

interface Asked {
  method: string;
  path: string;
  url: URL;
  headers: Headers;
}

const reads = ({ method }: Asked) => method === 'GET' || method === 'HEAD';
const read =
  (...kinds: Resource[]) =>
  (asked: Asked): boolean => {
    const kind = reads(asked) ? kindOfPath(asked.path) : null;
    return kind !== null && kinds.includes(kind);
  };
const paths =
  (methods: readonly string[], ...list: string[]) =>
  (asked: Asked): boolean =>
    methods.includes(asked.method) && list.includes(asked.path);

const statusKinds = read('siteTask', 'openTask', 'imageJob');
const statusPaths = paths(['GET', 'HEAD'], '/api/user/video-upscales', '/api/user/video-submission');
const statusRead = (asked: Asked) => statusKinds(asked) || statusPaths(asked);
const otherBackground = read(
  'userVideo',
  'adminVideo',
  'siteVideo',
  'openVideo',
  'relay',
  'jobImage',
  'libraryAsset',
  'uploadedImage',
);

const PAID_PATHS = ['/api/derodo/v1/videos', '/api/derodo/v1/chat/completions'] as const;
const SUBMISSION_PATHS = [...PAID_PATHS, '/v1/videos', '/v1/chat/completions'] as const;

const classes: Readonly<Record<PathClass, (asked: Asked) => boolean>> = {
  statusRead,
  backgroundRead: asked => statusRead(asked) || otherBackground(asked),
  // Reads only the first bytes of a reference that was just uploaded. It must never wait behind whole videos.
  referenceProbe: ({ method, path, url, headers }) =>
    method === 'GET' &&
    !url.search &&
    headers.get('range') === 'bytes=0-1023' &&
    /^\/api\/uploaded-image\/uploads\/[0-9a-f-]+\.(?:png|jpg|gif|webp|avif)$/i.test(path),
  videoRead: read('userVideo', 'adminVideo', 'siteVideo', 'openVideo', 'relay'),
  signedDelivery: read('userVideo', 'adminVideo'),
  hostPreview: read('userVideo', 'adminVideo', 'teamVideo'),
  compatibleRead: read('userVideo', 'adminVideo'),
  localFirst: read('libraryAsset', 'jobImage', 'userVideo', 'upscaledVideo'),
  stagedSource: asked => read('libraryAsset', 'jobImage')(asked) && /^(?:\?version=\d+)?$/.test(asked.url.search),
  documentReference: read('libraryAsset', 'jobImage', 'userVideo'),
  videoSubmission: paths(['POST'], ...SUBMISSION_PATHS),
  paidSubmission: paths(['POST'], ...PAID_PATHS),
  updateBlocked: ({ method, path }) =>
    method === 'POST' &&
    /^(?:\/api\/derodo\/v1\/(?:videos|chat\/completions)|\/api\/image-generation\/jobs|\/v1\/videos|\/api\/subsites\/store\/[a-z0-9-]+\/(?:video\/generate|image\/jobs))\/?$/.test(
      path,
    ),
  imageUpload: paths(['POST'], '/api/upload-image'),
  prepared: ({ method, path }) =>
    (method === 'POST' || method === 'PUT') &&
    [...SUBMISSION_PATHS, '/api/image-generation/jobs', '/api/script-assets'].some(
      one => path === one || path.startsWith(`${one}/`),
    ),
  accountChange: paths(
    ['POST'],
    '/auth/login',
    '/auth/logout',
    '/auth/register',
    '/auth/change-password',
    '/auth/reset-password',
    '/auth/forgot-password',
  ),
  answeredLocally: ({ path, url, method }) =>
    /^\/api\/(?:desktop-local\/(?:results|project-results|migrate)|desktop-storage\/(?:status|delete)|desktop\/eye-mask-(?:preview|settings))$/.test(
      path,
    ) ||
    (/^\/api\/library\/(?:assets|projects|workflow)(?:\/|$)/.test(path) &&
      !path.startsWith('/api/library/workflow/templates/') &&
      !(method === 'GET' && path === '/api/library/assets' && url.searchParams.get('storage') === 'cloud')),
};

/** Tests method, path, query and headers, but not the origin. The caller must check that. */
export function inClass(request: Pick<Request, 'method' | 'url' | 'headers'>, name: PathClass): boolean {
  const url = urlOf(request);
  return classes[name]({ method: request.method, path: url.pathname, url, headers: request.headers });
}

export const HEADER_NAMES = {
  /** The signed-in account, URI-encoded. */
  owner: 'X-Workspace-Owner',
  idempotencyKey: 'Idempotency-Key',
  client: 'X-Davedu-Client',
  machine: 'X-Client-Machine',
  updater: 'X-Davedu-Updater',
  updateReady: 'X-Davedu-Update-Ready',
  desktopDocument: 'X-Desktop-Document',
  asset: 'X-Davedu-Asset',
  /** Which list of library assets the page already has. */
  knownList: 'X-Davedu-Known-List',
  storage: 'X-Davedu-Storage',
  mediaProxy: 'X-Davedu-Media-Proxy',
  mediaSource: 'X-Davedu-Media-Source',
  mediaCapabilities: 'X-Davedu-Media-Capabilities',
  videoDelivery: 'X-Davedu-Video-Delivery',
  imageSource: 'X-Davedu-Image-Source',
  referenceReadStage: 'X-Reference-Read-Stage',
  scriptStream: 'X-Script-Stream',
  scriptProgress: 'X-Script-Progress',
  localEyeMask: 'X-Local-Eye-Mask',
  localFaceCount: 'X-Local-Face-Count',
} as const;
