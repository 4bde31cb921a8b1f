// Runs the program as Windows, under Wine: its unit tests, its installer, and an update. `-- units` or `-- update` runs one half.
import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { prepare } from '../../setup.mjs';

await prepare({ browser: true, installers: true, wine: true });
const run = spawnSync(process.execPath, ['--import', 'tsx', join(import.meta.dirname, 'check.ts'), ...process.argv.slice(2)], {
  stdio: 'inherit',
});
process.exitCode = run.status ?? 1;
