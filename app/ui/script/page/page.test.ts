import { expect, test } from 'vitest';
import { stubLibrary } from '../assets/test-studio.tsx';
import { draftOf, episodeOf } from '../core/test-drafts.ts';
import { NovelDocument } from '../draft/document.ts';
import { ScriptPage } from './page.ts';

async function openPage() {
  stubLibrary([]);
  const doc = await NovelDocument.open(crypto.randomUUID());
  const page = new ScriptPage('inn', { draw() {}, status() {} });
  Object.assign(page, { owner: 'demo', doc, draft: draftOf(episodeOf('旧稿')) });
  return { page, stored: async () => (await NovelDocument.open(doc.key)).value };
}

test('a save that comes while the draft is being replaced does not bring the old one back', async () => {
  const { page, stored } = await openPage();
  const replaced = page.replace(draftOf(episodeOf('新稿')));
  await expect(page.save()).rejects.toThrow('当前项目已变化');
  await replaced;
  expect((await stored()).episodes?.[0]?.script).toBe('新稿');
  await page.save();
});

test('an edit that leaves the draft unfit for saving says so', async () => {
  const { page } = await openPage();
  page.edit(draft => draft.episodes[0]?.assetRefs?.push({ assetId: 'gone', evidence: [] }));
  expect(page.statusLine).toEqual({ text: '章节引用的资产或原文依据无效', error: true });
});
