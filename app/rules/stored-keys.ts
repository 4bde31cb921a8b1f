/**
 * The names of what pages keep in the browser's key-value stores, and of the locks and channels between windows. Don't change a
 * name: people would lose the data that is stored under it.
 *
 * Account names enter a key in one of three forms: as they are, URI encoded, or trimmed, in lower case and then encoded. The
 * forms differ from key to key. Never unify them.
 */

import { Failure } from './failure.ts';
import { isId } from './records.ts';

const encoded = encodeURIComponent;
/** Returns an empty text if nobody is signed in, because there is no key then. */
const ofUser = (name: string, owner: string, ending = '') =>
  owner.trim() ? `${name}_user_${encodeURIComponent(owner.trim().toLowerCase())}${ending}` : '';
const list = (...parts: string[]) => JSON.stringify(parts);

/** The id under which the production data of a project, or of one of its episodes, is stored. */
export function productionScope(project: string, episode = ''): string {
  if (!isId(project, 100) || (episode && !isId(episode, 60))) throw new Failure('分集编号无效');
  return episode ? `${project}--episode-${episode}` : project;
}

/** Keys of `localStorage`. */
export const storedKeys = {
  // The same for every account
  clientId: 'rozudovuClientId',
  theme: 'rozudovu-theme',
  selectedServer: 'rozudovu_client_selected_server_v1',
  videoModel: 'rozudovu_derodo_model_v4',
  videoResolution: (model: string) => `rozudovu_derodo_resolution_v1:${model}`,
  videoDuration: (model: string) => `rozudovu_derodo_duration_v1:${model}`,
  fixedPromptText: 'rozudovu_fixed_prompt_text_v1',
  assetLibraryFallback: 'rozudovu_asset_library_fallback_v1',
  selectedDownloadDir: 'rozudovu_selected_download_dir_v1',
  downloadModalMode: 'rozudovu_download_modal_mode_v1',
  packageNameHistory: 'rozudovu_package_name_history_v1',
  contactQr: (address: string) => `rozudovu-contact-qr-v1:${address}`,
  sidebarCollapsed: 'davedu-sidebar-collapsed',
  publishedPrompts: 'davedu-published-prompts-v1',
  rewardDevice: 'davedu_reward_device_v1',
  adminDiagnostics: 'admin-session-diagnostics',
  /** Left by older versions; removed at start. */
  oldStudioBackground: 'rozudovu-studio-background-v1',

  // Signals between windows: only the change counts, never the value
  libraryChanged: 'rozudovu_asset_library_changed_v1',
  contactQrChanged: 'rozudovu-contact-qr-changed-v1',
  modelOrderUpdated: 'davedu-model-order-updated',

  // Lower case and encoded; also the keys of the task record database
  taskList: (owner: string) => ofUser('rozudovu_derodo_task_list_v1', owner),
  /** Every account's `taskList` begins with this. */
  taskListPrefix: 'rozudovu_derodo_task_list_v1_user_',
  replacedTasks: (owner: string) => ofUser('rozudovu_derodo_task_list_v1', owner, '_replaced'),
  localTaskRecords: (owner: string) => ofUser('rozudovu_local_task_records_v1', owner),

  // Encoded
  /** Only with a simulated cloud: set when the account has got its sample records, so that deleted ones don't come back. */
  sampleRecords: (owner: string) => `davedu-sample-records:${encoded(owner)}`,
  projectExtract: (owner: string, project: string, id: string) => `davedu-project-extract:${encoded(owner)}:${project}:${id}`,
  legacyImport: (owner: string) => `davedu-legacy-import-v1:${encoded(owner)}`,
  restoreJournal: (owner: string, project: string) => `workflow-restore-journal:${encoded(owner)}:${project}`,
  batch: (owner: string, project: string) => `davedu-batch-v1:${encoded(owner)}:${encoded(project)}`,
  batchArchive: (owner: string, project: string, id: string) =>
    `davedu-batch-v1:${encoded(owner)}:${encoded(project)}:archive:${id}`,
  batchControl: (owner: string, id: string) => `davedu-batch-control-v1:${encoded(owner)}:${id}`,
  studioBatchTransfer: (owner: string, project: string) => `davedu-studio-batch-transfer:${encoded(owner)}:${encoded(project)}`,
  studioBatchRetry: (owner: string, project: string) =>
    `davedu-studio-batch-transfer:${encoded(owner)}:${encoded(project)}:retry`,
  studioBatchReceived: (owner: string, project: string) => `davedu-studio-batch-received:${encoded(owner)}:${encoded(project)}`,
  studioSkillPicker: (owner: string) => `davedu-studio-skill-picker:${encoded(owner)}`,
  chatIndex: (owner: string) => `davedu-chat-index-v1:${encoded(owner)}`,
  chat: (owner: string, thread: string) => `davedu-chat-v1:${encoded(owner)}:${thread}`,
  workflowAssistant: (owner: string, project: string) => `workflow-assistant-v1:${encoded(owner)}:${project}`,
  chatWorkspace: (owner: string) => `davedu-chat-workspace-v1:${encoded(owner)}`,
  lastCanvas: (owner: string) => `davedu-canvas-last:account:${encoded(owner)}`,
  workflowCreative: (owner: string, project: string) => `workflow-creative-v1:${encoded(owner)}:${project}`,
  workflowCreativeAssets: (owner: string, project: string) => `workflow-creative-v1:${encoded(owner)}:${project}:assets`,
  workflowEditing: (owner: string, scope: string) => `workflow-editing-v1:${encoded(owner)}:${scope}`,
  workflowEditDraft: (owner: string, scope: string) => `workflow-edit-draft-v1:${encoded(owner)}:${scope}`,
  workflowVideoActive: (owner: string, scope: string) => `rozudovu-workflow-video-active:${encoded(owner)}:${scope}`,

  // The account name as it is
  project: (owner: string) => `rozudovu-project:${owner}`,
  projectCreate: (owner: string) => `davedu-project-create:${owner}`,
  workflowConfig: (owner: string, project: string) => `rozudovu-workflow-v1:${owner}:${project}:config`,
  workflowDraft: (owner: string, project: string) => `rozudovu-workflow-v1:${owner}:${project}:draft`,
  workflowForm: (owner: string, project: string) => `rozudovu-workflow-form:${owner}:${project}`,
  scriptAssets: (owner: string) => `rozudovu-script-assets-v1:${owner}`,
  projectScriptAssets: (owner: string, project: string) => `rozudovu-script-assets-v1:${owner}:project:${project}`,
  workflowSeries: (owner: string, project: string) => `workflow-series-v1:${owner}:${project}`,
  workflowSeriesNovel: (owner: string, project: string) => `workflow-series-v1:${owner}:${project}:novel`,
  workflowStoryboard: (owner: string, scope: string) => `workflow-storyboard-v1:${owner}:${scope}`,
  imageProjectDraft: (owner: string, project: string) => `davedu-image-project-draft:${owner}:${project}`,
  imageJobs: (owner: string) => `rozudovu_image_jobs_v1:${owner}`,
  deletedImages: (owner: string) => `rozudovu_image_deleted_v1:${owner}`,
  editingPreferences: (owner: string) => `rozudovu-editing-preferences-v3:${owner || 'local'}`,
  announcement: (origin: string, owner: string) => `rozudovu-announcement-v1:${origin}:${owner}`,
  teamFunding: (owner: string, studio: string) => `rozudovu-team-funding:${owner}:${studio}`,
  teamCreditPending: (owner: string) => `team-credit-pending:${owner}`,

  // The account name in a JSON list
  /** Written by older versions, and now only read. */
  novelScript: (owner: string, project: string) => `davedu-novel-script-v1:${list(owner, project)}`,
  imageScript: (owner: string, project: string) => `davedu-image-script:${list(owner, project)}`,
  imageScripts: (owner: string, project: string) => `davedu-image-script:${list(owner, project)}:scripts`,
  imageScriptText: (owner: string, project: string, id: string) => `davedu-image-script:${list(owner, project)}:script:${id}`,
  /** The name of an encrypted text (`DaveduProtectedText`). Only older versions wrote it to this store. */
  userApiKeys: (origin: string, owner: string) => `rozudovu-user-api-keys-v1:${list(origin, owner)}`,
} as const;

