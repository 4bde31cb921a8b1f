import { expect, test, vi } from 'vitest';
import { fileOf } from './long-text.ts';

// The simulated document's own Blob can't be read.
vi.stubGlobal('Blob', (await new Response('').blob()).constructor);

test.each(['', '😀'])('a long text is whole as a file%s', async shift => {
  const text = `${shift}x${'😀长'.repeat(1_000_000)}\ud83d`;
  expect(await (await fileOf(text)).text()).toBe(`${text.slice(0, -1)}\ufffd`);
});
