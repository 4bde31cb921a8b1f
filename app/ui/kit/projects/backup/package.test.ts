// Packs projects and restores them, with the real stores of a page.
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sha256 } from '../../../../rules/bytes.ts';
import { databases } from '../../../../rules/databases.ts';
import { lockNames, storedKeys } from '../../../../rules/stored-keys.ts';
import type { WorkflowVideoRun } from '../../../../rules/workflow/video-run.ts';
import { database } from '../../database.ts';
import { readCharacterAudio } from '../../media/continuity-media.ts';
import { readVideoRun, saveVideoRun, writeRestore } from '../../workflow/video-run-store.ts';
import { installPackageCache, packageRecord } from '../package-cache.ts';
import { captureProject, validateBackup, type WorkflowProjectManager } from './backup.ts';
import { packagedEditor } from './editors.ts';
import { capturePackage, restorePackage } from './package.ts';
import { decodeProjectPackage } from './package-file.ts';
import { recoverProjectRestore, restoreProject } from './restore.ts';
import { captureLocalScriptDrafts, LocalScriptDraft } from './script-drafts.ts';

// The simulated document's own Blob can't be put into a database.
vi.stubGlobal('Blob', (await new Response('').blob()).constructor);

const OWNER = '林 小';
/**
 * Names of the locks that are taken now. A test adds a name by hand to act as another window that
 * holds the lock.
 */
const held = new Set<string>();
let projects = 0;
let project = '';
let episode = '';
let manager: WorkflowProjectManager;

/**
 * The remainder keeps the values between 0 and 250. With seed 3, position 83 gives 249 and
 * position 84 gives 252 % 251 = 1. The test of damaged packages relies on 255 not occurring here.
 */
const bytes = (size: number, seed: number) => new Uint8Array(size).map((_, at) => (at * seed) % 251);
const fileOf = (type: string, seed: number, size = 1000) => new Blob([bytes(size, seed)], { type });
/**
 * Joins the type and the digest, so a file that comes back with the right bytes but the wrong type
 * also fails a comparison. A missing file stays undefined or null.
 */
const hashOf = async (file?: Blob | null) => file && `${file.type} ${await sha256(new Uint8Array(await file.arrayBuffer()))}`;
const addressOf = (id: string) => `/api/library/assets/${id}/content?version=1`;
const saved = (id: string) => ({ id, version: 1, dataUrl: addressOf(id), name: id, mimeType: 'video/mp4' });
const MEDIA = {
  [addressOf('hero')]: fileOf('image/png', 3),
  [addressOf('shot')]: fileOf('video/mp4', 5, 8 * 1024 * 1024 + 1),
  [addressOf('earlier')]: fileOf('video/mp4', 7),
};

beforeEach(() => {
  // Local storage is cleared before each test but the databases aren't, so a new project id keeps
  // the records of earlier tests out of the way.
  project = `project-${++projects}`;
  episode = `${project}--episode-e1`;
  const data = { episodes: [{ id: 'e1', name: '第一集' }], active: 'e1' };
  manager = { owner: OWNER, project: { id: project, name: '客栈' }, data, guard() {} };
  localStorage.clear();
  // Stands in for the browser's lock manager. A taken name calls `work` with null at once instead
  // of waiting, which is how a request for a free lock learns that it failed.
  const request = async (name: string, _options: unknown, work: (lock: object | null) => unknown) => {
    if (held.has(name)) return work(null);
    held.add(name);
    // Starting from a resolved promise turns an error thrown directly by `work` into a rejection,
    // so `finally` releases the name in that case too.
    return Promise.resolve()
      .then(() => work({}))
      .finally(() => held.delete(name));
  };
  Object.assign(navigator, { locks: { request } });
  vi.stubGlobal('fetch', async (path: string) => new Response(MEDIA[path] ?? '{}', { status: MEDIA[path] ? 200 : 404 }));
});
afterEach(() => void vi.restoreAllMocks());

