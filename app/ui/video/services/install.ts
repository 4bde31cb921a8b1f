// Starts the video service, upscaling, the video history, and the views of the models and the API.
import { publish } from '../../kit/publish.ts';
import { bindUserVideoHistoryUi } from '../history/dialog.tsx';
import { userVideoHistoryState } from '../history/state.ts';
import { persistTaskList } from '../tasks/entries.ts';
import { currentProjectTasks } from '../tasks/project-scope.ts';
import { taskList } from '../tasks/state.ts';
import { videoService } from '../video-service/index.ts';
import { installViews, openComposerWithModel } from '../views.ts';
import { createApiView } from './api/view.tsx';
import { installExpiryNotice } from './expiry.tsx';
import { createGallery } from './gallery/view.tsx';
import { installVideoUpscale } from './upscale.ts';

/**
 * Connects features that don't import each other: each gets its partners as functions here.
 */
export function installServices(): void {
  publish('WorkflowVideoService', videoService);
  installVideoUpscale({
    scope: currentProjectTasks,
    save: persistTaskList,
    // An upscaling result can appear both in the task list and in the history, so both are told to
    // draw again.
    render() {
      taskList.changed();
      userVideoHistoryState.changed();
    },
  });
  // The inner call runs first. It starts the expiry warning and returns the lookup by task id,
  // which the history then uses, so both work from the same answer of the cloud.
  bindUserVideoHistoryUi(installExpiryNotice());
  // The keys are the names that `currentView` is compared with in the two views.
  installViews({ models: createGallery(openComposerWithModel), api: createApiView() });
}
