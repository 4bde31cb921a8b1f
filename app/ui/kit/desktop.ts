// The bridges to the desktop program are in the top window, where frames of the same origin can use them, too. In a frame of
// another origin, or without the desktop program, every bridge is null.
import { messageOf } from '../../rules/failure.ts';
import type { DesktopBridges } from './contracts/bridges.ts';

function bridge<Name extends keyof DesktopBridges>(name: Name): DesktopBridges[Name] | null {
  try {
    const bridges: Partial<DesktopBridges> | null = window.top;
    return bridges?.[name] ?? null;
  } catch {
    return null;
  }
}

export const desktop = {
  files: () => bridge('RozudovuLocalFiles'),
  folders: () => bridge('DaveduProjectFolders'),
  downloads: () => bridge('DaveduDownloadSettings'),
  videoDownloads: () => bridge('DaveduVideoDownloads'),
  references: () => bridge('DaveduReferenceProcessing'),
  release: () => bridge('DaveduClientRelease'),
  externalLink: () => bridge('DaveduExternalLink'),
  invitation: () => bridge('DaveduInvitation'),
  checkout: () => bridge('DaveduPaymentCheckout'),
  jianying: () => bridge('RozudovuJianyingDesktop'),
  protectedText: () => bridge('DaveduProtectedText'),
};

/** True when the media library keeps this account's files on the disk. */
export const localMode = (): boolean => desktop.files()?.enabled === true;

/** The message of a refused bridge call, without the prefix that names the channel. */
export const bridgeMessage = (error: unknown): string =>
  messageOf(error).replace(/^Error invoking remote method '[^']*': (?:Error: )?/, '');
