/*
 * Runs the billing page against a stubbed `fetch` that serves an array two records at a time, and
 * drives the page by clicks, input and window events. `asked` logs every request as search@offset,
 * so the test checks what was read as well as what is listed. The steps build on the same list and
 * log, so their order matters.
 */
import { afterEach, expect, test, vi } from 'vitest';

afterEach(() => void vi.unstubAllGlobals());

test('lists each charge once although a new one shifts the list, follows each search, and reads again when it is shown', async () => {
  let charges = ['c', 'b', 'a'];
  const asked: string[] = [];
  vi.stubGlobal('fetch', async (path: string) => {
    const query = new URL(path, location.href).searchParams;
    const offset = Number(query.get('offset'));
    asked.push(`${query.get('q')}@${offset}`);
    const records = charges.slice(offset, offset + 2).map(id => ({ id, createdAt: '2026-01-01', status: 'charged' }));
    return Response.json({ ok: true, balance: 5, records, nextOffset: offset + 2 < charges.length ? offset + 2 : null });
  });
  document.body.innerHTML = '<main></main>';
  await import('./billing.entry.tsx');
  const shown = () => Array.from(document.querySelectorAll('.billing-record .hint'), line => line.textContent?.at(-1)).join('');
  const more = () => document.querySelector<HTMLElement>('#billingMore')?.click();
  await expect.poll(shown).toBe('cb');
  // The new charge shifts the list, so offset 2 now returns b and a. The page already shows c and
  // b and must add just a.
  charges = ['d', ...charges];
  more();
  await expect.poll(shown).toBe('cba');

  document.querySelector<HTMLElement>('#billingRefresh')?.click();
  history.replaceState(null, '', '?task=b');
  window.dispatchEvent(new Event('popstate'));
  await expect.poll(() => asked).toEqual(['@0', '@2', '@0', 'b@0']);

  await expect.poll(shown).toBe('dc');
  more();
  await expect.poll(shown).toBe('dcba');
  charges = ['e', ...charges];
  const field = document.querySelector<HTMLInputElement>('#billingSearch')!;
  field.value = 'half ty';
  field.dispatchEvent(new Event('input'));
  const showAgain = () => {
    for (const active of [true, false, true]) {
      vi.stubGlobal('RozudovuWorkspace', { isActive: () => active });
      window.dispatchEvent(new Event('workspace:visibility'));
    }
  };
  // Two pages were listed, so the new read asks for offsets 0 and 2. It still searches for b,
  // because the text in the field has not been submitted.
  showAgain();
  await expect.poll(shown).toBe('edcb');
  expect(asked.slice(4)).toEqual(['b@2', 'b@0', 'b@2']);
  expect(field.value).toBe('half ty');

  showAgain();
  field.form?.requestSubmit();
  await expect.poll(() => asked.at(-1)).toBe('half ty@0');
});
