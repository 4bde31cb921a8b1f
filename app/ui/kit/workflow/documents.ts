// A project's configuration and draft in the local media library. Each change gets an id and is stored before it is sent. After a
// lost reply, the id shows whether the library has applied the change. If not, it is sent again, before any newer edit.
import { Failure } from '../../../rules/failure.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { messageInReply, RequestFailure, type RequestOptions, request } from '../request.ts';

const READ_MS = 15_000;
const WRITE_MS = 30_000;
const SEND_DELAY_MS = 600;
const CONFLICT = 409;
const FINAL_REFUSALS = [400, 413, 422];

export interface DocumentReply<Value = unknown> {
  revision: number;
  mutationId: string;
  value: Value;
}

/** `path` is empty for the collection of projects, else `/{project}/{kind}`. */
export async function workflowRequest<Reply = DocumentReply>(
  path: string,
  options: Pick<RequestOptions, 'method' | 'headers' | 'owner' | 'signal'> & { body?: string } = {},
): Promise<Reply> {
  const { body, headers, ...rest } = options;
  const isRead = (options.method ?? 'GET').toUpperCase() === 'GET';
  const fallback = '项目保存失败';
  const reply = await request<Reply & { ok?: unknown }>(`/api/library/workflow${path}`, {
    ...rest,
    text: body,
    headers: { 'Content-Type': 'application/json', ...headers },
    timeoutMs: isRead ? READ_MS : WRITE_MS,
    unreadableText: isRead ? '项目数据读取失败，请重试' : '保存结果未确认，请重试原保存请求',
    message: messageInReply,
    fallback,
  }).catch(error => {
    // When the reply can't be read, its status doesn't tell whether a change was saved. So the failure gets no status.
    if (error instanceof RequestFailure && error.detail !== undefined && !Object.keys(error.reply).length)
      throw new Failure(error.message);
    throw error;
  });
  if (reply?.ok !== true) throw new Failure(messageInReply(reply) || fallback, { status: 200 });
  return reply;
}

export type DocumentKind = 'config' | 'draft';
type DocumentStatus = 'pending' | 'saving' | 'saved' | 'conflict' | 'error';

interface DocumentRecord<Value> {
  revision: number;
  value: Value;
  /** The JSON text of the value that the library last confirmed. */
  synced: string;
  /** The change that is being sent, or null. Its JSON text is the request's body. */
  pending: DocumentReply<Value> | null;
}

const hasEdits = (record: DocumentRecord<unknown>) => JSON.stringify(record.value) !== record.synced;

export class ProjectDocument<Value = unknown> {
  readonly key: string;
  private readonly path: string;
  private storedText: string | null;
  private record: DocumentRecord<Value> | null = null;
  private blocked = false;
  private running: Promise<void> | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly owner: string,
    projectId: string,
    kind: DocumentKind,
    private readonly onStatus: (status: DocumentStatus, error?: unknown) => void = () => {},
    options: { path?: string } = {},
  ) {
    this.path = options.path ?? `/${encodeURIComponent(projectId)}/${kind}`;
    this.key = (kind === 'config' ? storedKeys.workflowConfig : storedKeys.workflowDraft)(owner, projectId);
    this.storedText = localStorage.getItem(this.key);
  }

  /** Returns the value to show. This must succeed once before `stage` may be called. */
  async load(): Promise<Value> {
    const saved = await workflowRequest<DocumentReply<Value>>(this.path, { owner: this.owner });
    if (localStorage.getItem(this.key) !== this.storedText) throw new Failure('项目在读取期间被另一页面更新，请刷新后继续');
    const confirmed = { revision: saved.revision, synced: JSON.stringify(saved.value), pending: null };
    let record: DocumentRecord<Value> | null = this.storedText ? JSON.parse(this.storedText) : null;
    if (record?.pending && record.pending.mutationId === saved.mutationId) {
      record = { ...record, ...confirmed };
    } else if (record && record.revision !== saved.revision && hasEdits(record)) {
      this.blocked = true;
      this.onStatus('conflict');
    } else if (!record || record.revision !== saved.revision) {
      record = { ...confirmed, value: saved.value };
    }
    this.record = record;
    this.write();
    return record.value;
  }

  /** Throws if this instance must not write. */
  check(): DocumentRecord<Value> {
    if (!this.record || this.blocked) throw new Failure('项目版本冲突，请导出未保存内容并重新读取已保存版本');
    if (localStorage.getItem(this.key) === this.storedText) return this.record;
    this.blocked = true;
    this.onStatus('conflict');
    throw new Failure('另一页面已修改同一项目，请刷新读取最新草稿');
  }

  stage(value: Value): void {
    this.check().value = structuredClone(value);
    this.write();
    this.onStatus('pending');
    clearTimeout(this.timer);
    // `onStatus` reports failures.
    this.timer = setTimeout(() => this.flush().catch(() => {}), SEND_DELAY_MS);
  }

  /** Resolves when every staged change is confirmed. */
  async flush(): Promise<void> {
    clearTimeout(this.timer);
    if (this.running) {
      await this.running.catch(() => {});
      return this.flush();
    }
    this.running = this.sendChanges(this.check()).finally(() => {
      this.running = null;
    });
    return this.running;
  }

  private write(): void {
    const text = JSON.stringify(this.record);
    localStorage.setItem(this.key, text);
    this.storedText = text;
  }

  private async sendChanges(record: DocumentRecord<Value>): Promise<void> {
    try {
      while (record.pending || hasEdits(record)) {
        this.check();
        record.pending ??= { revision: record.revision, mutationId: crypto.randomUUID(), value: structuredClone(record.value) };
        const change = record.pending;
        this.write();
        this.onStatus('saving');
        const reply = await workflowRequest(this.path, { owner: this.owner, method: 'PUT', body: JSON.stringify(change) });
        this.check();
        Object.assign(record, { revision: reply.revision, synced: JSON.stringify(change.value), pending: null });
        this.write();
      }
      this.onStatus('saved');
    } catch (error) {
      const status = error instanceof Failure ? (error.status ?? 0) : 0;
      if (status === CONFLICT) this.blocked = true;
      if (FINAL_REFUSALS.includes(status)) {
        record.pending = null;
        // Another page may have stored its own text by now. Keep that text: the next check reports the conflict.
        if (localStorage.getItem(this.key) === this.storedText) this.write();
      }
      this.onStatus(this.blocked ? 'conflict' : 'error', error);
      throw error;
    }
  }
}
