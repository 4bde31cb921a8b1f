// Checks who imports whom: all code may use rules; a page may use the kit, but no other page; only app/shell controls the
// browser.
import { readdirSync, readFileSync } from 'node:fs';
import { join, posix } from 'node:path';

const IMPORT = /(?:\bfrom\s+|\bimport\s*\(?\s*)['"]([^'"\n]+)['"]/g;
const BROWSER_DRIVERS = /^(devtools-protocol|puppeteer-core)(\/|$)/;
/** Tests, and what only tests use, may import everything. */
const TEST_CODE = /\.test\.tsx?$|\/test-[^/]*$/;

/** Where a file runs: "rules", "kit", "page:NAME", "in-page" (put into pages by app/shell), "main" or "cloud". */
function placeOf(file) {
  if (file.startsWith('app/rules/')) return 'rules';
  if (/^app\/ui\/(kit|static)\//.test(file)) return 'kit';
  if (file.startsWith('app/ui/')) return `page:${file.split('/')[2]}`;
  if (file.includes('/in-page/')) return 'in-page';
  return file.startsWith('app/') ? 'main' : file.split('/')[0];
}

/** Returns the reason why `file` must not import `address`, or an empty text if the import is allowed. */
export function importFault(file, address) {
  if (TEST_CODE.test(file)) return '';
  const from = placeOf(file);
  if (!address.startsWith('.')) {
    if (BROWSER_DRIVERS.test(address) && !file.startsWith('app/shell/')) return 'only app/shell controls the browser';
    return from === 'rules' ? 'rules use no package and no platform' : '';
  }
  const target = posix.join(posix.dirname(file), address);
  const to = placeOf(target);
  if (TEST_CODE.test(target) || to === 'tests') return 'the program imports no test code';
  if (to === from || to === 'rules') return '';
  if (from === 'rules') return 'rules import only rules';
  if (from === 'kit') return 'the kit imports only rules';
  if (from.startsWith('page:')) return to === 'kit' ? '' : 'a page imports only the kit and rules';
  if (to.startsWith('page:')) return 'nobody imports a page';
  if (from === 'in-page') return '';
  if (to === 'kit') return 'the kit runs in pages only';
  return to === 'cloud' && file !== 'app/start.ts' ? 'only the start chooses the simulated cloud' : '';
}

if (import.meta.filename === process.argv[1]) {
  const root = join(import.meta.dirname, '..');
  for (const folder of ['app', 'cloud']) {
    for (const name of readdirSync(join(root, folder), { recursive: true })) {
      if (!/\.(tsx?|css)$/.test(name)) continue;
      const file = `${folder}/${name.replaceAll('\\', '/')}`;
      for (const [, address] of readFileSync(join(root, file), 'utf8').matchAll(IMPORT)) {
        const fault = importFault(file, address);
        if (!fault) continue;
        console.log(`${file} imports ${address}: ${fault}`);
        process.exitCode = 1;
      }
    }
  }
}
