/*
 * Tests how a published installer is checked, and from which addresses it may come. One release of
 * version 1.3.0, signed with the test key, is the base; the cases change copies of it. The first
 * tests check the fields and the signature together, the later ones call the address rules
 * directly, without a signature check.
 */
import { generateKeyPairSync } from 'node:crypto';
import { describe, expect, it } from 'vitest';
import { DOWNLOAD_CDN, DOWNLOAD_SITE, packagePath, STORAGE_DOMAIN } from '../../rules/releases.ts';
import { normalizeAppRelease, packageUrl, redirectUrl, signingBytes, verifyAppSignature } from './app-release.ts';
import { ORIGIN, releaseOf, signed, TEST_KEY } from './test-releases.ts';

const release = releaseOf(Buffer.from('installer'), '1.3.0');
const path = packagePath(release);
/**
 * Any problem with the signature or the key gives this one message.
 */
const UNSIGNED = '客户端更新发布签名无效，请使用官方完整安装包';

// The fields are checked before the signature, so a malformed field reports its own error although
// the signature no longer fits either. The rows that expect `UNSIGNED` have valid fields: 1.3.1 is
// a proper version, but 1.3.0 was signed.
it.each([
  [null, '客户端更新版本无效'],
  [[release], '客户端更新版本无效'],
  [{ ...release, version: '1.3' }, '客户端更新版本无效'],
  [{ ...release, downloadUrl: 'setup.exe' }, '客户端更新下载地址无效'],
  [{ ...release, downloadUrl: `${ORIGIN}/${'a'.repeat(2048)}` }, '客户端更新下载地址无效'],
  [{ ...release, downloadUrl: `http://cloud.test${path}` }, '客户端更新下载地址必须是无账号密码的 HTTPS 链接'],
  [{ ...release, downloadUrl: `https://me@cloud.test${path}` }, '客户端更新下载地址必须是无账号密码的 HTTPS 链接'],
  [{ ...release, updateMode: 'required', required: false }, '更新方式与强制更新标记不一致'],
  [{ ...release, sha256: release.sha256.toUpperCase() }, '安装包 SHA-256 无效'],
  [{ ...release, bytes: 0 }, '安装包字节数无效'],
  [{ ...release, signature: { ...release.signature, value: release.signature.value.slice(0, -1) } }, UNSIGNED],
  [{ ...release, signature: { ...release.signature, issuedAt: 1001 } }, UNSIGNED],
  [{ ...release, signature: undefined }, UNSIGNED],
  [{ ...release, version: '1.3.1' }, UNSIGNED],
  [{ ...release, updateMode: 'urgent' }, UNSIGNED],
  [{ ...release, bytes: 10 }, UNSIGNED],
])('refuses %j: %s', (value, message) => {
  expect(() => verifyAppSignature(value, TEST_KEY)).toThrow(message);
});

it('accepts a signed release, and keeps its unsigned fields', () => {
  // `notes` and `deltas` aren't signed, so they may change. The extra `note` inside the signature
  // is dropped from the result.
  const changed = { ...release, notes: 'other', deltas: [], signature: { ...release.signature, note: 'x' } };
  expect(verifyAppSignature(changed, TEST_KEY)).toEqual({ ...release, notes: 'other', deltas: [], required: false });
  // The order of the fields is part of the signed bytes. Another order would make existing
  // signatures invalid.
  expect(signingBytes(release).toString()).toBe(
    `{"context":"davedu-installer-release-v1","version":"1.3.0","downloadUrl":"${ORIGIN}${path}","sha256":"${release.sha256}","bytes":9,"updateMode":"optional","issuedAt":1000}`,
  );
  // A release without `updateMode` gets its mode from the `required` flag.
  const { updateMode: _mode, ...older } = release;
  expect(normalizeAppRelease({ ...older, required: true }).updateMode).toBe('required');
  // The usual form of the address is signed, whatever form was published.
  const spaced = signed({ ...release, downloadUrl: ` HTTPS://CLOUD.test${path} ` });
  expect(verifyAppSignature(spaced, TEST_KEY).downloadUrl).toBe(ORIGIN + path);
});

it('refuses a key of another kind, and refuses every release when there is no key', () => {
  // This key is valid PEM, but not Ed25519.
  const other = generateKeyPairSync('ec', { namedCurve: 'P-256' }).publicKey.export({ type: 'spki', format: 'pem' }) as string;
  for (const key of [other, '']) expect(() => verifyAppSignature(release, key)).toThrow(UNSIGNED);
});

describe('addresses', () => {
  it.each([ORIGIN + path, DOWNLOAD_SITE + path, DOWNLOAD_CDN + path])('fetches from %s', downloadUrl => {
    expect(packageUrl({ ...release, downloadUrl }, ORIGIN).href).toBe(downloadUrl);
  });
  // Each address differs from an official one in a single part: the query, the file name, the
  // version or the host.
  it.each([
    `${ORIGIN}${path}?a=1`,
    ORIGIN + path.replace('-x64', ''),
    ORIGIN + path.replace('1.3.0', '1.2.0'),
    `https://elsewhere.test${path}`,
  ])('never fetches from %s', downloadUrl => {
    expect(() => packageUrl({ ...release, downloadUrl }, ORIGIN)).toThrow('新版下载地址尚不支持自动更新，请使用官方下载入口');
  });

  // `ap-beijing` is one of the allowed storage regions, `ap-tokyo` isn't.
  const bucket = (region = 'ap-beijing') => `https://setup-files-1234567890.cos.${region}.${STORAGE_DOMAIN}`;
  // A bare path resolves against the cloud's origin, which is no download host, so it is refused.
  // A storage address needs a known folder, the same file path and a `q-signature`. The last row
  // shows that the host pattern must match to its end.
  it.each([
    [DOWNLOAD_CDN + path, true],
    [`${bucket()}/installer-budget${path}?q-signature=a`, true],
    [`${bucket()}/diagnostics/download-delivery${path}?q-ak=b&q-signature=a`, true],
    [path, false],
    [`${DOWNLOAD_SITE}${path}?a=1`, false],
    [`${DOWNLOAD_SITE}/other`, false],
    [`${DOWNLOAD_SITE}:8443${path}`, false],
    [`${bucket()}/installer-budget${path}`, false],
    [`${bucket()}/installer-budget${path}.exe?q-signature=a`, false],
    [`${bucket('ap-tokyo')}/installer-budget${path}?q-signature=a`, false],
    [`${bucket()}.elsewhere.test/installer-budget${path}?q-signature=a`, false],
  ])('decides whether a redirect to %s is allowed: %s', (location, allowed) => {
    const follow = () => redirectUrl(location, new URL(release.downloadUrl));
    if (allowed) expect(follow().href).toBe(location);
    else expect(follow).toThrow('更新下载跳转不受信任');
  });
});
