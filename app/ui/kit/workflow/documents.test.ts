/*
 * Tests that a project document's change reaches the library once, or stops, when a request fails.
 * The stubbed `fetch` plays the library: `saved` is what it holds, `writes` collects the PUT
 * bodies, and `fault` decides how the next PUT fails. Each scenario first makes one document fail.
 * It then goes on with that document, or loads a second one that picks up the record left in
 * localStorage.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type DocumentReply, ProjectDocument } from './documents.ts';

let saved: DocumentReply<string>;
let writes: string[];
let fault: 'before' | 'after' | number | null;

beforeEach(() => {
  localStorage.clear();
  saved = { revision: 0, mutationId: '', value: '初稿' };
  writes = [];
  fault = null;
  vi.stubGlobal('fetch', async (_: string, { method, body }: { method: string; body: string }) => {
    if (method === 'PUT') {
      const now = fault;
      // Cleared before use, so one fault hits one PUT and the retry goes through.
      fault = null;
      writes.push(body);
      if (typeof now === 'number') return Response.json({ ok: false, error: '拒绝' }, { status: now });
      // With 'after' the change is stored and only the reply is lost. With 'before' nothing is
      // stored.
      if (now !== 'before') saved = { ...JSON.parse(body), revision: saved.revision + 1 };
      if (now) throw new TypeError('cut');
    }
    return Response.json({ ok: true, ...saved });
  });
});
afterEach(() => vi.unstubAllGlobals());

async function loaded() {
  const document = new ProjectDocument<string>('demo', 'p', 'draft');
  return { document, value: await document.load() };
}

async function failedChange(kind: typeof fault) {
  const { document } = await loaded();
  fault = kind;
  document.stage('二稿');
  await expect(document.flush()).rejects.toThrow();
  return document;
}

it.each([
  ['before', 2],
  ['after', 1],
] as const)('if the connection breaks %s the library saves a change, the change is saved exactly once', async (kind, count) => {
  await failedChange(kind);
  const { document, value } = await loaded();
  await document.flush();
  // A set size of 1 means that a repeated PUT has the same body, so also the same id.
  expect([value, saved.value, saved.revision, writes.length, new Set(writes).size]).toEqual(['二稿', '二稿', 1, count, 1]);
});

it('drops a change that the library will never accept, and sends the next one under a new id', async () => {
  const document = await failedChange(413);
  document.stage('三稿');
  await document.flush();
  expect(saved.value).toBe('三稿');
  expect(writes[0]).not.toContain(saved.mutationId);
});

it('keeps local edits when there is a newer revision, and writes nothing more', async () => {
  const first = await failedChange(409);
  saved = { revision: 5, mutationId: 'other', value: '别人的' };
  const { document, value } = await loaded();
  expect(value).toBe('二稿');
  // `first` was blocked by the 409. `document` was blocked while loading, because its stored edit
  // belongs to revision 0 and the library is at 5.
  for (const blocked of [first, document]) expect(() => blocked.stage('三稿')).toThrow('项目版本冲突');
});
