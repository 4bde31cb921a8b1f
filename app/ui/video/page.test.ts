/*
 * Draws the page into the sections of the real index.html and checks each id in `elementTypes`
 * there, so that markup and lookups agree.
 */
import { readFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { elementTypes } from './elements.ts';
import { drawPage } from './page.tsx';

test('the elements that the page’s code looks up exist once, with the expected type', () => {
  vi.stubGlobal('matchMedia', () => ({ matches: true }));
  const file = new DOMParser().parseFromString(readFileSync('app/ui/video/index.html', 'utf8'), 'text/html');
  document.body.replaceChildren(...file.querySelectorAll('section'));
  drawPage();
  const wrong = Object.entries(elementTypes).filter(([id, type]) => {
    const found = document.querySelectorAll(`#${id}`);
    return found.length !== 1 || !(found[0] instanceof type);
  });
  // Comparing ids instead of a count makes a failure name the broken elements.
  expect(wrong.map(([id]) => id)).toEqual([]);
});
