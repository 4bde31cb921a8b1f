/**
 * Pages look at the whole list of assets again and again, and it may be many megabytes long. A page that names the list it has
 * is told only what has changed since.
 */
import { randomUUID } from 'node:crypto';
import { own } from '../rules/records.ts';
import { inLibrary, type LibraryAsset } from './asset.ts';

type Assets = Readonly<Record<string, LibraryAsset>>;

export interface ListChanges {
  /** Names this list in the page's next request. */
  mark: string;
  /** False when the page is given all of it: the list that it named is not known any more. */
  since: boolean;
  changed: LibraryAsset[];
  gone: string[];
}

/** Enough for the pages that are open; an older list is given whole. */
const KEPT = 6;

export class SentLists {
  private lists: { mark: string; owner: string; assets: Assets }[] = [];

  /** Assets never change themselves, so a changed one is another object. */
  changes(owner: string, assets: Assets, named: string): ListChanges {
    const before = this.lists.find(list => list.mark === named && list.owner === owner)?.assets;
    const mark = this.markOf(owner, assets);
    if (before === assets) return { mark, since: true, changed: [], gone: [] };
    const here = Object.values(assets).filter(inLibrary);
    if (!before) return { mark, since: false, changed: here, gone: [] };
    const isHere = (asset: LibraryAsset | undefined) => asset !== undefined && inLibrary(asset);
    return {
      mark,
      since: true,
      changed: here.filter(asset => own(before, asset.id) !== asset),
      gone: Object.keys(before).filter(id => isHere(own(before, id)) && !isHere(own(assets, id))),
    };
  }

  private markOf(owner: string, assets: Assets): string {
    const known = this.lists.find(list => list.assets === assets);
    if (known) return known.mark;
    const mark = randomUUID();
    this.lists = [{ mark, owner, assets }, ...this.lists.filter(list => list.owner === owner)].slice(0, KEPT);
    return mark;
  }
}
