/*
 * Checks the rules that a page bundle has to pass: its file names, its manifest, its signature and
 * the fingerprint of the program that it was made for. Manifests are built in memory with a
 * fitting id, and single parts are then exchanged, so that each refusal has one known cause. The
 * fingerprint test works on a real temporary folder, and its steps build on each other.
 */
import { generateKeyPairSync, sign } from 'node:crypto';
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { REQUIRED_PAGE_FILES } from '../../rules/page-files.ts';
import type { PageBundleManifest } from '../../rules/releases.ts';
import { assetName, contentId, hash, MAX_FILE, MAX_TOTAL, runtimeFingerprint, validateManifest } from './ui-update-core.ts';
import { signingBytes, verifyUiSignature } from './ui-update-signature.ts';

const runtime = hash('this build');
/**
 * The size is 0 by default, so a manifest with very many entries reaches the limit on their number
 * without touching the one on their total size.
 */
const entry = (size = 0) => ({ sha256: hash('x'), size });
const entries = (names: readonly string[]) => Object.fromEntries(names.map(name => [name, entry()]));

function manifest(more: PageBundleManifest['files'] = {}): PageBundleManifest {
  const all = { ...entries(REQUIRED_PAGE_FILES), ...more };
  // Capitals sort before small letters, so `A.css` comes before `a.css`, and the refusal of such a
  // pair names the second one, `a.css`.
  const files = Object.fromEntries(Object.entries(all).sort(([a], [b]) => (a < b ? -1 : 1)));
  // The id fits whatever files were passed, so a bad entry is refused for its own fault. Cases
  // that exchange `files` or `runtime` afterwards keep the old id, and their messages show which
  // checks come before that of the id.
  return { schema: 1, runtime, files, id: contentId({ schema: 1, runtime, files }) };
}
/**
 * The required pages are added to these: 1496 numbered files and 4 required ones make 1500. The
 * counts in the table depend on the length of that list.
 */
const numbered = (count: number) => entries(Array.from({ length: count }, (_, n) => `n${n}.js`));

it('accepts only file names that mean the same file on every system', () => {
  // `console.txt` only begins like the reserved name `con`. The last name has 177 + 3 = 180
  // characters, the longest that is accepted; the one in `bad` has 181.
  const good = `a..b.css console.txt chunks/x-1.js api.mjs media/core.0.bin chat-vendor/cmaps/Adobe-GB1-0.bcmap
    chat-vendor/standard_fonts/F.pfb chat-vendor/LICENSE chat-vendor/wasm/LICENSE_QCMS ${'a'.repeat(177)}.js`;
  // Windows reserves names such as `nul`, `aux` and `com1` with any extension and in any case, and
  // it drops a dot at the end of a folder's name.
  const bad = `LOGO.PNG a./b.css ./a.css ../a.css a//b.css /a.css a/ nul.css docs/Aux.json com1.x.js a\\b.css a:b.css .a.css a.exe
    cmaps/a.bcmap chat-vendor/a/b/LICENSE chat-vendor/LICENSE_a 星.txt desktop-updates/a.js bundled-ui-release.json ${'a'.repeat(178)}.js`;
  // The filters keep the names that were judged wrongly, so a failure shows them.
  expect(good.split(/\s+/).filter(name => !assetName(name))).toEqual([]);
  expect(bad.split(/\s+/).filter(assetName)).toEqual([]);
});

const wrongNumber = '页面更新文件数量无效';
const tooLarge = '页面更新缺少入口或超出大小限制';
const fullFiles = Object.fromEntries(Array.from({ length: 6 }, (_, n) => [`f${n}.js`, entry(MAX_FILE)]));
/**
 * What is left of the total after six files of the largest size. `rest + 1` must not exceed
 * `MAX_FILE`, or that case would meet the limit for one file instead of the one for the total.
 */
