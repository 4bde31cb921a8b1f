// The public art styles. The page first shows its copy from the last visit, and then asks the cloud for a newer one.
import { readBounded } from '../../../../rules/bytes.ts';
import { Failure } from '../../../../rules/failure.ts';
import { objectOf, stringOf } from '../../../../rules/records.ts';
import { isStyleRef, STYLE_CATALOG, type StyleEntry } from '../../../../rules/studio-styles.ts';
import { withUserMessage } from '../../../kit/request.ts';
import { type CachedStyleCatalog, cacheStyleCatalog, readStyleCatalog } from '../../core/style-cache.ts';
import type { AssetHost } from '../host.ts';
import { failed, type Status } from '../parts.tsx';

/**
 * The limit covers reading the body as well as waiting for the headers, because the abort signal
 * also ends the response stream.
 */
const READ_MS = 15_000;
/** Large, because the answer contains the preview pictures of all styles. */
const MAX_ANSWER = 64 * 1024 * 1024;
/**
 * Shown for each answer that isn't a usable catalog, whether the route is missing or the body has
 * another shape.
 */
const UNSUPPORTED = '当前服务器尚未支持公共画风，请更新服务后刷新；自定义画风可先使用。';

/**
 * The id and version are taken as they stand, because `isStyleRef` has checked them before this is
 * called. A style counts as enabled unless the answer says literally `false`, so a missing field
 * leaves it enabled.
 */
const entryOf = (style: Record<string, unknown> & Pick<StyleEntry, 'id' | 'version'>): StyleEntry => ({
  id: style.id,
  version: style.version,
  name: stringOf(style['name']),
  description: stringOf(style['description']),
  preview: stringOf(style['preview']),
  enabled: style['enabled'] !== false,
  promptNames: objectOf(style['promptNames']),
});

/**
 * A missing body and one that isn't JSON both become an empty record. The caller's check of
 * `studioStyles` then rejects them with the same message as a server without public styles.
 */
async function answerOf(reply: Response): Promise<Record<string, unknown>> {
  if (!reply.body) return {};
  const bytes = await readBounded(reply.body, MAX_ANSWER, () => new Failure(UNSUPPORTED));
  try {
    return objectOf(JSON.parse(new TextDecoder().decode(bytes)));
  } catch {
    return {};
  }
}

/** Returns `cached` itself if it is still current. */
async function fetchCatalog(owner: string, cached: CachedStyleCatalog | undefined): Promise<CachedStyleCatalog> {
  try {
    // The owner is encoded because a header value can't hold characters such as Chinese ones;
    // `fetch` would throw before sending anything.
    const reply = await fetch('/api/script-assets/styles', {
      credentials: 'same-origin',
      cache: 'no-store',
      headers: { 'X-Workspace-Owner': encodeURIComponent(owner), ...(cached?.etag && { 'If-None-Match': cached.etag }) },
      signal: AbortSignal.timeout(READ_MS),
    });
    // Without a copy, a 304 falls through to the check below and fails there, since `ok` is false
    // for it.
    if (reply.status === 304 && cached) return cached;
    const { studioStyles, styles } = await answerOf(reply);
    if (!reply.ok || studioStyles !== 1 || !Array.isArray(styles)) throw new Failure(UNSUPPORTED);
    // A style without a valid id and version is dropped alone, and the others are still shown.
    const entries = styles.map(objectOf).flatMap(style => (isStyleRef(style) ? [entryOf(style)] : []));
    return { etag: reply.headers.get('ETag') ?? '', styles: entries };
  } catch (error) {
    // A timeout rejects with a DOMException, while a lost connection is a TypeError and goes to
    // `withUserMessage`, like the Failure above.
    throw error instanceof DOMException ? new Failure('公共画风读取超时，请刷新画风库') : withUserMessage(error);
  }
}

export function createStyleCatalog(host: AssetHost, tell: (status: Status) => void) {
  let entries = STYLE_CATALOG;
  let supported = false;
  // Also set after a failed load, so that `ensureLoaded` doesn't repeat a failing request on every
  // call. After that, a new attempt takes `refresh` or another owner.
  let loadedFor: string | undefined;
  let loading = false;
  let disposed = false;

  async function load(): Promise<void> {
    if (loading || disposed) return;
    const owner = host.owner();
    // An answer that arrives after the account has changed is dropped. `loadedFor` then keeps its
    // old value, so the next `ensureLoaded` loads for the new owner.
    const current = () => !disposed && owner === host.owner();
    loading = true;
    tell({ text: '正在读取公共画风…' });
    try {
      const copy = await readStyleCatalog(owner);
      if (!current()) return;
      const cached = copy && Array.isArray(copy.styles) ? copy : undefined;
      // The copy is shown but `supported` stays as it was, because a local copy doesn't prove that
      // the server has public styles now.
      if (cached) {
        entries = cached.styles;
        tell({ text: '已显示本机画风，正在检查更新…' });
      }
      const catalog = await fetchCatalog(owner, cached);
      if (!current()) return;
      // Compared by identity: a 304 gives back the same object, and there is nothing new to store.
      // The write isn't awaited, so the list appears without waiting for it.
      if (catalog !== cached) void cacheStyleCatalog(owner, catalog.styles, catalog.etag);
      [entries, supported, loadedFor] = [catalog.styles, true, owner];
      tell({ text: '公共画风由管理员统一维护，你也可以创建自定义画风。' });
    } catch (error) {
      if (!current()) return;
      [supported, loadedFor] = [false, owner];
      tell(failed(error));
    } finally {
      // Runs after the early returns too; otherwise a change of account in the middle would block
      // all later loads.
      loading = false;
      if (!disposed) host.render();
    }
  }

  let running: Promise<void> = Promise.resolve();
  function refresh(): void {
    // A call during a load must not replace `running`: `load` would return at once, and
    // `supported` would then wait for that finished promise instead of the real one.
    if (!loading) running = load();
  }

  return {
    entries: () => entries,
    entry: (id: string | undefined) => entries.find(entry => entry.id === id),
    loading: () => loading,
    /** Whether the cloud has public styles. Waits for the first load, because the user may click a card before it is done. */
    async supported(): Promise<boolean> {
      if (!supported) await running;
      return supported;
    },
    refresh,
    ensureLoaded(): void {
      if (host.owner() && loadedFor !== host.owner()) refresh();
    },
    close(): void {
      disposed = true;
    },
  };
}
