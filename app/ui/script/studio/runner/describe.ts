// Lets a model write the descriptions of single shots, three at the same time.
import { Failure } from '../../../../rules/failure.ts';
import { studioPromptText, studioShotDescription } from '../../../../rules/prompt-display.ts';
import { isFilled } from '../../../../rules/text.ts';
import { changeDraft, remember } from '../../../kit/draft-change.ts';
import type { Answer } from '../../../kit/durable-request.ts';
import { siteConfirm } from '../../../kit/site-dialogs.tsx';
import { studioStale } from '../../core/batches.ts';
import { studioEpisodeSceneContexts, studioShotContinuityContext } from '../../core/scene-context.ts';
import { validateSegmentPrompt } from '../../core/segments.ts';
import { SHOT_TEXT_LIMIT } from '../../core/shot-fields.ts';
import type { NovelScriptDraft, StudioEpisode, StudioRunPlan, StudioShot } from '../../core/types.ts';
import type { Completion } from '../completion.ts';
import type { StudioTask } from '../contract.ts';
import { pendingShots } from '../job-states.ts';
import type { Navigation } from '../navigation.ts';
import type { StudioSession } from '../session.ts';
import { call, userMustRetry } from './call.ts';
import { storyboardSettings } from './jobs.ts';
import { draftName } from './runs.ts';
import { checkpoint, startTask } from './tasks.ts';
import { STUDIO_DESCRIPTION_CONCURRENCY, studioWorkQueue } from './work-queue.ts';

const LABEL = 'Davedu创作 · 分镜描述';

interface DescribeOptions {
  /** Describes only this shot. Without it, every shot that needs a description. */
  shot?: StudioShot;
  plan?: StudioRunPlan;
  /** True if the user has pressed the shot's "沿用原编号提交". */
  resubmit?: boolean;
}

export type Describe = (options?: DescribeOptions) => Promise<void>;

/**
 * Checks an answer before it is stored; throwing refuses it. A prompt that isFilled turns down
 * becomes an empty text, which ends in the Failure below unless validateSegmentPrompt throws
 * first.
 */
function acceptDescription({ prompt }: Answer): string {
  const text = isFilled(prompt, SHOT_TEXT_LIMIT) ? studioPromptText(prompt) : '';
  validateSegmentPrompt(text);
  if (!text.trim()) throw new Failure('分镜描述不完整，请查询原请求');
  return text;
}

function targetsOf(episode: StudioEpisode, { shot, plan }: DescribeOptions): StudioShot[] {
  const shots = episode.shots ?? [];
  if (plan) {
    // Finished shots have left plan.shotIds, so a resumed run gets just the rest. Ids that the
    // episode no longer has are ignored, and the order is that of the episode, not of the plan.
    const planned = new Set(plan.shotIds);
    return shots.filter(each => planned.has(each.id));
  }
  // Compares objects, not ids. If the shot object is no longer in the episode, the list is empty
  // and nothing is sent.
  if (shot) return shots.filter(each => each === shot);
  const manual = episode.shotBatch?.method === 'manual';
  // A shot with a pending request is included even if it has a description, because its answer
  // must still be fetched. In a manual split, a shot with text also counts until a generated
  // description has been stored with its instructions.
  return shots.filter(each => each.request || !studioShotDescription(each, episode) || (manual && !each.generatedInstructions));
}

/**
 * Returns true if new descriptions may replace the old ones. For one chosen shot, asks the user if the shot already has a
 * description. For several shots, asks if one of them has a description that the user wrote or imported.
 */
async function mayReplace(episode: StudioEpisode, targets: StudioShot[], { shot, plan }: DescribeOptions): Promise<boolean> {
  // describeShots writes its plan only after this question has been passed, so a resumed run
  // doesn't ask again.
  if (plan) return true;
  if (shot)
    return Boolean(shot.request) || !studioShotDescription(shot, episode) || siteConfirm('生成新的分镜描述并替换当前内容？');
  // Shots with a pending request don't trigger the question. With five targets, of which one is
  // pending, three are empty and one was edited, the single edited shot opens the dialog, but its
  // title names all five.
  const replaced = targets.filter(each => !each.request && studioShotDescription(each, episode));
  if (!replaced.length) return true;
  return siteConfirm({
    variant: 'notice',
    title: `生成 ${targets.length} 镜描述？`,
    description: replaced.some(each => each.edited)
      ? '待生成镜头中包含手动编辑的内容，生成结果会替换对应描述。剧本原文保持。'
      : '待生成镜头中包含导入的描述，生成结果会替换对应描述。剧本原文保持。',
    confirmText: '生成描述',
  });
}

