// Objects that pages publish on `window`, such as dialogs, motion, and their part in updates.

export type DialogVariant = 'image' | 'external' | 'refresh' | 'unsaved' | 'notice' | 'danger' | 'style' | 'rewrite';

export interface ConfirmOptions {
  variant?: DialogVariant | (string & {});
  title?: string | null;
  description?: string;
  note?: string | null;
  confirmText?: string;
  cancelText?: string;
  alertOnly?: boolean;
  defaultValue?: string;
  maxLength?: number;
  inputLabel?: string;
  inputMode?: string;
  externalUrl?: string;
}

export interface SiteConfirm {
  (options: ConfirmOptions & { prompt: true }): Promise<string | null>;
  (options?: string | (ConfirmOptions & { prompt?: false })): Promise<boolean>;
}

export interface StudioMotion {
  changeTheme(update: () => void, event?: Event): void;
}

export interface RestartOptions {
  discardUnsaved: boolean;
}
export type RestartCheck = (options: RestartOptions) => Promise<boolean> | boolean;

/** The host page's part in a restart for an update. The main process calls everything but `isDiscarding`. */
export interface UpdateRestartGate {
  /** Blocks the workspace and lets every page save its work. Rejects with what the user must finish first. */
  prepare(options?: Partial<RestartOptions>): Promise<boolean>;
  /** Asks every page again. Rejects if a page has changed since `prepare`. */
  verify(): Promise<boolean>;
  release(): void;
  /** True if the restart discards unsaved work: pages that are closing then neither save nor ask. */
  isDiscarding(): boolean;
}

/** The host page's part in an update of its pages, called by the main process. */
export interface UiUpdateGate {
  /** Whether the host and every page in it have started well. */
  healthy(): boolean;
  /** Blocks the workspace if its pages can reload without disturbing the user. Otherwise gives false. */
  prepare(): boolean;
  release(): void;
}

declare global {
  interface PageGlobals {
    RozudovuNotice?: { text(value: unknown): string; error(value: unknown): string };
    siteConfirm?: SiteConfirm;
    siteAlert?: (description: string) => Promise<boolean>;
    sitePrompt?: (title: string, defaultValue?: string, options?: ConfirmOptions) => Promise<string | null>;
    StudioMotion?: StudioMotion;
    __studioMotionReady?: boolean;
    __studioBackgroundReady?: boolean;
    /** Shows the daily sign-in and invitation page over the current page. `open` gives false for any other address. */
    DaveduRewardsModal?: { open(address: string, opener?: Element | null): boolean; close(): void };
    DaveduProjectAssetRoute?: (address: string) => string | null;
    DaveduDisclaimer?: { open(): void; ensureRegistration(): Promise<boolean>; resetRegistration(): void };
    RozudovuDemo?: { readonly enabled: boolean };
    DaveduUpdateRestart?: UpdateRestartGate;
    DaveduUiUpdateGate?: UiUpdateGate;
    /** A page's answers to the update gates; set them through `restart.ts`. */
    DaveduUpdateRestartPage?: (options?: Partial<RestartOptions>) => Promise<boolean>;
    DaveduUpdateRestartChecks?: RestartCheck[];
    DaveduUiUpdatePage?: () => boolean;
  }
}
