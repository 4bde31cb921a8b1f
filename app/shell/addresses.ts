/** Tells apart the program's own addresses, links to other sites, and pictures. */

const parsed = (address: unknown): URL | null => (typeof address === 'string' ? URL.parse(address) : null);

export const isTrusted = (address: unknown, origin: string): boolean => parsed(address)?.origin === origin;

/** Whether the address may be opened in the user's own browser. */
export function external(address: unknown): boolean {
  const url = parsed(address);
  return !!url && /^https?:$/.test(url.protocol) && !url.username && !url.password;
}

const PICTURES =
  /^(?:\/api\/library\/assets\/[A-Za-z0-9_-]+\/content|\/api\/image-generation\/jobs\/[A-Za-z0-9_-]+\/images\/[0-3]|.*\.(?:png|jpe?g|webp|gif|avif|svg))$/is;

/**
 * Whether the address is a picture. Pictures are shown in a preview instead of being opened. An address that requests an
 * attachment doesn't count, because it is a download.
 */
export function isPicture(address: unknown, origin: string): boolean {
  const url = parsed(address);
  if (url?.origin !== origin) return false;
  if (url.searchParams.get('download') === '1' || url.searchParams.get('inline') === '0') return false;
  return PICTURES.test(url.pathname);
}
