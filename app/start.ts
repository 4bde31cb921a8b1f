/**
 * Starts the services, from the session to the first page. Read `start` at the end of the file first. Each step uses the results
 * of the steps above it. If a step needs something from a later step, it gets a function that it can call later.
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
import { openShell, type Shell } from './shell/index.ts';
import type { Launch } from './shell/launch.ts';
import { createQuestions, installMenu } from './shell/menu.ts';
import { shellOperations } from './shell/operations.ts';
import type { ProtectedTexts } from './shell/protection.ts';
import type { MainWindow } from './shell/window.ts';
import { registerSpeech } from './speech/index.ts';
import { PUBLIC_KEY } from './updates/build-settings.ts';
import {
  AppUpdates,
  createRestartAction,
  createUiUpdateService,
  createUpdateRestart,
  createUpdateTransport,
  handoffInstaller,
  type RestartOrder,
} from './updates/index.ts';

/** Sent to the start script or the test that started this program. */
const startReport: Record<string, unknown> = {};

/** The network, or a simulated cloud in its place. Packaged programs contain no simulated cloud. */
async function openNetwork(): Promise<Network> {
  // A simulated cloud needs both conditions. Its modules are imported inside this branch, so a
  // normal start doesn't load them.
  if (process.env.DAVEDU_PACKAGED !== '1' && simulatedCloud) {
    // The setting has two forms: a local address means a cloud that runs in another process, and
    // anything else is the folder of a cloud created in this process.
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
    // `start` sends this report at its end, so whoever started the program can sign in with the
    // sample accounts.
    Object.assign(startReport, { accounts: sampleAccounts(cloud.inside), password: SAMPLE_PASSWORD });
    return simulatedNetwork(cloud.fetch);
  }
  return createNetwork();
}

/** Pages ask for the projects on this computer. If `samples` is set, they also get the projects of the simulated cloud. */
function withSampleProjects(request: Request, origin: string): Request {
  const list = `${origin}/api/library/projects`;
  // The whole address must match, so a list request with further query parameters passes
  // unchanged. The new request drops `storage=local` but keeps the headers and the abort signal,
  // so a page can still cancel it.
  const asksForList = samples && request.method === 'GET' && request.url === `${list}?storage=local`;
  return asksForList ? new Request(list, { headers: request.headers, signal: request.signal }) : request;
}

/**
 * These types follow from what the functions return. A value added to a return object is at once
 * available to the later steps.
 */
type Session = Awaited<ReturnType<typeof openSession>>;
type Files = Awaited<ReturnType<typeof openFiles>>;
type Updates = Awaited<ReturnType<typeof openUpdates>>;
type Desktop = Awaited<ReturnType<typeof openDesktop>>;

/** The session and its connection to the cloud. */
async function openSession(origin: string, keyStore: Promise<ProtectedTexts>) {
  const network = await openNetwork();
  const connectionMode = await createConnectionMode({ file: inUserData('connection-mode.json'), session: network });
  // The caller passes the key store as a promise, so it can still be opening while the network is
  // set up. The cookie jar is the first to need it.
  const protection = await keyStore;
  const session = { cookies: await CookieJar.open({ file: inUserData('session'), origin, protection }) };
  const persistence = installSessionPersistence({ app, session, origin });
  const accountOwner = createAuthOwner(origin);
  const sessionFetch = createSessionNetworkFetch(session, network.exchange);
  // Requests pass through layers that are built here from the inside out. `networkFetch` below
  // goes through video delivery to `diagnostics.fetch`, which is given the cloud fetch, then
  // `persistence`, then `sessionFetch`, and at last `network.exchange`. A layer can only use the
  // ones created before it.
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
  return { origin, network, connectionMode, protection, persistence, accountOwner, diagnostics, networkFetch };
}

