/*
 * Draws the top-up panel and the scan dialog from the fields of a RechargePanel. The components
 * keep no state of their own: user input goes to the panel's methods or to the callbacks passed
 * in, and the changed fields appear with the next drawing. What can be done with an order is
 * decided by the predicates of orders.ts, so the buttons follow the same rules as the panel's own
 * logic. Choosing an amount, browsing earlier orders and paying are separate parts that share the
 * one panel object.
 */
import type { VNode } from 'preact';
import { moneyText } from '../../../../rules/prices.ts';
import { Button } from '../../design/button.tsx';
import { DialogClose } from '../../design/dialog.tsx';
import { Icon } from '../../design/icon.tsx';
import { Pager } from '../../design/table.tsx';
import { desktop } from '../../desktop.ts';
import { beijingTimePadded } from '../../times.ts';
import { CodePicture } from './code.tsx';
import {
  cashierOf,
  hasEndedUnpaid,
  isFinal,
  isPayable,
  isRecoverable,
  methodName,
  offeredBy,
  PRESETS,
  resumeLabel,
  statusText,
  walletName,
  yuan,
} from './orders.ts';
import type { RechargePanel } from './panel.ts';

/**
 * Paging happens here alone; the panel holds the whole list it received.
 */
const ORDERS_PER_PAGE = 3;

/**
 * Every preset stays visible, but those outside the provider's range are disabled, so a user sees
 * what another payment method might allow. An amount of 0 is shown as having no available preset.
 * The estimate multiplies the amount by the config's rate, or by 1 if the rate is missing or 0, so
 * 50 at a rate of 2 gives 100.
 */
function Choice({ panel }: { panel: RechargePanel }): VNode {
  const { config, channel, amount, locked } = panel;
  const offered = offeredBy(channel);
  // Also true while the config is loading or after it failed to load. The form and the presets are
  // hidden then, and only the availability text remains to tell why.
  const closed = !config?.channels.length;
  const submit = (event: Event) => {
    // Without this the browser would submit the form itself and load a page, which would lose the
    // panel's state.
    event.preventDefault();
    void panel.confirm();
  };
  return (
    <>
      <h3 class="label" title="按需补充创作余额" hidden={closed}>
        01 / 充值金额
      </h3>
      <div id="paymentPresets" role="group" aria-label="快捷充值金额" hidden={closed}>
        {PRESETS.map(preset => (
          <Button
            key={preset}
            class="number"
            data-amount={preset}
            aria-pressed={preset === amount}
            disabled={locked || !offered.includes(preset)}
            title={channel && !offered.includes(preset) ? '超出当前支付方式的金额范围' : undefined}
            onClick={() => panel.choose({ amount: preset })}
          >
            ¥{preset}
            <i aria-hidden="true">↗</i>
          </Button>
        ))}
      </div>
      <p id="paymentAvailability" class="hint">
        {panel.availability}
      </p>
      <form id="paymentForm" hidden={closed} onSubmit={submit}>
        <fieldset id="paymentProvider" disabled={locked}>
          <legend class="label">02 / 支付方式</legend>
          <div id="paymentProviderOptions">
            {config?.channels.map(({ provider }) => (
              <label key={provider}>
                <input
                  type="radio"
                  name="provider"
                  required
                  value={provider}
                  checked={provider === panel.provider}
                  onChange={() => panel.choose({ provider })}
                />
                {methodName(provider)}
              </label>
            ))}
          </div>
        </fieldset>
        <input id="paymentAmount" type="hidden" value={amount || ''} />
        <div class="checkout">
          <p>
            已选充值金额{' '}
            <b id="paymentSelectedAmount" class="number">
              {amount ? yuan(amount) : '暂无可用档位'}
            </b>
          </p>
          <p id="paymentEstimate">{`预计到账 ${moneyText(amount * (config?.rate || 1))} ${walletName(config?.wallet)}；以订单显示为准。`}</p>
          <Button id="paymentCreate" type="submit" kind="primary" size="l" disabled={!panel.canConfirm}>
            确认充值<span aria-hidden="true">↗</span>
          </Button>
        </div>
      </form>
    </>
  );
}

/**
 * Picking an entry hands that order to the panel, which shows it like a new one. Opening the list
 * makes the panel fetch it again.
 */
function History({ panel }: { panel: RechargePanel }): VNode {
  const { open, orders, note } = panel.history;
  // At least 1, so an empty list still has a valid page. Seven orders give 3 pages, the last with
  // one order.
  const pages = Math.max(1, Math.ceil(orders.length / ORDERS_PER_PAGE));
  // The stored page can be too high after the list has shrunk. With 4 orders there are 2 pages, so
  // a stored 3 is drawn as page 2. The stored number itself isn't changed.
  const page = Math.min(panel.history.page, pages);
  // The browser opens and closes the element by itself. The handler copies that state to the
  // panel, which needs it to refresh the list after a confirmation and to make the choice inert.
  return (
    <details class="payment-history" onToggle={event => panel.showHistory({ open: event.currentTarget.open })}>
      <summary>
        最近充值订单<span class="muted">{open ? '返回充值 ×' : '查看记录 ↗'}</span>
      </summary>
      <div id="paymentOrders">
        {note && <p class="muted">{note}</p>}
        {orders.slice((page - 1) * ORDERS_PER_PAGE, page * ORDERS_PER_PAGE).map(order => (
          <Button key={order.id} class="number" onClick={() => panel.pick(order)}>
            {`${methodName(order.provider)} ${yuan(order.amount)} · ${statusText(order)} · ${beijingTimePadded(order.createdAt)}（北京时间）`}
          </Button>
        ))}
      </div>
      {pages > 1 && (
        <Pager page={page} pages={pages} onChange={next => panel.showHistory({ page: next })}>{`${page} / ${pages}`}</Pager>
      )}
    </details>
  );
}

