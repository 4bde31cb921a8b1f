// Groups the versions of a project's videos: each new attempt at a video adds a version. The main version has the video's card.
import { stringOf } from '../../../rules/records.ts';
import { pageTaskServices, savedVideoUrl, type TaskServices } from '../../../rules/task-presentation.ts';
import { projectWorkspaceEnabled } from '../project.ts';
import type { VideoTaskRecord } from '../tasks/record.ts';

type Versioned = Partial<Pick<VideoTaskRecord, 'localId' | 'parentTaskId' | 'id' | 'projectId' | 'versionGroupId'>>;

export const versionId = (task: Versioned): string => String(task.localId || task.parentTaskId || task.id || '');
/** Two tasks with the same key are versions of one video. */
export const groupKey = (task: Versioned): string => `${task.projectId ?? ''}\n${task.versionGroupId || versionId(task)}`;

export const hasFailed = ({ status }: VideoTaskRecord): boolean => status === 'failed' || status === 'submit_failed';

export function isPlayable(task: VideoTaskRecord, services: TaskServices = pageTaskServices()): boolean {
  const delivery = services.upscale?.primary?.(task);
  if (delivery) return delivery.status === 'succeeded';
  return Boolean(savedVideoUrl(task, services) || (task.status === 'succeed' && (task.localVideoUrl || task.videoUrl)));
}

const UNAVAILABLE: Record<string, string> = { deleted: '任务记录已删除', unavailable: '视频不可用' };

/** Why a video can no longer be saved, or an empty text. */
export const unavailableText = ({ localResult: saved }: VideoTaskRecord): string =>
  saved?.state === 'expired' ? (UNAVAILABLE[stringOf(saved.unavailableReason)] ?? '视频已过期') : '';

export interface VersionGroup {
  /** Newest first. */
  versions: VideoTaskRecord[];
  main: VideoTaskRecord;
}

/** The version that the user chose, if it is playable. Otherwise the earliest playable version. */
function playingMain(versions: readonly VideoTaskRecord[]): VideoTaskRecord | undefined {
  const choice = versions.find(({ selectedVersionId }) => selectedVersionId)?.selectedVersionId;
  const playable = versions.filter(task => isPlayable(task));
  return playable.find(task => versionId(task) === choice) ?? playable.at(-1);
}

function groupsOf(tasks: readonly VideoTaskRecord[]): Map<string, VersionGroup> {
  const groups = new Map<string, VersionGroup>();
  for (const task of tasks) {
    const key = groupKey(task);
    const group = groups.get(key);
    if (group) group.versions.push(task);
    else groups.set(key, { versions: [task], main: task });
  }
  for (const group of groups.values()) {
    if (group.versions.length < 2) continue;
    // Sort by age, because the list has a new attempt next to the one that it repeats.
    const versions = group.versions.sort((a, b) => (b.queueSeq || 0) - (a.queueSeq || 0));
    group.main = playingMain(versions) ?? versions[0] ?? group.main;
  }
  return groups;
}

/** Returns a function that finds a task's group among `tasks`. */
export function versionGroups(tasks: readonly VideoTaskRecord[]): (task: VideoTaskRecord) => VersionGroup | undefined {
  const groups = groupsOf(projectWorkspaceEnabled() ? tasks : []);
  return task => (task.projectId ? groups.get(groupKey(task)) : undefined);
}

/** A new attempt has its own card until it can be played or has failed. */
export function displayTasks(tasks: readonly VideoTaskRecord[]): VideoTaskRecord[] {
  if (!projectWorkspaceEnabled()) return [...tasks];
  return [...groupsOf(tasks).values()].flatMap(({ versions, main }) => [
    main,
    ...versions.filter(task => task !== main && !hasFailed(task) && !isPlayable(task)),
  ]);
}

/** Clearing a card clears all versions of its video. */
export function clearTargets<Task extends Versioned>(selected: readonly Task[], tasks: readonly Task[]): Task[] {
  if (!projectWorkspaceEnabled()) return [...selected];
  const keys = new Set(selected.map(groupKey));
  return tasks.filter(task => keys.has(groupKey(task)));
}
