// Finds the playable video address in a supplier's answer. Answers also contain covers, input pictures and sounds, and suppliers
// use many names for the same field.
import { isObject, type JsonObject, stringOf } from '../../../rules/records.ts';

/**
 * The order is a ranking, because the first name that yields a video address wins:
 * `stable_video_url` beats `video_url`, and plain `url` comes last.
 */
const PREFERRED = `stable_video_url stableVideoUrl official_video_url officialVideoUrl provider_url providerUrl local_url localUrl
  mp4_url mp4Url video_url videoUrl result_video_url resultVideoUrl resultUrl result_url result_content_url resultContentUrl
  result_download_url resultDownloadUrl output_url outputUrl content_url contentUrl file_url fileUrl media_url mediaUrl
  download_url downloadUrl url`.split(/\s+/);

/**
 * This is tested before everything else about the name, so `audio_url` is refused even if its
 * address ends in `.mp4`.
 */
const AUDIO_KEY = /audio|voice|sound|music/i;
/**
 * Lets an address without a telling extension pass because of its field name. Plain `url` doesn't
 * match, so its address has to look like a video by itself.
 */
const VIDEO_KEY =
  /video|mp4|movie|stream|playback|output|result|content|download|media|file|^(?:provider|local)(?:[_-]?(?:video|file|download))?[_-]?(?:url|uri|href|src)$/i;
const ending = (extensions: string) => new RegExp(`\\.(?:${extensions})$`, 'i');
const NOT_VIDEO = ending('png|jpe?g|webp|gif|svg|avif|bmp|ico|heic|tiff?|pdf|mp3|wav|m4a|aac|ogg|flac|opus');
const VIDEO = ending('mp4|webm|mov|m4v|m3u8');
const CONTENT_PATH = /\/videos?\/[^/]+\/content$/i;

/** Returns `value` if it looks like the address of a video, otherwise ''. `key` is the name of the field that has the value. */
export function videoAddress(value: unknown, key: string): string {
  const address = typeof value === 'string' ? value.trim() : '';
  if (!/^https?:\/\//i.test(address) || AUDIO_KEY.test(key)) return '';
  // Only the test uses the shortened path: `clip.mp4?sign=1` is recognised by `.mp4`, but the
  // caller gets the address with its query, which the server may need.
  const path = address.replace(/[?#].*$/s, '');
  if (NOT_VIDEO.test(path)) return '';
  // A picture or sound extension has already been refused by now, so `video_cover` with `a.jpg`
  // fails although its name matches.
  return VIDEO.test(path) || CONTENT_PATH.test(path) || VIDEO_KEY.test(key) ? address : '';
}

const linkOf = (value: JsonObject) => value.url || value.uri || value.href;
const contentType = (value: JsonObject) =>
  stringOf(value.content_type || value.contentType || value.mime_type || value.mimeType || value.type).toLowerCase();

export function derodoVideoUrl(payload: unknown): string {
  // Keeps an object that contains itself from causing endless recursion.
  const seen = new Set<object>();

  const search = (value: unknown): string => {
    if (typeof value !== 'object' || value === null || seen.has(value)) return '';
    seen.add(value);
    const record = value as JsonObject;
    // Skips the whole object with everything nested in it, for types such as `image/png` or
    // `image_url`.
    if (/^(?:image|audio)(?:$|[/_-])/.test(contentType(record))) return '';
    for (const key of PREFERRED) {
      const field = record[key];
      const found = videoAddress(field, key) || (isObject(field) && VIDEO_KEY.test(key) ? videoAddress(linkOf(field), key) : '');
      if (found) return found;
    }
    // Goes depth first through the remaining fields. Array items have their index as name, so a
    // bare string in an array needs a video extension or a content path.
    for (const [key, field] of Object.entries(record)) {
      if (AUDIO_KEY.test(key)) continue;
      const found =
        videoAddress(field, key) ||
        (isObject(field) && contentType(field).includes('video') ? videoAddress(linkOf(field), 'video') : '') ||
        search(field);
      if (found) return found;
    }
    return '';
  };
  return search(payload);
}
