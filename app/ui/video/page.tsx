// The page as it stands when it opens. It is drawn once: every part then belongs to the file that binds it, and scripts of
// other features may add to it. A new view or dialog is a component of its own file, placed here.
import './page.css';
import { render, type VNode } from 'preact';
import { Button } from '../kit/design/button.tsx';
import { openPage } from '../kit/page/frame-client.ts';
import { drawSignIn, openConfigModal, SignInDialog } from './account/dialog.tsx';
import { placeLibrary } from './assets/index.ts';
import { AssetPreviewDialog } from './assets/panel.tsx';
import { ImagePreviewDialog } from './composer/image-preview.tsx';
import { Composer } from './composer/view.tsx';
import { TaskPanel } from './list/list.tsx';
import { PreviewDialog } from './player/player.tsx';
import { EditPromptDialog } from './player/regenerate.tsx';
import { AnnouncementButton, AnnouncementDialog } from './services/announcement.tsx';
import { ContactDialog } from './services/contact.tsx';
import { ClosedView, HomeView, ServicesView } from './services/entries.tsx';

/** Balance and account lie over the right end of each view's first line. */
function AccountBar(): VNode {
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
      <Button kind="quiet" id="rechargeEntryBtn" hidden>
        充值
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
      <ClosedView id="studioModelsView" title="模型/价格">
        当前账号可用的模型和价格，在“生成视频”的模型列表里。
      </ClosedView>
      <ClosedView id="studioApiView" title="API 管理">
        API 管理暂未开放。
      </ClosedView>
      <section id="studioAssetsView" class="studio-view" aria-label="资产库" hidden ref={placeLibrary} />
      <SignInDialog />
      <ImagePreviewDialog />
      <AssetPreviewDialog />
      <EditPromptDialog />
      <PreviewDialog />
      <ContactDialog />
      <AnnouncementDialog />
    </>
  );
}

export function drawPage(): void {
  const app = document.createElement('div');
  app.id = 'studioApp';
  render(<Page />, app);
  document.body.append(app);
  drawSignIn();
}