/** Writes `text` into the project's stores. */
async function write(text: string): Promise<void> {
  localStorage.setItem(storedKeys.workflowSeries(OWNER, project), JSON.stringify(manager.data));
  localStorage.setItem(storedKeys.workflowStoryboard(OWNER, episode), JSON.stringify({ text }));
  localStorage.setItem(storedKeys.workflowEditing(OWNER, episode), JSON.stringify({ text, auto: true }));
  localStorage.setItem(storedKeys.workflowConfig(OWNER, project), JSON.stringify({ value: text, pending: { value: text } }));
  // The old state has no form record. A restore to it must therefore delete a key, not just
  // overwrite values.
  if (text === '新') localStorage.setItem(storedKeys.workflowForm(OWNER, project), '{}');
  const draft = new LocalScriptDraft(OWNER, project, episode);
  await draft.load();
  draft.stage({ version: 1, text, assets: [] });
  await draft.flush();
  // The three jobs take different ways through blockedJob in restore.ts: a finished one stays as
  // it is, one with a task id is to be looked up, and one that was not sent yet waits as pending.
  const jobs = [
    { id: 'a', state: 'succeeded', prompt: text, saved: saved('shot') },
    { id: 'b', state: 'blocked', prompt: text, taskId: 'paid-task' },
    { id: 'c', state: 'pending', prompt: text },
  ];
  // The queue is written several times within one test, so the new record carries the revision
  // that is stored now, or 0 for the first write.
  const revision = (await readVideoRun(OWNER, episode))?.revision ?? 0;
  const run = { key: `${OWNER}:${episode}`, owner: OWNER, projectId: project, episodeId: 'e1', revision, mode: 'stopped', jobs };
  // The history gives shot a an earlier video that no job refers to directly. capturePackage has
  // to find it through videoVersions.
  await saveVideoRun({
    ...run,
    videoHistory: { a: [{ id: 'earlier:1', saved: saved('earlier') }] },
  } as unknown as WorkflowVideoRun);
}

const read = (key: string) => JSON.parse(localStorage.getItem(key) ?? 'null');

/** The text that each store holds now. */
const writings = async () => [
  read(storedKeys.workflowStoryboard(OWNER, episode)).text,
  read(storedKeys.workflowEditing(OWNER, episode)).text,
  read(storedKeys.workflowConfig(OWNER, project)).value,
  read(storedKeys.workflowForm(OWNER, project)) ? '新' : '旧',
  (await readVideoRun(OWNER, episode))?.jobs[0]?.prompt,
  (await captureLocalScriptDrafts(OWNER, project))[0]?.value?.text,
];
/**
 * Six is the number of stores that `writings` reads. A comparison with this list fails as soon as
 * one store holds another text.
 */
const all = (text: string) => Array(6).fill(text);

