/*
 * Feeds `readStudioResponse` with streams built in memory and checks what it returns, reports or
 * throws. Valid progress lines must reach the callback in order, and the single result must come
 * back unchanged. A stream that breaks the line format or the size limit must be rejected as
 * unconfirmed, while an abort must keep its own reason.
 */
import { expect, test } from 'vitest';
import type { RequestProgress } from '../../kit/durable-request.ts';
import { readStudioResponse } from './answer-stream.ts';

const bytes = (text: string) => new TextEncoder().encode(text);
const line = (event: object) => `${JSON.stringify(event)}\n`;
const RESULT = line({ type: 'result', value: { prompt: '雨夜' } });
const WAITING = line({ type: 'progress', phase: 'waiting' });
const MAX_BYTES = 8 * 1024 * 1024;

/**
 * With `ends` false the stream stays open and silent after its chunks. The content type has
 * capitals and a charset, so each test also covers the matching of that header.
 */
function stream(chunks: Uint8Array[], ends = true): Response {
  const body = new ReadableStream({
    start(controller) {
      for (const chunk of chunks) controller.enqueue(chunk);
      if (ends) controller.close();
    },
  });
  return new Response(body, { headers: { 'Content-Type': 'Application/X-NDJSON; charset=utf-8' } });
}

test('progress is reported and the result returned, however the bytes are divided into chunks', async () => {
  // The counts -1 and 1.5 are invalid. Their lines are still reported, but without `characters`.
  const counts = [12_345, -1, 1.5].map(characters => line({ type: 'progress', phase: 'receiving', characters }));
  // One byte per chunk cuts through the three-byte characters of the result and through the line
  // breaks.
  const single = [...bytes(`${WAITING}\r\n${counts.join('')}${RESULT}`)].map(byte => Uint8Array.of(byte));
  const reports: RequestProgress[] = [];
  expect(await readStudioResponse(stream(single), { onProgress: report => reports.push(report) })).toEqual({ prompt: '雨夜' });
  expect(reports).toEqual([
    { phase: 'waiting' },
    { phase: 'receiving', characters: 12_345 },
    { phase: 'receiving' },
    { phase: 'receiving' },
  ]);
});

/**
 * Spaces before the result bring the body to exactly `size` bytes. They hold no line feed, so they
 * belong to the result's line and are trimmed. The result takes 46 bytes, so a size of 50 would
 * give 4 spaces.
 */
const padded = (size: number) => [bytes(' '.repeat(size - bytes(RESULT).length)), bytes(RESULT)];

test.each([
  ['no result', [bytes(WAITING)]],
  ['no last line feed', [bytes(RESULT.trim())]],
  ['two results', [bytes(RESULT + RESULT)]],
  ['progress after the result', [bytes(RESULT + WAITING)]],
  ['an unknown phase', [bytes(line({ type: 'progress', phase: 'thinking' }) + RESULT)]],
  ['a line that is no JSON', [bytes(`{\n${RESULT}`)]],
  ['half a character at the end', [bytes(RESULT), bytes('雨').slice(0, 2)]],
  ['one byte too many', padded(MAX_BYTES + 1)],
])('%s leaves the request unconfirmed', async (_, chunks) => {
  await expect(readStudioResponse(stream(chunks))).rejects.toMatchObject({ code: 'request_unconfirmed' });
});

test('a body of exactly the limit is read', async () => {
  expect(await readStudioResponse(stream(padded(MAX_BYTES)))).toEqual({ prompt: '雨夜' });
});

test('a stop ends a silent stream immediately, and is reported as a stop', async () => {
  const stop = new AbortController();
  const reading = readStudioResponse(stream([bytes(WAITING)], false), { signal: stop.signal });
  // The timer lets the reader get to its wait for the next chunk before the stop comes.
  setTimeout(() => stop.abort(new Error('stopped')));
  await expect(reading).rejects.toThrow('stopped');
});
