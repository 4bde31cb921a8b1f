/*
 * Exercises the editor, the store, and the export and import of boards without a drawn page:
 * `openBoard` joins a real store to an editor whose surface does nothing but give boxes and a
 * center. The stores share one database, which lets a second store check what the first has
 * written. Export tests collect the written bytes in memory and feed them back to the import, and
 * `jobOf` stands in for a running job.
 */
import { Blob, File } from 'node:buffer';
import { expect, test, vi } from 'vitest';
import { Failure } from '../../../rules/failure.ts';
import type { DownloadEnd } from '../../../rules/manual-downloads.ts';
import type { GrowingFile } from '../../kit/media/save-file.ts';
import { copyWithMedia, exportBoard, importBoard } from './board-file.ts';
import type { CanvasJob, CanvasNode } from './document.ts';
import { Editor } from './editor.ts';
import { assembledPrompt, labelInputs } from './references.ts';
import { resultPreviewUrl } from './result-media.ts';
import { BoardStore } from './store.ts';

// The `File` of the simulated browser can't be stored or read, so use the one of Node.js.
vi.stubGlobal('Blob', Blob);
const picture = (name = '灯.png') => new File(['picture'], name, { type: 'image/png' }) as unknown as globalThis.File;

/**
 * The returned `board` is the object that the editor changes, so tests can keep it. Undo and redo
 * replace its `nodes` array, however, so cards must be looked up again after them.
 */
async function openBoard() {
  const store = new BoardStore({ projectId: 'p', belongs: () => true, onChange() {}, onSaveFailure() {} });
  await store.connect('兰');
  const board = store.fresh();
  store.adopt({ board, media: new Map() });
  const editor = new Editor(store, {
    // Every card gets the same size, because nothing is laid out here and `placement` needs boxes
    // to find a free place.
    boxOf: ({ x, y }) => ({ x, y, width: 340, height: 240 }),
    center: () => ({ x: 0, y: 0 }),
    ...{ centerOn() {}, focusText() {}, redraw() {}, toast() {} },
  });
  return { store, editor, board };
}

test('media is stored once; after a failed write, the next save stores it', async () => {
  const { store, editor, board } = await openBoard();
  // Only the first write throws; later calls reach the real `put`.
  const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementationOnce(() => {
    throw new Error('full');
  });
  await expect(editor.importMedia([picture()])).rejects.toThrow('本机保存失败');
  editor.duplicate();
  expect(store.status).toBe('保存失败 · 请导出备份');
  await Promise.all([store.save(), store.save()]);
  // The calls include the one that threw. One media record in all is expected, although two cards
  // share the picture and two saves run at once.
  expect(put.mock.calls.filter(([record]) => 'blob' in record)).toHaveLength(1);
  expect(store.status).toBe('已保存到本机');
  // A second store has none of the first one's memory, so the picture must come from the database.
  const other = await openBoard();
  expect((await other.store.read(board.id)).media.size).toBe(1);
});

test('a board that is being deleted is not written back', async () => {
  const { store, board } = await openBoard();
  // All three calls start before any is awaited, so saves are under way both before and after the
  // deletion begins.
  await Promise.all([store.save(), store.delete(board.id), store.save()]);
  await expect(store.read(board.id)).rejects.toThrow('这张画布不存在');
});

test('copied cards stay linked, labelled and grouped; a group with one card left dissolves', async () => {
  const { editor, board } = await openBoard();
  editor.addNode('image');
  const target = board.nodes[0]!;
  await editor.addReferences(target.id, [picture()]);
  labelInputs(target, board.nodes.slice(1));
  expect(assembledPrompt(target, board.nodes.slice(1))).toBe('参考素材：\n参考图1 · 灯.png');
  editor.select(board.nodes.map(({ id }) => id));
  editor.groupSelection();
  editor.duplicate();
  // `selectedNodes` follows the board's order, so the copy of the target comes first and the copy
  // of its input second.
  const [copy, input] = editor.selectedNodes;
  expect(copy).toMatchObject({ referenceLabels: { [input!.id]: '参考图1' }, groupId: input!.groupId });
  expect(board.edges[1]).toMatchObject({ from: input!.id, to: copy!.id });
  editor.select([input!.id]);
  editor.removeSelection();
  // Three of four cards remain. The originals still form a group, while the copy of the target has
  // lost its partner and so its `groupId`.
  expect(board.nodes.map(node => Boolean(node.groupId))).toEqual([true, true, false]);
});

