/**
 * The functions of the desktop program that pages can use: frozen objects in the main frame, which other frames reach through the
 * top window. Each call goes to the main process on a channel.
 */
const BRIDGES = {
  RozudovuLocalFiles: {
    members: ['enabled', 'runtimeReady', 'info', 'open', 'choose', 'repairEditorPaths'],
    channels: ['desktop:local-files'],
  },
  DaveduProjectFolders: { members: ['default', 'choose', 'open'], channels: ['desktop:project-folder'] },
  DaveduDownloadSettings: {
    members: ['info', 'choose', 'setAsk', 'open', 'statuses', 'reveal', 'onNotice'],
    channels: ['desktop:download-settings'],
    pushes: ['desktop:download-notice'],
  },
  DaveduClientRelease: {
    members: ['info', 'pageUpdates', 'appUpdates'],
    development: ['readDraft', 'saveDraft'],
    channels: ['desktop:release-info', 'desktop:page-updates', 'desktop:app-updates', 'desktop:release-draft'],
  },
  DaveduPaymentCheckout: {
    members: ['open', 'warm', 'complete', 'onReturn'],
    channels: ['desktop:payment-checkout', 'desktop:payment-warm', 'desktop:payment-complete'],
    pushes: ['desktop:payment-return'],
  },
  RozudovuJianyingDesktop: { members: ['begin', 'chunk', 'finish', 'abort'], channels: ['desktop:jianying'] },
  DaveduInvitation: {
    members: ['read', 'clear', 'onLink'],
    channels: ['desktop:invitation'],
    pushes: ['desktop:invitation'],
  },
  DaveduExternalLink: { members: ['open'], channels: ['desktop:open-external'] },
  /** Texts that only this user of the computer can read, such as API keys. */
  DaveduProtectedText: { members: ['read', 'write'], channels: ['desktop:protected-text'] },
  DaveduSystemSpeech: { members: ['voices', 'synthesize'], channels: ['desktop:speech'] },
  /** Plain values, no channel. */
  DaveduVideoDownloads: { members: ['compatible', 'original'], channels: [], values: { compatible: false, original: true } },
  /** Exists in every frame, but not in the demo. */
  DaveduReferenceProcessing: { members: ['nativePolicy'], channels: [], values: { nativePolicy: true } },
} as const;

/** Channels without a bridge: only the desktop program's own scripts in the page use them. */
const OWN_CHANNELS = {
  sent: ['desktop:caption-theme', 'desktop:menu', 'desktop:exit-response', 'desktop:refresh-preview', 'desktop:demo'],
  pushed: ['desktop:exit-request', 'desktop:preview-updated'],
} as const;

type BridgeName = keyof typeof BRIDGES;
type Bridge = (typeof BRIDGES)[BridgeName];
/** What a page may send to the main process. */
export type Channel = Bridge['channels'][number] | (typeof OWN_CHANNELS.sent)[number];
/** What the main process pushes to the main frame. */
export type PushChannel = Extract<Bridge, { pushes: unknown }>['pushes'][number] | (typeof OWN_CHANNELS.pushed)[number];
