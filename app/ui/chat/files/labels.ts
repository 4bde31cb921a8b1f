/*
 * Makes the short texts that describe a stored file to the user: a readable name, and a line of
 * facts with type, size and what is still unread.
 */
import { endingOf, KIND_WORDS, MB } from './read.ts';
import type { StoredChatFile } from './store.ts';

const kindWord = (kind: string) => KIND_WORDS[kind] ?? '文件';

export function sizeText(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  return bytes < MB ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / MB).toFixed(1)} MB`;
}

/** Replaces a generated name, such as that of a pasted picture, by something that users can read. */
export function fileLabel({ name, kind }: { name: string; kind: string }): string {
  // A UUID leaves 32 hex digits here. At least 20 are required, so a short name such as `cafe.png`
  // stays as it is.
  const digits = name
    .replace(/\.[^.]*$/, '')
    .replace(/^codex-clipboard-/i, '')
    .replaceAll('-', '');
  return /^[0-9a-f]{20,}$/i.test(digits) ? `${kindWord(kind)} · ${digits.slice(0, 8)}` : name || '未命名文件';
}

export function chipFacts({ name, kind, size, transcribed }: StoredChatFile): string {
  const ending = endingOf(name);
  // A long ending, or a long name without a dot, gives way to the kind's word.
  const facts = [ending.length > 8 ? kindWord(kind) : ending.toUpperCase(), sizeText(size)];
  if (kind === 'audio' && !transcribed) facts.push('待转录');
  if (kind === 'video') facts.push('抽样画面');
  return facts.join(' · ');
}
