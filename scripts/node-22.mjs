// The example client of the public API asks for Node.js 22. An older Node.js gets one from npm for the tests. It is installed
// apart from the other packages: among them it would become the `node` of every script.
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';

const VERSION = '22.24.0';
const WINDOWS = process.platform === 'win32';

/** The path of the program. */
export function provideNode22() {
  if (Number.parseInt(process.versions.node, 10) >= 22) return process.execPath;
  const system = process.platform === 'darwin' && process.arch === 'arm64' ? 'bin-darwin' : WINDOWS ? 'win' : process.platform;
  const name = `node-${system}-${process.arch}`;
  const folder = join(import.meta.dirname, '../node_modules/.cache', `node-${VERSION}`);
  const program = join(folder, 'node_modules', name, 'bin', WINDOWS ? 'node.exe' : 'node');
  if (existsSync(program)) return program;
  mkdirSync(folder, { recursive: true });
  const quietly = ['--no-save', '--no-bin-links', '--ignore-scripts', '--no-audit', '--no-fund', '--loglevel=error'];
  execFileSync('npm', ['install', '--prefix', '.', ...quietly, `${name}@${VERSION}`], {
    cwd: folder,
    stdio: 'inherit',
    shell: WINDOWS,
  });
  return program;
}

if (import.meta.filename === process.argv[1]) console.log(provideNode22());
