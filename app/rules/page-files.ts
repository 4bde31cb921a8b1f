import { routes } from './routes.ts';

/** Files in the page root that are loaded by a fixed address, so their names never contain a hash. */
export const pageFiles = {
  host: 'workspace.html',
  pages: [
    'workspace.html',
    ...new Set(Object.values(routes).map(route => route.file)),
    'disclaimer.html',
    'api-docs-public.html',
    'payment-settings-preview.html',
    'home.html',
    'invite.html',
    'mobile-admin.html',
  ],
  everyPage: ['workspace-runtime.js'],
  /** Added to the host page by the desktop program's start-up script. */
  hostAdditions: [
    { file: 'desktop-chrome.css', kind: 'style' },
    { file: 'download-settings.css', kind: 'style' },
    { file: 'download-settings.js', kind: 'module' },
    { file: 'client-updates.js', kind: 'module' },
    { file: 'update-restart-gate.js', kind: 'script' },
  ],
  /** Added to the host page where the cloud is simulated and has sample works. */
  sampleAddition: 'sample-records.js',
  /** Added to the host page by `client-updates.js`. */
  updateAdditions: { gate: 'desktop-ui-updates.js', style: 'client-updates.css' },
  demoAdditions: { script: 'demo-experience.js', style: 'demo-experience.css' },
  /** Modules for the main process: it runs `referenceReader` in the window, and imports `releaseCore` itself. */
  referenceReader: 'local-project-reference-reader.js',
  releaseCore: 'client-release-core.js',
  mediaWorker: 'media-compat-worker.js',
  mediaCore: 'media-runtime/ffmpeg-core.js',
  mediaCoreParts: [0, 1, 2, 3].map(part => `media-runtime/ffmpeg-core.${part}.bin`),
  pdfReaderFolder: 'chat-vendor/',
  novelDraftWorker: 'novel-draft-worker.js',
  promptImportWorker: 'prompt-import-worker.js',
  videoPackageWorker: 'video-package-worker.js',
  rarDecoder: 'prompt-import-rar.wasm',
  data: ['openapi.json', 'api-client-example.mjs', 'mobile-admin-launcher.js'],
  pictures: ['playful-davedu.svg', 'davedu-cutout.png', 'davedu-reference.png'],
  demoMedia: [
    ...[1, 2, 3].flatMap(scene => [`demo-media/scene-${scene}.webm`, `demo-media/scene-${scene}.png`]),
    'demo-media/星光旅行.txt',
  ],
} as const;

/** A bundle of pages without these can't open the application. */
export const REQUIRED_PAGE_FILES = ['workspace.html', 'index.html', 'workspace-runtime.js', 'client-updates.js'] as const;

/** Not part of published page folders: one of its file names is Chinese, and published names must be plain ASCII. */
export const DEMO_MEDIA_FOLDER = 'demo-media/';
