// The one transaction in which a draft is written. It compares the stored revision first, so two windows can never both build
// on the same one.
import { databases } from '../../../rules/databases.ts';
import { database } from '../../kit/database.ts';
import type { NovelScriptDraft, StudioEpisode } from '../core/types.ts';

/** Older drafts may lack any field. */
export type StoredDraft = Partial<NovelScriptDraft>;

export interface DraftRow {
  value: StoredDraft;
  /** Of the current draft. */
  revision?: number;
  legacyRaw?: string | null;
  /** Of a restore point. */
  at?: number;
}

/** What typing changes. */
interface EpisodeChange {
  episode: Pick<StudioEpisode, 'id' | 'title' | 'script' | 'adaptation'>;
  selected: number;
}

export interface Commit {
  key: string;
  /** The revision that this one builds on. */
  revision: number;
  legacyRaw: string | null;
  change: { value: StoredDraft } | EpisodeChange;
  restorePoint?: { key: string; row: DraftRow };
}

export type CommitOutcome = 'saved' | 'conflict' | 'failed';

/** A request is paid for right after its save, so a save counts only when it is on the disk. */
export const openDrafts = () => database<{ drafts: DraftRow }>(databases.novelDrafts, { keepOpen: true, durable: true });
export type Drafts = ReturnType<typeof openDrafts>;

export const withEpisode = (draft: StoredDraft, { episode, selected }: EpisodeChange): StoredDraft => ({
  ...draft,
  selected,
  episodes: draft.episodes?.map(other => (other.id === episode.id ? { ...other, ...episode } : other)),
});

export function commitDraft(drafts: Drafts, { key, revision, legacyRaw, change, restorePoint }: Commit): Promise<CommitOutcome> {
  const written = drafts.run<CommitOutcome>(['drafts'], 'readwrite', async tx => {
    const row = await tx.get('drafts', key);
    if ((row?.revision ?? 0) !== revision) return 'conflict';
    if (restorePoint) await tx.put('drafts', restorePoint.row, restorePoint.key);
    const value = 'value' in change ? change.value : withEpisode(row?.value ?? {}, change);
    await tx.put('drafts', { revision: revision + 1, legacyRaw, value }, key);
    return 'saved';
  });
  return written.catch(() => 'failed');
}
