import { spawnSync } from 'node:child_process';
import { join } from 'node:path';

const root = join(import.meta.dirname, '..');

/** Runs a TypeScript file of the project in a new process, and gives this process the same exit code. */
export function runTypeScript(file, args = process.argv.slice(2)) {
  const run = spawnSync(process.execPath, ['--import', 'tsx', join(root, file), ...args], { cwd: root, stdio: 'inherit' });
  process.exitCode = run.status ?? 1;
}
