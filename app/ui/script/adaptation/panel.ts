// Adapts novel episodes: starts, stops and resumes an adaptation, and confirms the finished screenplay.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { changeDraft, remember } from '../../kit/draft-change.ts';
import { mayResubmit } from '../../kit/durable-request.ts';
import { failureText } from '../../kit/request.ts';
import { confirmAdaptationReview, validateAdaptationTemplate } from '../core/adaptation.ts';
import { episodePartition } from '../core/episodes.ts';
import type { AdaptationInput, StudioEpisode } from '../core/types.ts';
import type { StudioContext, StudioTask } from '../studio/contract.ts';
import { type AdaptationRun, adaptEpisode, prepareAdaptation } from './adapt.ts';
import { TemplateChoice } from './template-choice.ts';

export type Adaptation = ReturnType<typeof createStudioAdaptation>;

/**
 * True for an open request, and for a result that was received but not yet applied. Both can be
 * continued without a new request, which is why generateOrResume tests this before it prepares
 * anything.
 */
const isUnfinished = ({ adaptation }: StudioEpisode) =>
  Boolean(adaptation?.request || (adaptation?.result && !adaptation.applied));

/**
 * The returned functions share the four variables below. `running` admits one run at a time,
 * `confirming` covers a review being saved, and `last` outlives its run so the views can still
 * show how it ended.
 */
export function createStudioAdaptation(studio: StudioContext) {
  let templateChoice: TemplateChoice | undefined;
  let running: StudioEpisode | undefined;
  let confirming = false;
  let last: { task: StudioTask; episode: StudioEpisode } | undefined;

  /** The template choice of the open draft. */
  function choice(): TemplateChoice | undefined {
    const draft = studio.draft();
    // Compares the draft object itself. When another draft opens, the next call makes a new choice
    // and drops the old one with its unsaved changes; with no draft, the result is undefined.
    if (templateChoice?.draft !== draft) templateChoice = draft && new TemplateChoice(studio, draft);
    return templateChoice;
  }
  const saving = () => confirming || choice()?.working === 'saving';
  const working = () => confirming || Boolean(choice()?.working);

  // Without `prepare` the run has no input and can only continue what the episode has saved.
  // adaptEpisode then reads the open request or applies the stored result.
  async function run(
    episode: StudioEpisode,
    options: { prepare?(run: AdaptationRun): Promise<AdaptationInput>; resubmit?: boolean } = {},
  ) {
    // There is no wait between this test and setting `running`, so two quick clicks can't start
    // two runs.
    if (running || studio.locked()) return;
    // Held for the whole run, so a failure is noted on the choice that started it even if another
    // draft is open by then.
    const own = choice();
    running = episode;
    own?.say('');
    // The studio's status line still shows a message about the previous step.
    if (options.prepare) studio.status('');
    try {
      const task = await studio.start(async task => {
        last = { task, episode };
        studio.guard();
        const input = await options.prepare?.({ studio, task, episode });
        if (!task.stop) await adaptEpisode({ studio, task, episode }, { input, resubmit: options.resubmit });
      }, 'adaptation');
      if (!task || !episode.adaptation || studio.closed()) return;
      if (episode.adaptation.applied) studio.completeAdaptation(episode);
      else if (task.error) {
        // The mark keeps resumePending from trying this episode again by itself. adaptEpisode
        // removes it when the user starts the next run.
        episode.adaptation.recoveryState = 'error';
        await studio.save();
      }
    } catch (error) {
      own?.say(failureText(error), true);
    } finally {
      running = undefined;
      studio.render();
    }
  }

  // Tests that the draft still holds this very episode object. It is called again after each wait,
  // because the draft or the division into episodes may have changed meanwhile.
  function checkEpisode(own: TemplateChoice, episode: StudioEpisode | undefined): asserts episode {
    own.check();
    if (!episode || !own.draft.episodes.includes(episode) || !episodePartition(episode).ready)
      throw new Failure('当前集已变化，请先完成分集再转换');
  }

  /** Called by the panel's main button. */
  async function generateOrResume(): Promise<void> {
    const own = choice();
    const episode = studio.episode();
    // Saved work is continued with no template check, since its settings are already in the
    // request. This click is the only path that can set `resubmit`.
    if (episode && isUnfinished(episode)) return run(episode, { resubmit: mayResubmit(episode.adaptation) });
    await own?.work('saving', () => {
      checkEpisode(own, episode);
      validateAdaptationTemplate(own.chosen);
      return run(episode, { prepare: started => prepareAdaptation(started, own, () => checkEpisode(own, episode)) });
    });
  }

  async function saveChoice(): Promise<void> {
    const own = choice();
    const episode = studio.episode();
    await own?.work('saving', async () => {
      checkEpisode(own, episode);
      await own.save();
      checkEpisode(own, episode);
    });
  }

  function stop(): void {
    // Marked before the task is stopped, so the save below stores the mark and resumePending
    // leaves the episode alone. The request stays in the record and can be queried later.
    if (running?.adaptation) running.adaptation.recoveryState = 'stopped';
    studio.stopAdaptation();
    studio.save().catch(error => choice()?.say(messageOf(error), true));
  }

  /** Throws when it can't confirm. The view that has the button shows the message. */
  async function confirmReview(episode = studio.episode()): Promise<void> {
    if (working() || studio.locked()) return;
    confirming = true;
    studio.render();
    try {
      studio.guard();
      if (!episode || !studio.draft()?.episodes.includes(episode)) throw new Failure('当前集已变化');
      const undo = episode.adaptation ? [remember(episode.adaptation, 'reviewConfirmed')] : [];
      await changeDraft(
        undo,
        () => confirmAdaptationReview(episode),
        () => studio.save(),
      );
      // Checked again because the save above waited, and the steps below change what the studio
      // shows.
      studio.guard();
      studio.status('');
      studio.showScreenplay(episode);
    } finally {
      confirming = false;
      studio.render();
    }
  }

  async function resumePending(): Promise<void> {
    // Loops over a copy, because the draft's list may change while a run is awaited. Episodes go
    // one after another, and those marked as failed or stopped wait for a click.
    for (const episode of [...(studio.draft()?.episodes ?? [])]) {
      if (!isUnfinished(episode) || episode.adaptation?.recoveryState) continue;
      if (studio.closed() || studio.locked()) return;
      await run(episode);
      // Stopping one episode ends the whole series; otherwise the next pending episode would start
      // right after the stop.
      if (last?.task.stop) return;
    }
  }

  return {
    choice,
    generateOrResume,
    saveChoice,
    stop,
    confirmReview,
    resumePending,
    recover: (episode: StudioEpisode) => run(episode),
    running: () => Boolean(running),
    saving,
    busy: () => working() || Boolean(running),
    /** The latest task, while the open draft still holds its episode. */
    last: () => (last && studio.draft()?.episodes.includes(last.episode) ? last : undefined),
    unsaved: () => working() || Boolean(choice()?.changed()),
    // Forgets the shown task only. A run that is still going clears `running` in its own finally
    // block.
    close() {
      last = undefined;
    },
  };
}
