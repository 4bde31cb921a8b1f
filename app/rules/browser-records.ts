/** Records for the stores of the browser that somebody else has made: the simulated cloud's sample production. */
import type { databases } from './databases.ts';

export interface BrowserRecords {
  /** For the key-value store. Those of one group belong together: where any of them exists, none is written. */
  texts: Record<string, string>[];
  rows: RecordGroup[];
}

export interface RecordGroup {
  database: keyof typeof databases;
  store: string;
  /** Nothing is written where a record with this value in this field exists; without it, where the record's own key does. */
  unless?: { field: string; is: string };
  rows: { key?: string; value: object }[];
}
