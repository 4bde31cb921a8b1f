// Continues interrupted work after the page has opened. A run that the user stopped, or that ended in an error, waits for the
// user.
import { ASSET_KINDS } from '../../../../rules/asset-kinds.ts';
import { extractionFailure } from '../../../../rules/script/extraction-failure.ts';
import { changeDraft, remember } from '../../../kit/draft-change.ts';
import { readStudioRequest, StudioRequestError } from '../../../kit/durable-request.ts';
import { assetBatches } from '../../assets/extraction/core.ts';
import { studioSettings } from '../../core/settings.ts';
import type { AssetKind, BatchKind, NovelScriptDraft, StudioEpisode, StudioRunPlan } from '../../core/types.ts';
import type { StudioStep } from '../contract.ts';
import { pendingJob, pendingShots } from '../job-states.ts';
import type { StudioSession } from '../session.ts';
import type { Describe } from './describe.ts';
import { batchOf } from './produce.ts';
import type { Runs } from './runs.ts';

const RECEIPT_MS = 10_000;

interface Work {
  kind: BatchKind;
  assetKind?: AssetKind;
}

/**
 * Plans are resumed in this order, and the first one with an episode decides what lead shows. The
 * entry without a kind finds plans that name no asset kind.
 */
const WORKS: Work[] = [
  { kind: 'assets' },
  ...ASSET_KINDS.map((assetKind): Work => ({ kind: 'assets', assetKind })),
  { kind: 'shots' },
];

function storedPlan({ studioRuns: runs = {} }: NovelScriptDraft, { kind, assetKind }: Work): StudioRunPlan | undefined {
  if (kind === 'shots') return runs.shots;
  // Older versions stored the plan of any asset kind as `assets`.
  const older = runs.assets?.assetKind === assetKind ? runs.assets : undefined;
  // For 'character', the plan under `assets:character` wins, and `assets` is used only if it names
  // the same kind. Without a kind, only a plan in `assets` that names none fits.
  return assetKind ? (runs[`assets:${assetKind}`] ?? older) : older;
}

/** For older drafts, which have no stored plans: derives the plan from the pending requests. */
function derivedPlan(draft: NovelScriptDraft, { kind, assetKind }: Work): StudioRunPlan | undefined {
  const episodeIds = draft.episodes.flatMap(episode => {
    const batch = batchOf(episode, kind, assetKind);
    // Without a kind, batchOf may return a batch that belongs to one kind. Comparing the kinds
    // leaves that batch to its own entry in WORKS, so it isn't resumed twice. For shots, both
    // sides are undefined.
    return batch?.assetKind === assetKind && !batch?.complete && pendingJob(batch) ? [episode.id] : [];
  });
  if (episodeIds.length > 0) return { kind, all: episodeIds.length > 1, episodeIds, assetKind, state: 'running' };
  // Reached only if no split is pending. Takes the first episode with pending descriptions, since
  // a describe plan covers exactly one.
  const described = kind === 'shots' ? draft.episodes.find(episode => pendingShots(episode).length > 0) : undefined;
  return (
    described && {
      kind: 'describe',
      episodeIds: [described.id],
      shotIds: pendingShots(described).map(shot => shot.id),
      state: 'running',
    }
  );
}

function planToResume(draft: NovelScriptDraft, work: Work): StudioRunPlan | undefined {
  const plan = storedPlan(draft, work) ?? derivedPlan(draft, work);
  if (plan?.state !== 'running' || plan.episodeIds.length === 0) return undefined;
  // One deleted episode is enough to drop the whole plan; it isn't resumed for the others.
  if (!plan.episodeIds.every(id => draft.episodes.some(episode => episode.id === id))) return undefined;
  // describe needs the shot ids to know what is left, and it reads only the first episode id. A
  // plan of any other shape is ignored.
  if (plan.kind === 'describe') return work.kind === 'shots' && plan.shotIds && plan.episodeIds.length === 1 ? plan : undefined;
  if (plan.kind !== work.kind) return undefined;
  // Writes the kind into the plan object itself, not into a copy.
  return work.assetKind ? Object.assign(plan, { assetKind: work.assetKind }) : plan;
}

