/** The messages between the main process and its scripts in the pages, and the settings, names and addresses that both use. */

export type KeyAction = 'home' | 'refresh' | 'full-screen' | 'zoom-reset' | 'zoom-in' | 'zoom-out' | 'menu' | 'quit';

export type FromPage =
  /** The scripts in a new document can now receive `push` messages. */
  | { type: 'ready' }
  /** A call that waits for an `answer` with the same `id`. */
  | { type: 'call'; id: number; channel: string; args: unknown[] }
  /** A message without an answer. */
  | { type: 'send'; channel: string; value?: unknown }
  /** A navigation that a page started. It has been stopped, and the shell decides what happens instead. */
  | { type: 'navigate'; url: string; main: boolean; reload: boolean }
  /** A page tried to open an address in a new window. The shell decides what happens instead. */
  | { type: 'open'; url: string }
  /** A page started a download. */
  | { type: 'download'; url: string; name: string }
  | { type: 'key'; action: KeyAction }
  /** The page shows its exit dialog. */
  | { type: 'exit-shown' }
  | { type: 'resized' }
  /** The window went out of sight, or is back. */
  | { type: 'hidden'; value: boolean }
  /** The browser's own menu has moved the page into a window with tabs. */
  | { type: 'tabbed' };

export type ToPage =
  { type: 'answer'; id: number; value?: unknown; error?: string } | { type: 'push'; channel: string; value?: unknown };

/** The application menu as the page draws it. The page reports a choice as a list of indexes, one for each menu level. */
export interface MenuEntry {
  type: 'normal' | 'separator' | 'radio';
  label: string;
  keys: string;
  enabled: boolean;
  checked: boolean;
  submenu?: MenuEntry[];
}

/** The settings that the shell's scripts have before any page script runs. */
export interface PageSettings {
  origin: string;
  platform: string;
  localLibrary: boolean;
  development: boolean;
  demo: boolean;
  /** Lets the host page look for page updates. True in packaged programs and in development builds. */
  pageUpdates: boolean;
  /** The simulated cloud has a sample production. The host page then loads an extra script for it. */
  samples: boolean;
}

/** One of the shell's scripts runs in a JavaScript world of its own. Only that script can call the function `BINDING_NAME`. */
export const ISOLATED_WORLD = 'desktop';
export const BINDING_NAME = '__desktop';

/** Addresses of the cloud origin that the shell itself answers. */
export const PRIVATE_PATHS = {
  install: '/desktop/install',
  manifest: '/desktop/manifest.json',
  icon: '/desktop/icon.png',
  /** Receives a file that a page made, and saves it. */
  download: '/desktop/download',
  /** Receives bytes that belong to a `call` but are too large for a message. */
  bytes: '/desktop/bytes',
} as const;

/** Replaces bytes in a call's arguments. The bytes themselves were sent ahead to `PRIVATE_PATHS.bytes`. */
export interface SentAhead {
  $bytes: string;
}
