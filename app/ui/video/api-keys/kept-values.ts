// The full values of the keys that one account made on this device. The cloud gives each value only once, so there is no other
// copy. The values are kept in the system's protected store, which is never overwritten before it has been read.
import { serial } from '../../../rules/queue.ts';
import { objectOf } from '../../../rules/records.ts';
import { desktop } from '../../kit/desktop.ts';
import { stored } from '../../kit/stored.ts';

function valuesIn(text: string): [id: string, value: string][] {
  try {
    const entries = Object.entries(objectOf(JSON.parse(text || '{}')));
    return entries.filter((entry): entry is [string, string] => typeof entry[1] === 'string' && entry[1] !== '');
  } catch {
    return [];
  }
}

export class KeptKeyValues {
  private readonly values = new Map<string, string>();
  /** Deleted keys, which a read that succeeds late must not bring back. */
  private readonly deleted = new Set<string>();
  private readonly inTurn = serial();
  private isRead = false;

  /** `name` is the name of the account's entry in the store. */
  constructor(readonly name: string) {}

  get(id: string): string {
    return this.values.get(id) ?? '';
  }

  set(id: string, value: string): void {
    if (id && value) this.values.set(id, value);
  }

  delete(id: string): void {
    this.values.delete(id);
    this.deleted.add(id);
  }

  private take(text: string): void {
    for (const [id, value] of valuesIn(text)) if (!this.values.has(id) && !this.deleted.has(id)) this.values.set(id, value);
  }

  /** Returns true if the store has answered, even if it is empty. */
  private async readOnce(): Promise<boolean> {
    if (this.isRead) return true;
    const text = await desktop
      .protectedText()
      ?.read(this.name)
      .catch(() => undefined);
    this.isRead = text !== undefined;
    this.take(text ?? '');
    // Older versions kept the values unprotected, in the page's own storage.
    this.take(stored(this.name).get());
    return this.isRead;
  }

  async load(): Promise<void> {
    await this.inTurn(() => this.readOnce());
    if (stored(this.name).get()) await this.save();
  }

  /** Returns false if the values couldn't be stored. They are then lost when the page closes. */
  save(): Promise<boolean> {
    return this.inTurn(async () => {
      if (!(await this.readOnce())) return false;
      const text = JSON.stringify(Object.fromEntries(this.values));
      const kept = await desktop
        .protectedText()
        ?.write(this.name, text)
        .catch(() => false);
      if (kept) stored(this.name).remove();
      return kept === true;
    });
  }
}
