// What the page shows, for the code that only knows that something has changed: the task engine, the submission queue and
// the account don't know how cards or references are drawn, and run without a screen in tests. The files that draw hand in
// their operations when they load.
import { describe } from '../../rules/task-presentation.ts';
import type { TaskPresentation } from '../kit/contracts/video.ts';
import type { PageAsset } from './assets/state.ts';
import type { VideoTaskRecord } from './tasks/record.ts';

export interface Drawing {
  /** Draws the current project's cards; unchanged ones stay. */
  renderTasks(): void;
  renderTaskListFilter(): void;
  applyTaskSelectionToDom(): void;
  syncTaskSelectionControls(): void;
  taskStatusMeta(task: VideoTaskRecord): TaskPresentation;
  /** The composer's reference shelf and clips. */
  renderImages(): void;
  renderReferenceMedia(): void;
  /** Keeps the composer's draft; never fails its caller. */
  saveProjectEditorDraft(): unknown;
  /** What the composer's prompt says, references as "@" and their name. */
  exportPrompt(): string;
  clearPromptAndImages(): void;
  /** The account panel of the sign-in dialog. */
  updateAuthUserInfo(): void;
  renderUserVideoHistory(): void;
  /** Forgets the rows of the account's history view: the cloud's records have changed. */
  clearUserVideoHistoryState(): void;
  /** Reads the page's list of library assets anew. */
  loadAssets(): Promise<unknown>;
  /** Draws the asset library. */
  renderAssetLibrary(): void;
  /** The file behind an asset, for a reference whose upload is lost. */
  assetToFile(asset: PageAsset): Promise<File | undefined>;
}

const nothing = () => {};
const drawing: Drawing = {
  renderTasks: nothing,
  renderTaskListFilter: nothing,
  applyTaskSelectionToDom: nothing,
  syncTaskSelectionControls: nothing,
  taskStatusMeta: task => describe(task),
  renderImages: nothing,
  renderReferenceMedia: nothing,
  saveProjectEditorDraft: nothing,
  exportPrompt: () => '',
  clearPromptAndImages: nothing,
  updateAuthUserInfo: nothing,
  renderUserVideoHistory: nothing,
  clearUserVideoHistoryState: nothing,
  loadAssets: async () => {},
  renderAssetLibrary: nothing,
  assetToFile: async () => undefined,
};

export const drawWith = (operations: Partial<Drawing>): void => void Object.assign(drawing, operations);

export const renderTasks = (): void => drawing.renderTasks();
export const renderTaskListFilter = (): void => drawing.renderTaskListFilter();
export const applyTaskSelectionToDom = (): void => drawing.applyTaskSelectionToDom();
export const syncTaskSelectionControls = (): void => drawing.syncTaskSelectionControls();
export const taskStatusMeta = (task: VideoTaskRecord): TaskPresentation => drawing.taskStatusMeta(task);
export const renderImages = (): void => drawing.renderImages();
export const renderReferenceMedia = (): void => drawing.renderReferenceMedia();
export const saveProjectEditorDraft = (): void => void drawing.saveProjectEditorDraft();
export const exportPrompt = (): string => drawing.exportPrompt();
export const clearPromptAndImages = (): void => drawing.clearPromptAndImages();
export const updateAuthUserInfo = (): void => drawing.updateAuthUserInfo();
export const renderUserVideoHistory = (): void => drawing.renderUserVideoHistory();
export const clearUserVideoHistoryState = (): void => drawing.clearUserVideoHistoryState();
export const loadAssets = (): Promise<unknown> => drawing.loadAssets();
export const renderAssetLibrary = (): void => drawing.renderAssetLibrary();
export const assetToFile = (asset: PageAsset): Promise<File | undefined> => drawing.assetToFile(asset);
