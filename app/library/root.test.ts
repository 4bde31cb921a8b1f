/*
 * Runs `findLibrary` on real folders inside a temporary one, with dialogs that take their answers
 * from a list. A test arranges folders and a settings file, calls `start` once or more, and then
 * checks three things: the folder that was opened, what was asked, and what was recorded. Since
 * state lives only on disk between calls, each `start` acts as a new launch of the program. The
 * order of steps within a test therefore matters: later launches depend on what earlier ones
 * wrote.
 */
import { mkdir, mkdtemp, readdir, readFile, realpath, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { MessageBox, NativeDialogs } from '../shell/types.ts';
import { findLibrary, recordRoot } from './root.ts';
import { exists, key } from './storage.ts';

/**
 * `root.ts` recognizes a library by a folder name that ends in a hyphen and 20 hexadecimal digits,
 * so this name must have that form.
 */
const ACCOUNT = `demo-${key('demo')}`;
let folder = '';
let configFile = '';
/**
 * Collects the text of the message boxes, error boxes included. Choosing a folder adds nothing.
 */
let asked: string[] = [];
beforeEach(async () => {
  // `root.ts` resolves links in the paths it opens. If the temporary folder itself were reached
  // through a link, the returned paths would differ from the expected ones.
  folder = await realpath(await mkdtemp(join(tmpdir(), 'root-')));
  // Must come after `folder` is set, because `at` builds on it. It is set anew for each test,
  // since the last test points it elsewhere.
  configFile = at('settings.json');
  asked = [];
});
afterEach(() => rm(folder, { recursive: true, force: true }));

const at = (...steps: string[]) => join(folder, ...steps);
/**
 * The account folder inside is what makes this a library. Without it, the folder would count as
 * empty.
 */
const makeLibrary = (path: string) => mkdir(at(path, ACCOUNT), { recursive: true });
const recorded = async () => JSON.parse(await readFile(at('settings.json'), 'utf8'));

/** The user gives these answers one after the other: names of buttons, and paths when choosing a folder. */
function start(...answers: string[]): Promise<string | null> {
  const dialogs = {
    message: async ({ message, detail, buttons }: MessageBox) => {
      asked.push(`${message}\n${detail}`);
      // When the answers have run out, this gives -1, which `findLibrary` treats like quitting, so
      // a test with too few answers ends instead of looping. A box without buttons uses up no
      // answer.
      return buttons ? buttons.indexOf(answers.shift() ?? '') : 0;
    },
    // An empty path means that the user cancelled, and `findLibrary` then asks again.
    chooseFolder: async () => answers.shift() ?? '',
  } as unknown as NativeDialogs;
  const root = at('desktop/library');
  return findLibrary({ root, desktop: at('desktop'), legacyRoot: at('documents/library'), configFile }, dialogs);
}

it('creates a library for a new user, but asks the user if a recorded library is missing', async () => {
  expect(await start()).toBe(at('desktop/library'));
  await writeFile(at('settings.json'), JSON.stringify({ root: at('disk/library') }));
  // The first start has created the default library, but a recorded root takes precedence, so the
  // program asks instead of opening the default.
  expect(await start('退出')).toBeNull();
  // When a disk isn't connected, its empty mount point may still exist.
  await mkdir(at('disk/library'), { recursive: true });
  expect(await start('再试一次', '退出')).toBeNull();
  expect(asked).toHaveLength(3);

  // A library that is made there would be hidden when the disk is connected again.
  expect(await start('选择其他位置', at('disk'), '退出')).toBeNull();
  // This start shows three boxes: the question, the error, and the question again. The error is
  // therefore the last but one.
  expect(asked.at(-2)).toContain('这里不能保存素材库');
  expect(await readdir(at('disk/library'))).toEqual([]);
  expect(await recorded()).toEqual({ root: at('disk/library') });
});

it('opens the empty library folder of an older version without asking', async () => {
  await mkdir(at('documents/library'), { recursive: true });
  // The first start finds the folder and records it as `root`. The second opens it from the
  // settings, where an empty folder is accepted only because it is the legacy one. A question
  // would be answered by quitting and give null.
  for (const _start of [1, 2]) expect(await start('退出')).toBe(at('documents/library'));
});

it('looks for the missing library at every start, until the user decides to keep the temporary one', async () => {
  await writeFile(at('settings.json'), JSON.stringify({ root: at('disk/library') }));
  await mkdir(at('other'));
  // The chosen folder has no library, so one is created inside it under the missing library's
  // name.
  expect(await start('选择其他位置', at('other'))).toBe(at('other/library'));
  // Stands for somebody signing in. From now on the temporary folder counts as a library, so
  // choosing it brings up the question whether to keep it.
  await mkdir(at('other/library', ACCOUNT));
  for (const choice of [at('other'), at('other/library')])
    expect(await start('选择其他位置', choice, '只用这一次')).toBe(at('other/library'));
  expect(await recorded()).toEqual({ root: at('disk/library'), interim: [at('other/library')] });

  // The missing library is back with an account in it. It opens without a question, although a
  // temporary one is still listed.
  await mkdir(at('disk/library', ACCOUNT), { recursive: true });
  asked = [];
  expect(await start()).toBe(at('disk/library'));
  expect(asked).toEqual([]);
  await rm(at('disk'), { recursive: true });
  expect(await start('选择其他位置', at('other'), '以后都使用')).toBe(at('other/library'));
  // Keeping the temporary library makes it the root and takes it off the interim list. An empty
  // list isn't written, so the key is gone too.
  expect(await recorded()).toEqual({ root: at('other/library') });
});

it('opens the old copy of a moved library only if the user wants to use it from now on', async () => {
  const [first, second, third] = [at('desktop/library'), at('b/library'), at('c/library')];
  for (const root of [first, second]) await mkdir(join(root, ACCOUNT), { recursive: true });
  // After these two moves, `third` is the root, and `first` and `second` are listed as old copies.
  // `third` is never created, so each start has to ask.
  await recordRoot(at('settings.json'), second, first);
  await recordRoot(at('settings.json'), third, second);
  const interim = [first, second].map(copy => `${copy} (临时)`);
  // Declining to keep an old copy doesn't open it. A new folder with a suffix is created beside
  // it, so the copy stays unchanged.
  expect(await start('选择其他位置', at('desktop'), '临时新建一个')).toBe(interim[0]);
  expect(await start('选择其他位置', at('b'), '临时新建一个')).toBe(interim[1]);
  // A temporary library can be moved too, and stays temporary.
  await recordRoot(at('settings.json'), at('d/library'), interim[1]);
  // The moved folder takes the place of `interim[1]` in the list, and the root is still `third`.
  expect(await recorded()).toMatchObject({ root: third, interim: [interim[0], at('d/library')] });
  expect(await start('选择其他位置', at('desktop'), '以后都使用')).toBe(first);
  expect((await recorded()).root).toBe(first);
});

it('finds a library and its projects on a renamed disk, even if the user chooses only the disk', async () => {
  // The search appends ever longer endings of the missing path to the choice. For `new`, it finds
  // the library by adding `films/library`; for `new/films`, by adding `library`. An account folder
  // is first replaced by its parent.
  for (const choice of [at('new'), at('new/films'), at('new/films/library'), at('new/films/library', ACCOUNT)]) {
    // One project was inside the missing library, one is in a folder of its own that still exists,
    // and one is in a place that is gone. Only the first can be derived from the library's new
    // place.
    const [here, away, lost] = [at('old/films/library', ACCOUNT, 'a'), at('elsewhere/b'), at('old/gone')];
    const account = at('new/films/library', ACCOUNT);
    for (const path of [join(account, 'a'), away]) await mkdir(path, { recursive: true });
    const projects = { a: { root: here }, b: { root: away }, c: { root: lost } };
    await writeFile(join(account, '素材索引.json'), JSON.stringify({ version: 1, projects, assets: {} }));
    // An unreadable file must neither stop the library from opening nor be overwritten.
    await writeFile(join(account, '项目与草稿.json'), 'damaged');
    await writeFile(at('settings.json'), JSON.stringify({ root: at('old/films/library') }));

    expect(await start('选择其他位置', choice)).toBe(at('new/films/library'));
    expect(await recorded()).toEqual({ root: at('new/films/library') });
    const catalog = JSON.parse(await readFile(join(account, '素材索引.json'), 'utf8'));
    expect(catalog.projects).toEqual({ a: { root: join(account, 'a') }, b: { root: away }, c: { root: lost } });
    expect(await readFile(join(account, '项目与草稿.json'), 'utf8')).toBe('damaged');
  }
});

// `stand` lists the libraries that exist, `noted` is the recorded place of the default one, and
// `opens` is the expected folder, with null where the user must be asked. A noted name other than
// `library` is ignored, so that case creates a new library.
it.each<[string, { stand: string[]; noted?: string; opens: string | null }]>([
  ['is where it was', { stand: ['desktop/library'], noted: 'desktop/library', opens: 'desktop/library' }],
  ['was moved with the desktop', { stand: ['desktop/library'], noted: 'before/library', opens: 'desktop/library' }],
  [
    'is in the new and in the old place',
    { stand: ['desktop/library', 'before/library'], noted: 'before/library', opens: 'desktop/library' },
  ],
  ['stayed where the desktop was', { stand: ['before/library'], noted: 'before/library', opens: 'before/library' }],
  ['was renamed', { stand: ['desktop/films'], noted: 'desktop/library', opens: null }],
  ['is gone with the old desktop', { stand: [], noted: 'before/library', opens: null }],
  ['is gone, but an older version’s exists', { stand: ['documents/library'], noted: 'desktop/library', opens: null }],
  ['belongs to another build', { stand: ['before/demo'], noted: 'before/demo', opens: 'desktop/library' }],
  ['was never noted', { stand: ['before/library'], opens: 'desktop/library' }],
])('opens the right folder, or asks the user, when the default library %s', async (_name, { stand, noted, opens }) => {
  for (const path of stand) await makeLibrary(path);
  // If `noted` is undefined, the key is left out of the JSON, as if nothing had been recorded.
  await writeFile(configFile, JSON.stringify({ defaultRoot: noted && at(noted) }));
  expect(await start('退出')).toBe(opens && at(opens));
  expect(asked).toEqual(opens ? [] : [expect.stringContaining(at(noted ?? ''))]);
  // A new library on the desktop must not appear while the old one is missing, or the next start
  // could open it instead.
  expect(await exists(at('desktop/library'))).toBe(opens === 'desktop/library');
});

it('opens the default library in its old place, although the new desktop has a temporary library', async () => {
  for (const path of ['before/library', 'desktop/library']) await makeLibrary(path);
  // The desktop's library is listed as temporary, so it is left out of the search, which otherwise
  // tries the desktop first.
  await writeFile(configFile, JSON.stringify({ defaultRoot: at('before/library'), interim: [at('desktop/library')] }));
  expect(await start()).toBe(at('before/library'));
});

it('asks where the default library is if its folder has been emptied', async () => {
  await makeLibrary('desktop/library');
  // This start notes the default place. Without that note, the emptied folder would simply be
  // opened again as a new library.
  await start();
  await rename(at('desktop/library', ACCOUNT), at(ACCOUNT));
  expect(await start('退出')).toBeNull();
});

it('updates the paths of the projects when the system has moved the desktop, and notes the new place', async () => {
  await makeLibrary('desktop/library');
  expect(await start()).toBe(at('desktop/library'));
  const index = at('desktop/library', ACCOUNT, '素材索引.json');
  const projectAt = async (root: string) => writeFile(index, JSON.stringify({ projects: { a: { root } } }));
  await mkdir(at('desktop/library', ACCOUNT, 'a'));
  // Imitates a moved desktop: the library is already in the new place, while the index and the
  // settings still name the old one.
  await projectAt(at('before/library', ACCOUNT, 'a'));
  await writeFile(configFile, JSON.stringify({ defaultRoot: at('before/library') }));
  expect(await start()).toBe(at('desktop/library'));
  expect(JSON.parse(await readFile(index, 'utf8')).projects.a.root).toBe(at('desktop/library', ACCOUNT, 'a'));
  expect(await recorded()).toEqual({ defaultRoot: at('desktop/library') });
});

it('updates the project paths of a library that comes from another computer', async () => {
  await makeLibrary('desktop/library');
  await mkdir(at('desktop/library', ACCOUNT, 'a'));
  const index = at('desktop/library', ACCOUNT, '素材索引.json');
  // No place was noted, so the old root is unknown. The first two paths contain the account's
  // folder name and are updated, the second even though no folder `b` exists. The third has no
  // such part and stays.
  const before = {
    here: `C:\\Users\\lin\\Desktop\\library\\${ACCOUNT}\\a`,
    renamed: `/Users/lin/Desktop/library/${ACCOUNT}/b`,
    elsewhere: '/Volumes/films/c',
  };
  const projects = Object.fromEntries(Object.entries(before).map(([id, root]) => [id, { root }]));
  await writeFile(index, JSON.stringify({ projects }));
  expect(await start()).toBe(at('desktop/library'));
  const root = (name: string) => ({ root: at('desktop/library', ACCOUNT, name) });
  const after = JSON.parse(await readFile(index, 'utf8')).projects;
  expect(after).toEqual({ here: root('a'), renamed: root('b'), elsewhere: { root: before.elsewhere } });
});

it('finds the projects that a moved library left on the desktop, even if the desktop has moved since', async () => {
  await makeLibrary('disk/library');
  await makeLibrary('desktop/library');
  await mkdir(at('desktop/library', ACCOUNT, 'a'));
  const index = at('disk/library', ACCOUNT, '素材索引.json');
  // The first case opens the recorded library directly; in the second, it is missing and the user
  // points to the disk. Both must repair the paths, so the index and settings are reset in each
  // round.
  for (const [root, ...answers] of [[at('disk/library')], [at('gone/library'), '选择其他位置', at('disk')]]) {
    await writeFile(index, JSON.stringify({ projects: { a: { root: at('before/library', ACCOUNT, 'a') } } }));
    await writeFile(configFile, JSON.stringify({ root, copies: [at('before/library')] }));
    expect(await start(...answers)).toBe(at('disk/library'));
    expect(JSON.parse(await readFile(index, 'utf8')).projects.a.root).toBe(at('desktop/library', ACCOUNT, 'a'));
    expect(await recorded()).toEqual({ root: at('disk/library'), copies: [at('desktop/library')] });
  }
});

it('follows a link in the place of the default library, and finds the projects there', async () => {
  await makeLibrary('disk/films');
  await mkdir(at('disk/films', ACCOUNT, 'a'));
  const index = at('disk/films', ACCOUNT, '素材索引.json');
  await writeFile(index, JSON.stringify({ projects: { a: { root: at('desktop/library', ACCOUNT, 'a') } } }));
  await mkdir(at('desktop'));
  await symlink(at('disk/films'), at('desktop/library'));
  // The first start reaches the library through the link and records the real folder as `root`.
  // The second opens that folder from the settings.
  for (const _start of [1, 2]) expect(await start()).toBe(at('disk/films'));
  expect(JSON.parse(await readFile(index, 'utf8')).projects.a.root).toBe(at('disk/films', ACCOUNT, 'a'));
  expect(asked).toEqual([]);
});

it('asks for a renamed default library until it has its old name again, or the user creates a new one', async () => {
  await makeLibrary('desktop/library');
  await start();
  await rename(at('desktop/library'), at('desktop/films'));
  await mkdir(at('other'));
  expect(await start('选择其他位置', at('other'))).toBe(at('other/library'));
  // Even with an account in it, the temporary library doesn't replace the default one, whose noted
  // place is kept.
  await makeLibrary('other/library');
  expect(await start('退出')).toBeNull();
  await rename(at('desktop/films'), at('desktop/library'));
  asked = [];
  expect(await start()).toBe(at('desktop/library'));
  expect(asked).toEqual([]);

  await rename(at('desktop/library'), at('desktop/films'));
  // Choosing the desktop for a missing default library creates a new one there and clears the old
  // note. The renamed `films` isn't searched for.
  expect(await start('选择其他位置', at('desktop'))).toBe(at('desktop/library'));
  expect(asked).toEqual([expect.stringContaining('选择桌面会在那里新建一个素材库，以后都使用它')]);
  // The new library is still empty, but with no place noted any more it opens without a question.
  expect(await start()).toBe(at('desktop/library'));
  expect(asked).toHaveLength(1);
});

it('keeps using a renamed default library that the user has chosen, and asks again after another rename', async () => {
  await makeLibrary('desktop/library');
  await start();
  await rename(at('desktop/library'), at('desktop/films'));
  expect(await start('选择其他位置', at('desktop/films'))).toBe(at('desktop/films'));
  expect(await start()).toBe(at('desktop/films'));
  await rename(at('desktop/films'), at('desktop/library'));
  // The default place is still noted, which shows that the library was never moved by the program.
  // So it isn't taken for an old copy, and there is no third question.
  expect(await start('选择其他位置', at('desktop/library'))).toBe(at('desktop/library'));
  expect(asked).toHaveLength(2);
});

it('opens the default library even if its place can’t be recorded', async () => {
  await makeLibrary('desktop/library');
  // The link leads to a folder that doesn't exist, so writing the settings there fails. Opening
  // the library must not depend on that.
  await symlink(at('nowhere'), at('data'));
  configFile = at('data/settings.json');
  expect(await start()).toBe(at('desktop/library'));
  expect(asked).toEqual([]);
});
