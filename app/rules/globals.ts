import type { BridgeName } from './bridges.ts';

/**
 * Names that a page publishes on its window. Only these are looked up by name; everything else is a module export. The
 * types of the objects lie with the pages that publish them.
 */
export const GLOBAL_NAMES = {
  everyPage: [
    'RozudovuNotice',
    'siteConfirm',
    'siteAlert',
    'sitePrompt',
    'StudioMotion',
    '__studioMotionReady',
    'DaveduProjectAssetRoute',
    'DaveduRewardsModal',
  ],
  frames: ['RozudovuWorkspace'],
  demo: ['RozudovuDemo'],
  /** Hooks that a page may define for restarts and page updates. */
  hooks: ['DaveduUpdateRestartPage', 'DaveduUpdateRestartChecks', 'DaveduUiUpdatePage'],
  projectPages: ['DaveduProjects', 'rozudovuLibrary'],
  host: [
    'RozudovuWorkspaceHost',
    'DaveduUpdateRestart',
    'DaveduUiUpdateGate',
    'DaveduLocalResults',
    'openWorkspaceImagePreview',
    'DaveduCreativeNavigation',
  ],
  video: [
    'WorkflowVideoService',
    'DaveduBatchRunner',
    'DaveduOpenInvitation',
    'state',
    'authState',
    'DaveduTaskRecordStore',
    'DaveduProjectTasks',
    'DaveduTaskVersions',
    'DaveduTaskPresentation',
    'DaveduVideoUpscale',
    'DaveduVideoModelChoices',
    'DaveduVideoModelPicker',
    'DaveduLegacyImport',
    'DaveduProjectSkills',
    'DaveduProjectTexts',
    'DaveduDisclaimer',
    'DaveduRewardDevice',
    'RozudovuVideoView',
    'RozudovuMedia',
    '__rozudovuStartupWatchdog',
  ],
  /** Set before the video page's scripts. */
  videoSettings: ['ROZUDOVU_SERVER_LIST', 'ROZUDOVU_BACKEND_URL', 'ROZUDOVU_DERODO_CONFIG', 'ROZUDOVU_PUBLIC_BACKEND_URL'],
  webEdition: ['DaveduWebVideo'],
  image: ['DaveduImageComposer', 'createImageGalleryMedia', 'createImageBatchEditor', 'imageDownloads'],
  novel: ['createImageGalleryMedia', 'DaveduStudioImportDiagnostics'],
  chat: ['openWorkspaceImagePreview', 'RozudovuEditMedia', 'RozudovuEditReader'],
  rewards: ['DaveduRewardDevice'],
  editing: [
    'RozudovuAutoEdit',
    'RozudovuEditPlan',
    'RozudovuEditMedia',
    'RozudovuEditReader',
    'RozudovuEditProgress',
    'RozudovuEditRouter',
    'RozudovuEditLayout',
  ],
  console: [
    'DaveduUpscaleAdmin',
    'openProviderKeyStats',
    'providerKeyUsageCard',
    'providerKeyDuration',
    'DaveduTaskPresentation',
    'RozudovuMedia',
  ],
  aiSettings: ['workflowApiEditor'],
} as const;

export type GlobalName = (typeof GLOBAL_NAMES)[keyof typeof GLOBAL_NAMES][number];

/** What another window, or the main process, has published; undefined where the window is out of reach. */
export function readGlobal<T>(from: object | null | undefined, name: GlobalName | BridgeName): T | undefined {
  try {
    return (from as Record<string, T> | null | undefined)?.[name];
  } catch {
    return undefined;
  }
}

/** Publishes an object once; another page's script can't put its own in its place. */
export function publish<T>(name: GlobalName, value: T, on: object = globalThis): T {
  Object.defineProperty(on, name, { value, writable: false, configurable: true, enumerable: true });
  return value;
}
