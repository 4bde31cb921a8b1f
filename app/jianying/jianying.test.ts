/*
 * Checks the transfer of videos into a draft, from the limits on clips to the bytes on disk, and
 * the recovery of old video paths. Each test gets a new temporary home folder, and the files in it
 * are real. The transfer tests take the handler that `registerJianying` gave to a mocked channel
 * and call it as a page would. The recovery test runs the dialog three times over one library, and
 * each run depends on the files that the earlier steps left behind.
 */
import { EventEmitter } from 'node:events';
import { mkdir, mkdtemp, readdir, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { LibraryAsset } from '../library/asset.ts';
import { hashFile } from '../library/proved-file.ts';
import { key, LibraryStorage } from '../library/storage.ts';
import { validateClips } from './draft.ts';
import { type JianyingOptions, registerJianying, repairDialog } from './index.ts';
import { applicationCandidates, findDraftRoot, rememberDraftRoot } from './paths.ts';

let home: string;
/**
 * Reads `home` at the time of the call, so this one object serves each test's new folder.
 */
const app = { folder: (name: string) => join(home, name), holdQuit() {} };
const CLIP = { name: 'a.mp4', size: 3, duration: 1, width: 16, height: 9 };

beforeEach(async () => {
  // The system's temporary folder can itself lie behind a link, as on macOS. The resolved path
  // keeps comparisons of paths as text reliable.
  home = await realpath(await mkdtemp(join(tmpdir(), 'jianying-')));
});
afterEach(() => rm(home, { recursive: true, force: true }));

async function write(file: string, text: string): Promise<void> {
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, text);
}

// The emoji takes two UTF-16 units, and the expected name drops it whole instead of keeping half
// of it. The last case has size, duration and width exactly at their limits, which are still
// allowed.
test.each([
  [{ name: 'a?b.MP4' }, '001 a b.mp4'],
  [{ name: '..\\..\\上级/片头. .webm' }, '001 片头.webm'],
  [{ name: `${'长'.repeat(69)}😀.mov` }, `001 ${'长'.repeat(69)}.mov`],
  [{ size: 8 * 1024 ** 3, duration: 86_400, width: 16_384 }, '001 a.mp4'],
])('the clip %j is stored as %j', (fields, filename) => {
  expect(validateClips([{ ...CLIP, ...fields }])[0]?.filename).toBe(filename);
});

// 201 clips are one more than allowed. A size of 1.5 lies within the range but isn't a whole
// number of bytes.
test.each([
  [[], '请选择 1–200 个视频'],
  [Array(201).fill(CLIP), '请选择 1–200 个视频'],
  [[{ ...CLIP, name: 'a.exe' }], '不支持的视频格式'],
  [[{ ...CLIP, duration: 0 }], '视频大小、时长或尺寸无效'],
  [[{ ...CLIP, size: 1.5 }], '视频大小、时长或尺寸无效'],
])('a bad list of clips is refused (%#)', (clips, message) => {
  expect(() => validateClips(clips)).toThrow(message);
});

test("drafts go to Jianying's own folder, and to no other when that folder can't be reached", async () => {
  const system = { platform: 'win32', env: { LOCALAPPDATA: home } } as const;
  const data = join(home, 'JianyingPro', 'User Data');
  const usual = join(data, 'Projects', 'com.lveditor.draft');
  const custom = join(home, '自定义');
  expect(await findDraftRoot(app, system)).toBeNull();
  await mkdir(usual, { recursive: true });
  expect(await findDraftRoot(app, system)).toBe(usual);
  // The remembered folder now wins over the usual one, although both exist.
  await rememberDraftRoot(app, home);
  expect(await findDraftRoot(app, system)).toBe(home);
  // `JSON.stringify` adds the quotes and doubles backslashes in the path. The folder named here
  // doesn't exist yet, so the answer is null and neither `home` nor the usual folder takes its
  // place.
  await write(join(data, 'Config', 'globalSetting'), `[General]\r\ncurrentCustomDraftPath=${JSON.stringify(custom)}\r\n`);
  expect(await findDraftRoot(app, system)).toBeNull();
  await mkdir(custom);
  expect(await findDraftRoot(app, system)).toBe(custom);
  expect(applicationCandidates(app, { platform: 'win32', env: {} })).toEqual([
    'D:\\JianyingPro\\JianyingPro.exe',
    'C:\\Program Files\\JianyingPro\\JianyingPro.exe',
  ]);
});

function serve() {
  const window = new EventEmitter();
  const handle = vi.fn();
  // Showing the folder fails in every test, so a successful `finish` also proves that this failure
  // is ignored.
  const operations = { openPath: async () => '', showInFolder: () => Promise.reject(new Error('no file manager')) };
  const options = { channels: { handle }, operations, app, window, resolveDraftRoot: async () => home };
  const service = registerJianying(options as unknown as JianyingOptions);
  // The handler can throw at once instead of returning a promise. The `async` wrapper turns both
  // into a rejection.
  const call = async (action: string, data: object) => handle.mock.calls[0]![2](action, data);
  return { service, window, call, begin: () => call('begin', { name: '', clips: [CLIP] }) };
}

