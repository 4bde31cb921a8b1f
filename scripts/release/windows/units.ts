/** Runs the unit tests of the main process under Wine, with the packages for Windows. */
import { cp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { fetchLocked } from '../packages.ts';
import { WINDOWS } from '../program.ts';
import type { Wine } from './wine.ts';

const root = join(import.meta.dirname, '../../..');
const NOT_NEEDED = /^(node_modules|release|\.git|build[^/]*)$/;

/** Tests that fail because of Wine, not because of the program. They are found by their name or their message. */
const WINE_FAULTS: [what: string, sign: RegExp][] = [
  ['has no symbolic links', /Wine has no symbolic links/],
  ['lets two programs open a pipe of one name', /^returns null while another instance keeps running/],
];
/** This test repeats its work hundreds of times, and the disk is ten times slower under Wine. */
const TOO_SLOW = 'an ordered video is saved automatically';

interface Report {
  numPassedTests: number;
  testResults: {
    name: string;
    message: string;
    assertionResults: { status: string; fullName: string; failureMessages: string[] }[];
  }[];
}

/**
 * Copies the project and installs its packages for Windows. The copy is outside this project, because the project's tools would
 * treat it as one of their packages.
 */
async function copyProject(): Promise<string> {
  const folder = await fetchLocked(join(tmpdir(), 'davedu-windows'), WINDOWS);
  for (const part of ['app', 'cloud', 'scripts', 'tests']) await rm(join(folder, part), { recursive: true, force: true });
  await cp(root, folder, { recursive: true, filter: file => !NOT_NEEDED.test(relative(root, file)) });
  return folder;
}

async function runTests(wine: Wine, project: string, files: string[]): Promise<Report> {
  const report = join(project, 'report.json');
  await rm(report, { force: true });
  const data = process.env['DAVEDU_FACE_DATA'];
  const args = ['run', '--project=main', `--testNamePattern=^(?!.*${TOO_SLOW})`, '--reporter=json', '--outputFile=report.json'];
  const program = 'node_modules/vitest/vitest.mjs';
  await wine.node([program, ...args, ...files], data ? { DAVEDU_FACE_DATA: wine.toWindows(data) } : {}, project);
  return JSON.parse(await readFile(report, 'utf8'));
}

const failuresOf = (report: Report) =>
  report.testResults.flatMap(({ name, message, assertionResults }) => {
    const file = name.replace(/^.*?\/((app|cloud|scripts)\/.*)$/, '$1');
    const failed = assertionResults.filter(({ status }) => status === 'failed');
    if (!assertionResults.length) return [{ file, test: '', message }];
    return failed.map(({ fullName, failureMessages }) => ({ file, test: fullName, message: failureMessages.join('\n') }));
  });

/** Prints the result. Returns false if a test fails for a reason that isn't a known fault of Wine. */
export async function checkUnits(wine: Wine): Promise<boolean> {
  const project = await copyProject();
  const report = await runTests(wine, project, []);
  const wineFaultOf = ({ test, message }: { test: string; message: string }) =>
    WINE_FAULTS.find(([, sign]) => sign.test(test) || sign.test(message))?.[0];
  const first = failuresOf(report);
  const unexpected = first.filter(failure => !wineFaultOf(failure));
  // Run the failed files again, because some tests only take too long while all tests run at the same time.
  const again = unexpected.length
    ? failuresOf(await runTests(wine, project, [...new Set(unexpected.map(({ file }) => file))]))
    : [];
  const faults = again.filter(failure => !wineFaultOf(failure));

  console.log(`Unit tests of the main process: ${report.numPassedTests} passed, ${faults.length} failed`);
  for (const failure of first)
    if (wineFaultOf(failure)) console.log(`– fails only because Wine ${wineFaultOf(failure)}: ${failure.test}`);
  console.log(`– left out because it takes too long under Wine: ${TOO_SLOW}`);
  for (const { file, test, message } of faults) console.log(`✗ ${file}: ${test}\n${message.split('\n').slice(0, 4).join('\n')}`);
  return !faults.length;
}
