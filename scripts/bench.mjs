// Measures the program beside the bare browser: a table, and as last line the same as JSON. With names, only those files of
// tests/bench are measured. Figures depend on what else the machine does; nothing else does.
import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { buildIfChanged } from './built.mjs';
import { prepare } from './setup.mjs';

const root = join(import.meta.dirname, '..');
await prepare({ browser: true });
await buildIfChanged();
const run = spawnSync(process.execPath, ['--import', 'tsx', join(root, 'tests/bench.ts'), ...process.argv.slice(2)], {
  cwd: root,
  stdio: 'inherit',
});
process.exitCode = run.status ?? 1;
