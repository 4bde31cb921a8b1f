// Every page writes the account's whole task list, and knows only its own copy. What another page has added meanwhile comes back
// from the cloud's history, except for tasks that the cloud never took, without whose record nobody could make them anew, and for
// the batch that a shot belongs to. A task that was made in another's place has to be there at once, or that one is made anew twice.
import { isObject, type JsonObject } from '../../../rules/records.ts';

function rowsOf(text: string): JsonObject[] {
  try {
    const list: unknown = JSON.parse(text);
    return Array.isArray(list) ? list.filter(isObject).filter(row => row.parent_task_id) : [];
  } catch {
    return [];
  }
}

/** Most first orders that wait are sent by themselves at the next start. That must not happen to one that nobody has seen since. */
const isKept = (row: JsonObject) =>
  Boolean(row.automation_references || row.source_task_id || (row.local_only && row.status !== 'queued'));

export class OtherPagesTasks {
  private rows: JsonObject[] = [];
  /** The tasks that this page has seen on the disk, by their local ids. */
  private readonly wereStored = new Set<unknown>();

  /** `known` is the stored list as this page has last read or left it. */
  constructor(private known: string) {}

  /**
   * The list that this page writes, with the tasks that only other pages know. `stored` is what stands there now, `unclaimed` the
   * rows of the own list that are older than what another page has made of them.
   */
  joinedTo(list: string, stored: string, unclaimed: readonly string[] = []): string {
    const own = unclaimed.every(row => stored.includes(row)) ? list : this.withNewerRows(list, stored, unclaimed);
    if (stored !== this.known) {
      const joined = new Set(this.rows.map(row => row.parent_task_id));
      const mine = new Set(rowsOf(this.known).map(row => row.parent_task_id));
      this.rows = rowsOf(stored).filter(row => isKept(row) && (joined.has(row.parent_task_id) || !mine.has(row.parent_task_id)));
    }
    // Only a plain list can be added to.
    if (!this.rows.length || !own.startsWith('[')) return own;
    const shown = new Set(rowsOf(own).flatMap(row => [row.parent_task_id, row.local_id]));
    // What this page knows by now is its own to delete.
    this.rows = this.rows.filter(row => !shown.has(row.parent_task_id) && !shown.has(row.local_id));
    return this.rows.length ? JSON.stringify([...JSON.parse(own), ...this.rows]) : own;
  }

  private withNewerRows(list: string, stored: string, unclaimed: readonly string[]): string {
    const ids = new Set(unclaimed.map(row => JSON.parse(row).local_id));
    const newer = new Map(rowsOf(stored).map(row => [row.local_id, row]));
    // What was there and is gone has been deleted. What never was there is on its way to the disk only now.
    for (const row of rowsOf(this.known)) this.wereStored.add(row.local_id);
    const newest = (row: JsonObject) => newer.get(row.local_id) ?? (this.wereStored.has(row.local_id) ? [] : row);
    return JSON.stringify(rowsOf(list).flatMap(row => (ids.has(row.local_id) ? newest(row) : row)));
  }

  /** The joined list has reached the disk. */
  left(text: string): void {
    this.known = text;
  }

  /** The user clears the list. */
  clear(): void {
    this.rows = [];
  }
}
