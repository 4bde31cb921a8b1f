// The example client of the public API needs Node.js 22. If this Node.js is older, the tests get one from npm. It isn't installed
// among the other packages, because all scripts would then use it as their `node`.
import { join } from 'node:path';
import { fetchPackage } from './cache.mjs';

const VERSION = '22.24.0';
const WINDOWS = process.platform === 'win32';

/** Returns the path of a Node.js that is new enough. */
export async function provideNode22() {
  if (Number.parseInt(process.versions.node, 10) >= 22) return process.execPath;
  const system = process.platform === 'darwin' && process.arch === 'arm64' ? 'bin-darwin' : WINDOWS ? 'win' : process.platform;
  return join(await fetchPackage(`node-${system}-${process.arch}`, VERSION), 'bin', WINDOWS ? 'node.exe' : 'node');
}

if (import.meta.filename === process.argv[1]) console.log(await provideNode22());
