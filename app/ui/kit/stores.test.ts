/*
 * Tests how stored records and a database behave when another window, a full store or a failing
 * transaction interferes. Other windows are imitated by writing to `localStorage` directly or by
 * dispatching `storage` events by hand. The database tests share `drafts`, and the last one
 * expects it to exist after the earlier writes.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { database } from './database.ts';
import { LocalProjectDocument, stored } from './stored.ts';

beforeEach(() => localStorage.clear());

/**
 * Replaces the method on the prototype, so writes by both `LocalProjectDocument` and `stored`
 * fail. The caller must restore the spy.
 */
const full = () =>
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    // `save` recognizes a full store by "quota" in this name; other errors pass through unchanged.
    throw new DOMException('full', 'QuotaExceededError');
  });

describe('a stored record', () => {
  it('never overwrites what another window saved', () => {
    const document = new LocalProjectDocument('k');
    expect(document.value).toEqual({ version: 1 });
    document.save({ version: 1, text: 'mine' });
    // Bypasses `document`, whose remembered text now differs from the stored one.
    localStorage.setItem('k', '{"text":"theirs"}');
    expect(() => document.save({ text: 'late' })).toThrow('另一窗口更新了此项目资料，请关闭工具后重新打开');
    expect(document.reload()).toEqual({ text: 'theirs' });
    document.save({ text: 'after reading' });
    expect(localStorage.getItem('k')).toBe('{"text":"after reading"}');
  });

  it('stays as it is when the store is full', () => {
    const document = new LocalProjectDocument('k');
    document.save({ a: 1 });
    const spy = full();
    expect(() => document.save({ a: 2 })).toThrow('本机草稿空间不足，未覆盖原记录。');
    expect(stored('other').set('x')).toBe(false);
    spy.mockRestore();
    expect(document.value).toEqual({ a: 1 });
    // Succeeds only if the failed save left the remembered text at `{"a":1}`, which is still what
    // the store holds.
    document.save({ a: 3 });
  });
});

it('tells about changes to a record from other windows, even when the whole store was cleared', () => {
  const heard: (string | null)[] = [];
  const off = stored('k').onChange(text => heard.push(text));
  // Browsers don't send this event to the window that made the change.
  const tell = (init: StorageEventInit) =>
    window.dispatchEvent(new StorageEvent('storage', { storageArea: localStorage, ...init }));
  tell({ key: 'k', newValue: 'a' });
  tell({ key: 'other', newValue: 'b' });
  // A null key stands for a cleared store and is heard as null.
  tell({ key: null });
  off();
  tell({ key: 'k', newValue: 'c' });
  expect(heard).toEqual(['a', null]);
});

describe('a database', () => {
  const schema = { name: 'test', version: 1, stores: { drafts: { keyPath: 'key', indexes: { of: 'owner' } } } };
  type Rows = { drafts: { key: string; owner: string } };
  const drafts = database<Rows>(schema);

  it('keeps all writes of a transaction or none', async () => {
    await drafts.run(['drafts'], 'readwrite', tx => tx.put('drafts', { key: 'a', owner: 'x' }));
    const broken = drafts.run(['drafts'], 'readwrite', async tx => {
      await tx.put('drafts', { key: 'b', owner: 'x' });
      throw new Error('changed my mind');
    });
    await expect(broken).rejects.toThrow('changed my mind');
    // Both rows would match owner 'x', so the missing 'b' shows that its finished `put` was
    // undone.
    expect(await drafts.run(['drafts'], 'readonly', tx => tx.all('drafts', 'x', 'of'))).toEqual([{ key: 'a', owner: 'x' }]);
  });

  it('is not created by asking whether it exists', async () => {
    const other = database(Object.assign({}, schema, { name: 'nobody made this' }));
    expect(await other.exists()).toBe(false);
    // Asked again, because the first question could itself have created the database.
    expect(await other.exists()).toBe(false);
    expect(await drafts.exists()).toBe(true);
  });
});
