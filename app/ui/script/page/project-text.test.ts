/*
 * Checks how the script text is copied into the project's document: when it is written, what is
 * kept and what stops it. A stubbed `fetch` plays the server with one document in memory, and
 * refuses a write that names an old revision. Fake timers skip the pauses, and `writes` counts the
 * attempts to write, including refused ones.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { draftOf, episodeOf } from '../core/test-drafts.ts';
import type { ScriptPage } from './page.ts';
import { createProjectText } from './project-text.ts';

/**
 * The assets and shots stand for contents that belong to others and must survive a write.
 */
const CLOUD = { version: 1, text: '旧剧本', assets: [{ id: 'cat' }], shots: [{ title: '一' }] };
let document: { revision: number; value: Record<string, unknown> | null };
let writes: number;
/** Runs after the document has been read and before it is written. */
let meanwhile: () => void;

beforeEach(() => {
  vi.useFakeTimers();
  document = { revision: 4, value: CLOUD };
  writes = 0;
  meanwhile = () => {};
  vi.stubGlobal('rozudovuLibrary', { isLocal: () => true });
  vi.stubGlobal('fetch', async (_: string, { method, body }: { method?: string; body: string }) => {
    if (method !== 'PUT') {
      // The reply is built before `meanwhile` runs, so the reader gets the old revision even if
      // the document changes right after.
      const reply = Response.json({ ok: true, mutationId: '', ...document });
      meanwhile();
      return reply;
    }
    writes++;
    const { revision, value } = JSON.parse(body);
    if (revision !== document.revision) return Response.json({ ok: false, error: '另一页面已更新项目' }, { status: 409 });
    document = { revision: revision + 1, value };
    return Response.json({ ok: true, ...document });
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

function opened(...scripts: string[]) {
  const draft = draftOf(...scripts.map((script, index) => episodeOf(script, { title: `${index + 1}` })));
  const page = {
    owner: 'demo',
    projectId: 'inn',
    draft,
    doc: { revision: 7 },
    dead: false,
    conflict: false,
    stopped: () => page.conflict,
  };
  const text = createProjectText(page as unknown as ScriptPage);
  // Follows the draft twice, with time after each call for a pause and a write, then returns the
  // stored text.
  const settle = async () => {
    text.follow();
    await vi.advanceTimersByTimeAsync(2000);
    text.follow();
    await vi.advanceTimersByTimeAsync(4000);
    return document.value?.['text'];
  };
  return { page, draft, settle };
}

test('the script is saved in the project’s document after a pause, and the document keeps its other contents', async () => {
  const { draft, settle } = opened('甲', ' ', '乙');
  await settle();
  // The blank second episode is left out, but the third keeps its title. `draftRevision` is the 7
  // of the page's document, while the project's own revision goes from 4 to 5.
  expect(document).toEqual({
    revision: 5,
    value: { ...CLOUD, text: '# 1\n\n甲\n\n---\n\n# 3\n\n乙', id: draft.id, draftRevision: 7 },
  });
  await settle();
  // An unchanged text isn't written again.
  expect(writes).toBe(1);
});

test('clearing the script removes its text from the document', async () => {
  const { draft, settle } = opened('甲');
  await settle();
  draft.episodes = [];
  // An empty text is written here because this page stored one before. The assets stay.
  expect([await settle(), document.value?.['assets']]).toEqual(['', CLOUD.assets]);
  await settle();
  expect(writes).toBe(2);
});

test('a text that another page has just stored is not overwritten until the next save', async () => {
  const { settle } = opened('甲');
  meanwhile = () => {
    document = { revision: 5, value: { ...CLOUD, text: '更新的' } };
    meanwhile = () => {};
  };
  // The page read revision 4, but the document is now at 5, so the write is refused and the newer
  // text stays. The next round reads 5 and succeeds.
  expect(await settle()).toBe('更新的');
  expect(await settle()).toBe('# 1\n\n甲');
});

test.each<[string, string[], (page: { dead: boolean; conflict: boolean }) => void]>([
  ['without a text', ['', ' '], () => {}],
  ['that another window changes', ['甲'], page => void (meanwhile = () => void (page.conflict = true))],
  ['whose session ends', ['甲'], page => void (meanwhile = () => void (page.dead = true))],
  ['that is not in a library on this computer', ['甲'], () => vi.stubGlobal('rozudovuLibrary', { isLocal: () => false })],
])('a draft %s writes nothing', async (_, scripts, happens) => {
  const { page, settle } = opened(...scripts);
  // Two of the cases only set `meanwhile`, so the page changes after the read; the write must
  // check the page again.
  happens(page);
  expect([await settle(), writes]).toEqual(['旧剧本', 0]);
});

// The limit is 200,000 characters with headings. In the second row, 90,000 + 90,000 fit, but
// 30,000 more don't. The fourth episode has only 5 characters and is still left out, so the text
// never skips an episode in the middle. A single episode of 200,000 fails because of its heading.
test.each([
  [[60_000, 60_000, 60_000], [0, 1, 2], undefined],
  [[90_000, 90_000, 30_000, 5], [0, 1], '第 3–4 集'],
  [[90_000, 120_000], [0], '第 2 集'],
  [[200_000], [], '第 1 集'],
])('with episodes of %j characters, the document holds episodes %j and names the others', async (lengths, kept, missing) => {
  // Each episode repeats its own digit, so finding it whole in the text proves that it wasn't cut.
  const scripts = lengths.map((length, index) => String(index).repeat(length));
  const text = String(await opened(...scripts).settle());
  expect(text.length).toBeLessThanOrEqual(200_000);
  expect(scripts.flatMap((script, index) => (text.includes(script) ? [index] : []))).toEqual(kept);
  expect(
    text
      .split('\n')
      .at(-1)
      ?.match(/第 \S+ 集(?=超出 20 万字)/)?.[0],
  ).toBe(missing);
});