test('a restored package has the same texts and media as the project, and starts no work automatically', async () => {
  await write('旧');
  const voice = { owner: OWNER, projectId: project, id: 'voice', blob: fileOf('audio/wav', 11) };
  const voices = database<{ audio: object }>(databases.workflowAudio);
  // The recording goes straight into the audio database, where exportProjectAudio has to find it.
  await voices.run(['audio'], 'readwrite', tx => tx.put('audio', { ...voice, key: 'voice' }));
  const edit = {
    ...{ owner: OWNER, projectId: project, episodeId: 'e1', plan: { cuts: [1, 2] } },
    clips: [{ id: 'clip', duration: 5, file: fileOf('video/mp4', 13) }],
    music: { name: '配乐', file: fileOf('audio/wav', 17) },
    outputs: [{ id: 'out', blob: fileOf('video/webm', 19), srtBlob: fileOf('text/plain', 23) }],
  };
  const frame = document.body.appendChild(Object.assign(document.createElement('iframe'), { className: 'workflow-edit-frame' }));
  // Acts as an open editor: capturePackage gets the snapshot from this frame's window, as no
  // package has been restored for the project yet.
  Object.assign(frame.contentWindow ?? {}, { RozudovuAutoEdit: { exportProjectSnapshot: async () => edit } });
  const assets = [
    { id: 'hero', name: '主角', kind: 'character', version: 1, projectId: project, dataUrl: addressOf('hero') },
    { id: 'script', name: '剧本', kind: 'prompt', version: 1, projectId: project, prompt: '第一场' },
  ];
  const file = await capturePackage(manager, assets);

  // The editor and the recording are removed and the texts replaced before the restore. What is
  // found afterwards has to come from the package.
  frame.remove();
  await voices.run(['audio'], 'readwrite', tx => tx.clear('audio'));
  await write('新');
  await restorePackage(await decodeProjectPackage(file, OWNER, project), manager);

  expect(await writings()).toEqual(all('旧'));
  const run = await readVideoRun(OWNER, episode);
  // Missing fields are joined as empty text, so a finished job reads "succeeded,,". Job b has a
  // task id and resumes as processing; job c has neither a task id nor a request and keeps its
  // former state, pending.
  expect([run?.mode, run?.jobs.map(({ state, resumeState, taskId }) => [state, resumeState, taskId].join())]).toEqual([
    'paused',
    ['succeeded,,', 'blocked,processing,paid-task', 'blocked,pending,'],
  ]);
  // `write` stored auto as true and a pending change. Both must be gone, or the restored project
  // would start or send old work.
  expect(read(storedKeys.workflowEditing(OWNER, episode)).auto).toBe(false);
  expect(read(storedKeys.workflowConfig(OWNER, project)).pending).toBe(null);

  const back = await packagedEditor(OWNER, project, 'e1');
  expect(back).toMatchObject({ plan: edit.plan, clips: [{ id: 'clip', duration: 5 }], music: { name: '配乐' }, dialogue: null });
  const filesOf = (snapshot: typeof back) =>
    Promise.all(
      [snapshot?.clips[0]?.file, snapshot?.music?.file, snapshot?.outputs?.[0]?.blob, snapshot?.outputs?.[0]?.srtBlob].map(
        hashOf,
      ),
    );
  expect(await filesOf(back)).toEqual(await filesOf(edit));
  const reference = { ...voice, fileName: '', mimeType: '', size: voice.blob.size };
  expect(await hashOf(await readCharacterAudio(reference, OWNER, project))).toBe(await hashOf(voice.blob));

  // The library has lost its files. The page gets them from the package, and a second package contains the same files.
  vi.stubGlobal('fetch', async () => new Response('{}', { status: 404 }));
  Object.assign(URL, { createObjectURL: () => 'blob:cached', revokeObjectURL() {} });
  const end = await installPackageCache(OWNER, project);
  for (const [address, original] of Object.entries(MEDIA))
    expect(await hashOf(await (await fetch(address)).blob())).toBe(await hashOf(original));
  // The editor frame is gone by now, so this second capture takes the edit from the restored
  // package through packagedEditor.
  const second = await decodeProjectPackage(await capturePackage(manager, assets), OWNER, project);
  expect(Object.keys(second.files)).toEqual(Object.keys((await packageRecord(OWNER, project))?.files ?? {}));
  end();
});

test('a restore that is interrupted at any step is later completed or undone', async () => {
  await write('旧');
  const backup = await captureProject(manager);
  let stepsLeft = Number.POSITIVE_INFINITY;
  /** Makes a store's method fail when no steps are left. */
  const cutAt = <Holder extends object>(holder: Holder, name: keyof Holder) => {
    const original = holder[name] as (...values: unknown[]) => unknown;
    // A plain function is needed here, as an arrow function would lose the storage or database
    // object that the method is called on.
    vi.spyOn(holder as Record<string, typeof original>, String(name)).mockImplementation(function (this: Holder, ...values) {
      // With 2 steps left, two calls succeed and the third fails. Later calls fail as well, so the
      // undo attempt in restoreProject is cut off too, as if the page had been closed.
      if (--stepsLeft < 0) throw new Error('cut');
      return original.apply(this, values);
    });
  };
  cutAt(Storage.prototype, 'setItem');
  cutAt(Storage.prototype, 'removeItem');
  cutAt(IDBDatabase.prototype, 'transaction');
  cutAt(IDBObjectStore.prototype, 'put');

  const outcomes = new Set<string>();
  // The only file is named after the text, so the media record shows which of the two states it
  // belongs to.
  const packaged = (name: string) => ({ metadata: {}, files: { [name]: fileOf('audio/wav', 3) } });
  // Each round allows one more step than the last, until a restore gets through without a cut.
  for (let steps = 0, isWhole = false; !isWhole; steps++) {
    // The previous round may have ended in the old state, so the new one is written again. This
    // happens while the steps are unlimited.
    await write('新');
    await packageRecord(OWNER, project, packaged('新'));
    stepsLeft = steps;
    isWhole = await restorePackage({ backup, ...packaged('旧') }, manager).then(
      () => true,
      () => false,
    );
    stepsLeft = Number.POSITIVE_INFINITY;
    // Only rounds that left the stores in disagreement count as outcomes. Otherwise a cut before
    // the first change would pass for an undone restore.
    const wasMixed = new Set(await writings()).size > 1;
    await recoverProjectRestore(OWNER, project);
    const found = await writings();
    expect(found).toEqual(all(found[0]));
    // The media must end up in the same state as the documents, whichever state that is.
    expect(await packageRecord(OWNER, project)).toMatchObject({ files: { [found[0]]: {} } });
    if (wasMixed) outcomes.add(found[0] === '旧' ? 'finished' : 'undone');
  }
  // A set keeps the order of first insertion, so this also shows that the first mixed state was
  // undone and that completion came with a later cut.
  expect([...outcomes]).toEqual(['undone', 'finished']);
  expect(await writings()).toEqual(all('旧'));
});