/**
 * While the history is open, the choice stays on the page but is inert, so it takes no clicks or
 * focus. The status line is shown only without an order, since an order's state is reported in the
 * scan dialog, which the resume button opens.
 */
export function PanelView({ panel, hidden, presentScan }: { panel: RechargePanel; hidden: boolean; presentScan(): void }): VNode {
  const { order, status } = panel;
  return (
    <section class="online-payments" hidden={hidden}>
      <div class="payment-choice" inert={panel.history.open}>
        <Choice panel={panel} />
        {order && (
          <Button id="paymentScanResume" onClick={presentScan}>
            {resumeLabel(order)}
          </Button>
        )}
        <p id="paymentStatus" role="status" hidden={!status || order !== null}>
          {status}
        </p>
      </div>
      <History panel={panel} />
    </section>
  );
}

/**
 * Works without an order too: while one is being created, or after that failed, the provider and
 * the amount come from the panel's current choice. The order number and the actions appear only
 * once there is an order and the payment window is no longer loading.
 */
export function ScanView({ panel, close, restart }: { panel: RechargePanel; close(): void; restart(): void }): VNode {
  const { order, code, scan, busy } = panel;
  // Empty unless the order is payable and has an accepted payment address. Neither form of the
  // cashier button is drawn then.
  const address = order ? cashierOf(order) : '';
  // Stays true for an expired order whose status isn't final. Such an order therefore offers both
  // the query for its result and the restart, because it may have been paid just before it
  // expired.
  const open = order !== null && !isFinal(order);
  // Serves the button and the link. With the desktop bridge it opens the payment window. Without
  // it, the link itself opens the page in a new tab, and this call only changes the hint.
  const toCashier = () => void panel.openCashier();
  return (
    <>
      <DialogClose id="paymentScanClose" label="关闭付款二维码" onPress={close} />
      <p class="eyebrow row">
        <img src="/playful-davedu.svg" alt="" />
        Rezove DA · 自助充值
      </p>
      {scan.loading && (
        <div class="payment-loading">
          <img src="/playful-davedu.svg" alt="" />
          <span class="hint">正在准备付款</span>
          <progress class="progress" aria-label="正在准备付款" />
        </div>
      )}
      {scan.state === 'paid' && <Icon name="circle-check" class="payment-paid" />}
      <h2 id="paymentScanTitle">{scan.title}</h2>
      <p class="payment-total">
        <span class="hint">
          <span id="paymentScanProvider">{methodName(order?.provider ?? panel.provider)}</span> · 本次订单金额
        </span>
        <b id="paymentScanAmount" class="number">
          {yuan(order?.amount ?? panel.amount)}
        </b>
      </p>
      <p id="paymentExactNotice" hidden={!order || !isPayable(order)}>
        <b>不可多付或少付</b>
        <span class="hint">请按订单金额付款，以收银台显示的实付金额为准。</span>
      </p>
      <div id="paymentQr" hidden={!code}>
        {code && <CodePicture code={code} />}
      </div>
      <p id="paymentScanHint">{scan.hint}</p>
      <p id="paymentScanResult" class="hint" role="status">
        {scan.result}
      </p>
      {order && !scan.loading && (
        <>
          <p id="paymentScanOrder" class="hint">
            订单编号 · {order.id}
          </p>
          {/* Not a link: the desktop program would open a link in the user's browser, in addition to its own payment window. */}
          {address && desktop.checkout() && (
            <Button id="paymentCheckout" kind="primary" onClick={toCashier}>
              打开收银台付款 ↗
            </Button>
          )}
          {address && !desktop.checkout() && (
            <a
              id="paymentCheckout"
              class="btn primary"
              href={address}
              target="_blank"
              rel="noopener noreferrer"
              onClick={toCashier}
            >
              打开收银台付款 ↗
            </a>
          )}
          <div class="payment-actions">
            {isRecoverable(order) && (
              <Button id="paymentRecover" disabled={busy} onClick={() => void panel.recover()}>
                重新获取付款二维码
              </Button>
            )}
            {hasEndedUnpaid(order) && (
              <Button id="paymentRestart" disabled={busy} onClick={restart}>
                未付款，重新充值
              </Button>
            )}
            {open && (
              <Button id="paymentCheck" disabled={busy} onClick={() => void panel.check()}>
                查询支付结果
              </Button>
            )}
            {open && panel.config?.demo && (
              <Button id="paymentDemoPay" disabled={busy} onClick={() => void panel.demoPay()}>
                模拟付款成功（不扣费）
              </Button>
            )}
          </div>
        </>
      )}
      <footer class="hint">付款后自动确认到账 · 请勿重复付款</footer>
    </>
  );
}
