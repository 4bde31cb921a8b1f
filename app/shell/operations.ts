import { access } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { external } from './addresses.ts';
import { type Ended, runProgram } from './programs.ts';
import { trash } from './trash.ts';
import type { ShellOperations } from './types.ts';

/** On some desktops the command for opening runs for as long as the opened program. Don't wait for it longer than this. */
const OPEN_WAIT_MS = 4000;
const waitBriefly = (work: Promise<Ended>): Promise<Ended> =>
  Promise.race([work, pause(OPEN_WAIT_MS, { code: 0, output: '' }, { ref: false })]);

const quoted = (path: string) => `"${path}"`; // Windows paths can't hold a quote

/** Opens a file, a folder or an address with the system's own command. */
function open(target: string): Promise<Ended> {
  if (process.platform === 'darwin') return waitBriefly(runProgram('/usr/bin/open', [target]));
  // The Explorer's exit code means nothing.
  if (process.platform === 'win32')
    return waitBriefly(runProgram('explorer.exe', [quoted(target)], '', { verbatim: true, shown: true }).then(done));
  return waitBriefly(runProgram('xdg-open', [target]));
}
const done = (): Ended => ({ code: 0, output: '' });

export const shellOperations: ShellOperations = {
  trash,

  async openPath(path) {
    const target = resolve(path);
    try {
      await access(target);
      const { code } = await open(target);
      return code === 0 ? '' : `系统无法打开 ${target}`;
    } catch (error) {
      return error instanceof Error ? error.message : String(error);
    }
  },

  async showInFolder(path) {
    const target = resolve(path);
    await access(target);
    if (process.platform === 'darwin') await runProgram('/usr/bin/open', ['-R', target]);
    else if (process.platform === 'win32')
      await waitBriefly(runProgram('explorer.exe', [`/select,${quoted(target)}`], '', { verbatim: true, shown: true }));
    else {
      const uri = pathToFileURL(target).href.replaceAll("'", '%27');
      const name = 'org.freedesktop.FileManager1';
      const call = [
        'call',
        '--session',
        '--dest',
        name,
        '--object-path',
        `/${name.replaceAll('.', '/')}`,
        '--method',
        `${name}.ShowItems`,
      ];
      // Not every file manager can select a file. Then open only its folder.
      const { code } = await waitBriefly(runProgram('gdbus', [...call, `['${uri}']`, ''])).catch(() => ({ code: 1 }));
      if (code !== 0) await open(dirname(target));
    }
  },

  async openExternal(address) {
    if (!external(address)) throw new Error('不允许的外部链接');
    const { href } = new URL(address);
    const { code } =
      process.platform === 'win32'
        ? await runProgram('rundll32.exe', ['url.dll,FileProtocolHandler', href], '', { shown: true })
        : await open(href);
    if (code !== 0) throw new Error('系统浏览器无法打开');
  },
};
