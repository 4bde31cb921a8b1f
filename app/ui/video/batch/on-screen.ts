import { inView } from '../../kit/page/visible.ts';

/**
 * True when this page and all frames around it are shown. Every frame is checked, because the video page inside the script
 * workbench gets no event when the workspace shows another page.
 */
export function framesAreShown(): boolean {
  for (let page: Window = window; page.frameElement; page = page.parent) {
    if (!page.frameElement.checkVisibility({ visibilityProperty: true })) return false;
    if (page.parent.RozudovuWorkspace?.isActive() === false) return false;
  }
  return true;
}

/**
 * True when the part is visible and the page isn't locked for a restart of the program. A shot sent during a restart would be
 * refused, and would count as failed.
 */
export const isOnScreen = (part: Element | null): boolean =>
  inView() && !document.body.inert && Boolean(part?.getClientRects().length) && framesAreShown();
