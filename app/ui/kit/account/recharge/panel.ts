// The state of a top-up. A request id is stored before it is sent, so a repeated confirmation finds the same order. The id is
// deleted when the order is over, or when the user chooses again. Answers for an earlier opening of the panel, or for an order
// no longer shown, are ignored.
import type { CashierReturn } from '../../../../rules/cashier.ts';
import { pageEvent } from '../../../../rules/events.ts';
import { messageOf } from '../../../../rules/failure.ts';
import { notice } from '../../../../rules/notice.ts';
import { sessionKeys } from '../../../../rules/stored-keys.ts';
import { bridgeMessage, desktop } from '../../desktop.ts';
import { operationId, operationSlot, sendOnce } from '../../one-time.ts';
import { messageInReply, RequestFailure, request, withUserMessage } from '../../request.ts';
import { makeQrCode, type PaymentCode } from './code.tsx';
import {
  cashierOf,
  hintOf,
  isAwaited,
  hasEndedUnpaid,
  isExpired,
  isFinal,
  isExpiredUnconfirmed,
  isPayable,
  offeredBy,
  type PaymentConfig,
  type PaymentOrder,
  PRESETS,
  reportOf,
  titleOf,
} from './orders.ts';

/**
 * The pause between the end of one refresh and the start of the next, so slow replies don't pile
 * up.
 */
const POLL_MS = 2000;
/**
 * The least time between automatic gateway checks. The polls in between only read the order from
 * the cloud.
 */
const GATEWAY_CHECK_MS = 12_000;

/**
 * The body of a creation, also kept in session storage. `amount` is text here, so #restoreRequest
 * turns it back into a number.
 */
interface OrderRequest {
  amount: string;
  provider: string;
  requestId: string;
}

/** What the panel needs from its two dialogs. */
interface PanelDialogs {
  /**
   * Called after changes to the panel's fields, which are plain values and don't redraw anything
   * themselves.
   */
  draw(): void;
  isOpen(): boolean;
  reopen(): void;
  presentScan(): void;
  closeScan(): void;
}

const HOW_TO_OPEN = '请点击“打开收银台付款”，在电脑上显示收款码后用手机扫描。';
/**
 * Shared by every reset, so `scan` must be replaced, not changed in place, while it may still be
 * this object.
 */
const NO_SCAN = { state: '', loading: false, title: '扫码完成充值', hint: '', result: '' };
const failureText = (error: unknown) => messageOf(withUserMessage(error));

/**
 * Measures from the last confirmation. An order picked from the history can open its payment page
 * before any confirmation, and `performance.measure` throws if its start mark doesn't exist, hence
 * the test.
 */
function mark(name: string, measure: string): void {
  performance.mark(`payment:${name}`);
  if (performance.getEntriesByName('payment:confirm').length)
    performance.measure(`payment:${measure}`, 'payment:confirm', `payment:${name}`);
}

/**
 * Holds the state that both views draw. User actions run through #act, which sets `busy`; polling
 * runs through #refreshOrder, which gives way to them. Both hand the cloud's order to #show, the
 * place where the texts, the code and the amount are derived from it. After each wait, the
 * generation tells whether the answer still belongs to this opening of the panel.
 */
export class RechargePanel {
  config: PaymentConfig | null = null;
  availability = '正在读取支付方式…';
  provider = '';
  /** 0 when the payment method offers no amount. */
  amount = 10;
  order: PaymentOrder | null = null;
  code: PaymentCode | null = null;
  status = '';
  scan = NO_SCAN;
  busy = false;
  readonly history = { open: false, orders: [] as PaymentOrder[], page: 1, note: '' };

  #owner = '';
  /**
   * Goes up with each opening and at the end of a session. Work that waits for a reply keeps the
   * old number and compares it afterwards.
   */
  #generation = 0;
  /**
   * Empty if the next creation needs a new id. Otherwise the id is sent again, so that a retry
   * finds the order of the first attempt.
   */
  #requestId = '';
  #checking = false;
  #lastGatewayCheck = 0;
  /** The id of the order whose payment window this panel has opened, until that window reports back. */
  #cashierOrder = '';
  /** Why the payment window of the shown order didn't open. Kept here because every poll writes the shown texts again. */
  #cashierFailure = '';
  /**
   * Survives a reopening of the panel, so an order found paid again isn't announced twice. It is
   * emptied only when the session ends.
   */
  #paidNotified = new Set<string>();
  #pollTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly dialogs: PanelDialogs) {}

