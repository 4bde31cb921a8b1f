// Reads the size and orientation of a picture before it is decoded, because a small file can unpack to gigabytes.

export const MAX_SIDE = 8192;
const MAX_AREA = 4_500_000;

export interface ImageHeader {
  /** As stored, before the orientation is applied. */
  width: number;
  height: number;
  /**
   * The EXIF number from 1 to 8, where 1 means that the picture is stored upright.
   */
  orientation: number;
}

const EXIF_MARK = 'Exif\0\0';
const ORIENTATION_TAG = 0x0112;
/**
 * The markers of segments that hold the picture's size. 0xc4, 0xc8 and 0xcc lie in the same range
 * but don't start a frame.
 */
const JPEG_FRAMES = [0xc0, 0xc1, 0xc2, 0xc3, 0xc5, 0xc6, 0xc7, 0xc9, 0xca, 0xcb, 0xcd, 0xce, 0xcf];

/**
 * Shares the memory instead of copying it. The offset matters when the bytes are a part of a
 * larger buffer.
 */
export const bufferOf = (bytes: Uint8Array): Buffer => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
/**
 * Latin-1 turns one byte into one character, so marks with bytes above 127 can be compared too.
 * Past the end the text is shorter and doesn't match.
 */
const says = (data: Buffer, at: number, text: string) => data.toString('latin1', at, at + text.length) === text;

/** The orientation in one TIFF block; 1 whenever it can't be read. */
export function readExifOrientation(bytes: Uint8Array, start: number, end: number): number {
  const data = bufferOf(bytes);
  if (start < 0 || end > data.length) return 1;
  // Offsets in the block count from its byte order mark, so a leading EXIF mark is cut off. It may
  // be absent.
  const block = data.subarray(says(data, start, EXIF_MARK) ? start + EXIF_MARK.length : start, end);
  const little = says(block, 0, 'II');
  if (block.length < 8 || !(little || says(block, 0, 'MM'))) return 1;
  const read = (at: number, size: number) => (little ? block.readUIntLE(at, size) : block.readUIntBE(at, size));
  const directory = read(4, 4);
  if (read(2, 2) !== 42 || directory < 8 || directory + 2 > block.length) return 1;
  // The limit bounds the work when a damaged file claims a huge count.
  const count = Math.min(512, read(directory, 2));
  for (let index = 0, at = directory + 2; index < count && at + 12 <= block.length; index++, at += 12) {
    // Type 3 is a 16-bit number. A single one is stored in the entry itself, in the first two of
    // its last four bytes.
    if (read(at, 2) !== ORIENTATION_TAG || read(at + 2, 2) !== 3 || read(at + 4, 4) !== 1) continue;
    const value = read(at + 8, 2);
    return value >= 1 && value <= 8 ? value : 1;
  }
  return 1;
}

/**
 * A chunk is a length, a type, the data and a checksum, so it takes 12 bytes more than its data.
 * The size has a fixed place, because `readHeader` has checked that IHDR comes first.
 */
function pngHeader(data: Buffer): ImageHeader {
  let orientation = 1;
  for (let at = 8; at + 12 <= data.length; ) {
    const length = data.readUInt32BE(at);
    if (length > data.length - at - 12) break;
    if (says(data, at + 4, 'eXIf')) orientation = readExifOrientation(data, at + 8, at + 8 + length);
    at += 12 + length;
  }
  return { width: data.readUInt32BE(16), height: data.readUInt32BE(20), orientation };
}

/**
 * The extended and lossless forms store each side less one, so 300 is stored as 299. The lossy
 * form stores it directly in 14 bits, below two bits for scaling. The result 0 × 0 makes
 * `sniffImageHeader` refuse the file.
 */
