// Packages the program for its users, signs it, and prepares the files that the cloud serves. README.md tells how to use it.
import { runTypeScript } from '../run-typescript.mjs';
import { prepare } from '../setup.mjs';

const makesInstaller = !process.argv.some(arg => ['key', '--here', '--pages'].includes(arg));
await prepare({ installers: makesInstaller });
runTypeScript('scripts/release/package.ts');
