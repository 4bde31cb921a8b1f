/*
 * Runs the import and the removal of assets against an in-memory library from `testLibrary`, with
 * the confirmation dialog and the image decoder replaced. Each test steers the run through hooks:
 * `beforeSave` can throw, switch the project or start a second import at the moment a file is
 * saved. The results are then read from three places that must agree: the page's list, the stored
 * records and the message shown to the user.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { Failure } from '../../../rules/failure.ts';
import { addAssetsFromFiles } from './import.ts';
import { deleteSelectedAssets } from './removal.ts';
import { assetLibrary } from './state.ts';
import { asset, project, type TestLibrary, testLibrary } from './test-library.ts';

/**
 * Vitest moves `vi.mock` above the imports, so the function it uses must be hoisted too. The
 * answer is yes unless a test gives another one.
 */
const asked = vi.hoisted(() => vi.fn(async () => true));
vi.mock('../../kit/site-dialogs.tsx', () => ({ siteConfirm: asked }));

const file = (name: string, type = '') => new File(['~'], name, { type });
const message = () => document.querySelector('#assetMessage') as HTMLElement;
/**
 * Keyed by the original file name, so the checks don't depend on the order of the list.
 */
const byName = () => Object.fromEntries(assetLibrary.assets.map(one => [one.originalName, one.name]));
let library: TestLibrary;

beforeEach(() => {
  document.body.innerHTML = `<div id="assetTypeTabs"></div><input id="assetSearchInput"><div id="assetInitialFilters"></div>
    <p id="assetMessage"></p>`;
  library = testLibrary();
  // Clears the recorded calls but keeps the default answer.
  asked.mockClear();
  // Stands in for the browser's decoder: a file whose name begins with 损坏 can't be decoded, and
  // others can.
  vi.stubGlobal('createImageBitmap', async ({ name }: File) => {
    if (name.startsWith('损坏')) throw new DOMException('The source image could not be decoded.', 'InvalidStateError');
    return { close() {} };
  });
});

test('files are named before the first is saved, in the order of their names', async () => {
  // This picture already holds the plain name, so the imported pictures have to take numbers.
  // `IMG_01 猫咪 2.jpg` sorts before `猫咪.png` and gets 2, though it was passed later. The sound
  // keeps the plain name, as names are unique only within a media type.
  assetLibrary.set({ assets: [asset('猫咪', { originalName: 'old' })] });
  let saidFirst = '';
  library.beforeSave = () => {
    // Keeps the first message alone. It must already count all five files, before any is saved.
    saidFirst ||= String(message().textContent);
  };
  await addAssetsFromFiles(['猫咪.png', 'cat.png', 'IMG_01 猫咪 2.jpg', '.png', '猫咪.mp3'].map(name => file(name)));
  expect(saidFirst).toBe('正在保存素材 0/5，成功 0，失败 0');
  expect(byName()).toEqual({
    old: '猫咪',
    'cat.png': 'cat',
    'IMG_01 猫咪 2.jpg': '猫咪_2',
    '猫咪.png': '猫咪_3',
    '.png': 'asset',
    '猫咪.mp3': '猫咪',
  });
});

test('files that the disk refuses stay in the list, and the report counts saved, failed and ignored files', async () => {
  library.beforeSave = ({ name }) => {
    if (name?.startsWith('坏')) throw new Error('磁盘已满');
  };
  // Only the reported size is replaced: 49 << 20 is 51,380,224 bytes, just over the limit, without
  // a file that large in memory.
  const large = Object.defineProperty(file('长.mp4'), 'size', { value: 49 << 20 });
  const bad = ['坏甲', '坏乙', '坏丙', '坏丁'].map(name => file(`${name}.png`));
  const summary = await addAssetsFromFiles([file('好.png'), large, file('notes.txt'), ...bad]);
  // Of seven files the text file is ignored, which leaves six. One is saved; the large video and
  // the four refused pictures fail.
  expect(summary).toMatchObject({ total: 6, success: 1, failed: 5, verified: 1, verification: 'verified' });
  // Only the four pictures wait for another try. The large video leaves no card.
  expect(assetLibrary.assets.filter(({ pendingUpload }) => pendingUpload)).toHaveLength(4);
  expect(message().textContent).toMatch(/^资产上传完成：成功 1 个，失败 5 个；已忽略 1 个不支持的文件；已校验 1 个；失败原因：/);
  expect(message().title).toMatch(/长.mp4：单个视频资产不能超过 48 MB.*；另有 1 个失败$/s);

  await addAssetsFromFiles([file('a.png'), file('b.png'), file('c.mp3')], { mediaType: 'audio' });
  expect(message().textContent).toContain('；已忽略 2 个非音频文件，请切换分类上传');
});

