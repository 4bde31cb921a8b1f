/*
 * Tests NovelDocument through its public methods and checks results by opening the same key again,
 * so that they come from storage and not from memory. Random keys keep the tests' drafts apart.
 * Two documents opened on one key play the part of two windows.
 */
import { expect, test, vi } from 'vitest';
import { NovelDocument } from './document.ts';

const CONFLICT = '另一窗口更新了此草稿，请刷新后继续';

test('a save stores the draft as it was at the call, and can keep the earlier draft as a restore point', async () => {
  const key = crypto.randomUUID();
  const doc = await NovelDocument.open(key);
  const draft = { name: '初稿' };
  void doc.save(draft);
  // The first save is still queued here. Without the copy made by `save`, it would store the new
  // name, and the restore point would hold it too.
  draft.name = '改稿';
  void doc.save(draft, { archiveCurrent: true });
  await doc.flush();

  const again = await NovelDocument.open(key);
  expect([again.revision, again.value.name]).toEqual([2, '改稿']);
  expect(again.restorePoints).toEqual(doc.restorePoints);
  expect(await again.readRestorePoint(again.restorePoints[0]!.key)).toEqual({ name: '初稿' });
  await expect((await NovelDocument.open('other')).readRestorePoint(again.restorePoints[0]!.key)).rejects.toThrow(
    '恢复点不属于当前项目',
  );
});

test('if two windows open the same revision and one saves, the other reports a conflict and can no longer save', async () => {
  const key = crypto.randomUUID();
  const [first, second] = [await NovelDocument.open(key), await NovelDocument.open(key)];
  second.onConflict = vi.fn();
  await first.save({ name: '甲' });
  await vi.waitFor(() => expect(second.onConflict).toHaveBeenCalled());
  // The conflict is found during this save and then kept as the document's error, so `flush` fails
  // with it as well.
  await expect(second.save({ name: '乙' }, { archiveCurrent: true })).rejects.toThrow(CONFLICT);
  await expect(second.flush()).rejects.toThrow(CONFLICT);
  const stored = await NovelDocument.open(key);
  expect([stored.value.name, stored.restorePoints]).toEqual(['甲', []]);
});

test('once an older version of the page changes its copy of a draft, the draft can no longer be saved or opened', async () => {
  const key = crypto.randomUUID();
  localStorage.setItem(key, '{"name":"旧稿"}');
  const doc = await NovelDocument.open(key);
  await doc.save(doc.value);
  expect((await NovelDocument.open(key)).value.name).toBe('旧稿');
  // The document remembers the copy as it was when opened, and the stored row holds the same text.
  // Both comparisons now fail.
  localStorage.setItem(key, '{"name":"又改了"}');
  await expect(doc.save({})).rejects.toThrow(CONFLICT);
  await expect(NovelDocument.open(key)).rejects.toThrow('旧窗口修改过此草稿');
});