test('undo keeps a reverse prompt as long as the card shows the same picture', async () => {
  const { editor, board } = await openBoard();
  await editor.importMedia([picture()]);
  await editor.uploadToNode(board.nodes[0]!.id, picture('河.png'));
  editor.set(board.nodes[0]!, { prompt: '改' });
  // Set directly, so it adds no undo step. The first undo takes back the prompt text and keeps the
  // asset, so the record is carried over; the second brings back the earlier picture, which the
  // record isn't about.
  board.nodes[0]!.reversePrompt = { asset: board.nodes[0]!.asset!, result: '河', error: '' };
  editor.history('undo');
  expect(board.nodes[0]?.reversePrompt?.result).toBe('河');
  editor.history('undo');
  expect(board.nodes[0]?.reversePrompt).toBeUndefined();
});

test('a click into a card keeps the redo steps; what is typed then is one new step', async () => {
  const { editor, board } = await openBoard();
  editor.addText();
  const { id } = board.nodes[0]!;
  // The first call records the empty text, the second adds no step, so one undo takes back both.
  for (const text of ['雨夜', '雨夜，客栈']) editor.type(id, { text });
  editor.history('undo');
  expect(board.nodes[0]?.text).toBe('');
  // This only marks that the next keystroke begins a step. If it took a checkpoint itself, the
  // redo below would have nothing to restore.
  editor.beginTyping();
  editor.history('redo');
  expect(board.nodes[0]?.text).toBe('雨夜，客栈');
  editor.type(id, { text: '天亮' });
  expect(editor.can('redo')).toBe(false);
  editor.history('undo');
  expect(board.nodes[0]?.text).toBe('雨夜，客栈');
});

const jobOf = (node: CanvasNode): CanvasJob => ({
  id: 'j',
  nodeId: node.id,
  x: 0,
  y: 0,
  model: '',
  status: '',
  message: '',
  request: { prompt: '灯' },
});

test('the first result fills the empty card, the others are linked from it, and no result is added twice', async () => {
  const { editor, board } = await openBoard();
  editor.addNode('image');
  const job = jobOf(board.nodes[0]!);
  // The same job is passed three times, and its `applied` list grows: 0 fills the card, then 0 is
  // skipped and 1 added, then 1 is skipped.
  for (const indexes of [[0], [0, 1], [1]])
    editor.apply(
      job,
      indexes.map(index => ({ index, resultUrl: `/${index}` })),
    );
  expect(board.nodes.map(({ name }) => name)).toEqual(['生成图片 · 灯', '生成图片 2 · 灯']);
  expect(board.edges).toHaveLength(1);
});

test('results stay when earlier steps are undone; deleting a result can be undone like any other step', async () => {
  const { editor, board } = await openBoard();
  const shown = () => board.nodes.flatMap(({ resultUrl }) => resultUrl ?? []).sort();
  const goThrough = (step: 'undo' | 'redo') => {
    // The check stands in the loop's update part, so it runs after every single step. Sorting in
    // `shown` makes it independent of the order of the cards.
    for (; editor.can(step); expect(shown()).toEqual(['/0', '/1'])) editor.history(step);
  };
  editor.addNode('image');
  const source = board.nodes[0]!;
  // After the upload is undone, redo would put the user's own file back into the card.
  await editor.uploadToNode(source.id, picture());
  // Leaves the card empty for result 0, while the redo state holds the same card with the uploaded
  // file. There the result must become a card of its own.
  editor.history('undo');
  editor.apply(jobOf(board.nodes[0]!), [
    { index: 0, resultUrl: '/0' },
    { index: 1, resultUrl: '/1' },
  ]);
  goThrough('redo');
  goThrough('undo');
  // The oldest state was an empty board. `apply` wrote both results into it: the first under the
  // source card's id, the second linked from it.
  expect([board.nodes.length, board.edges.length]).toEqual([2, 1]);

  editor.select([board.nodes[0]!.id]);
  editor.removeSelection();
  expect(shown()).toHaveLength(1);
  editor.history('undo');
  expect(shown()).toHaveLength(2);
  editor.history('redo');
  expect(shown()).toHaveLength(1);
});

const card = { id: 'a', type: 'image', x: 0, y: 0 };

