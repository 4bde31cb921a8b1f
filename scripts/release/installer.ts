/** Packs a Windows program into its installer, with Debian's NSIS. */
import { execFileSync } from 'node:child_process';
import { cp, mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { installerPicture, windowsIcon } from './icon.ts';
import { CODE_FOLDER, PROGRAM_NAME, NOTICES_FILE } from './program.ts';

/**
 * The executable is packed in pieces. Small pieces keep an update small if only the version has changed; large ones compress
 * better.
 */
const PIECE_BYTES = 1 << 20;

/**
 * Sums the files at every depth; folders themselves count nothing.
 */
async function sizeOf(folder: string): Promise<number> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  // An entry's name lacks its folder, hence `parentPath`.
  const files = await Promise.all(entries.filter(entry => entry.isFile()).map(entry => stat(join(entry.parentPath, entry.name))));
  return files.reduce((sum, { size }) => sum + size, 0);
}

interface InstallerOptions {
  /** The folder that `makeProgram` made. */
  program: string;
  version: string;
  /** The installer's path. */
  output: string;
  /** Packs in a third of the time, but the installer is a third larger. */
  quick?: boolean;
}

/**
 * Collects everything that the NSIS script needs in a scratch folder, passes the paths and values
 * as defines, and lets makensis write the installer straight to `output`. The scratch folder goes
 * away even if packing fails.
 */
export async function makeInstaller({ program, version, output, quick }: InstallerOptions): Promise<void> {
  const scratch = await mkdtemp(join(tmpdir(), 'davedu-installer-'));
  try {
    const executable = `${PROGRAM_NAME}.exe`;
    const rest = join(scratch, 'program');
    // Everything but the executable is copied, since that one is added in pieces.
    await cp(program, rest, { recursive: true, filter: file => file !== join(program, executable) });
    const bytes = await readFile(join(program, executable));
    const pieces: string[] = [];
    // The last piece may be shorter: 2.5 MiB become two pieces of 1 MiB and one of half a MiB.
    for (let at = 0; at < bytes.length; at += PIECE_BYTES) {
      const piece = join(scratch, `piece-${pieces.length}`);
      await writeFile(piece, bytes.subarray(at, at + PIECE_BYTES));
      // All pieces are unpacked under the same name, so `addPiece` must be called after each one,
      // before the next replaces it. The order of these lines is the order of the bytes.
      pieces.push(`File "/oname=piece" "${piece}"\nCall addPiece\n`);
    }
    const [icon, side, list] = ['icon.ico', 'side.bmp', 'pieces.nsh'].map(name => join(scratch, name)) as [
      string,
      string,
      string,
    ];
    const picture = await readFile(join(program, CODE_FOLDER, 'icon.png'));
    await writeFile(icon, await windowsIcon(picture));
    await writeFile(side, await installerPicture(picture));
    await writeFile(list, pieces.join(''));
    await mkdir(join(output, '..'), { recursive: true });
    // The size is taken from `program`, not from `rest`, which lacks the executable. It is rounded
    // up: 1025 bytes count as 2 KB.
    const settings = {
      ...{
        NAME: PROGRAM_NAME,
        NOTICES: NOTICES_FILE,
        VERSION: version,
        OUTPUT: output,
        PROGRAM: rest,
        PIECES: list,
        PIECE: PIECE_BYTES,
        ICON: icon,
        SIDE: side,
      },
      SIZE_KB: Math.ceil((await sizeOf(program)) / 1024),
      COMPRESSOR: quick ? 'zlib' : 'lzma',
    };
    const script = join(import.meta.dirname, 'installer.nsi');
    // Each setting is one argument and no shell is involved, so paths with spaces need no quotes.
    const defines = Object.entries(settings).map(([name, value]) => `-D${name}=${value}`);
    // Throws if makensis is missing or fails; its messages go straight to the console.
    execFileSync('makensis', ['-V2', '-INPUTCHARSET', 'UTF8', ...defines, script], { stdio: ['ignore', 'inherit', 'inherit'] });
  } finally {
    await rm(scratch, { recursive: true, force: true });
  }
}
