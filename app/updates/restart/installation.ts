/**
 * The installing process checks the job while the program still runs, and waits until the program has ended. It then installs the
 * update, if the program has allowed that, and starts the program again. It never ends another process, and never moves or
 * deletes the user's files.
 */
import { lstat, readFile, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, resolve } from 'node:path';
import { recordText, writeBytes } from '../../disk/record-file.ts';
import { hashFile } from '../../library/proved-file.ts';
import { pause } from '../../rules/waits.ts';
import type { InstallerJob, InstallerResult } from './handoff.ts';

/** The functions of the operating system that the installation needs. */
export interface InstallSystem {
  /** Whether the process with this number is there and runs this executable. */
  runs(pid: number, executable: string): Promise<boolean>;
  hasEnded(pid: number): Promise<boolean>;
  /** Runs the installer to its end and gives its exit code. */
  install(installer: string, installDirectory: string): Promise<number | null>;
  productVersion(executable: string): Promise<string>;
  startProgram(executable: string, installDirectory: string): void;
  warn(message: string): Promise<void>;
}

/** Counts checks instead of time, because the time in which the computer sleeps must not count. */
const EXIT = { looks: 600, everyMs: 200 };

const FAILED = '自动更新未完成，请重新打开软件重试，或使用官网下载的完整安装包。';
const LOST = '自动更新未完成，软件暂时无法打开。请从官网下载完整安装包重新安装。项目和视频文件未被更新器移动或删除。';

const same = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();
const isHex = (value: unknown, digits: number): value is string =>
  typeof value === 'string' && value.length === digits && /^[0-9a-f]+$/i.test(value);
const isFile = (path: string) =>
  stat(path).then(
    entry => entry.isFile(),
    () => false,
  );
const textOf = (path: string) => readFile(path, 'utf8').catch(() => null);

/** `base` is the common path of this update's job files, without an ending such as `.json`. Resolves with the exit code. */
export async function runInstallation(base: string, system: InstallSystem): Promise<0 | 1> {
  let job: InstallerJob | null = null;
  const report = (result: InstallerResult) =>
    writeBytes(`${base}.result.json`, `\ufeff${recordText(result, 0)}`, { verify: false });
  try {
    job = JSON.parse(await readFile(`${base}.json`, 'utf8')) as InstallerJob;
    const { token, parentPid, sha256, version } = job;
    const [installer, executable, installDirectory] = [job.installer, job.executable, job.installDirectory].map(path =>
      resolve(path),
    ) as [string, string, string];
    const wellFormed =
      job.schema === 1 &&
      isHex(token, 48) &&
      isHex(sha256, 64) &&
      same(dirname(installer), dirname(base)) &&
      same(basename(installer), `${sha256}.exe`) &&
      same(dirname(executable), installDirectory) &&
      !/["\r\n]/.test(installDirectory) &&
      parentPid > 0;
    if (!wellFormed) throw new Error('Invalid update handoff');
    const entry = await lstat(installer);
    if (!entry.isFile() || entry.size !== job.bytes) throw new Error('Invalid installer file');
    if (!(await system.runs(parentPid, executable))) throw new Error('Update parent mismatch');
    const isGenuine = async () => same((await hashFile(installer)).sha256, sha256);
    if (!(await isGenuine())) throw new Error('Installer integrity check failed');
    await writeFile(`${base}.ready`, token);

    const isCancelled = async () => (await textOf(`${base}.cancel`)) !== null;
    for (let look = 0; !(await system.hasEnded(parentPid)); look++) {
      if (await isCancelled()) return 0;
      if (look === EXIT.looks) throw new Error('Client did not exit; installation cancelled');
      await pause(EXIT.everyMs);
    }
    // Install only if the program ended for this update. After a crash or another exit, some data may not have been saved.
    if ((await isCancelled()) || (await textOf(`${base}.commit`)) !== token) return 0;

    // Node.js can't keep other programs from writing to the installer, so check it again right before the start. Once the
    // installer runs, the system protects it.
    if (!(await isGenuine())) throw new Error('Installer changed after preparation');
    const code = await system.install(installer, installDirectory);
    if (code !== 0) throw new Error(`Installer failed with code ${code}`);
    if (!(await isFile(executable))) throw new Error('Installed application not found');
    const [, installed] = /^(\d+\.\d+\.\d+)(?:\.\d+)?(?:[-+].*)?$/.exec(await system.productVersion(executable)) ?? [];
    if (installed !== version) throw new Error('Installed application version was not updated');
    await report({ status: 'installed', version });
    system.startProgram(executable, installDirectory);
    return 0;
  } catch {
    await report({ status: 'failed', version: job?.version ?? null, message: FAILED }).catch(() => {});
    if (job && (await textOf(`${base}.ready`)) !== null && (await system.hasEnded(job.parentPid))) {
      if (await isFile(job.executable)) system.startProgram(job.executable, job.installDirectory);
      else await system.warn(LOST).catch(() => {});
    }
    return 1;
  }
}