// The 501 equal cards get the message about the file, not the one about duplicate ids, because the
// limit is checked before any card is read. The coordinate 1e7 is the first value out of range.
test.each<[object, string]>([
  [{ nodes: Array(501).fill(card) }, '请选择此工作台导出的画布文件。'],
  [{ nodes: [card, card] }, '画布节点数据无效。'],
  [{ nodes: [null] }, '画布节点数据无效。'],
  [{ nodes: [{ ...card, type: 'constructor' }] }, '画布节点数据无效。'],
  [{ nodes: [{ ...card, x: 1e7 }] }, '画布节点数据无效。'],
  [{ nodes: [{ ...card, asset: '__proto__' }] }, '画布素材格式无效。'],
  [{ nodes: [{ ...card, asset: 'remote' }] }, '画布素材格式无效。'],
  [{ nodes: [{ ...card, asset: 'broken' }] }, '画布素材格式无效。'],
  [{ nodes: [card], edges: [{ from: 'a', to: 'a' }] }, '画布连线数据无效。'],
])('a damaged file is refused: %#', async (board, message) => {
  // `remote` fails for not being a data address. `broken` has a valid head, so it gets as far as
  // the decoding.
  const assets = { remote: 'https://elsewhere.test/a.png', broken: 'data:image/png;base64,<script>' };
  const file = new globalThis.Blob([
    JSON.stringify({ format: 'davedu-canvas', version: 1, board: { edges: [], ...board }, assets }),
  ]);
  await expect(importBoard(file, (await openBoard()).board)).rejects.toThrow(message);
});

test('importing some other kind of file fails with a message for the user', async () => {
  const { board } = await openBoard();
  await expect(importBoard(new globalThis.Blob(['PK']), board)).rejects.toThrow('请选择此工作台导出的画布文件。');
});

/** A file of which only `parts` is kept, and whose download ends in the given way. */
function savedFile(end: DownloadEnd = { state: 'completed' }) {
  const parts: Uint8Array<ArrayBuffer>[] = [];
  const write = async (bytes: Uint8Array<ArrayBuffer>) => parts.push(bytes);
  // `end` stays null so that the export's loop over the slices runs through; the outcome arrives
  // with `close`.
  const save = (): GrowingFile => ({ end: null, write, close: async () => end, cancel() {} });
  return { parts, save };
}

test('an export tells whether it can be imported again; media encoded in slices is read back unchanged', async () => {
  const { editor, board } = await openBoard();
  await editor.importMedia([picture()]);
  // More than two slices long, so the joins between them are tested. Seven letters repeat, so a
  // lost or shifted byte would show.
  const bytes = Buffer.alloc(2_000_000, 'abcdefg');
  const load = async () => new globalThis.Blob([bytes], { type: 'image/png;x=1' });
  const { parts, save } = savedFile();
  expect(await exportBoard(await copyWithMedia(board, load), save)).toEqual({ importable: true });
  const [media] = (await importBoard(new globalThis.Blob(parts), board)).media.values();
  expect(bytes.equals(Buffer.from(await media!.arrayBuffer()))).toBe(true);
  // One link more than an import accepts. The export still completes and reports the limit in its
  // result.
  board.edges = Array(2001).fill({ id: '', from: '', to: '' });
  expect(await exportBoard(await copyWithMedia(board, load), save)).toEqual({ importable: false });
});

test('an export that did not reach the disk is never reported as saved', async () => {
  const { board } = await openBoard();
  const exportInto = ({ save }: ReturnType<typeof savedFile>) => exportBoard({ board, media: new Map() }, save);
  expect(await exportInto(savedFile({ state: 'cancelled' }))).toBe(null);
  await expect(exportInto(savedFile({ state: 'failed', message: '磁盘已满' }))).rejects.toThrow('磁盘已满');
});

test.each([
  ['is missing', async () => undefined, '有素材文件缺失，无法完整导出。'],
  ['has expired', () => Promise.reject(new Failure('生成结果已过期或不存在')), '生成结果已过期或不存在'],
])('a failed export tells which card’s file %s', async (_, load, message) => {
  const { editor, board } = await openBoard();
  await editor.importMedia([picture()]);
  // Renamed after the import to show that the message uses the card's current name, not the
  // file's.
  board.nodes[0]!.name = '河灯';
  await expect(copyWithMedia(board, load)).rejects.toThrow(`“河灯”：${message}`);
});

// An empty string means no preview. Index 3 has one and index 4 has none, in line with the at most
// four results of a card; the old query is replaced, not extended.
test.each([
  ['/api/image-generation/jobs/j/images/3?x=1', '/api/image-generation/jobs/j/images/3?preview=1'],
  ['/api/image-generation/jobs/j/images/4', ''],
  ['https://elsewhere.test/api/image-generation/jobs/j/images/0', ''],
  ['https://name@cloud.test/api/image-generation/jobs/j/images/0', ''],
  ['/api/user/tasks/t/content', ''],
])('the preview of a picture at %s has the address %j', (resultUrl, shown) => {
  expect(resultPreviewUrl({ type: 'image', resultUrl })).toBe(shown);
});
