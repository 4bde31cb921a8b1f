// What every page publishes: dialogs, motion, and its answers to the update gates.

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

/** The host's half of a restart for an update. The main process calls all but the last. */
export interface UpdateRestartGate {
  /** Holds the workspace still and has every page save; rejects with what the user must finish first. */
  prepare(options?: Partial<RestartOptions>): Promise<boolean>;
  /** Whether everything is still as it was. */
  verify(): Promise<boolean>;
  release(): void;
  /** For pages that are being left: unsaved work is to go. */
  isDiscarding(): boolean;
}

/** The host's half of an update of its pages, called by the main process. */
export interface UiUpdateGate {
  /** Whether the host and every page in it have started well. */
  healthy(): boolean;
  /** Holds the workspace still if nobody would miss anything when its pages load anew. */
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
    /** The daily sign-in and invitation page over the current page; false when the address is another page's. */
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
