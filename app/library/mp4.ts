/**
 * Checks that an MP4 file is complete. Its boxes must fill the file exactly, and the index (`moov`) and the data (`mdat`) must be
 * among them. Only the headers of the boxes are read.
 */
import { open } from 'node:fs/promises';
import { Failure } from '../rules/failure.ts';

const HEADER_BYTES = 16;

export async function validateMp4File(path: string, size: number): Promise<void> {
  const broken = () => new Failure('视频文件下载不完整，请重试保存', { status: 502 });
  const file = await open(path, 'r');
  try {
    const header = Buffer.alloc(HEADER_BYTES);
    const seen = new Set<string>();
    for (let at = 0; at < size; ) {
      const left = size - at;
      const { bytesRead } = await file.read(header, 0, Math.min(HEADER_BYTES, left), at);
      if (bytesRead < 8) throw broken();
      const short = header.readUInt32BE(0);
      if (short === 1 && bytesRead < HEADER_BYTES) throw broken();
      // 0: the box goes to the end of the file. 1: its length is in the 8 bytes after the type.
      const length = short === 0 ? left : short === 1 ? Number(header.readBigUInt64BE(8)) : short;
      if (length < (short === 1 ? HEADER_BYTES : 8) || length > left) throw broken();
      seen.add(header.toString('latin1', 4, 8));
      at += length;
    }
    if (!seen.has('moov') || !seen.has('mdat')) throw broken();
  } finally {
    await file.close();
  }
}