function webpSize(data: Buffer): [width: number, height: number] {
  if (says(data, 12, 'VP8X')) return [1 + data.readUIntLE(24, 3), 1 + data.readUIntLE(27, 3)];
  if (says(data, 12, 'VP8 ') && says(data, 23, '\x9d\x01\x2a')) {
    return [data.readUInt16LE(26) & 0x3fff, data.readUInt16LE(28) & 0x3fff];
  }
  if (!says(data, 12, 'VP8L') || data[20] !== 0x2f) return [0, 0];
  const bits = data.readUInt32LE(21);
  return [1 + (bits & 0x3fff), 1 + ((bits >>> 14) & 0x3fff)];
}

function webpHeader(data: Buffer): ImageHeader {
  const [width, height] = webpSize(data);
  let orientation = 1;
  for (let at = 12; at + 8 <= data.length; ) {
    const size = data.readUInt32LE(at + 4);
    if (size > data.length - at - 8) break;
    if (says(data, at, 'EXIF')) orientation = readExifOrientation(data, at + 8, at + 8 + size);
    // Chunks are padded to an even length: 5 bytes of data take 8 + 5 + 1 = 14.
    at += 8 + size + (size % 2);
  }
  return { width, height, orientation };
}

function jpegHeader(data: Buffer): ImageHeader {
  const header = { width: 0, height: 0, orientation: 1 };
  for (let at = 2; at + 4 <= data.length && data[at] === 0xff; ) {
    // A marker may follow several 0xff bytes, so they are all skipped.
    while (data[at] === 0xff) at++;
    const marker = data[at++];
    // After 0xda comes compressed data, which can't be walked by segment lengths.
    if (marker === undefined || marker === 0xd9 || marker === 0xda) break;
    // These markers stand alone, without a length.
    if (marker === 0x01 || (marker >= 0xd0 && marker <= 0xd7)) continue;
    const length = at + 2 <= data.length ? data.readUInt16BE(at) : 0;
    // The length includes its own two bytes, so less than 2 is damage.
    if (length < 2 || at + length > data.length) break;
    if (JPEG_FRAMES.includes(marker) && length >= 8) {
      // One byte for the sample precision follows the length, then the height, and after it the
      // width.
      header.height = data.readUInt16BE(at + 3);
      header.width = data.readUInt16BE(at + 5);
    } else if (marker === 0xe1 && length >= 16 && says(data, at + 2, EXIF_MARK)) {
      header.orientation = readExifOrientation(data, at + 2, at + length);
    }
    at += length;
  }
  return header;
}

export const isBmp = (bytes: Uint8Array): boolean => bytes.length >= 30 && says(bufferOf(bytes), 0, 'BM');

function readHeader(data: Buffer): ImageHeader | undefined {
  if (data.length >= 24 && says(data, 0, '\x89PNG') && says(data, 12, 'IHDR')) return pngHeader(data);
  if (data.length >= 10 && (says(data, 0, 'GIF87a') || says(data, 0, 'GIF89a'))) {
    return { width: data.readUInt16LE(6), height: data.readUInt16LE(8), orientation: 1 };
  }
  // A negative height in a BMP means that the rows are stored from the top down.
  if (isBmp(data)) return { width: Math.abs(data.readInt32LE(18)), height: Math.abs(data.readInt32LE(22)), orientation: 1 };
  if (data.length >= 30 && says(data, 0, 'RIFF') && says(data, 8, 'WEBP')) return webpHeader(data);
  return data.length >= 4 && says(data, 0, '\xff\xd8') ? jpegHeader(data) : undefined;
}

export function sniffImageHeader(bytes: Uint8Array): ImageHeader {
  const header = readHeader(bufferOf(bytes));
  const area = header ? header.width * header.height : 0;
  if (!header || !area || area * 4 > Number.MAX_SAFE_INTEGER) throw new Error('图片格式无法识别或尺寸信息损坏');
  // Swapping the sides changes neither the longest side nor the area, so the orientation needn't
  // be applied first.
  if (Math.max(header.width, header.height) > MAX_SIDE || area > MAX_AREA) throw new Error('图片尚未完成自动缩放，请重新上传');
  return header;
}
