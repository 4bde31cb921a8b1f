// The composer's drafts on disk. A draft holds the files of its references, and the browser copies every file at every write:
// with a clip in the composer each pause in typing would cost a hundred megabytes, and a page that closes has no time for any.
// So a draft with large files is written whole only when its files change. Until then, and at the very end, what else has
// changed is put beside it, into a small record of its own.
import { databases, recordKeys } from '../../../rules/databases.ts';
import { Failure } from '../../../rules/failure.ts';
import { database } from '../../kit/database.ts';
import type { ProjectEditorDraft } from '../state.ts';
import type { ReferenceImageItem, ReferenceMediaItem } from '../tasks/record.ts';

type Item = ReferenceImageItem | ReferenceMediaItem;
/** An item of the small record names its file by its place among those of the large one. */
type Placed<T> = T & { filePlace?: number };

const LIGHT_BYTES = 1024 * 1024;

/** Open for the page's life: a window that closes has no time to open it. */
const projectDraftStore = database<{ drafts: ProjectEditorDraft }>(databases.projectEditors, { keepOpen: true });

const filesOf = ({ images, media }: ProjectEditorDraft): File[] =>
  [...images, ...media].flatMap(({ originalFile }) => (originalFile ? [originalFile] : []));
const wordsKey = ({ owner, projectId }: ProjectEditorDraft) => recordKeys.projectEditorWords(owner, projectId);

/** The files of each draft as they lie in its large record. */
const kept = new Map<string, File[]>();

let leaving = false;
window.addEventListener('pagehide', () => (leaving = true), { capture: true });
window.addEventListener('pageshow', () => (leaving = false));

function withoutFiles<T extends Item>(items: readonly T[], files: readonly File[]): Placed<T>[] {
  return items.map(({ originalFile, ...item }) => {
    const filePlace = originalFile ? files.indexOf(originalFile) : -1;
    return { ...(item as T), ...(filePlace >= 0 && { filePlace }) };
  });
}

function withFiles<T extends Item>(items: readonly Placed<T>[], files: readonly File[]): T[] {
  return items.map(({ filePlace, ...item }) => ({
    ...(item as unknown as T),
    ...(filePlace !== undefined && { originalFile: files[filePlace] }),
  }));
}

export async function writeDraft(draft: ProjectEditorDraft): Promise<void> {
  const files = filesOf(draft);
  const there = kept.get(draft.key) ?? [];
  const heavy = files.reduce((sum, { size }) => sum + size, 0) > LIGHT_BYTES;
  const onlyWords = leaving || (heavy && files.every(file => there.includes(file)));
  const record = onlyWords
    ? { ...draft, key: wordsKey(draft), images: withoutFiles(draft.images, there), media: withoutFiles(draft.media, there) }
    : draft;
  if (!onlyWords) kept.set(draft.key, files);
  try {
    await projectDraftStore.run(['drafts'], 'readwrite', async tx => {
      const written = [tx.put('drafts', record), ...(onlyWords ? [] : [tx.delete('drafts', wordsKey(draft))])];
      // At once: the page may be on its way out.
      tx.raw.commit();
      await Promise.all(written);
    });
  } catch (error) {
    if (!onlyWords) kept.delete(draft.key);
    throw new Failure('项目草稿暂时无法保存，请保留当前窗口后重试', { cause: error });
  }
}

export async function readDraft(owner: string, projectId: string): Promise<ProjectEditorDraft | undefined> {
  try {
    const key = recordKeys.projectEditor(owner, projectId);
    const [whole, words] = await projectDraftStore.run(['drafts'], 'readonly', tx =>
      Promise.all([tx.get('drafts', key), tx.get('drafts', recordKeys.projectEditorWords(owner, projectId))]),
    );
    const files = whole ? filesOf(whole) : [];
    kept.set(key, files);
    const draft = words ? { ...words, key, images: withFiles(words.images, files), media: withFiles(words.media, files) } : whole;
    // A draft is restored only where it belongs.
    return draft?.owner === owner && draft.projectId === projectId ? draft : undefined;
  } catch (error) {
    throw new Failure('项目草稿读取失败', { cause: error });
  }
}
