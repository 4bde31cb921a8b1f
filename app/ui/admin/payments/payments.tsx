// The settings of the two payment channels, and the users' top-up orders. Only the cloud can mark an order as paid.
import './payments.css';
import { notice } from '../../../rules/notice.ts';
import { own } from '../../../rules/records.ts';
import { Button } from '../../kit/design/button.tsx';
import { Checkbox } from '../../kit/design/checkbox.tsx';
import { changesIn } from '../../kit/design/dialog.tsx';
import { Field } from '../../kit/design/field.tsx';
import { Badge } from '../../kit/design/marks.tsx';
import { SecretField } from '../../kit/design/secret-field.tsx';
import { Select } from '../../kit/design/select.tsx';
import { type Column, Pager, Table } from '../../kit/design/table.tsx';
import { latestRunOnly } from '../../kit/scope.ts';
import { beijingTimePadded } from '../../kit/times.ts';
import type { AdminConsole, ConsoleTab } from '../frame/console.ts';
import { bind, type Message, number, StatusLine, submitting } from '../frame/parts.tsx';
import { type ConsoleRequestOptions, request as requestCloud } from '../frame/request.ts';

/**
 * One channel's settings as the cloud returns them. The merchant key itself isn't among them;
 * `merchantKeySaved` just tells whether there is one.
 */
export interface PaymentChannelSettings {
  protocol?: string;
  id?: string;
  provider: string;
  gateway?: string;
  pid?: string;
  channelId?: string;
  min?: number;
  max?: number;
  enabled?: boolean;
  notifyUrl?: string;
  merchantKeySaved?: boolean;
}

interface PaymentOrder {
  id: string;
  createdAt?: string | number;
  username: string;
  provider: string;
  amount: number;
  credits: number;
  wallet?: string;
  status: string;
  expired?: boolean;
  tradeId?: string;
}

/**
 * The two console members this tab uses, so a caller needs to supply no more than a redraw and a
 * way to word errors.
 */
type Page = Pick<AdminConsole, 'redraw' | 'failure'>;
type PaymentRequest = <Reply>(path: string, options?: ConsoleRequestOptions) => Promise<Reply>;

const BASE = '/api/admin/payments';
const PROTOCOL = 'epay';
/** Filled in while a channel has no settings for this protocol. */
const DEFAULT_GATEWAY = 'https://pay.davedu.example/xpay/epay/';
const PROVIDERS = [
  { value: 'alipay', label: '支付宝' },
  { value: 'wechat', label: '微信支付' },
];
/**
 * A status that isn't listed here is shown as it came, so a new one from the cloud stays visible
 * in the table.
 */
const ORDER_STATES: Record<string, string> = {
  paid: '已到账',
  pending: '等待付款',
  creating: '创建中',
  unknown: '待查询',
  closed: '已关闭',
};
/**
 * The browser enforces these limits before the form's submit event: amounts from 0.01 to 5000 in
 * steps of 0.01.
 */
const LIMIT_INPUT = { class: 'input', type: 'number', min: '0.01', max: '5000', step: '0.01', required: true } as const;

const ORDER_COLUMNS: Column<PaymentOrder>[] = [
  { head: '创建时间（北京时间）', width: 160, cell: order => beijingTimePadded(order.createdAt) },
  {
    head: '账号 / 订单',
    cell: order => (
      <>
        <b>{order.username}</b>
        <small>{order.id}</small>
      </>
    ),
  },
  { head: '渠道', width: 64, cell: order => (order.provider === 'wechat' ? '微信' : '支付宝') },
  { head: '实付金额', right: true, cell: order => `¥${number(order.amount)}` },
  { head: '到账余额', right: true, cell: order => `${number(order.credits)}${order.wallet === 'team' ? ' 团队余额' : ''}` },
  {
    head: '状态',
    // The expiry note is left out for paid orders, where an old QR code no longer matters. A
    // pending, expired order reads 「等待付款（二维码到期）」.
    cell: ({ status, expired }) => (
      <Badge kind={status === 'paid' ? 'ok' : 'waiting'}>
        {`${own(ORDER_STATES, status) ?? status}${expired && status !== 'paid' ? '（二维码到期）' : ''}`}
      </Badge>
    ),
  },
  { head: '支付交易号', cell: order => order.tradeId || '—' },
];

/**
 * Keeps the order table's page, rows and placeholder. It loads separately from the settings form,
 * so refreshing orders doesn't touch edits there.
 */
