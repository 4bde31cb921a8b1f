/** Makes the program's icon and the installer's picture in the formats that Windows needs. */
import sharp from 'sharp';

const SIZES = [16, 24, 32, 48, 64, 256];

/** Windows keeps the lowest row first, and blue before red. */
function bitmapRows(pixels: Buffer, rowBytes: number, pixelBytes: number): Buffer {
  const rows: Buffer[] = [];
  for (let end = pixels.length; end > 0; end -= rowBytes) {
    const row = Buffer.from(pixels.subarray(end - rowBytes, end));
    for (let at = 0; at < rowBytes; at += pixelBytes) [row[at], row[at + 2]] = [row[at + 2]!, row[at]!];
    rows.push(row);
  }
  return Buffer.concat(rows);
}

/** Small icons are uncompressed, which every part of Windows can read. The largest is a PNG: otherwise it would take 256 KB. */
async function image(picture: Buffer, size: number): Promise<Buffer> {
  const scaled = sharp(picture).resize(size, size);
  if (size === 256) return scaled.png({ compressionLevel: 9 }).toBuffer();
  const pixels = await scaled.ensureAlpha().raw().toBuffer();
  const header = Buffer.alloc(40);
  header.writeUInt32LE(40, 0);
  header.writeInt32LE(size, 4);
  header.writeInt32LE(size * 2, 8); // colours and mask; the mask is empty, because the colours have transparency
  header.writeUInt16LE(1, 12);
  header.writeUInt16LE(32, 14);
  return Buffer.concat([header, bitmapRows(pixels, size * 4, 4), Buffer.alloc(Math.ceil(size / 32) * 4 * size)]);
}

export async function windowsIcon(picture: Buffer): Promise<Buffer> {
  const images = await Promise.all(SIZES.map(size => image(picture, size)));
  const head = Buffer.alloc(6 + 16 * images.length);
  head.writeUInt16LE(1, 2);
  head.writeUInt16LE(images.length, 4);
  let place = head.length;
  images.forEach((bytes, index) => {
    const at = 6 + 16 * index;
    const size = SIZES[index]! % 256;
    head.set([size, size, 0, 0, 1, 0, 32, 0], at);
    head.writeUInt32LE(bytes.length, at + 8);
    head.writeUInt32LE(place, at + 12);
    place += bytes.length;
  });
  return Buffer.concat([head, ...images]);
}

/** The picture beside the installer's last page, at twice its size for sharp screens. */
export async function installerPicture(picture: Buffer): Promise<Buffer> {
  const [width, height] = [328, 628]; // a row must have a multiple of four bytes
  const mascot = await sharp(picture).resize(260).toBuffer();
  const ground = sharp({ create: { width, height, channels: 3, background: '#171717' } });
  const pixels = await ground
    .composite([{ input: mascot, left: 34, top: 184 }])
    .removeAlpha()
    .raw()
    .toBuffer();
  const head = Buffer.alloc(54);
  head.write('BM');
  head.writeUInt32LE(head.length + pixels.length, 2);
  head.writeUInt32LE(head.length, 10);
  head.writeUInt32LE(40, 14);
  head.writeInt32LE(width, 18);
  head.writeInt32LE(height, 22);
  head.writeUInt16LE(1, 26);
  head.writeUInt16LE(24, 28);
  return Buffer.concat([head, bitmapRows(pixels, width * 3, 3)]);
}
