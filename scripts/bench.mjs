// Measures the program beside the bare browser: a table, and as last line the same as JSON. With names, only those files of
// tests/bench are measured. Figures depend on what else the machine does; nothing else does.
import { buildIfChanged } from './built.mjs';
import { runTypeScript } from './run-typescript.mjs';
import { prepare } from './setup.mjs';

await prepare({ browser: true });
await buildIfChanged();
runTypeScript('tests/bench.ts');
