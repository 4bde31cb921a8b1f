// One customer's or studio's own prices. An empty field follows the catalog.
import { Button } from '../../kit/design/button.tsx';
import { type Column, Table } from '../../kit/design/table.tsx';
import type { AdminConsole } from '../frame/console.ts';
import { bind, type Message, number, openConsoleDialog, SearchField, StatusLine, submitting } from '../frame/parts.tsx';
import { request } from '../frame/request.ts';
import { nameIn, userPath } from './accounts.ts';

interface AccountPriceRow {
  key: string;
  name: string;
  kind: string;
  label: string;
  channel: string;
  defaultPrice: number;
  unit: string;
}

interface AccountPricing {
  target: { name: string; role: string };
  catalog: AccountPriceRow[];
  prices: Record<string, number>;
  revision: unknown;
}

interface Draft {
  pricing: AccountPricing | null;
  typed: Map<string, string>;
}

/** Unsaved prices by account, kept if the sign-in ends. Their `revision` tells the cloud which prices they started from. */
const interrupted = new WeakMap<AdminConsole, Map<string, Draft>>();

function isChanged({ pricing, typed }: Draft): boolean {
  const { catalog = [], prices = {} } = pricing ?? {};
  return catalog.some(({ key }) => Number(typed.get(key) ?? '') !== (prices[key] ?? 0));
}

const kindText = (row: AccountPriceRow) => `${row.kind === 'image' ? '生图' : '视频'} · ${row.label}`;
const channelText = (row: AccountPriceRow) => (row.channel === 'api' ? 'API 调用' : '客户端 / 网页');
const defaultText = (row: AccountPriceRow) => `${number(row.defaultPrice)} ${row.unit}`;

export function openAccountPricing(admin: AdminConsole, username: string): void {
  if (!admin.isPrimary) return;
  const path = userPath(username, 'pricing');
  const drafts = interrupted.get(admin) ?? new Map<string, Draft>();
  interrupted.set(admin, drafts);
  const draft: Draft = drafts.get(username) ?? { pricing: null, typed: new Map() };
  drafts.delete(username);
  const { typed } = draft;
  const form = { search: '' };
  let message: Message | null = null;
  let saving = false;

  async function load(): Promise<void> {
    try {
      const pricing = await request<AccountPricing>(path);
      for (const { key } of pricing.catalog) typed.set(key, String(pricing.prices[key] ?? ''));
      draft.pricing = pricing;
    } catch (error) {
      const { text } = admin.failure(error);
      const unknownPath = /404|不存在|未找到/.test(text);
      message = { text: unknownPath ? '当前云端尚未启用账号调价接口，请完成后端更新后使用。' : text, kind: 'fail' };
    }
    admin.redraw();
  }

  function scope(): string {
    if (!draft.pricing) return message ? '暂时无法读取调价' : '正在读取当前价格…';
    return draft.pricing.target.role === 'studio' ? '生效范围：该工作室老板及全部员工。' : '生效范围：仅此客户账号。';
  }

  async function save(): Promise<void> {
    const { pricing } = draft;
    if (!pricing || saving) return;
    const prices = Object.fromEntries([...typed].filter(([, text]) => text !== '').map(([key, text]) => [key, Number(text)]));
    saving = true;
    message = { text: '正在保存…' };
    admin.redraw();
    try {
      const saved = await request<AccountPricing>(path, { method: 'PUT', json: { revision: pricing.revision, prices } });
      draft.pricing = { ...pricing, revision: saved.revision, prices: saved.prices };
      message = { text: '已保存。新任务按调价计费，客户刷新模型列表后可查看。', kind: 'ok' };
    } catch (error) {
      message = { text: `${admin.failure(error).text}；如提交结果不确定，请关闭后重新打开核对。`, kind: 'fail' };
    }
    saving = false;
    admin.redraw();
  }

  function followDefaults(): void {
    typed.clear();
    message = { text: '已清空当前可用模型的调价，点击“保存调价”后恢复默认；未显示模型的原调价保留。' };
    admin.redraw();
  }

  /** A row that the search hides stays in the form: its price is checked and saved too. */
  const hiddenBySearch = (row: AccountPriceRow) =>
    !`${row.name} ${kindText(row)} ${channelText(row)} ${defaultText(row)}`
      .toLowerCase()
      .includes(form.search.trim().toLowerCase());

  function revealInvalid(event: Event): void {
    const row = (event.currentTarget as HTMLElement).closest('tr');
    if (!row?.hidden) return;
    row.hidden = false;
    form.search = '';
    admin.redraw();
  }

  const columns: Column<AccountPriceRow>[] = [
    {
      head: '模型 / 清晰度',
      cell: row => (
        <>
          {row.name}
          <small>{kindText(row)}</small>
        </>
      ),
    },
    { head: '使用方式', cell: channelText },
    { head: '默认价', right: true, cell: defaultText },
    {
      head: '调整后价格',
      width: 150,
      cell: row => (
        <input
          class="input"
          type="number"
          min="0.000001"
          max="1000000"
          step="0.000001"
          data-price={row.key}
          placeholder={`默认 ${row.defaultPrice}`}
          aria-label={`${row.name} ${row.label} ${row.channel === 'api' ? 'API' : '客户端'}调价`}
          disabled={saving}
          value={typed.get(row.key) ?? ''}
          onInput={event => typed.set(row.key, event.currentTarget.value)}
          onInvalid={revealInvalid}
        />
      ),
    },
  ];

  openConsoleDialog(admin, {
    id: 'accountPricingDialog',
    closeLabel: '关闭调价',
    busy: () => saving,
    unsaved: () => isChanged(draft),
    onClose() {
      if (admin.signal.aborted && isChanged(draft)) drafts.set(username, draft);
    },
    content: () => ({
      title: '账号调价',
      line: draft.pricing?.target.name ?? nameIn(admin.data, username),
      body: (
        <>
          <p>{scope()}</p>
          <div class="hint">
            <p>
              按模型、清晰度分别填写。留空使用默认价；可高于或低于默认价，大于 0 且不超过 100
              万，最多六位小数。已设置的价格保持不变，清空后重新跟随默认价。按秒计费的模型会乘以视频时长。仅影响保存后的新任务，退款按原扣款金额。
            </p>
            <p>仅显示当前可用模型。下架或接口停用的模型暂不显示，原调价保留。</p>
          </div>
          <SearchField label="查找模型" placeholder="输入模型名称或清晰度" disabled={saving} {...bind(admin, form, 'search')} />
          <form onSubmit={submitting(save)}>
            <Table
              label="账号调价"
              columns={columns}
              rows={draft.pricing?.catalog ?? []}
              keyOf={row => row.key}
              rowAttributes={row => ({ hidden: hiddenBySearch(row) ? 'hidden' : undefined })}
              empty={draft.pricing ? '暂无可设置的模型，请先配置模型。' : ''}
            />
            <StatusLine message={message} />
            <div class="actions">
              <Button disabled={!draft.pricing || saving} onClick={followDefaults}>
                当前模型恢复默认
              </Button>
              <span class="hint">清空后点击保存生效</span>
              <Button kind="primary" type="submit" disabled={!draft.pricing} busy={saving}>
                保存调价
              </Button>
            </div>
          </form>
        </>
      ),
    }),
  });
  if (!draft.pricing) void load();
}