/** The media library, and the access to other files of the user. */
async function openFiles({ origin, network, accountOwner, diagnostics, networkFetch }: Session, libraryRoot: string) {
  const localFiles = createLocalFiles({
    dialogs,
    operations: shellOperations,
    getOwner: accountOwner.getOwner,
    // `library` is declared further down and needs `localFiles` itself, so it is reached through a
    // function. Calling this or `repairEditorPaths` before that declaration has run would throw a
    // ReferenceError.
    getLibrary: () => library?.library ?? null,
    repairEditorPaths: async owner => library && repairDialog({ library: library.library, owner, app, dialogs }),
  });
  // Shared by the library and the interim store, so both use the same owner, network and places.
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
  // Null means that the program runs without a library. The later steps must allow for that, and
  // do so with `?.` or a condition.
  const library: LocalFirst | null = withLibrary ? createLocalFirst(libraryOptions) : null;
  await library?.init(libraryRoot);
  // Opened after `init`, because it gets the initialised library. The result is a promise that
  // isn't awaited here, so the start goes on while it opens; users of `interim` must await it and
  // allow for null.
  const interim = library && openInterim(libraryOptions, library.library);
  return { localFiles, library, interim };
}

/**
 * What the updates ask of the steps after them. Both functions are supplied by `start`, which can
 * fill them in only once those steps have run.
 */
interface UpdateActions {
  /** Serves the pages in this folder from now on. */
  servePages(root: string): void;
  restart(order: RestartOrder): Promise<void>;
}

/** Updates of the pages, and of the whole program. */
async function openUpdates({ origin, network, networkFetch }: Session, { library }: Files, actions: UpdateActions) {
  const pageUpdates = await createUiUpdateService({
    app,
    bundledRoot: join(resources, 'ui'),
    origin,
    fetcher: networkFetch,
    enabled: app.packaged || (development && process.env['DAVEDU_UI_UPDATE_PREVIEW'] === '1'),
    getWindow,
    onRoot: actions.servePages,
  });
  const appUpdates = new AppUpdates({
    directory: inUserData('app-updates'),
    origin,
    currentVersion: app.version,
    enabled: startOptions.system.platform === 'win32' && startOptions.system.arch === 'x64',
    system: startOptions.system,
    verificationKey: startOptions.updateKey || PUBLIC_KEY,
    fetcher: createUpdateTransport({ exchange: network.exchange }),
    // The sets are read at each call, so the answer is current. One running transfer is enough to
    // be busy; without a library the three values are undefined and the answer is false.
    isBusy: () => {
      const { resultTransfers, imageTransfers, assetTransfers } = library?.library ?? {};
      return [resultTransfers, imageTransfers, assetTransfers].some(transfers => transfers !== undefined && transfers.size > 0);
    },
    restart: actions.restart,
  });
  // A broken update cache must not stop the program from starting. The failure is kept as a status
  // with a message for the user, and the start goes on.
  await appUpdates.init().catch(() => {
    appUpdates.status = 'failed';
    appUpdates.error = '更新缓存暂时不可用，请稍后重试。';
  });
  return { pageUpdates, appUpdates };
}

/**
 * Answers the requests of the pages from the page files, the disk or the cloud. `servePages` chooses the folder of the page
 * files.
 */
