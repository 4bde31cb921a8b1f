/*
 * Checks that image records survive several open pages, deletions and the failure of one of their
 * two stores. `update` changes only the memory of one page and `persistResults` writes it, so most
 * tests then open another page in the same world to see what was really stored. Database failures
 * are made by replacing one method of the fake IndexedDB for a single call, after which it works
 * again.
 */
import { IDBFactory, IDBObjectStore } from 'fake-indexeddb';
import { expect, test, vi } from 'vitest';
import { localAssetId } from '../../kit/image-copy.ts';
import { passTime, startWorld } from '../../../../tests/image-world.ts';
import { makeUniqueName, safeFileStem } from './record.ts';

/**
 * With these fields a record is settled, so it needs no journal entry once the database has it
 * too.
 */
const SAVED = {
  localSaved: true,
  localSaveState: 'saved',
  assetId: 'a',
  dataUrl: '/api/library/assets/a/content?version=1',
} as const;
const journal = () => JSON.parse(localStorage.getItem('rozudovu_image_jobs_v1:demo') ?? '[]');

async function withImage() {
  const world = await startWorld();
  const page = await world.open();
  await page.generate();
  return { world, page, id: page.results.all[0]?.id ?? '' };
}

test('two pages keep each other’s changes, and an old copy doesn’t undo a local save', async () => {
  const { world, page, id } = await withImage();
  const other = await world.open();
  page.results.update(id, SAVED);
  await page.results.persistResults();
  // This page loaded the record before the local save. The merge keeps its new name but takes
  // `localSaveState` and `assetId` from the stored version, because the file isn't reported
  // missing.
  other.results.update(id, { name: '新名字', localSaveState: 'error', assetId: 'b' });
  await other.results.persistResults();
  // The first page still has the old name, but hasn't changed it since its baseline, so the stored
  // new name stays.
  page.results.update(id, { saved: true, assetStorage: 'database' });
  await page.results.persistResults();
  expect((await world.open()).results.get(id)).toMatchObject({ ...SAVED, name: '新名字' });
});

test('a page that doesn’t know of a deletion can’t bring the record back', async () => {
  const { world, page, id } = await withImage();
  const other = await world.open();
  await page.results.delete([id]);
  // Drops the list of deleted ids, so only the tombstone in the database can stop the other page's
  // write.
  localStorage.clear();
  other.results.update(id, { name: '还在' });
  await other.results.persistResults();
  expect((await world.open()).results.all).toEqual([]);
});

test('when the database is lost, a finished image is found again through its job', async () => {
  const { world, id } = await withImage();
  // The image is finished, but its entry is pending and has no address, so a reload asks the job
  // again.
  expect(journal()).toMatchObject([{ id, pending: true }]);
  vi.stubGlobal('indexedDB', new IDBFactory());
  const page = await world.open();
  await passTime();
  expect(page.results.get(id)).toMatchObject({ pending: false, dataUrl: expect.stringMatching(/\/images\/0$/) });
  // Still one order: the job was queried, not submitted a second time.
  expect(world.orders()).toHaveLength(1);
});

test('the journal keeps a saved image until the database has its record', async () => {
  const { world, page, id } = await withImage();
  // Only the first `put` fails. The call below still resolves, because the journal was written.
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementationOnce(() => {
    throw new Error('disk');
  });
  page.results.update(id, SAVED);
  await page.results.persistResults();
  expect(journal()).toMatchObject([{ ...SAVED, pending: false }]);
  expect(page.session.status.text).toContain('图片暂未保存到本机');
  // The failed write left the baseline as it was, so the record counts as changed and is written
  // again.
  await page.results.persistResults();
  expect(journal()).toEqual([]);
  expect((await world.open()).results.get(id)).toMatchObject(SAVED);
  // A missing file makes the record unsettled, so it gets a journal entry again.
  page.results.update(id, { localSaved: false, localSaveState: 'missing' });
  await page.results.persistResults();
  expect(journal()).toHaveLength(1);
});

test('if the database could not be read, images on the disk come back with the next account load', async () => {
  const { world, page, id } = await withImage();
  page.results.update(id, SAVED);
  await page.results.persistResults();
  // A failed read leaves `databaseRead` false, which lets the next account load read again. The
  // journal can't help here, as it has no entry for a settled image.
  vi.spyOn(IDBObjectStore.prototype, 'getAll').mockImplementationOnce(() => {
    throw new Error('disk');
  });
  const other = await world.open();
  expect(other.results.all).toEqual([]);
  await other.account.loadAccount();
  expect(other.results.get(id)).toMatchObject(SAVED);
});

test('a pending record of an older version is loaded as failed', async () => {
  const world = await startWorld();
  // The entry has no `jobProtocol`, so its job can't be resumed. The `null` must be skipped
  // without losing the entry beside it.
  localStorage.setItem('rozudovu_image_jobs_v1:demo', JSON.stringify([{ id: 'old', owner: 'demo', pending: true }, null]));
  expect((await world.open()).results.all).toMatchObject([{ pending: false, error: '这条旧任务无法自动恢复，请重新生成' }]);
});

// The limit is 28 UTF-16 units. In the last case 27 characters and an emoji of two units make 29,
// so the emoji is dropped whole instead of being cut in half.
test.each([
  ['###', 'AI生图'],
  ['..\\..\\a\u0001b', '.. .. a b'],
  ['山'.repeat(40), '山'.repeat(28)],
  [`${'山'.repeat(27)}😀`, '山'.repeat(27)],
])('the name %j becomes %j', (text, stem) => expect(safeFileStem(text)).toBe(stem));

test('names and ids keep the form that other parts rely on', async () => {
  expect(makeUniqueName('x', new Set(['x', 'x_2']))).toBe('x_3');
  // The fixed value makes any change in how the id is derived fail here.
  expect(await localAssetId({ owner: 'alice', projectId: 'p1', id: 'job1-0' })).toBe(
    'image-3152b85d3be636ae974c0bae7006be57b3827434',
  );
});
