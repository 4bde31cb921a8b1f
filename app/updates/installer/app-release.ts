/** Checks whether a published installer is genuine, and from where it may be fetched. */
import { Failure } from '../../rules/failure.ts';
import {
  type AppRelease,
  DOWNLOAD_CDN,
  DOWNLOAD_SITE,
  isHash,
  isSigningTime,
  isVersion,
  normalizeUpdateMode,
  packagePath,
  SIGNING_CONTEXTS,
  STORAGE_DOMAIN,
} from '../../rules/releases.ts';
import { verifySigned } from '../signature.ts';
import { updateError } from './update-error.ts';

/** A release that contains the hash and the size of its installer. */
export type InstallerRelease = AppRelease & Required<Pick<AppRelease, 'sha256' | 'bytes'>>;
/** A release whose signature was checked by `verifyAppSignature`. */
export type VerifiedRelease = InstallerRelease & Required<Pick<AppRelease, 'signature'>>;

function downloadAddress(value: unknown): string {
  const text = typeof value === 'string' && value.length <= 2048 ? value.trim() : '';
  if (!URL.canParse(text)) throw new Failure('客户端更新下载地址无效');
  const url = new URL(text);
  if (url.protocol !== 'https:' || url.username || url.password || url.href.includes('#')) {
    throw new Failure('客户端更新下载地址必须是无账号密码的 HTTPS 链接');
  }
  return url.href;
}

/** Unknown fields are kept unchanged; they are not signed. */
export function normalizeAppRelease(value: unknown, options: { requireIntegrity: true }): InstallerRelease;
export function normalizeAppRelease(value: unknown, options?: { requireIntegrity?: boolean }): AppRelease;
export function normalizeAppRelease(value: unknown, { requireIntegrity = false } = {}): AppRelease {
  const given = (typeof value === 'object' && !Array.isArray(value) ? value : null) as AppRelease | null;
  if (!given || !isVersion(given.version)) throw new Failure('客户端更新版本无效');
  const release = { ...given, downloadUrl: downloadAddress(given.downloadUrl), ...normalizeUpdateMode(given) };
  if ((requireIntegrity || release.sha256 !== undefined) && !isHash(release.sha256)) throw new Failure('安装包 SHA-256 无效');
  if ((requireIntegrity || release.bytes !== undefined) && !(Number.isSafeInteger(release.bytes) && release.bytes! > 0)) {
    throw new Failure('安装包字节数无效');
  }
  return release;
}

/** Returns the bytes that are signed. They don't include `notes`, `deltas` and `size`, so these may change later. */
export function signingBytes(
  value: unknown,
  issuedAt: unknown = (value as Partial<AppRelease> | null)?.signature?.issuedAt,
): Buffer {
  const { version, downloadUrl, sha256, bytes, updateMode } = normalizeAppRelease(value, { requireIntegrity: true });
  if (!isSigningTime(issuedAt)) throw new Failure('客户端更新签名时间无效');
  const context = SIGNING_CONTEXTS.installer;
  return Buffer.from(JSON.stringify({ context, version, downloadUrl, sha256, bytes, updateMode, issuedAt }));
}

export function verifyAppSignature(value: unknown, publicKey: string): VerifiedRelease {
  const release = normalizeAppRelease(value, { requireIntegrity: true });
  const signature = verifySigned(release.signature, publicKey, issuedAt => signingBytes(release, issuedAt));
  if (!signature) throw new Failure('客户端更新发布签名无效，请使用官方完整安装包');
  return { ...release, signature };
}

/** Returns the installer's address. Throws if it isn't one of this installer's official addresses, even if it is signed. */
export function packageUrl(release: InstallerRelease, origin: string): URL {
  const path = packagePath(release);
  const places = [origin, DOWNLOAD_SITE, DOWNLOAD_CDN].map(place => place + path);
  if (!places.includes(release.downloadUrl)) throw updateError('新版下载地址尚不支持自动更新，请使用官方下载入口');
  return new URL(release.downloadUrl);
}

const STORAGE_REGIONS = ['guangzhou', 'shanghai', 'beijing', 'nanjing', 'chengdu', 'chongqing', 'hongkong'];
const STORAGE_HOST = new RegExp(
  `^[a-z0-9][a-z0-9-]+-\\d{5,20}\\.cos\\.ap-(?:${STORAGE_REGIONS.join('|')})\\.${STORAGE_DOMAIN.replaceAll('.', '\\.')}$`,
);
const STORAGE_FOLDERS = ['/installer-budget', '/diagnostics/download-delivery'];

/** Returns where a redirect leads. Only the download hosts and signed addresses of their storage are allowed; others throw. */
export function redirectUrl(location: string, from: URL): URL {
  if (!URL.canParse(location, from.href)) throw updateError('更新下载跳转无效');
  const to = new URL(location, from);
  const clean = to.protocol === 'https:' && !to.port && !to.username && !to.password && !to.href.includes('#');
  const sameFile = [DOWNLOAD_SITE, DOWNLOAD_CDN].some(site => to.href === site + from.pathname);
  const inStorage =
    STORAGE_HOST.test(to.hostname) &&
    STORAGE_FOLDERS.some(folder => to.pathname === folder + from.pathname) &&
    to.searchParams.has('q-signature');
  if (!clean || !(sameFile || inStorage)) throw updateError('更新下载跳转不受信任');
  return to;
}
