// Tests the Windows version under Wine: installs and updates it, then runs its unit tests. `npm run windows -- update` or
// `npm run windows -- units` does only one of the two.
import { runTypeScript } from '../../run-typescript.mjs';
import { prepare } from '../../setup.mjs';

await prepare({ browser: true, installers: true, wine: true });
runTypeScript('scripts/release/windows/check.ts');