function createOrderList({ redraw, failure }: Page, request: PaymentRequest) {
  const loads = latestRunOnly();
  let page = 1;
  let list: { orders?: PaymentOrder[]; more?: boolean } = {};
  let emptyText = '正在加载…';

  // Without an argument it reads the current page again, which is why the refresh button wraps the
  // call and doesn't pass its click event on as a page number.
  async function load(wanted = page): Promise<void> {
    const turn = loads.begin();
    page = wanted;
    try {
      list = await request(`${BASE}/orders?page=${page}`, { signal: turn.signal });
      emptyText = '暂无记录';
    } catch (error) {
      // A newer load or `forget` has ended this run, so its error says nothing about what is now
      // on screen.
      if (!turn.current()) return;
      // The rows are dropped because the error text takes the place of an empty table; old rows
      // would hide it.
      list = {};
      emptyText = notice.error(failure(error).text);
    }
    redraw();
  }

  // The cloud reports whether more orders follow, not how many pages there are. On page 3 with
  // `more`, the pager is therefore given 4 pages; without it, 3, which makes this the last one.
  const View = () => (
    <section class="admin-group">
      <div class="row">
        <h2>在线充值订单</h2>
        <Button size="s" class="end" onClick={() => load()}>
          刷新订单
        </Button>
      </div>
      <p class="hint">
        仅验证支付平台的付款结果后自动入账，不提供手动标记付款按钮。退款请在支付商户平台处理，并核对本平台余额；当前不自动同步退款。
      </p>
      <div>
        <Table
          id="paymentOrders"
          label="在线充值订单"
          columns={ORDER_COLUMNS}
          rows={list.orders ?? []}
          page={page}
          keyOf={order => order.id}
          empty={emptyText}
        />
        <Pager page={page} pages={list.more === true ? page + 1 : page} onChange={load}>
          {`第 ${page} 页`}
        </Pager>
      </div>
    </section>
  );

  // Drops the orders and ends a running load, but keeps the page number, so the next load returns
  // to the same page.
  function forget(): void {
    loads.end();
    list = {};
    emptyText = '正在加载…';
  }

  return { load, forget, View };
}