test('a power cut after a restore loses neither the restored data nor later changes', async () => {
  await write('旧');
  const backup = await captureProject(manager);
  await write('新');
  // Local storage is written to the disk late, but in order. So a power cut can leave any of these states.
  const states = [{ ...localStorage }];
  // The original method is kept because the replacement calls it. Calling the replaced one would
  // recurse without end.
  const setItem = Storage.prototype.setItem;
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(function (this: Storage, key, value) {
    setItem.call(this, key, value);
    states.push({ ...localStorage });
  });
  await restoreProject(backup, manager);
  // Recording stops here, so `states` holds no write made after the restore.
  vi.restoreAllMocks();
  // This is the user's change after the restore. It lies outside the recorded states, and a
  // recovery that applies the journal again must leave it alone.
  const draft = new LocalScriptDraft(OWNER, project, episode);
  await draft.load();
  draft.stage({ version: 1, text: '改', assets: [] });
  await draft.flush();
  // Local storage is set back to each recorded state while the databases keep their contents, as
  // after a power cut. Without the marker, the committed journal is applied again; its list of
  // drafts is empty by then, so the sixth text stays 改.
  for (const state of states) {
    localStorage.clear();
    for (const [key, value] of Object.entries(state)) localStorage.setItem(key, value);
    await recoverProjectRestore(OWNER, project);
    expect(await writings()).toEqual([...all('旧').slice(0, -1), '改']);
  }
  // The last state contains the marker, so the restore counts as settled. Recovery must then keep
  // this newer form, which is the fourth text.
  localStorage.setItem(storedKeys.workflowForm(OWNER, project), '{}');
  await recoverProjectRestore(OWNER, project);
  expect((await writings())[3]).toBe('新');
});

test('an interrupted restore is not touched while its locks are held, and the next restore undoes it', async () => {
  await write('旧');
  const backup = await captureProject(manager);
  await write('新');
  const key = storedKeys.workflowStoryboard(OWNER, episode);
  const half = [{ key, value: '{"text":"半"}' }];
  const seriesKey = storedKeys.workflowSeries(OWNER, project);
  // recoverProjectRestore reads the episodes from the series entry of the journal to learn which
  // locks to take, so the journal needs this entry although its value doesn't change.
  const series = { key: seriesKey, value: localStorage.getItem(seriesKey) };
  // This key didn't exist before the interrupted restore, so undoing that restore has to remove
  // it.
  const extra = { key: storedKeys.workflowStoryboard(OWNER, `${project}--episode-other`), value: null };
  const journal = {
    before: [series, { key, value: localStorage.getItem(key) }, extra],
    after: [series, ...half, { ...extra, value: '1' }],
  };
  // Without a third argument the journal isn't marked as committed, so it must be undone and not
  // completed.
  await writeRestore(storedKeys.restoreJournal(OWNER, project), { ...journal, marker: 'cut' });
  for (const entry of journal.after) localStorage.setItem(entry.key, entry.value ?? '');

  held.add(lockNames.workflowVideo(OWNER, episode));
  await recoverProjectRestore(OWNER, project);
  await expect(restorePackage({ backup, metadata: {}, files: {} }, manager)).rejects.toThrow('项目正在其他窗口运行');
  // The locks are taken before any media are replaced, so the refused restore has left no package
  // record.
  expect(await packageRecord(OWNER, project)).toBe(undefined);
  expect(read(key).text).toBe('半');
  held.clear();
  await restoreProject(backup, manager);
  expect([await writings(), read(extra.key)]).toEqual([all('旧'), null]);
});

