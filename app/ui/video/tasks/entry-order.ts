// The order of the task list, on the screen and in storage: newest first, but 7(3) always comes before 7(2), and 7(2) before 7.
import { taskNoBase, taskNoRerollIndex } from './numbers.ts';

/** A task's number and time. Stored entries may have the names in snake_case. */
export interface Ordered {
  taskNo?: unknown;
  task_no?: unknown;
  time?: unknown;
  request_time?: unknown;
}

interface Place {
  base: string;
  copy: number;
  time: number;
  number: number;
}

function placeOf(item: Ordered): Place {
  const label = String(item.taskNo || item.task_no || '');
  const base = taskNoBase(label);
  return {
    base,
    copy: taskNoRerollIndex(label),
    time: Number(item.time || item.request_time) || 0,
    number: Number(/^\d+/.exec(base)?.[0] ?? 0),
  };
}

const byCopy = (a: Place, b: Place) => (a.base && a.base === b.base ? b.copy - a.copy : 0);
const byTime = (a: Place, b: Place) => b.time - a.time || b.number - a.number;

/** Returns a negative number if `a` comes first. */
export function compareStoredTaskEntries(a: Ordered, b: Ordered): number {
  const [first, second] = [placeOf(a), placeOf(b)];
  return byCopy(first, second) || byTime(first, second);
}

type Placed<T> = { item: T; place: Place };

/** Sorts the copies of each number, but only within the positions that they already have. Everything else stays where it is. */
function arrangeCopies<T>(list: Placed<T>[]): T[] {
  const groups = new Map<string, number[]>();
  list.forEach(({ place: { base } }, index) => {
    if (!base) return;
    const group = groups.get(base);
    if (group) group.push(index);
    else groups.set(base, [index]);
  });
  const arranged = list.map(({ item }) => item);
  for (const places of groups.values()) {
    if (places.length < 2) continue;
    const members = places.map(index => list[index] as Placed<T>);
    members.sort((a, b) => byCopy(a.place, b.place) || byTime(a.place, b.place));
    places.forEach((index, turn) => {
      arranged[index] = (members[turn] as Placed<T>).item;
    });
  }
  return arranged;
}

export const sortTaskNoGroupsPreservingBlocks = <T extends Pick<Ordered, 'time' | 'request_time'>>(
  items: readonly T[],
  getLabel: (item: T) => string,
): T[] =>
  arrangeCopies(items.map(item => ({ item, place: placeOf({ taskNo: getLabel(item), time: item.time || item.request_time }) })));

/**
 * Returns a sorted copy. Comparing pairs isn't enough, because it can go in a circle: 7 may be newer than 8, and 8 than 7(2), but
 * 7(2) always comes before 7. So all are sorted by time first, and then the copies are put in order.
 */
export function sortedEntries<T>(items: readonly T[], entryOf: (item: T) => Ordered): T[] {
  const placed = items.map(item => ({ item, place: placeOf(entryOf(item)) }));
  return arrangeCopies(placed.sort((a, b) => byTime(a.place, b.place)));
}
