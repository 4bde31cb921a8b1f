import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { DownloadEnd, DownloadNotice, DownloadStatus } from '../../rules/manual-downloads.ts';
import { createDownload } from '../../shell/downloads.ts';
import type { DesktopDownload } from '../../shell/types.ts';
import { type DownloadService, registerDownloadPreferences } from './index.ts';
import { safeFilename } from './preferences.ts';

const ORIGIN = 'https://cloud.test';
/**
 * The downloads add a query to this address, such as "?download=1", while the status is asked
 * without it. Both must mean the same video.
 */
const VIDEO = `${ORIGIN}/api/user/tasks/7/content`;
let folder: string;
/**
 * The service asks for it through getOwner, so a test can switch the account while it runs.
 */
let owner: string;
let service: DownloadService;
let call: (action: string, value?: unknown) => Promise<unknown>;
let onDownload: (download: DesktopDownload) => Promise<DownloadEnd>;
/** The folders that the user picks, one after the other, and the titles of the dialogs. */
let picks: string[];
let titles: string[];
let notices: (string | DownloadNotice)[];

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'downloads-'));
  [owner, picks, titles, notices] = ['amy', [], [], []];
  // "here" exists on the disk, while "gone" in a later test does not.
  await mkdir(join(folder, 'here'));
  await start();
});
afterEach(() => rm(folder, { recursive: true, force: true }));

async function start() {
  service = await registerDownloadPreferences({
    app: { folder: name => join(folder, name) },
    session: { onDownload: handler => (onDownload = handler) && (() => {}) },
    channels: {
      handle: (_channel, _refusal, answer) => {
        call = answer as unknown as typeof call;
      },
      listen: () => {},
      push: (_channel, value) => notices.push(value as DownloadNotice),
    },
    dialogs: {
      chooseFolder: async ({ title }) => {
        titles.push(title);
        // With no pick left, the dialog ends without a folder, as if the user had closed it.
        return picks.shift() ?? '';
      },
    },
    operations: { openPath: async () => '', showInFolder: async () => {} },
    origin: ORIGIN,
    getOwner: () => owner,
  });
}

/**
 * A length above that of the content makes the transfer look cut off. The default counts
 * characters, which fits the ASCII contents used here.
 */
const reply = (content: string, length = content.length) =>
  new Response(content, {
    headers: { 'Content-Length': String(length), 'Content-Disposition': 'attachment; filename="clip.mp4"' },
  });
const download = (content = 'video', url = `${VIDEO}?download=1`, length?: number) =>
  onDownload(createDownload({ urlChain: [url], reply: reply(content, length) }));
const here = () => readdir(join(folder, 'here'));
const status = async (url = VIDEO) => ((await call('statuses', [url])) as { items: DownloadStatus[] }).items[0];

test('names are safe on every system', () => {
  // Only the last part of a path is kept, and characters that some system forbids become "_".
  // Windows reserves "con". If nothing is left, a default name is used. A long name is cut to 120
  // characters before its extension.
  const cases = [
    ['a/b/c:d?.mp4', 'c_d_.mp4'],
    ['con.txt', '_con.txt'],
    ['...', '下载文件'],
    ['视频 . ', '视频'],
    [`${'x'.repeat(200)}.mp4`, `${'x'.repeat(120)}.mp4`],
  ];
  for (const [input = '', safe] of cases) expect(safeFilename(input)).toBe(safe);
});

