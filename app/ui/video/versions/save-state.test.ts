/*
 * Runs the real polling code and the real task list against a stubbed `fetch`, and checks what the
 * cards would show. A test puts tasks into the list, sets `reply` and, if needed, `status` or
 * `account`, and then polls. `fetched` counts the requests and `renderTasks` the redraws, so the
 * tests also prove when nothing is asked or drawn.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { VideoTaskRecord } from '../tasks/record.ts';
import { taskList } from '../tasks/state.ts';
import { followSavedVideos, pollSavedVideos, revealSavedVideo } from './save-state.ts';

/**
 * By default the video is finished and has no saved result, so an unforced poll asks about it.
 * `read` matches rows by `parentTaskId`, not by `id`.
 */
const task = (id: string, more: object = {}): VideoTaskRecord =>
  ({ parentTaskId: id, id, projectId: 'p', status: 'succeed', videoUrl: '/video', ...more }) as VideoTaskRecord;
const row = (taskId: string, saveState: string, projectId = 'p') => ({
  ...{ id: `r-${taskId}`, taskId, projectId, state: saveState },
  localVideoUrl: saveState === 'saved' ? `/saved/${taskId}` : '',
});

const renderTasks = vi.fn();
const fetched = vi.fn();
let account = 'lin';
/**
 * Not reset between tests, unlike `account` and `status`, so a test sets it before it reads.
 */
let reply: object = {};
let status = 200;

beforeEach(() => {
  account = 'lin';
  status = 200;
  vi.clearAllMocks();
  vi.stubGlobal('RozudovuLocalFiles', { enabled: true });
  vi.stubGlobal('DaveduProjects', { owner: () => account });
  vi.stubGlobal('fetch', async (path: string) => {
    // Awaited inside the request, so a test can make `fetched` reject, or change the account while
    // the request is under way.
    await fetched(path);
    return Response.json({ ok: true, owner: 'lin', ...reply }, { status });
  });
});
taskList.onChange(renderTasks);

/** Puts the tasks into the list, and doesn't count the redraw that this causes. */
async function list(...tasks: VideoTaskRecord[]): Promise<void> {
  // The redraw comes in a microtask after the change. Without the wait below, it would be counted
  // after the mock is cleared.
  taskList.set({ tasks });
  await Promise.resolve();
  renderTasks.mockClear();
}

const shown = () => taskList.tasks.map(({ localResult, localVideoUrl }) => [localResult?.state, localVideoUrl]);

test('a card shows that its video is on the disk, and polling ends then', async () => {
  await list(task('1'), task('2'));
  // The second row names another project than its task does, so that card must stay untouched.
  reply = { results: [row('1', 'saving'), row('2', 'saved', 'other')] };
  await pollSavedVideos();
  expect(shown()).toEqual([
    ['saving', ''],
    [undefined, undefined],
  ]);
  // The same rows again: `applyRow` finds no difference, so the count of redraws stays at 1.
  await pollSavedVideos();
  expect(renderTasks).toHaveBeenCalledTimes(1);

  // Neither `saved` nor `discarded` counts as under way, so the second of these polls sends
  // nothing: four polls, three requests.
  reply = { results: [row('1', 'saved'), row('2', 'discarded')] };
  await pollSavedVideos();
  await pollSavedVideos();
  expect(shown()).toEqual([
    ['saved', '/saved/1'],
    ['discarded', ''],
  ]);
  expect(fetched).toHaveBeenCalledTimes(3);

  // The user has removed the file, so its address must no longer be played.
  Object.assign(taskList.tasks[0] ?? {}, { videoUrl: '/saved/1' });
  // Has to be forced, since no video is being saved now. `videoUrl` is emptied because it equals
  // the old local address.
  reply = { results: [row('1', 'missing')] };
  await pollSavedVideos(true);
  expect([shown()[0], taskList.tasks[0]?.videoUrl]).toEqual([['missing', ''], '']);
});

// The failure arrives in two ways: within a good reply, through `applyRow`, or as a 503, through
// `showSaveFailure`. The second task is still `processing`, so its row keeps `waiting`.
test.each([
  ['write its records', 200, { results: [row('1', 'waiting'), row('2', 'waiting')], saveFailure: '空间不足' }],
  ['find its library', 503, { ok: false, error: '空间不足' }],
])('a finished video isn’t shown as being saved while the desktop cannot %s', async (_what, code, failing) => {
  const waiting = { localResult: row('1', 'waiting') };
  await list(task('1', waiting), task('2', { localResult: row('2', 'waiting'), status: 'processing' }));
  [status, reply] = [code, failing];
  await pollSavedVideos();
  expect(taskList.tasks.map(({ localResult }) => localResult)).toMatchObject([
    { id: 'r-1', state: 'error', error: '空间不足' },
    { state: 'waiting' },
  ]);
  // `error` still counts as under way, so this poll needs no force to pick up the later success.
  [status, reply] = [200, { results: [row('1', 'saved')] }];
  await pollSavedVideos();
  expect(shown()[0]).toEqual(['saved', '/saved/1']);
});

test('a finished video is shown as not saved while the library is missing', async () => {
  // Without a `localId`, a task that has no result yet would get no placeholder from
  // `showSaveFailure`. The placeholder's `id` is empty, which is how the next good read knows to
  // remove it.
  await list(task('1', { localId: 'a' }));
  [status, reply] = [503, { ok: false, error: '找不到素材库' }];
  await pollSavedVideos();
  expect(shown()).toEqual([['error', '']]);
  [status, reply] = [200, { results: [] }];
  await pollSavedVideos();
  expect(taskList.tasks[0]?.localResult).toBeNull();
});

test('a video that waits to be saved is still polled after the cloud has deleted it', async () => {
  // An archived task isn't finished for `isFinished`, so only its `queued` result keeps it polled.
  await list(task('1', { historyArchived: true, localResult: row('1', 'queued') }));
  reply = { results: [row('1', 'expired')] };
  await pollSavedVideos();
  expect(shown()).toEqual([['expired', '']]);
});

test.each([
  ['another account has signed in since the request', {}, 'studio'],
  ['it is for another account', { owner: 'studio' }, 'lin'],
])('the answer is ignored if %s', async (_what, change, next) => {
  await list(task('1'));
  reply = { results: [row('1', 'saved')], ...change };
  fetched.mockImplementationOnce(() => {
    account = next;
  });
  await pollSavedVideos(true);
  // Shows that a request did go out, so the unchanged card comes from the ignored answer and not
  // from a skipped poll.
  expect(fetched).toHaveBeenCalled();
  expect([shown(), renderTasks.mock.calls]).toEqual([[[undefined, undefined]], []]);
});

test('a card notices that its file was deleted when the user comes back to the window, or asks for the file’s place', async () => {
  followSavedVideos();
  // Starts from `saved`, which the regular polling leaves alone, so the change must come from
  // `notice`. It waits because the focus listener doesn't hand back its read.
  const deleted = async (notice: () => unknown) => {
    await list(task('1', { localResult: row('1', 'saved') }));
    reply = { results: [row('1', 'missing')] };
    await notice();
    await vi.waitFor(() => expect(shown()).toEqual([['missing', '']]));
  };
  await deleted(() => window.dispatchEvent(new Event('focus')));
  // Makes the reveal request itself fail. `act` must read again all the same.
  fetched.mockRejectedValueOnce(new TypeError('gone'));
  await deleted(() => revealSavedVideo(taskList.tasks[0]!).catch(() => undefined));
});
