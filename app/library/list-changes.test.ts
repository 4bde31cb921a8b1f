/*
 * Runs the page's reader against a real `SentLists` with a small fake server between them. The
 * server logs the ids it sends, so each check covers both the names the page ends up with and what
 * had to travel. The page and `lists` carry state from step to step, so the order of the steps
 * matters.
 */
import { expect, test } from 'vitest';
import { HEADER_NAMES } from '../rules/cloud-paths.ts';
import { assetPages } from '../ui/kit/assets/asset-pages.ts';
import { inLibrary, type LibraryAsset } from './asset.ts';
import { SentLists } from './list-changes.ts';

const asset = (id: string, more = {}) => ({ id, name: id, ...more }) as LibraryAsset;

test('a page that already has the list gets only the changes', async () => {
  let lists = new SentLists<LibraryAsset>(inLibrary);
  let assets: Record<string, LibraryAsset> = { a: asset('a'), b: asset('b'), c: asset('c') };
  const sent: string[][] = [];
  const read = async (headers: Record<string, string> = {}) => {
    const { changed, ...marks } = lists.changes('lan', assets, headers[HEADER_NAMES.knownList] ?? '');
    // Keeps the first answer open while the other looks start. Requests sent at once without a
    // mark would each get the whole list.
    await new Promise(resolve => setTimeout(resolve, 5));
    sent.push(changed.map(({ id }) => id));
    return JSON.parse(JSON.stringify({ assets: [...changed, asset('cloud')], local: changed.length, ...marks }));
  };
  const { firstPage } = assetPages();
  const look = async (owner = 'lan') => (await firstPage(owner, true, read)).assets?.map(({ name }) => name).join();

  // Three requests at the same time send the long list only once.
  expect(await Promise.all([look(), look(), look()])).toEqual(Array(3).fill('a,b,c,cloud'));
  expect(sent.splice(0)).toEqual([['a', 'b', 'c'], [], []]);

  const { a, b } = assets as { a: LibraryAsset; b: LibraryAsset };
  // `a` is the same object, so only `b` and `d` are sent; `c` is gone and `e` is not listed.
  assets = { a, b: { ...b, name: 'B' }, d: asset('d'), e: asset('e', { inLibrary: false }) };
  expect([await look(), sent.splice(0)]).toEqual(['a,B,d,cloud', [['b', 'd']]]);
  assets = { ...assets, a: { ...a, inLibrary: false } };
  expect([await look(), sent.splice(0)]).toEqual(['B,d,cloud', [[]]]);

  // Only the Skill's file has changed: it was missing and is back.
  const skill = (data: string | null) => asset('e', { skillPackage: { files: [{ path: 'SKILL.md', data }] } });
  const before = assets;
  assets = { ...before, e: skill(null) };
  await look();
  // This writes into the remembered record, so a request with its mark would get no changes. The
  // whole list comes only because the page names no known mark.
  assets.e = skill('QQ==');
  expect([await look(), sent.splice(0)]).toEqual(['B,d,e,cloud', [['e'], ['b', 'd', 'e']]]);
  assets = before;
  expect([await look(), sent.splice(0)]).toEqual(['B,d,cloud', [[]]]);

  // After a restart of the program, and for another account, the whole list is sent.
  lists = new SentLists<LibraryAsset>(inLibrary);
  expect([await look(), sent.splice(0)]).toEqual(['B,d,cloud', [['b', 'd']]]);
  // `read` still asks as 'lan', so it is the page that must hold back the mark.
  expect([await look('mei'), sent.splice(0)]).toEqual(['B,d,cloud', [['b', 'd']]]);
});
