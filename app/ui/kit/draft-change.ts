// A change of a draft that counts only once it is saved: when the change or its save fails, memory is put back to what the
// store still holds.

export type Undo = () => void;

/**
 * Notes fields of a record as they are now; without names, all of them. The undo puts them back exactly: an absent field is
 * absent again, and a list is the same list with the same entries. What lies deeper is not copied, so either replace an inner
 * record instead of changing it, or remember it too.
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
 * Applies a change and waits for its save. When either fails, the undos run, the last first, and the failure is thrown on.
 * They are made before the call: `changeDraft([remember(episode, 'shots')], () => { … }, host.save)`.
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
