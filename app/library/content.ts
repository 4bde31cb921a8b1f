/** Finds the stored file of one version of an asset, and serves it whole, in part, or as a small picture. */
import { lstat } from 'node:fs/promises';
import { extname } from 'node:path';
import { fileBody } from '../road/file-body.ts';
import { Failure } from '../rules/failure.ts';
import { readRange } from '../rules/http-range.ts';
import { objectOf, own } from '../rules/records.ts';
import type { AssetVersion, Catalog, LibraryAsset } from './asset.ts';
import type { MediaLibrary } from './media-library.ts';
import type { SeenFolders } from './project-places.ts';
import { isMissing } from '../disk/record-file.ts';
import { safeName } from './storage.ts';

interface StoredFile {
  path: string;
  record: AssetVersion;
  modifiedMs: number;
}

export const versionOf = (asset: LibraryAsset, version: number): AssetVersion | undefined =>
  asset.version === version ? asset : asset.versions?.find(record => record.version === version);

/** Returns the file of a version. Throws if the file is missing, or if its size isn't the recorded one. */
export async function storedFile(
  library: MediaLibrary,
  owner: string,
  asset: LibraryAsset,
  version: number = asset.version,
  catalog?: Readonly<Catalog>,
  folders?: SeenFolders,
): Promise<StoredFile> {
  const record = versionOf(asset, version);
  if (!record?.relative) throw new Failure('该版本没有文件', { status: 404 });
  const explainMissing = (error: unknown) => {
    if (!isMissing(error)) throw error;
    throw new Failure('本地文件已移动或删除，请从原文件重新导入', { status: 404, code: 'file_missing' });
  };
  const path = await library.resolveRecord(owner, record, asset, catalog, folders).catch(explainMissing);
  const entry = await lstat(path).catch(explainMissing);
  if (!entry.isFile() || entry.size !== record.size) throw new Failure('本地文件不完整，请从原文件重新导入', { status: 409 });
  return { path, record, modifiedMs: entry.mtimeMs };
}

/**
 * Tells which of these assets can't be shown. The user has deleted those in `deleted`. The files of those in `missing` can't be found
 * now. They may come back, for example with their disk.
 */
export async function lostAssets(
  library: MediaLibrary,
  owner: string,
  ids: unknown,
): Promise<{ deleted: string[]; missing: string[] }> {
  const catalog = await library.snapshot(owner);
  const removed = new Set(catalog.removed);
  const folders: SeenFolders = new Map();
  const asked = Array.isArray(ids) ? ids.filter(id => typeof id === 'string') : [];
  const isThere = async (id: string) => {
    const asset = own(catalog.assets, id);
    if (!asset) return false;
    // A file that another program has changed can't be shown, but it is there.
    const isChanged = (error: unknown) => objectOf(error)['status'] === 409;
    return storedFile(library, owner, asset, asset.version, catalog, folders).then(Boolean, isChanged);
  };
  const missing = await Promise.all(asked.map(async id => (removed.has(id) || (await isThere(id)) ? [] : [id])));
  library.assertOwner(owner);
  return { deleted: asked.filter(id => removed.has(id)), missing: missing.flat() };
}

async function thumbnail(library: MediaLibrary, request: Request, owner: string, file: StoredFile): Promise<Response> {
  const { path, record, modifiedMs } = file;
  const video = record.mimeType.startsWith('video/');
  if (!video && !record.mimeType.startsWith('image/')) throw new Failure('此素材没有图片预览', { status: 415 });
  const key = JSON.stringify([owner, path, record.contentHash, record.size, modifiedMs]);
  const picture = await library.thumbnails.get(key, path, record.mimeType);
  library.assertOwner(owner);
  return new Response(request.method === 'HEAD' ? null : picture, {
    headers: {
      'Content-Type': picture[0] === 0xff ? 'image/jpeg' : 'image/png',
      'Content-Length': String(picture.length),
      'Cache-Control': 'no-store',
      'X-Davedu-Storage': 'local-thumbnail',
    },
  });
}

/** `encodeURIComponent` fails on half a surrogate pair, which a cut name may contain. */
const headerName = (name: string) => encodeURIComponent(name.replace(/\p{Surrogate}/gu, ''));

export async function content(
  library: MediaLibrary,
  request: Request,
  owner: string,
  asset: LibraryAsset,
  version: number,
): Promise<Response> {
  const file = await storedFile(library, owner, asset, version);
  const query = new URL(request.url).searchParams;
  if (query.get('thumbnail') === '1') return thumbnail(library, request, owner, file);

  const { size, mimeType, contentHash } = file.record;
  // Players read a file in parts. The tag shows them if the file has changed between two parts.
  const tag = contentHash ? `"${contentHash}"` : '';
  const condition = request.headers.get('if-range');
  const changed = condition !== null && condition !== tag;
  const range = readRange(changed ? null : request.headers.get('range'), size);
  if (range === 'unsatisfiable')
    return new Response(null, { status: 416, headers: { 'Content-Range': `bytes */${size}`, 'Cache-Control': 'no-store' } });

  const { start, end } = range === 'whole' ? { start: 0, end: size - 1 } : range;
  const headers = new Headers({
    'Content-Type': mimeType,
    'Content-Length': String(end - start + 1),
    'Accept-Ranges': 'bytes',
    'Cache-Control': 'no-store',
    'X-Content-Type-Options': 'nosniff',
    'X-Davedu-Storage': 'local',
  });
  if (tag) headers.set('ETag', tag);
  if (range !== 'whole') headers.set('Content-Range', `bytes ${start}-${end}/${size}`);
  if (query.get('download') === '1')
    headers.set('Content-Disposition', `attachment; filename*=UTF-8''${headerName(safeName(asset.name) + extname(file.path))}`);
  library.assertOwner(owner);
  const body = request.method === 'HEAD' || !size ? null : fileBody(file.path, start, end);
  return new Response(body, { status: range === 'whole' ? 200 : 206, headers });
}
