/*
 * Checks how the history is loaded, refreshed and deleted when replies are stale, late or no
 * longer wanted. Each test replaces the global `fetch`, runs the real loading or deleting code,
 * and looks at the shared history state or at what was sent. That state and `authState` outlive a
 * test, so both are set again before the next one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { authState } from '../account/state.ts';
import { deleteUserVideoHistoryTasks } from './deletion.ts';
import { renderUserVideoHistory } from './dialog.tsx';
import { loadUserVideoHistory } from './reading.ts';
import { clearUserVideoHistoryState, userVideoHistoryState as history } from './state.ts';

/**
 * `t0` is the newest and `t9` the oldest, one second apart, so a refresh of eight must leave out
 * exactly `t8` and `t9`.
 */
const rows = Array.from({ length: 10 }, (_, n) => ({ taskId: `t${n}`, status: 'processing', createdAt: Date.now() - n * 1000 }));

beforeEach(() => {
  Object.assign(authState, { authenticated: true, user: { username: 'demo', role: 'user' } });
  clearUserVideoHistoryState();
});
afterEach(() => void vi.unstubAllGlobals());

test('a refresh updates the eight newest unfinished rows, three at a time, even if the cloud’s list is out of date', async () => {
  let [running, most] = [0, 0];
  vi.stubGlobal('fetch', async (path: string) => {
    if (path.startsWith('/api/user/tasks')) return Response.json({ tasks: rows });
    most = Math.max(most, ++running);
    // Keeps the request open until a later turn. Otherwise `running` would fall again before
    // another request starts, and `most` would be 1.
    await new Promise(done => setTimeout(done));
    running -= 1;
    return Response.json({ status: 'SUCCEEDED', video_url: 'https://supplier.test/a.mp4' });
  });
  await loadUserVideoHistory({ reset: true, refreshStatuses: true });
  expect([most, history.notice]).toEqual([3, '已更新 8 条任务状态']);
  expect(history.tasks.filter(row => row.status !== 'succeeded').map(row => row.taskId)).toEqual(['t8', 't9']);
});

test('one load reads on until a video of the project appears, but no more than ten pages', async () => {
  vi.stubGlobal('DaveduProjects', { enabled: true, id: () => 'inn' });
  const dialog = document.body.appendChild(Object.assign(document.createElement('dialog'), { id: 'userVideoHistoryModal' }));
  const found = [12, 13];
  vi.stubGlobal('fetch', async (path: string) => {
    // The first request has no cursor, and `Number(null)` is 0. Ten pages are therefore 0 to 9,
    // with no video of the project. The next load reads 10, 11 and 12, which makes 13 rows; the
    // one after needs only page 13.
    const number = Number(new URL(path, location.href).searchParams.get('cursor'));
    const projectId = found.includes(number) ? 'inn' : 'road';
    return Response.json({ tasks: [{ taskId: `t${number}`, projectId, status: 'succeeded' }], nextCursor: number + 1 });
  });
  await loadUserVideoHistory({ reset: true });
  renderUserVideoHistory();
  expect(dialog.textContent).toContain('最近 10 条记录中没有本项目的视频');
  for (const [nextCursor, length] of [
    ['13', 13],
    ['14', 14],
  ] as const) {
    await loadUserVideoHistory();
    expect(history).toMatchObject({ nextCursor, tasks: { length } });
  }
  dialog.remove();
});

test('a reply that arrives after the history was cleared changes nothing', async () => {
  vi.stubGlobal('fetch', async () => {
    // Clearing sets `loading` to false as well. The outdated load returns early and leaves that
    // flag alone.
    clearUserVideoHistoryState();
    return Response.json({ tasks: rows });
  });
  await loadUserVideoHistory({ reset: true });
  expect(history).toMatchObject({ tasks: [], loading: false, loaded: false });
});

test('a deletion that is confirmed after another account has signed in sends nothing', async () => {
  const fetch = vi.fn();
  vi.stubGlobal('fetch', fetch);
  vi.stubGlobal('siteConfirm', async () => {
    // The account changes while the question is open, so a check made only before it would miss
    // the change.
    authState.set({ user: { username: 'other', role: 'user' } });
    return true;
  });
  await deleteUserVideoHistoryTasks(['t1']);
  expect(fetch).not.toHaveBeenCalled();
});
