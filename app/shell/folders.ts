import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { readFileSync, realpathSync, rmSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Folder } from './types.ts';

type UserFolders = Record<'desktop' | 'documents' | 'downloads', string>;

/** `reg query` prints in the console's code page, which may lack letters of a folder's name. An export is always UTF-16. */
function exportedFolders(): string {
  const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders';
  const file = join(tmpdir(), `davedu-folders-${randomUUID()}.reg`);
  try {
    execFileSync('reg.exe', ['export', key, file, '/y'], { stdio: 'ignore', windowsHide: true });
    return readFileSync(file, 'utf16le');
  } finally {
    rmSync(file, { force: true });
  }
}

/** Reads a value of an exported key: a quoted text, or the bytes of a text with variables, spread over several lines. */
export function registryPath(exported: string, name: string, env = process.env): string | undefined {
  const lines = exported.replace(/\\\r?\n\s*/g, '').split(/\r?\n/);
  const value = lines.find(line => line.startsWith(`"${name}"=`))?.slice(name.length + 3);
  if (value?.startsWith('"')) return value.slice(1, -1).replace(/\\(.)/g, '$1');
  if (!value?.startsWith('hex(2):')) return undefined;
  const text = Buffer.from(value.slice('hex(2):'.length).replaceAll(',', ''), 'hex').toString('utf16le');
  return text.replace(/\0+$/, '').replace(/%([^%]+)%/g, (_all, variable: string) => env[variable] ?? '');
}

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
      const text = exportedFolders();
      const value = (name: string) => registryPath(text, name);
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
        // A path that is the home folder itself means "none".
        return path?.replace(/\/$/, '') === home ? undefined : path;
      };
      return pick({ desktop: value('DESKTOP'), documents: value('DOCUMENTS'), downloads: value('DOWNLOAD') });
    }
  } catch {
    // Without an answer from the system, use the usual places.
  }
  return usual;
}

/** A user's folders are often links, for example to a larger disk, but the media library refuses paths that contain a link. */
export function withoutLinks(folder: string): string {
  try {
    return realpathSync(folder);
  } catch {
    return folder;
  }
}

function appData(home: string): string {
  if (process.platform === 'win32') return process.env['APPDATA'] || join(home, 'AppData/Roaming');
  if (process.platform === 'darwin') return join(home, 'Library/Application Support');
  return process.env['XDG_CONFIG_HOME'] || join(home, '.config');
}

export function findFolders(name: string, resources: string, userData = ''): Readonly<Record<Folder, string>> {
  const home = withoutLinks(homedir());
  const data = appData(home);
  const { desktop, documents, downloads } = userFolders(home);
  return {
    desktop: withoutLinks(desktop),
    documents: withoutLinks(documents),
    downloads: withoutLinks(downloads),
    home,
    appData: data,
    userData: userData || join(data, name),
    temp: tmpdir(),
    resources,
  };
}