test('a refused restore changes neither the newer queue nor the stored media', async () => {
  // Captured before `write`, so this backup contains no queue for the episode. The queue written
  // next would be lost by a restore, which is why it is refused.
  const empty = await decodeProjectPackage(await capturePackage(manager, []), OWNER, project);
  await write('新');
  await packageRecord(OWNER, project, { metadata: {}, files: { 'audio/kept': fileOf('audio/wav', 3) } });
  await expect(restorePackage(empty, manager)).rejects.toThrow('当前队列不在备份中');
  expect(await writings()).toEqual(all('新'));
  expect(Object.keys((await packageRecord(OWNER, project))?.files ?? {})).toEqual(['audio/kept']);
});

test('a damaged or foreign package is refused', async () => {
  await write('旧');
  const file = await capturePackage(manager, []);
  // Puts 255 in place of one byte and keeps the length, so the damage has to be found by content
  // and not by size.
  const changed = (at: number) => new Blob([file.slice(0, at), new Uint8Array([255]), file.slice(at + 1)]);
  // The last file, earlier, has 1000 bytes, so position size - 1001 is the last byte of shot. The
  // third value of a case is the owner who opens the package.
  const cases: [Blob, string, string?][] = [
    [file.slice(0, 11), '项目包不完整'],
    [changed(0), '不是有效的Davedu项目包'],
    [changed(11), '项目包目录损坏'],
    [changed(12), '项目包目录损坏'],
    [changed(file.size - 1001), '媒体校验失败：assets/shot-v1'],
    [file.slice(0, -1), '项目包媒体目录损坏或重复'],
    [new Blob([file, 'x']), '项目包长度不一致'],
    [file, '请登录备份所属账号', 'another'],
  ];
  for (const [given, text, owner = OWNER] of cases)
    await expect(decodeProjectPackage(given, owner, project)).rejects.toThrow(text);

  const backup = await captureProject(manager);
  // The first entry is valid JSON under the key of another project; the second keeps its own key
  // but holds broken JSON.
  for (const entry of [
    { key: storedKeys.project('another'), value: '1' },
    { ...backup.entries[1]!, value: '{' },
  ]) {
    const entries = backup.entries.with(1, entry);
    expect(() => validateBackup({ ...backup, entries }, OWNER, project)).toThrow('备份包含其他项目或无效数据');
  }
  expect(() =>
    validateBackup({ ...backup, runs: backup.runs.with(0, { ...backup.runs[1]!, episodeId: '' }) }, OWNER, project),
  ).toThrow('视频队列归属无效');
});

test('an episode ignores an older copy with the whole project’s script, and a second window overwrites nothing', async () => {
  localStorage.setItem(storedKeys.projectScriptAssets(OWNER, project), '{"text":"全本"}');
  const open = (scope: string) => new LocalScriptDraft(OWNER, project, scope);
  // Two drafts of the same scope act as two windows. Both load before either saves.
  const [first, second] = [open(project), open(project)];
  expect([await open(episode).load(), await first.load(), await second.load()]).toEqual([
    null,
    { text: '全本' },
    { text: '全本' },
  ]);
  first.stage({ text: '一' });
  await first.flush();
  second.stage({ text: '二' });
  await expect(second.flush()).rejects.toThrow('另一页面已保存此项目的本地草稿');
  // After the refused save the second window can't go on editing either. `stage` throws directly,
  // so it is wrapped in a function.
  expect(() => second.stage({})).toThrow('本地草稿已被另一页面更新');
  expect(await open(project).load()).toEqual({ text: '一' });
});
