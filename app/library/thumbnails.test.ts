/*
 * Checks the preview maker against real pictures, a real video and small shell scripts that take
 * the place of FFmpeg. The tests write their files into one temporary folder, which is made before
 * the first test and removed after the last. Helpers build PNG, GIF and AVIF files whose headers
 * put them below or above the pixel limits. The other tests cover the sharing and eviction of
 * previews, the choice of the FFmpeg program, and the end of a process that misbehaves.
 */
import { chmod, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { crc32, deflateSync } from 'node:zlib';
import ffmpeg from '@ffmpeg-installer/ffmpeg';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { AssetThumbnails, ffmpegPlace, findFfmpeg } from './thumbnails.ts';

let folder: string;
const picture = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: '#369' } })
    .png()
    .toBuffer();
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'thumbnails-'));
});
afterAll(() => rm(folder, { recursive: true, force: true }));

test('pictures become small, videos show their first frame', async () => {
  const thumbnails = new AssetThumbnails();
  // The longer edge is cut to 320, so 1280 by 640 becomes 320 by 160. The second picture already
  // fits and must keep its size.
  for (const [width, height, small] of [
    [1280, 640, [320, 160]],
    [40, 20, [40, 20]],
  ] as const) {
    const file = join(folder, `${width}.png`);
    await writeFile(file, await picture(width, height));
    const { format, ...size } = await sharp(await thumbnails.get(file, file, 'image/png')).metadata();
    expect([format, size.width, size.height]).toEqual(['png', ...small]);
  }
  const video = join(folder, 'video.mp4');
  const { execFileSync } = await import('node:child_process');
  execFileSync(ffmpeg.path, ['-f', 'lavfi', '-i', 'color=red:s=640x360:d=0.2', '-pix_fmt', 'yuv420p', video], {
    stdio: 'ignore',
  });
  const frame = await thumbnails.get('video', video, 'video/mp4');
  expect(await sharp(frame).metadata()).toMatchObject({ format: 'jpeg', width: 320, height: 180 });

  // The list names the real video beside it, so the rejection shows that FFmpeg was held to the
  // MP4 format and didn't follow the list.
  const playlist = join(folder, 'playlist.mp4');
  await writeFile(playlist, 'ffconcat version 1.0\nfile video.mp4\n');
  await expect(thumbnails.get('playlist', playlist, 'video/mp4')).rejects.toThrow('无法读取视频封面');
});

/** An interlaced PNG, all black. */
function interlaced(width: number, height: number): Buffer {
  // The length counts only the data, while the checksum covers the type and the data.
  const chunk = (type: string, data: Buffer) => {
    const named = Buffer.concat([Buffer.from(type), data]);
    const numbers = Buffer.alloc(8);
    numbers.writeUInt32BE(data.length);
    numbers.writeUInt32BE(crc32(named), 4);
    return Buffer.concat([numbers.subarray(0, 4), named, numbers.subarray(4)]);
  };
  // After room for width and height come a bit depth of 1, greyscale, and a last byte of 1 that
  // turns interlacing on.
  const head = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 1]);
  head.writeUInt32BE(width);
  head.writeUInt32BE(height, 4);
  // First column and row of each pass, and the steps to the next.
  const passes = [
    [0, 0, 8, 8],
    [4, 0, 8, 8],
    [0, 4, 4, 8],
    [2, 0, 4, 4],
    [0, 2, 2, 4],
    [1, 0, 2, 2],
    [0, 1, 1, 2],
  ] as const;
  // Each row takes one filter byte plus one bit per pixel, rounded up to whole bytes. For 2000 by
  // 10,000, the first pass has 1 + 32 bytes in each of 1250 rows, which makes 41,250.
  const sizes = passes.map(([x, y, dx, dy]) => (1 + Math.ceil((width - x) / dx / 8)) * Math.ceil((height - y) / dy));
  const rows = deflateSync(Buffer.alloc(sizes.reduce((sum, size) => sum + size)));
  const signature = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1');
  return Buffer.concat([signature, chunk('IHDR', head), chunk('IDAT', rows), chunk('IEND', Buffer.alloc(0))]);
}

const encoded = async (format: 'gif' | 'avif', side: number) =>
  sharp(await picture(side, side))
    .toFormat(format, { effort: 1 })
    .toBuffer();

/** A small picture whose header says that it is larger. */
async function enlarged(format: 'gif' | 'avif', width: number, height: number): Promise<Buffer> {
  const file = await encoded(format, 64);
  if (format === 'avif') {
    // The size follows the four letters of the box type and four bytes of version and flags.
    const size = file.indexOf('ispe') + 8;
    file.writeUInt32BE(width, size);
    file.writeUInt32BE(height, size + 4);
    return file;
  }
  // A GIF states its size twice: for the screen at byte 6, and for the frame 5 bytes into its
  // descriptor. The search pattern contains the side of 64 used above, so the two must change
  // together.
  for (const size of [6, file.indexOf(Buffer.from([0x2c, 0, 0, 0, 0, 64, 0, 64, 0])) + 5]) {
    file.writeUInt16LE(width, size);
    file.writeUInt16LE(height, size + 2);
  }
  return file;
}

