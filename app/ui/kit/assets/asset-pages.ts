// The library's list as a page reads it. The one on this computer may be many megabytes long and is asked for with every look at
// it, so a page keeps what it was told and then asks only for what has changed since.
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
  /** The first `local` assets are those of this computer: all, or with `since` only the changed ones. */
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
    // A file that couldn't be read may come back, and then nothing else has changed.
    known = { owner, mark: [...now.values()].some(lacksFile) ? 'none' : mark, assets: now };
    return { ...page, assets: [...now.values(), ...assets.slice(local)] };
  }

  const isKnown = (owner: string) => known?.owner === owner;

  /**
   * The first page of the list, which holds all assets of this computer. What it gives is shared and may not be changed.
   * `isQuick`: the cloud isn't asked.
   */
  async function firstPage(owner: string, isQuick: boolean, read: Read): Promise<AssetPage> {
    // Who comes while the long list is on its way waits for it, and then learns what is new.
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
