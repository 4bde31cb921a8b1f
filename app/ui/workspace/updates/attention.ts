// Whether a dialog would interrupt the user now.

const takesSpace = (element: Element) => element.getClientRects().length > 0;

/**
 * An element that matches but has no box on the page, such as one inside a hidden parent, doesn't
 * count.
 */
export const hasOpenDialog = (document: Document): boolean =>
  [...document.querySelectorAll('dialog[open], [aria-modal="true"], #desktopExitModal:not([hidden])')].some(takesSpace);

export const playsMedia = (document: Document): boolean =>
  [...document.querySelectorAll<HTMLMediaElement>('video, audio')].some(media => !media.paused && !media.ended);
