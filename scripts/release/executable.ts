/** Makes the Windows program: a Node.js with boot.cjs inside, under our own name, icon and version. */
import { execFileSync } from 'node:child_process';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Data, NtExecutable, NtExecutableResource, Resource } from 'resedit';
import { versionParts } from '../../app/rules/releases.ts';

/** Node.js looks for a script inside itself only if the digit after this text is a 1. */
const FUSE = 'NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2:';
/**
 * The name and language under which the boot script is stored among the executable's resources.
 */
const SCRIPT = { type: 10, id: 'NODE_SEA_BLOB' };
const WINDOWED = 2;
const CHINESE = 0x0804;
const UNICODE = 1200;

interface ExecutableOptions {
  /** An unchanged node.exe of the version that runs this tool, because the format of the script depends on the version. */
  node: Buffer;
  name: string;
  version: string;
  icon: Buffer;
}

/**
 * Has the Node.js that runs this tool turn boot.cjs into the blob that a Node.js of the same
 * version can start from.
 */
async function bootScript(): Promise<Buffer> {
  const folder = await mkdtemp(join(tmpdir(), 'davedu-boot-'));
  try {
    const [config, output] = [join(folder, 'config.json'), join(folder, 'blob')];
    const main = join(import.meta.dirname, 'boot.cjs');
    await writeFile(config, JSON.stringify({ main, output, disableExperimentalSEAWarning: true }));
    execFileSync(process.execPath, ['--experimental-sea-config', config], { stdio: 'pipe' });
    // The `await` matters: without it, `finally` would remove the folder while the file is still
    // being read.
    return await readFile(output);
  } finally {
    await rm(folder, { recursive: true });
  }
}

/**
 * Resources are edited as a list first, then written into the program. The fuse is switched last,
 * in the finished bytes, because only there is its position final.
 */
export async function windowsProgram({ node, name, version, icon }: ExecutableOptions): Promise<Buffer> {
  // Node.js for Windows is signed, and the library refuses signed files without `ignoreCert`.
  const program = NtExecutable.from(node, { ignoreCert: true });
  const resources = NtExecutableResource.from(program);
  const [major, minor, patch] = versionParts(version);

  // This goes by type alone, so it has to run before the new icon, version and script join the
  // list.
  resources.entries = resources.entries.filter(({ type }) => type !== 14 && type !== 3 && type !== 16);
  const icons = Data.IconFile.from(icon).icons.map(({ data }) => data);
  Resource.IconGroupEntry.replaceIconsForResource(resources.entries, 1, CHINESE, icons);
  const facts = Resource.VersionInfo.create({
    lang: CHINESE,
    fixedInfo: { fileOS: 0x40004, fileType: 1 },
    strings: [],
  });
  facts.setFileVersion(major, minor, patch, 0, CHINESE);
  facts.setProductVersion(major, minor, patch, 0, CHINESE);
  facts.setStringValues(
    { lang: CHINESE, codepage: UNICODE },
    {
      ...{ ProductName: name, FileDescription: name, InternalName: name, OriginalFilename: `${name}.exe` },
      ...{ FileVersion: version, ProductVersion: version },
    },
  );
  facts.outputToResourceEntries(resources.entries);
  const script = await bootScript();
  // `new Uint8Array(script)` makes a copy with a buffer of its own. A Buffer can be a view into a
  // larger one, and its `.buffer` would then bring foreign bytes along.
  resources.entries.push({ ...SCRIPT, lang: CHINESE, codepage: UNICODE, bin: new Uint8Array(script).buffer });
  resources.outputResource(program);
  program.newHeader.optionalHeader.subsystem = WINDOWED;

  const made = Buffer.from(program.generate());
  // The search includes the 0, so an executable whose digit is already 1 is refused as well.
  const fuse = made.indexOf(`${FUSE}0`);
  if (fuse < 0) throw new Error('This Node.js takes no script into itself');
  // Overwrites one byte and moves nothing: the text has 47 characters, so if it starts at 1000,
  // the digit is at 1047.
  made.write('1', fuse + FUSE.length);
  return made;
}
