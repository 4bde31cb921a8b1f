// Packages the program for its users, signs it, and lays out what the cloud serves. README.md tells how to use it.
import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { prepare } from '../setup.mjs';

const args = process.argv.slice(2);
const makesInstaller = !args.some(arg => ['key', '--here', '--pages'].includes(arg));
await prepare({ installers: makesInstaller });
const run = spawnSync(process.execPath, ['--import', 'tsx', join(import.meta.dirname, 'package.ts'), ...args], {
  stdio: 'inherit',
});
process.exitCode = run.status ?? 1;
