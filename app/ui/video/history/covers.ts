// Finds the cover of a video in answers of any form.

const COVER_KEYS =
  `coverUrl cover_url thumbnailUrl thumbnail_url thumbnail thumb posterUrl poster_url poster imageUrl image_url image
  img photo snapshot still`.split(/\s+/);
const COVER_KEY = /image|img|thumbnail|thumb|poster|cover|photo|snapshot|still/i;
/**
 * Wins over COVER_KEY: an address under `videoCover` is refused although the name contains
 * "cover".
 */
const NOT_COVER_KEY = /audio|voice|sound|music|video|movie|stream|playback/i;
const NOT_IMAGE = /\.(?:mp4|webm|mov|m4v|m3u8|mp3|wav|m4a|aac|ogg|flac|opus)$/i;
const IMAGE = /\.(?:png|jpe?g|gif|webp|avif|bmp)$/i;

function historyImageValue(value: unknown, key: string): string {
  const address = typeof value === 'string' ? value.trim() : '';
  if (!/^(?:https?:\/\/|\/|data:image\/|blob:)/i.test(address) || NOT_COVER_KEY.test(key)) return '';
  const path = address.replace(/[?#].*$/s, '');
  // The endings are tested without query and fragment, so `/a/clip.mp4?x=1.jpg` counts as a video.
  // `/a/b.png` is accepted under a neutral key such as `url`, while an address without an ending
  // needs a cover-like key.
  return !NOT_IMAGE.test(path) && (COVER_KEY.test(key) || IMAGE.test(path)) ? address : '';
}

/** The first cover or thumbnail address in a value and in everything nested in it. */
export function historyFindImageUrl(value: unknown, key: string, seen = new Set<object>()): string {
  const own = historyImageValue(value, key);
  if (own || typeof value !== 'object' || value === null || seen.has(value)) return own;
  // Shared by the whole search, so that objects which refer to each other can't cause endless
  // recursion.
  seen.add(value);
  const record = value as Record<string, unknown>;
  // The listed names come first and in their order, so `coverUrl` wins over `thumbnail` wherever
  // they stand in the record.
  for (const name of [...COVER_KEYS, ...Object.keys(record).filter(name => COVER_KEY.test(name))]) {
    const found = historyFindImageUrl(record[name], name, seen);
    if (found) return found;
  }
  return '';
}
