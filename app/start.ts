/**
 * Start-up, from the session to the first page. Each step is built from those above it. What lies below reaches it through
 * functions, which nobody calls before all steps are done.
 */
import { join } from 'node:path';
import {
  app,
  demo,
  development,
  dialogs,
  getWindow,
  startOptions,
  inUserData,
  invitations,
  quitWithoutAsking,
  leaving,
  libraryPlaces,
  loadWorkspace,
  resources,
  samples,
  setWindow,
  simulatedCloud,
  withLibrary,
} from './application.ts';
import { createChannels } from './bridges/channel.ts';
import { createLocalFiles } from './bridges/local-files.ts';
import { startDemo, watchPages } from './bridges/preview.ts';
import { createDocumentReader } from './bridges/project-documents.ts';
import { registerRelease } from './bridges/release.ts';
import { createEyeMaskPreferences, createLocalEyeMask, localEyeMaskPreview } from './eye-mask/index.ts';
import { registerJianying, repairDialog } from './jianying/index.ts';
import { registerDownloadPreferences } from './library/downloads/index.ts';
import { createLocalFirst, type LocalFirst, openInterim } from './library/local-first.ts';
import { registerPaymentCheckout } from './payments/cashier.ts';
import { createAuthOwner } from './road/account-owner.ts';
import { connectionModeMenu, createConnectionMode } from './road/connection-mode.ts';
import { CookieJar } from './road/cookies.ts';
import { createConnectionDiagnostics } from './road/diagnostics.ts';
import { createDispatcher, createNetworkFetch } from './road/dispatcher.ts';
import type { Fetch } from './road/fetch.ts';
import { createCloudNetworkFetch } from './road/layers.ts';
import { createNetwork, type Network, simulatedNetwork } from './road/network.ts';
import { createAssetHandler } from './road/page-files.ts';
import { createRuntimeDiagnostics } from './road/runtime-health.ts';
import { createSessionNetworkFetch, installSessionPersistence } from './road/session-fetch.ts';
import { createVideoDelivery } from './road/video-delivery.ts';
import { isTrusted } from './shell/addresses.ts';
import { keepAwake } from './shell/awake.ts';
import { installGuards } from './shell/guards.ts';
import { openShell } from './shell/index.ts';
import type { Launch } from './shell/launch.ts';
import { createQuestions, installMenu } from './shell/menu.ts';
import { shellOperations } from './shell/operations.ts';
import type { ProtectedTexts } from './shell/protection.ts';
import { registerSpeech } from './speech/index.ts';
import { PUBLIC_KEY } from './updates/build-settings.ts';
import {
  AppUpdates,
  createRestartAction,
  createUiUpdateService,
  createUpdateRestart,
  createUpdateTransport,
  handoffInstaller,
} from './updates/index.ts';

/** Told to whoever started us from a terminal or a test. */
const startReport: Record<string, unknown> = {};

/** The network, or in builds that no user gets a simulated cloud in its place. */
async function openNetwork(): Promise<Network> {
  if (process.env.DAVEDU_PACKAGED !== '1' && simulatedCloud) {
    if (simulatedCloud.startsWith('http://127.0.0.1:')) {
      const { remoteCloud } = await import('../cloud/remote.ts');
      return simulatedNetwork(remoteCloud(simulatedCloud));
    }
    const [{ createCloud }, { sampleAccounts }, { SAMPLE_PASSWORD }] = await Promise.all([
      import('../cloud/index.ts'),
      import('../cloud/sample.ts'),
      import('../cloud/account/accounts.ts'),
    ]);
    const cloud = createCloud({ folder: simulatedCloud, sampleWorks: true });
    Object.assign(startReport, { accounts: sampleAccounts(cloud.inside), password: SAMPLE_PASSWORD });
    return simulatedNetwork(cloud.fetch);
  }
  return createNetwork();
}

/** Pages list the projects on this computer. Sample projects lie in the simulated cloud, and are to stand in the first list too. */
function withSampleProjects(request: Request, origin: string): Request {
  const list = `${origin}/api/library/projects`;
  const asksForList = samples && request.method === 'GET' && request.url === `${list}?storage=local`;
  return asksForList ? new Request(list, { headers: request.headers, signal: request.signal }) : request;
}

