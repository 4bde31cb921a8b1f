/*
 * Checks how `ScriptPage` orders its saves, and when an old greeting is cleared. The tests use a
 * real page and a real `NovelDocument` under a random key, so they don't see each other's drafts.
 * Listeners and the studio are reduced to stubs.
 */
import { expect, test, vi } from 'vitest';
import { stubLibrary } from '../assets/test-studio.tsx';
import { draftOf, episodeOf, splitRequestOf } from '../core/test-drafts.ts';
import { NovelDocument } from '../draft/document.ts';
import type { StudioController } from '../studio/contract.ts';
import { dropOldGreeting } from './lifecycle.ts';
import { ScriptPage } from './page.ts';

/** The worker's file doesn't exist in unit tests. This class fails immediately, and the page then writes without a worker. */
class NoWorker {
  onerror = () => {};
  postMessage = () => this.onerror();
}

/**
 * `stored` opens the document again by its key, so a test sees what was saved, not what the page
 * holds in memory.
 */
async function openPage() {
  vi.stubGlobal('Worker', NoWorker);
  stubLibrary([]);
  const doc = await NovelDocument.open(crypto.randomUUID());
  const page = new ScriptPage('inn', { draw() {}, status() {}, saved() {} });
  Object.assign(page, { owner: 'demo', doc, draft: draftOf(episodeOf('旧稿')) });
  return { page, stored: async () => (await NovelDocument.open(doc.key)).value };
}

test('saving while the draft is being replaced does not bring the old draft back', async () => {
  const { page, stored } = await openPage();
  // `replace` sets its flag before its first wait, so the save on the next line is already
  // refused. The last save of the test shows that the flag is cleared again.
  const replaced = page.replace(draftOf(episodeOf('新稿')));
  await expect(page.save()).rejects.toThrow('当前项目已变化');
  await replaced;
  expect((await stored()).episodes?.[0]?.script).toBe('新稿');
  await page.save();
});

test('several keystrokes in one part of the draft cause one save, and the other parts are kept', async () => {
  const { page, stored } = await openPage();
  const [episode] = page.draft!.episodes;
  for (const name of ['夜', '夜行', '夜行录']) page.type(draft => Object.assign(draft, { name }));
  // Three quick changes have only moved the timer, so no save has begun.
  expect(page.doc?.pending).toBe(0);
  page.type(() => Object.assign(episode!, { script: '新稿' }), episode);
  page.type(draft => Object.assign(draft, { bible: '长安' }));
  await page.flush();
  expect(await stored()).toMatchObject({ name: '夜行录', bible: '长安', episodes: [{ script: '新稿' }] });
  // Moving to the episode saves the name, moving back saves the script, and `flush` saves the
  // bible: three saves for five changes.
  expect(page.doc?.revision).toBe(3);
});

test('the message about unfinished requests disappears when all requests have ended, and a newer message stays', async () => {
  const { page } = await openPage();
  let box = '';
  const showStatus = (text: string) => {
    box = text;
  };
  const studio = { step: () => 'shots', activity: () => ({ text: box }), showStatus } as unknown as StudioController;
  const shot = { id: '1', title: '', text: '', prompt: '', request: splitRequestOf('旧稿') };
  Object.assign(page.draft!.episodes[0]!, { shots: [shot] });
  const greeting = () => {
    dropOldGreeting({ page, studio }, false);
    return [page.statusLine.text, box];
  };
  const kept = '已保留未完成请求，可继续查询原结果。';
  page.status(kept);
  showStatus(kept);
  expect(greeting()).toEqual([kept, kept]);
  page.status('网文已转为剧本');
  Object.assign(shot, { request: undefined });
  // The page's newer message stays, while the studio's box still held the greeting and is emptied.
  expect(greeting()).toEqual(['网文已转为剧本', '']);
});

test('an edit that makes the draft impossible to save shows an error', async () => {
  const { page } = await openPage();
  // The draft has no asset `gone`, so the save fails before it starts. The status therefore lacks
  // the advice that `follow` adds to a failed save.
  page.edit(draft => draft.episodes[0]?.assetRefs?.push({ assetId: 'gone', evidence: [] }));
  expect(page.statusLine).toEqual({ text: '章节引用的资产或原文依据无效', error: true });
});
