// The daily sign-in or the invitations, as a page of the workspace or inside its rewards dialog.
import './rewards.css';
import { render } from 'preact';
import { onPageEvent } from '../../rules/events.ts';
import { MessageLine } from '../kit/account/account-page.tsx';
import { installRewardDevice } from '../kit/account/reward-device.ts';
import { Button } from '../kit/design/button.tsx';
import { Notice } from '../kit/design/marks.tsx';
import { askForRecharge } from './dialogs.tsx';
import { DevicePanel, InvitePanel, SigninPanel } from './panels.tsx';
import { Rewards, TITLES } from './rewards.ts';
import { Terms } from './terms.tsx';

const query = new URLSearchParams(location.search);
const view = query.get('view') === 'invite' ? 'invite' : 'signin';
const modal = query.get('modal') === '1';
const rewards: Rewards = new Rewards(view, {
  draw,
  // The answer is at the top of the page, and some buttons are far below it.
  showAnswer: () => document.getElementById('rewardsStatus')?.scrollIntoView({ block: 'nearest' }),
  askForRecharge: () => askForRecharge(rewards),
});

function draw(): void {
  const { state, message, blockedBy, busy } = rewards;
  const main = document.querySelector('main');
  if (!main) return;
  render(
    <>
      <header>
        <div class="rewards-hero">
          <img src="/davedu-reference.png" alt="" />
          <div>
            <h1>{TITLES[view]}</h1>
            <p class="hint">
              {state?.developmentPreview
                ? '本地活动测试 · 管理员身份与账号余额保持不变'
                : '每天一点小惊喜 · 赠送 ¥1 可抵 ¥1 站内消费'}
            </p>
            {/* The panel below shows the same text, so this one is only for screen readers. */}
            <div class={message.text === blockedBy ? 'only-read' : undefined}>
              <MessageLine id="rewardsStatus" message={message} />
            </div>
            {!state && !busy && message.kind === 'fail' && (
              <Button size="s" onClick={() => void rewards.load()}>
                重新读取
              </Button>
            )}
          </div>
        </div>
        <nav class="row" hidden={modal}>
          <a class="btn quiet" href="/#projects">
            ← 返回首页
          </a>
          <a class="btn quiet" href="/billing.html">
            余额与消费明细 ↗
          </a>
        </nav>
      </header>
      {state?.frozen && <Notice kind="fail">{`余额已冻结 · ${state.reason ?? ''}`}</Notice>}
      {view === 'invite' ? <InvitePanel rewards={rewards} /> : <SigninPanel rewards={rewards} />}
      {view === 'signin' && <DevicePanel rewards={rewards} />}
      <Terms rewards={rewards} />
    </>,
    main,
  );
}

/** The dialog around this page can't see the page's height, key presses and clicks. So the page sizes and closes the dialog. */
function followDialog(frame: Element): void {
  const closeDialog = () => frame.closest<HTMLDialogElement>('#daveduRewardsDialog')?.close();
  new ResizeObserver(() => {
    frame.setAttribute('style', `height: ${Math.ceil(document.body.getBoundingClientRect().height)}px`);
  }).observe(document.body);
  document.addEventListener('keydown', event => {
    if (event.key === 'Escape' && !document.querySelector('dialog[open]')) closeDialog();
  });
  document.addEventListener('click', event => {
    const link = event.target instanceof Element ? event.target.closest('a') : null;
    if (!link) return;
    event.preventDefault();
    closeDialog();
    if (!window.parent.RozudovuWorkspaceHost?.navigate(link.href)) window.parent.location.assign(link.href);
  });
}

document.title = `${TITLES[view]} · Rezove DA`;
document.documentElement.dataset.view = view;
document.documentElement.toggleAttribute('data-modal', modal);
if (modal && window.frameElement) followDialog(window.frameElement);
installRewardDevice();
onPageEvent(window, 'workspace:session-end', () => rewards.endSession());
void rewards.load();