/** Keys of `sessionStorage`, which is deleted when its window closes. */
export const sessionKeys = {
  activeChat: (owner: string, scope: string) => `davedu-chat-active:${owner}:${scope}`,
  studioView: (owner: string, project: string) => `davedu-studio-view:${list(owner, project)}`,
  paymentRequest: (owner: string) => `davedu-payment-request:${owner}`,
  updateReminded: 'davedu-update-reminded',
  demoSignedIn: 'davedu-demo-signed-in',
  imageReference: (owner: string) => `rozudovu_image_reference_v1:${owner}`,
  /** Without a project, the key has only the account name. */
  imageBatch: (owner: string, project?: string) =>
    `rozudovu_image_batch_v1:${project === undefined ? owner : list(owner, project)}`,
  adminCredit: (owner: string, account: string) => `rozudovu-admin-credit:${owner}:${account}`,
} as const;

/** Locks between the pages of one browser. The lock of a chat thread has the same name as the thread's storage key. */
export const lockNames = {
  /** Held by the page that works on a paid task. Named by the task's idempotency key. */
  videoSubmission: (key: string) => `davedu-video-submission:${key}`,
  novelModel: (owner: string) => `davedu-novel-model:${owner}`,
  chatModel: (owner: string) => `davedu-chat-model:${owner}`,
  canvasVideo: (owner: string, job: string) => `canvas-video:${owner}:${job}`,
  chatTranscribe: (owner: string, file: string) => `chat-transcribe:${owner}:${file}`,
  workflowVideo: (owner: string, scope: string) => `workflow-video:${owner}:${scope}`,
  /** Held while a shot of the project's batch gets its task. Otherwise two pages could each make a task for the same shot. */
  batchTasks: (owner: string, projectId: string) => `davedu-batch-tasks:${owner}:${projectId}`,
  /** Held while a page orders the images of a script. Otherwise two pages could order the same images. */
  studioImages: (owner: string, documentId: string) => `davedu-studio-images:${owner}:${documentId}`,
  chatWorkspace: storedKeys.chatWorkspace,
} as const;

export const NOVEL_DRAFTS_CHANNEL = 'davedu-novel-drafts';
/** Marks the window messages between the host page and its frames. */
export const WORKSPACE_CHANNEL = 'rozudovu-workspace-v1';
