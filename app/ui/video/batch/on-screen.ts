import { inView } from '../../kit/page/visible.ts';

/**
 * Whether every frame around this page is shown. All are checked, because the video page inside the script workbench isn't told
 * when the workspace shows another page.
 */
export function framesAreShown(): boolean {
  for (let page: Window = window; page.frameElement; page = page.parent) {
    if (!page.frameElement.checkVisibility({ visibilityProperty: true })) return false;
    if (page.parent.RozudovuWorkspace?.isActive() === false) return false;
  }
  return true;
}

/**
 * Also false while the page is locked for a restart of the program: a shot sent then would be refused, and would count as failed.
 */
export const isOnScreen = (part: Element | null): boolean =>
  inView() && !document.body.inert && Boolean(part?.getClientRects().length) && framesAreShown();
