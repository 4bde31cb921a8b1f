// Tests the Windows version under Wine: its unit tests, its installer, and an update. `-- units` or `-- update` runs one half.
import { runTypeScript } from '../../run-typescript.mjs';
import { prepare } from '../../setup.mjs';

await prepare({ browser: true, installers: true, wine: true });
runTypeScript('scripts/release/windows/check.ts');