/** Builds the services in their order, while the browser makes its window. The library, if there is one, lies at `libraryRoot`. */
export async function start(launch: Launch, libraryRoot: string, keyStore: Promise<ProtectedTexts>): Promise<void> {
  const { origin } = launch;
  const shell = await openShell(launch, {
    title: 'DaveduAI',
    settings: {
      origin,
      platform: process.platform,
      localLibrary: withLibrary,
      development,
      demo,
      pageUpdates: app.packaged || development,
      samples,
    },
    mayUnload: () => leaving.exiting || leaving.refreshApproved,
  });

  // The session and its way to the cloud.
  const network = await openNetwork();
  const connectionMode = await createConnectionMode({ file: inUserData('connection-mode.json'), session: network });
  const protection = await keyStore;
  const session = { cookies: await CookieJar.open({ file: inUserData('session'), origin, protection }) };
  const persistence = installSessionPersistence({ app, session, origin });
  const accountOwner = createAuthOwner(origin);
  const sessionFetch = createSessionNetworkFetch(session, network.exchange);
  const diagnostics = createConnectionDiagnostics({
    file: inUserData('diagnostics/connection-errors.json'),
    origin,
    clientVersion: app.version,
    networkFetch: createCloudNetworkFetch({ origin, fetch: request => persistence.fetch(request, sessionFetch) }),
    resolveProxy: network.resolveProxy,
    resolveHost: network.resolveHost,
    connectionMode: connectionMode.state,
  });
  const networkFetch = createNetworkFetch({
    origin,
    demo,
    upstreamNetworkFetch: createVideoDelivery({
      origin,
      networkFetch: diagnostics.fetch,
      ...(simulatedCloud && { directFetch: network.exchange }),
    }),
  });

  // What is answered on this computer.
  const eyeMaskPreferences = createEyeMaskPreferences({
    file: inUserData('eye-mask-preferences.json'),
    origin,
    getOwner: accountOwner.getOwner,
  });
  const localEyeMask = createLocalEyeMask({ origin, networkFetch, getRevision: accountOwner.getRevision });
  const localFiles = createLocalFiles({
    dialogs,
    operations: shellOperations,
    getOwner: accountOwner.getOwner,
    getLibrary: () => library?.library ?? null,
    repairEditorPaths: async owner => library && repairDialog({ library: library.library, owner, app, dialogs }),
  });
  const libraryOptions = {
    ...libraryPlaces,
    origin,
    networkFetch,
    ...(simulatedCloud && { directFetch: network.exchange }),
    getOwner: accountOwner.getOwner,
    allowReceipts: startOptions.flavour !== 'development',
    trashItem: shellOperations.trash,
    showItemInFolder: shellOperations.showInFolder,
    recordVideoSave: diagnostics.recordVideoSave,
    resolveProjectLocation: localFiles.resolveProjectLocation,
    getProjectReferenceDocuments: createDocumentReader({ getWindow, getOwner: accountOwner.getOwner, origin }),
  };
  const library: LocalFirst | null = withLibrary ? createLocalFirst(libraryOptions) : null;
  await library?.init(libraryRoot);
  const interim = library && openInterim(libraryOptions, library.library);

  // The pages, and the road of their requests.
  const pageUpdates = await createUiUpdateService({
    app,
    bundledRoot: join(resources, 'ui'),
    origin,
    fetcher: networkFetch,
    enabled: app.packaged || (development && process.env['DAVEDU_UI_UPDATE_PREVIEW'] === '1'),
    getWindow,
    onRoot: root => servePages(root),
  });
  let assetHandler: Fetch = async () => new Response(null, { status: 503 });
  const appUpdates = new AppUpdates({
    directory: inUserData('app-updates'),
    origin,
    currentVersion: app.version,
    enabled: startOptions.system.platform === 'win32' && startOptions.system.arch === 'x64',
    system: startOptions.system,
    verificationKey: startOptions.updateKey || PUBLIC_KEY,
    fetcher: createUpdateTransport({ exchange: network.exchange }),
    isBusy: () => {
      const { resultTransfers, imageTransfers, assetTransfers } = library?.library ?? {};
      return [resultTransfers, imageTransfers, assetTransfers].some(transfers => transfers !== undefined && transfers.size > 0);
    },
    restart: order => restart(order),
  });
  await appUpdates.init().catch(() => {
    appUpdates.status = 'failed';
    appUpdates.error = '更新缓存暂时不可用，请稍后重试。';
  });
  const { dispatchRequest, assetNetworkFetch } = createDispatcher({
    origin,
    demo,
    networkFetch,
    accountOwner,
    diagnostics,
    invitations,
    eyeMaskPreview: request => localEyeMaskPreview(request, origin),
    eyeMaskSettings: eyeMaskPreferences.handle,
    localEyeMask,
    ...(library && {
      library: {
        handle: library.handle,
        prepare: library.prepare,
        results: {
          observe: (...passed) => library.results.observe(...passed),
          recover: async owner => Promise.all([library.results.recover(owner), (await interim)?.recover(owner)]),
        },
      },
    }),
    updates: appUpdates,
    getAssetHandler: () => assetHandler,
  });
  const servePages = (root: string) => {
    assetHandler = createAssetHandler({ root, origin, networkFetch: assetNetworkFetch, live: development });
  };
  servePages(pageUpdates.root());

  // The window.
  const window = shell.window;
  setWindow(window);
  const health = createRuntimeDiagnostics({ app, file: inUserData('diagnostics/runtime-health.json') });
  health.watch(window);

  // What the pages may ask of the desktop.
  const channels = createChannels(getWindow, shell.session);
  channels.attach(window);
  const { confirmRefresh, openExternal } = createQuestions({
    getWindow,
    origin,
    leaving,
    dialogs,
    operations: shellOperations,
    demo,
  });
  const jianying = registerJianying({ channels, dialogs, operations: shellOperations, app, window });
  localFiles.register(channels);
  const downloads = await registerDownloadPreferences({
    app,
    session: shell.session,
    channels,
    dialogs,
    operations: shellOperations,
    origin,
    getOwner: accountOwner.getOwner,
  });

  // A restart for an update waits for everything above that writes files, and stands before every request.
  const gate = createUpdateRestart({
    session: persistence,
    getWindow,
    localFirst: library,
    downloadPreferences: downloads,
    jianying,
    getNativeBusy: localFiles.isBusy,
  });
  const restart = createRestartAction({
    app,
    leaving,
    getWindow,
    gate,
    handoff: ({ file, release }) =>
      handoffInstaller({
        directory: inUserData('app-updates'),
        file,
        release,
        program: join(resources, 'install-update.cjs'),
        system: startOptions.system,
      }),
  });
  shell.session.handle(request => {
    // The demonstration speaks with nobody outside.
    if (demo && !isTrusted(request.url, origin)) return Promise.reject(new Error('ERR_BLOCKED_BY_CLIENT'));
    return gate.handle(withSampleProjects(request, origin), dispatchRequest);
  });

  registerPaymentCheckout({
    channels,
    openWindow: options => window.openPrivate(launch.profile.askForPrivateWindow, options),
    getWindow,
    network: network.exchange,
    assetRoot: () => pageUpdates.root(),
    script: join(resources, 'in-page/cashier.js'),
  });
  registerSpeech({ channels, root: resources });
  registerRelease({
    channels,
    app,
    development,
    demo,
    pageUpdates,
    appUpdates,
    system: startOptions.system,
    invitations,
    protectedTexts: protection,
    getRoot: () => pageUpdates.root(),
    openExternal,
  });
  if (development) {
    watchPages(pageUpdates.root(), window, channels);
    channels.listen('desktop:refresh-preview', confirmRefresh);
    if (!demo) channels.listen('desktop:demo', startDemo);
  }

  const sleepAgain = keepAwake('正在生成和保存作品');
  window.on('closed', () => {
    appUpdates.close();
    library?.close();
    interim?.then(all => all.close());
    pageUpdates.close();
    health.close();
    sleepAgain();
    setWindow(null);
  });

  // Guards, menu, first page. When a page's process ends, the updates hear it first: they say which pages the guards load.
  pageUpdates.start();
  let popUpMenu = () => {};
  const requestClose = installGuards({
    window,
    origin,
    leaving,
    channels,
    dialogs,
    loadWorkspace: async url => {
      await pageUpdates.settled();
      await loadWorkspace(url);
    },
    openExternal,
    confirmRefresh,
    popUpMenu: () => popUpMenu(),
    download: shell.session.download,
    quit: quitWithoutAsking,
  });
  const { template: connectionMenu } = connectionModeMenu({
    connectionMode,
    notify: async notice => getWindow() && dialogs.message(notice),
  });
  popUpMenu = installMenu({
    app,
    window,
    channels,
    dialogs,
    diagnostics,
    connectionMenu,
    demo,
    development,
    openDownloadFolder: downloads.open,
    requestClose,
    confirmRefresh,
    previewSite: () => loadWorkspace(`${origin}/home.html`),
  });
  await shell.opened;
  // Closed while it was still empty: nobody was there to ask, and nothing to lose.
  if (!window.isOpen()) return quitWithoutAsking();
  await loadWorkspace(`${origin}/`);
  appUpdates.start();
  process.send?.({ ...startReport, state: 'open', origin, library: library?.library.root });
}
