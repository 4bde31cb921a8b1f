// Runs the image page without its HTML, against the simulated cloud, on a clock that the test moves.
import { IDBFactory } from 'fake-indexeddb';
import { onTestFinished, vi } from 'vitest';
import { createCloud } from '../cloud/index.ts';
import { client } from '../cloud/test-client.ts';
import { createLibraryClient } from '../app/ui/kit/assets/library-client.ts';
import { createImagePage } from '../app/ui/image/page.ts';
import { createStudioBridge } from '../app/ui/image/studio-bridge.ts';

export const CREATE = { method: 'POST', path: '/api/image-generation/jobs' };

/** Lets time pass, and lets the database do its work in between. */
export async function passTime(ms = 0): Promise<void> {
  for (let left = ms; left >= 0; left -= 1000) {
    await vi.advanceTimersByTimeAsync(Math.min(left, 1000));
    for (let turn = 0; turn < 40; turn++) await new Promise(setImmediate);
  }
}

export async function startWorld(account = 'demo') {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  vi.stubGlobal('indexedDB', new IDBFactory());
  localStorage.clear();
  sessionStorage.clear();
  const held = new Set<string>();
  const request = async (name: string, _options: object, work: (lock: object | null) => unknown) => {
    if (held.has(name)) return work(null);
    held.add(name);
    return Promise.resolve(work({ name })).finally(() => held.delete(name));
  };
  Object.assign(navigator, { locks: { request } });
  const cloud = createCloud();
  const person = await client(cloud, account);
  // Leave out the signal: the test document's signals are of another class than the one that Node's requests accept.
  vi.stubGlobal('fetch', (path: string, { signal: _, ...init }: RequestInit = {}) => person.fetch(path, init));
  onTestFinished(() => {
    vi.useRealTimers();
    vi.restoreAllMocks();
    vi.unstubAllGlobals();
  });
  const place = { projectId: 'inn' };

  /** Opens an image page. All pages of a test use the same storage. */
  async function open({ embedded = false } = {}) {
    const projects = {
      enabled: true as const,
      id: () => place.projectId,
      ready: async () => [],
      requireCurrent: () => ({ id: place.projectId, name: '客栈' }),
    };
    const library = { ...createLibraryClient(), currentProject: projects.id, list: async () => [] };
    const page = createImagePage({ projects, library, grid: null, embedded });
    await page.account.loadAccount();
    page.projectChanged();
    const generate = async (count = 1) => {
      page.composer.setPrompt('雨夜长街');
      page.composer.choose({ count: String(count) });
      await page.composer.generateImages();
      await passTime();
    };
    return { ...page, bridge: createStudioBridge(page), generate };
  }
  return { cloud, person, place, open, orders: () => cloud.log.find(CREATE) };
}
