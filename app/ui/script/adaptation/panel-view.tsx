// The views for adapting novels into screenplays: `AdaptationView` is for the current episode, `AdaptationOverview` for the
// adaptation that was started last.
import './adaptation.css';
import type { ComponentChildren, VNode } from 'preact';
import { useState } from 'preact/hooks';
import { messageOf } from '../../../rules/failure.ts';
import { Button } from '../../kit/design/button.tsx';
import { mayResubmit, RESUBMIT_LABEL } from '../../kit/durable-request.ts';
import { Fold } from '../assets/parts.tsx';
import { directStoryboard, isTooLongToAdapt, needsAdaptation, needsScriptReview } from '../core/adaptation.ts';
import { episodePartition } from '../core/episodes.ts';
import type { StudioEpisode } from '../core/types.ts';
import { ActivityBox } from '../page/activity-box.tsx';
import { hasText } from '../page/episode-tools.ts';
import type { Activity, StudioContext } from '../studio/contract.ts';
import type { Adaptation } from './panel.ts';
import { TemplateArea } from './template-area.tsx';

interface Props {
  studio: StudioContext;
  adaptation: Adaptation;
}

/**
 * Also narrows the type: a missing episode gives false, so callers may use the episode after this
 * test without checking it again.
 */
export const isAdaptable = (episode: StudioEpisode | undefined): episode is StudioEpisode =>
  episode?.inputKind === 'novel' && !directStoryboard(episode) && episodePartition(episode).ready;

/**
 * The order of the tests decides the label. Running comes before saving, because a new run is
 * started inside work('saving', …). A request that may be sent again comes before the plain query,
 * since such a record can still hold its open request.
 */
function runLabel(adaptation: Adaptation, { adaptation: record }: StudioEpisode): string {
  if (adaptation.running()) return '正在处理本集剧本…';
  if (adaptation.saving()) return '正在保存…';
  if (mayResubmit(record)) return RESUBMIT_LABEL;
  if (record?.request) return '查询本集改编结果';
  return record?.result ? '打开待审阅剧本' : '生成本集剧本';
}

/**
 * Picks the status box's content. A live task wins over what the episode's record says, and an
 * episode that waits for review gets no box because the Review row takes its place.
 */
function activityOf(adaptation: Adaptation, episode: StudioEpisode): Activity | undefined {
  if (needsScriptReview(episode)) return undefined;
  const last = adaptation.last();
  // A failed or stopped task is shown with its own episode only. An active task is shown on
  // whichever episode is open, since one run at a time is allowed.
  const endedBadly = last?.episode === episode && (last.task.state === 'error' || last.task.state === 'stopped');
  if (last && (last.task.active || endedBadly)) return last.task;
  const record = episode.adaptation;
  const waiting = record?.recoveryState === 'stopped' ? '已停止等待，原请求保留，可继续查询' : '原请求已保存，查询不会重新生成';
  // A record that is neither applied nor has an open request gives no text, and so no box. With an
  // open request, the stored recoveryState selects the wording, so a stop is still explained when
  // its task is gone.
  const text = record?.applied ? '本集剧本已确认，可进入分镜' : record?.request && waiting;
  return text ? { active: false, state: 'idle', label: '', badge: '', text, error: false } : undefined;
}

function Review({ studio, adaptation, episode }: Props & { episode: StudioEpisode }): VNode {
  const [failure, setFailure] = useState('');
  // confirmReview is async, so even its early checks arrive here as a rejection. This is the one
  // place that shows why a confirmation failed.
  const confirm = () => adaptation.confirmReview(episode).catch(error => setFailure(messageOf(error)));
  return (
    <div class="row">
      <h3>审阅本集剧本</h3>
      <p class={failure ? 'hint is-error' : 'hint'} role="status">
        {failure || '在下方修改剧本，确认后选择分镜提示词。'}
      </p>
      <Button kind="primary" class="end" disabled={adaptation.busy() || studio.locked() || !hasText(episode)} onClick={confirm}>
        确认本集剧本
      </Button>
    </div>
  );
}

export function AdaptationView({ studio, adaptation, modelField }: Props & { modelField: ComponentChildren }): VNode | null {
  const episode = studio.episode();
  const choice = adaptation.choice();
  if (!choice || !isAdaptable(episode)) return null;
  const disabled = studio.locked() || adaptation.busy();
  const activity = activityOf(adaptation, episode);
  // Decides where the stop button goes. While the episode still needs adapting, it sits in the
  // template area beside the start button; otherwise the activity box carries it, so it is never
  // drawn twice.
  const raw = needsAdaptation(episode);
  const { note } = choice;
  const stop = adaptation.running() && (
    <Button id="adaptationStop" onClick={adaptation.stop}>
      停止等待
    </Button>
  );
  // The template area is keyed by the draft and the review by the episode. Changing either one
  // mounts a fresh component, so an open list or an old failure message doesn't carry over.
  return (
    <section class="adaptation" aria-label="网文转剧本">
      {raw && (
        <TemplateArea
          key={choice.draft.id}
          choice={choice}
          disabled={disabled}
          onSave={adaptation.saveChoice}
          modelField={modelField}
        >
          {stop}
          <Button
            id="adaptationRun"
            kind={isTooLongToAdapt(episode) ? undefined : 'primary'}
            disabled={disabled || !episode.episodeConfirmed || !hasText(episode)}
            onClick={adaptation.generateOrResume}
          >
            {runLabel(adaptation, episode)}
          </Button>
        </TemplateArea>
      )}
      <p id="adaptationNote" class={note.error ? 'hint is-error' : 'hint'} role="status" hidden={!note.text}>
        {note.text}
      </p>
      {activity && (
        <ActivityBox id="adaptationStatus" task={activity}>
          {!raw && stop}
        </ActivityBox>
      )}
      {needsScriptReview(episode) && <Review key={episode.id} studio={studio} adaptation={adaptation} episode={episode} />}
      {episode.adaptation?.applied && (
        <Fold title="查看本集网文原文">
          <pre>{episode.adaptation.source}</pre>
        </Fold>
      )}
    </section>
  );
}

/** Follows the latest adaptation until its screenplay is confirmed. */
export function AdaptationOverview({ studio, adaptation }: Props): VNode | null {
  const last = adaptation.last();
  if (!last) return null;
  const { task, episode } = last;
  const applied = Boolean(episode.adaptation?.applied);
  const awaitsReview = needsScriptReview(episode);
  // A finished adaptation leaves the overview once it is applied and reviewed. Failed and stopped
  // runs stay, because their screenplay was not applied.
  if (!task.active && applied && !awaitsReview) return null;
  const told = task.error ? `${episode.title} · ${task.text}` : task.text;
  // The review reminder replaces the task's text only after the task has ended, so progress stays
  // visible until then. The overview can show on another episode's page, hence the title in front
  // of errors and the reminder.
  const text = !task.active && awaitsReview ? `${episode.title} · 剧本已保存，请审阅确认后再制作分镜。` : told;
  // An episode has a screenplay to show only after its result is applied. Before that, the button
  // opens the episode itself.
  const open = () => studio.attempt(() => (applied ? studio.showScreenplay(episode) : studio.openEpisode(episode)));
  return (
    <ActivityBox id="adaptationOverview" task={{ ...task, text }}>
      {task.active && (
        <Button kind="quiet" size="s" disabled={task.stop} onClick={adaptation.stop}>
          停止等待
        </Button>
      )}
      <Button size="s" onClick={open}>
        {task.active ? '查看生成中的剧集' : awaitsReview ? '查看并审阅剧本' : '查看本集改编'}
      </Button>
    </ActivityBox>
  );
}
