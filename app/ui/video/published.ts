// What other frames and scripts of the program find by name on this page's window. Everything else is a module export.
import type { DaveduProjectTasks } from '../kit/contracts/video.ts';
import { publish } from '../kit/publish.ts';
import { taskPresentation } from '../../rules/task-presentation.ts';
import { RozudovuMedia } from '../kit/media/media-compat.ts';
import { renderTasks } from './drawing.ts';
import { removeSingleProjectTask } from './list/deletion.ts';
import { DaveduVideoModelChoices } from '../../rules/video-model-choices.ts';
import { DaveduVideoModelPicker } from './models/picker.tsx';
import { authState, state } from './state.ts';
import { persistTaskList } from './tasks/entries.ts';
import { currentProjectTasks } from './tasks/project-scope.ts';
import type { StoredTaskEntry, VideoTaskRecord } from './tasks/record.ts';
import { DaveduTaskRecordStore } from './tasks/record-store.ts';
import { regenerateTask } from './tasks/recovery.ts';

/** The versions of one video within a project, and where each is saved. */
export interface TaskVersions {
  displayTasks(tasks: readonly VideoTaskRecord[]): VideoTaskRecord[];
  clearTargets(
    selected: readonly VideoTaskRecord[],
    tasks?: readonly (VideoTaskRecord | StoredTaskEntry)[],
  ): (VideoTaskRecord | StoredTaskEntry)[];
  open(task: VideoTaskRecord): void;
  poll(force?: boolean): Promise<void>;
}

declare global {
  interface PageGlobals {
    state?: typeof state;
    authState?: typeof authState;
    DaveduTaskRecordStore?: typeof DaveduTaskRecordStore;
    DaveduTaskVersions?: Partial<TaskVersions>;
    DaveduTaskPresentation?: typeof taskPresentation;
    DaveduVideoModelChoices?: typeof DaveduVideoModelChoices;
    DaveduVideoModelPicker?: typeof DaveduVideoModelPicker;
    RozudovuMedia?: typeof RozudovuMedia;
    /** The timer that speaks up when the page's scripts don't arrive. */
    __rozudovuStartupWatchdog?: ReturnType<typeof setTimeout>;
  }
}

const projectTasks: DaveduProjectTasks<VideoTaskRecord> = {
  all: () => state.tasks,
  scope: currentProjectTasks,
  render: renderTasks,
  save: persistTaskList,
  regenerate: regenerateTask,
  remove: removeSingleProjectTask,
};

/** Before anything of the page starts: other scripts look these up at once. */
export function publishVideoPage(): void {
  publish('state', state);
  publish('authState', authState);
  publish('DaveduTaskRecordStore', DaveduTaskRecordStore);
  publish('DaveduProjectTasks', projectTasks);
  publish('DaveduTaskPresentation', taskPresentation);
  publish('DaveduVideoModelChoices', DaveduVideoModelChoices);
  publish('DaveduVideoModelPicker', DaveduVideoModelPicker);
  publish('RozudovuMedia', RozudovuMedia);
}
