// The image library can't read BMP. This reads the common forms: palettes, 16, 24 and 32 bits, without compression.
import { bufferOf } from './header.ts';
import type { Picture } from './types.ts';

const UNREADABLE = '无法读取这张 BMP 图片，请转换为 PNG 或 JPG 后重试';
const FILE_HEADER = 14;
/**
 * The bit masks start right after the 14-byte file header and the first 40 bytes of the picture
 * header.
 */
const MASKS_AT = 54;
const PLAIN = 0;
const BIT_FIELDS = 3;

/** Reads the channel that a bit mask selects, as 0 to 255. Without a mask the result is 255. */
function channelOf(mask: number): (value: number) => number {
  // The unsigned shift matters for a mask that uses the top bit, where & gives a negative number.
  // Dividing by the mask makes shifting unnecessary: 0x4000 under mask 0x7c00 gives 16384 / 31744
  // * 255 = 132.
  return mask ? value => Math.round((((value & mask) >>> 0) / mask) * 255) : () => 255;
}

export function decodeBmp(bytes: Uint8Array, width: number, height: number): Picture {
  const data = bufferOf(bytes);
  if (data.length < MASKS_AT + 2) throw new Error(UNREADABLE);
  const start = data.readUInt32LE(10);
  const headerSize = data.readUInt32LE(FILE_HEADER);
  // A negative height means that the top row is stored first. The size itself comes from the
  // caller.
  const topDown = data.readInt32LE(22) < 0;
  const bits = data.readUInt16LE(28);
  const compression = data.readUInt32LE(30);
  // Rows are padded to whole groups of 4 bytes: 3 pixels of 24 bits take 9 bytes and are stored as
  // 12.
  const rowBytes = Math.ceil((width * bits) / 32) * 4;
  const known = [1, 4, 8, 16, 24, 32].includes(bits) && (compression === PLAIN || (compression === BIT_FIELDS && bits > 8));
  // The last condition makes sure that all rows lie inside the data, so the loops below need no
  // bounds checks.
  if (!known || headerSize < 40 || start < FILE_HEADER + headerSize || start + rowBytes * height > data.length) {
    throw new Error(UNREADABLE);
  }

  // Masks and palette must end before the pixels start. A palette index past that point reads as
  // 0, which is black.
  const wordAt = (at: number) => (at + 4 <= start ? data.readUInt32LE(at) : 0);
  const usualMasks = bits === 16 ? [0x7c00, 0x03e0, 0x001f, 0] : [0xff0000, 0xff00, 0xff, 0];
  // The fourth mask, for alpha, is read only from headers of at least 56 bytes. Otherwise it is 0
  // and the picture is opaque.
  const storedMasks = [0, 4, 8, 12].map(offset => (offset < 12 || headerSize >= 56 ? wordAt(MASKS_AT + offset) : 0));
  const channels = (compression === BIT_FIELDS ? storedMasks : usualMasks).map(channelOf);
  const valueAt = (row: number, x: number): number => {
    if (bits > 8) return data.readUIntLE(row + (x * bits) / 8, bits / 8);
    // The leftmost pixel is in a byte's highest bits. With 4 bits, x = 1 is in byte 0 with a shift
    // of 8 - 4 - 4 = 0, so it is the lower half.
    const index = (data[row + ((x * bits) >> 3)]! >> (8 - bits - ((x * bits) & 7))) & ((1 << bits) - 1);
    // A palette entry is stored as blue, green, red and a spare byte. Read as a little-endian
    // number, it fits the same masks as a 24-bit pixel.
    return wordAt(FILE_HEADER + headerSize + 4 * index);
  };

  const pixels = new Uint8Array(width * height * 4);
  let to = 0;
  for (let y = 0; y < height; y++) {
    const row = start + (topDown ? y : height - 1 - y) * rowBytes;
    for (let x = 0; x < width; x++) {
      const value = valueAt(row, x);
      for (const channel of channels) pixels[to++] = channel(value);
    }
  }
  return { pixels, width, height };
}
