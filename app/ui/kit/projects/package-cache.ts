// Lets a page use the media of a restored project package, because this installation's library may not have them.
import { databases, recordKeys } from '../../../rules/databases.ts';
import { Failure } from '../../../rules/failure.ts';
import type { LibraryAsset } from '../contracts/projects.ts';
import { abortedAs, database } from '../database.ts';

type PackagedSound = { name: string; fileEntry: string } | null;

/** A snapshot of the editing page. Each `…Entry` is the name of a file in the package. */
export interface PackagedEditor {
  owner: string;
  projectId: string;
  episodeId?: string;
  clips: { id: string; fileEntry: string }[];
  outputs?: { blobEntry: string; srtEntry?: string }[];
  music?: PackagedSound;
  flashSound?: PackagedSound;
  dialogue?: PackagedSound;
}

export interface PackageMetadata {
  /** An asset that is only a text has no file, and therefore no `name`. */
  assets?: { name?: string; asset: LibraryAsset }[];
  audio?: { name: string; id: string }[];
  editors?: PackagedEditor[];
}

export interface PackageMediaRecord {
  key: string;
  metadata: PackageMetadata;
  /** Keyed by entry name. */
  files: Record<string, Blob>;
  /** The earlier media, until the restore is completed or undone. */
  previous?: PackageMedia;
}

export type PackageMedia = Pick<PackageMediaRecord, 'metadata' | 'files'>;

const ASSETS = '/api/library/assets';
const db = database<{ packages: PackageMediaRecord }>(databases.projectPackages, { durable: true });

/** Reads the media of the package that was last restored into the project, or with `value` replaces them. */
export function packageRecord(
  owner: string,
  project: string,
  value?: Omit<PackageMediaRecord, 'key'>,
): Promise<PackageMediaRecord | undefined> {
  const key = recordKeys.projectPackage(owner, project);
  const done = db.run(['packages'], value ? 'readwrite' : 'readonly', async tx => {
    if (value) await tx.put('packages', { ...value, key });
    return tx.get('packages', key);
  });
  return done.catch(abortedAs('项目媒体保存失败'));
}

/** The library's reply, with missing assets added from the package. */
async function completed(reply: Response, url: URL, project: string, assets: readonly LibraryAsset[]): Promise<Response> {
  if (reply.status === 404 || reply.status === 410) {
    const versions = assets.filter(({ id }) => url.pathname === `${ASSETS}/${id}`);
    const [asset] = versions.sort((a, b) => (b.version ?? 0) - (a.version ?? 0));
    return asset ? Response.json({ ok: true, asset }) : reply;
  }
  const isListing = url.pathname === ASSETS && url.searchParams.get('projectId') === project;
  if (!reply.ok || !isListing || Number(url.searchParams.get('offset')) > 0) return reply;
  const listing: { assets: LibraryAsset[] } = await reply.json();
  for (const asset of assets) if (!listing.assets.some(({ id }) => id === asset.id)) listing.assets.push(asset);
  return Response.json(listing);
}

/** Replaces the addresses of media elements according to `replacements`, also in elements that are added later. */
function redirectMedia(replacements: ReadonlyMap<string, string>): MutationObserver {
  const redirect = () => {
    for (const element of document.querySelectorAll<HTMLImageElement>(':is(img, video, source, audio)[src]')) {
      const address = replacements.get(element.src);
      if (address) element.src = address;
    }
  };
  const observer = new MutationObserver(redirect);
  observer.observe(document, { childList: true, subtree: true, attributeFilter: ['src'] });
  redirect();
  return observer;
}

/** Gives this page the package's media until the session or the page ends. Returns a function that stops this earlier. */
export async function installPackageCache(owner: string, project: string): Promise<() => void> {
  const cache = await packageRecord(owner, project);
  const items = cache?.metadata.assets?.filter(({ asset }) => asset.projectId === project) ?? [];
  if (!cache || !items.length) return () => {};
  const assets = items.map(({ asset }) => asset);
  const files = new Map<string, Blob>();
  for (const { name = '', asset } of items) {
    const file = cache.files[name];
    if (file && asset.dataUrl) files.set(new URL(asset.dataUrl, location.origin).href, file);
  }
  const addresses = new Map([...files].map(([address, file]) => [address, URL.createObjectURL(file)]));
  const observer = redirectMedia(addresses);
  const ended = new AbortController();

  const send = window.fetch.bind(window);
  window.fetch = async (input, init) => {
    const request = input instanceof Request ? input : null;
    const url = new URL(request?.url ?? String(input), location.href);
    const method = (init?.method ?? request?.method ?? 'GET').toUpperCase();
    if (ended.signal.aborted || method !== 'GET' || url.origin !== location.origin) return send(input, init);
    const named = new Headers(init?.headers ?? request?.headers).get('X-Workspace-Owner');
    if (named && decodeURIComponent(named) !== owner) throw new Failure('项目包账号不一致');
    url.searchParams.delete('download');
    const file = files.get(url.href);
    if (file) return new Response(file, { headers: { 'Content-Type': file.type } });
    return completed(await send(input, init), url, project, assets);
  };

  const end = () => {
    ended.abort();
    observer.disconnect();
    for (const address of addresses.values()) URL.revokeObjectURL(address);
  };
  for (const name of ['workspace:session-end', 'pagehide']) window.addEventListener(name, end, { signal: ended.signal });
  return end;
}
