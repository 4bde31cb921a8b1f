// Saves reference voices in the library, and matches them to characters by name.
import { sha256 } from '../../../../rules/bytes.ts';
import { Failure } from '../../../../rules/failure.ts';
import { own, stringOf } from '../../../../rules/records.ts';
import { normalizeName } from '../../../../rules/text.ts';
import { saveProjectMedia } from '../../../kit/assets/project-exchange.tsx';
import type { LibraryAsset } from '../../../kit/contracts/projects.ts';
import type { StudioAsset } from '../../core/types.ts';

/**
 * 20,971,520 bytes; a file of exactly this size still passes, an empty one doesn't.
 */
const MAX_BYTES = 20 * 1024 * 1024;
const SAVE_MS = 60_000;
/**
 * The keys also make up the ending pattern and the file picker's list, so a format added here
 * reaches both.
 */
const TYPES = {
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
  m4a: 'audio/mp4',
  aac: 'audio/aac',
  ogg: 'audio/ogg',
  opus: 'audio/ogg',
  flac: 'audio/flac',
};
/**
 * Group 1 holds the ending without its dot and in its original case: "a.MP3" gives "MP3", which
 * importVoice lowercases before the lookup.
 */
const ENDING = new RegExp(`\\.(${Object.keys(TYPES).join('|')})$`, 'i');

export const VOICE_ACCEPT = ['audio/*', ...Object.keys(TYPES).map(ending => `.${ending}`)].join(',');

/** "林悦音色.mp3", "林悦 · 声线" and "林悦" count as the same name. */
export const voiceName = (value: unknown): string =>
  normalizeName(stringOf(value))
    .replace(ENDING, '')
    .trim()
    .replace(/[\s·_-]*(?:音色|声音|配音|声线|参考音频)$/, '')
    .trim()
    .toLowerCase();

export function matchStudioVoice(
  character: Pick<StudioAsset, 'name' | 'aliases'>,
  audios: readonly LibraryAsset[],
): LibraryAsset[] {
  // Blank names are dropped, or an audio with a blank name or role would match this character.
  const names = new Set([character.name, ...(character.aliases ?? [])].map(voiceName).filter(Boolean));
  return audios.filter(audio =>
    [audio['characterName'], audio['voiceRole'], audio.name].some(name => names.has(voiceName(name))),
  );
}

/** Importing the same file again doesn't create a second item. */
export async function importVoice(owner: string, projectId: string, file: File): Promise<void> {
  if (!file.size || file.size > MAX_BYTES) throw new Failure('请选择不超过 20 MB 的音频');
  // The ending decides first. The browser's type counts only when the ending isn't in the table,
  // and an empty type then fails the next check.
  const type = own(TYPES, ENDING.exec(file.name)?.[1]?.toLowerCase() ?? '') ?? file.type;
  if (!type.startsWith('audio/')) throw new Failure('不支持的音频格式');
  const bytes = new Uint8Array(await file.arrayBuffer());
  // The id joins the file name and a hash of the content, so the same bytes under another name get
  // another id.
  await saveProjectMedia({
    owner,
    projectId,
    blob: new Blob([bytes], { type }),
    name: file.name.replace(/\.[^.]*$/, ''),
    id: `studio-voice:${file.name}:${await sha256(bytes)}`,
    kind: 'audio',
    signal: AbortSignal.timeout(SAVE_MS),
  });
}
