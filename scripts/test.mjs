// Proves the program: types, lint, unit tests, then the journeys through the real application.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { prepare } from './setup.mjs';

const root = join(import.meta.dirname, '..');
const scratch = mkdtempSync(join(tmpdir(), 'davedu-test-'));
let passed = 0;
let failed = 0;
let skipped = 0;

const run = (title, args, env = {}) => {
  console.log(`\n— ${title}`);
  return spawnSync(process.execPath, args, { cwd: root, stdio: 'inherit', env: { ...process.env, ...env } }).status === 0;
};
const count = ok => (ok ? passed++ : failed++);

/** A run that ended before it wrote its figures counts as one failure. */
const figures = (ok, file) => {
  try {
    const report = JSON.parse(readFileSync(file, 'utf8'));
    passed += report.numPassedTests;
    skipped += report.numPendingTests;
    for (const { status, fullName } of report.testResults?.flatMap(file => file.assertionResults) ?? []) {
      if (status === 'skipped') console.log(`– skipped: ${fullName}`);
    }
    failed += Math.max(report.numFailedTests, ok ? 0 : 1);
  } catch {
    failed++;
  }
};

try {
  await prepare({ node22: true, browser: true });
  count(run('types', ['scripts/types.mjs']));
  count(run('lint', ['node_modules/@biomejs/biome/bin/biome', 'check', 'app', 'cloud', 'tests', 'scripts']));
  count(run('imports', ['scripts/imports.mjs']));
  const units = join(scratch, 'units.json');
  figures(
    run('unit tests', [
      'node_modules/vitest/vitest.mjs',
      'run',
      '--reporter=dot',
      '--reporter=json',
      `--outputFile.json=${units}`,
    ]),
    units,
  );
  const journeys = join(scratch, 'journeys.json');
  figures(run('journeys', ['scripts/journey.mjs', '--all'], { JOURNEY_REPORT: journeys }), journeys);
} finally {
  rmSync(scratch, { recursive: true, force: true });
}
console.log(`\n${passed} passed, ${failed} failed${skipped ? `, ${skipped} skipped` : ''}`);
process.exitCode = failed ? 1 : 0;
