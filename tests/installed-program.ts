// Makes a program folder as an installer would leave it, and installers that change its version.
import { randomBytes } from 'node:crypto';
import { copyFileSync, cpSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type AppRelease, packagePath } from '../app/rules/releases.ts';
import { releaseOf, sha256 } from '../app/updates/installer/test-releases.ts';
import { buildFolder } from '../scripts/build-folder.mjs';

const root = join(import.meta.dirname, '..');

export const partsOf = (folder: string) => ({
  executable: join(folder, 'DaveduAI.exe'),
  resources: join(folder, 'resources/app'),
});

const versionFile = (folder: string) => join(partsOf(folder).resources, 'package.json');
/** The versions that were installed over the first one, in order. */
export const installations = (folder: string): string[] =>
  readFileSync(join(folder, 'installations'), 'utf8').split('\n').filter(Boolean);

export function installProgram(folder: string, version: string): void {
  const { executable, resources } = partsOf(folder);
  mkdirSync(resources, { recursive: true });
  copyFileSync(process.execPath, executable);
  cpSync(buildFolder, resources, { recursive: true });
  symlinkSync(join(root, 'node_modules'), join(resources, '../node_modules'));
  const description = JSON.parse(readFileSync(versionFile(folder), 'utf8'));
  writeFileSync(versionFile(folder), JSON.stringify({ ...description, version }));
  writeFileSync(join(folder, 'installations'), '');
}

/** Makes an installer that accepts the command line of the real one. `padding` makes the file larger. */
export function makeInstaller(version: string, { exitCode = 0, padding = randomBytes(1 << 20) } = {}): Buffer {
  const script = `#!/bin/sh
[ "$1 $2" = "/S --updated" ] || exit 9
folder="\${3#/D=}"
[ ${exitCode} = 0 ] || exit ${exitCode}
sed -i 's/"version":"[^"]*"/"version":"${version}"/' "$folder/resources/app/package.json"
echo ${version} >> "$folder/installations"
exit 0
`;
  return Buffer.concat([Buffer.from(script), padding]);
}

/** Signs an installer and puts it where the cloud serves it. */
export function releaseInstaller(
  folder: string,
  origin: string,
  version: string,
  installer: Buffer,
  more: Partial<AppRelease> = {},
) {
  const path = packagePath({ version, sha256: sha256(installer) });
  const file = join(folder, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, installer);
  return releaseOf(installer, version, { downloadUrl: origin + path, ...more });
}
