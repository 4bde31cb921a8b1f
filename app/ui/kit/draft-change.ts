// Changes a draft and saves it. If the change or the save fails, the draft in memory is restored, so that it matches what is
// stored.

export type Undo = () => void;

/**
 * Remembers the current values of these fields or, if none are named, of all fields. The undo restores them exactly: an absent
 * field is absent again, and a list is the same list with the same entries. Deeper levels aren't copied: replace an inner record
 * instead of changing it, or remember it too.
 */
export function remember<T extends object>(record: T, ...fields: (keyof T)[]): Undo {
  const keys = () => (fields.length > 0 ? fields : (Object.keys(record) as (keyof T)[]));
  const kept = new Map<keyof T, { value: T[keyof T]; entries: unknown[] }>();
  for (const key of keys()) {
    const value = record[key];
    if (Object.hasOwn(record, key)) kept.set(key, { value, entries: Array.isArray(value) ? [...value] : [] });
  }
  return () => {
    for (const key of keys()) if (!kept.has(key)) delete record[key];
    for (const [key, { value, entries }] of kept) {
      record[key] = value;
      if (!Array.isArray(value)) continue;
      value.length = 0;
      for (const entry of entries) value.push(entry);
    }
  };
}

/**
 * Applies a change and waits for its save. If either fails, runs the undos, the last one first, and throws the error again.
 * Make the undos before the call: `changeDraft([remember(episode, 'shots')], () => { … }, host.save)`.
 */
export async function changeDraft<T>(undos: Undo[], change: () => T, save: () => unknown): Promise<T> {
  try {
    const result = change();
    await save();
    return result;
  } catch (error) {
    for (const undo of [...undos].reverse()) undo();
    throw error;
  }
}
