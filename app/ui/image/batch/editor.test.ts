/*
 * Covers the reading and splitting of prompt files and the life of a batch in `ImageBatchEditor`.
 * Editors made within a test share one scope and the session storage, so a second one behaves like
 * the page after a reload. Uploads and cloud answers come from a stubbed `fetch`, and consent from
 * a mocked `mayDiscard`.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { mayDiscard } from '../../kit/design/dialog.tsx';
import { ImageBatchEditor } from './editor.ts';
import { parsePromptText, readPromptFile } from './prompt-text.ts';

vi.mock('../../kit/design/dialog.tsx', () => ({ mayDiscard: vi.fn() }));

const REFERENCE = { url: '/api/uploaded-image/uploads/ab.png', name: '灯' };
const txt = (content: BlobPart, name = 'a.txt', type = '') => new File([content], name, { type });

function editor(): ImageBatchEditor {
  const made = new ImageBatchEditor({ onChange() {}, onClear() {} });
  // Setting the owner also restores whatever an earlier editor has saved for it.
  made.setOwner('inn');
  return made;
}

afterEach(() => {
  // Otherwise the next test would begin with this one's batch.
  sessionStorage.clear();
  vi.unstubAllGlobals();
});

// Without markers, each line is a prompt. An end marker alone is cut off, while a start marker
// stays in the prompt, and text outside a pair is dropped.
test.each([
  ['A\r\nB\r\rC', '', '', ['A', 'B', 'C']],
  ['a END b END', '', 'END', ['a', 'b']],
  ['x S one S two', 'S', '', ['S one', 'S two']],
  ['S one E x S two', 'S', 'E', ['S one E', 'S two']],
  ['#a##b#', '#', '#', ['#a#', '#b#']],
])('splits %j at the markers %j and %j', (text, start, end, prompts) =>
  expect(parsePromptText(text, start, end)).toEqual(prompts),
);

// A leading byte order mark is removed. The second row isn't valid UTF-8 but must still give
// Chinese text, and an undecodable byte becomes U+FFFD instead of failing the import.
test.each([
  [[0xef, 0xbb, 0xbf, 0xe7, 0x81, 0xaf], '灯'],
  [[0xba, 0xec, 0xb5, 0xc6], '红灯'],
  [[0x61, 0xff], 'a\uFFFD'],
])('the bytes %j are read as %j', async (bytes, text) => expect(await readPromptFile(txt(new Uint8Array(bytes)))).toBe(text));

// The values sit at the limits: 30 lines pass and 31 don't, and the long prompt and the large file
// are each one over.
test.each([
  [txt('a\n'.repeat(30)), ''],
  [txt('a\n'.repeat(31)), '单次最多导入 30 条提示词'],
  [txt('a'.repeat(2049)), 'TXT 中每条提示词不能超过 2048 个字符'],
  [txt('a', 'a.md', 'text/markdown'), '请选择 TXT 文本文件'],
  [txt('a'.repeat(1024 * 1024 + 1)), 'TXT 文件不能超过 1 MB'],
])('file %# is accepted, or blocks the batch with a reason', async (file, error) => {
  const batch = editor();
  await batch.importFile(file);
  expect(batch.blockingError()).toBe(error);
});

test('a changed batch is only replaced or cleared with consent, and new markers leave it as it is', async () => {
  const prompts = ({ rows }: ImageBatchEditor) => rows.map(({ prompt }) => prompt);
  const before = editor();
  await before.importFile(txt('x 甲\n乙'));
  // With a start marker, line breaks no longer split the text, so two rows become one. Clearing
  // the marker brings both back.
  before.updateMarkers('x', '');
  expect(prompts(before)).toEqual(['x 甲\n乙']);
  before.updateMarkers('', '');
  expect(mayDiscard).not.toHaveBeenCalled();

  // From here on the batch counts as changed, so the marker set below is stored but doesn't split
  // the text again.
  before.setPrompt(before.rows[1]!, '乙，夜景');
  const batch = editor();
  batch.updateMarkers('x', '');
  vi.mocked(mayDiscard).mockResolvedValue(false);
  await batch.importFile(txt('丙'));
  await batch.clear();
  expect(prompts(batch)).toEqual(['x 甲', '乙，夜景']);
  vi.mocked(mayDiscard).mockResolvedValue(true);
  await batch.importFile(txt('丙 x 丁'));
  expect(prompts(batch)).toEqual(['x 丁']);
  await batch.clear();
  // Two refusals and one consent make three questions. The last `clear` asks nothing, because the
  // rows from the new file are untouched.
  expect([batch.active, vi.mocked(mayDiscard).mock.calls.length]).toEqual([false, 3]);
});

test('references survive new markers and a reload, but a reload ends unfinished uploads', async () => {
  const answers: ((reply: Response) => void)[] = [];
  // Holds every answer back, so the test decides when each upload ends.
  vi.stubGlobal('fetch', () => new Promise(answer => answers.push(answer)));
  vi.stubGlobal(
    'URL',
    class extends URL {
      static override createObjectURL = () => 'blob:a';
      static override revokeObjectURL() {}
    },
  );
  const batch = editor();
  await batch.importFile(txt('甲\n乙'));
  const [first, second] = batch.rows.map(row => batch.pickReference(row, txt('x', '灯', 'image/png')));
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  const uploaded = () => Response.json({ ok: true, image: { url: REFERENCE.url } });
  answers[0]?.(uploaded());
  await first;
  // This would split the text again, but a chosen reference counts as a change and protects the
  // rows.
  batch.updateMarkers('', '\n');
  expect(batch.blockingError()).toBe('第 2 条：参考图正在上传');
  const reloaded = editor();
  expect(reloaded.rows[0]?.slot.reference).toEqual(REFERENCE);
  expect(reloaded.blockingError()).toBe('第 2 条：参考图上传未完成，请重新选择或移除');

  batch.removeReference(batch.rows[1]!);
  // The answer arrives after the reference was removed and must not bring it back.
  answers[1]?.(uploaded());
  await second;
  expect(batch.snapshot().map(({ reference }) => reference)).toEqual([REFERENCE, null]);
  batch.setReferenceEnabled(false);
  expect(batch.blockingError()).toBe('第 1 条：当前接口不支持参考图，请移除后重试');
});

// Only 404 and 410 say that the image is gone. A status of 0 makes the request itself fail, which
// proves nothing about the image.
test.each([
  [404, true],
  [410, true],
  [503, false],
  [0, false],
])('when a thumbnail can’t be loaded and the cloud answers %i, the order is blocked: %s', async (status, isBlocked) => {
  vi.stubGlobal('fetch', async () => (status ? new Response(null, { status }) : Promise.reject(new Error('offline'))));
  const batch = editor();
  await batch.importFile(txt('甲'));
  const { slot } = batch.rows[0]!;
  slot.reference = REFERENCE;
  const checked = slot.checkPicture();
  // While a page opens, its draft is read twice.
  slot.reference = { ...REFERENCE };
  await checked;
  // The picture is emptied in just the cases that block the order.
  expect([batch.blockingError().includes('参考图“灯”在云端已过期'), slot.picture === '']).toEqual([isBlocked, isBlocked]);
});