const rest = MAX_TOTAL - 6 * MAX_FILE;
it.each<[string, unknown, string | null]>([
  ['1500 files', manifest(numbered(1496)), null],
  ['1501 files', manifest(numbered(1497)), wrongNumber],
  ['no file', { ...manifest(), files: {} }, wrongNumber],
  ['the largest total', manifest({ ...fullFiles, 'g.js': entry(rest) }), null],
  ['one byte more than the largest total', manifest({ ...fullFiles, 'g.js': entry(rest + 1) }), tooLarge],
  ['a file that is too large', manifest({ 'g.js': entry(MAX_FILE + 1) }), '页面更新文件无效：g.js'],
  ['two names for one file', manifest(entries(['A.css', 'a.css'])), '页面更新文件无效：a.css'],
  ['a path out of the folder', manifest(entries(['../main.js'])), '页面更新文件无效：../main.js'],
  ['a missing entry page', { ...manifest(), files: entries(['index.html']) }, tooLarge],
  ['files as a list', { ...manifest(), files: [] }, '页面更新清单无效'],
  ['an exchanged file', { ...manifest(), files: { ...manifest().files, 'index.html': entry(1) } }, '页面更新清单校验失败'],
  ['another build', { ...manifest(), runtime: hash('other') }, '页面更新需要不同的客户端版本'],
])('accepts or refuses a manifest with %s', (_what, value, message) => {
  // An accepted manifest gets an additional `version`, and the result has to equal the value
  // without it: unknown fields are dropped.
  if (message) expect(() => validateManifest(value, runtime)).toThrow(message);
  else expect(validateManifest({ ...(value as object), version: '1' }, runtime)).toEqual(value);
});

it('accepts pages only if they are signed with the right key', () => {
  const keys = [1, 2].map(() => generateKeyPairSync('ed25519'));
  const [ours, other] = keys.map(({ publicKey }) => publicKey.export({ type: 'spki', format: 'pem' }).toString());
  const value = sign(null, signingBytes(manifest(), 5), keys[0]!.privateKey).toString('base64');
  const signed = { ...manifest(), signature: { algorithm: 'Ed25519', issuedAt: 5, value } as const };
  expect(verifyUiSignature(signed, ours)).toBe(signed);
  // The id of this manifest fits its added file, so only the signature can reveal the change.
  const changed = validateManifest({ ...manifest({ 'a.js': entry() }), signature: signed.signature });
  // The time is signed, too: moving it from 5 to 6 makes the signature invalid.
  const later = { ...signed, signature: { ...signed.signature, issuedAt: 6 } };
  const refused = [
    () => verifyUiSignature(signed, other),
    ...[manifest(), changed, later].map(one => () => verifyUiSignature(one, ours)),
  ];
  for (const attempt of refused) expect(attempt).toThrow('页面更新发布签名无效，请使用官方完整安装包');
});

it('the fingerprint changes with the program files and the version of Node.js, but not with pages or pictures', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'fingerprint-'));
  const write = async (file: string) => {
    await mkdir(join(folder, file, '..'), { recursive: true });
    // Random text gives a file new content at each write.
    await writeFile(join(folder, file), `${Math.random()}`);
  };
  let last = '';
  // Each call compares with the fingerprint of the call before and then replaces it, so exactly
  // one change may lie between two calls. The first is compared with an empty text and counts as a
  // change.
  const changes = async () => {
    const before = last;
    last = await runtimeFingerprint(folder, '1');
    return last !== before;
  };
  for (const file of ['main.cjs', 'config.json', 'speech.ps1', 'eye-mask-runtime/worker.cjs', 'in-page/page.js']) {
    await write(file);
    // The file's name is part of the comparison, so a failure tells which file caused it.
    expect([file, await changes()]).toEqual([file, true]);
  }
  for (const file of ['ui/index.js', 'node_modules/a/index.js', 'main.cjs.map', 'icon.png', '.built-from']) {
    await write(file);
    expect([file, await changes()]).toEqual([file, false]);
  }
  // This asks directly and not through `changes`, so `last` stays the fingerprint for version 1
  // that the next check needs.
  expect(await runtimeFingerprint(folder, '2')).not.toBe(last);
  // A link inside `ui` is tolerated, because the pages don't count for the fingerprint.
  await symlink('icon.png', join(folder, 'ui/link.js'));
  expect(await changes()).toBe(false);
  // Outside of it a link is refused, even with the name of a picture, which as a plain file would
  // be ignored.
  await symlink('icon.png', join(folder, 'link.png'));
  await expect(changes()).rejects.toThrow('客户端运行文件不能是链接');
  await rm(folder, { recursive: true });
});