function answerRequests(session: Session, { library, interim }: Files, { pageUpdates, appUpdates }: Updates) {
  const { origin, accountOwner, diagnostics, networkFetch } = session;
  const eyeMaskPreferences = createEyeMaskPreferences({
    file: inUserData('eye-mask-preferences.json'),
    origin,
    getOwner: accountOwner.getOwner,
  });
  // The dispatcher and the asset handler need each other: the handler is created with
  // `assetNetworkFetch`, which comes from the dispatcher. So the dispatcher gets a function that
  // reads this variable at the time of a request.
  let assetHandler: Fetch;
  const { dispatchRequest, assetNetworkFetch } = createDispatcher({
    origin,
    demo,
    networkFetch,
    accountOwner,
    diagnostics,
    invitations,
    eyeMaskPreview: request => localEyeMaskPreview(request, origin),
    eyeMaskSettings: eyeMaskPreferences.handle,
    localEyeMask: createLocalEyeMask({ origin, networkFetch, getRevision: accountOwner.getRevision }),
    ...(library && {
      library: {
        handle: library.handle,
        prepare: library.prepare,
        results: {
          observe: (...passed) => library.results.observe(...passed),
          // An owner's results may be in the library or in the interim store, so both are
          // searched. If the interim store is still opening, this waits for it; if it is null,
          // only the library is used.
          recover: async owner => Promise.all([library.results.recover(owner), (await interim)?.recover(owner)]),
        },
      },
    }),
    updates: appUpdates,
    getAssetHandler: () => assetHandler,
  });
  // Replaces the handler as a whole. Because the dispatcher asks for it again through
  // `getAssetHandler`, a new folder takes effect without a new dispatcher.
  const servePages = (root: string) => {
    assetHandler = createAssetHandler({ root, origin, networkFetch: assetNetworkFetch, live: development });
  };
  // Must run before the function returns, or the first request would find no handler.
  servePages(pageUpdates.root());
  return { dispatchRequest, servePages };
}

/** Opens the channels through which pages call the desktop program. */
async function openDesktop({ session, window }: Shell, { origin, accountOwner }: Session, { localFiles }: Files) {
  // The channels come first because the registrations below add their handlers to them.
  const channels = createChannels(getWindow, session);
  channels.attach(window);
  const questions = createQuestions({ getWindow, origin, leaving, dialogs, operations: shellOperations, demo });
  const jianying = registerJianying({ channels, dialogs, operations: shellOperations, app, window });
  localFiles.register(channels);
  const downloads = await registerDownloadPreferences({
    app,
    session,
    channels,
    dialogs,
    operations: shellOperations,
    origin,
    getOwner: accountOwner.getOwner,
  });
  // The functions of `questions` are spread into the result, so `confirmRefresh` and
  // `openExternal` can be taken directly from `desktop`.
  return { channels, jianying, downloads, ...questions };
}

/** `restart` ends the program for an update. Before that, `gate` refuses new writes and waits for the running ones. */
function prepareRestarts({ persistence }: Session, { library, localFiles }: Files, { downloads, jianying }: Desktop) {
  // The gate gets every part that may be writing: the session, the library, the download
  // preferences, the editor export and the local files. A new service that writes files must be
  // added here, or a restart won't wait for it.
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
    // Passes the installer file and its release to a separate program in the resources folder,
    // with the same update directory that `AppUpdates` uses.
    handoff: ({ file, release }) =>
      handoffInstaller({
        directory: inUserData('app-updates'),
        file,
        release,
        program: join(resources, 'install-update.cjs'),
        system: startOptions.system,
      }),
  });
  return { gate, restart };
}

/** Registers more services for the pages, such as payment and speech. */
function registerPageServices(launch: Launch, window: MainWindow, session: Session, updates: Updates, desktop: Desktop) {
  const { pageUpdates, appUpdates } = updates;
  const { channels, openExternal, confirmRefresh } = desktop;
  registerPaymentCheckout({
    channels,
    openWindow: options => window.openPrivate(launch.profile.askForPrivateWindow, options),
    getWindow,
    network: session.network.exchange,
    // Asked anew each time, because a page update can change the folder while the program runs. A
    // fixed path would keep pointing to the old pages.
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
    protectedTexts: session.protection,
    getRoot: () => pageUpdates.root(),
    openExternal,
  });
  // Everything below is for development: reloading changed pages and starting the demonstration.
  // The demonstration itself can't start another one.
  if (!development) return;
  watchPages(pageUpdates.root(), window, channels);
  channels.listen('desktop:refresh-preview', confirmRefresh);
  if (!demo) channels.listen('desktop:demo', startDemo);
}

