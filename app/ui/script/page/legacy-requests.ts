// Earlier requests whose results haven't been applied to the draft yet, most of them from older versions of the page. They are
// never sent again: the page only asks for their results.
import { Failure } from '../../../rules/failure.ts';
import { isFilled } from '../../../rules/text.ts';
import { type Answer, isRequestMissing, readStudioRequest } from '../../kit/durable-request.ts';
import { validateAdaptation } from '../core/adaptation.ts';
import type { NovelScriptDraft, OutlineJob, StudioEpisode } from '../core/types.ts';
import { outlineJobs } from '../draft/draft.ts';
import type { StudioContext, StudioController } from '../studio/contract.ts';
import type { ScriptPage } from './page.ts';

/**
 * The key tells who handles the answer: jobs with an episode are recovered by the studio, and
 * those with a holder keep their pending request in that object. An outline has neither, because
 * its request is in the draft itself. The "in" checks below depend on this, so a new kind of job
 * needs the right key.
 */
export type LegacyJob = { name: string } & (
  | { type: 'adaptation' | 'episodes'; episode: StudioEpisode }
  | { type: 'adapt'; holder: StudioEpisode }
  | { type: 'part'; holder: OutlineJob }
  | { type: 'outline' }
);

/**
 * An episode can be listed several times, once for each kind of open request. The jobs point to
 * the objects in the draft and not to copies, so an answer can be written straight into them.
 * Parts are numbered after filtering: if only the third one is pending, its name ends in 1.
 */
export function legacyJobs({ episodes, outlinePending, outlineBatch }: NovelScriptDraft): LegacyJob[] {
  return [
    ...episodes
      .filter(({ adaptation }) => adaptation?.request || (adaptation?.result && !adaptation.applied))
      .map((episode): LegacyJob => ({ type: 'adaptation', name: `${episode.title} · 网文转剧本`, episode })),
    ...episodes
      .filter(({ episodeSplit }) => episodeSplit?.request || episodeSplit?.result)
      .map((episode): LegacyJob => ({ type: 'episodes', name: `${episode.title} · 历史分集`, episode })),
    ...episodes.filter(episode => episode.pending).map((holder): LegacyJob => ({ type: 'adapt', name: holder.title, holder })),
    ...(outlinePending ? [{ type: 'outline', name: '历史大纲' } as const] : []),
    ...outlineJobs(outlineBatch)
      .filter(job => job.pending)
      .map((holder, index): LegacyJob => ({ type: 'part', name: `历史过程稿 ${index + 1}`, holder })),
  ];
}

/**
 * Throws before anything is written, so an unusable answer leaves both the draft and its pending
 * request as they were.
 */
function outlineOf({ content }: Answer): string {
  if (!isFilled(content, 30_000)) throw new Failure('历史结果不完整');
  return content;
}

/** Stores the answer. The episode text or the whole outline that was there before is kept as an older version. */
function takeAnswer(draft: NovelScriptDraft, job: LegacyJob, answer: Answer): void {
  const at = Date.now();
  if (job.type === 'adapt') {
    // Validated first, so a bad answer can't leave the episode half changed.
    const result = validateAdaptation(answer);
    const { title, script, versions = [] } = job.holder;
    // The versions come last and so win over the result. An episode without a script adds no empty
    // version to them.
    Object.assign(job.holder, result, { versions: script ? [...versions, { at, title, script }] : versions });
  } else if (job.type === 'part') job.holder.content = outlineOf(answer);
  else {
    const outline = outlineOf(answer);
    // Must come before the next assignment, which overwrites the old outline.
    if (draft.outline) (draft.outlineVersions ??= []).push({ at, text: draft.outline });
    draft.outline = outline;
  }
  // Removed only once the answer is stored. Without the pending request, legacyJobs no longer
  // lists the job.
  if ('holder' in job) delete job.holder.pending;
  else delete draft.outlinePending;
}

export async function recoverLegacy(page: ScriptPage, studio: StudioContext & StudioController, job: LegacyJob): Promise<void> {
  if (page.busy) return;
  // The studio has its own recovery for these two kinds, so the steps below are only for the other
  // three.
  if ('episode' in job) {
    await page.attempt(() =>
      job.type === 'adaptation' ? studio.recoverAdaptation(job.episode) : studio.recoverEpisode(job.episode),
    );
    return page.render();
  }
  await page.exclusive(async () => {
    const { draft } = page.guard();
    await page.flush();
    // Read after the flush and not taken from the list, so a request that has disappeared in the
    // meantime is noticed.
    const pending = 'holder' in job ? job.holder.pending : draft.outlinePending;
    if (!pending) throw new Failure('原请求已变化');
    const answer = await readStudioRequest({ request: studio.request, requestId: pending.requestId, legacy: true }).catch(
      error => {
        throw isRequestMissing(error) ? new Failure('尚未查到历史请求，或服务器尚未支持历史只读查询；请保留原编号。') : error;
      },
    );
    // The query may have taken a while, so the guard is asked again before the answer goes into
    // the draft taken above.
    page.guard();
    takeAnswer(draft, job, answer);
    await page.save();
    page.status('历史结果已取回，没有提交新的生成。');
  });
}
