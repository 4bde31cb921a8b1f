// Publishes the functions for the versions of a video, and keeps track of which videos this computer has saved.
import { onPageEvent } from '../../../rules/events.ts';
import { publish } from '../../kit/publish.ts';
import { taskList } from '../tasks/state.ts';
import { closeVersionDialog, openVersionDialog } from './dialog.tsx';
import { clearTargets, displayTasks } from './groups.ts';
import { followSavedVideos, pollSavedVideos } from './save-state.ts';

export function installVersions(): void {
  publish('DaveduTaskVersions', {
    displayTasks,
    clearTargets: (selected, tasks = taskList.tasks) => clearTargets<(typeof tasks)[number]>(selected, tasks),
    open: openVersionDialog,
    poll: pollSavedVideos,
  });
  onPageEvent(window, 'davedu:project-change', closeVersionDialog);
  followSavedVideos();
}
