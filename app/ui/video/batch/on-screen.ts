import { inView } from '../../kit/page/visible.ts';

/** Whether every frame around this page is shown. The script workbench's frame learns nothing when the workspace leaves its page. */
export function framesAreShown(): boolean {
  for (let page: Window = window; page.frameElement; page = page.parent) {
    if (!page.frameElement.checkVisibility({ visibilityProperty: true })) return false;
    if (page.parent.RozudovuWorkspace?.isActive() === false) return false;
  }
  return true;
}

/** A page that is held still for a restart counts as out of sight: what it sent now would be refused, and count as a failure. */
export const isOnScreen = (part: Element | null): boolean =>
  inView() && !document.body.inert && Boolean(part?.getClientRects().length) && framesAreShown();
