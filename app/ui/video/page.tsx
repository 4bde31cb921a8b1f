// The page's markup. It is drawn once, when the page opens. After that, the code of each feature changes its own part. A new view
// or dialog is a component in a file of its own, placed here.
import './page.css';
import { render, type VNode } from 'preact';
import { Button } from '../kit/design/button.tsx';
import { openPage } from '../kit/page/frame-client.ts';
import { bindAccountUi, SignInDialog } from './account/dialog.tsx';
import { openConfigModal } from './account/mode.ts';
import { followAccount } from './account/sign-in.ts';
import { accountFollower } from './account-change.ts';
import { placeLibrary } from './assets/index.ts';
import { AssetPreviewDialog } from './assets/panel.tsx';
import { ImagePreviewDialog } from './composer/image-preview.tsx';
import { Composer } from './composer/view.tsx';
import { DownloadDialog } from './downloads/dialog.tsx';
import { HistoryDialog } from './history/dialog.tsx';
import { TaskPanel } from './list/list.tsx';
import { PreviewDialog } from './player/player.tsx';
import { EditPromptDialog } from './player/regenerate.tsx';
import { AnnouncementButton, AnnouncementDialog } from './services/announcement.tsx';
import { ContactDialog } from './services/contact.tsx';
import { HomeView, ServicesView } from './services/entries.tsx';

/** Credits and account are shown over the right end of each view's first line. */
function AccountBar(): VNode {
  // These are starting values: the credits read "--", and the recharge and admin buttons are
  // hidden. The page is drawn once and this component holds no state, so later changes reach these
  // elements from outside, through their ids. Renaming an id here breaks the code that looks it
  // up.
  return (
    <header class="account-bar">
      <h1 id="studioPageTitle" class="only-read" tabIndex={-1}>
        视频生成
      </h1>
      <AnnouncementButton />
      <Button
        kind="quiet"
        class="only-icon"
        icon="message-circle"
        id="customerServiceBtn"
        title="联系客服"
        aria-label="联系客服"
      />
      <span class="money number">
        余额 <span id="creditText">--</span>
      </span>
      <Button kind="quiet" icon="wallet-cards" id="rechargeEntryBtn" hidden>
        自助充值
      </Button>
      <Button kind="quiet" id="adminEntryBtn" hidden onClick={() => openPage('/admin')}>
        后台管理
      </Button>
      <Button kind="quiet" icon="circle-user-round" id="configBtn" aria-label="登录账号" onClick={openConfigModal}>
        <span id="studioAccountName" class="one-line">
          登录账号
        </span>
      </Button>
    </header>
  );
}

/**
 * The views lie side by side in one fragment, so they become direct children of the element that
 * `drawPage` makes. The generate, models, API and asset views start hidden. The models and API
 * sections are drawn empty, while the asset section is handed to `placeLibrary` through its ref.
 * Preact calls that ref during `render`, when the section isn't in the document yet, so
 * `placeLibrary` must work with the element it receives and not search the document for it.
 */
function Page(): VNode {
  return (
    <>
      <AccountBar />
      <HomeView />
      <ServicesView />
      <main id="studioGenerateView" class="studio-view" hidden>
        <Composer />
        <TaskPanel />
      </main>
      <section id="studioModelsView" class="studio-view" aria-label="模型/价格" hidden />
      <section id="studioApiView" class="studio-view" aria-label="API 管理" hidden />
      <section id="studioAssetsView" class="studio-view" aria-label="资产库" hidden ref={placeLibrary} />
      <SignInDialog />
      <ImagePreviewDialog />
      <AssetPreviewDialog />
      <EditPromptDialog />
      <DownloadDialog />
      <HistoryDialog />
      <PreviewDialog />
      <ContactDialog />
      <AnnouncementDialog />
    </>
  );
}

/**
 * Call this once per document. Each call appends another `studioApp`, so a second one would
 * duplicate the ids, and page.test.ts demands that a looked-up id exists exactly once. What the
 * body already holds stays in place.
 */
export function drawPage(): void {
  const app = document.createElement('div');
  app.id = 'studioApp';
  render(<Page />, app);
  document.body.append(app);
  // Both calls come after the append, because `render` has then built the whole tree and a lookup
  // in the document can find its elements.
  followAccount(accountFollower);
  bindAccountUi();
}