export function createResume(
  session: StudioSession,
  { runs, describe }: { runs: Runs; describe: Describe },
): () => Promise<void> {
  const { host, view } = session;
  // Ids of the failed requests asked about since createResume was called. An id is added before
  // the request goes out, so overlapping or repeated resumes don't ask twice.
  const examined = new Set<string>();

  /** If the page would open on the style step, shows the first work that is resumed instead. */
  function lead(draft: NovelScriptDraft, episode: StudioEpisode | undefined, step: StudioStep, assetKind?: AssetKind): void {
    if (!episode || !session.restorePendingView || view.step !== 'style') return;
    // Cleared at the first use, so later plans of the same resume don't move the view again.
    session.restorePendingView = false;
    Object.assign(view, { step, stylePending: false });
    draft.selected = draft.episodes.indexOf(episode);
    // Replaces the settings with a copy that selects the kind being resumed. An extraction without
    // a kind opens on 'character'.
    if (step === 'assets') draft.studio = { ...studioSettings(draft), extractionKind: assetKind ?? 'character' };
    session.render();
  }

  /** An extraction that was stored as rejected may in fact have timed out. Asks the cloud, and corrects the stored reason. */
  async function refreshFailedReceiptReasons(draft: NovelScriptDraft): Promise<void> {
    const episode = session.episode();
    for (const batch of assetBatches(episode)) {
      for (const [index, job] of batch.jobs.entries()) {
        const failed = job.failedRequest;
        // Compares the object, so a retry that fails anew doesn't count as the same failure. It is
        // called again after the wait, when the job may have changed.
        const stillFailed = () => job.failedRequest === failed && !job.request && !job.result;
        if (!failed || !stillFailed() || job.failure?.code !== 'upstream_rejected' || examined.has(failed.requestId)) continue;
        examined.add(failed.requestId);
        const reading = readStudioRequest({ request: host.request, requestId: failed.requestId, timeoutMs: RECEIPT_MS });
        // A refusal becomes an ordinary value here. A successful answer takes the same path and is
        // filtered out by the instanceof test below.
        const error: unknown = await reading.catch(refusal => refusal);
        if (!(error instanceof StudioRequestError) || error.requestState !== 'failed' || error.code !== 'upstream_timeout')
          continue;
        // While the query ran, the user may have opened another draft or episode, replaced the
        // batch or retried the job. Writing the old reason then would change the wrong state.
        if (!session.holds(draft, episode) || !assetBatches(episode).includes(batch) || !stillFailed()) continue;
        const { code, message } = extractionFailure(error, { index, total: batch.jobs.length }, failed);
        await changeDraft(
          [remember(job, 'failure')],
          () => Object.assign(job, { failure: { code, message } }),
          () => host.save(),
        );
        session.refreshActivity();
      }
    }
  }

  return async () => {
    const draft = session.draft();
    if (!draft || session.closed || host.locked()) return;
    // Finds the first episode with an adaptation that is still requested, or finished but not
    // applied. Records with a recoveryState are passed over.
    const adapting = draft.episodes.find(({ adaptation: record }) => {
      return record && !record.recoveryState && (record.request || (record.result && !record.applied));
    });
    lead(draft, adapting, 'script');
    await session.plugins.adaptation.resumePending();
    // Resuming the adaptations can take a while, so the draft and the lock are checked again
    // before more work starts.
    if (!session.holds(draft) || host.locked()) return;

    // If this fails, the stored reason is good enough.
    refreshFailedReceiptReasons(draft).catch(() => {});
    for (const work of WORKS) {
      const plan = planToResume(draft, work);
      if (!plan) continue;
      lead(
        draft,
        draft.episodes.find(episode => episode.id === plan.episodeIds[0]),
        work.kind,
        work.assetKind,
      );
      // Not awaited, so the loop goes on to the next kind of work at once, and one long extraction
      // doesn't hold up looking for the other plans.
      session.attempt(() => (plan.kind === 'describe' ? describe({ plan }) : runs.run({ plan })));
    }
  };
}
