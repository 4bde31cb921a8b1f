/** The notices that go with every copy of the program: the works of others in it, and their licences. */
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { InstalledPackage } from './packages.ts';

const NOTICE = /^(licen[cs]e|copying|notice)/i;
/** Licence names that some packages use, and the names that the standard texts have. */
const EXACT: Record<string, string> = { GPLv3: 'GPL-3.0-only', 'LGPL-2.1': 'LGPL-2.1-only' };
/** The full texts of these licences are always added, because a package's own notice may only name the licence. */
const COPYLEFT = /GPL/;

const partsOf = (licence: string) =>
  licence
    .split(/\s+(?:AND|OR|WITH)\s+|[()]/)
    .map(part => part.trim())
    .filter(Boolean);
const standardName = (part: string) => (EXACT[part] ?? part).replace('-or-later', '-only');

export interface Notice {
  title: string;
  licence: string;
  homepage?: string;
  texts: string[];
}

async function noticeOf({ folder, name, version, licence, homepage, native }: InstalledPackage): Promise<Notice> {
  const files = (await readdir(folder)).filter(file => NOTICE.test(file)).sort();
  // The README of a compiled package names the libraries inside it.
  if (native) files.push(...(await readdir(folder)).filter(file => /^readme/i.test(file)));
  const texts = await Promise.all(files.map(file => readFile(join(folder, file), 'utf8')));
  return { title: `${name} ${version}`, licence, homepage, texts };
}

/** `standardTexts` is the folder of a package that has every usual licence as JSON. */
export async function licenceNotices(packages: InstalledPackage[], others: Notice[], standardTexts: string): Promise<string> {
  const notices = [...others, ...(await Promise.all(packages.map(noticeOf)))];
  const wanted = new Set(
    notices
      .flatMap(({ licence, texts }) => partsOf(licence).filter(part => !texts.length || COPYLEFT.test(part)))
      .map(standardName),
  );
  const standard = await Promise.all(
    [...wanted].sort().map(async name => {
      const { name: title, licenseText } = JSON.parse(await readFile(join(standardTexts, `licenses/${name}.json`), 'utf8'));
      return { title: `${title} (${name})`, text: String(licenseText) };
    }),
  );
  const line = '='.repeat(80);
  const blocks = [
    'This program contains works of others. They and their licences are listed here; the full texts follow where they are long.',
    ...notices.map(({ title, licence, homepage, texts }) =>
      [`${title}\nLicence: ${licence}${homepage ? `\n${homepage}` : ''}`, ...texts.map(text => text.trim())].join('\n\n'),
    ),
    ...standard.map(({ title, text }) => `${title}\n\n${text.trim()}`),
  ];
  return `${blocks.join(`\n\n${line}\n\n`).replace(/\r?\n/g, '\r\n')}\r\n`;
}
