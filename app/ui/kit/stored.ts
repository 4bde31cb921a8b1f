// The browser's key-value store: one quota serves all pages of the origin, and any access may fail (full, switched off).

const storeOf = (session: boolean): Storage | null => {
  try {
    return session ? window.sessionStorage : window.localStorage;
  } catch {
    return null;
  }
};

export interface Stored {
  /** Returns an empty text if nothing is stored or the store can't be read. */
  get(): string;
  /** Returns false if the text couldn't be stored. Settings may ignore that; drafts and the ids of paid requests must not. */
  set(text: string): boolean;
  remove(): void;
  /** Calls `listener` when another window or frame changes the text: with the new text, or with null if it was removed. */
  onChange(listener: (text: string | null) => void): () => void;
}

export function stored(key: string, options: { session?: boolean } = {}): Stored {
  const store = () => storeOf(options.session ?? false);
  return {
    get() {
      try {
        return store()?.getItem(key) ?? '';
      } catch {
        return '';
      }
    },
    set(text) {
      try {
        const target = store();
        target?.setItem(key, text);
        return target !== null;
      } catch {
        return false;
      }
    },
    remove() {
      try {
        store()?.removeItem(key);
      } catch {
        // If the store is switched off, there is nothing to remove.
      }
    },
    onChange(listener) {
      // `key` is null when the whole store was cleared.
      const changed = (event: StorageEvent) => {
        if (event.storageArea !== null && event.storageArea !== store()) return;
        if (event.key === key) listener(event.newValue);
        else if (event.key === null) listener(null);
      };
      window.addEventListener('storage', changed);
      return () => window.removeEventListener('storage', changed);
    },
  };
}

const isQuota = (error: unknown) => error instanceof DOMException && /quota/i.test(error.name);

/** A stored record that several windows may edit. Saving fails if another window has changed the record. */
export class LocalProjectDocument<Value extends object = Record<string, unknown>> {
  private raw: string | null = null;
  value!: Value;

  constructor(readonly key: string) {
    this.reload();
  }

  reload(): Value {
    this.raw = localStorage.getItem(this.key);
    this.value = (this.raw ? JSON.parse(this.raw) : { version: 1 }) as Value;
    return this.value;
  }

  save(value: Value): void {
    if (localStorage.getItem(this.key) !== this.raw) throw new Error('另一窗口更新了此项目资料，请关闭工具后重新打开');
    const text = JSON.stringify(value);
    try {
      localStorage.setItem(this.key, text);
    } catch (error) {
      if (isQuota(error)) throw new Error('本机草稿空间不足，未覆盖原记录。请导出项目备份后清理不再使用的本机资料。');
      throw error;
    }
    this.raw = text;
    this.value = value;
  }
}
