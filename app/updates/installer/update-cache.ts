/**
 * The folder in which installers wait. Other programs can write into it, too. So a file is used only if it really is in this
 * folder, and an installer only if it has the signed size and hash.
 */
import { lstat, mkdir, readdir, readFile, realpath, rm } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { isMissing, parseRecord, recordText, replaceFile, syncFolder, writeBytes } from '../../disk/record-file.ts';
import { hashFile } from '../../library/proved-file.ts';
import { Failure } from '../../rules/failure.ts';
import { type AppRelease, compareVersions, isHash, isVersion } from '../../rules/releases.ts';
import type { InstallerRelease } from './app-release.ts';
import { updateError } from './update-error.ts';

const MAX_STATE_BYTES = 128 * 1024;
const MAX_RESULT_BYTES = 4096;
const INSTALLER_FILE = /^[0-9a-f]{64}\.(?:exe|part|exe\.delta-part)$/;
const RESULT_FILE = /^install-[0-9a-f-]{36}\.result\.json$/;

/** What the next start has to know. `highestSignedAt` and `highestRevision` prevent a return to an older feed or release. */
export interface AppUpdateState {
  highestSignedAt: number;
  highestRevision: number;
  release: AppRelease | null;
  /** The running version's release, if its installer is still there. A delta update copies unchanged parts of that installer. */
  base: AppRelease | null;
}

export class UpdateCache {
  readonly directory: string;
  /** The last installer that was hashed as a whole. */
  private verifiedPackage?: { sha256: string; bytes: number; stamp: string };

  constructor(directory: string) {
    this.directory = resolve(directory);
  }

  file(hash: string, partial = false): string {
    if (!isHash(hash)) throw new Failure('更新缓存编号无效');
    return join(this.directory, `${hash}.${partial ? 'part' : 'exe'}`);
  }

  async ensureDirectory(): Promise<void> {
    await mkdir(this.directory, { recursive: true });
    if ((await lstat(this.directory)).isSymbolicLink()) throw updateError('更新缓存目录不可用');
  }

  /** Returns facts about a file that really is in this folder. A missing file fails with the file system's own error. */
  async safeFile(path: string): Promise<{ size: number; changed: number; stamp: string }> {
    if (dirname(path) !== this.directory) throw new Failure('更新缓存路径无效');
    const entry = await lstat(path, { bigint: true });
    if (!entry.isFile() || dirname(await realpath(path)) !== (await realpath(this.directory))) {
      throw updateError('更新缓存文件不可用');
    }
    const { dev, ino, size, mtimeNs, ctimeNs, birthtimeNs } = entry;
    return {
      size: Number(size),
      changed: Number(entry.mtimeMs),
      stamp: [dev, ino, size, mtimeNs, ctimeNs, birthtimeNs].join(':'),
    };
  }

  async partialBytes({ sha256 }: InstallerRelease): Promise<number> {
    return this.safeFile(this.file(sha256, true)).then(
      ({ size }) => size,
      error => (isMissing(error) ? 0 : Promise.reject(error)),
    );
  }

  /**
   * Returns the path of the release's installer. Throws if its size or hash is wrong. With `reuseUnchanged`, an installer that
   * hasn't changed since its last check isn't hashed again.
   */
  async verify(release: InstallerRelease, o: { reuseUnchanged?: boolean; signal?: AbortSignal } = {}): Promise<string> {
    const { sha256, bytes } = release;
    const path = this.file(sha256);
    const damaged = () => updateError('更新文件校验失败，请重新下载', { reset: true });
    const { size, stamp } = await this.safeFile(path).catch(error => Promise.reject(isMissing(error) ? damaged() : error));
    if (size !== bytes) throw damaged();
    const known = this.verifiedPackage;
    if (o.reuseUnchanged && known?.sha256 === sha256 && known.bytes === bytes && known.stamp === stamp) return path;
    const proof = await hashFile(path, { signal: o.signal });
    if (proof.sha256 !== sha256 || (await this.safeFile(path)).stamp !== stamp) {
      this.verifiedPackage = undefined;
      throw damaged();
    }
    this.verifiedPackage = { sha256, bytes, stamp };
    return path;
  }

  /** Gives a finished file its final name and verifies it. */
  async adopt(file: string, release: InstallerRelease, signal: AbortSignal): Promise<void> {
    await replaceFile(file, this.file(release.sha256));
    await syncFolder(this.directory);
    await this.verify(release, { signal });
  }

  /** Removes the installers of releases other than these two. The files of a running installation stay. */
  async clean(release: InstallerRelease, base: InstallerRelease | null): Promise<void> {
    const kept = [this.file(release.sha256), this.file(release.sha256, true), base && this.file(base.sha256)];
    const old = (await readdir(this.directory))
      .filter(name => INSTALLER_FILE.test(name))
      .map(name => join(this.directory, name))
      .filter(path => !kept.includes(path));
    // A file that a virus scanner has open is removed at the next download.
    for (const path of old) await rm(path, { force: true }).catch(() => {});
  }

  /** Fails if the state is missing or damaged. */
  async readState(): Promise<Partial<AppUpdateState>> {
    return (await this.readSmall('state.json', MAX_STATE_BYTES)) as Partial<AppUpdateState>;
  }

  async writeState(state: AppUpdateState): Promise<void> {
    await this.ensureDirectory();
    const text = recordText(state, 0);
    // `readState` refuses a longer file, so `highestSignedAt` and `highestRevision` would be lost, too. Save the state without
    // the releases: the next check gets the new release from the cloud.
    const fits = Buffer.byteLength(text) <= MAX_STATE_BYTES;
    await writeBytes(join(this.directory, 'state.json'), fits ? text : recordText({ ...state, release: null, base: null }, 0));
  }

  /** Whether the last installation failed and its version is newer than the running one. */
  async lastInstallationFailed(currentVersion: string): Promise<boolean> {
    const results: { name: string; changed: number }[] = [];
    for (const name of (await readdir(this.directory)).filter(name => RESULT_FILE.test(name))) {
      const entry = await this.safeFile(join(this.directory, name)).catch(() => null);
      if (entry && entry.size <= MAX_RESULT_BYTES) results.push({ name, changed: entry.changed });
    }
    const newest = results.sort((a, b) => b.changed - a.changed)[0];
    if (!newest) return false;
    const { status, version } = (await this.readSmall(newest.name, MAX_RESULT_BYTES)) as { status?: unknown; version?: unknown };
    return status === 'failed' && isVersion(version) && compareVersions(version, currentVersion) > 0;
  }

  private async readSmall(name: string, mostBytes: number): Promise<unknown> {
    const path = join(this.directory, name);
    if ((await this.safeFile(path)).size > mostBytes) throw new Failure('更新缓存文件过大');
    return parseRecord(await readFile(path));
  }
}
