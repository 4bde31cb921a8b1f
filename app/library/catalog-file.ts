/**
 * The catalog on the disk. It grows with everything an account makes, and every save writes all of it. So what hasn't changed
 * keeps its text: a save encodes one asset and copies the others, piece by piece, and holds no request up meanwhile.
 */
import { readFile } from 'node:fs/promises';
import { isObject, own } from '../rules/records.ts';
import { isMissing, LocalIndexFailure, parseRecord, recordText } from './record-file.ts';
import type { LibraryCatalog, StoredAsset } from './storage.ts';

/** The text of an asset as it stands in the file. It holds only because nobody changes an asset in place. */
const texts = new WeakMap<object, Uint8Array>();

function frozen<Asset extends StoredAsset>(asset: Asset): Asset {
  if (Object.isFrozen(asset)) return asset;
  const { versions } = asset as { versions?: unknown };
  if (Array.isArray(versions)) Object.freeze(versions).forEach(Object.freeze);
  return Object.freeze(asset);
}

/** For somebody who will add, replace and remove entries. */
export function copyOf<Asset extends StoredAsset>(catalog: Readonly<LibraryCatalog<Asset>>): LibraryCatalog<Asset> {
  const { projects, assets, removed } = catalog;
  Object.values(assets).forEach(frozen);
  return { ...catalog, projects: structuredClone(projects), assets: { ...assets }, ...(removed && { removed: [...removed] }) };
}

const opening = '\n  "assets": {\n';
const entryEnd = '\n    }';

/** Finds each asset's text in a file of our own writing. Any doubt, and nothing is remembered. */
function rememberTexts(bytes: Buffer, assets: Record<string, object>): void {
  const start = bytes.indexOf(opening);
  if (start < 0) return;
  const found = new Map<string, Uint8Array>();
  let at = start + opening.length;
  for (;;) {
    const colon = bytes.indexOf('": {\n', at);
    const end = bytes.indexOf(entryEnd, colon) + entryEnd.length;
    if (colon < 0 || end < colon || bytes.toString('latin1', at, at + 5) !== '    "') return;
    const id = bytes.toString('latin1', at + 5, colon);
    if (!own(assets, id) || found.has(id)) return;
    found.set(id, bytes.subarray(colon + 3, end));
    if (bytes.toString('latin1', end, end + 2) !== ',\n') {
      at = end;
      break;
    }
    at = end + 2;
  }
  if (bytes.toString('latin1', at, at + 4) !== '\n  }' || found.size !== Object.keys(assets).length) return;
  for (const [id, text] of found) texts.set(assets[id] as object, text);
}

export async function readCatalog<Asset extends StoredAsset>(file: string): Promise<LibraryCatalog<Asset>> {
  const bytes = await readFile(file).catch(error => {
    if (isMissing(error)) return null;
    throw new LocalIndexFailure('read_failed', error);
  });
  if (!bytes) return { version: 1, projects: {}, assets: {} };
  const found = parseRecord(bytes) as Partial<LibraryCatalog<Asset>>;
  const whole = isObject(found) && [found.projects, found.assets].every(part => part === undefined || isObject(part));
  if (!whole) throw new LocalIndexFailure('invalid_json', new Error('Invalid catalog structure'));
  const { projects = {}, assets = {} } = found;
  rememberTexts(bytes, assets);
  Object.values(assets).forEach(frozen);
  return { ...found, version: 1, projects, assets };
}

function textOf(asset: object): Uint8Array {
  let text = texts.get(asset);
  if (!text) {
    text = Buffer.from(recordText(asset).replaceAll('\n', '\n    '));
    texts.set(asset, text);
  }
  return text;
}

const pieceBytes = 1 << 20;

/** The same bytes as the whole catalog's record text, in pieces of about a megabyte. */
export const catalogPieces = (catalog: LibraryCatalog): (() => Iterable<Uint8Array>) =>
  function* () {
    const { assets } = catalog;
    const empty = '\n  "assets": {}';
    const [head = '', ...tail] = recordText({ ...catalog, assets: {} }).split(empty);
    const ids = Object.keys(assets);
    let parts: Uint8Array[] = [Buffer.from(head + (ids.length ? opening : empty))];
    let size = 0;
    for (const [index, id] of ids.entries()) {
      const text = textOf(assets[id] as object);
      parts.push(Buffer.from(`${index ? ',\n' : ''}    ${JSON.stringify(id)}: `), text);
      size += text.length;
      if (size < pieceBytes) continue;
      yield Buffer.concat(parts);
      parts = [];
      size = 0;
    }
    parts.push(Buffer.from((ids.length ? '\n  }' : '') + tail.join(empty)));
    yield Buffer.concat(parts);
  };
