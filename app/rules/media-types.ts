/** Finds the kind of a file: by its bytes where this must be certain, otherwise by its type or name. */

export type FileKind = 'image' | 'audio' | 'video' | 'text' | '';

/** If a file's type and name belong to different kinds, the first of these kinds in this list counts. */
const KINDS: readonly (readonly [Exclude<FileKind, ''>, type: RegExp, ending: RegExp])[] = [
  ['audio', /^audio\//i, /\.(?:mp3|wav|m4a|aac|ogg|flac|opus)$/i],
  ['video', /^video\//i, /\.(?:mp4|webm|mov|m4v|avi|mkv)$/i],
  ['image', /^image\//i, /\.(?:png|jpe?g|webp|gif|bmp|avif|svg)$/i],
  [
    'text',
    /^(?:text\/|application\/(?:json|xml)$)/i,
    /\.(?:txt|text|md|markdown|csv|json|log|srt|vtt|lrc|html?|css|jsx?|tsx?|xml|ya?ml)$/i,
  ],
];

export function kindOf(file: { name?: string; type?: string }): FileKind {
  return KINDS.find(([, type, ending]) => type.test(file.type ?? '') || ending.test(file.name ?? ''))?.[0] ?? '';
}

const EXTENSIONS: Readonly<Record<string, string>> = {
  'image/png': '.png',
  'image/jpeg': '.jpg',
  'image/jpg': '.jpg',
  'image/gif': '.gif',
  'image/webp': '.webp',
  'image/avif': '.avif',
  'image/svg+xml': '.svg',
  'image/bmp': '.bmp',
  'audio/mpeg': '.mp3',
  'audio/mp3': '.mp3',
  'audio/wav': '.wav',
  'audio/x-wav': '.wav',
  'audio/mp4': '.m4a',
  'audio/x-m4a': '.m4a',
  'audio/aac': '.aac',
  'audio/ogg': '.ogg',
  'audio/flac': '.flac',
  'audio/opus': '.opus',
  'video/mp4': '.mp4',
  'video/webm': '.webm',
  'video/quicktime': '.mov',
  'video/x-m4v': '.m4v',
  'text/plain': '.txt',
  'text/markdown': '.md',
  'application/json': '.json',
  'application/zip': '.zip',
};

/** The usual ending for a media type, with its dot; empty for an unknown type. Parameters of the type don't count. */
export function extensionOf(type: string): string {
  const plain = (type.split(';')[0] ?? '').trim().toLowerCase();
  return Object.hasOwn(EXTENSIONS, plain) ? (EXTENSIONS[plain] ?? '') : '';
}

interface Sniffed {
  type: string;
  /** With its dot. */
  extension: string;
}

/** Finds the type of a picture, sound or video by the first 64 bytes of its file. Null if they show no known type. */
export function sniff(head: Uint8Array): Sniffed | null {
  const text = String.fromCharCode(...head.subarray(0, 64));
  const is = (type: string, extension: string): Sniffed => ({ type, extension });
  if (text.startsWith('\x89PNG\r\n\x1a\n')) return is('image/png', '.png');
  if (text.startsWith('\xff\xd8\xff')) return is('image/jpeg', '.jpg');
  if (/^GIF8[79]a/.test(text)) return is('image/gif', '.gif');
  const riff = text.startsWith('RIFF') ? text.slice(8, 12) : '';
  if (riff === 'WEBP') return is('image/webp', '.webp');
  if (text.slice(4, 8) === 'ftyp') {
    const brands = text.slice(8, 32);
    if (/M4A|M4B|mp4a/i.test(brands)) return is('audio/mp4', '.m4a');
    return /avif|avis/.test(brands) ? is('image/avif', '.avif') : is('video/mp4', '.mp4');
  }
  if (text.startsWith('\x1aE\xdf\xa3')) return is('video/webm', '.webm');
  if (text.startsWith('ID3') || (head[0] === 0xff && ((head[1] ?? 0) & 0xe0) === 0xe0)) return is('audio/mpeg', '.mp3');
  return riff === 'WAVE' ? is('audio/wav', '.wav') : null;
}
