// Connects a page's top-up button with its dialog, and checks that the account may top up. `RechargePanel` does the rest.
import './recharge.css';
import { render } from 'preact';
import { onPageEvent, pageEvent } from '../../../../rules/events.ts';
import { Failure, messageOf } from '../../../../rules/failure.ts';
import { DialogClose, giveFocusBack, keepTabInside, playCloseAnimation } from '../../design/dialog.tsx';
import { desktop } from '../../desktop.ts';
import { isOffline, RequestFailure, request, withUserMessage } from '../../request.ts';
import { RechargePanel } from './panel.ts';
import { PanelView, ScanView } from './view.tsx';

interface Session {
  authenticated?: boolean;
  user?: { username: string; role: string; rechargeVisible?: boolean };
}

async function payingAccount(): Promise<string> {
  const asked = request<Session>('/auth/me', { timeoutMs: 15_000, timeoutText: '账号确认超时，请关闭后重试' });
  const { authenticated, user } = await asked.catch((error): Session => {
    // While online, a failure with a status other than 200 is treated as not being signed in and
    // leads to the login message below. Other errors keep their own message.
    if (error instanceof RequestFailure && error.status !== 200 && !isOffline(error)) return {};
    throw withUserMessage(error);
  });
  if (authenticated !== true || !user) throw new Failure('请先登录后充值');
  // A missing `rechargeVisible` allows topping up; only an explicit false forbids it.
  if (!['user', 'studio', 'admin'].includes(user.role) || user.rechargeVisible === false) {
    throw new Failure('当前账号不使用自助充值，请联系管理员');
  }
  return user.username;
}

/** Creates a dialog that keeps its content while it is closed, because the payment order in it continues. */
function lastingDialog(id: string, className: string, titleId: string) {
  const element = Object.assign(document.createElement('dialog'), { id, className: `dialog ${className}` });
  element.setAttribute('aria-labelledby', titleId);
  // The closing under way, or null. `dismiss` compares it with its own promise to learn whether it
  // still applies.
  let leaving: Promise<void> | null = null;
  async function dismiss(): Promise<void> {
    if (!element.open || leaving) return;
    const mine = playCloseAnimation(element);
    leaving = mine;
    await mine;
    // `show` may have been called during the animation and have reset `leaving`. The dialog must
    // then stay open, so this closing gives up.
    if (leaving !== mine) return;
    leaving = null;
    element.close();
  }
  element.addEventListener('keydown', event => {
    // The scan dialog lies inside the main one. Without this its key presses would bubble up, and
    // the main dialog would handle Tab a second time.
    event.stopPropagation();
    keepTabInside(element, event);
  });
  element.addEventListener('cancel', event => {
    // The browser would otherwise close the dialog at once on Escape and skip the animation.
    event.preventDefault();
    void dismiss();
  });
  return {
    element,
    dismiss,
    // A dialog that is playing its closing animation is still open for the browser but counts as
    // gone here.
    isShown: () => element.open && !leaving,
    // Also cuts a running close short: the dialog is still open then, so `showModal` isn't called
    // again.
    show() {
      leaving = null;
      element.classList.remove('hidden', 'is-closing');
      if (!element.open) element.showModal();
    },
  };
}

