import { spawnSync } from 'node:child_process';
import { join } from 'node:path';

const root = join(import.meta.dirname, '..');

/** Runs a TypeScript file of the project instead of the script that was called. This process then ends with its exit code. */
export function runTypeScript(file, args = process.argv.slice(2)) {
  const run = spawnSync(process.execPath, ['--import', 'tsx', join(root, file), ...args], { cwd: root, stdio: 'inherit' });
  process.exitCode = run.status ?? 1;
}
