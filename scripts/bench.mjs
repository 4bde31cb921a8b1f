// Runs the measurements in tests/bench, or only those whose names are given as arguments. Prints a table, and the results as JSON
// in the last line. Other work on the machine changes the figures.
import { buildIfChanged } from './built.mjs';
import { runTypeScript } from './run-typescript.mjs';
import { prepare } from './setup.mjs';

await prepare({ browser: true });
await buildIfChanged();
runTypeScript('tests/bench.ts');