export function createDescribe(
  session: StudioSession,
  { navigation, completion }: { navigation: Navigation; completion: Completion },
): Describe {
  const { host } = session;

  /**
   * Requests descriptions for the targets. Returns true when every target has one. A resumed run doesn't repeat failed requests:
   * only the user may do that.
   */
  async function describeShots(
    task: StudioTask,
    draft: NovelScriptDraft,
    episode: StudioEpisode,
    options: DescribeOptions,
  ): Promise<boolean> {
    // A function, not a value: the user can change the script or settings while requests run, and
    // describeShot checks again before each new request.
    const stale = () => studioStale(episode.shotBatch, episode, draft);
    // Pending requests let a stale episode through so that their answers can be fetched. New
    // requests are still refused in describeShot.
    if (stale() && pendingShots(episode).length === 0) throw new Failure('剧本或制作设置已变化，请先重新拆分镜头');
    const targets = targetsOf(episode, options);
    if (targets.length === 0) {
      task.message('本集分镜描述已全部完成，无需重复生成。');
      return false;
    }
    if (!(await mayReplace(episode, targets, options))) return false;
    // Must come before the first request and lists every target. describeShot removes an id when
    // its description is stored, so the ids left in the plan are the work left to do.
    const plan = await checkpoint(session, task, {
      kind: 'describe',
      episodeIds: [episode.id],
      shotIds: targets.map(shot => shot.id),
    });
    // Built once, so all new requests of this run carry the same instructions, style and known
    // assets, whichever shot finishes first.
    const settings = storyboardSettings(draft, episode);
    const scenes = studioEpisodeSceneContexts(episode);
    // Fixed before the work starts, so a request that fails during this run isn't in it. A shot
    // with a pending request is left out too, since that request can still give an answer.
    const failed = new Set(options.plan ? targets.filter(shot => shot.failedRequest && !shot.request) : []);
    let done = 0;

    async function describeShot(shot: StudioShot): Promise<void> {
      // Skipped without an error for now, so that the other shots get their descriptions first.
      // The failure is reported after the queue has ended.
      if (failed.has(shot)) return;
      if (!shot.request && stale()) throw new Failure('请先按当前剧本与设置重新拆分');
      // Applies to new requests only. A shot whose request already exists goes on to call,
      // whatever its length.
      if (!shot.request && shot.text.length > SHOT_TEXT_LIMIT) {
        throw new Failure('本镜超过 AI 描述接口的 12000 字上限，请调整切分标记；手动编辑和导出不受此限制');
      }
      const continuityContext = studioShotContinuityContext(episode, shot, scenes);
      const prompt = await call(host, task, {
        holder: shot,
        input: {
          action: 'analyze',
          text: shot.text,
          promptPolicyVersion: 1,
          ...settings,
          ...(continuityContext && { continuityContext }),
        },
        resubmit: options.resubmit,
        accept: acceptDescription,
      });
      // The instructions must be read before the request is deleted. Text, request and plan change
      // in one step with one save, so a stored plan never lists a shot as open whose description
      // was stored with it.
      const store = () => {
        Object.assign(shot, { prompt, generatedInstructions: shot.request?.instructions });
        delete shot.fields;
        delete shot.request;
        plan.shotIds = plan.shotIds?.filter(id => id !== shot.id);
      };
      await changeDraft([remember(shot), remember(plan, 'shotIds')], store, () => host.save());
      // Counts after the save, so the progress shows stored descriptions, not just received ones.
      task.progress(LABEL, ++done, targets.length);
      // Once the task is halting or stopping, its message is left alone.
      if (!task.halt && !task.stop) task.message(`正在并行生成分镜描述 · 已完成 ${done} / ${targets.length} 镜`);
    }

    task.progress(LABEL, 0, targets.length);
    task.message(`正在并行生成分镜描述 · 最多 ${STUDIO_DESCRIPTION_CONCURRENCY} 镜`);
    await studioWorkQueue(targets, task, describeShot);
    // Comes before the check for failed shots: a stopped run ends quietly and doesn't ask the user
    // to retry.
    if (task.stop) return false;
    // Throws for the first failed shot, if there is one. An empty set falls through to the success
    // message.
    for (const shot of failed) throw userMustRetry(shot);
    task.message('分镜描述已保存，请核对镜头、表演和对白。');
    return true;
  }

  return async (options = {}) => {
    const draft = session.openDraft();
    const { plan } = options;
    // Chosen before the task starts, so opening another episode during the run doesn't change
    // which one is described.
    const episode = plan ? draft.episodes.find(each => each.id === plan.episodeIds[0]) : session.episode();
    let completed = false;
    const work = async (task: StudioTask) => {
      task.plan = plan;
      if (!episode?.shots?.length) throw new Failure('请先生成分镜');
      completed = await describeShots(task, draft, episode, options);
    };
    const task = await startTask(session, work, 'shots');
    // A run that was declined, stopped, failed or had nothing to do leaves completed false or an
    // error on the task, and sends no notice.
    if (!episode || !completed || task?.error) return;
    completion.notify({
      kind: 'describe',
      detail: `${draftName(draft)} · ${episode.title}`,
      go: () => navigation.openCompleted('shots', episode),
    });
  };
}