  get channel() {
    return this.config?.channels.find(channel => channel.provider === this.provider);
  }

  /**
   * An order past its expiry is no longer awaited, so the choice is free again even if its last
   * status is `pending`.
   */
  get locked(): boolean {
    return this.busy || (this.order !== null && isAwaited(this.order));
  }

  /**
   * Also false before the config has arrived, and for an amount of 0, because neither gives an
   * offered preset.
   */
  get canConfirm(): boolean {
    return !this.locked && offeredBy(this.channel).includes(this.amount);
  }

  async open(username: string): Promise<void> {
    desktop
      .checkout()
      ?.warm()
      .catch(() => {});
    // Must come before #act, which takes the generation that its work belongs to.
    this.#begin(username);
    // Counts as a check, so polling first asks the gateway 12 s after the opening at the earliest.
    this.#lastGatewayCheck = Date.now();
    await this.#act(
      async current => {
        const config = await this.#request<PaymentConfig>('config');
        if (!current()) return;
        this.config = { ...config, channels: config.channels ?? [] };
        const [first] = this.config.channels;
        this.availability = first ? '付款确认后自动到账，关闭窗口也不影响入账。' : '扫码充值暂未开通，请联系管理员。';
        if (config.demo) this.availability = '模拟体验：不会连接支付平台，也不会真实扣费。';
        this.provider = first?.provider ?? '';
        this.#normalizeAmount();
        // Comes after the defaults because it may replace them, and it needs the channels to judge
        // the stored request.
        this.#restoreRequest();
        if (this.history.open) void this.refreshHistory();
      },
      error => {
        this.availability = notice.error(failureText(error));
      },
    );
  }

  endSession(): void {
    if (this.#cashierOrder) this.#complete(this.#cashierOrder);
    this.#cashierOrder = '';
    this.#paidNotified.clear();
    this.#begin('');
    this.dialogs.draw();
  }

  choose(choice: { amount?: number; provider?: string }): void {
    const { amount = this.amount, provider = this.provider } = choice;
    // Choosing the same again keeps the order: it may be paid already, and the next confirmation checks that.
    if (this.locked || (amount === this.amount && provider === this.provider)) return;
    // A new provider may not offer the current amount, so the amount is adjusted after the change:
    // 10 becomes 50 if the range starts at 30.
    Object.assign(this, choice);
    this.#normalizeAmount();
    this.#resetOrder();
  }

  restart(): void {
    if (this.busy) return;
    this.#resetOrder();
    this.#say('已返回充值金额选择。若旧订单已付款，请查询旧订单结果，不要再次付款。');
  }

  /**
   * An expired order that may have been paid is checked first; otherwise the current request id,
   * or a new one, is sent. The answer can itself be such an expired order and is then checked too.
   * Only an order that has ended unpaid is replaced, once, under a new id.
   */
  async confirm(): Promise<void> {
    if (!this.canConfirm) return;
    performance.mark('payment:confirm');
    // Taken before #forgetOrder clears the field. Its request id is dropped if the order is over,
    // since sending it again would only find that order.
    const { order: shown } = this;
    if (shown && (isExpired(shown) || isFinal(shown))) this.#requestId = '';
    this.#forgetOrder();
    this.scan = { state: 'creating', loading: true, title: '正在准备你的付款码', hint: '正在创建订单，请稍候…', result: '' };
    await this.#act(
      async current => {
        this.dialogs.presentScan();
        mark('feedback', 'instant-feedback');
        let order = shown && isExpiredUnconfirmed(shown) ? shown : await this.#create(this.#requestId || operationId());
        if (current() && isExpiredUnconfirmed(order)) order = await this.#checkExpired(order, current);
        if (current() && hasEndedUnpaid(order)) order = await this.#create(operationId());
        if (!current()) return;
        mark('order-ready', 'create-order');
        // Must precede poll(), which reads the order from the panel.
        this.#show(order, true);
        if (this.history.open) void this.refreshHistory();
        this.poll();
      },
      error => {
        this.scan = { ...NO_SCAN, state: 'error', title: '订单暂未就绪', hint: '关闭后重试会沿用同一订单，不会重复创建。' };
        this.#say(failureText(error));
      },
    );
  }

  async check(): Promise<void> {
    if (this.#checking || this.busy) return;
    // Postpones the next automatic check by another 12 s.
    this.#lastGatewayCheck = Date.now();
    await this.#onOrder('check');
  }

  async recover(): Promise<void> {
    if (this.busy) return;
    this.#say('正在重新获取付款入口…');
    await this.#onOrder('checkout');
  }

  async demoPay(): Promise<void> {
    if (this.config?.demo && !this.busy) await this.#onOrder('demo-pay');
  }

  async openCashier(): Promise<void> {
    const { order } = this;
    const address = order && cashierOf(order);
    if (!order || !address) return;
    const bridge = desktop.checkout();
    if (!bridge) return this.#setScan({ hint: HOW_TO_OPEN });
    // Compares ids, not objects, because each poll replaces `order` while the window is loading.
    const shown = () => this.order?.id === order.id;
    // Set before the window opens: it keeps polling alive with the dialogs closed, and lets
    // #announce recognise a payment made in this window.
    this.#cashierOrder = order.id;
    this.#cashierFailure = '';
    this.#setScan({ loading: true, hint: '订单已就绪，正在连接收银台…' });
    try {
      await bridge.open(address, { theme: document.documentElement.dataset.theme === 'light' ? 'light' : 'dark' });
      mark('cashier-ready', 'confirm-to-cashier');
      if (shown() && this.order?.status !== 'paid') this.#setScan({ hint: '支付窗口已打开，扫描窗口中的付款码。' });
    } catch (error) {
      // No failure if the order is paid: a payment closes the payment window, even while it is loading.
      if (!shown() || !this.order || this.order.status === 'paid') return;
      this.#cashierFailure = notice.text(bridgeMessage(error) || '请重新打开当前订单');
      this.#show(this.order);
    } finally {
      if (shown()) this.#setScan({ loading: false });
    }
  }

  /**
   * A return from the merchant page brings the dialogs back and asks the gateway at once. Other
   * reasons only read the order again. Returns for another order are ignored.
   */
  async cashierReturned({ orderId, reason }: CashierReturn): Promise<void> {
    if (orderId !== this.order?.id) return;
    const sentBack = reason === 'merchant-return';
    if (sentBack && this.order.status !== 'paid') {
      this.#say('正在核实付款结果，请勿重复付款。');
      this.dialogs.reopen();
      this.dialogs.presentScan();
      // Without this, the refresh below might not ask the gateway again, because the last question was a moment ago.
      this.#lastGatewayCheck = 0;
    }
    await this.#refreshOrder({ readOnly: !sentBack });
    // Cleared only after the refresh. If that finds the order paid, #announce needs this id to
    // bring the dialogs back.
    if (this.#cashierOrder === orderId) this.#cashierOrder = '';
    this.poll();
  }

  /** Restarts polling. Stops it if the order is final, or if the panel is closed and no payment window is open. */
  poll(): void {
    clearTimeout(this.#pollTimer);
    const { order } = this;
    if (!order || isFinal(order) || (!this.dialogs.isOpen() && this.#cashierOrder !== order.id)) return;
    const generation = this.#generation;
    this.#pollTimer = setTimeout(async () => {
      await this.#refreshOrder();
      // The order may have changed during the refresh. Its replacement has a timer of its own,
      // which this poll must not reset.
      if (generation === this.#generation && this.order?.id === order.id) this.poll();
    }, POLL_MS);
  }

  showHistory(change: { open?: boolean; page?: number }): void {
    Object.assign(this.history, change);
    if (change.open && this.#owner) void this.refreshHistory();
    this.dialogs.draw();
  }

  /**
   * Empties the list first, so after a failure only the note is shown. It doesn't set `busy`, so
   * the user can go on meanwhile.
   */
  async refreshHistory(): Promise<void> {
    const generation = this.#generation;
    Object.assign(this.history, { orders: [], note: '正在读取订单…' });
    this.dialogs.draw();
    const listed = await this.#request<{ orders?: PaymentOrder[] }>('orders').then(
      ({ orders = [] }) => ({ orders, note: orders.length ? '' : '暂无充值订单' }),
      () => ({ note: '历史订单暂时无法加载，重新展开可重试。' }),
    );
    if (generation !== this.#generation) return;
    Object.assign(this.history, listed);
    this.dialogs.draw();
  }

  pick(order: PaymentOrder): void {
    if (this.busy) return;
    // Drops the `expired` flag that came with the list, so #show judges the expiry by `expires`
    // alone.
    this.#show({ ...order, expired: false }, true);
    this.poll();
  }

  #request<T = { order: PaymentOrder }>(path: string, body?: object): Promise<T> {
    return request<T>(`/api/payments/${path}`, {
      ...(body && { method: 'POST', json: body }),
      headers: { 'Content-Type': 'application/json' },
      owner: this.#owner,
      timeoutMs: 25_000,
      message: messageInReply,
      fallback: '请求未完成',
      unreadableText: '充值服务尚未就绪，请稍后再试',
    });
  }

  /**
   * Built anew on each use because the key depends on the owner, who changes with the session.
   */
  #slot() {
    return operationSlot<OrderRequest>(sessionKeys.paymentRequest(this.#owner), {
      lasts: 'session',
      idOf: body => body.requestId,
    });
  }

  /**
   * Takes up the stored request only if its amount is a preset and its provider is still offered.
   * The id is used only if the amount also survives the provider's range. A stored 10 under a
   * minimum of 30 becomes 50, and the old id must not be sent with another amount.
   */
  #restoreRequest(): void {
    const kept = this.#slot().read();
    const amount = Number(kept?.amount);
    if (!kept || !PRESETS.includes(amount) || !this.config?.channels.some(({ provider }) => provider === kept.provider)) return;
    this.provider = kept.provider;
    this.amount = amount;
    this.#normalizeAmount();
    if (this.amount === amount) this.#requestId = kept.requestId;
  }

  async #create(requestId: string): Promise<PaymentOrder> {
    const journal = this.#slot();
    // A stored request with a different id belongs to an earlier order and is removed before the
    // new one is sent.
    if (journal.read()?.requestId !== requestId) journal.clear();
    this.#requestId = requestId;
    const { order } = await sendOnce(
      { amount: String(this.amount), provider: this.provider, requestId },
      { journal, send: body => this.#request('orders', body), settles: () => false, staysOpen: () => true },
    );
    return order;
  }

  /** Asks the payment gateway whether an expired order was paid. Returns the same order if the cloud refuses the question. */
  async #checkExpired(order: PaymentOrder, current: () => boolean): Promise<PaymentOrder> {
    try {
      return (await this.#request(`orders/${encodeURIComponent(order.id)}/check`, {})).order;
    } catch (error) {
      const { status = 0 } = error instanceof RequestFailure ? error : {};
      // Answers such as 409 are refusals, and confirm() may then create a new order. Status 408,
      // 429, 5xx and failures without a status (0 here) leave the payment open and are thrown.
      if (status >= 400 && status < 500 && status !== 408 && status !== 429) return order;
      // No clear answer, because the gateway fails or the cloud is busy. A new order could be a second payment, so keep this one.
      if (current()) this.order = order;
      throw error;
    }
  }

  /** Keeps the panel busy during an action of the user. `current` is false once the panel was reopened or the session ended. */
  async #act(work: (current: () => boolean) => Promise<void>, failed = (error: unknown) => this.#say(failureText(error))) {
    const generation = this.#generation;
    const current = () => generation === this.#generation;
    this.busy = true;
    this.dialogs.draw();
    try {
      await work(current);
    } catch (error) {
      if (current()) failed(error);
    }
    // `busy` is left alone if the generation has changed: #begin has already reset it, and a newer
    // action may have set it again.
    if (!current()) return;
    this.busy = false;
    this.dialogs.draw();
  }

  async #onOrder(action: 'check' | 'checkout' | 'demo-pay'): Promise<void> {
    const id = this.order?.id;
    if (!id) return;
    await this.#act(async current => {
      const { order } = await this.#request(`orders/${encodeURIComponent(id)}/${action}`, {});
      if (!current()) return;
      this.#show(order, action === 'checkout');
      void this.refreshHistory();
      this.poll();
    });
  }

  /**
   * Reads the order, shows it, and asks the gateway as well if 12 s have passed. Does nothing
   * during a user action or another refresh, or once the order is final.
   */
  async #refreshOrder({ readOnly = false } = {}): Promise<void> {
    const { order } = this;
    if (!order || this.busy || this.#checking || isFinal(order)) return;
    const generation = this.#generation;
    // Evaluated again after each reply. A user action that started meanwhile takes precedence, and
    // a late answer can't replace an order already shown as paid.
    const counts = () =>
      generation === this.#generation && this.order?.id === order.id && !this.busy && this.order.status !== 'paid';
    const path = `orders/${encodeURIComponent(order.id)}`;
    this.#checking = true;
    try {
      const read = await this.#request(path);
      if (!counts()) return;
      this.#show(read.order);
      if (readOnly || isFinal(read.order) || Date.now() - this.#lastGatewayCheck < GATEWAY_CHECK_MS) return;
      this.#lastGatewayCheck = Date.now();
      const checked = await this.#request(`${path}/check`, {});
      if (counts()) this.#show(checked.order);
    } catch (error) {
      if (counts()) this.#say(failureText(error));
    } finally {
      this.#checking = false;
    }
  }

  #show(reported: PaymentOrder, present = false): void {
    const order = { ...reported, expired: isExpired(reported) };
    const paid = order.status === 'paid';
    // Keeps the progress display across polls while the payment window loads. This line and the
    // next compare with the previous order, so both must stay above the assignment.
    const loading = this.scan.loading && this.order?.id === order.id && !paid;
    if (this.order?.id !== order.id || !cashierOf(order)) this.#cashierFailure = '';
    this.order = order;
    this.amount = Number(order.amount);
    if (this.config?.channels.some(({ provider }) => provider === order.provider)) this.provider = order.provider;
    const payload = (isPayable(order) && order.qr) || '';
    // Keeps the existing code if its text is unchanged, so polling doesn't build the same picture
    // every 2 s.
    if (payload !== this.code?.payload) this.code = makeQrCode(payload);
    const hasCode = this.code !== null;
    const { status, result } = reportOf(order, this.config?.demo === true);
    this.status = notice.text(status);
    this.scan = { state: order.status, loading, title: titleOf(order, hasCode), hint: hintOf(order, hasCode), result };
    if (this.#cashierFailure) {
      Object.assign(this.scan, {
        title: '收银台连接未完成',
        result: this.#cashierFailure,
        ...(!hasCode && { hint: HOW_TO_OPEN }),
      });
    }
    if (order.expired || isFinal(order)) this.#forgetRequest();
    this.dialogs.draw();
    if (paid) this.#announce(order.id);
    if (!present) return;
    this.dialogs.presentScan();
    // Not awaited, so the action that showed the order can finish while the window loads. It
    // returns at once if the order has no payment page.
    void this.openCashier();
  }

  #announce(id: string): void {
    clearTimeout(this.#pollTimer);
    if (this.#paidNotified.has(id)) return;
    this.#paidNotified.add(id);
    window.dispatchEvent(pageEvent('recharge:paid'));
    // The payment came through the window opened here, so the dialogs are shown again even if they
    // were closed meanwhile.
    if (id === this.#cashierOrder) {
      this.#cashierOrder = '';
      this.dialogs.reopen();
      this.dialogs.presentScan();
    }
    this.#complete(id);
  }

  #complete(id: string): void {
    desktop
      .checkout()
      ?.complete(id)
      .catch(() => {});
  }

  /**
   * Leaves the stored request in place, so that #restoreRequest can find it after a reopening.
   * `#cashierOrder` also stays, as the payment window may still be open.
   */
  #begin(owner: string): void {
    this.dialogs.closeScan();
    this.#forgetOrder();
    this.#owner = owner;
    this.#generation++;
    this.#requestId = '';
    this.config = null;
    this.busy = false;
    this.availability = '正在读取支付方式…';
    Object.assign(this.history, { orders: [], page: 1, note: '' });
  }

  #normalizeAmount(): void {
    const offered = offeredBy(this.channel);
    if (!offered.includes(this.amount)) this.amount = offered[0] ?? 0;
  }

  #forgetRequest(): void {
    this.#requestId = '';
    this.#slot().clear();
  }

  /**
   * Keeps the request id, which confirm() needs after this call to repeat a failed creation.
   */
  #forgetOrder(): void {
    clearTimeout(this.#pollTimer);
    this.order = null;
    this.code = null;
    this.status = '';
    this.scan = NO_SCAN;
  }

  #resetOrder(): void {
    this.dialogs.closeScan();
    this.#forgetOrder();
    this.#forgetRequest();
    this.dialogs.draw();
  }

  /**
   * Shows a message in both the panel and the scan dialog. It lasts until the next #show writes
   * the order's own texts.
   */
  #say(text: string): void {
    this.status = notice.text(text);
    this.#setScan({ result: this.status });
  }

  #setScan(change: Partial<typeof NO_SCAN>): void {
    this.scan = { ...this.scan, ...change };
    this.dialogs.draw();
  }
}