test('the first download asks for a folder, and the next ones go there too without overwriting anything', async () => {
  picks = [join(folder, 'here')];
  await writeFile(join(folder, 'here', 'clip.mp4'), 'mine');
  // Both start before a folder is known, yet they must share one dialog and get different names.
  await Promise.all([download('one'), download('two!', `${ORIGIN}/api/x`)]);
  expect(titles).toEqual(['选择下载文件夹（以后默认保存到这里）']);
  expect(service.info()).toEqual({ folder: join(folder, 'here'), askEveryTime: false });
  expect((await here()).sort()).toEqual(['clip (1).mp4', 'clip (2).mp4', 'clip.mp4']);
  expect(await readFile(join(folder, 'here', 'clip.mp4'), 'utf8')).toBe('mine');
  const saved = await status();
  expect(saved).toMatchObject({ url: VIDEO, state: 'completed', folder: join(folder, 'here') });
  // Either of the two may have got "(1)", so the file is read by its reported path.
  expect(await readFile(saved?.path ?? '', 'utf8')).toBe('one');
  // The name of a long Chinese prompt has more bytes than some disks allow.
  const long = createDownload({ urlChain: [VIDEO], reply: new Response('x'), name: `${'长'.repeat(130)}.mp4` });
  // 130 characters of 3 bytes each and ".mp4" make 394 bytes, while many file systems allow 255. A
  // limit of 120 characters alone would still leave 364.
  await onDownload(long);
  expect(await status()).toMatchObject({ state: 'completed', filename: expect.stringMatching(/^长+\.mp4$/) });
});

test('an incomplete file is never reported as saved, and an earlier copy is remembered', async () => {
  picks = [join(folder, 'here')];
  await download();
  // Three characters arrive, but four were announced.
  await download('fil', `${VIDEO}?filename=x`, 4);
  expect(notices.at(-1)).toMatchObject({ state: 'failed', savedState: 'completed', owner, filename: 'clip.mp4' });
  // The first copy still counts as saved, and the message tells of the failed attempt.
  expect(await status()).toMatchObject({ state: 'completed', message: '下载中断，请检查网络和保存位置后重试。' });
  expect(service.updateFailures()).toBe(1);

  // After a restart the records are still there, but each file is looked up on the disk again.
  await start();
  expect(await status()).toMatchObject({ state: 'completed' });
  // The path exists again, but with 12 bytes instead of the 5 that were saved, so it is not taken
  // for the download.
  await writeFile(join(folder, 'here', 'clip.mp4'), 'another file');
  expect(await status()).toMatchObject({ state: 'missing', message: '本地文件已移动或删除，可重新下载。' });
  await expect(call('reveal', VIDEO)).rejects.toThrow('文件已移动、删除或尚未下载完成，请重新下载');
  owner = 'bob';
  expect(await status()).toEqual({ url: VIDEO, state: 'none' });
});

test('a download without a folder is cancelled, and none starts while downloads are paused', async () => {
  await download();
  expect(notices).toEqual([expect.objectContaining({ state: 'cancelled', silent: true })]);
  picks = [join(folder, 'gone'), join(folder, 'here')];
  // The first pick does not exist, so the file ends up in the second.
  await download();
  expect(await here()).toEqual(['clip.mp4']);
  // Asks for a folder although one is already set. No pick is left, so no copy is made.
  await download('copy', `${VIDEO}?saveAs=1`);
  expect(titles.at(-1)).toBe('另存为：选择额外副本的文件夹');
  expect(await here()).toEqual(['clip.mp4']);

  // This stream neither delivers anything nor ends, so the download runs until it is cancelled.
  const cancelled = createDownload({ urlChain: [VIDEO], reply: new Response(new ReadableStream()) });
  const ending = onDownload(cancelled);
  // A second entry in the folder shows that the transfer has begun. Cancelling must remove it
  // again.
  while ((await here()).length < 2) await new Promise(done => setTimeout(done, 5));
  expect(service.updateBusy()).toBe(true);
  cancelled.cancel();
  await ending;
  expect(await here()).toEqual(['clip.mp4']);
  expect(service.updateBusy()).toBe(false);

  service.pauseForUpdate();
  await download();
  expect(notices.at(-1)).toBe('正在准备重启更新，下载尚未开始，请更新后重试。');
  await expect(call('statuses', Array(201).fill(VIDEO))).rejects.toThrow('下载查询无效');
  expect(await call('choose')).toMatchObject({ cancelled: true });
});
