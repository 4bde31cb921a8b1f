// Runs one account's operations on the media library for a view: one at a time, with a status line. When the view closes or the
// account changes, the session ends, and the results of a running operation are dropped.
import { Failure } from '../../../rules/failure.ts';
import { giveFocusBack } from '../design/dialog.tsx';
import { bridgeMessage, desktop } from '../desktop.ts';
import { messageInReply, type RequestOptions, request, withUserMessage } from '../request.ts';
import { type FileAction, SAVED_FILES } from '../trash.ts';

const REQUEST_MS = 30_000;
const NOT_DONE = '操作未完成，请重试';

export interface SessionOptions {
  owner: string;
  /** Called when the message or the busy state has changed. */
  draw(): void;
  /** The message of the error that `guard` throws. */
  endedText: string;
  /** Returns the message to show if the desktop or a reply belongs to another account. */
  otherAccount(found: 'desktop' | 'reply'): string;
  /** The time limit of a POST. */
  postMs?: number;
}

export class LibrarySession {
  readonly owner: string;
  busy = false;
  status = { text: '', error: false };
  /** Repeats the failed operation. An operation that succeeded only in part may set its own retry action. */
  retryAction: (() => unknown) | null = null;
  private readonly ended = new AbortController();
  readonly signal = this.ended.signal;

  constructor(private readonly options: SessionOptions) {
    this.owner = options.owner;
  }

  end(): void {
    this.ended.abort();
    this.busy = false;
  }

  /** Throws if the session has ended. Call this after every wait. */
  guard(): void {
    if (this.signal.aborted) throw new DOMException(this.options.endedText, 'AbortError');
  }

  message(text: string, error = false): void {
    this.status = { text, error };
    if (!this.signal.aborted) this.options.draw();
  }

  /** Does nothing while another operation runs, so that a double click doesn't repeat it. */
  async run(work: () => unknown, label = '正在处理…'): Promise<void> {
    if (this.busy || this.signal.aborted) return;
    const focused = document.activeElement;
    this.busy = true;
    this.retryAction = null;
    this.message(label);
    try {
      await work();
    } catch (error) {
      this.retryAction = () => this.run(work, label);
      this.status = { text: bridgeMessage(error) || NOT_DONE, error: true };
    }
    if (this.signal.aborted) return;
    this.busy = false;
    this.options.draw();
    // A control loses the focus while it is disabled.
    if (document.activeElement === document.body) giveFocusBack(focused);
  }

  /** Returns true if the desktop program still keeps the files of this session's account. */
  async isSameAccount(): Promise<boolean> {
    const info = await desktop.files()?.info();
    this.guard();
    return info?.owner === this.owner;
  }

  async request<Reply>(
    path: string,
    { method = 'GET', ...sent }: Pick<RequestOptions, 'method' | 'json' | 'text' | 'headers'> = {},
  ): Promise<Reply> {
    const { owner, signal, options } = this;
    this.guard();
    if (!desktop.files()?.enabled) throw new Failure('请在桌面客户端打开个人 Skill 库');
    if (method !== 'GET' && !(await this.isSameAccount())) throw new Failure(options.otherAccount('desktop'));
    const reply = await request<Reply & { ok?: unknown; owner?: unknown }>(path, {
      method,
      ...sent,
      owner,
      signal,
      timeoutMs: (method === 'POST' && options.postMs) || REQUEST_MS,
      timeoutText: '读取超时，请重试。也可以关闭窗口稍后查看。',
      message: messageInReply,
      fallback: NOT_DONE,
      unreadableText: NOT_DONE,
    }).catch(error => Promise.reject(withUserMessage(error)));
    this.guard();
    if (reply?.owner !== undefined && reply.owner !== owner) throw new Failure(options.otherAccount('reply'));
    if (reply?.ok !== true) throw new Failure(NOT_DONE);
    return reply;
  }

  readonly fileAction: FileAction = json => this.request(SAVED_FILES, { method: 'POST', json });
}
