// Older versions let a model divide a text into episodes. The answers to those requests are still read and applied, but no new
// request is sent.
import { Failure } from '../../../../rules/failure.ts';
import { isFilled, isText, joins } from '../../../../rules/text.ts';
import { changeDraft, remember } from '../../../kit/draft-change.ts';
import { readStudioRequest } from '../../../kit/durable-request.ts';
import { assertEpisodeReplaceable, replaceEpisodeParts } from '../../core/episode-split.ts';
import type { EpisodePart, StudioEpisode } from '../../core/types.ts';
import type { Completion } from '../completion.ts';
import type { StudioTask } from '../contract.ts';
import type { Navigation } from '../navigation.ts';
import { draftName } from '../runner/runs.ts';
import { startTask } from '../runner/tasks.ts';
import type { StudioSession } from '../session.ts';

/**
 * Anything but an array counts as an empty list. The length test is needed because `every` passes
 * on an empty list. The scripts must also join up to `source` in their given order, so an answer
 * that leaves text out throws here, before the draft is touched.
 */
function partsOf(episodes: unknown, source: string): EpisodePart[] {
  const parts: EpisodePart[] = Array.isArray(episodes) ? episodes : [];
  const whole = parts.length > 0 && parts.every(part => isText(part?.title, 80) && isFilled(part.script));
  if (
    !whole ||
    !joins(
      parts.map(part => part.script),
      source,
    )
  )
    throw new Failure('AI 分集结果未完整覆盖原文，原请求保留');
  return parts;
}

/**
 * Works in two saved steps: the answer is first stored in the split, then applied to the draft. If
 * the second step fails or is stopped, a later run finds `result` and skips the query.
 */
export function recoverEpisode(
  session: StudioSession,
  { navigation, completion }: { navigation: Navigation; completion: Completion },
  episode: StudioEpisode,
): Promise<unknown> {
  const { host } = session;
  const save = () => host.save();

  async function recover(task: StudioTask): Promise<void> {
    const draft = session.openDraft();
    const split = episode.episodeSplit;
    assertEpisodeReplaceable(episode);
    // Either one is enough to go on: a request can still be asked for its answer, and a stored
    // result can be applied directly.
    if (!split?.request && !split?.result) throw new Failure('没有可恢复的历史分集请求');
    task.message('正在查询历史分集原请求…');
    if (split.request && !split.result) {
      const { requestId } = split.request;
      const answer = await readStudioRequest({ request: host.request, requestId, legacy: true, signal: task.aborter.signal });
      host.guard();
      const episodes = partsOf(answer.episodes, split.source);
      // The result goes in and the request goes out in one change, so a saved split doesn't hold
      // both. The request's id moves to the split itself.
      const store = () => {
        Object.assign(split, { requestId, result: { episodes } });
        delete split.request;
      };
      await changeDraft([remember(split)], store, save);
    }
    // A stop at this point keeps the stored answer but leaves the episodes as they are.
    if (task.stop) return;
    // The parts were cut from `split.source`. Applying them to an edited script would overwrite
    // the edits with the old text.
    if (episode.script !== split.source) throw new Failure('原文已变化，AI 分集结果已保留；恢复原文后可继续应用');
    const replace = () => replaceEpisodeParts(draft, episode, split.result?.episodes ?? []);
    const made = await changeDraft([remember(draft, 'episodes', 'selected')], replace, save);
    task.message(`历史分集已恢复，共 ${made.length} 集；选择一集后即可切分镜头。`);
    // With no episode made, `made[0]` is undefined and the click does nothing.
    const go = () => made[0] && navigation.openCompleted('script', made[0]);
    completion.notify({ kind: 'episodes', detail: `${draftName(draft)} · ${made.length} 集`, go });
  }

  return startTask(session, recover, 'episodes');
}
