// Publishes objects on this page's window, where other frames and scripts of the program find them by name.
import { taskPresentation } from '../../rules/task-presentation.ts';
import { DaveduVideoModelChoices } from '../../rules/video-model-choices.ts';
import type { DaveduProjectTasks } from '../kit/contracts/video.ts';
import { RozudovuMedia } from '../kit/media/media-compat.ts';
import { publish } from '../kit/publish.ts';
import { authState } from './account/state.ts';
import { assetLibrary } from './assets/state.ts';
import { projectEditor } from './composer/drafts.ts';
import { composer } from './composer/state.ts';
import { renderTasks } from './list/list.tsx';
import { DaveduVideoModelPicker } from './models/picker.tsx';
import { videoModels } from './models/state.ts';
import { editedTask } from './player/state.ts';
import type { Store } from './store.ts';
import { regenerateTask } from './submit/regeneration.ts';
import { submissionQueue } from './submit/state.ts';
import { persistTaskList } from './tasks/entries.ts';
import { currentProjectTasks } from './tasks/project-scope.ts';
import type { StoredTaskEntry, VideoTaskRecord } from './tasks/record.ts';
import { DaveduTaskRecordStore } from './tasks/record-store.ts';
import { removeSingleProjectTask } from './tasks/removal.ts';
import { taskSelection } from './tasks/selection.ts';
import { taskList } from './tasks/state.ts';

/**
 * The stores whose fields make up `state`. They share one flat set of names: if two stores had a
 * field of the same name, the later store in this list would win, so field names must differ.
 */
const STORES = { taskList, taskSelection, submissionQueue, composer, projectEditor, videoModels, assetLibrary, editedTask };
type Stores = typeof STORES;

/** The state of the page's stores as one object that can only be read. */
export type VideoPageState = Omit<
  Stores['taskList'] &
    Stores['taskSelection'] &
    Stores['submissionQueue'] &
    Stores['composer'] &
    Stores['projectEditor'] &
    Stores['videoModels'] &
    Stores['assetLibrary'] &
    Stores['editedTask'],
  keyof Store
>;

/**
 * Gives each store field a getter that reads the store at the moment of access.
 * `state.activeEditTask`, for example, returns what `editedTask.activeEditTask` holds then, even
 * if the store has replaced it since. The names are collected once, so a field added to a store
 * after this call wouldn't appear.
 */
function pageState(): VideoPageState {
  const fields = Object.values(STORES).flatMap(store =>
    Object.keys(store).map(name => [name, { enumerable: true, get: () => store[name as keyof typeof store] }] as const),
  );
  // Without setters, an assignment such as `state.activeEditTask = null` throws in strict code
  // instead of changing the store. The getters copy nothing, so a change inside a returned array
  // or object does reach the store.
  return Object.defineProperties({}, Object.fromEntries(fields)) as VideoPageState;
}

/** Functions for videos that have several versions. */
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
    state?: VideoPageState;
    authState?: typeof authState;
    DaveduTaskRecordStore?: typeof DaveduTaskRecordStore;
    /**
     * `publishVideoPage` doesn't set this one, and even when it is present it may lack some
     * functions, so check for each before calling it.
     */
    DaveduTaskVersions?: Partial<TaskVersions>;
    DaveduTaskPresentation?: typeof taskPresentation;
    DaveduVideoModelChoices?: typeof DaveduVideoModelChoices;
    DaveduVideoModelPicker?: typeof DaveduVideoModelPicker;
    RozudovuMedia?: typeof RozudovuMedia;
    /** Shows an error if the page's scripts can't be loaded. */
    __rozudovuStartupWatchdog?: ReturnType<typeof setTimeout>;
  }
}

const projectTasks: DaveduProjectTasks<VideoTaskRecord> = {
  // Hands out a new array, so a caller may sort or shorten it without disturbing the list. The
  // task records in it are still the shared ones.
  all: () => [...taskList.tasks],
  scope: currentProjectTasks,
  render: renderTasks,
  save: persistTaskList,
  regenerate: regenerateTask,
  remove: removeSingleProjectTask,
};

/** Runs before the rest of the page starts, because other scripts look for these objects immediately. */
export function publishVideoPage(): void {
  // Publishing once is enough, since the getters keep following the stores.
  publish('state', pageState());
  publish('authState', authState);
  publish('DaveduTaskRecordStore', DaveduTaskRecordStore);
  publish('DaveduProjectTasks', projectTasks);
  publish('DaveduTaskPresentation', taskPresentation);
  publish('DaveduVideoModelChoices', DaveduVideoModelChoices);
  publish('DaveduVideoModelPicker', DaveduVideoModelPicker);
  publish('RozudovuMedia', RozudovuMedia);
}
