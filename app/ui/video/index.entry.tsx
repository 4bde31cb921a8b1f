// The start of the video page. The order of the calls matters: other scripts look for what is published here, and the workspace
// shows the page as soon as it is drawn.
import { installDisclaimer } from '../kit/account/disclaimer.tsx';
import { installRecharge } from '../kit/account/recharge/index.tsx';
import { installRewardDevice } from '../kit/account/reward-device.ts';
import { installBackdrop } from '../kit/page/page-chrome.tsx';
import { installProjects, mountProjects } from '../kit/projects/index.ts';
import { publishInvitation } from './account/invitation.ts';
import { followAdminChanges } from './admin-changes.ts';
import { followAssetChanges } from './assets/store.ts';
import { installSkillTab } from './assets/text-tabs/skills.ts';
import { installTextTab } from './assets/text-tabs/texts.tsx';
import { installBatchRunner } from './batch/index.ts';
import { followProjectChanges } from './composer/project-draft.ts';
import { installLegacyImport } from './legacy-import/index.tsx';
import { bindDialogs } from './modals.tsx';
import { drawPage } from './page.tsx';
import { installPlayer } from './player/player.tsx';
import { publishVideoPage } from './published.ts';
import { answerPageUpdates, answerRestarts } from './restart.ts';
import { installAnnouncements } from './services/announcement.tsx';
import { installCustomerService } from './services/contact.tsx';
import { installServices } from './services/install.ts';
import { init, startFailed } from './start.ts';
import { followServerTaskHistory } from './tasks/history-sync.ts';
import { installVersions } from './versions/index.ts';

/** Older versions made links to a batch and its project. Such a link now opens the composer of the current project. */
function leaveAutomationAddress(): void {
  const url = new URL(location.href);
  if (!url.searchParams.has('automation')) return;
  url.searchParams.delete('automation');
  url.searchParams.delete('project');
  url.hash = '#generate';
  history.replaceState(history.state, '', url);
}

leaveAutomationAddress();
installProjects();
publishVideoPage();
answerRestarts();
answerPageUpdates();

installSkillTab();
installTextTab();
drawPage();
mountProjects();
installBackdrop();
installRewardDevice();
installRecharge();
installDisclaimer();
installPlayer();
installBatchRunner();
installCustomerService();
installAnnouncements();
publishInvitation();

bindDialogs();
followServerTaskHistory();
followAdminChanges();
followAssetChanges();
followProjectChanges();
installServices();
installVersions();
installLegacyImport();
init().catch(startFailed);
