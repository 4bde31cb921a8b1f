// Users rename and copy project folders, and copy one project's files into another project's folder. Each case lists what is in
// which folder, oldest first, and where the projects are then found. Project p has recorded the folder "film", and q "other". The
// records of r name the folder "draft" of another computer, and r has no works yet.
import { mkdir, mkdtemp, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { folderIdOf } from './project-places.ts';
import { LibraryStorage } from './storage.ts';

/**
 * Each case gets a fresh folder, because the age and place of every file decide the result and
 * leftovers of another case would count too.
 */
let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'copied-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/**
 * Gives a path and its content, the same shape as the other entries of FILES. The root in the
 * marker is independent of the folder it is written to, so a case can put a marker into a folder
 * that its root does not name, as happens after a copy.
 */
const marker = (id: string, root: string, owner = 'amy'): [string, string] => ['项目.json', JSON.stringify({ id, owner, root })];
/**
 * The steps of the cases name files by these keys. p3 and q3 share one path but differ in length,
 * 5 characters against 9, so the recorded size can tell them apart. The empty marker is not valid
 * JSON, which is what makes it unreadable.
 */
const FILES: Record<string, [path: string, content: string]> = {
  p: marker('p', '/library/film'),
  q: marker('q', 'D:\\library\\other'),
  pOfBob: marker('p', '/library/film', 'bob'),
  damaged: ['项目.json', ''],
  notes: ['笔记.txt', ''],
  p1: ['视频/1.mp4', 'first'],
  p2: ['视频/2.mp4', 'second'],
  p3: ['视频/3.mp4', 'third'],
  q3: ['视频/3.mp4', 'work of q'],
  script1: ['剧本/剧本草稿.json', '{"revision":1}'],
  script2: ['剧本/剧本草稿.json', '{"revision":2}'],
};
/**
 * The first character of the key gives the project, so q3 belongs to q. The contents are plain
 * ASCII, so their length in characters is also the size in bytes. No case has a folder named
 * "folder", so these paths do not give away where a work lies now.
 */
const WORKS = ['p1', 'p2', 'p3', 'q3'].map(id => {
  const [path, content] = FILES[id]!;
  return [id, { id, storageProjectId: id[0]!, relative: `folder/${path}`, size: content.length }] as const;
});

// Steps are separated by commas and run from left to right. A colon writes files into a folder,
// "becomes" renames, "uses" stores the id of a folder in the project's record, "is found" runs a
// search in between, and "is other" makes a link.
test.each([
  ['The recorded folder, whatever its copies have', 'film: p, copy: p p1', 'p film'],
  ['The recorded folder, if its marker can’t be read', 'film: damaged, copy: p p1', 'p film'],
  ['The recorded folder, if there is none', '', 'p film'],
  ['The recorded folder without its marker, if it has the newest work', 'film: p1 p2, copy: p p1', 'p film'],
  ['The recorded folder, if only another account has a copy', 'copy: pOfBob p1', 'p film'],
  ['The folder with the marker, if the user made a new one with the recorded name', 'new: p, film: notes', 'p new'],
  ['Where the project was found last', 'new: p, p is found, copy: p p1', 'p new'],
  ['The renamed one, whatever its copies have', 'film: p, p uses film, copy: p p1 script2, film becomes new', 'p new'],
  [
    'The one into which its content was moved, whatever its copies have',
    'film: p, p uses film, copy: p p1, film/视频 becomes new/视频, film/项目.json becomes new/项目.json',
    'p new',
  ],
  ['The one into which its marker and script were moved', 'film: p1, p uses film, new: p p1 script1', 'p new'],
  ['The newest work', 'old: p p1 p2 script2, new: p p3 script1', 'p new'],
  ['The newest work of this project, not another one with its number', 'old: p p1 q3, new: p p1 p2', 'p new'],
  ['The latest script', 'old: p p1 p2 script1, new: p p2 script2', 'p new'],
  ['The oldest', 'new: p p1, copy: p p1', 'p new'],
  ['The oldest, although it was copied into an older folder', 'copy: script1, new: p p1 script1, copy: p p1', 'p new'],
  ['The oldest, although its marker was written again', 'new: p script1, copy: p script1, new: p', 'p new'],
  ['Another project has the recorded name', 'film: q p1', 'p nowhere, q film'],
  ['Another project has the recorded name and was copied', 'film: q q3, copy: q q3', 'p nowhere, q film'],
  [
    'Another project has used a folder with the recorded name and was copied',
    'film: q p1, q uses film, copy: q',
    'p nowhere, q film',
  ],
  ['Another project was copied to the recorded name', 'other: q q3, film: q q3', 'p nowhere, q other'],
  ['Another project was copied into the folder', 'other: q, film: q p1', 'p film, q other'],
  ['Another project was copied into the folder and renamed', 'new: q, film: q p1', 'p film, q new'],
  ['Another project’s newest work was moved into the folder', 'old: q, film: q p1 q3', 'p film, q old'],
  ['Another project was copied into the used folder', 'film: p script2, p uses film, new: q, film: q', 'p film, q new'],
  ['Another project has the name of a folder without works and was copied', 'draft: q, copy: q', 'r nowhere, q draft'],
  ['The disk treats the recorded name and another project’s as one', 'other: q p1, copy: q, film is other', 'p nowhere, q other'],
])('%s: %s → %s', async (_title, steps, expected) => {
  const library = new LibraryStorage({
    root: join(folder, 'root'),
    configFile: join(folder, 'settings.json'),
    getOwner: () => 'amy',
  });
  const at = (name: string) => join(library.accountRoot('amy'), name);
  const project = (id: string, name: string, root = at(name)) => ({ id, name, folder: name, root });
  // Ends with the same account folder as a real root here, but under a parent of another computer.
  const elsewhere = join('/Users/lin/library', basename(library.accountRoot('amy')), 'draft');
  const projects = { p: project('p', 'film'), q: project('q', 'other'), r: project('r', 'draft', elsewhere) };
  await library.writeCatalog('amy', { version: 1, projects, assets: Object.fromEntries(WORKS) });
  // Looks the project up at the time of the call, so a folder id that an earlier step added is
  // passed along.
  const find = (id: string) => library.projectFolder('amy', projects[id as keyof typeof projects]);
  for (const step of steps.split(', ')) {
    // "film: p p1" gives "film" and "p p1", and "p is found" gives "p" and "found". The case
    // without steps gives two empty strings, which fall through to the last branch and write
    // nothing.
    const [name = '', files = ''] = step.split(/: | is | uses | becomes /);
    if (files === 'found') await find(name);
    else if (step.includes('becomes')) {
      // A rename needs the parent of its target. In "film/视频 becomes new/视频" this line is what
      // makes the folder "new".
      await mkdir(dirname(at(files)), { recursive: true });
      await rename(at(name), at(files));
    } else if (step.includes('uses')) {
      await mkdir(join(at(files), '视频'), { recursive: true });
      // The folder must exist before its id can be read, hence the mkdir above. The id goes into
      // the record that find passes and, with the next line, into the stored catalog, so both
      // agree.
      Object.assign(projects[name as keyof typeof projects], { folderId: await folderIdOf(at(files)) });
      await library.writeCatalog('amy', { version: 1, projects, assets: Object.fromEntries(WORKS) });
    } else if (files === 'other') await symlink(at(files), at(name));
    else
      for (const [path, content] of files.split(' ').flatMap(file => (FILES[file] ? [FILES[file]] : []))) {
        await mkdir(dirname(join(at(name), path)), { recursive: true });
        // The program, too, replaces a file by a new one.
        await rm(join(at(name), path), { force: true });
        await writeFile(join(at(name), path), content);
      }
    // Several cases depend on which folder is older. Without a pause, two steps could get the same
    // time on the disk.
    await pause(10);
  }
  for (const [id = '', name] of expected.split(', ').map(one => one.split(' '))) {
    // A failed search becomes its error code, and basename leaves "ENOENT" unchanged, so found and
    // missing folders go through the same comparison.
    const found = await find(id).catch(error => error.code);
    expect([id, basename(found)]).toEqual([id, name === 'nowhere' ? 'ENOENT' : name]);
  }
});
