/** The interfaces through which most of the program uses the desktop. They don't depend on the browser's protocol. */
import type { Fetch } from '../road/fetch.ts';
import type { Channel, PushChannel } from '../rules/bridges.ts';
import type { DownloadEnd } from '../rules/manual-downloads.ts';

/** Ends a subscription. */
export type Unsubscribe = () => void;

export type Folder = 'userData' | 'appData' | 'home' | 'desktop' | 'documents' | 'downloads' | 'temp' | 'resources';

/** How a process of the browser ended. `reason` is a word such as `crashed`. */
export interface ProcessGone {
  reason: string;
  exitCode: number;
}

/** The application as a whole: its name, its folders, and how it ends. */
export interface DesktopApp {
  readonly name: string;
  readonly version: string;
  /** True in builds made for users. They ignore the settings for previews and tests. */
  readonly packaged: boolean;
  folder(name: Folder): string;
  /** Ends the program. Resolves when all work of `holdQuit` has ended; the process ends soon after. */
  quit(): Promise<void>;
  /** Runs `work` once before the program ends, and waits for it. If the work fails, the program ends all the same. */
  holdQuit(work: () => Promise<void>): void;
  /** Makes the program start again when it ends. The returned function cancels that. */
  relaunch(): () => void;
  /** Memory of every process of the application, this one included. */
  metrics(): Promise<{ workingSetKiB: number; privateKiB: number }[]>;
  onGpuGone(listener: (gone: ProcessGone) => void): Unsubscribe;
}

export interface WindowEvents {
  /** The window has been closed. It never opens again. */
  closed: [];
  /** Another top-level document has replaced the last one. */
  navigated: [];
  /** How a load of the top-level document has ended: `loaded` or `load-failed`. */
  loaded: [];
  'load-failed': [];
  /** The page's process ended. */
  gone: [ProcessGone];
  /** The engine reports an error that no script of the page caught, or a script that it can't read. */
  'script-error': [];
  unresponsive: [];
  responsive: [];
}

/** The main window. Once it is destroyed, `run` rejects, and the other commands do nothing. */
export interface DesktopWindow {
  isDestroyed(): boolean;
  /** Address of the top-level document; empty before the first load. */
  url(): string;
  /** Loads a top-level document. Rejects with the code `ERR_ABORTED` if the load was cancelled, refused or replaced. */
  load(url: string): Promise<void>;
  /** Loads the document again. Ignores the cache, except after the page's process has ended. */
  reload(): Promise<void>;
  /**
   * Calls a function in the page's main frame and waits for its promise; arguments and result travel as JSON.
   * `window.run('name => globalThis[name]?.()', 'siteAlert')`
   */
  run(source: string, ...args: unknown[]): Promise<unknown>;
  /** Sends a message to the page. */
  push(channel: DesktopChannel, value?: unknown): void;
  /** Restores, shows and focuses. */
  bringForward(): void;
  minimize(): void;
  toggleFullScreen(): void;
  on<E extends keyof WindowEvents>(event: E, listener: (...args: WindowEvents[E]) => void): Unsubscribe;
}

export interface PrivateWindowOptions {
  /** The page can't change it. */
  title: string;
  background: string;
  size(parent: { width: number; height: number }): { width: number; height: number };
  /** Carries the window's requests, with the cookies of the window's own storage. */
  network: Fetch;
  /** Called before a frame loads another document or follows a redirect. If it returns false, the page stays as it is. */
  allows(url: string, mainFrame: boolean): boolean;
}

/** A window with storage of its own, in memory. Its pages get no permission, no further window, no download and no bridge. */
export interface PrivateWindow {
  readonly closed: Promise<void>;
  /** Resolves when the document has been read. `onDocument` is called for this document and for every later one. */
  load(url: string, onDocument: () => void): Promise<void>;
  /** Runs a script that can use the page's document but is separate from the page's own scripts. */
  runIsolated(source: string): Promise<void>;
  bringForward(): void;
  close(): Promise<void>;
}

export type OpenPrivateWindow = (options: PrivateWindowOptions) => Promise<PrivateWindow>;

