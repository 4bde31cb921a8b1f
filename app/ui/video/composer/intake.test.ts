/*
 * Checks how files and texts enter a prompt, from the raw drop or paste to the inserted text, the
 * lists of references and the status line. The tests run the real modules on a tiny page and
 * replace only the transfer objects, the network and the object addresses. They share that page,
 * the composer's state and the stubbed functions, so their order matters. Several of them read the
 * result from the status line, because that is where the user learns of it.
 */
import { expect, test, vi } from 'vitest';
import { collectDataTransferFiles } from '../files/dropped.ts';
import { placeCaretAtEnd } from './caret.ts';
import { allocateImageNamesForList, uploadFiles } from './image-uploads.ts';
import { removeImage } from './images.tsx';
import { handleImageUploadDrop, handlePromptFiles, handlePromptPasteEvent } from './intake.ts';
import { uploadReferenceMedia } from './media-uploads.ts';
import { exportPromptFromEditor } from './prompt-text.ts';
import { composer } from './state.ts';

// Imports are evaluated before this line, so the modules under test have to look these elements up
// when they are called.
document.body.innerHTML = '<div id="editor" contenteditable></div><select id="derodoModel"></select><p id="statusLine"></p>';
const editor = document.querySelector<HTMLElement>('#editor') as HTMLElement;
/**
 * The fixed time makes two files of the same name and size look identical, which the test of a
 * file dropped twice depends on.
 */
const png = (name: string, size = 1) => new File(['x'.repeat(size)], name, { type: 'image/png', lastModified: 1 });

/** What a drop or the clipboard hands over. */
const transfer = (texts: Record<string, string>, files: File[] = [], entries: object[] = []): DataTransfer =>
  ({
    // A real DataTransfer also answers with an empty string for a type that it doesn't hold.
    getData: (type: string) => texts[type] ?? '',
    files,
    items: [
      ...files.map(file => ({ kind: 'file', type: file.type, getAsFile: () => file, webkitGetAsEntry: () => null })),
      ...entries.map(entry => ({ kind: 'file', type: '', getAsFile: () => null, webkitGetAsEntry: () => entry })),
    ],
  }) as unknown as DataTransfer;

// In the first case the plain text wins over both the HTML and the picture, and each kind of line
// break becomes \n. In the second the HTML loses its markup and its image.
test.each([
  [{ 'text/plain': '雨夜\r\n灯\r下', 'text/html': '<b>other</b>' }, '雨夜\n灯\n下'],
  [{ 'text/html': '<p>一盏<b>灯</b></p><img src="https://x.test/a.png">' }, '一盏灯'],
])('only the words of %j are pasted', (texts, pasted) => {
  editor.replaceChildren('甲');
  placeCaretAtEnd(editor);
  const paste = Object.assign(new Event('paste', { cancelable: true }), {
    clipboardData: transfer(texts, 'text/plain' in texts ? [png('a.png')] : []),
  });
  expect(handlePromptPasteEvent(paste as unknown as ClipboardEvent, editor, 'main')).toBe(true);
  // The same event a second time is refused, so two listeners can't paste the text twice.
  expect(handlePromptPasteEvent(paste as unknown as ClipboardEvent, editor, 'main')).toBe(false);
  expect([paste.defaultPrevented, exportPromptFromEditor(editor)]).toEqual([true, `甲${pasted}`]);
  // Insertion adds a space after the text. The exported prompt above doesn't contain it, so it is
  // checked in the editor itself.
  expect(editor.textContent?.endsWith(' ')).toBe(true);
});

test('a text file may be encoded as GBK; a doubtful one is inserted with a warning, and an undecodable one counts as failed', async () => {
  const text = async (...files: number[][]) => {
    editor.replaceChildren();
    await handlePromptFiles(files.map((bytes, index) => new File([new Uint8Array(bytes)], `${index}.txt`)));
    return [exportPromptFromEditor(editor), document.querySelector('#statusLine')?.textContent];
  };
  const counts = '已导入文本文档：成功 1 个，失败 1 个；图片 0/0；参考素材 0/0';
  // The second file can't be decoded. It adds to the failures but doesn't keep the first one from
  // being inserted.
  expect(await text([0xd3, 0xea, 0xd2, 0xb9], [0xff])).toEqual(['雨夜', counts]);
  const big5 = [0xa4, 0xd1, 0xa6, 0xe2, 0xb1, 0x4e, 0xb1, 0xdf];
  // Only the number of characters and the warning are fixed here, not which characters the
  // doubtful bytes turn into.
  expect(await text(big5, [0xff])).toEqual([
    expect.stringMatching(/^.{4}$/),
    expect.stringContaining(`${counts}。文字可能是乱码`),
  ]);
});

