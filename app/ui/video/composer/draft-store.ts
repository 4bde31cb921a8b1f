// The composer's drafts on disk. A draft contains the files of its references, and the browser copies every file at every write.
// With a clip in the composer, each pause in typing could write a hundred megabytes, and a closing window has no time for that.
// So while the files stay the same, changes go into a small record beside the large one. The small record contains a unique mark
// instead of each file. If the files are small, the two records are merged a second later.
import { databases, recordKeys } from '../../../rules/databases.ts';
import { deadline } from '../../../rules/deadline.ts';
import { Failure } from '../../../rules/failure.ts';
import { database } from '../../kit/database.ts';
import type { ReferenceImageItem, ReferenceMediaItem } from '../tasks/record.ts';
import type { ProjectEditorDraft } from './state.ts';

type Item = ReferenceImageItem | ReferenceMediaItem;
type WithFilePrint<T> = T & { filePrint?: string };

/** Drafts whose files are larger than this in total stay in two records until their files change. */
const MERGE_MAX_BYTES = 1024 * 1024;
const MERGE_DELAY_MS = 1_000;
const READ_MS = 10_000;

/** The database stays open, because a closing window has no time to open it. */
const projectDraftStore = database<{ drafts: ProjectEditorDraft }>(databases.projectEditors, { keepOpen: true });

const filesOf = ({ images, media }: ProjectEditorDraft): File[] =>
  [...images, ...media].flatMap(({ originalFile }) => (originalFile ? [originalFile] : []));
/** Two files may have the same name, size and time, so each gets a unique mark. Both records store it. */
const filePrints = new WeakMap<File, string>();
function filePrintOf(file: File): string {
  const print = filePrints.get(file) ?? crypto.randomUUID();
  filePrints.set(file, print);
  return print;
}
const wordsKey = ({ owner, projectId }: ProjectEditorDraft) => recordKeys.projectEditorWords(owner, projectId);

/** The files that each draft's large record holds. */
const kept = new Map<string, Set<string>>();
const remember = (key: string, files: readonly File[]) => void kept.set(key, new Set(files.map(filePrintOf)));

const withFilePrints = <T extends Item>(items: readonly T[]): WithFilePrint<T>[] =>
  items.map(item => (item.originalFile ? { ...item, filePrint: filePrintOf(item.originalFile) } : item));

const withoutFiles = <T extends Item>(items: readonly T[]): WithFilePrint<T>[] =>
  withFilePrints(items).map(({ originalFile: _file, ...item }) => item as WithFilePrint<T>);

function withFiles<T extends Item>(items: readonly WithFilePrint<T>[], files: readonly File[]): T[] {
  return items.map(({ filePrint, ...item }) => {
    const originalFile = files.find(file => filePrintOf(file) === filePrint);
    return { ...(item as unknown as T), ...(originalFile && { originalFile }) };
  });
}

function restoreFilePrints({ images, media }: ProjectEditorDraft): void {
  for (const { originalFile, filePrint } of [...images, ...media] as WithFilePrint<Item>[])
    if (originalFile && filePrint) filePrints.set(originalFile, filePrint);
}

async function put(records: ProjectEditorDraft[], outdated: string[] = []): Promise<void> {
  try {
    await projectDraftStore.run(['drafts'], 'readwrite', async tx => {
      const done = [...records.map(record => tx.put('drafts', record)), ...outdated.map(key => tx.delete('drafts', key))];
      // Commit now, because the page may be closing.
      tx.raw.commit();
      await Promise.all(done);
    });
  } catch (error) {
    throw new Failure('项目草稿暂时无法保存，请保留当前窗口后重试', { cause: error });
  }
}

async function writeWhole(draft: ProjectEditorDraft): Promise<void> {
  // Remember the files now, because the next write may begin before this one ends. The database carries out both in order.
  remember(draft.key, filesOf(draft));
  try {
    await put([{ ...draft, images: withFilePrints(draft.images), media: withFilePrints(draft.media) }], [wordsKey(draft)]);
  } catch (error) {
    kept.delete(draft.key);
    throw error;
  }
}

let leaving = false;
window.addEventListener('pagehide', () => (leaving = true), { capture: true });
window.addEventListener('pageshow', () => (leaving = false));
/** Counts each draft's writes: only its newest small record may be merged into the large one. */
const writes = new Map<string, number>();

export async function writeDraft(draft: ProjectEditorDraft): Promise<void> {
  const mine = (writes.get(draft.key) ?? 0) + 1;
  writes.set(draft.key, mine);
  const files = filesOf(draft);
  const there = kept.get(draft.key);
  const unchanged = files.length > 0 && files.every(file => there?.has(filePrintOf(file)));
  if (!unchanged && !leaving) return writeWhole(draft);
  await put([{ ...draft, key: wordsKey(draft), images: withoutFiles(draft.images), media: withoutFiles(draft.media) }]);
  if (files.reduce((sum, { size }) => sum + size, 0) <= MERGE_MAX_BYTES)
    setTimeout(() => writes.get(draft.key) === mine && writeWhole(draft).catch(() => undefined), MERGE_DELAY_MS);
}

export async function readDraft(owner: string, projectId: string): Promise<ProjectEditorDraft | undefined> {
  try {
    const key = recordKeys.projectEditor(owner, projectId);
    // A database that never answers must not block the composer forever.
    const limit = deadline(undefined, { totalMs: READ_MS });
    const read = projectDraftStore.run(['drafts'], 'readonly', tx =>
      Promise.all([tx.get('drafts', key), tx.get('drafts', recordKeys.projectEditorWords(owner, projectId))]),
    );
    const [whole, words] = await limit.wait(() => read).finally(limit.close);
    if (whole) restoreFilePrints(whole);
    const files = whole ? filesOf(whole) : [];
    remember(key, files);
    const newest = words ?? whole;
    const draft = newest && { ...newest, key, images: withFiles(newest.images, files), media: withFiles(newest.media, files) };
    // Never restore the draft of another account or project.
    return draft?.owner === owner && draft.projectId === projectId ? draft : undefined;
  } catch (error) {
    throw new Failure('项目草稿读取失败', { cause: error });
  }
}