export function installRecharge(): void {
  const button = document.getElementById('rechargeEntryBtn');
  if (!button) return;
  const main = lastingDialog('rechargeCodeModal', 'online-recharge-dialog hidden', 'onlineRechargeTitle');
  const scan = lastingDialog('paymentScanDialog', 'payment-scan', 'paymentScanTitle');
  const card = Object.assign(document.createElement('div'), { className: 'recharge-code-card' });
  scan.element.setAttribute('aria-describedby', 'paymentExactNotice');
  // The scan dialog is a sibling of the card and not inside it, so rendering into the card leaves
  // it alone.
  main.element.append(card, scan.element);
  document.body.append(main.element);
  button.setAttribute('aria-haspopup', 'dialog');
  button.setAttribute('aria-controls', main.element.id);

  /** The message of the account check. The panel is shown only while this is empty. */
  let entryStatus = '';
  let clicks = 0;

  function presentScan(): void {
    // Without an order, or one being created, there is nothing to scan. Inside a closed main
    // dialog it couldn't be seen either.
    if (main.element.open && (panel.order || panel.scan.state === 'creating')) scan.show();
  }
  const panel: RechargePanel = new RechargePanel({
    draw,
    presentScan,
    isOpen: () => main.element.open,
    reopen: main.show,
    closeScan: () => scan.element.close(),
  });

  function restart(): void {
    panel.restart();
    giveFocusBack(card.querySelector('#paymentCreate'));
  }

  function draw(): void {
    if (panel.order) main.element.dataset.paymentState = panel.order.status;
    else delete main.element.dataset.paymentState;
    scan.element.dataset.state = panel.scan.state;
    scan.element.toggleAttribute('data-loading', panel.scan.loading);
    render(
      <>
        <header>
          <img src="/playful-davedu.svg" alt="" />
          <div>
            <p class="eyebrow">DAVEDU / CREATIVE WALLET</p>
            <h2 id="onlineRechargeTitle">为灵感，续航。</h2>
            <p class="hint">自助充值 · 即刻开启下一次创作</p>
          </div>
          <DialogClose id="closeOnlineRecharge" label="关闭充值窗口" onPress={() => void main.dismiss()} />
        </header>
        <p id="rechargeEntryStatus" role="status" hidden={!entryStatus}>
          {entryStatus}
        </p>
        <PanelView panel={panel} hidden={entryStatus !== ''} presentScan={presentScan} />
      </>,
      card,
    );
    render(<ScanView panel={panel} close={() => void scan.dismiss()} restart={restart} />, scan.element);
  }

  button.addEventListener('click', async () => {
    const click = ++clicks;
    // An answer counts only if no later click has followed and the dialog is still shown. Opening,
    // closing and opening again thus ignores the first check.
    const current = () => click === clicks && main.isShown();
    // If the button already carries the account's name, the request is skipped.
    const known = button.dataset.owner;
    entryStatus = known ? '' : '正在确认账号…';
    // Drawn before the dialog is shown, so it doesn't open with the message of the previous
    // attempt.
    draw();
    main.show();
    try {
      const username = known || (await payingAccount());
      if (!current()) return;
      entryStatus = '';
      // The listener below opens the panel. Going through the event gives other code on the page
      // the same way in.
      window.dispatchEvent(pageEvent('recharge:open', { username }));
    } catch (error) {
      if (current()) entryStatus = messageOf(error);
    }
    draw();
  });

  // The event comes late: a dialog may have been opened again by then.
  main.element.addEventListener('close', () => {
    if (main.element.open) return;
    // The main dialog is closed by now, so the scan dialog's own listener leaves the focus alone
    // and it returns to the entry button.
    scan.element.close();
    main.element.classList.add('hidden');
    panel.poll();
    giveFocusBack(button);
  });
  scan.element.addEventListener('close', () => {
    // Applies when only the scan dialog was closed: the focus goes to the button that brings it
    // back.
    if (main.element.open && !scan.element.open) giveFocusBack(card.querySelector('#paymentScanResume'));
  });

  onPageEvent(window, 'recharge:open', ({ username }) => void panel.open(username));
  onPageEvent(window, 'workspace:session-end', () => {
    // The remembered name belongs to the session that ended. Clearing it makes the next click ask
    // for the account again. The dialog closes without its animation here.
    button.dataset.owner = '';
    main.element.close();
    panel.endSession();
  });
  // Outside the desktop client there may be no checkout. `stop` is then undefined, and leaving the
  // page has nothing to undo.
  const stop = desktop.checkout()?.onReturn(result => void panel.cashierReturned(result));
  window.addEventListener('pagehide', () => stop?.(), { once: true });
}