test('chunks are accepted only in order, and an update waits for the unfinished transfer', async () => {
  const { service, call, begin } = serve();
  const { token } = await begin();
  // No call is running here, so the refusal comes from the writer, which still holds the
  // unfinished draft.
  await expect(begin()).rejects.toThrow('已有视频正在传送');
  // Only `begin` looks at the pause, so the chunks and `finish` below still go through.
  service.pauseForUpdate();
  const chunk = (offset: number, ...bytes: number[]) => call('chunk', { token, index: 0, offset, bytes: Uint8Array.from(bytes) });
  await chunk(0, 1, 2);
  // Two of the three bytes have arrived. The first attempt repeats offset 0, the second is empty,
  // and the third would bring the total to four.
  for (const wrong of [() => chunk(0, 9), () => chunk(2), () => chunk(2, 9, 9)])
    await expect(wrong()).rejects.toThrow('顺序或大小无效');
  // The refusal leaves the transfer open, so the missing byte can still follow.
  await expect(call('finish', { token })).rejects.toThrow('视频尚未传送完整');
  await chunk(2, 3);
  expect(service.updateBusy()).toBe(true);
  const { folder, name } = await call('finish', { token });
  expect([name, [...(await readFile(join(folder, 'media', '001 a.mp4')))]]).toEqual(['视频', [1, 2, 3]]);
  expect(service.updateBusy()).toBe(false);
  await expect(call('abort', { token })).rejects.toThrow('传送已结束或失效');
  // The draft is finished, so now the pause, which was never lifted, is what refuses a new one.
  await expect(begin()).rejects.toThrow('正在准备重启更新');
});

test.each(['navigation', 'abort'])('a %s in the middle of a call removes the folder after the call has ended', async how => {
  const { window, call, begin } = serve();
  const { token } = await begin();
  // Not awaited, so the chunk is still running when the abort or the navigation arrives.
  const writing = call('chunk', { token, index: 0, offset: 0, bytes: Uint8Array.of(1) });
  // The abort is refused as busy, yet it has already asked for the reset that follows the running
  // call.
  if (how === 'abort') await expect(call('abort', { token })).rejects.toThrow('剪映传送忙碌');
  else window.emit('navigated');
  // This promise includes the cleanup after the call, so the folder must be gone as soon as it
  // settles.
  await writing;
  expect(await readdir(home)).toEqual([]);
});

test('videos are copied to their old paths, and no existing file is changed', async () => {
  const folders = { root: join(home, 'root'), legacyRoot: join(home, 'old'), configFile: join(home, 'settings.json') };
  const library = new LibraryStorage<LibraryAsset>({ ...folders, getOwner: () => 'demo' });
  const videos = join(library.accountRoot('demo'), '项目', '视频');
  await write(join(videos, '7.mp4'), 'video');
  const { size, sha256: contentHash } = await hashFile(join(videos, '7.mp4'));
  const record = { relative: '项目/视频/7.mp4', numberedFile: { assetId: 'v', name: '7.mp4' }, version: 2, size, contentHash };
  const asset = { id: 'v', kind: 'video', taskId: 't', ...record, versions: [record] } as LibraryAsset;
  await library.writeCatalog('demo', { ...(await library.catalog('demo')), assets: { v: asset } });

  const old = (name: string, folder = videos) => join(folder, `${name}-${key('v')}-v2-0123abcd.mp4`);
  const drafts = join(home, 'drafts');
  // In order: a missing file, a path that holds another file, a path taken while the question is
  // open, a path outside the video's folder, and a relative path that the scan ignores.
  const recorded = [old('缺'), old('占'), old('抢'), old('别处', home), 'relative.mp4'];
  await write(
    join(drafts, 'a', 'draft_content.json.bak'),
    `\ufeff${JSON.stringify({ videos: recorded.map(path => ({ path })) })}`,
  );
  // This isn't JSON, so it accounts for the one warning in the results.
  await write(join(drafts, 'b', 'draft_content.json'), 'encrypted');
  await write(old('占'), 'other');
  const run = (message: () => Promise<number>) =>
    repairDialog({ library, owner: 'demo', app, dialogs: { chooseFolder: async () => drafts, message } });

  expect(await run(async () => 1)).toEqual({ cancelled: true });
  expect(await readdir(videos)).toHaveLength(2);
  // The file appears after the plan was made but before the copying starts. The new scan no longer
  // offers that path, so only one file is restored.
  const result = await run(() => write(old('抢'), 'taken while the question stood').then(() => 0));
  expect(result).toMatchObject({ restored: 1, existing: 0, unresolved: 2, warnings: 1 });
  const contents = await Promise.all(
    [old('缺'), old('占'), old('抢'), join(videos, '7.mp4')].map(file => readFile(file, 'utf8')),
  );
  expect(contents).toEqual(['video', 'other', 'taken while the question stood', 'video']);
  const report = JSON.parse(await readFile((result as { reportFile: string }).reportFile, 'utf8'));
  expect(report.unresolved.map(({ reason }: { reason: string }) => reason)).toEqual([
    '原路径已有不同文件，不覆盖',
    '没有唯一的资产和版本匹配',
  ]);
  // The copy from the second run now counts as existing, and the taken path has joined the
  // unresolved ones. With nothing left to copy, no question is asked.
  expect(await run(async () => 0)).toEqual({ restored: 0, existing: 1, unresolved: 3, warnings: 1, noMatches: true });
});
