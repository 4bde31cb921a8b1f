/*
 * Checks how library assets become references of a prompt, either bound by their library address
 * or uploaded, and how the file of an asset gets its name and type. The tests share the composer,
 * the asset library and the document, so the setup before each test builds a new editor and status
 * line and clears the request mock. Calls to `api` end at that mock, so a test can script the
 * server's answer or prove that nothing was sent. Results are read where the code leaves them: in
 * the composer's lists, in the given target lists and on the status line.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { assetToFile, extensionFromMimeType } from '../assets/asset-file.ts';
import { assetLibrary } from '../assets/state.ts';
import { asset, project, testLibrary } from '../assets/test-library.ts';
import { editor } from '../elements.ts';
import { attachSavedPromptAssets, autoUploadAssetsFromPrompt, uploadAssetsToMediaList } from './library-references.ts';
import { composer } from './state.ts';

/**
 * Vitest moves `vi.mock` above the imports, so its factory can run before an ordinary constant has
 * a value. `vi.hoisted` creates the mock early enough.
 */
const sent = vi.hoisted(() => vi.fn());
vi.mock('../request.ts', async original => ({ ...(await original<object>()), api: sent }));

beforeEach(() => {
  testLibrary();
  document.body.innerHTML = '<div id="editor"></div><p id="statusLine"></p>';
  // The reset also drops scripted answers. Otherwise the permanent rejection set in one test would
  // reach the tests after it.
  sent.mockReset();
});

test('an asset that the prompt names becomes a reference only once', async () => {
  editor()?.append('一只小猫咪在雨里');
  assetLibrary.set({
    assets: [asset('cat', { name: '猫' }), asset('dog', { name: '狗' }), asset('rain', { name: '雨', mediaType: 'audio' })],
  });
  // The prompt contains 猫 and 雨 but not 狗, so the first scan binds two assets. The later scans
  // find both by asset id and add nothing. The message still says 2, because it counts the named
  // assets, not the new ones.
  for (let scan = 0; scan < 3; scan++) await autoUploadAssetsFromPrompt();
  const url = 'https://cloud.test/api/library/assets/cat/content?version=1';
  const bound = { status: 'ok', libraryReference: true, sourceImageOwner: 'lin' };
  expect(composer.images).toMatchObject([{ ...bound, assetId: 'cat', name: '猫', url, librarySourceUrl: url }]);
  expect(composer.referenceMedia).toMatchObject([{ ...bound, assetId: 'rain', type: 'audio', mimeType: 'audio/mpeg' }]);
  expect(document.querySelector('#statusLine')?.textContent).toBe('已从资产库关联 2 个参考素材');
  expect(sent).not.toHaveBeenCalled();
});

test.each([
  ['not saved yet', { localSaved: false }],
  ['not confirmed', { pendingUpload: true }],
  ['whose file is gone', { mediaMissing: true }],
  ['of another project', { projectId: 'p2' }],
  ['waiting for review', { reviewState: 'pending' }],
  ['at another address', { dataUrl: 'https://other.test/api/library/assets/cat/content?version=1' }],
  ['with a login in its address', { dataUrl: 'https://a:b@cloud.test/api/library/assets/cat/content' }],
])('an asset %s is not used directly from the library', (_case, more) => {
  // Each row spoils one property of an asset that is otherwise accepted. Refused assets are
  // skipped without an error, so the empty list is the only sign.
  attachSavedPromptAssets([asset('cat', more)]);
  expect(composer.images).toEqual([]);
});