/** A download of the user. Nothing is read before `save`, so the user may take any time to choose a folder. */
export interface DesktopDownload {
  /** The known addresses of the file: the requested one first, the final one last. */
  readonly urlChain: readonly string[];
  /** Comes from the server, the page or the address. It isn't always a safe file name. */
  readonly suggestedName: string;
  readonly receivedBytes: number;
  /** 0 if the size isn't known. */
  readonly totalBytes: number;
  /** Writes the file to `path`, where an empty file may have reserved the name. Resolves when the download has ended. */
  save(path: string): Promise<'completed' | 'cancelled' | 'interrupted'>;
  cancel(): void;
}

/** What all documents of the window share. The cookies and the connection to the cloud aren't here: pages never see them. */
export interface DesktopSession {
  /** Sets the function that answers the window's requests. The shell answers a few of them itself. */
  handle(answer: Fetch): void;
  /** Gets every download of the window. If the handler ends without `save`, the download is cancelled. */
  onDownload(handler: (download: DesktopDownload) => Promise<DownloadEnd>): Unsubscribe;
}

export type DesktopChannel = Channel | PushChannel;

/**
 * The messages of the pages' bridges. A handler gets only calls from the main frame of the main window, while it shows the cloud
 * origin. Other calls that expect an answer are refused with the text `refusal`; other one-way messages are dropped.
 */
export interface Channels {
  handle<A extends unknown[], R>(channel: DesktopChannel, refusal: string, answer: (...args: A) => R | Promise<R>): void;
  listen(channel: DesktopChannel, on: (value: unknown) => void): void;
  /** Sends a message to the main window. Does nothing while there is none. */
  push(channel: DesktopChannel, value?: unknown): void;
}

export interface MessageBox {
  type?: 'info' | 'warning' | 'error' | 'question';
  title?: string;
  message: string;
  detail?: string;
  /** Default: one button "确定". */
  buttons?: string[];
  defaultId?: number;
  /** The result if the user closes the box without pressing a button. Default: the last button. */
  cancelId?: number;
}

/** The system's own dialogs. */
export interface NativeDialogs {
  /** Index of the pressed button. */
  message(box: MessageBox): Promise<number>;
  /** Resolves with the chosen path, or with an empty text if the user closed the chooser. */
  chooseFolder(options: { title: string; startIn?: string }): Promise<string>;
  chooseFile(options: { title: string; startIn?: string; filter?: FileFilter }): Promise<string>;
  saveFile(options: { title: string; path: string; filter?: FileFilter }): Promise<string>;
}

export interface FileFilter {
  name: string;
  extensions: string[];
}

/** What the system's own programs do with files and addresses. */
export interface ShellOperations {
  /** Opens a file or folder with the system's program for it; resolves with an error text, empty when it went well. */
  openPath(path: string): Promise<string>;
  showInFolder(path: string): Promise<void>;
  /** Moves a file or folder to the system's trash; rejects when it is still where it was. */
  trash(path: string): Promise<void>;
  /** Opens an http or https address in the user's browser. */
  openExternal(url: string): Promise<void>;
}

/**
 * Texts that only the current user of this computer can read again.
 * The key is stored in the system's key store ("system"). If that isn't possible, it is in a file that only this user may read
 * ("file").
 */
export interface TextProtection {
  readonly keptBy: 'system' | 'file';
  /** The key store can't be read now, but may hold the key of earlier texts. This run uses another key. */
  readonly refused?: boolean;
  seal(text: string): string;
  /** Throws when the text was changed or sealed with another key. */
  unseal(sealed: string): string;
}

/** An entry of the application menu. The menu is read again each time it opens, so `enabled` and `checked` may change. */
export interface MenuItem {
  id?: string;
  type?: 'normal' | 'separator' | 'radio';
  label?: string;
  /** The shortcut that is shown beside the label. The window handles the keys themselves. */
  keys?: string;
  enabled?: boolean;
  checked?: boolean;
  submenu?: MenuItem[];
  click?: () => unknown;
}
