// Makes a new paid task in place of an old one or beside it: only when the user asks, and only when the old outcome is certain.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { words } from '../../../rules/task-status.ts';
import { currentFixedPrompt, promptForRequest, stripFixedPromptFromEnd } from '../composer/drafts.ts';
import { taskResolutionFor } from '../models/checks.ts';
import { selectedDerodoModel } from '../models/chosen.ts';
import { projectWorkspaceEnabled, requireGenerationProject } from '../project.ts';
import { setStatus } from '../status-line.ts';
import { taskIsActive, taskIsCancelled } from '../tasks/activity.ts';
import { persistTaskList, rememberReplacedTask } from '../tasks/entries.ts';
import { taskSelectionKey } from '../tasks/keys.ts';
import { displayTaskNo } from '../tasks/numbers.ts';
import { claimTask } from '../tasks/ownership.ts';
import {
  type AutomationReferences,
  hasEnded,
  makeGenerationTask,
  type ReferenceImageItem,
  type ReferenceMediaItem,
  type StoredTaskEntry,
  type VideoTaskRecord,
} from '../tasks/record.ts';
import { readShotsOfOtherPages } from '../tasks/restore.ts';
import { showNewTasks, taskSelection } from '../tasks/selection.ts';
import { taskList } from '../tasks/state.ts';
import { processTaskQueue } from './queue.ts';

/** Values given here replace those of the old task. */
interface RegenerateOverrides {
  label?: string;
  prompt?: string;
  fixedPrompt?: string;
  requestPrompt?: string;
  images?: ReferenceImageItem[];
  media?: ReferenceMediaItem[];
  automationReferences?: AutomationReferences | null;
}

type Known = VideoTaskRecord | StoredTaskEntry;
const displayId = (task: Known): string => ('id' in task ? task.id : '');
const idsOf = (task: Known): string[] => [task.localId, task.parentTaskId ?? ''].filter(Boolean);
const firstId = (task: Known): string => idsOf(task)[0] ?? displayId(task);
const groupOf = (task: Known): string => task.versionGroupId || firstId(task);

/**
 * Returns a function that tells whether a task is already being made again, even if the new task is only stored and has no card.
 * To check a whole list of tasks, call `pendingResubmissions` only once.
 */
export function pendingResubmissions(): (task: VideoTaskRecord) => boolean {
  const shown = new Set(taskList.tasks.flatMap(idsOf));
  const open = (task: Known) => !words.settled.has(String(task.status ?? '').toLowerCase()) && !taskIsCancelled(task);
  const entries = taskList.storedTaskEntries.filter(entry => open(entry) && !idsOf(entry).some(id => shown.has(id)));
  const pending = [...taskList.tasks.filter(open), ...entries];
  if (!pending.length) return () => false;
  return source => {
    const sources = idsOf(source).length ? idsOf(source) : [displayId(source)];
    const project = source.projectId || '';
    const group = groupOf(source);
    return pending.some(
      task =>
        task !== source &&
        (task.projectId || '') === project &&
        ((task.sourceTaskId && sources.includes(task.sourceTaskId)) || (project && group && groupOf(task) === group)),
    );
  };
}

export const taskHasPendingResubmission = (task: VideoTaskRecord): boolean => pendingResubmissions()(task);

