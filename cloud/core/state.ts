import {
  closeSync,
  fstatSync,
  ftruncateSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { join } from 'node:path';

type Change = [table: string, id: string, value: unknown];

/**
 * Records of one kind. They are never changed in place: a new record replaces the old one, so that a failed step can be undone.
 */
export interface Table<T> {
  get(id: string): T | undefined;
  has(id: string): boolean;
  set(id: string, value: T): T;
  patch(id: string, change: Partial<T>): T;
  delete(id: string): void;
  values(): IterableIterator<T>;
  entries(): IterableIterator<[string, T]>;
  readonly size: number;
}

export interface State {
  table<T>(name: string): Table<T>;
  /** Keeps all changes of `work`, or none if it throws. `work` must be synchronous, so that nothing else runs in between. */
  together<T>(work: () => T): T;
  /** If the running `together` fails, calls `work` to undo changes outside the tables. */
  undo(work: () => void): void;
  close(): void;
}

interface Step {
  changes: Map<string, Change>;
  before: Map<string, Change>;
  undo: (() => void)[];
}

/**
 * The state of the cloud, in memory and, with a folder, in one file of changes. Each step is one line, written before the reply
 * leaves, so a killed program loses at most a step that was never answered.
 */
export function openState(folder?: string): State {
  const tables = new Map<string, Map<string, unknown>>();
  const mapOf = (name: string) => {
    let map = tables.get(name);
    if (!map) tables.set(name, (map = new Map()));
    return map;
  };
  const apply = ([name, id, value]: Change) => (value === null ? mapOf(name).delete(id) : mapOf(name).set(id, value));

  let file: number | undefined;
  let length = 0;
  if (folder) {
    mkdirSync(folder, { recursive: true });
    const path = join(folder, 'state.jsonl');
    for (const line of readLines(path)) line.forEach(apply);
    file = rewrite(path, tables);
    length = fstatSync(file).size;
  }

  /** Writes one line. If that fails halfway, removes the part that was written, so that the next line doesn't continue it. */
  const keep = (changes: Change[]) => {
    if (file === undefined) return;
    if (fstatSync(file).nlink === 0) throw new Error('Another program has taken over the folder of the simulated cloud.');
    const line = Buffer.from(`${JSON.stringify(changes)}\n`);
    try {
      for (let at = 0; at < line.length; ) at += writeSync(file, line, at, line.length - at, length + at);
    } catch (error) {
      ftruncateSync(file, length);
      throw error;
    }
    length += line.length;
  };

  let step: Step | undefined;
  const together = <T>(work: () => T): T => {
    if (step) return work();
    const current: Step = { changes: new Map(), before: new Map(), undo: [] };
    step = current;
    try {
      const result = work();
      if (current.changes.size) keep([...current.changes.values()]);
      return result;
    } catch (error) {
      for (const change of current.before.values()) apply(change);
      for (const work of current.undo.reverse()) work();
      throw error;
    } finally {
      step = undefined;
    }
  };
  const change = (name: string, id: string, value: unknown) =>
    together(() => {
      const key = `${name}\n${id}`;
      if (!step!.before.has(key)) step!.before.set(key, [name, id, mapOf(name).get(id) ?? null]);
      step!.changes.set(key, [name, id, value]);
      apply([name, id, value]);
    });

  return {
    table<T>(name: string): Table<T> {
      const map = mapOf(name) as Map<string, T>;
      return {
        get: id => map.get(id),
        has: id => map.has(id),
        set(id, value) {
          change(name, id, value);
          return value;
        },
        patch(id, part) {
          const old = map.get(id);
          if (old === undefined) throw new Error(`No record ${id} in ${name}.`);
          return this.set(id, { ...old, ...part });
        },
        delete: id => {
          if (map.has(id)) change(name, id, null);
        },
        values: () => map.values(),
        entries: () => map.entries(),
        get size() {
          return map.size;
        },
      };
    },
    together,
    undo: work => void step?.undo.push(work),
    close() {
      if (file !== undefined) closeSync(file);
      file = undefined;
    },
  };
}

function readLines(path: string): Change[][] {
  let text = '';
  try {
    text = readFileSync(path, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
  // What follows the last line end is a step that was cut off; its request was never answered.
  return text
    .slice(0, text.lastIndexOf('\n') + 1)
    .split('\n')
    .filter(Boolean)
    .map(line => JSON.parse(line) as Change[]);
}

/** Replaces the file at every start, so that it holds each record only once. */
function rewrite(path: string, tables: Map<string, Map<string, unknown>>): number {
  const fresh = `${path}.new`;
  const file = openSync(fresh, 'w', 0o600);
  for (const [name, map] of tables) {
    const all = [...map].map(([id, value]): Change => [name, id, value]);
    for (let at = 0; at < all.length; at += 500) writeFileSync(file, `${JSON.stringify(all.slice(at, at + 500))}\n`);
  }
  closeSync(file);
  renameSync(fresh, path);
  return openSync(path, 'r+');
}
