// The public style catalog as it was last read, so that the cards can be drawn before the cloud answers. It is only a cache:
// its failures are not reported. Prompts are never kept.
import { databases, recordKeys } from '../../../rules/databases.ts';
import type { StyleEntry } from '../../../rules/studio-styles.ts';
import { database } from '../../kit/database.ts';

export interface CachedStyleCatalog {
  etag: string;
  styles: StyleEntry[];
}

const cache = database<{ catalogs: CachedStyleCatalog }>(databases.studioStylePreviews);
const keyOf = (owner: string): string => recordKeys.studioStylePreviews(location.origin, owner);

/** Returns undefined if no catalog is stored, and null if the database fails. */
export const readStyleCatalog = (owner: string): Promise<CachedStyleCatalog | undefined | null> =>
  cache.run(['catalogs'], 'readonly', tx => tx.get('catalogs', keyOf(owner))).catch(() => null);

export async function cacheStyleCatalog(owner: string, styles: readonly StyleEntry[], etag: string | null): Promise<void> {
  const metadata = ({ id, version, name, description, preview, enabled, promptNames }: StyleEntry): StyleEntry => ({
    id,
    version,
    name,
    description,
    preview,
    enabled,
    promptNames,
  });
  await cache
    .run(['catalogs'], 'readwrite', tx => tx.put('catalogs', { etag: etag ?? '', styles: styles.map(metadata) }, keyOf(owner)))
    .catch(() => undefined);
}
