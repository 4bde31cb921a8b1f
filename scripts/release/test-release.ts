/** Real releases for tests and measurements: the whole program, packed quickly. */
import { appendFile, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { makeInstaller } from './installer.ts';
import { makeProgram, PROGRAM_NAME, type ProgramOptions, WINDOWS } from './program.ts';
import { publishInstaller } from './publish.ts';

interface QuickRelease extends Pick<ProgramOptions, 'version' | 'key' | 'change'> {
  /** For temporary files. */
  folder: string;
  webRoot: string;
  cloudOrigin: string;
}

/** A very small change to one page of a release. */
export const changePage = (code: string): Promise<void> => appendFile(join(code, 'ui/disclaimer.html'), '<!-- changed -->');

export async function releaseQuickly({ folder, webRoot, version, key, cloudOrigin, change }: QuickRelease) {
  const [program, output] = [join(folder, PROGRAM_NAME), join(folder, `${PROGRAM_NAME}.exe`)];
  await makeProgram({ folder: program, system: WINDOWS, version, key, change });
  await makeInstaller({ program, version, output, quick: true });
  const installer = await readFile(output);
  await rm(output);
  return publishInstaller({
    ...{ webRoot, installer, version, key, cloudOrigin, downloadOrigin: cloudOrigin },
    ...{ notes: '改进与修复', updateMode: 'optional' },
  });
}
