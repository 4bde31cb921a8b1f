// Finds the folder where Jianying keeps its drafts, and the installed program. Pages have no influence on these paths.
import { readFile, stat } from 'node:fs/promises';
import { isAbsolute, join, resolve, win32 } from 'node:path';
import { readIfIntact, writeRecord } from '../disk/record-file.ts';
import { objectOf } from '../rules/records.ts';
import type { DesktopApp } from '../shell/types.ts';

export type Folders = Pick<DesktopApp, 'folder'>;

export interface System {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
}

const found = (path: string) => stat(path).catch(() => null);

async function existingFolder(path: unknown): Promise<string | null> {
  return typeof path === 'string' && isAbsolute(path) && (await found(path))?.isDirectory() ? resolve(path) : null;
}

function jianyingData(app: Folders, { platform, env }: System): string {
  const parent = platform === 'darwin' ? join(app.folder('home'), 'Movies') : env['LOCALAPPDATA'] || app.folder('appData');
  return join(parent, 'JianyingPro', 'User Data');
}

const locationFile = (app: Folders) => join(app.folder('userData'), 'jianying-location.json');

/** Jianying's usual folder for drafts. It can be missing. */
export const defaultDraftRoot = (app: Folders, system: System = process): string =>
  join(jianyingData(app, system), 'Projects', 'com.lveditor.draft');

export const rememberDraftRoot = (app: Folders, draftRoot: string): Promise<void> =>
  writeRecord(locationFile(app), { draftRoot });

/** Returns null if the user has to choose a folder. */
export async function findDraftRoot(app: Folders, system: System = process): Promise<string | null> {
  const settings = await readFile(join(jianyingData(app, system), 'Config', 'globalSetting'), 'utf8').catch(() => '');
  const custom = /^currentCustomDraftPath=(.*)$/m.exec(settings)?.[1]?.trim();
  // If the folder from Jianying's settings can't be reached, try no other: Jianying wouldn't show a draft there.
  if (custom) return existingFolder(custom.replace(/^"|"$/g, '').replaceAll('\\\\', '\\'));
  const remembered = objectOf(await readIfIntact<unknown>(locationFile(app), null)).draftRoot;
  return (await existingFolder(remembered)) ?? existingFolder(defaultDraftRoot(app, system));
}

/** The paths where Jianying may be installed, in the order in which they are tried. */
export function applicationCandidates(app: Folders, { platform, env }: System = process): string[] {
  if (platform === 'darwin') {
    const folders = ['/Applications', join(app.folder('home'), 'Applications')];
    return folders.flatMap(folder => [join(folder, 'JianyingPro.app'), join(folder, '剪映专业版.app')]);
  }
  if (platform !== 'win32') return [];
  const folders = [env['LOCALAPPDATA'], 'D:\\', env['ProgramFiles'] || 'C:\\Program Files'];
  return folders.flatMap(folder => (folder ? [win32.join(folder, 'JianyingPro', 'JianyingPro.exe')] : []));
}

export async function findApplication(app: Folders, system: System = process): Promise<string | null> {
  for (const path of applicationCandidates(app, system)) {
    const entry = await found(path);
    if (system.platform === 'darwin' ? entry?.isDirectory() : entry?.isFile()) return path;
  }
  return null;
}
