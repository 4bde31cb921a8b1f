// The attached files of an account, with what was read from them. They are kept on this computer only.
import { databases } from '../../../rules/databases.ts';
import { Failure } from '../../../rules/failure.ts';
import { database, type Tx } from '../../kit/database.ts';
import type { ChatFileRecord } from './read.ts';

export interface StoredChatFile extends ChatFileRecord {
  owner: string;
  /** "task:…" or "thread:…". */
  scope: string;
  /** Stored before the sound is first sent, and used again by every later attempt. */
  audioRequestId?: string;
  transcribed?: boolean;
}

type Rows = { files: StoredChatFile };

export class ChatFileStore {
  private readonly files = database<Rows>(databases.chatFiles, { durable: true });
  private closed = false;

  constructor(readonly owner: string) {}

  list(scope: string): Promise<StoredChatFile[]> {
    return this.run('readonly', tx => tx.all('files', [this.owner, scope], 'scope'));
  }

  get(id: string): Promise<StoredChatFile | undefined> {
    return this.run('readonly', tx => tx.get('files', [this.owner, id]));
  }

  async put(record: Omit<StoredChatFile, 'owner'>): Promise<void> {
    await this.run('readwrite', tx => tx.put('files', { ...record, owner: this.owner }));
  }

  /** Reads and changes the record in one transaction. A record that has been removed isn't created again. */
  change(id: string, fields: (record: StoredChatFile) => Partial<StoredChatFile>): Promise<StoredChatFile | undefined> {
    return this.run('readwrite', async tx => {
      const record = await tx.get('files', [this.owner, id]);
      const changed = record && { ...record, ...fields(record) };
      if (changed) await tx.put('files', changed);
      return changed;
    });
  }

  remove(id: string): Promise<void> {
    return this.run('readwrite', tx => tx.delete('files', [this.owner, id]));
  }

  /** Moves all files of a scope, or only those in `only`. If one can't be moved, none is. Returns the ids of the moved files. */
  moveScope(from: string, to: string, only?: readonly string[]): Promise<string[]> {
    return this.run('readwrite', async tx => {
      const records = (await tx.all('files', [this.owner, from], 'scope')).filter(({ id }) => only?.includes(id) ?? true);
      for (const record of records) await tx.put('files', { ...record, scope: to });
      return records.map(({ id }) => id);
    });
  }

  close(): void {
    this.closed = true;
  }

  private async run<T>(mode: 'readonly' | 'readwrite', work: (tx: Tx<Rows>) => Promise<T>): Promise<T> {
    const ended = '文件会话已结束';
    if (this.closed) throw new Failure(ended);
    let opened = false;
    try {
      return await this.files.run(['files'], mode, tx => {
        opened = true;
        if (this.closed) throw new Failure(ended);
        return work(tx);
      });
    } catch (cause) {
      if (cause instanceof Failure) throw cause;
      if (!opened) throw new Failure('无法打开本机文件库', { cause });
      const isFull = cause instanceof DOMException && cause.name === 'QuotaExceededError';
      throw new Failure(isFull ? '本机文件空间不足，请先移除不需要的资料' : '文件保存失败，请重试', { cause });
    }
  }
}
