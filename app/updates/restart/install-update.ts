/**
 * Installs an update, in a process of its own that runs from a copy of the program's executable. All its code is built into one
 * file, because the installer replaces the files of the installed program.
 */
import { type SpawnOptions, spawn } from 'node:child_process';
import { chmod, readFile, readlink } from 'node:fs/promises';
import { join } from 'node:path';
import { BRAND } from '../../rules/brand.ts';
import { nativeDialogs } from '../../shell/dialogs.ts';
import { type InstallSystem, runInstallation } from './installation.ts';
import { readProductVersion } from './product-version.ts';

const run = (program: string, args: string[], options: SpawnOptions) =>
  new Promise<number | null>((resolve, reject) => {
    spawn(program, args, options).once('error', reject).once('exit', resolve);
  });

function startProgram(executable: string, installDirectory: string): void {
  spawn(executable, [], { cwd: installDirectory, detached: true, stdio: 'ignore' })
    .once('error', () => {})
    .unref();
}

const argumentsFor = (installDirectory: string) => ['/S', '--updated', `/D=${installDirectory}`];
const warn = async (message: string) => {
  await nativeDialogs().message({ type: 'warning', title: `${BRAND.display} 更新`, message, buttons: ['确定'] });
};

const windows: InstallSystem = {
  // On Windows, Node.js can't tell which executable a process runs. But the installed program has started this process, so it is
  // enough to compare the number with that of the parent process.
  runs: async pid => process.ppid === pid,
  async hasEnded(pid) {
    try {
      process.kill(pid, 0);
      return false;
    } catch {
      // No process has this number, or by now the process of another user has it.
      return true;
    }
  },
  // The installer reads the folder's name up to the end of the command line, without quotes.
  install: (installer, installDirectory) =>
    run(installer, argumentsFor(installDirectory), {
      argv0: `"${installer}"`,
      windowsVerbatimArguments: true,
      stdio: 'ignore',
    }),
  productVersion: readProductVersion,
  startProgram,
  warn,
};

/** Other systems have no installers yet; tests use a stand-in. */
const others: InstallSystem = {
  runs: async (pid, executable) => (await programOf(pid)) === executable,
  // The system may keep the number of an ended process until its exit code is read, but the process runs no program any more.
  hasEnded: async pid => (await programOf(pid)) === '',
  async install(installer, installDirectory) {
    await chmod(installer, 0o700);
    return run(installer, argumentsFor(installDirectory), { stdio: 'ignore' });
  },
  async productVersion(executable) {
    const { version } = JSON.parse(await readFile(join(executable, '../resources/app/package.json'), 'utf8')) as {
      version: string;
    };
    return version;
  },
  startProgram,
  warn,
};
const programOf = (pid: number) => readlink(`/proc/${pid}/exe`).catch(() => '');

const base = import.meta.filename.replace(/\.cjs$/, '');
runInstallation(base, process.platform === 'win32' ? windows : others).then(code => process.exit(code));