/** Adds the menu, checks which addresses the window may open, and may ask the user before the window closes. */
function equipWindow({ session: windowSession, window }: Shell, session: Session, updates: Updates, desktop: Desktop) {
  const { origin, connectionMode, diagnostics } = session;
  const { channels, downloads, confirmRefresh, openExternal } = desktop;
  // The guards and the menu need each other: `installMenu` takes `requestClose` from the guards,
  // and the guards open the menu. This empty function stands in until `installMenu` returns the
  // real one.
  let popUpMenu = () => {};
  const requestClose = installGuards({
    window,
    origin,
    leaving,
    channels,
    dialogs,
    loadWorkspace: async url => {
      // Wait until the page updates have decided on a folder, so that the window doesn't load
      // pages that are about to be replaced.
      await updates.pageUpdates.settled();
      await loadWorkspace(url);
    },
    openExternal,
    confirmRefresh,
    // The arrow function reads the variable when it is called. Passing `popUpMenu` itself would
    // hand over the empty function for good.
    popUpMenu: () => popUpMenu(),
    download: windowSession.download,
    quit: quitWithoutAsking,
  });
  const { template: connectionMenu } = connectionModeMenu({
    connectionMode,
    // Without a window there is nothing to show the notice on, so it is dropped.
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
}

/**
 * Starts the services in order while the browser opens its window. `libraryRoot` is the library's folder, empty without a
 * library.
 */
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
    // A page may hold up its unloading; these two flags say that the user or the program has
    // already agreed to leave it.
    mayUnload: () => leaving.exiting || leaving.refreshApproved,
  });
  const session = await openSession(origin, keyStore);
  const files = await openFiles(session, libraryRoot);
  // `requests` and `restart` are declared further down, since both are built from `updates`. The
  // arrow functions delay the access until a call. A call before those declarations have run would
  // throw a ReferenceError, so neither action may be used while the updates are being opened.
  const updates = await openUpdates(session, files, {
    servePages: root => requests.servePages(root),
    restart: order => restart(order),
  });
  const requests = answerRequests(session, files, updates);

  const { window } = shell;
  setWindow(window);
  const health = createRuntimeDiagnostics({ app, file: inUserData('diagnostics/runtime-health.json') });
  health.watch(window);
  const desktop = await openDesktop(shell, session, files);
  const { gate, restart } = prepareRestarts(session, files, desktop);
  // From here on, page requests are answered. The list of projects may be rewritten first, then
  // the gate decides whether the request may go on, and `dispatchRequest` finds the answer. This
  // must be in place before `loadWorkspace` below asks for the first page.
  shell.session.handle(request => {
    // The demonstration doesn't let its pages reach other sites.
    if (demo && !isTrusted(request.url, origin)) return Promise.reject(new Error('ERR_BLOCKED_BY_CLIENT'));
    return gate.handle(withSampleProjects(request, origin), requests.dispatchRequest);
  });
  registerPageServices(launch, window, session, updates, desktop);

  const allowSleep = keepAwake('正在生成和保存作品');
  // Registered before the wait for the window, so the services are also closed if the user closes
  // it during the start.
  window.on('closed', () => {
    updates.appUpdates.close();
    files.library?.close();
    // The interim store may still be opening, so it is closed once its promise resolves. Without a
    // library it is null and there is nothing to close.
    files.interim?.then(all => all.close());
    updates.pageUpdates.close();
    health.close();
    allowSleep();
    setWindow(null);
  });

  // Start the page updates before `equipWindow`, because both react when a page's process ends. The updates must first decide
  // which pages the window loads next.
  updates.pageUpdates.start();
  equipWindow(shell, session, updates, desktop);
  await shell.opened;
  // The user closed the window before it showed a page, so there is nothing to save or to ask.
  if (!window.isOpen()) return quitWithoutAsking();
  // The first page loads after the handler, channels, guards and menu are ready, because the page
  // may use them at once.
  await loadWorkspace(`${origin}/`);
  // Left until the first page has loaded, so that the updates of the program don't compete with
  // the start.
  updates.appUpdates.start();
  // `process.send` exists only if the parent process opened a message channel; in a normal start
  // this line does nothing. The parent can take `open` as the sign that the first page is loaded.
  process.send?.({ ...startReport, state: 'open', origin, library: files.library?.library.root });
}
