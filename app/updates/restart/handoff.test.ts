import { type ChildProcess, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { copyFile, mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { handoffInstaller } from './handoff.ts';

const disk = vi.hoisted(() => ({ fault: null as Error | null }));
vi.mock('node:fs/promises', async original => {
  const real = await original<typeof import('node:fs/promises')>();
  return { ...real, copyFile: (from: string, to: string) => (disk.fault ? Promise.reject(disk.fault) : real.copyFile(from, to)) };
});

const windows = { platform: 'win32', arch: 'x64' };
/** Installs a new version, whose program writes down the folder in which it was started. */
const INSTALLER = `#!/bin/sh
for last; do :; done
folder="\${last#/D=}"
echo '{"version":"2.0.0"}' > "$folder/resources/app/package.json"
rm "$folder/DaveduAI.exe"
printf '#!/bin/sh\\npwd > started\\n' > "$folder/DaveduAI.exe"
chmod +x "$folder/DaveduAI.exe"
`;
const sha256 = createHash('sha256').update(INSTALLER).digest('hex');
const release = { version: '2.0.0', sha256, bytes: INSTALLER.length } as never;

let folder: string;
let old: ChildProcess;
const at = (...path: string[]) => join(folder, ...path);
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'hand-off-'));
  await mkdir(at('应用 程序/resources/app'), { recursive: true });
  await mkdir(at('cache'));
  await copyFile(process.execPath, at('应用 程序/DaveduAI.exe'));
  await writeFile(at('cache', `${sha256}.exe`), INSTALLER);
  await build({
    entryPoints: [join(import.meta.dirname, 'install-update.ts')],
    outfile: at('install-update.cjs'),
    bundle: true,
    platform: 'node',
    format: 'cjs',
    define: { 'import.meta.filename': '__filename' },
  });
  old = spawn(at('应用 程序/DaveduAI.exe'), ['-e', 'process.stdin.resume()'], { stdio: ['pipe', 'ignore', 'inherit'] });
  await once(old, 'spawn');
});
afterAll(async () => {
  old.kill();
  await rm(folder, { recursive: true, maxRetries: 5 });
});

const handOver = (options: object = {}) =>
  handoffInstaller({
    directory: at('cache'),
    file: at('cache', `${sha256}.exe`),
    release,
    program: at('install-update.cjs'),
    system: windows,
    executable: at('应用 程序/DaveduAI.exe'),
    parentPid: old.pid,
    ...options,
  });

it.skipIf(process.platform === 'win32')(
  'hands the installer to a process that outlives the program',
  async () => {
    // These errors come before the program has to end.
    await expect(handOver({ parentPid: process.pid })).rejects.toThrow('更新安装器校验未通过，软件尚未退出');
    await expect(handOver({ program: at('cache', `${sha256}.exe`) })).rejects.toThrow('更新安装器未能启动');
    const withdrawn = await handOver();
    await withdrawn.cancel();
    await expect(withdrawn.commit()).rejects.toThrow('更新安装已取消');

    const handoff = await handOver();
    await handoff.commit();
    old.kill();
    await vi.waitFor(async () => expect(await readFile(at('应用 程序/started'), 'utf8')).toContain('应用 程序'), 20_000);
    const files = await readdir(at('cache'));
    expect(files.filter(name => /^install-.*\.exe$/.test(name))).toHaveLength(1);
  },
  60_000,
);

it.each([
  ['ENOSPC', '磁盘空间不足，请清理空间后重试'],
  ['EACCES', '更新安装器未能启动'],
])('reports %s without naming a path', async (code, text) => {
  disk.fault = Object.assign(new Error(`${code}: copyfile '${folder}'`), { code });
  await expect(handOver()).rejects.toThrow(text);
  disk.fault = null;
});

it('refuses an unsupported system and invalid paths', async () => {
  await expect(handOver({ system: { platform: 'linux', arch: 'x64' } })).rejects.toThrow('当前平台暂不支持自动安装');
  await expect(handOver({ file: at('install-update.cjs') })).rejects.toThrow('更新安装路径无效');
  await expect(handOver({ executable: at('install-update.cjs') })).rejects.toThrow('更新安装路径无效');
});
