/*
 * Turns the command line into one of four jobs: make a signing key, build the program for this
 * computer, publish only new pages, or make and publish a full Windows release. The last three
 * start by reading the signing key and building the program folder, from which the pages and the
 * installer are taken. A failure inside these jobs is printed as a single message and sets the
 * exit code.
 */
import { existsSync } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { ffmpegPlace } from '../../app/library/thumbnails.ts';
import { type UpdateMode, UPDATE_PATHS } from '../../app/rules/releases.ts';
import { makeInstaller } from './installer.ts';
import { makeKey, readSigner } from './keys.ts';
import { publishPages } from './pages.ts';
import { CODE_FOLDER, makeProgram, PROGRAM_NAME, type ProgramOptions, VERSION, WINDOWS } from './program.ts';
import { publishInstaller } from './publish.ts';

const root = join(import.meta.dirname, '../..');
/**
 * Read before the arguments are parsed, because `cloudOrigin` is the default of
 * `--download-origin`.
 */
const { cloudOrigin } = JSON.parse(await readFile(join(root, 'app/config.json'), 'utf8'));
const mebibytes = (bytes: number) => `${(bytes / 2 ** 20).toFixed(1)} MiB`;

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    out: { type: 'string', default: join(root, 'release') },
    version: { type: 'string', default: VERSION },
    notes: { type: 'string', default: '改进与修复' },
    mode: { type: 'string', default: 'optional' },
    'download-origin': { type: 'string', default: cloudOrigin },
    here: { type: 'boolean', default: false },
    pages: { type: 'boolean', default: false },
    quick: { type: 'boolean', default: false },
  },
});

/**
 * Only a warning: packing goes on without the file.
 */
function warnWithoutFfmpeg(system: ProgramOptions['system']): void {
  const place = join('app', ffmpegPlace(system));
  if (existsSync(join(root, place))) return;
  console.warn(`Warning: there is no ${place}, so the old FFmpeg of npm is packed. See scripts/release/README.md.`);
}

async function release(): Promise<void> {
  const { version } = values;
  const out = resolve(values.out);
  const webRoot = join(out, 'web');
  // Read first, so that a missing or wrong key ends the run before anything is built.
  const key = readSigner();
  // `--here` wins over `--pages`, and publishes nothing.
  if (values.here) {
    const folder = join(out, `${PROGRAM_NAME}-${process.platform}-${process.arch}`);
    await makeProgram({ folder, system: process, version, key });
    warnWithoutFfmpeg(process);
    console.log(`The program lies in ${folder}`);
    return;
  }

  const program = join(out, `${PROGRAM_NAME}-${WINDOWS.platform}-${WINDOWS.arch}`);
  const manifest = await makeProgram({ folder: program, system: WINDOWS, version, key });
  if (values.pages) {
    // Only a failed read gives null; a manifest that isn't valid JSON still ends the run.
    const published = await readFile(join(webRoot, UPDATE_PATHS.manifest), 'utf8').then(JSON.parse, () => null);
    // Pages can be published alone only if the runtime equals that of the manifest in the web
    // folder. Without an earlier manifest the left side is undefined, so the first release has to
    // be a full one.
    if (published?.runtime !== manifest.runtime) {
      throw new Error('More than the pages has changed since the last release, so no installed program would take them.');
    }
    await publishPages(join(program, CODE_FOLDER), manifest, webRoot);
    console.log(`The pages are signed and lie in ${webRoot}`);
    return;
  }

  warnWithoutFfmpeg(WINDOWS);
  const installer = join(out, `${PROGRAM_NAME}-Setup.exe`);
  console.log('Packing the installer; that takes a few minutes …');
  // Must finish before `publishInstaller`, which gets the bytes of the finished file.
  await makeInstaller({ program, version, output: installer, quick: values.quick });
  const published = await publishInstaller({
    ...{ webRoot, version, cloudOrigin, key },
    installer: await readFile(installer),
    notes: values.notes,
    updateMode: values.mode as UpdateMode,
    downloadOrigin: values['download-origin'],
  });
  await publishPages(join(program, CODE_FOLDER), manifest, webRoot);
  const { size } = await stat(installer);
  console.log(`\n${PROGRAM_NAME} ${version}: ${installer}, ${mebibytes(size)}`);
  // An update fetches the plan's file and the parts that the old installer lacks. A plan of 0.1
  // MiB with 4.9 MiB of downloads, for an installer of 100 MiB, is shown as 5.0 MiB and 5.00 %.
  for (const { baseVersion, bytes, downloadBytes } of published.deltas ?? []) {
    const fetched = bytes + downloadBytes;
    console.log(`An update from ${baseVersion} fetches ${mebibytes(fetched)}, ${((100 * fetched) / size).toFixed(2)} % of it`);
  }
  console.log(`Serve ${webRoot}, then publish ${join(webRoot, 'releases', version, 'release.json')}`);
}

try {
  const [command, file] = positionals;
  // Making a key needs no DAVEDU_SIGNING_KEY, as `release` isn't called. `key` without a file
  // falls through to the error.
  if (command === 'key' && file) {
    console.log(
      `${makeKey(file)}\nThis is the public half. Keep ${file} safe and secret: whoever has it can update every program.`,
    );
  } else if (command) throw new Error(`Unknown: ${positionals.join(' ')}`);
  else await release();
} catch (error) {
  console.error((error as Error).message);
  // Setting the code, rather than exiting at once, lets pending output be written.
  process.exitCode = 1;
}
