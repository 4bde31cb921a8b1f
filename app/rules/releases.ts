/** The format of published releases: their fields, limits, signatures, addresses and version numbers. */
import { Failure } from './failure.ts';
import { objectOf } from './records.ts';

export type UpdateMode = 'optional' | 'required' | 'urgent';
export const UPDATE_MODES: readonly UpdateMode[] = ['optional', 'required', 'urgent'];

export interface ReleaseSignature {
  algorithm: 'Ed25519';
  /** The signing time. It is only compared with other signing times. */
  issuedAt: number;
  /** 64 bytes in Base64. */
  value: string;
}

/** Signing times are compared, never read as a date. */
export const isSigningTime = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0;

/** Checks only the form of a signature, not whether it is genuine. */
export function isSignature(signature: unknown): signature is ReleaseSignature {
  const { algorithm, issuedAt, value } = objectOf(signature);
  return algorithm === 'Ed25519' && isSigningTime(issuedAt) && typeof value === 'string' && /^[A-Za-z0-9+/]{86}==$/.test(value);
}

/** Greatest size in bytes of an installer and of a delta's plan file, and the greatest number of deltas in a release. */
export const MAX_INSTALLER = 2 ** 31;
export const MAX_MANIFEST = 2 ** 22;
export const MAX_DELTAS = 3;

/** How a new installer is rebuilt from that of an older version. */
export interface AppUpdateDelta {
  schema: 1;
  baseVersion: string;
  baseSha256: string;
  baseBytes: number;
  /** Hash and size of the plan file. */
  sha256: string;
  bytes: number;
  /** How many bytes the plan downloads from the new installer. */
  downloadBytes: number;
  signature: ReleaseSignature;
}

export interface AppRelease {
  version: string;
  notes: string;
  downloadUrl: string;
  size: string;
  updateMode: UpdateMode;
  /** True for every mode but "optional". */
  required: boolean;
  /** Hash and size of the installer. */
  sha256?: string;
  bytes?: number;
  signature?: ReleaseSignature;
  deltas?: AppUpdateDelta[];
}

export interface PromptsRelease {
  version: string;
  notes: string;
  minClientVersion: string;
  styles: { id: string; prompt: string }[];
  templates: Record<'character' | 'scene' | 'prop' | 'storyboard' | 'video', string>;
}

/** The answer of GET /api/client-release. Older programs look for the releases at the top level. */
export interface ClientReleaseFeed {
  ok: true;
  revision: number;
  availableReleases?: { app?: AppRelease | null; prompts?: PromptsRelease | null };
  app?: AppRelease | null;
  prompts?: PromptsRelease | null;
}

/** Files of the pages, signed together. `id` is the hash of all fields before it. */
export interface PageBundleManifest {
  schema: 1;
  /** Fingerprint of the main process that these pages were made for. */
  runtime: string;
  files: Record<string, { sha256: string; size: number }>;
  id: string;
  signature?: ReleaseSignature;
}

/** Signed data begins with the text for its kind, so that a signature of one kind can't be used for another. */
export const SIGNING_CONTEXTS = {
  installer: 'davedu-installer-release-v1',
  pages: 'davedu-page-bundle-v1',
  delta: 'davedu-delta-plan-v1',
} as const;

/** These sites serve installers, besides the cloud. */
export const DOWNLOAD_SITE = 'https://download.davedu.example';
export const DOWNLOAD_CDN = 'https://cdn.davedu.example';
/** A download may be redirected to storage buckets in this domain. */
export const STORAGE_DOMAIN = 'myqcloud.com';

export const installerName = (version: string) => `DaveduAI-Setup-${version}-x64.exe`;
export const packagePath = (release: { version: string; sha256: string }) =>
  `/releases/${release.version}/${release.sha256}/${installerName(release.version)}`;

/** Where the cloud publishes page bundles and delta plans. */
export const UPDATE_PATHS = {
  manifest: '/desktop-updates/manifest.json',
  object: (sha256: string) => `/desktop-updates/objects/${sha256}.bin`,
  deltaPlan: (sha256: string) => `/desktop-updates/deltas/${sha256}.json`,
} as const;

/** SHA-256 in lower-case hexadecimal digits, the only form that is accepted. */
export const isHash = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);
export const isVersion = (value: unknown): value is string => typeof value === 'string' && /^\d{1,6}(\.\d{1,6}){2}$/.test(value);

export function versionParts(value: unknown): [number, number, number] {
  if (!isVersion(value)) throw new Failure('版本号请填写 1.2.3 这样的三段数字');
  return value.split('.').map(Number) as [number, number, number];
}

/** 1 when `a` is newer, -1 when it is older. */
export function compareVersions(a: unknown, b: unknown): -1 | 0 | 1 {
  const [left, right] = [versionParts(a), versionParts(b)];
  for (const at of [0, 1, 2] as const) if (left[at] !== right[at]) return left[at] > right[at] ? 1 : -1;
  return 0;
}

/** Reads `updateMode` and its older form `required`. If both are given, they must agree. */
export function normalizeUpdateMode(value: object): { updateMode: UpdateMode; required: boolean } {
  const given = value as { updateMode?: unknown; required?: unknown };
  const [hasMode, hasRequired] = [given.updateMode !== undefined, given.required !== undefined];
  if (hasRequired && typeof given.required !== 'boolean') throw new Failure('强制更新标记无效');
  const updateMode = (hasMode ? given.updateMode : given.required ? 'required' : 'optional') as UpdateMode;
  if (!UPDATE_MODES.includes(updateMode)) throw new Failure('更新方式无效');
  const required = updateMode !== 'optional';
  if (hasMode && hasRequired && given.required !== required) throw new Failure('更新方式与强制更新标记不一致');
  return { updateMode, required };
}
