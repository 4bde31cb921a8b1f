/*
 * Runs `runInstallation` on real files in a temporary folder, with a fake operating system in
 * place of processes and installer. `install` writes a valid job, with a test's changes on top,
 * and returns the exit code, the recorded calls in order and the parsed result file. The fake
 * parent process ends only after `.ready` has appeared and `meanwhile` has run, so a test can act
 * in the time between the check and the end of the program.
 */
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { parseRecord } from '../../disk/record-file.ts';
import { type InstallSystem, runInstallation } from './installation.ts';

// The wait for the program's end can take 600 pauses of 200 ms, which is two minutes. This pause
// only yields one turn of the event loop.
vi.mock('../../rules/waits.ts', () => ({ pause: () => new Promise(done => setImmediate(done)) }));

/**
 * Gives 48 hex digits, the length that the job check demands of a token.
 */
const TOKEN = 'ab'.repeat(24);
const INSTALLER = 'the installer';
const SHA256 = createHash('sha256').update(INSTALLER).digest('hex');

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'installation-'));
});
afterEach(() => rm(folder, { recursive: true }));

interface Course {
  job?: object;
  /** What happens when the installing process is ready, before the program ends. */
  meanwhile?(base: string): Promise<unknown>;
  /**
   * Replaces single functions of the fake system. A replaced `install` no longer adds to `calls`.
   */
  system?: Partial<InstallSystem>;
}

async function install({ job, meanwhile, system }: Course) {
  const base = join(folder, 'install-1');
  const installer = join(folder, `${SHA256}.exe`);
  const executable = join(folder, 'program/DaveduAI.exe');
  await writeFile(installer, INSTALLER);
  await mkdir(dirname(executable));
  await writeFile(executable, '');
  const whole = {
    schema: 1,
    token: TOKEN,
    parentPid: 7,
    installer,
    executable,
    installDirectory: dirname(executable),
    sha256: SHA256,
    bytes: INSTALLER.length,
    version: '2.0.0',
  };
  await writeFile(`${base}.json`, JSON.stringify({ ...whole, ...job }));
  const calls: string[] = [];
  let ended = false;
  const code = await runInstallation(base, {
    runs: async (pid, program) => pid === 7 && program === executable,
    // Returns the state from before this call: the look that runs `meanwhile` still answers false,
    // and the next one true. So the loop gets one look at `.cancel` while the program runs.
    async hasEnded() {
      const now = ended;
      if (!ended && existsSync(`${base}.ready`)) {
        await meanwhile?.(base);
        ended = true;
      }
      return now;
    },
    async install() {
      calls.push('install');
      return 0;
    },
    // Windows versions can have four parts; the installation compares only the first three, so
    // this equals 2.0.0.
    productVersion: async () => '2.0.0.0',
    startProgram: () => void calls.push('start'),
    warn: async () => void calls.push('warn'),
    ...system,
  });
  const result = existsSync(`${base}.result.json`) ? parseRecord(await readFile(`${base}.result.json`)) : null;
  return { code, calls, result };
}

const commit = (base: string) => writeFile(`${base}.commit`, TOKEN);
const failed = expect.objectContaining({ status: 'failed', version: '2.0.0' });

it('installs the update that the program allowed before its end, and starts the new version', async () => {
  const result = { status: 'installed', version: '2.0.0' };
  expect(await install({ meanwhile: commit })).toEqual({ code: 0, calls: ['install', 'start'], result });
});

// Each case ends with code 0, without a result file and without starting the program again.
it.each<[string, Course['meanwhile']]>([
  ['the program ended without allowing it', undefined],
  ['another installation was allowed', base => writeFile(`${base}.commit`, 'cd'.repeat(24))],
  ['the permission was withdrawn', async base => Promise.all([commit(base), writeFile(`${base}.cancel`, TOKEN)])],
])('does not install if %s', async (_what, meanwhile) => {
  expect(await install({ meanwhile })).toEqual({ code: 0, calls: [], result: null });
});

// Refusal comes before `.ready` is written, so nothing is started: the old program is still open.
// The last case changes both paths together, so that only the quotation mark is wrong.
it.each<[string, object]>([
  ['an installer of another size', { bytes: 1 }],
  ['an installer from elsewhere', { installer: `/elsewhere/${SHA256}.exe` }],
  ['a job that names another running program', { parentPid: 8 }],
  ['a folder with a quotation mark in its name', { installDirectory: '/a"b', executable: '/a"b/DaveduAI.exe' }],
])('refuses %s while the program still runs', async (_what, job) => {
  expect(await install({ job, meanwhile: commit })).toEqual({ code: 1, calls: [], result: failed });
});

// The changed content has the same 13 bytes as the original, so only the second hash check can
// notice it.
it.each<[string, Course]>([
  [
    'changed',
    { meanwhile: async base => Promise.all([commit(base), writeFile(join(folder, `${SHA256}.exe`), 'other bytes!!')]) },
  ],
  ['failed', { meanwhile: commit, system: { install: async () => 2 } }],
  ['left the old version', { meanwhile: commit, system: { productVersion: async () => '1.9.0' } }],
])('starts the old program again when the installer %s', async (_what, course) => {
  const { code, calls, result } = await install(course);
  expect([code, calls.at(-1), result]).toEqual([1, 'start', failed]);
});

// Exit code 0 isn't enough: the executable must exist afterwards. Without it there is nothing to
// start, so a warning takes the place of the start.
it('tells the user what to do if the program is missing after the installation', async () => {
  const broken = async (_installer: string, place: string) => {
    await rm(place, { recursive: true });
    return 0;
  };
  expect((await install({ meanwhile: commit, system: { install: broken } })).calls).toEqual(['warn']);
});

it('gives up when the program does not end, and starts no second one', async () => {
  const hasEnded = async () => false;
  expect(await install({ system: { hasEnded } })).toEqual({ code: 1, calls: [], result: failed });
});