// Each huge picture is just over its limit: 10,001 × 10,000 is 100,010,000 pixels against
// 100,000,000, and 4001 × 10,000 is 40,010,000 against 40,000,000 for AVIF.
test.each([
  ['png', () => interlaced(2000, 10_000), () => interlaced(10_001, 10_000)],
  ['gif', () => encoded('gif', 2000), () => enlarged('gif', 10_001, 10_000)],
  ['avif', () => encoded('avif', 2000), () => enlarged('avif', 4001, 10_000)],
])('%s pictures that are decoded as a whole are read one at a time; a huge one gets no preview', async (type, large, huge) => {
  const thumbnails = new AssetThumbnails();
  const preview = async (name: string, content: Buffer) => {
    const file = join(folder, `${name}.${type}`);
    await writeFile(file, content);
    return thumbnails.get(file, file, `image/${type}`);
  };
  // Two jobs may run at once, so only the separate queue for whole pictures can hold this at 1. A
  // result of 0 would mean that the sampling missed the work.
  let most = 0;
  const counting = setInterval(() => (most = Math.max(most, sharp.counters().process)), 1);
  const content = await large();
  await Promise.all([preview('first', content), preview('second', content)]);
  clearInterval(counting);
  expect(most).toBe(1);
  await expect(preview('huge', await huge())).rejects.toMatchObject({ cause: { message: 'Too many pixels' } });
});

test('a preview is made once for all requests, and the 256 previews that were used last are kept', async () => {
  const thumbnails = new AssetThumbnails();
  const file = join(folder, 'one.png');
  // The file doesn't exist yet. The same key must work later, so a failure may not be remembered.
  const asked = thumbnails.get('1', file, 'image/png');
  await expect(asked).rejects.toThrow('无法生成图片预览');
  await writeFile(file, await picture(8, 8));
  const [first, second] = await Promise.all([thumbnails.get('1', file, 'image/png'), thumbnails.get('1', file, 'image/png')]);
  expect(second).toBe(first);
  await thumbnails.get('2', file, 'image/png');
  // Using 1 again makes 2 the oldest. Keys 3 to 257 add 255 more, which makes 257 in all, so
  // exactly one preview, 2, is dropped.
  await thumbnails.get('1', file, 'image/png');
  for (let n = 3; n <= 257; n++) await thumbnails.get(String(n), file, 'image/png');
  // Without the file, only a preview still in memory can be returned.
  await rm(file);
  expect(await thumbnails.get('1', file, 'image/png')).toBe(first);
  await expect(thumbnails.get('2', file, 'image/png')).rejects.toThrow();
});

const withShell = test.skipIf(process.platform === 'win32');

withShell.each([
  [2004, ffmpeg.path],
  [2099, 'ffmpeg'],
])('if the system has an FFmpeg from %i, %s is used', async (year, used) => {
  // Only the second year of the range is compared.
  await writeFile(join(folder, 'ffmpeg'), `#!/bin/sh\necho 'ffmpeg version x Copyright (c) 2000-${year}'\n`, { mode: 0o755 });
  vi.stubEnv('PATH', folder);
  expect(await findFfmpeg().finally(() => vi.unstubAllEnvs())).toBe(used);
});

test("the application's own FFmpeg comes before all others", async () => {
  const own = join(folder, ffmpegPlace(process));
  await mkdir(dirname(own), { recursive: true });
  // An empty file is enough, because the program is only looked for and not run.
  await writeFile(own, '');
  expect(await findFfmpeg(folder)).toBe(own);
  expect(ffmpegPlace({ platform: 'win32', arch: 'x64' })).toBe('video-runtime/win32-x64/ffmpeg.exe');
});

withShell('the process that reads a video frame is ended if it hangs, sends too much, or fails', async () => {
  // With `exec` the command keeps the process number that the shell wrote down, so the check below
  // looks at the command itself. The last case ends without an error but sends no bytes, which
  // also counts as a failure.
  const cases = [
    ['exec sleep 60', '视频封面读取超时'],
    ['exec cat /dev/zero', '视频封面过大'],
    ['exit 1', '无法读取视频封面'],
    ['exit 0', '无法读取视频封面'],
  ] as const;
  for (const [number, [script, message]] of cases.entries()) {
    const program = join(folder, `program-${number}`);
    const pid = join(folder, `pid-${number}`);
    await writeFile(program, `#!/bin/sh\necho $$ > ${pid}\n${script}\n`);
    await chmod(program, 0o755);
    // Only the hanging script gets the short limit. The others get 30 seconds, so that a timeout
    // can't hide the message they are meant to cause.
    const thumbnails = new AssetThumbnails({ program: async () => program, frameMs: number ? 30_000 : 2000 });
    await expect(thumbnails.videoFrame('video.mp4', 'video/mp4')).rejects.toThrow(message);
    const ended = Number(await readFile(pid, 'utf8'));
    // The promise is rejected as soon as the kill signal is sent, and the process may vanish a
    // little later. Signal 0 only asks whether it exists, and throws once it is gone.
    await expect
      .poll(() => {
        try {
          return process.kill(ended, 0);
        } catch {
          return false;
        }
      })
      .toBe(false);
  }
  const missing = new AssetThumbnails({ program: async () => join(folder, 'none') });
  await expect(missing.videoFrame('video.mp4', 'video/mp4')).rejects.toThrow('视频封面组件不可用');
});
