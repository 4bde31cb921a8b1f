// Splits a TXT file into prompts.
import { decodeText } from '../../../rules/bytes.ts';
import { Failure } from '../../../rules/failure.ts';
import { lineFeeds } from '../../../rules/text.ts';

export const MAX_TEXT_BYTES = 1024 * 1024;

/** TXT files from Chinese Windows may be in GB18030. Read as UTF-8, they would give garbled prompts that the user pays for. */
export async function readPromptFile(file: File): Promise<string> {
  if (!/\.txt$/i.test(file.name) && file.type && file.type !== 'text/plain') throw new Failure('请选择 TXT 文本文件');
  if (file.size > MAX_TEXT_BYTES) throw new Failure('TXT 文件不能超过 1 MB');
  const bytes = await file.arrayBuffer().catch(cause => {
    throw new Failure('文件读取失败，请重新选择 TXT 文件', { cause });
  });
  try {
    return decodeText(new Uint8Array(bytes)).replace(/^\uFEFF/, '');
  } catch {
    return new TextDecoder().decode(bytes);
  }
}

function fromStartMarkers(text: string, start: string, end: string): string[] {
  const pieces: string[] = [];
  for (let from = text.indexOf(start); from >= 0; ) {
    const next = text.indexOf(end || start, from + start.length);
    const to = next < 0 ? text.length : next + end.length;
    pieces.push(text.slice(from, to));
    from = text.indexOf(start, to);
  }
  return pieces;
}

/**
 * Without markers, each line is a prompt. An end marker alone separates the prompts and is removed. With a start marker, both
 * markers stay in the prompt.
 */
export function parsePromptText(text: string, startMarker = '', endMarker = ''): string[] {
  const plain = lineFeeds(text);
  const pieces = startMarker ? fromStartMarkers(plain, startMarker, endMarker) : plain.split(endMarker || '\n');
  return pieces.map(piece => piece.trim()).filter(Boolean);
}