/** Takes only the parts of the console that it needs, so that the preview with sample data can show this tab too. */
export function createPaymentsTab(page: Page, request: PaymentRequest = requestCloud): ConsoleTab {
  const orders = createOrderList(page, request);
  // The amounts are strings because the inputs edit them as text; `save` turns them into numbers.
  const form = {
    provider: 'alipay',
    gateway: '',
    pid: '',
    merchantKey: '',
    channelId: '',
    min: '1',
    max: '5000',
    enabled: false,
  };
  let channels = new Map<string, PaymentChannelSettings>();
  let supported = false;
  let busy = false;
  // Compares the form with the state it had at this call. `fill` takes a new comparison each time,
  // so freshly loaded or saved values count as unchanged.
  let isChanged = changesIn(form);
  let message: Message | null = null;

  // Settings stored for another protocol count as not configured. Their gateway and merchant
  // details would be wrong here, so the form starts from its defaults instead.
  function configured(): PaymentChannelSettings | undefined {
    const channel = channels.get(form.provider);
    return channel?.protocol === PROTOCOL ? channel : undefined;
  }

  // Puts the chosen channel into the form and overwrites unsaved edits, also when the operator
  // just switches the provider. The provider must be set first, because `configured` looks it up.
  // The limits are taken over from any protocol, the rest is not: a channel with `min: 10` under
  // another protocol shows "10" beside the default gateway.
  function fill(provider = form.provider): void {
    form.provider = provider;
    const { min = 1, max = 5000 } = channels.get(provider) ?? {};
    const { gateway = DEFAULT_GATEWAY, pid = '', channelId = '', enabled = false } = configured() ?? {};
    Object.assign(form, { gateway, pid, channelId, enabled, merchantKey: '', min: String(min), max: String(max) });
    isChanged = changesIn(form);
    message = {
      text: enabled ? '当前渠道已启用。请完成小额真实支付验收后向用户开放。' : '当前渠道关闭，可先保存资料，补齐后启用。',
    };
    page.redraw();
  }

  function edit(change: Partial<typeof form>): void {
    Object.assign(form, change);
    page.redraw();
  }

  // Turns an error into the form's message and doesn't pass it on, so `busy` is reset after
  // success and failure alike and callers simply continue.
  async function whileBusy(work: () => Promise<void>): Promise<void> {
    busy = true;
    page.redraw();
    try {
      await work();
    } catch (error) {
      message = page.failure(error);
    }
    busy = false;
    page.redraw();
  }

  async function readSettings(): Promise<void> {
    await whileBusy(async () => {
      const reply = await request<{ channels?: PaymentChannelSettings[]; paymentProtocols?: string[] }>(`${BASE}/settings`);
      // A reply without channels gives an empty map, which keeps the form locked.
      channels = new Map(reply.channels?.map(channel => [channel.provider, channel]));
      supported = reply.paymentProtocols?.includes(PROTOCOL) ?? false;
      fill();
      // Must follow `fill`, which sets a message of its own and would replace this one.
      if (!supported) message = { text: '码支付配置界面已更新；当前服务器尚未支持此接口，更新后台服务后才能保存和启用。' };
    });
  }

  async function load(cause: 'chosen' | 'refresh'): Promise<void> {
    if (busy) return;
    // Unsaved changes stay when the operator comes back from another tab.
    if (!isChanged() || cause === 'refresh') await readSettings();
    // Runs after a failed settings read as well, since `whileBusy` has already handled that error.
    await orders.load();
  }

  async function save(): Promise<void> {
    if (busy || !supported) return;
    // The provider goes into the path and the limits become numbers. `texts` holds everything
    // else, including the merchant key and the `enabled` flag.
    const { provider, min, max, ...texts } = form;
    // The id comes from the channel as last read, whatever its protocol, so settings about to be
    // replaced are identified, too. A channel without saved settings sends ''.
    const json = { protocol: PROTOCOL, id: channels.get(provider)?.id ?? '', min: Number(min), max: Number(max), ...texts };
    // The request already has its copy. Clearing here takes the key out of the form even if saving
    // fails, and the operator must then type it again.
    form.merchantKey = '';
    await whileBusy(async () => {
      const { settings } = await request<{ settings: PaymentChannelSettings }>(`${BASE}/settings/${provider}`, {
        method: 'PUT',
        json,
      });
      // Stores the reply, so that the next save sends the id of these settings and not the one
      // from before.
      channels.set(provider, settings);
      fill();
      message = { text: settings.enabled ? '已保存并启用渠道。' : '配置已保存，渠道保持关闭。', kind: 'ok' };
    });
  }

  function View() {
    // An empty channel map means that the settings haven't been read, and saving the defaults over
    // unknown settings must not be possible. Reloading stays available, as it depends on `busy`
    // alone.
    const locked = busy || !supported || !channels.size;
    return (
      <div class="admin-scroll">
        <form class="admin-group" data-unsaved={String(isChanged())} onSubmit={submitting(save)}>
          <h2>在线扫码充值</h2>
          <p class="hint">
            使用码支付商户后台「API 接口」中的商户 ID 和密钥。先在码支付绑定收款通道，再保存配置并启用对应支付方式。
          </p>
          <fieldset class="form-grid payment-settings" disabled={locked}>
            <Field label="支付渠道">
              <Select options={PROVIDERS} value={form.provider} onChange={fill} />
            </Field>
            <div class="field">
              <span>渠道开关</span>
              <Checkbox checked={form.enabled} onChange={enabled => edit({ enabled })}>
                启用真实收款
              </Checkbox>
            </div>
            <Field label="单笔最低金额（元）">
              <input {...LIMIT_INPUT} {...bind(page, form, 'min')} />
            </Field>
            <Field label="单笔最高金额（元）">
              <input {...LIMIT_INPUT} {...bind(page, form, 'max')} />
            </Field>
            <Field label="支付网关">
              <input class="input" type="url" required {...bind(page, form, 'gateway')} />
            </Field>
            <Field label="商户 ID（PID）">
              <input class="input" inputMode="numeric" {...bind(page, form, 'pid')} />
            </Field>
            <SecretField
              label="商户密钥（KEY）"
              placeholder={configured()?.merchantKeySaved ? '已加密保存，留空保留' : '尚未填写'}
              value={form.merchantKey}
              onInput={merchantKey => edit({ merchantKey })}
            />
            <Field label="通道 ID（选填，留空自动选择）">
              <input class="input" {...bind(page, form, 'channelId')} />
            </Field>
            <div class="wide">
              <Field label="支付通知地址">
                <input class="input" readOnly placeholder="保存后生成" value={configured()?.notifyUrl ?? ''} />
              </Field>
            </div>
          </fieldset>
          <p class="hint">
            密钥加密保存在服务端，不回显；留空保留。更换商户标识时请重新填写全部密钥。余额兑换比例沿用「经营统计」设置，下单后固定。支付通知地址随配置版本更新，旧订单仍可到账。
          </p>
          <div class="row">
            <Button kind="primary" type="submit" disabled={locked}>
              保存渠道配置
            </Button>
            <Button disabled={busy} onClick={() => load('refresh')}>
              重新加载
            </Button>
            <StatusLine id="paymentMsg" message={message} />
          </div>
        </form>
        <orders.View />
      </div>
    );
  }

  /**
   * Keeps unsaved edits, except the key. The id of the edited settings is kept, too: it tells the cloud whether another operator
   * has changed these settings since they were read.
   */
  function forget(): void {
    orders.forget();
    form.merchantKey = '';
    message = null;
  }

  return { View, load, forget };
}
