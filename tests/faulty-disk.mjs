// Loaded into the program before its own code. DAVEDU_TEST_FAULTS is the path of a file. While this file exists, about one in
// twenty write operations in the media library fails, as on a full disk or in a folder without write permission. If the file
// contains the path of a folder, nothing fails, but access to this folder takes 20 seconds longer.
import { existsSync, readFileSync } from 'node:fs';
import disk from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { setTimeout as pause } from 'node:timers/promises';

const sign = process.env.DAVEDU_TEST_FAULTS ?? '';
const SHARE = 1 / 20;

const slowFolder = () => (existsSync(sign) ? readFileSync(sign, 'utf8') : '');

function mayFail(path) {
  if (Math.random() > SHARE || !String(path).includes('Davedu素材区') || !existsSync(sign) || slowFolder()) return;
  const code = Math.random() < 0.5 ? 'ENOSPC' : 'EACCES';
  throw Object.assign(new Error(`${code}: injected, '${path}'`), { code });
}

const { open } = disk;
for (const name of ['mkdir', 'rename', 'link', 'unlink', 'copyFile', 'rm']) {
  const real = disk[name];
  disk[name] = async (...values) => {
    mayFail(values[0]);
    return real(...values);
  };
}
disk.open = async (path, flags, mode) => {
  const writes = flags && flags !== 'r';
  if (writes) mayFail(path);
  const handle = await open(path, flags, mode);
  if (writes)
    for (const name of ['write', 'writeFile', 'sync']) {
      const real = handle[name].bind(handle);
      handle[name] = async (...values) => {
        mayFail(path);
        return real(...values);
      };
    }
  return handle;
};
for (const name of ['access', 'lstat', 'mkdir', 'open', 'readdir', 'readFile', 'rename', 'rm', 'stat', 'unlink']) {
  const real = disk[name];
  disk[name] = async (path, ...values) => {
    const slow = slowFolder();
    if (slow && String(path).startsWith(slow)) await pause(20_000);
    return real(path, ...values);
  };
}
syncBuiltinESMExports();