test('a sound that is not in the library yet is uploaded, even if the user continues typing', async () => {
  const file = new File(['~'], 'rain.ogg', { type: 'audio/ogg' });
  const rain = asset('rain', { name: '雨', mediaType: 'audio', localSaved: false, pendingUpload: true, blob: file });
  let isCurrent = true;
  sent.mockImplementationOnce(async () => {
    // The flag must be true until the request has started, because the function gives up if it
    // turns false earlier. After that, an upload into the composer depends only on the account and
    // the project.
    isCurrent = false;
    return { media: { id: 'cloud', url: '/api/uploaded-media/1' } };
  });
  expect(await uploadAssetsToMediaList([rain], { isCurrent: () => isCurrent })).toEqual({ total: 1, success: 1, failed: 0 });
  const form = sent.mock.calls[0]?.[1].body as FormData;
  expect([(form.get('file') as File).name, form.get('mediaType')]).toEqual(['雨.ogg', 'audio']);
  expect(composer.referenceMedia).toMatchObject([{ assetId: 'rain', name: '雨', status: 'ok', url: '/api/uploaded-media/1' }]);
  // The reply's own id is merged in and then overwritten by the local one. The clip is looked up
  // by its local id, so that id must not change during the upload.
  expect(composer.referenceMedia[0]?.id).not.toBe('cloud');

  // An answer that arrives after the project was switched is ignored.
  sent.mockImplementationOnce(async () => {
    project.current = { id: 'p2' };
    return { media: { url: '/api/uploaded-media/2' } };
  });
  // The sound from the first half would count as present and stop the second upload, so the list
  // is emptied first.
  composer.set({ referenceMedia: [] });
  await uploadAssetsToMediaList([rain]);
  expect(composer.referenceMedia).toMatchObject([{ status: 'uploading', url: '' }]);
});

test('a named picture that could not be uploaded is not reported as uploaded', async () => {
  Object.assign(URL, { createObjectURL: () => 'blob:x' });
  sent.mockRejectedValue(new Error('暂时不可用'));
  editor()?.append('猫');
  const blob = new File(['~'], 'cat.png', { type: 'image/png' });
  assetLibrary.set({ assets: [asset('cat', { name: '猫', localSaved: false, pendingUpload: true, blob })] });
  for (let scan = 0; scan < 2; scan++) {
    // The second scan matters because a failed picture in the list counts as present. Nothing is
    // then missing, and only the check for failed uploads keeps the scan from replacing the error
    // with a success message.
    await autoUploadAssetsFromPrompt();
    expect(document.querySelector('#statusLine')?.textContent).toMatch(/^上传完成：成功 0 张，失败 1 张/);
  }
});

test('in a batch, an asset is added even if another asset has the same name', () => {
  const targetImages = [{ id: 'x', name: 'cat', assetId: 'other' }];
  // With a batch id only asset ids are compared, so the other picture named cat does not block
  // this one. The second call has no batch id, but finds the asset already there and adds nothing.
  attachSavedPromptAssets([asset('cat')], { targetImages, renderFn: () => undefined, automationContextId: 'shot' });
  attachSavedPromptAssets([asset('cat')], { targetImages, renderFn: () => undefined });
  expect(targetImages).toMatchObject([{ assetId: 'other' }, { assetId: 'cat', automationContextId: 'shot' }]);
});

test.each([
  ['audio/ogg; codecs=opus', '.ogg'],
  ['audio/mp4', '.m4a'],
  ['video/quicktime', '.mov'],
  ['application/octet-stream', '.png'],
])('a file of type %s ends in %s', (type, extension) => {
  expect(extensionFromMimeType(type)).toBe(extension);
});

test('the file of an asset is used only if its type fits the asset', async () => {
  // Builds a new response for each call, because a body can be read only once.
  const answer = (body: string, type: string, status = 200) =>
    vi.stubGlobal('fetch', async () => new Response(body, { status, headers: { 'Content-Type': type } }));
  answer('~', 'image/webp');
  expect(await assetToFile(asset('cat', { name: '猫' }))).toMatchObject({ name: '猫.webp', type: 'image/webp' });
  // The status is 200 here, so only the content type can cause the refusal.
  answer('<p>', 'text/html');
  await expect(assetToFile(asset('cat'))).rejects.toThrow('资产文件类型无效');
  answer('', 'image/webp', 404);
  await expect(assetToFile(asset('cat'))).rejects.toThrow('资产文件读取失败，请刷新后重试');
  // The 404 answer is still in place, so the different message shows that the missing file is
  // noticed before the answer counts.
  await expect(assetToFile(asset('cat', { mediaMissing: true }))).rejects.toThrow('“cat”原文件已失效，请在项目资产库重新上传');
});
