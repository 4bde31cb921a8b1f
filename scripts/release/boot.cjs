// The first lines that the packaged program runs. They choose the script, as the command line does for a plain Node.js.
const { existsSync } = require('node:fs');
const { createRequire } = require('node:module');
const { dirname, join, resolve, sep } = require('node:path');

const program = process.execPath;
const folder = dirname(program);
// An installer that was cut off at its last step has moved the old version aside and not yet put the new one in its place.
const resources = join(existsSync(join(folder, 'resources')) ? folder : join(folder, '.old'), 'resources', 'app');
// A copy with a script of its own name beside it runs that one: an update is installed by a copy, since the program is replaced.
const own = program.replace(/\.exe$/i, '.cjs');
// The program starts its helpers, and itself anew, as "program script …". Scripts from elsewhere are refused.
const [, , first = ''] = process.argv;
const named = first.endsWith('.cjs') ? resolve(first) : '';
const script = existsSync(own) ? own : named.startsWith(resources + sep) ? named : join(resources, 'main.cjs');
process.argv.splice(1, named === script ? 2 : 1, script);
createRequire(script)(script);
