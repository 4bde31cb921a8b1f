import { expect, test } from 'vitest';
import { bytesOf, jsonBody } from './long-text.ts';

const LONG = '"😀\\长\n'.repeat(100_000);

test.each(['', '\n'])('a long text is whole when it was taken in pieces%j', async shift => {
  const text = shift + LONG;
  expect(new TextDecoder().decode(await bytesOf(text))).toBe(text);
  const value = { name: '分镜', files: [{ data: text }, { data: 'short' }, { data: LONG }], none: undefined, last: text };
  const body = jsonBody(value);
  expect(body).toBeInstanceOf(ReadableStream);
  expect(await new Response(body).text()).toBe(JSON.stringify(value));
});
