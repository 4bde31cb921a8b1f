// What the phone's page shows and does. One action runs at a time; a failure goes to the notice line.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { moneyText } from '../../../rules/prices.ts';
import type { OpenDialog } from '../../kit/design/dialog.tsx';
import type { LedgerEntry, UserAccount } from '../frame/records.ts';
import type { AdminTaskRow } from '../tasks/rows.ts';
import { BrowserAdminClient } from './browser.ts';
import { AdminClient, type PendingBalanceOperation } from './client.ts';
import { DEMO_ADMIN, DemoTransport, MemoryStore } from './demo.ts';

export type PhoneView = 'tasks' | 'users' | 'ledger';

/**
 * `page` counts from 1, and an empty `search` or `status` means no restriction.
 */
interface Query {
  view: PhoneView;
  search: string;
  status: string;
  page: number;
}

/**
 * Holds the list of one view; `total` counts the matches on all pages, not the rows shown.
 */
interface Listing {
  tasks?: AdminTaskRow[];
  users?: UserAccount[];
  ledger?: LedgerEntry[];
  total: number;
  pages: number;
}

/**
 * Shared by every sign-in, so `query` must be replaced and not changed in place, as `show` and
 * `load` do.
 */
const FIRST_QUERY: Query = { view: 'tasks', search: '', status: '', page: 1 };
const USERS_A_PAGE = 20;
/**
 * The server cuts the ledger into pages; this size merely turns the total into a number of pages.
 */
const ENTRIES_A_PAGE = 25;

/**
 * An empty list still has one page: with size 20, 0 and 20 rows give 1, and 21 give 2.
 */
const pagesOf = (total: number, size: number) => Math.max(1, Math.ceil(total / size));

export const balanceText = (value: unknown): string =>
  typeof value === 'number' && Number.isFinite(value) ? moneyText(value) : '—';

export class PhoneConsole {
  client: AdminClient = new BrowserAdminClient();
  demo: boolean;
  busy = false;
  notice: { text: string; failed?: boolean } = { text: '' };
  query = FIRST_QUERY;
  listing: Listing | null = null;
  /** The open dialogs, each with the function that draws it again. */
  readonly dialogs = new Map<OpenDialog, () => void>();

  constructor(
    /** True if only the offline demonstration can be used. */
    readonly preview: boolean,
    private readonly draw: () => void,
  ) {
    this.demo = preview;
  }

  redraw(): void {
    // A 401 can end the sign-in during any request, so the leftovers of the old account are
    // dropped here, before drawing.
    if (!this.client.user) {
      this.listing = null;
      this.closeDialogs();
    }
    this.draw();
    for (const draw of this.dialogs.values()) draw();
  }

  start(): Promise<void> {
    return this.act(async () => {
      if (this.preview) return;
      try {
        await this.client.resume();
      } catch (error) {
        // At the start a 401 just means that nobody is signed in, so the form appears without an
        // error.
        if (error instanceof Failure && error.status === 401) return;
        throw error;
      }
      await this.load();
    });
  }

  signIn(username: string, password: string): Promise<void> {
    return this.act(() => this.enter(new BrowserAdminClient(), false, username, password));
  }

  enterDemo(): Promise<void> {
    return this.act(() => this.enter(new AdminClient(new DemoTransport(), new MemoryStore()), true, DEMO_ADMIN, ''));
  }

  signOut(): Promise<void> {
    return this.act(async () => {
      // The server comes first: if it fails, the steps below are skipped and the user is told to
      // try again.
      if (!this.demo)
        await this.client.request('/auth/logout', 'POST', {}).catch(() => {
          throw new Failure('退出未完成，请重试');
        });
      this.client.logout();
      this.demo = this.preview;
      this.notice = { text: '已退出' };
    });
  }

  /** Shows the first page, unless `change` names another. */
  show(change: Partial<Query>): Promise<void> {
    return this.act(() => {
      // If the load fails, the old rows would otherwise stand under the new view's title.
      if (change.view && change.view !== this.query.view) this.listing = null;
      // The order matters: `page: 1` is a default that `change` may override, so a new search
      // starts at page 1 while the pager's `{ page: 3 }` holds.
      this.query = { ...this.query, page: 1, ...change };
      return this.load();
    });
  }

  submit(operation: PendingBalanceOperation): Promise<void> {
    return this.act(async () => {
      try {
        const text = `余额已更新，当前余额 ${balanceText(await this.client.submit(operation))}`;
        this.notice = { text };
        // The money is booked even if the list can't be read. If only that error were shown, the user might book it again.
        await this.load().catch(() => {
          this.notice = { text: `${text}；列表未能刷新，请点击“刷新”。` };
        });
      } finally {
        this.closeDialogs();
        // Reads the journal again, so the banner shows whether the operation is still open. After
        // a sign-out this is skipped, as `actor()` would throw and hide the first error.
        if (this.client.user) await this.client.restorePending();
      }
    });
  }

  private closeDialogs(): void {
    // The keys are copied because closing a dialog deletes it from this map.
    for (const dialog of [...this.dialogs.keys()]) dialog.finish();
  }

  private async enter(client: AdminClient, demo: boolean, username: string, password: string): Promise<void> {
    Object.assign(this, { client, demo, query: FIRST_QUERY });
    await client.login(username, password);
    await this.load();
  }

  /**
   * Runs one action between two redraws: the first disables the controls, the second shows the
   * result. A call made meanwhile is dropped, not queued, so `work` must use `load` or `enter`
   * directly and not another public action. Its failure becomes the notice.
   */
  private async act(work: () => Promise<void>): Promise<void> {
    if (this.busy) return;
    this.busy = true;
    this.notice = { text: '' };
    this.redraw();
    try {
      await work();
    } catch (error) {
      this.notice = { text: messageOf(error), failed: true };
    }
    this.busy = false;
    this.redraw();
  }

  private async load(): Promise<void> {
    const { view, search, status, page } = this.query;
    if (view === 'tasks') {
      const reply = await this.client.tasks(search, status, page);
      this.listing = { tasks: reply.tasks, total: reply.total ?? 0, pages: reply.pages || 1 };
      // Adopts the page that the server reports, which may differ from the one requested.
      this.query = { ...this.query, page: reply.page || 1 };
    } else if (view === 'ledger') {
      const { rows, total = 0 } = await this.client.ledger(search, page);
      this.listing = { ledger: rows, total, pages: pagesOf(total, ENTRIES_A_PAGE) };
    } else {
      const wanted = search.trim().toLowerCase();
      const all = await this.client.users();
      const users = all.filter(user => [user.loginName, user.username, user.email].join(' ').toLowerCase().includes(wanted));
      const pages = pagesOf(users.length, USERS_A_PAGE);
      // A page past the end falls back to the last one: page 3 with 25 matches becomes page 2,
      // showing indexes 20 to 24.
      const shown = Math.min(page, pages);
      this.listing = { users: users.slice((shown - 1) * USERS_A_PAGE, shown * USERS_A_PAGE), total: users.length, pages };
      this.query = { ...this.query, page: shown };
    }
  }
}
