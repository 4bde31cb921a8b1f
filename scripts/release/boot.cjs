// The first lines that the packaged program runs. They choose the script, as the command line does for a plain Node.js.
const { existsSync } = require('node:fs');
const { createRequire } = require('node:module');
const { basename, dirname, join, resolve, sep } = require('node:path');

const program = process.execPath;
const folder = dirname(program);
const isThere = (...place) => existsSync(join(folder, ...place));
// An installer moves the old code aside, puts the new code in its place, and replaces this executable last. Where it was cut off before
// that, the code that belongs to this executable is still the one aside.
const isCutOff = isThere('.old', 'resources') && (isThere('.new', basename(program)) || !isThere('resources'));
const resources = join(folder, isCutOff ? '.old' : '', 'resources', 'app');
// A copy with a script of its own name beside it runs that one: an update is installed by a copy, since the program is replaced.
const own = program.replace(/\.exe$/i, '.cjs');
// The program starts its helpers, and itself anew, as "program script …". Scripts from elsewhere are refused.
const [, , first = ''] = process.argv;
const named = first.endsWith('.cjs') ? resolve(first) : '';
const script = existsSync(own) ? own : named.startsWith(resources + sep) ? named : join(resources, 'main.cjs');
process.argv.splice(1, named === script ? 2 : 1, script);
createRequire(script)(script);
