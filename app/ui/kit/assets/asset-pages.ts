// Reads the library's list for a page. The list of this computer's assets may have many megabytes and is read often, so the page
// keeps the last one and then asks only for changes.
import { HEADER_NAMES } from '../../../rules/cloud-paths.ts';
import type { SkillPackage } from '../../../rules/skill-package.ts';
import type { LibraryAsset } from '../contracts/projects.ts';

export interface AssetPage {
  assets?: LibraryAsset[];
  cloudWarning?: unknown;
  nextOffset?: unknown;
}

interface MarkedPage extends AssetPage {
  mark?: string;
  /** How many assets at the start of the list are from this computer. With `since`, they are only the changed ones. */
  local?: number;
  since?: boolean;
  gone?: string[];
}

interface Known {
  owner: string;
  mark: string;
  assets: ReadonlyMap<string, LibraryAsset>;
}

const lacksFile = ({ skillPackage }: LibraryAsset): boolean =>
  (skillPackage as SkillPackage | null | undefined)?.files.some(({ data }) => data === null) === true;

type Read = (headers?: Record<string, string>) => Promise<AssetPage>;

export function assetPages() {
  let known: Known | undefined;
  let opening: Promise<AssetPage> | undefined;

  async function ask(owner: string, read: Read): Promise<AssetPage> {
    const before = known?.owner === owner ? known : undefined;
    const page: MarkedPage = await read({ [HEADER_NAMES.knownList]: before?.mark ?? 'none' });
    const { assets, mark, local, since, gone = [] } = page;
    if (!Array.isArray(assets) || !mark || local === undefined || (since && !before)) return page;
    const now = new Map(since ? before?.assets : undefined);
    for (const id of gone) now.delete(id);
    for (const asset of assets.slice(0, local)) now.set(asset.id, asset);
    // If a Skill lacks a file, ask for the whole list next time: the file may come back, and that isn't reported as a change.
    known = { owner, mark: [...now.values()].some(lacksFile) ? 'none' : mark, assets: now };
    return { ...page, assets: [...now.values(), ...assets.slice(local)] };
  }

  const isKnown = (owner: string) => known?.owner === owner;

  /**
   * The first page of the list, which holds all assets of this computer. Don't change the result: it is shared.
   * `isQuick`: the cloud isn't asked.
   */
  async function firstPage(owner: string, isQuick: boolean, read: Read): Promise<AssetPage> {
    // If the whole list is already being loaded, wait for it, and then ask only for changes.
    while (!isKnown(owner) && opening) await opening.catch(() => undefined);
    const page = ask(owner, read);
    if (isKnown(owner) || !isQuick) return page;
    opening = page.finally(() => {
      opening = undefined;
    });
    return opening;
  }

  return { firstPage, isKnown };
}
