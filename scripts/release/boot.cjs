// The first lines that the packaged program runs. They choose the script, as the command line does for a plain Node.js.
const { existsSync } = require('node:fs');
const { createRequire } = require('node:module');
const { basename, dirname, join, resolve, sep } = require('node:path');

const program = process.execPath;
const folder = dirname(program);
const isThere = (...place) => existsSync(join(folder, ...place));
// An installer moves the old code aside, puts the new code in its place, and replaces this executable last. If it was interrupted
// before that, the code that belongs to this executable is still in `.old`.
const isCutOff = isThere('.old', 'resources') && (isThere('.new', basename(program)) || !isThere('resources'));
const resources = join(folder, isCutOff ? '.old' : '', 'resources', 'app');
// If a script with the name of this executable is beside it, run that one. An update is installed by such a copy of the program,
// because the program itself is being replaced.
const own = program.replace(/\.exe$/i, '.cjs');
// The program starts its helpers, and restarts itself, as "program script …". A script from another folder is not run.
const [, , first = ''] = process.argv;
const named = first.endsWith('.cjs') ? resolve(first) : '';
const script = existsSync(own) ? own : named.startsWith(resources + sep) ? named : join(resources, 'main.cjs');
process.argv.splice(1, named === script ? 2 : 1, script);
createRequire(script)(script);
