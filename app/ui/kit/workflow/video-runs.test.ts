/*
 * Tests the stored video queues through real IndexedDB calls, and the routing dialog on top of
 * that store. Each test has its own project ids, because nothing here clears the database in
 * between. The dialog test replaces the panel with a small object whose `checkpoint` saves the
 * run, so that the result can be read back from the store.
 */
import { render } from 'preact';
import { act } from 'preact/test-utils';
import { expect, test, vi } from 'vitest';
import type { VideoServiceModel, WorkflowVideoRun } from '../../../rules/workflow/video-run.ts';
import { WorkflowVideoRouting } from './video-routing.tsx';
import { commitRestoredRuns, readRestore, readVideoRun, saveVideoRun, writeRestore } from './video-run-store.ts';

vi.mock('../site-dialogs.tsx', () => ({ siteConfirm: async () => true }));

/**
 * The key must match the one that `readVideoRun` builds from owner and project, or the run is
 * saved but not found.
 */
const runOf = (projectId: string): WorkflowVideoRun => ({
  ...{ key: `兰:${projectId}`, id: 'r', owner: '兰', projectId, projectName: '', revision: 0, mode: 'ready' },
  settings: { model: 'main', duration: 5, ratio: '16:9', resolution: '720p', retries: 0 },
  jobs: [{ id: 'a', index: 1, state: 'pending', prompt: '', refs: [] }],
});

test('a failed write can be tried again, and a stale copy is refused', async () => {
  const run = runOf('p1');
  await saveVideoRun(run);
  // This copy stays at revision 1. The stored run reaches 2 below, so saving the copy must fail.
  const stale = { ...run };
  // Only the next `put` throws. The run then still has revision 1, which matches the store, so the
  // second try succeeds.
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementationOnce(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  await expect(saveVideoRun(run)).rejects.toThrow('full');
  expect(await saveVideoRun(run)).toBe(2);
  await expect(saveVideoRun(stale)).rejects.toThrow('另一窗口更新了此项目队列');
});

test('a restore writes all runs and is marked as committed, or changes nothing', async () => {
  const [fresh, present] = [runOf('p2'), runOf('p3')];
  await saveVideoRun(present);
  await writeRestore('m', 'journal');
  // `fresh` comes first on purpose: it passes the comparison and is put before `present` fails it.
  // Reading null for it afterwards shows that the whole transaction was undone.
  await expect(commitRestoredRuns([fresh, present], {}, 'm')).rejects.toThrow('队列已被另一窗口更新');
  const state = async () => [await readVideoRun('兰', 'p2'), (await readRestore('m'))?.committed];
  expect(await state()).toEqual([null, false]);
  await commitRestoredRuns([fresh, present], { [present.key]: present }, 'm');
  expect(await state()).toEqual([fresh, true]);
});

test('the routing dialog stores a confirmed route and releases the lease', async () => {
  const run = runOf('p4');
  const offer = { durations: [5], ratios: ['16:9'], variants: [{ resolution: '720p', price: 2 }] };
  const release = vi.fn();
  const dialog = document.createElement('div');
  new WorkflowVideoRouting({
    options: document.body,
    run: () => run,
    // 'backup' comes first because the form preselects the first model, so the test needn't touch
    // the select.
    models: () => ['backup', 'main'].map(id => ({ id, name: id, ...offer }) as VideoServiceModel),
    showDialog: (_, content) => render(content, dialog),
    showError: vi.fn(),
    lease: async () => true,
    release,
    reread: async () => run,
    checkpoint: async () => void (await saveVideoRun(run)),
    requestsInFlight: () => 0,
  });
  document.querySelector<HTMLElement>('[data-auto-route="open"]')!.click();
  // `act` lets the form render again before the click. Without that, the click handler would still
  // hold the empty ceiling.
  await act(() => void Object.assign(dialog.querySelector('input')!, { value: '4' }).dispatchEvent(new Event('input')));
  dialog.querySelector<HTMLElement>('.primary')!.click();
  // The lease is released after the checkpoint, so the run is already stored when this wait ends.
  await vi.waitFor(() => expect(release).toHaveBeenCalled());
  expect((await readVideoRun('兰', 'p4'))?.autoRoute).toMatchObject({ enabled: true, maximum: 4, maxCost: 4 });
});
