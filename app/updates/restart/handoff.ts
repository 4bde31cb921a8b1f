/**
 * An installer can't replace the files of a program that still runs. So a second process, made from a copy of the program's own
 * executable, takes the verified installer, checks it while everything still works, and waits. It installs only if this program
 * has allowed that as its last step before the end. The two processes communicate through small files, which hold a token that is
 * made for this one installation.
 */
import { spawn } from 'node:child_process';
import { randomBytes, randomUUID } from 'node:crypto';
import { copyFile, open, readdir, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { isMissing } from '../../disk/record-file.ts';
import { Failure } from '../../rules/failure.ts';
import type { AppRelease } from '../../rules/releases.ts';
import { pause } from '../../rules/waits.ts';
import { installerStartError } from '../installer/update-error.ts';

/** What the installing process is to do. */
export interface InstallerJob {
  schema: 1;
  token: string;
  parentPid: number;
  installer: string;
  executable: string;
  installDirectory: string;
  sha256: string;
  bytes: number;
  version: string;
}

/** The result of the installation, which the next start of the program shows. */
export interface InstallerResult {
  status: 'installed' | 'failed';
  /** Null when the job could not be read. */
  version: string | null;
  message?: string;
}

export interface InstallerHandoff {
  /** Allows the installation, which begins when this program has ended. */
  commit(): Promise<void>;
  cancel(): Promise<void>;
}

interface HandoffOptions {
  /** The update cache. */
  directory: string;
  /** The verified installer in it. */
  file: string;
  release: AppRelease;
  /** The built code of the installing process. */
  program: string;
  system: { platform: string; arch: string };
  executable?: string;
  parentPid?: number;
  spawnProcess?: typeof spawn;
}

/** Checking a large installer on a slow disk takes long, and the program stays usable during this time. */
const READY = { polls: 600, everyMs: 100 };

const holds = (file: string, text: string) =>
  readFile(file, 'utf8').then(
    found => found === text,
    () => false,
  );
const exists = (file: string) =>
  readFile(file).then(
    () => true,
    error => !isMissing(error),
  );

/** Resolves when the installing process has checked everything and waits for the end of this one. */
export async function handoffInstaller(options: HandoffOptions): Promise<InstallerHandoff> {
  try {
    return await handOver(options);
  } catch (error) {
    await removeProgramCopies(options.directory);
    throw installerStartError(error);
  }
}

async function handOver(options: HandoffOptions): Promise<InstallerHandoff> {
  const { release, system, parentPid = process.pid, spawnProcess = spawn } = options;
  if (system.platform !== 'win32' || system.arch !== 'x64') throw new Failure('当前平台暂不支持自动安装');
  const [directory, installer, executable] = await Promise.all([
    realpath(options.directory),
    realpath(options.file),
    realpath(options.executable ?? process.execPath),
  ]);
  const { sha256 = '', bytes = 0, version } = release;
  const inCache = dirname(installer) === directory && basename(installer) === `${sha256}.exe`;
  if (!inCache || !executable.toLowerCase().endsWith('.exe')) throw new Failure('更新安装路径无效');
  const installDirectory = dirname(executable);
  if (/["\r\n]/.test(installDirectory)) throw new Failure('当前安装目录请使用手动更新');

  const base = join(directory, `install-${randomUUID()}`);
  const token = randomBytes(24).toString('hex');
  const job: InstallerJob = {
    schema: 1,
    token,
    parentPid,
    installer,
    executable,
    installDirectory,
    sha256,
    bytes,
    version,
  };
  await removeProgramCopies(directory);
  // The installer replaces the program's executable, so the second process runs from a copy.
  await copyFile(process.execPath, `${base}.exe`);
  await copyFile(options.program, `${base}.cjs`);
  await writeFile(`${base}.json`, JSON.stringify(job));

  let ended = false;
  const log = await open(`${base}.log`, 'a');
  try {
    const child = spawnProcess(`${base}.exe`, [`${base}.cjs`], {
      // Windows can't delete a process's working directory, so start it in a folder that stays.
      cwd: directory,
      detached: true,
      stdio: ['ignore', log.fd, log.fd],
      windowsHide: true,
    });
    child.once('error', () => (ended = true));
    child.once('exit', () => (ended = true));
    child.unref();
  } finally {
    await log.close();
  }

  let cancelled = false;
  const handoff: InstallerHandoff = {
    async commit() {
      if (cancelled) throw new Failure('更新安装已取消');
      await writeFile(`${base}.commit`, token).catch(error => Promise.reject(installerStartError(error)));
    },
    async cancel() {
      cancelled = true;
      // One of the two is enough: nothing is installed without the `.commit` file, and nothing if there is a `.cancel` file.
      const revoked = await Promise.allSettled([rm(`${base}.commit`, { force: true }), writeFile(`${base}.cancel`, token)]);
      if (revoked.every(({ status }) => status === 'rejected')) {
        throw new Failure('无法撤销安装交接，请保持软件打开并检查更新缓存目录权限。');
      }
    },
  };
  try {
    for (let poll = 0; poll < READY.polls; poll++) {
      // Read this before the files: a process that refuses the job writes its result first and ends after that.
      const gone = ended;
      if (await exists(`${base}.result.json`)) throw new Failure('更新安装器校验未通过，软件尚未退出');
      if (gone) throw new Failure('更新安装器未能启动');
      if (await holds(`${base}.ready`, token)) return handoff;
      await pause(READY.everyMs);
    }
    throw new Failure('更新安装器准备超时，软件尚未退出');
  } catch (error) {
    await handoff.cancel().catch(() => {});
    throw error;
  }
}

/** Removes the copies of earlier installations, each as large as the program. One that still runs is removed another time. */
export async function removeProgramCopies(directory: string): Promise<void> {
  const copies = (await readdir(directory).catch(() => [])).filter(name => /^install-[0-9a-f-]{36}\.exe$/.test(name));
  await Promise.all(copies.map(name => rm(join(directory, name), { force: true }).catch(() => {})));
}
