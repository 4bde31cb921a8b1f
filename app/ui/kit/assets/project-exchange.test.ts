/*
 * Tests how texts and files move between the pages of a project, with the page's globals replaced
 * by stubs. The stubbed DaveduProjects reports whatever `current` holds, so a test opens another
 * project by changing that variable. The `library` mocks record what would be saved, and their
 * calls are cleared after each test so that counts start at zero.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { pickProjectMedia, projectMediaFile, saveProjectMedia, sendScript } from './project-exchange.tsx';

const HOME = { owner: 'demo', projectId: 'inn' };
const picture = new Blob(['png'], { type: 'image/png' });
const navigate = vi.fn(() => true);
const library = {
  save: vi.fn(async (asset: object) => asset),
  discardPending: vi.fn(async () => {}),
  fileData: vi.fn(async () => 'data:'),
  list: vi.fn(),
};
let current = '';

beforeEach(() => {
  current = 'inn';
  vi.stubGlobal('DaveduProjects', { owner: () => 'demo', id: () => current, requireCurrent: () => ({ id: current }) });
  vi.stubGlobal('rozudovuLibrary', library);
  vi.stubGlobal('RozudovuWorkspace', { navigate });
});
afterEach(() => vi.clearAllMocks());

it('saves the same source as the same asset, and saves nothing if another project was opened', async () => {
  const save = () => saveProjectMedia({ ...HOME, blob: picture, name: '灯', id: 'source', kind: 'prop' });
  expect(await save()).toMatchObject({ id: (await save()).id, originalName: '灯.png', kind: 'prop' });
  // The project changes while the file is being read, which is after the first project check and
  // before the one that guards the save.
  library.fileData.mockImplementationOnce(async () => {
    current = 'other';
    return 'data:';
  });
  await expect(save()).rejects.toThrow('项目或登录已变化，请重新打开');
  // Both calls come from the two successful saves above. The third attempt has to stop before it
  // reaches the library.
  expect(library.save).toHaveBeenCalledTimes(2);
});

it('saves a source again as a new asset if the user has deleted the first one', async () => {
  const save = () => saveProjectMedia({ ...HOME, blob: picture, name: '灯', id: 'source' });
  const { id } = await save();
  // Status 410 is the library's answer for a deleted asset. The retry must then use an id other
  // than the one derived from the source.
  library.save.mockRejectedValueOnce({ status: 410 });
  expect((await save()).id).not.toBe(id);
  expect(library.discardPending).toHaveBeenCalledWith(id);
});

it('reads no address of another origin', async () => {
  // Looks like a path, but two leading slashes name another host.
  const asset = { projectId: 'inn', name: '灯', dataUrl: '//elsewhere.test/a.png' };
  await expect(projectMediaFile('demo', 'inn', asset)).rejects.toThrow('素材地址无效');
});

it('offers only assets that can be used', async () => {
  const item = { projectId: 'inn', mimeType: 'image/png', dataUrl: '/a' };
  // Only the lamp is left: the first item is out of the library and the second is no image.
  library.list.mockResolvedValue([
    { ...item, id: 'gone', name: '旧', inLibrary: false },
    { ...item, id: 'voice', name: '声', mimeType: 'audio/wav' },
    { ...item, id: 'lamp', name: '灯' },
  ]);
  const picked = pickProjectMedia('demo', 'inn', { mediaType: 'image' });
  const choices = () => [...document.querySelectorAll<HTMLElement>('.project-media-choices button')];
  await vi.waitFor(() => expect(choices().map(choice => choice.textContent)).toEqual(['图片 · 灯']));
  choices()[0]?.click();
  expect(await picked).toMatchObject({ id: 'lamp' });
});

it('stores a script for the workbench and opens the workbench', () => {
  sendScript({ ...HOME, text: '夜', sourceId: 'a b' });
  expect(JSON.parse(localStorage.getItem(storedKeys.projectExtract('demo', 'inn', 'a b'))!)).toMatchObject({
    name: '提取的剧本',
  });
  expect(navigate).toHaveBeenCalledWith('/novel-script.html?project=inn&extract=a%20b');
});
