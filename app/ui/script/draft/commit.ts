// Writes a draft in one transaction. Compares the stored revision first, so that two windows can't overwrite each other's
// changes.
import { databases } from '../../../rules/databases.ts';
import { database } from '../../kit/database.ts';
import type { NovelScriptDraft, StudioEpisode } from '../core/types.ts';

/** Older drafts may lack any field. */
export type StoredDraft = Partial<NovelScriptDraft>;

export interface DraftRow {
  value: StoredDraft;
  /** Only for the current draft. */
  revision?: number;
  legacyRaw?: string | null;
  /** Only for a restore point. */
  at?: number;
}

/** The part of a draft that changes while the user types. */
interface EpisodeChange {
  episode: Pick<StudioEpisode, 'id' | 'title' | 'script' | 'adaptation'>;
  selected: number;
}

export interface Commit {
  key: string;
  /** The revision on which this change is based. */
  revision: number;
  legacyRaw: string | null;
  change: { value: StoredDraft } | EpisodeChange;
  restorePoint?: { key: string; row: DraftRow };
}

export type CommitOutcome = 'saved' | 'conflict' | 'failed';

/** Paid requests are sent right after a save, so a save may succeed only when it is really on the disk. */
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