export function buildReplacementTask(sourceTask: VideoTaskRecord, overrides: RegenerateOverrides = {}): VideoTaskRecord {
  const label = overrides.label || displayTaskNo(sourceTask);
  const fixedPrompt = overrides.fixedPrompt ?? sourceTask.fixedPrompt ?? currentFixedPrompt();
  const prompt = overrides.prompt ?? stripFixedPromptFromEnd(sourceTask.prompt, fixedPrompt);
  const model = sourceTask.options?.model || selectedDerodoModel();
  return makeGenerationTask({
    taskNo: label,
    label,
    prompt,
    fixedPrompt,
    requestPrompt: promptForRequest(prompt, fixedPrompt),
    styleRef: sourceTask.styleRef,
    images: (overrides.images ?? sourceTask.images ?? []).filter(Boolean),
    media: overrides.media ?? sourceTask.media ?? [],
    automationReferences:
      overrides.automationReferences === undefined ? sourceTask.automationReferences : overrides.automationReferences,
    options: { ...sourceTask.options, resolution: taskResolutionFor(model, sourceTask.options?.resolution) },
    requestIndex: sourceTask.requestIndex || 1,
    count: 1,
    // The list is sorted by time. With the old task's time, the new one takes its place.
    insertTime: sourceTask.time || Date.now(),
    projectId: sourceTask.projectId || '',
    versionGroupId: groupOf(sourceTask),
    sourceTaskId: firstId(sourceTask),
  });
}

const RESUBMITTED = '已重新提交，请等待该次任务结束后再试';

/** Queues a new paid task in place of a finished one, or beside it as a further version. */
export function regenerateTask(sourceTask: VideoTaskRecord, overrides: RegenerateOverrides = {}): boolean {
  if (!hasEnded(sourceTask) || !taskIsActive(sourceTask) || taskList.taskClearInFlight) return false;
  if (taskHasPendingResubmission(sourceTask)) {
    setStatus(RESUBMITTED, true);
    return false;
  }
  const versions = projectWorkspaceEnabled();
  if (versions) {
    try {
      if (requireGenerationProject(sourceTask.projectId) !== sourceTask.projectId) {
        throw new Failure('请打开该任务所属项目后操作；项目已删除时不能重新生成');
      }
    } catch (error) {
      setStatus(messageOf(error), true);
      return false;
    }
  }
  const label = displayTaskNo(sourceTask);
  const task = buildReplacementTask(sourceTask, { ...overrides, label });
  if (overrides.requestPrompt !== undefined) task.requestPrompt = overrides.requestPrompt;
  if (sourceTask.referencesRecorded !== undefined) task.referencesRecorded = sourceTask.referencesRecorded;
  if (versions) sourceTask.versionGroupId ||= firstId(sourceTask);
  taskSelection.selectedTaskKeys.delete(taskSelectionKey(sourceTask));
  taskList.set({
    tasks: taskList.tasks.flatMap(known => (known !== sourceTask ? [known] : versions ? [task, sourceTask] : [task])),
  });
  claimTask(task);
  persistTaskList();
  // Mark the old task as replaced only after storing the new one. Otherwise both would be lost if the page ended in between.
  if (!versions) rememberReplacedTask(sourceTask);
  window.DaveduBatchRunner?.authoriseRetry(task, overrides.prompt !== undefined);
  setStatus(label ? `任务 #${label} 已加入等待队列` : '任务已加入等待队列');
  processTaskQueue();
  return true;
}

/** Tasks that the user has just asked to make again, while other pages' tasks are being checked. */
export const regenerationAsked = new WeakSet<VideoTaskRecord>();

/**
 * Called when the user presses the button. Refuses if another page has already made the task again. Returns undefined while an
 * earlier press is still being answered.
 */
export async function checkAndRegenerate(task: VideoTaskRecord, overrides?: RegenerateOverrides): Promise<boolean | undefined> {
  if (regenerationAsked.has(task)) return undefined;
  regenerationAsked.add(task);
  taskList.changed();
  const seen = new Set(taskList.tasks);
  await readShotsOfOtherPages().catch(() => undefined);
  regenerationAsked.delete(task);
  taskList.changed();
  // Another page may even have finished its video by now. That counts too, because the user didn't know of it.
  const isMade = (other: VideoTaskRecord) => !seen.has(other) && other.status === 'succeed' && groupOf(other) === groupOf(task);
  if (taskList.tasks.some(isMade)) {
    setStatus(RESUBMITTED, true);
    return false;
  }
  const accepted = regenerateTask(task, overrides);
  if (accepted) showNewTasks();
  return accepted;
}
