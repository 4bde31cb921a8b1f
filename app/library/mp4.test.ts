/*
 * Builds tiny files out of MP4 boxes that have a header and zeros, and checks which of them
 * `validateMp4File` accepts. Every rejection must have status 502.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { validateMp4File } from './mp4.ts';

/**
 * `length` is how many bytes exist, `declared` what the header claims; a test makes them differ to
 * get a false or special length.
 */
const box = (type: string, length: number, declared = length) => {
  const bytes = Buffer.alloc(length);
  bytes.writeUInt32BE(declared);
  bytes.write(type, 4, 'latin1');
  return bytes;
};
/**
 * A short length of 1 means that the real length is in the 8 bytes from offset 8.
 */
const long = (length: number, declared = length) => {
  const bytes = box('mdat', length, 1);
  bytes.writeBigUInt64BE(BigInt(declared), 8);
  return bytes;
};

test('an MP4 file passes only when its boxes fill it and hold a video', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'mp4-'));
  const [type, index, video] = [box('ftyp', 32), box('moov', 100), box('mdat', 50)];
  // A declared 0 reaches to the end of the file and passes. The 12-byte `mdat` lacks room for its
  // long length, and 7 spare bytes are too few for a header.
  const cases: [Buffer[], boolean][] = [
    [[type, index, video], true],
    [[type, video, index], true],
    [[type, index, box('mdat', 50, 0)], true],
    [[index, long(60)], true],
    [[index, long(60, 2 ** 52)], false],
    [[index, box('mdat', 12, 1)], false],
    [[type, index, video.subarray(0, 49)], false],
    [[type, index], false],
    [[type, video], false],
    [[index, video, box('free', 8, 4)], false],
    [[index, video, Buffer.alloc(7)], false],
    [[], false],
  ];
  for (const [number, [boxes, whole]] of cases.entries()) {
    const bytes = Buffer.concat(boxes);
    const file = join(folder, String(number));
    await writeFile(file, bytes);
    const check = validateMp4File(file, bytes.length);
    if (whole) await check;
    else await expect(check, `case ${number}`).rejects.toMatchObject({ status: 502 });
  }
  await rm(folder, { recursive: true });
});
