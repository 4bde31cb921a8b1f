// Retries a failed task of a running batch once, with the backup model. The retry is noted in the control record before its task
// is queued, so that a later pass, another page or a reload doesn't make a second one.
import { Failure, messageOf } from '../../../../rules/failure.ts';
import type { VideoServiceModel } from '../../../kit/contracts/video.ts';
import { signedInName } from '../../account/state.ts';
import { validateTaskMedia } from '../../models/checks.ts';
import { currentGenerationProjectId } from '../../project.ts';
import { prepareAutomationTask } from '../../submit/batch/references.ts';
import { enqueueTasks } from '../../submit/queue.ts';
import { batchIdOf } from '../../tasks/batch-references.ts';
import { makeGenerationTask, type VideoTaskRecord } from '../../tasks/record.ts';
import { taskList } from '../../tasks/state.ts';
import { batchFallbackCost, batchFallbackOptions } from '../records/attempts.ts';
import { type BatchControl, type FallbackAttempt, replaceShotTask } from '../records/batch.ts';
import { attemptsOf } from '../records/page-tasks.ts';
import { changeControl } from '../records/store.ts';
import type { BatchRun } from './run.ts';
import { canAfford } from './start.ts';

function makeFallbackTask(
  failed: VideoTaskRecord,
  control: BatchControl,
  catalog: readonly VideoServiceModel[],
): VideoTaskRecord {
  const model = catalog.find(({ id }) => id === control.fallbackModel);
  const options = batchFallbackOptions(failed, model, control.fallbackResolution);
  validateTaskMedia(options.model, failed.images, failed.media, options.video_aspect_ratio);
  if (model && !canAfford(batchFallbackCost(model, options))) throw new Failure('余额不足，备用重试未提交');
  const { prompt, fixedPrompt = '', requestPrompt, styleRef, images, media, automationReferences, projectId, localId } = failed;
  const task = makeGenerationTask({
    ...{ prompt, fixedPrompt, requestPrompt, styleRef, images, media, automationReferences, projectId, options },
    taskNo: taskList.takeTaskNo(),
    versionGroupId: failed.versionGroupId || localId,
    sourceTaskId: localId,
  });
  if (task.automationReferences) task.automationReferences.fallbackOf = localId;
  prepareAutomationTask(task);
  return task;
}

function tryBackupModel(run: BatchRun, failed: VideoTaskRecord, control: BatchControl): void {
  const { session, gate } = run;
  const batchId = batchIdOf(failed);
  const shown = session.current?.id === batchId ? session.current : undefined;
  const record = (attempt: FallbackAttempt) =>
    changeControl(signedInName(), batchId, { fallbackAttempts: { [failed.localId]: attempt } });
  let taskId: string | undefined;
  try {
    const task = makeFallbackTask(failed, control, gate.authorised.get(batchId) ?? []);
    record({ status: 'reserved', taskId: task.localId });
    taskId = task.localId;
    const statusText = '主模型失败，已用备用模型重试；后续分镜继续运行';
    if (!enqueueTasks([task], { insertAfter: failed, statusText })) throw new Failure('备用任务未能加入队列');
    record({ status: 'queued', taskId });
    if (!shown) return;
    const shot = shown.shots.find(one => one.taskId === failed.localId);
    if (shot) replaceShotTask(shot, taskId);
    session.save();
    session.say('主模型失败，备用模型已接着重试。后续分镜继续运行。');
  } catch (error) {
    const message = messageOf(error);
    // A task that the queue has accepted will be submitted. So don't record an error: another page could then retry the shot.
    const isQueued = taskList.tasks.some(task => task.localId === taskId);
    if (shown) session.say(isQueued ? message : `备用重试未完成：${message}。其他分镜继续运行。`, 'error');
    try {
      record(isQueued ? { status: 'queued', taskId } : { status: 'error', taskId, error: message });
    } catch {
      // Without a record of the attempt every pass could make another one. So this page stops sending the batch's tasks.
      gate.stop(batchId, []);
    }
  }
}

/** Makes one pass over the batches that run in this page. */
export function processFallbacks(run: BatchRun): void {
  if (run.session.busy || taskList.taskClearInFlight || !signedInName()) return;
  const projectId = currentGenerationProjectId();
  for (const id of [...run.gate.authorised.keys()]) {
    const control = run.gate.releasingControl(id);
    // The queue takes only tasks of the open project. For any other project the one attempt is kept until the user comes back.
    if (!control?.fallbackModel || control.projectId !== projectId) continue;
    for (const { localId } of attemptsOf({ id, projectId }, control).dueForFallback()) {
      const failed = taskList.tasks.find(task => task.localId === localId);
      if (failed && run.gate.authorised.has(id)) tryBackupModel(run, failed, control);
    }
  }
}
