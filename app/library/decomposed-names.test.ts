// On some disks of macOS, "é" as one character and "e" with an accent are the same name, and folders list only the second form.
// Some disks treat even more names as the same, such as "ß" and "ss".
import { mkdtemp, rename, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { removeLeftovers } from './leftovers.ts';
import { MediaLibrary } from './media-library.ts';
import { writeProjectMarker } from './project-folders.ts';
import { picture, testCloud } from './test-media.ts';

// Imitates such a disk on every system. The mock also replaces the functions imported above, so
// the setup and the library see the same names.
vi.mock('node:fs/promises', async original => {
  // Both forms of "Café" become one, and "Straße" and "Strasse" both reach the real disk as
  // "Strasse". Values that are not strings, such as options and buffers, pass unchanged.
  const onDisk = (value: unknown) => (typeof value === 'string' ? value.normalize('NFC').replaceAll('ß', 'ss') : value);
  const wrapped = ([name, member]: [string, unknown]) => {
    if (typeof member !== 'function') return [name, member];
    const call = async (path: unknown, second: unknown, ...more: unknown[]) => {
      // For these functions the second argument is a path too. For writeFile it is the content,
      // which must not be altered.
      const hasTwoPaths = ['rename', 'link', 'copyFile'].includes(name);
      const result = await member(onDisk(path), hasTwoPaths ? onDisk(second) : second, ...more);
      return name === 'readdir' && !second ? result.map((entry: string) => entry.normalize('NFD')) : result;
    };
    return [name, call];
  };
  return Object.fromEntries(Object.entries(await original<object>()).map(wrapped));
});

const ORIGIN = 'https://cloud.test';
let folder: string;
let library: MediaLibrary;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'library-'));
  library = new MediaLibrary({
    root: join(folder, 'root'),
    configFile: join(folder, 'settings.json'),
    origin: ORIGIN,
    networkFetch: testCloud({}, []),
    getOwner: () => 'amy',
    trashItem: async () => {},
    showItemInFolder: () => {},
  });
  // Gives every id the same project name without asking the cloud.
  library.getProject = async (_owner, id) => ({ id, name: '分镜' });
  await library.init();
});
afterEach(() => rm(folder, { recursive: true, force: true }));

const call = (method: string, path: string, body?: object) =>
  library.handle(new Request(ORIGIN + path, { method, headers: { 'X-Workspace-Owner': 'amy' }, body: JSON.stringify(body) }));
const upload = (name: string) =>
  call('POST', '/api/library/assets', { id: 'a', name, kind: 'image', projectId: 'p', dataUrl: picture(1).dataUrl });
const content = async () => Buffer.from(await (await call('GET', '/api/library/assets/a/content'))!.arrayBuffer());

test.each(['Café', 'Straße'])(
  'the clean-up after a start keeps the file of %s, which the folder lists in another form',
  async name => {
    await upload(name);
    // The folder lists "é" as two characters and "Straße" as "Strasse". A clean-up that compared
    // these with the recorded names as they stand would take the file for a leftover.
    await removeLeftovers(library, 'amy');
    expect(await content()).toEqual(picture(1).bytes);
  },
);

test.each([
  ['Café'.normalize('NFD'), 'Café'.normalize('NFC')],
  ['Straße', 'Strasse'],
])('a rename from %s to %s, which is the same name for the disk, keeps the file', async (from, to) => {
  await upload(from);
  // Both names lead to one file here, so a rename that made the new name and then removed the old
  // one would delete the only copy.
  await library.renameAsset('amy', 'a', to);
  expect(await content()).toEqual(picture(1).bytes);
});

test('a project does not use the folder of another project that now has its name in another form', async () => {
  const catalog = await library.catalog('amy');
  const open = (id: string) => library.ensureProjectFolders('amy', catalog, id, id);
  // The copies keep the folders as they were recorded now, whatever later calls do to the
  // catalog's own records.
  const [gone, film] = [{ ...(await open('Straße')) }, { ...(await open('film')) }];
  await rm(gone.root!, { recursive: true });
  // The folder of film now lies where the record of the other project points.
  await rename(film.root!, gone.root!);
  await writeProjectMarker(library, 'amy', await open('film'));
  // The recorded path does exist on this disk, but the marker in it names film, so the search has
  // to fail instead of handing over that folder.
  await expect(library.projectFolder('amy', gone)).rejects.toMatchObject({ code: 'ENOENT' });
});
