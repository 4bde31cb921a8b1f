/** Reads the product version that Windows shows for an executable, from the file itself. */
import { type FileHandle, open } from 'node:fs/promises';

const VERSION_RESOURCE = 16;
const RESOURCE_DIRECTORY = 2;
const IS_DIRECTORY = 0x8000_0000;
/** Far more than any version record needs. */
const MAX_RECORD_BYTES = 64 * 1024;

async function read(file: FileHandle, position: number, length: number): Promise<Buffer> {
  const { bytesRead, buffer } = await file.read(Buffer.alloc(length), 0, length, position);
  if (bytesRead !== length) throw new Error('The executable is cut off');
  return buffer;
}

/** Returns '' if the file has no product version. */
export async function readProductVersion(path: string): Promise<string> {
  const file = await open(path, 'r');
  try {
    const dos = await read(file, 0, 64);
    const header = dos.readUInt32LE(60);
    const coff = await read(file, header, 24);
    if (dos.toString('latin1', 0, 2) !== 'MZ' || coff.toString('latin1', 0, 4) !== 'PE\0\0') return '';
    const optional = await read(file, header + 24, coff.readUInt16LE(20));
    // The table of directories follows fields that are wider in 64-bit programs.
    const directories = optional.readUInt16LE(0) === 0x20b ? 112 : 96;
    const resources = optional.readUInt32LE(directories + RESOURCE_DIRECTORY * 8);
    if (!resources) return '';

    const sections = await read(file, header + 24 + optional.length, coff.readUInt16LE(6) * 40);
    /** Converts an address in the loaded program to a position in the file. */
    const placeOf = (address: number): number => {
      for (let at = 0; at < sections.length; at += 40) {
        const [size, start, stored, from] = [8, 12, 16, 20].map(field => sections.readUInt32LE(at + field)) as [
          number,
          number,
          number,
          number,
        ];
        if (address >= start && address < start + Math.max(size, stored)) return address - start + from;
      }
      throw new Error('The executable has no such place');
    };
    const root = placeOf(resources);

    /** Returns what a directory's entry for `id` points to. Without `id`, uses the first entry. */
    const entryOf = async (offset: number, id?: number): Promise<number | undefined> => {
      const counts = await read(file, root + offset + 12, 4);
      const entries = await read(file, root + offset + 16, (counts.readUInt16LE(0) + counts.readUInt16LE(2)) * 8);
      for (let at = 0; at < entries.length; at += 8) {
        if (id === undefined || entries.readUInt32LE(at) === id) return entries.readUInt32LE(at + 4);
      }
      return undefined;
    };
    // There are three levels: type, name and language.
    let place = await entryOf(0, VERSION_RESOURCE);
    for (let depth = 0; depth < 2 && place !== undefined; depth++) place = await entryOf((place & ~IS_DIRECTORY) >>> 0);
    if (place === undefined) return '';
    const leaf = await read(file, root + place, 8);
    const record = await read(file, placeOf(leaf.readUInt32LE(0)), Math.min(leaf.readUInt32LE(4), MAX_RECORD_BYTES));

    const name = Buffer.from('ProductVersion\0', 'utf16le');
    const at = record.indexOf(name);
    if (at < 0) return '';
    // The value begins at the next multiple of four.
    const value = record.subarray((at + name.length + 3) & ~3).toString('utf16le');
    return value.slice(0, value.indexOf('\0')).trim();
  } finally {
    await file.close();
  }
}
