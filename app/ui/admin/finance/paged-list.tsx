// A list that the cloud sends in pages of 25 rows. Only the newest request counts. If it fails, the old rows stay.
import type { VNode } from 'preact';
import { Pager } from '../../kit/design/table.tsx';
import { latestRunOnly } from '../../kit/scope.ts';
import type { AdminConsole } from '../frame/console.ts';
import { pageText } from '../frame/parts.tsx';
import { request, withQuery } from '../frame/request.ts';
import { refreshAdminUsers } from '../users/account-name.tsx';

const PAGE_SIZE = 25;

export interface PagedReply<Row> {
  rows?: Row[];
  total?: number;
  page?: number;
}

/** Loads the account list if needed: the account cells show names from it. */
export function needAccountNames(admin: AdminConsole): void {
  if (!admin.data.accountNamesLoaded) void refreshAdminUsers(admin);
}

export function createPagedList<Reply extends PagedReply<unknown>>(
  admin: AdminConsole,
  path: string,
  query: () => Record<string, string>,
) {
  const loads = latestRunOnly();
  let page = 1;
  let reply: Reply | null = null;
  let failed = false;

  async function load(wanted = page): Promise<void> {
    const turn = loads.begin();
    failed = false;
    needAccountNames(admin);
    try {
      const read = await request<Reply>(withQuery(path, { page: wanted, ...query() }), { signal: turn.signal });
      if (!turn.current()) return;
      reply = read;
      page = Number.isInteger(read.page) && Number(read.page) > 0 ? Number(read.page) : 1;
    } catch (error) {
      if (!turn.current()) return;
      failed = true;
      throw error;
    }
  }

  const turnTo = (wanted: number) => admin.attempt(() => load(wanted));

  function Foot({ note }: { note: string }): VNode {
    const total = reply?.total ?? 0;
    const pages = Math.max(1, Math.ceil(total / PAGE_SIZE));
    return (
      <footer class="admin-foot">
        <p class="hint one-line" title={note}>
          {note}
        </p>
        <Pager page={page} pages={pages} onChange={turnTo}>
          {reply ? pageText(page, pages, total) : ''}
        </Pager>
      </footer>
    );
  }

  return {
    reply: () => reply,
    page: () => page,
    emptyText: () => (reply ? '暂无记录' : failed ? '未能读取记录' : '正在加载…'),
    load: () => load(),
    stop: loads.end,
    turnTo,
    /** Called when the query changes. Otherwise the old rows would look like results of the new query. */
    forget() {
      page = 1;
      reply = null;
    },
    Foot,
  };
}
