// Every page writes the account's whole task list from its own copy, which lacks the tasks that other pages have added. Most of
// them come back later from the cloud's history, but three kinds must stay in the list:
// - Tasks that the cloud never accepted. Without their record they couldn't be generated again.
// - Shots. The history doesn't know their batch.
// - Tasks that replace another one. Without their record, the user could regenerate the replaced task a second time.
import { isObject, type JsonObject } from '../../../rules/records.ts';

function rowsOf(text: string): JsonObject[] {
  try {
    const list: unknown = JSON.parse(text);
    return Array.isArray(list) ? list.filter(isObject).filter(row => row.parent_task_id) : [];
  } catch {
    return [];
  }
}

/**
 * Queued tasks are kept only if they are shots or replace a task. This page never shows the other ones, so the user wouldn't
 * expect them to be sent at the next start.
 */
const isKept = (row: JsonObject) =>
  Boolean(row.automation_references || row.source_task_id || (row.local_only && row.status !== 'queued'));

export class OtherPagesTasks {
  private rows: JsonObject[] = [];
  /** The tasks that this page has seen on the disk, by their local ids. */
  private readonly wereStored = new Set<unknown>();

  /** `known` is the stored list as this page has last read or written it. */
  constructor(private known: string) {}

  /**
   * Returns the list that this page writes, with the tasks that only other pages know. `stored` is the list on the disk now.
   * `unclaimed` are rows of `list` that this page has only read, so newer rows from the disk replace them.
   */
  joinedTo(list: string, stored: string, unclaimed: readonly string[] = []): string {
    const own = unclaimed.every(row => stored.includes(row)) ? list : this.withNewerRows(list, stored, unclaimed);
    if (stored !== this.known) {
      const joined = new Set(this.rows.map(row => row.parent_task_id));
      const mine = new Set(rowsOf(this.known).map(row => row.parent_task_id));
      this.rows = rowsOf(stored).filter(row => isKept(row) && (joined.has(row.parent_task_id) || !mine.has(row.parent_task_id)));
    }
    // Nothing can be added to the object that older versions stored instead of a list.
    if (!this.rows.length || !own.startsWith('[')) return own;
    const shown = new Set(rowsOf(own).flatMap(row => [row.parent_task_id, row.local_id]));
    // Tasks that are in this page's own list by now are no longer added: if the page deletes them, they must not come back.
    this.rows = this.rows.filter(row => !shown.has(row.parent_task_id) && !shown.has(row.local_id));
    return this.rows.length ? JSON.stringify([...JSON.parse(own), ...this.rows]) : own;
  }

  private withNewerRows(list: string, stored: string, unclaimed: readonly string[]): string {
    const ids = new Set(unclaimed.map(row => JSON.parse(row).local_id));
    const newer = new Map(rowsOf(stored).map(row => [row.local_id, row]));
    // If a task was on the disk before and is gone now, it was deleted. A task that was never there is being written for the
    // first time.
    for (const row of rowsOf(this.known)) this.wereStored.add(row.local_id);
    const newest = (row: JsonObject) => newer.get(row.local_id) ?? (this.wereStored.has(row.local_id) ? [] : row);
    return JSON.stringify(rowsOf(list).flatMap(row => (ids.has(row.local_id) ? newest(row) : row)));
  }

  /** To be called when the joined list is on the disk. */
  wasWritten(text: string): void {
    this.known = text;
  }

  /** To be called when the user clears the list. */
  clear(): void {
    this.rows = [];
  }
}
