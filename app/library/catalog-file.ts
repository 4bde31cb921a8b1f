/**
 * Reads the catalog's file, and encodes the catalog for saving. Every save writes the whole file, which can have many megabytes.
 * To keep saves fast, each asset's encoded text is remembered until the asset changes.
 */
import { readFile } from 'node:fs/promises';
import { isObject, type JsonObject, objectOf, own, setOwn } from '../rules/records.ts';
import { isMissing, LocalIndexFailure, parseRecord, refuseNewer } from '../disk/record-file.ts';
import { recordPieces, rememberText } from './record-pieces.ts';
import type { LibraryCatalog, StoredAsset } from './storage.ts';

function frozen<Asset extends StoredAsset>(asset: Asset): Asset {
  if (Object.isFrozen(asset)) return asset;
  const { versions } = asset as { versions?: unknown };
  if (Array.isArray(versions)) Object.freeze(versions).forEach(Object.freeze);
  return Object.freeze(asset);
}

/** A copy whose entries may be added, replaced and removed. The assets in it are shared and frozen. */
export function copyOf<Asset extends StoredAsset>(catalog: Readonly<LibraryCatalog<Asset>>): LibraryCatalog<Asset> {
  const { projects, assets, removed } = catalog;
  Object.values(assets).forEach(frozen);
  return { ...catalog, projects: structuredClone(projects), assets: { ...assets }, ...(removed && { removed: [...removed] }) };
}

const OPENING = '\n  "assets": {\n';
const CLOSING = '\n  }';
const ENTRY_END = '\n    }';
const GROUP_BYTES = 32_768;

/**
 * Reads a catalog in exactly the form that this program writes, and remembers each asset's text. It parses small groups of
 * assets, which takes a fraction of the time of parsing many megabytes at once. Any other form gives null or an error.
 */
function readOwnForm(bytes: Buffer): JsonObject | null {
  const start = bytes.indexOf(OPENING) + OPENING.length;
  if (start < OPENING.length) return null;
  const assets: Record<string, object> = {};
  let group: [id: string, text: Uint8Array][] = [];
  let first = start;
  for (let at = start; ; ) {
    const colon = bytes.indexOf('": {\n', at);
    const end = bytes.indexOf(ENTRY_END, colon) + ENTRY_END.length;
    if (colon < 0 || end < colon) return null;
    group.push([bytes.toString('latin1', at + 5, colon), bytes.subarray(colon + 3, end)]);
    const last = bytes.toString('latin1', end, end + 2) !== ',\n';
    if (last || end - first > GROUP_BYTES) {
      const found = JSON.parse(`{${bytes.toString('utf8', first, end)}}`) as Record<string, object>;
      if (Object.keys(found).length !== group.length) return null;
      for (const [id, text] of group) {
        const asset = own(found, id);
        if (!asset || own(assets, id)) return null;
        rememberText(asset, text);
        setOwn(assets, id, asset);
      }
      group = [];
      first = end + 2;
    }
    at = end + 2;
    if (!last) continue;
    // Cut out the assets that were read above. The rest must be a complete record without assets. Otherwise some part was missed.
    const rest = objectOf(JSON.parse(`${bytes.toString('utf8', 0, start - 2)}{${bytes.toString('utf8', end + 1)}`));
    const whole = bytes.toString('latin1', end, end + CLOSING.length) === CLOSING;
    return whole && isObject(rest['assets']) && !Object.keys(rest['assets']).length ? { ...rest, assets } : null;
  }
}

function parse(bytes: Buffer): unknown {
  try {
    const found = readOwnForm(bytes);
    if (found) return found;
  } catch {
    // The file was edited by hand or is damaged. Parsing it as a whole tells which of the two.
  }
  return parseRecord(bytes);
}

export async function readCatalog<Asset extends StoredAsset>(file: string): Promise<LibraryCatalog<Asset>> {
  const bytes = await readFile(file).catch(error => {
    if (isMissing(error)) return null;
    throw new LocalIndexFailure('read_failed', error);
  });
  if (!bytes) return { version: 1, projects: {}, assets: {} };
  const found = parse(bytes) as Partial<LibraryCatalog<Asset>>;
  refuseNewer(found, '本地素材索引');
  const whole = isObject(found) && [found.projects, found.assets].every(part => part === undefined || isObject(part));
  if (!whole) throw new LocalIndexFailure('invalid_json', new Error('Invalid catalog structure'));
  const { projects = {}, assets = {} } = found;
  Object.values(assets).forEach(frozen);
  return { ...found, version: 1, projects, assets };
}

export const catalogPieces = (catalog: LibraryCatalog): (() => Iterable<Uint8Array>) => recordPieces(catalog, ['assets']);
