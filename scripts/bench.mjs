// Compares the program with the bare browser. Prints a table, and the same as JSON in the last line. With names, only those
// files of tests/bench are measured. Other work on the machine changes the figures.
import { buildIfChanged } from './built.mjs';
import { runTypeScript } from './run-typescript.mjs';
import { prepare } from './setup.mjs';

await prepare({ browser: true });
await buildIfChanged();
runTypeScript('tests/bench.ts');
