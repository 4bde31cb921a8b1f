/** Removes the shortcuts that the browser creates for an installed page. They would open the page without this program. */
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

const BROWSER_FOLDERS = ['Chrome Apps', 'Edge Apps'];

const contentOf = (file: string): Promise<Buffer | null> => readFile(file).catch(() => null);

/**
 * Call this function before the page is installed, and call the returned function afterwards. The returned function removes the
 * browser's links. Other links of the same name are kept, for example an installer's link to this program.
 */
export async function prepareLinkRemoval(title: string, desktop: string, appId: string): Promise<() => Promise<unknown>> {
  const { APPDATA, HOME } = process.env;
  if (process.platform === 'darwin' && HOME) {
    const links = BROWSER_FOLDERS.map(folder => join(HOME, 'Applications', `${folder}.localized`, `${title}.app`));
    return () => Promise.allSettled(links.map(link => rm(link, { recursive: true, force: true })));
  }
  if (process.platform !== 'win32' || !APPDATA) return async () => {};

  const programs = join(APPDATA, 'Microsoft/Windows/Start Menu/Programs');
  const folders = [desktop, programs, ...BROWSER_FOLDERS.map(folder => join(programs, folder))];
  // If the name is taken, the browser adds a number to its link or replaces the other link.
  const links = folders.flatMap(folder => [`${title}.lnk`, `${title} (1).lnk`].map(name => join(folder, name)));
  const before = await Promise.all(links.map(contentOf));
  const opensPage = (content: Buffer | null | undefined) => content?.includes(Buffer.from(`--app-id=${appId}`, 'utf16le'));
  const undo = async (link: string, index: number) => {
    if (!opensPage(await contentOf(link))) return;
    const former = before[index];
    await (former && !opensPage(former) ? writeFile(link, former) : rm(link));
  };
  return () => Promise.allSettled(links.map(undo));
}
