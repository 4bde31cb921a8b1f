/** What the simulated cloud's sample production brings for this computer, most of it for the stores of the browser. */
import type { databases } from './databases.ts';

export interface BrowserRecords {
  /** For the key-value store. Those of one group belong together: where any of them exists, none is written. */
  texts: Record<string, string>[];
  rows: RecordGroup[];
  /** Assets of the cloud's library that are to lie in the library on this computer. */
  files: string[];
}

export interface RecordGroup {
  database: keyof typeof databases;
  store: string;
  /** Nothing is written where a record with this value in this field exists; without it, where the record's own key does. */
  unless?: { field: string; is: string };
  rows: { key?: string; value: object }[];
}
