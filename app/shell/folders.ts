import { execFileSync } from 'node:child_process';
import { readFileSync, realpathSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Folder } from './types.ts';

type UserFolders = Record<'desktop' | 'documents' | 'downloads', string>;

/** People move these folders, to another disk or into a cloud drive; the system knows where they are. */
function userFolders(home: string): UserFolders {
  const usual = { desktop: join(home, 'Desktop'), documents: join(home, 'Documents'), downloads: join(home, 'Downloads') };
  const pick = (found: Record<keyof UserFolders, string | undefined>): UserFolders => ({
    desktop: found.desktop || usual.desktop,
    documents: found.documents || usual.documents,
    downloads: found.downloads || usual.downloads,
  });
  try {
    if (process.platform === 'win32') {
      const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders';
      const text = execFileSync('reg', ['query', key], { encoding: 'utf8', windowsHide: true });
      const value = (name: string) =>
        text
          .split(/\r?\n/)
          .find(line => line.trim().startsWith(`${name} `))
          ?.split(/\s+REG_(?:EXPAND_)?SZ\s+/)[1]
          ?.replace(/%([^%]+)%/g, (_all, variable: string) => process.env[variable] ?? '');
      return pick({
        desktop: value('Desktop'),
        documents: value('Personal'),
        downloads: value('{374DE290-123F-4565-9164-39C4925E467B}'),
      });
    }
    if (process.platform === 'linux') {
      const text = readFileSync(join(process.env['XDG_CONFIG_HOME'] || join(home, '.config'), 'user-dirs.dirs'), 'utf8');
      const value = (name: string) => {
        const path = new RegExp(`^XDG_${name}_DIR="(.+)"`, 'm').exec(text)?.[1]?.replace('$HOME', home);
        // The home folder itself stands for "none".
        return path?.replace(/\/$/, '') === home ? undefined : path;
      };
      return pick({ desktop: value('DESKTOP'), documents: value('DOCUMENTS'), downloads: value('DOWNLOAD') });
    }
  } catch {
    // The system doesn't say: the usual places hold.
  }
  return usual;
}

/** Some systems reach it through a link, and the media library takes none on the way to its files. */
function homeFolder(): string {
  const home = homedir();
  try {
    return realpathSync(home);
  } catch {
    return home;
  }
}

function appData(home: string): string {
  if (process.platform === 'win32') return process.env['APPDATA'] || join(home, 'AppData/Roaming');
  if (process.platform === 'darwin') return join(home, 'Library/Application Support');
  return process.env['XDG_CONFIG_HOME'] || join(home, '.config');
}

/** `userData` is given, or a folder of the application's name in the platform's application-data folder. */
export function findFolders(name: string, resources: string, userData = ''): Readonly<Record<Folder, string>> {
  const home = homeFolder();
  const data = appData(home);
  return { ...userFolders(home), home, appData: data, userData: userData || join(data, name), temp: tmpdir(), resources };
}