test('the report names the files that were added during the import and refused', async () => {
  // The second import starts while the first is still saving, and isn't awaited.
  library.beforeSave = () => void addAssetsFromFiles([file('晚到.png')]);
  await addAssetsFromFiles([file('早.png')]);
  expect(message().textContent).toContain('；上传期间又添加的 1 个文件未保存，请重新添加：晚到.png；');
});

test('a file that can never be saved is refused with the reason, and leaves no card', async () => {
  library.beforeSave = ({ id, name }) => {
    // Leaves a draft behind before the save is refused, so the last check proves that a final
    // refusal also clears the pending store.
    library.pending.set(String(id), asset(String(id)) as never);
    if (name === '歌') throw new Failure('文件内容与素材类型不一致', { status: 422 });
  };
  await addAssetsFromFiles([file('损坏.png'), file('歌.mp3')]);
  expect(message().title).toMatch(/损坏.png：图片格式不受支持.*；歌.mp3：文件格式不受支持/);
  expect([assetLibrary.assets, library.pending.size]).toEqual([[], 0]);
});

test('switching the project ends the import, and nothing is saved in the new project', async () => {
  library.beforeSave = () => {
    // The switch happens in the middle of the first save, when other files may also be under way.
    project.current = { id: 'p2' };
  };
  const files = ['a', 'b', 'c', 'd'].map(name => file(`${name}.png`));
  await expect(addAssetsFromFiles(files)).rejects.toThrow('账号或项目已切换，请重新打开资产库');
  // Saves already begun may finish, but at most two of the four, and only under the old project.
  expect(library.stored.size).toBeLessThanOrEqual(2);
  expect([...library.stored.values()].every(({ projectId }) => projectId === 'p1')).toBe(true);
});

/**
 * Puts the same assets in the page's list and in the store, so a removal can be checked in both.
 */
const fill = (...ids: string[]) => {
  assetLibrary.set({ assets: ids.map(id => asset(id)) });
  for (const one of assetLibrary.assets) library.stored.set(one.id, one as never);
};

test('removing asks first, and nothing happens when the answer is no', async () => {
  fill('a', 'b');
  asked.mockResolvedValueOnce(false);
  await deleteSelectedAssets();
  expect(asked).toHaveBeenCalledWith(expect.objectContaining({ title: '移出全部图片？', description: '共 2 份。' }));
  expect([assetLibrary.assets.length, library.stored.size]).toEqual([2, 2]);

  // The project changes while the dialog is open. Even a yes must then remove nothing, because it
  // was given for the old project.
  asked.mockImplementationOnce(async () => {
    project.current = { id: 'p2' };
    return true;
  });
  await expect(deleteSelectedAssets()).rejects.toThrow('账号或项目已切换');
  expect(library.stored.size).toBe(2);
});

// With nothing selected, the removal means all assets. The search for `a` hides `b`, so going on
// would remove something the user can't see.
test('"remove all" does nothing while a search hides assets', async () => {
  fill('a', 'b');
  (document.querySelector('#assetSearchInput') as HTMLInputElement).value = 'a';
  await deleteSelectedAssets();
  expect(asked).not.toHaveBeenCalled();
});

test('if a removal fails halfway, the assets that are not yet removed stay selected', async () => {
  fill('a', 'b', 'c');
  const draft = asset('draft', { localSaved: false, pendingUpload: true });
  assetLibrary.set({ assets: [...assetLibrary.assets, draft], selectedAssetIds: new Set(['a', 'b', 'draft']) });
  // The error lists what was removed before it failed. So `a` leaves the list and the selection,
  // `b` stays selected, and `c` was not selected at all.
  library.removeMany = async () => {
    throw Object.assign(new Error('素材仍被“雪山”使用'), { deleted: ['a'] });
  };
  await deleteSelectedAssets();
  expect(assetLibrary.assets.map(({ id }) => id)).toEqual(['b', 'c', 'draft']);
  expect([...assetLibrary.selectedAssetIds]).toEqual(['b', 'draft']);
  // The message reports both the one removal that worked and the reason for the failure.
  expect(message().textContent).toMatch(/^已从资产库移除 1 份素材；.*；素材仍被“雪山”使用$/);
});
