// The console of one signed-in administrator. Another administrator gets a new console with new tabs, so nothing of the earlier
// one stays on the screen.
import type { VNode } from 'preact';
import { messageOf } from '../../../rules/failure.ts';
import { customerErrorMessage } from '../../../rules/notice.ts';
import { ConsoleData } from './data.ts';
import { isFinanceTab, type TabKey } from './page-info.ts';
import type { Message } from './parts.tsx';
import { statusOf } from './request.ts';

export interface ConsoleTab {
  /** Draws the tab while it is the current one. When another is chosen, the last drawing stays in the page, hidden. */
  View(): VNode;
  /** Reads what the tab shows. A failure goes to the page's error line. */
  load(cause: 'chosen' | 'refresh'): Promise<unknown> | undefined;
  /** Stops reads and timers. Called when another tab is chosen or the administrator's work ends. */
  leave?(): void;
  /** Sets the tab's search to this account, and clears its other filters. */
  showAccount?(username: string): void;
  /**
   * Called when the sign-in has ended. Clears API keys and loaded data, but keeps typed text for when the same administrator
   * signs in again. A tab without this method is created again then, so its text is lost.
   */
  forget?(): void;
}

export type TabFactories = Partial<Record<TabKey, (admin: AdminConsole) => ConsoleTab>>;

export interface Administrator {
  username: string;
  role?: string;
  primaryAdmin?: boolean;
}

interface Page {
  draw(): void;
  showLogin(): void;
}

const isPrimary = (user: Administrator) => user.primaryAdmin === true;

export class AdminConsole {
  readonly username: string;
  /** True for the super administrator. */
  readonly isPrimary: boolean;
  /** Replaced when the administrator signs in again. */
  data: ConsoleData;
  readonly tabs: Partial<Record<TabKey, ConsoleTab>> = {};
  tab: TabKey = 'overview';
  lastFinanceTab: TabKey = 'ledger';
  error = '';
  /** The state of the page's own refresh button, for the current tab. */
  refreshButton = { busy: false };

  private ending = new AbortController();
  private readonly redrawListeners = new Set<() => void>();
  private drawDue = false;

  constructor(
    user: Administrator,
    private readonly factories: TabFactories,
    private readonly page: Page,
  ) {
    this.username = user.username;
    this.isPrimary = isPrimary(user);
    this.data = new ConsoleData(this);
    this.makeTabs();
  }

  /** Aborts when this administrator's work in the page ends. */
  get signal(): AbortSignal {
    return this.ending.signal;
  }

  /** Continues after an expired sign-in and keeps the typed text. Returns false if the account or its rights have changed. */
  resume(user: Administrator): boolean {
    if (user.username !== this.username || isPrimary(user) !== this.isPrimary) return false;
    this.ending = new AbortController();
    this.data = new ConsoleData(this);
    this.error = '';
    // Clear the tabs again: requests that ended after the sign-in had expired may have left something in them.
    this.forget();
    this.makeTabs();
    return true;
  }

  private forget(): void {
    for (const tab of Object.values(this.tabs)) tab.forget?.();
  }

  private makeTabs(): void {
    for (const [key, create] of Object.entries(this.factories))
      if (!this.tabs[key as TabKey]?.forget) this.tabs[key as TabKey] = create(this);
  }

  /** Draws the page and the open dialogs. Several calls in a row lead to a single drawing. */
  readonly redraw = (): void => {
    if (this.drawDue || this.signal.aborted) return;
    this.drawDue = true;
    queueMicrotask(() => {
      this.drawDue = false;
      this.page.draw();
      for (const draw of this.redrawListeners) draw();
    });
  };

  onRedraw(draw: () => void): () => void {
    this.redrawListeners.add(draw);
    return () => this.redrawListeners.delete(draw);
  }

  /** Shows a failure or a text in the page's error line; the empty text clears it. */
  readonly pageError = (error: unknown): void => {
    this.error = customerErrorMessage(messageOf(error));
    this.redraw();
  };

  readonly showLogin = (): void => {
    if (!this.signal.aborted) this.page.showLogin();
  };

  /** The message for a failure in a tab that keeps typed text. If the sign-in has expired, also shows the login form. */
  readonly failure = (error: unknown, fallback?: string): Message => {
    if (statusOf(error) === 401) this.showLogin();
    return { text: messageOf(error, fallback), kind: 'fail' };
  };

  /** Clears the page's error line and runs `work`. If that fails, the error is shown in that line. */
  async attempt(work: () => unknown): Promise<void> {
    this.pageError('');
    try {
      await work();
    } catch (error) {
      this.pageError(error);
    }
    this.redraw();
  }

  /** Like `attempt`, for a button that is busy until the work has ended. A busy button can't be pressed again. */
  async runButton(button: { busy: boolean }, work: () => unknown): Promise<void> {
    if (button.busy) return;
    button.busy = true;
    await this.attempt(work);
    button.busy = false;
    this.redraw();
  }

  selectAdminTab(asked: TabKey): void {
    const tab = asked === 'rechargeAudit' && !this.isPrimary ? 'overview' : asked;
    if (tab !== this.tab) this.leaveTab();
    this.tab = tab;
    if (isFinanceTab(tab)) this.lastFinanceTab = tab;
    void this.attempt(() => this.loadTab('chosen'));
  }

  refreshAdminPage(): Promise<void> {
    return this.runButton(this.refreshButton, () => this.loadTab('refresh'));
  }

  /** Opens the tasks or the ledger of one account. */
  showAccountIn(tab: TabKey, username: string): void {
    this.tabs[tab]?.showAccount?.(username);
    this.selectAdminTab(tab);
  }

  end(): void {
    this.leaveTab();
    this.ending.abort();
    this.forget();
  }

  /** Ignores a failure if another tab has been chosen since. */
  private async loadTab(cause: 'chosen' | 'refresh'): Promise<void> {
    const { tab } = this;
    try {
      await this.tabs[tab]?.load(cause);
    } catch (error) {
      if (tab === this.tab) throw error;
    }
  }

  private leaveTab(): void {
    this.refreshButton = { busy: false };
    this.data.stopAdminDataLoading();
    this.tabs[this.tab]?.leave?.();
  }
}
