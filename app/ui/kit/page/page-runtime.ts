// Connects a page to the window around it. The order of the listeners decides which one gets a click on a link first: the rewards
// dialog, then the access check of team mode, then the frame client, which handles the links to other pages.
import { publish } from '../publish.ts';
import { retiredRoute } from '../../../rules/routes.ts';
import { desktop } from '../desktop.ts';
import { installFrameClient, allowClosingAfterSession } from './frame-client.ts';
import { installRewardsDialog } from '../account/rewards-dialog.tsx';
import { installTeamAccess } from '../account/team-access.ts';

export function installPageRuntime(): void {
  allowClosingAfterSession();
  publish('DaveduProjectAssetRoute', (address: string) => retiredRoute(address, location.href));
  installRewardsDialog();
  installTeamAccess();
  installFrameClient();
  makeRoomForTitleBar();
}

/** Leaves room for the title bar when a work page is opened directly in the desktop window. */
function makeRoomForTitleBar(): void {
  const { body, documentElement: root } = document;
  const canvas = document.getElementById('canvasApp') !== null;
  const workPage = body.id === 'studioRoot' || body.classList.contains('chat-page') || canvas;
  if (window.top !== window || !desktop.release() || body.hasAttribute('data-workspace-host') || !workPage) return;
  if (document.getElementById('desktopCaptionArea')) return;
  root.classList.add('desktop-direct');
  root.classList.toggle('desktop-canvas', canvas);
  const style = Object.assign(document.createElement('link'), { rel: 'stylesheet', href: '/desktop-chrome.css' });
  document.head.append(style);
  const area = document.createElement('div');
  area.id = 'desktopCaptionArea';
  area.setAttribute('aria-hidden', 'true');
  body.prepend(area);
}
