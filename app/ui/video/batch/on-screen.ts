import { inView } from '../../kit/page/visible.ts';

/** Whether every frame around this page is shown. The script workbench's frame learns nothing when the workspace leaves its page. */
export function framesAreShown(): boolean {
  for (let page: Window = window; page.frameElement; page = page.parent) {
    if (!page.frameElement.checkVisibility({ visibilityProperty: true })) return false;
    if (page.parent.RozudovuWorkspace?.isActive() === false) return false;
  }
  return true;
}

export const isOnScreen = (part: Element | null): boolean =>
  inView() && Boolean(part?.getClientRects().length) && framesAreShown();
