// Runs journeys (tests of the real program): the named ones, or `--all`. `--times N` repeats them. Without arguments, lists them.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { buildIfChanged } from './built.mjs';
import { runTypeScript } from './run-typescript.mjs';
import { prepare } from './setup.mjs';

const root = join(import.meta.dirname, '..');
const args = process.argv.slice(2);
const folder = join(root, 'tests/journeys');

if (!args.length) {
  console.log('Journeys through the program; run one with: npm run journey -- NAME\n');
  for (const file of readdirSync(folder).sort()) {
    const title = /^ {2}title:\s*(['"`])(.*?)\1,$/m.exec(readFileSync(join(folder, file), 'utf8'))?.[2] ?? '';
    console.log(`  ${file.replace(/\.ts$/, '').padEnd(20)} ${title}`);
  }
} else {
  await prepare({ browser: true });
  if (!args.includes('--no-build')) await buildIfChanged();
  runTypeScript(
    'tests/journey.ts',
    args.filter(arg => arg !== '--no-build'),
  );
}
