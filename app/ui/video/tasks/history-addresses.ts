// Finds the video and the cover of a task in records of any form.

const names = (text: string) => text.split(/\s+/);
/**
 * The order is the priority: `search` follows each name to its full depth before trying the next,
 * so `videoUrl` beats a plain `url` in the same record.
 */
const VIDEO_KEYS =
  names(`videoUrl video_url stableVideoUrl stable_video_url providerUrl provider_url localUrl local_url contentUrl
  content_url resultVideoUrl result_video_url outputUrl output_url downloadUrl download_url url uri href`);
const COVER_KEYS = names(`coverUrl cover_url thumbnailUrl thumbnail_url thumbnail thumb posterUrl poster_url poster imageUrl
  image_url image img photo snapshot still`);

const AUDIO_KEY = /audio|voice|sound|music/i;
const VIDEO_KEY = /video|content|download|playback|stream|movie|output|result|media|file/i;
/**
 * Admits names such as `providerUrl` that have no word from `VIDEO_KEY`. Being anchored at both
 * ends, it doesn't match `providerImageUrl`.
 */
const SOURCE_KEY = /^(?:provider|local)(?:[_-]?(?:video|file|download))?[_-]?(?:url|uri|href|src)$/i;
const COVER_KEY = /image|img|thumb|poster|cover|photo|snapshot|still/i;
const NOT_COVER_KEY = /audio|voice|sound|music|video|movie|stream|playback/i;

/**
 * The suffix must end the address or stand before its query or fragment: `/a.mp4?x=1` is a video,
 * `/a.mp4.png` is not.
 */
const ending = (suffix: string) => new RegExp(`(?:${suffix})(?:$|[?#])`, 'i');
const AUDIO = ending(String.raw`\.(?:mp3|wav|m4a|aac|ogg|flac|opus)`);
const VIDEO = ending(String.raw`\.(?:mp4|webm|mov|m4v|m3u8)`);
const IMAGE = ending(String.raw`\.(?:png|jpe?g|gif|webp|avif)`);
const BITMAP = ending(String.raw`\.bmp`);
const CONTENT_PATH = ending('/videos?/[^/]+/content|^/api/user/tasks/[^/]+/content');
/**
 * The word must be followed by a slash later on, so `/outputs/17` matches but `/output` does not.
 */
const VIDEO_WORD = /(?:video|movie|stream|playback|output|result|content|download|media)[^/]*\//i;

const textOf = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

export function historyVideoValue(value: unknown, key: string): string {
  const address = textOf(value);
  // Audio and image endings are refused even under a video name, since a record may keep its cover
  // in `url` or `outputUrl`.
  if (!/^(?:https?:\/\/|\/)/i.test(address) || AUDIO_KEY.test(key) || AUDIO.test(address) || IMAGE.test(address)) return '';
  // A general name such as `url` proves nothing, so the address itself must then look like a
  // video.
  const named = VIDEO_KEY.test(key) || SOURCE_KEY.test(key);
  return named || [VIDEO, VIDEO_WORD, CONTENT_PATH].some(form => form.test(address)) ? address : '';
}

export function historyImageValue(value: unknown, key: string): string {
  const address = textOf(value);
  // Unlike a video, a cover may be inline data or a blob. A key such as `videoCoverUrl` is refused
  // because it contains `video`.
  if (!/^(?:https?:\/\/|\/|data:image\/|blob:)/i.test(address) || NOT_COVER_KEY.test(key)) return '';
  if (VIDEO.test(address) || AUDIO.test(address)) return '';
  return COVER_KEY.test(key) || IMAGE.test(address) || BITMAP.test(address) ? address : '';
}

interface Wanted {
  accept(value: unknown, key: string): string;
  preferred: readonly string[];
  enters(key: string): boolean;
}

/** Returns the first accepted address in `value` or anything inside it, or ''. Tries the preferred names of each record first. */
function search(wanted: Wanted, value: unknown, key: string, seen = new Set<object>()): string {
  const own = wanted.accept(value, key);
  // `seen` ends the recursion when records refer to each other in a circle.
  if (own || typeof value !== 'object' || value === null || seen.has(value)) return own;
  seen.add(value);
  const record = value as Record<string, unknown>;
  // Preferred names are tried without asking `enters`. Names that occur in both lists are visited
  // twice, but `seen` stops a second walk through the same object.
  for (const name of [...wanted.preferred, ...Object.keys(record).filter(wanted.enters)]) {
    const found = search(wanted, record[name], name, seen);
    if (found) return found;
  }
  return '';
}

export const historyFindVideoUrl = (value: unknown, key: string): string =>
  search({ accept: historyVideoValue, preferred: VIDEO_KEYS, enters: name => !AUDIO_KEY.test(name) }, value, key);

export const historyFindImageUrl = (value: unknown, key: string): string =>
  search({ accept: historyImageValue, preferred: COVER_KEYS, enters: name => COVER_KEY.test(name) }, value, key);