test('a file that is dropped twice is taken once, and files of a dropped folder keep their paths', async () => {
  const file = (path: string) => ({
    isFile: true,
    fullPath: path,
    file: (done: (file: File) => void) => done(png(path.split('/').at(-1) ?? '')),
  });
  // A directory reader hands out its entries in portions and ends with an empty one. Code that
  // reads only once would miss the second file.
  const portions = [[file('/镜头/二/b.png')], [file('/镜头/一/b.png')], []];
  const folder = {
    isDirectory: true,
    name: '镜头',
    createReader: () => ({ readEntries: (done: (portion: object[]) => void) => done(portions.shift() ?? []) }),
  };
  // Both files in the folder are called b.png and differ only in their path, so neither may be
  // dropped as a duplicate, while the second a.png must be.
  const files = await collectDataTransferFiles(transfer({}, [png('a.png'), png('a.png')], [folder]));
  expect(files.map(({ relativePath }) => relativePath)).toEqual(['a.png', '镜头/二/b.png', '镜头/一/b.png']);
});

test('a picture dragged from a web page is fetched, and anything else is left out', async () => {
  // The last letter of the address decides the type, so a is a picture and b is a web page.
  vi.stubGlobal(
    'fetch',
    async (address: string) =>
      new Response('x', { headers: { 'Content-Type': address.endsWith('a') ? 'image/webp' : 'text/html' } }),
  );
  // Of the three addresses only the first gives a file: the second isn't a picture and the third
  // isn't a web address. The plain text repeats the first and must not add it again.
  const files = await collectDataTransferFiles(
    transfer({ 'text/uri-list': 'https://x.test/a https://x.test/b ftp://x.test/a', 'text/plain': 'https://x.test/a' }),
  );
  expect(files.map(({ name, type }) => [name, type])).toEqual([['clipboard-1.webp', 'image/webp']]);
});

test('pictures are named after their files, and no name is used twice', () => {
  // The name .png leaves no stem and the fifth name is missing, so both get numbers. They start at
  // image2, because the list already has image1.
  const names = allocateImageNamesForList([{ name: 'image1' }], 5, ['cat.png', 'cat.png', 'cat.jpg', '.png']);
  expect(names).toEqual(['cat', 'cat_2', 'cat_3', 'image2', 'image3']);
});

test('a clip that the model doesn’t take is refused before anything is added', async () => {
  const sound = new File(['x'], 'take.mp3', { type: 'audio/mpeg' });
  // The total is 1, because this function counts clips only and passes over the picture.
  expect(await uploadReferenceMedia([sound, png('a.png')])).toMatchObject({ total: 1, success: 0, failed: 1 });
  expect([composer.referenceMedia, document.querySelector('#statusLine')?.textContent]).toEqual([
    [],
    '当前模型最多选择 0 个参考音频',
  ]);
});

test('the message about a failed upload disappears when the picture is removed', async () => {
  vi.stubGlobal('fetch', async () => new Response('{}', { status: 500 }));
  // Uploading needs both functions, which test environments often lack. One fixed address is
  // enough, since nothing loads it.
  Object.assign(URL, { createObjectURL: () => 'blob:x', revokeObjectURL() {} });
  const line = document.querySelector('#statusLine');
  await uploadFiles([png('a.png')]);
  await uploadFiles([png('b.png')]);
  const [a, b] = composer.images;
  const lines: unknown[] = [];
  for (const picture of [a, b]) {
    removeImage(picture?.id ?? '');
    // The message is updated only after the current code has finished, so the test gives way once
    // before it reads the line.
    await Promise.resolve();
    lines.push(line?.textContent);
  }
  // After the first removal the message about b.png must still stand. It goes only with the
  // second.
  expect(lines).toEqual(['上传完成：成功 0 张，失败 1 张（可点击失败图片下方“重试”）', '']);

  const sending = uploadFiles([png('c.png')]);
  // The upload hasn't been awaited, yet the picture is already in the list, because it is added
  // before the first wait.
  removeImage(composer.images[0]?.id ?? '');
  await sending;
  expect(line?.textContent).toBe('');
});

test('a reference that is dropped back on its row is no failed upload', async () => {
  const line = document.querySelector('#statusLine');
  const said = async (type: string) => {
    line?.replaceChildren();
    // The helper's object has no `types`, which the drop handler reads to recognise the page's own
    // drags.
    const dataTransfer = Object.assign(transfer({ 'text/plain': '[灯笼]' }), { types: ['text/plain', type] });
    await handleImageUploadDrop(Object.assign(new Event('drop'), { dataTransfer }) as unknown as DragEvent);
    return line?.textContent;
  };
  // The type starts with the prefix of the page's own drags, so the handler returns before it
  // writes a message.
  expect(await said('application/x-davedu-image-id')).toBe('');
  expect(await said('text/html')).toMatch(/^没有检测到可上传图片/);
});
