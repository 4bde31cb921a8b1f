/** Sample data that the simulated cloud gives to this computer. Most of it goes into the browser's storage. */
import type { databases } from './databases.ts';

export interface BrowserRecords {
  /** For the key-value store. If any entry of a group exists, nothing of that group is written. */
  texts: Record<string, string>[];
  rows: RecordGroup[];
  /** Assets of the cloud's library that are copied into the library on this computer. */
  files: string[];
}

export interface RecordGroup {
  database: keyof typeof databases;
  store: string;
  /** Write nothing if a record has this value in this field. Rows whose key exists already are always left out. */
  unless?: { field: string; is: string };
  rows: { key?: string; value: object }[];
}
