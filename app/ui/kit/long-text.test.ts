/*
 * Checks that long texts survive being sent in pieces, as plain text and inside JSON, and that
 * writing them leaves turns for other work.
 */
import { expect, test } from 'vitest';
import { jsonBody, jsonFile, textBody } from './long-text.ts';
import { nextTurn } from './turn.ts';

/**
 * 600,000 code units make three pieces. Unshifted, the cut at 524,288 would split an emoji, so it
 * moves back by one unit.
 */
const LONG = '"😀\\长\n'.repeat(100_000);

test.each(['', '\n'])('a long text that begins with %j is complete after it was sent in pieces', async shift => {
  const text = shift + LONG;
  expect(await new Response(textBody(text)).text()).toBe(text);
  const value = { name: '分镜', files: [{ data: text }, { data: 'short' }, { data: LONG }], none: undefined, last: text };
  const body = jsonBody(value);
  expect(body).toBeInstanceOf(ReadableStream);
  expect(await new Response(body).text()).toBe(JSON.stringify(value));
  expect(await (await jsonFile(value)).text()).toBe(JSON.stringify(value));
});

test('other work can run while a long text is written', async () => {
  let isDone = false;
  const written = jsonFile([LONG]).then(() => {
    isDone = true;
  });
  await nextTurn();
  expect(isDone).toBe(false);
  await written;
});
