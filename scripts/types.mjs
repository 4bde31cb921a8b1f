// Checks the types of each part of the program with that part's own compiler settings.
import { spawn } from 'node:child_process';
import { join } from 'node:path';

const root = join(import.meta.dirname, '..');
const PROJECTS = ['app/rules', 'app', 'app/ui', 'tests'];

const check = project =>
  new Promise(done => {
    let text = '';
    const child = spawn(process.execPath, [join(root, 'node_modules/typescript/bin/tsc'), '-p', project, '--pretty', 'false'], {
      cwd: root,
    });
    // Collects both streams into one text, so that the output of projects running at the same time
    // doesn't mix.
    for (const stream of [child.stdout, child.stderr]) stream.on('data', part => (text += part));
    // `close` comes after both streams have ended, so no output is lost.
    child.on('close', code => done({ code, text }));
  });

const results = await Promise.all(PROJECTS.map(check));
/**
 * Projects can report the same error in a file they share; the set prints such a line once.
 */
const lines = new Set(results.flatMap(result => result.text.split('\n')).filter(Boolean));
for (const line of lines) console.log(line);
process.exitCode = results.some(result => result.code) ? 1 : 0;
