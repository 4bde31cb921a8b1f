import { afterEach, expect, test, vi } from 'vitest';

afterEach(() => void vi.unstubAllGlobals());

test('lists each charge once although a new one shifts the list, and follows a changed address while loading', async () => {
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
  charges = ['d', ...charges];
  more();
  await expect.poll(shown).toBe('cba');

  document.querySelector<HTMLElement>('#billingRefresh')?.click();
  history.replaceState(null, '', '?task=b');
  window.dispatchEvent(new Event('popstate'));
  await expect.poll(() => asked).toEqual(['@0', '@2', '@0', 'b@0']);
});
