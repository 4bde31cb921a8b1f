// Tests the program: types, lint, unit tests, then the journeys through the real application.
import { execFile, spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { prepare } from './setup.mjs';

const root = join(import.meta.dirname, '..');
const scratch = mkdtempSync(join(tmpdir(), 'davedu-test-'));
let passed = 0;
let failed = 0;
let skipped = 0;
/** Printed again at the end, where people begin to read a long log. */
const failures = [];
/** Journeys that failed, but passed when they ran again alone. Each shows a fault in the journey or in the program. */
const unsteady = [];

const run = (title, args, env = {}) => {
  console.log(`\n— ${title}`);
  const child = spawn(process.execPath, args, { cwd: root, stdio: 'inherit', env: { ...process.env, ...env } });
  return new Promise(done => child.on('close', code => done(code === 0)));
};
/** Runs a check at the same time as other work, and prints its output in one piece when it has ended. */
const check = (title, args) =>
  new Promise(done => {
    execFile(process.execPath, args, { cwd: root, maxBuffer: Number.POSITIVE_INFINITY }, (error, output, errors) => {
      console.log(`\n— ${title}\n${output}${errors}`.trimEnd());
      if (error) failures.push(title);
      done(error ? failed++ : passed++);
    });
  });
const checks = async () => {
  await check('types', ['scripts/types.mjs']);
  await check('lint', ['node_modules/@biomejs/biome/bin/biome', 'check', 'app', 'cloud', 'tests', 'scripts']);
  await check('imports', ['scripts/imports.mjs']);
};

/** A run that ended before it wrote its results counts as one failure. */
const addResults = (ok, file) => {
  try {
    const report = JSON.parse(readFileSync(file, 'utf8'));
    passed += report.numPassedTests;
    skipped += report.numPendingTests;
    for (const { status, fullName, failureMessages } of report.testResults?.flatMap(file => file.assertionResults) ?? []) {
      if (status === 'skipped') console.log(`– skipped: ${fullName}`);
      if (status === 'failed') failures.push(`${fullName}\n${failureMessages.join('\n')}`);
    }
    failures.push(...(report.failures ?? []));
    unsteady.push(...(report.unsteady ?? []));
    failed += Math.max(report.numFailedTests, ok ? 0 : 1);
  } catch {
    failed++;
  }
};

try {
  await prepare({ node22: true, browser: true });
  const units = join(scratch, 'units.json');
  const [unitsPassed] = await Promise.all([
    run('unit tests', [
      'node_modules/vitest/vitest.mjs',
      'run',
      '--reporter=dot',
      '--reporter=json',
      `--outputFile.json=${units}`,
    ]),
    checks(),
  ]);
  addResults(unitsPassed, units);
  const journeys = join(scratch, 'journeys.json');
  addResults(await run('journeys', ['scripts/journey.mjs', '--all'], { JOURNEY_REPORT: journeys }), journeys);
} finally {
  rmSync(scratch, { recursive: true, force: true });
}
for (const text of failures) console.log(`\n✗ ${text.slice(0, 4000)}`);
for (const text of unsteady) console.log(`\n~ unsteady: ${text}`);
const rest = [skipped && `${skipped} skipped`, unsteady.length && `${unsteady.length} unsteady`].filter(Boolean);
console.log(`\n${[`${passed} passed`, `${failed} failed`, ...rest].join(', ')}`);
process.exitCode = failed ? 1 : 0;
