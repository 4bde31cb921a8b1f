/** The program's names, folders and start options, and the state that all of the main process shares. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { LibraryPlaces } from './library/root.ts';
import { createInvitationLinks } from './payments/invitations.ts';
import { createWorkspaceLoader } from './road/workspace-loader.ts';
import { createApp } from './shell/app.ts';
import { nativeDialogs } from './shell/dialogs.ts';
import { namesOf, readStartOptions } from './shell/flavour.ts';
import { createLeaving } from './shell/leaving.ts';
import type { MainWindow } from './shell/window.ts';

export const resources = import.meta.dirname;
export const readJson = (file: string) => JSON.parse(readFileSync(join(resources, file), 'utf8')) as Record<string, unknown>;

export const startOptions = readStartOptions(process.argv, process.env);
export const demo = startOptions.flavour === 'demo';
export const development = startOptions.flavour !== 'release';
export const names = namesOf(startOptions.flavour);
export const withLibrary = !demo || startOptions.localFirstDemo;
export const dialogs = nativeDialogs();

export const app = createApp({
  name: names.application,
  version: String(readJson('package.json')['version']),
  packaged: startOptions.packaged,
  resources,
  userData: startOptions.userData,
});
export const inUserData = (...path: string[]) => join(app.folder('userData'), ...path);
/** The demonstration always runs on a simulated cloud. */
export const simulatedCloud = startOptions.cloud || (demo ? inUserData('experience') : '');
/** A cloud that this program itself simulates always has sample works. */
export const samples = startOptions.sampleWorks || (simulatedCloud !== '' && !simulatedCloud.startsWith('http://127.0.0.1:'));
/** Works from a simulated cloud get their own library folder, so that they don't mix with real works. */
const places = simulatedCloud ? namesOf('demo') : names;
export const libraryPlaces: LibraryPlaces = {
  desktop: app.folder('desktop'),
  root: startOptions.mediaRoot || join(app.folder('desktop'), ...places.libraryFolder),
  legacyRoot: join(app.folder('documents'), places.oldLibraryFolder),
  configFile: inUserData('local-media-settings.json'),
};

export const leaving = createLeaving();
let mainWindow: MainWindow | null = null;
/** Null before the main window exists and after it has closed. */
export const getWindow = () => mainWindow;
export const setWindow = (window: MainWindow | null) => {
  mainWindow = window;
};

export const quitWithoutAsking = () => {
  leaving.exiting = true;
  app.quit();
};

export const invitations = createInvitationLinks({
  app,
  getWindow,
  origin: () => startOptions.origin || String(readJson('config.json')['cloudOrigin']),
  installerFile: simulatedCloud ? process.env['DAVEDU_INVITATION_FIXTURE'] : undefined,
});
export const loadWorkspace = createWorkspaceLoader({ getWindow, showError: (_window, box) => dialogs.message(box) });
