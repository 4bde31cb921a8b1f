import { studioPending } from '../core/batches.ts';
import { bindSharedAssets, validateSharedAssets } from '../core/catalog.ts';
import type { NovelScriptDraft, OutlineBatch, OutlineJob, StudioEpisode } from '../core/types.ts';

export const emptyDraft = (): NovelScriptDraft => ({
  id: crypto.randomUUID(),
  name: '',
  source: '',
  mode: 'script',
  count: 1,
  seconds: 120,
  chunk: 5000,
  splitMode: 'length',
  instructions: '',
  outlineInstructions: '',
  bible: '',
  outline: '',
  episodes: [],
  selected: 0,
});

/** The draft after its script is cleared. Only its settings and the earlier texts stay. */
export function clearedDraft(draft: NovelScriptDraft): NovelScriptDraft {
  const { mode, count, seconds, chunk, splitMode, instructions, outlineInstructions } = draft;
  const { studio, archives = [], outlineVersions = [], outlineBatchArchives = [] } = draft;
  return {
    ...emptyDraft(),
    ...{ mode, count, seconds, chunk, splitMode, instructions, outlineInstructions },
    ...structuredClone({ ...(studio && { studio }), archives, outlineVersions, outlineBatchArchives }),
    inputKind: 'novel',
  };
}

/** Connects the episodes to the project's asset catalog. Throws if the catalog or an episode's link to it is invalid. */
export function bindDraft(draft: NovelScriptDraft): NovelScriptDraft {
  bindSharedAssets(draft);
  validateSharedAssets(draft);
  return draft;
}

export const outlineJobs = (batch: OutlineBatch | undefined): OutlineJob[] => batch?.levels.flat() ?? [];

/** Whether the draft has a request whose answer hasn't been processed yet. */
export const hasPending = (draft: NovelScriptDraft): boolean =>
  Boolean(draft.outlinePending) ||
  draft.episodes.some(episode => episode.pending) ||
  outlineJobs(draft.outlineBatch).some(job => job.pending) ||
  studioPending(draft);

export const episodeText = ({ title, script }: Pick<StudioEpisode, 'title' | 'script'>): string => `# ${title}\n\n${script}`;

/** The earlier texts that a draft keeps: episodes first, then parts of outlines, then whole outlines. */
export function historyEntries(draft: NovelScriptDraft): { name: string; text: string }[] {
  const outlines = [draft.outline ? [draft.outline] : [], (draft.outlineVersions ?? []).map(version => version.text)].flat();
  const jobs = [draft.outlineBatch, ...(draft.outlineBatchArchives ?? [])].flatMap(outlineJobs).filter(job => job.content);
  const archived = (draft.archives ?? []).flatMap(archive => archive.episodes).filter(episode => episode.script);
  const versions = draft.episodes.flatMap(episode => episode.versions ?? []);
  return [
    ...outlines.map(text => ({ name: '历史大纲', text })),
    ...jobs.map(job => ({ name: '历史过程稿', text: job.content })),
    ...[...archived, ...versions].map(episode => ({ name: episode.title, text: episodeText(episode) })),
  ].reverse();
}
