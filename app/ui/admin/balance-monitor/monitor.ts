// The state of the balance monitor's page. The cloud queries the balances. The page reads the results and asks for new checks.
import { messageOf } from '../../../rules/failure.ts';
import { messageInReply, request, RequestFailure, withUserMessage } from '../../kit/request.ts';
import type { Message } from '../frame/parts.tsx';
import type { BalanceMonitorEntry, BalanceMonitorSnapshot } from './records.ts';

export const CHECK_EVERY_MS = 30_000;
const REQUEST_LIMIT_MS = 120_000;

const fallback = (status: number) => (status === 404 ? '余额监控后端尚未接入当前服务' : '请求失败，请重试');

function checkOutcome({ errors, checked, skipped }: Record<string, unknown>): Message {
  if (errors) return { text: '检测完成，有平台查询异常；已保留上次成功值', kind: 'fail' };
  if (checked) return { text: '余额已更新', kind: 'ok' };
  return { text: skipped ? '刷新间隔至少 30 秒，或该平台正在查询' : '请先配置并启用监控' };
}

export class BalanceMonitor {
  snapshot: BalanceMonitorSnapshot | null = null;
  message: Message | null = null;
  checking = false;
  checkFailed = false;
  /** The number of operations that run in dialogs. */
  operations = 0;

  private reading: Promise<void> | null = null;
  private attemptedAt = 0;
  private session = new AbortController();
  private readonly drawers = new Set<() => void>();

  /** Aborts when the page is cleared. Dialogs then close, and later replies are ignored. */
  get signal(): AbortSignal {
    return this.session.signal;
  }

  get working(): boolean {
    return this.checking || Boolean(this.reading) || this.operations > 0;
  }

  onRedraw(draw: () => void): () => void {
    this.drawers.add(draw);
    return () => this.drawers.delete(draw);
  }

  redraw(): void {
    for (const draw of this.drawers) draw();
  }

  tell(message: Message | null): void {
    this.message = message;
    this.redraw();
  }

  clear(): void {
    this.session.abort();
    this.session = new AbortController();
    this.snapshot = null;
    this.redraw();
  }

  async send<T = Record<string, unknown>>(method: string, path: string, json?: object): Promise<T> {
    try {
      const options = { method, json, timeoutMs: REQUEST_LIMIT_MS, message: messageInReply, fallback, unreadableText: fallback };
      return await request<T>(`/api/admin/${path}`, options);
    } catch (error) {
      if (error instanceof RequestFailure && (error.status === 401 || error.status === 403)) {
        this.message = { text: error.message, kind: 'fail' };
        this.clear();
      }
      throw withUserMessage(error);
    }
  }

  /** Reads the snapshot, then shows `success`, or why it couldn't be read. */
  async refresh(success?: string): Promise<void> {
    this.redraw();
    try {
      await this.read();
      this.tell(success ? { text: success, kind: 'ok' } : null);
    } catch (error) {
      this.fail(error);
    }
  }

  async readMonitors(): Promise<BalanceMonitorEntry[]> {
    await this.read();
    return this.snapshot?.monitors ?? [];
  }

  /** Checks the balance at the platform `id`. Without an id, checks all enabled platforms. */
  async check({ id, quiet = false }: { id?: string; quiet?: boolean } = {}): Promise<void> {
    if (this.checking || this.reading) return;
    const recovers = this.checkFailed;
    this.checking = true;
    this.checkFailed = false;
    this.attemptedAt = Date.now();
    this.tell(quiet ? this.message : { text: '正在查询余额…' });
    try {
      const reply = await this.send('POST', 'balance-monitor/refresh', { id });
      await this.read();
      if (!quiet) this.message = checkOutcome(reply);
      else if (recovers) this.message = null;
    } catch (error) {
      this.checkFailed = true;
      this.fail(error);
    }
    this.checking = false;
    this.redraw();
  }

  /** Called by the timer while the page is in view. */
  async pass(): Promise<void> {
    if (this.working || Date.now() - this.attemptedAt < CHECK_EVERY_MS) return;
    const watched = this.snapshot?.monitors.some(entry => entry.enabled && entry.configured);
    await (watched ? this.check({ quiet: true }) : this.refresh());
  }

  private fail(error: unknown): void {
    this.tell({ text: messageOf(error), kind: 'fail' });
  }

  /** Reads again even if a read is already running: that one may have begun before a save. */
  private async read(): Promise<void> {
    const { signal } = this;
    while (this.reading) await this.reading.catch(() => undefined);
    this.reading = this.send<BalanceMonitorSnapshot>('GET', 'balance-monitor')
      .then(snapshot => {
        if (!Array.isArray(snapshot.monitors)) throw new Error(fallback(200));
        if (!signal.aborted) this.snapshot = snapshot;
      })
      .finally(() => {
        this.reading = null;
      });
    await this.reading;
  }
}
