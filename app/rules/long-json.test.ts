import { expect, test } from 'vitest';
import { parsePieces, readPieces } from './long-json.ts';

const LONG = 'QUJD'.repeat(40);
const cut = (text: string, length: number) => text.match(new RegExp(`[^]{1,${length}}`, 'g')) ?? [];

test.each([
  {
    ok: true,
    name: '分镜 "一"\n',
    files: [{ data: LONG }, { data: `\\${LONG}\u0001${LONG}` }, { data: `长${LONG}` }],
    [LONG]: 1,
    7: LONG,
  },
  [LONG, LONG],
  Array(200).fill(1234567890),
  LONG,
  1234567890123456,
  null,
])('parsing JSON in pieces gives the same value as parsing it as a whole: %#', value => {
  const text = JSON.stringify(value);
  for (const length of [1, 2, 7, 50, 5000]) expect(parsePieces(cut(text, length))).toEqual(JSON.parse(text));
});

test.each(['', `{"data":"${LONG}\n${LONG}"}`, `{"data":"${LONG}`, `{"data":${LONG}}`, `${LONG}<p>`])(
  'refuses invalid JSON in pieces too: %#',
  text => {
    expect(() => JSON.parse(text)).toThrow(SyntaxError);
    for (const length of [1, 50, 5000]) expect(() => parsePieces(cut(text, length))).toThrow(SyntaxError);
  },
);

test('reads a stream to its end, even if a character is split between two pieces, and never past the limit', async () => {
  const bytes = new TextEncoder().encode('\uFEFF雨夜');
  const stream = () =>
    new ReadableStream<Uint8Array>({
      start(sink) {
        for (const byte of bytes) sink.enqueue(Uint8Array.of(byte));
        sink.close();
      },
    });
  expect((await readPieces(stream())).join('')).toBe('雨夜');
  await expect(readPieces(stream(), 5, () => new Error('too long'))).rejects.toThrow('too long');
});
