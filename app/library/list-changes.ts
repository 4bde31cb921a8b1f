/**
 * Pages read long lists again and again, and a list may have many megabytes. So every list gets a mark, and a page that sends the
 * mark of its list gets only what has changed since then.
 */
import { randomUUID } from 'node:crypto';
import { own } from '../rules/records.ts';

type Items<T> = Readonly<Record<string, T>>;

interface ListChanges<T> {
  /** The page sends this mark with its next request, to say which list it has. */
  mark: string;
  /** True if `changed` and `gone` are the changes since the page's list. False if the page gets the whole list again. */
  since: boolean;
  changed: T[];
  gone: string[];
}

/** Enough for the open pages. A page with an older list gets the whole list again. */
const REMEMBERED_LISTS = 6;

/** Finds changes by comparing objects. So an item must be replaced by a new object, never changed itself. */
export class SentLists<T extends object> {
  private lists: { mark: string; owner: string; items: Items<T> }[] = [];

  constructor(private readonly isListed: (item: T) => boolean = () => true) {}

  changes(owner: string, items: Items<T>, named: string): ListChanges<T> {
    const before = this.lists.find(list => list.mark === named && list.owner === owner)?.items;
    if (before === items) return { mark: named, since: true, changed: [], gone: [] };
    const here = Object.values(items).filter(this.isListed);
    if (!before) return { mark: this.markOf(owner, items), since: false, changed: here, gone: [] };
    const isHere = (item: T | undefined) => item !== undefined && this.isListed(item);
    const changed = Object.keys(items).filter(id => items[id] !== own(before, id) && isHere(items[id]));
    const gone = Object.keys(before).filter(id => isHere(own(before, id)) && !isHere(own(items, id)));
    const mark = changed.length || gone.length ? this.markOf(owner, items) : named;
    return { mark, since: true, changed: changed.map(id => items[id]!), gone };
  }

  private markOf(owner: string, items: Items<T>): string {
    const known = this.lists.find(list => list.items === items);
    if (known) return known.mark;
    const mark = randomUUID();
    this.lists = [{ mark, owner, items }, ...this.lists.filter(list => list.owner === owner)].slice(0, REMEMBERED_LISTS);
    return mark;
  }
}
