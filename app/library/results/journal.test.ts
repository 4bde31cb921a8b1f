/*
 * Runs the task journal against real files in a temporary account folder. Changes go through
 * `mutate`, and the tests then read the disk again with `readJournal`, which bypasses the copy
 * that `openJournals` keeps in memory. The damage cases plant a file first and check where new
 * work lands; the other cases check that a refused read or a failed change leaves the folder's
 * file names as they were.
 */
import { createHash } from 'node:crypto';
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { own, setOwn } from '../../rules/records.ts';
import { CONTINUATION_FILE, JOURNAL_FILE } from '../journal-backups.ts';
import { LibraryStorage } from '../storage.ts';
import { journalNotice, type Journals, openJournals, readJournal } from './journal.ts';
import { newBinding } from './rows.ts';

let folder: string;
let library: LibraryStorage;
let journals: Journals;
/**
 * `getOwner` reads this variable at the moment of the call, so a test can switch accounts in the
 * middle of a change. `beforeEach` has to set it back.
 */
let owner = 'amy';
const path = (name: string) => join(library.accountRoot('amy'), name);

beforeEach(async () => {
  owner = 'amy';
  folder = await mkdtemp(join(tmpdir(), 'journal-'));
  library = new LibraryStorage({ root: folder, configFile: join(folder, 'settings.json'), getOwner: () => owner });
  await mkdir(library.accountRoot('amy'));
  journals = openJournals(library);
});
afterEach(() => rm(folder, { recursive: true }));

const bind = (key: string) =>
  journals.mutate('amy', ({ bindings }) => {
    // The work number goes in as `#12` and is expected back as `12`.
    setOwn(bindings, key, newBinding(key, { id: 'p', name: '星光旅行' }, { taskNo: '#12' }));
  });

describe('a damaged journal', () => {
  // The last case starts with a byte order mark. It must get past the JSON parser and fail on
  // `results` being a list, otherwise the reason would be `local_index_invalid_json`.
  it.each([
    ['zeros', new Uint8Array(4096), 'local_index_all_zero'],
    ['nothing', new Uint8Array(), 'local_index_invalid_json'],
    ['half a record', Buffer.from('{"version": 2, "results": {'), 'local_index_invalid_json'],
    ['a list instead of the results', Buffer.from('\ufeff{"results": []}'), 'local_index_invalid_structure'],
  ])('that contains %s stays as it is, and new work goes into another file', async (_case, bytes, reason) => {
    await writeFile(path(JOURNAL_FILE), bytes);
    // Ten reads start before a continuation exists, so they compete to create it. A single
    // `createdAt` among them, equal to the one on disk, shows that they shared one creation.
    const readers = await Promise.all(Array.from({ length: 10 }, () => readJournal(library, 'amy')));
    await bind('k1');
    const { data, isolated } = await readJournal(library, 'amy');
    const sourceSha256 = createHash('sha256').update(bytes).digest('hex');
    expect(data).toMatchObject({ journalIsolation: { reason, sourceSha256, sourceBytes: bytes.length }, bindings: { k1: {} } });
    expect(new Set(readers.map(reader => reader.data.journalIsolation?.createdAt))).toEqual(
      new Set([data.journalIsolation?.createdAt]),
    );
    expect(isolated).toBe(true);
    expect(journalNotice(data)).toContain('原文件已保留');
    expect(Buffer.compare(await readFile(path(JOURNAL_FILE)), bytes)).toBe(0);

    // The journal is repaired, but only the continuation has the newer work.
    await writeFile(path(JOURNAL_FILE), '{}');
    expect((await readJournal(library, 'amy')).data.bindings).toHaveProperty('k1');
  });

  it.each<[string, () => Promise<unknown>, string]>([
    ['it was written by a newer client', () => writeFile(path(JOURNAL_FILE), '{"version": 3}'), '请更新客户端'],
    ['only its backup is left', () => writeFile(path(`${JOURNAL_FILE}.backup-2.json`), '{}'), '原任务记录缺失'],
    ['only the continuation has a backup', () => writeFile(path(`${CONTINUATION_FILE}.backup-1.json`), '{}'), '续作记录缺失'],
    ['the continuation doesn’t describe the damage', () => writeFile(path(CONTINUATION_FILE), '{}'), '续作记录校验失败'],
    ['it is a folder', () => mkdir(path(JOURNAL_FILE)), '文件读取失败'],
    ['it is a link', () => symlink(join(folder, 'elsewhere'), path(JOURNAL_FILE)), '链接'],
  ])('is not touched when %s', async (_case, prepare, message) => {
    await prepare();
    // Listed after `prepare`, so the planted file counts as present. The comparison covers names,
    // not contents.
    const before = await readdir(library.accountRoot('amy'));
    await expect(readJournal(library, 'amy')).rejects.toThrow(message);
    await expect(bind('k1')).rejects.toThrow(message);
    expect(await readdir(library.accountRoot('amy'))).toEqual(before);
  });
});

describe('a change', () => {
  it('is written completely or not at all, and only if something is different', async () => {
    // With a plain assignment, this key would set the prototype of `bindings` instead of adding an
    // entry. It must survive the copying, the file and the parser as an own key.
    await bind('__proto__');
    await expect(
      journals.mutate('amy', data => {
        // `mutate` hands out a draft, so emptying it before the error must not reach the file or
        // the next reader.
        data.bindings = {};
        throw new Error('no');
      }),
    ).rejects.toThrow('no');
    const { data } = await readJournal(library, 'amy');
    expect(data).toMatchObject({ version: 2, workNumberSchema: 1 });
    expect(own(data.bindings, '__proto__')).toMatchObject({ taskNo: '12' });
    // Both maps compare as unchanged and the schema number is the same, so `write` isn't reached.
    await journals.mutate('amy', () => {});
    expect(await readdir(library.accountRoot('amy'))).toEqual([JOURNAL_FILE]);
  });

  it('writes nothing once another account is signed in', async () => {
    // The switch happens inside the change, after the first owner check has passed. The check
    // between the change and the write has to stop it.
    const change = journals.mutate('amy', () => {
      owner = 'ben';
    });
    await expect(change).rejects.toMatchObject({ status: 401 });
    expect(await readdir(library.accountRoot('amy'))).toEqual([]);
  });
});
