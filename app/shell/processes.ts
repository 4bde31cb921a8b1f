/*
 * Measures the resident and private memory of processes by asking the system in its own way: the
 * `/proc` files on Linux, `ps` on macOS and PowerShell elsewhere. The last two print plain
 * columns, which `numbers` parses, and every branch returns KiB.
 */
import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { promisify } from 'node:util';

const run = promisify(execFile);

interface ProcessMemory {
  workingSetKiB: number;
  privateKiB: number;
}

/** Returns the memory use of the given processes. A process that has ended is left out. */
export async function memoryOf(ids: number[]): Promise<ProcessMemory[]> {
  if (process.platform === 'linux') {
    const read = async (id: number): Promise<ProcessMemory[]> => {
      // A file that can't be read becomes an empty text, which later yields no entry instead of
      // failing the whole call.
      const text = await readFile(`/proc/${id}/smaps_rollup`, 'utf8').catch(() => '');
      // With the `m` flag, `^` matches at each line start, so `Rss:    2048 kB` gives 2048. A
      // missing field counts as 0.
      const value = (name: string) => Number(new RegExp(`^${name}:\\s+(\\d+)`, 'm').exec(text)?.[1] ?? 0);
      return text ? [{ workingSetKiB: value('Rss'), privateKiB: value('Private_Clean') + value('Private_Dirty') }] : [];
    };
    return (await Promise.all(ids.map(read))).flat();
  }
  if (process.platform === 'darwin') {
    const { stdout } = await run('/bin/ps', ['-o', 'rss=', '-p', ids.join(',')]);
    // `ps` is asked only for the resident size, so it stands in for the private size, too.
    return numbers(stdout).map(([rss = 0]) => ({ workingSetKiB: rss, privateKiB: rss }));
  }
  const script = `Get-Process -Id ${ids.join(',')} -ErrorAction SilentlyContinue | ForEach-Object { "$($_.WorkingSet64) $($_.PrivateMemorySize64)" }`;
  const { stdout } = await run('powershell.exe', ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', script], {
    windowsHide: true,
  });
  // PowerShell prints bytes: `2097152 1048576` becomes 2048 and 1024 KiB.
  return numbers(stdout).map(([set = 0, own = 0]) => ({ workingSetKiB: set / 1024, privateKiB: own / 1024 }));
}

const numbers = (text: string) =>
  text
    .split('\n')
    .filter(line => line.trim())
    .map(line => line.trim().split(/\s+/).map(Number));
