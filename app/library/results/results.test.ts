/*
 * Puts orders through the results service against a cloud created here, then checks the files on
 * disk, the journal rows, the replies to pages and the requests that were sent. The cloud is
 * shared by the whole suite, while `t` is built anew before each test, so the helpers read `t`
 * only when they are called. Special cloud behaviour is armed before the step that should meet it.
 * `drain` does the pending saving and `acknowledge` sends the receipts. The clock moves only
 * through `later`, so a row that has to wait needs `later` and then another `drain`.
 */
import { createHash, randomUUID } from 'node:crypto';
import { copyFile, readdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createCloud } from '../../../cloud/index.ts';
import { removeLeftovers } from '../leftovers.ts';
import { key } from '../storage.ts';
import { applyStatus } from './rows.ts';
import type { ProjectResult } from './snapshots.ts';
import { testResults } from './test-results.ts';

const cloud = createCloud();
let t: Awaited<ReturnType<typeof testResults>>;
beforeEach(async () => {
  // Only `Date` is faked, and it stands still until `later` moves it. Tests can therefore compare
  // a `nextAt` exactly, while real timers and network calls go on as usual.
  vi.useFakeTimers({ toFake: ['Date'] });
  t = await testResults(cloud);
});
afterAll(() => cloud.close());
afterEach(async () => {
  vi.useRealTimers();
  await t.close();
});

/**
 * Makes waiting rows due, but fires no timers.
 */
const later = (ms: number) => vi.setSystemTime(Date.now() + ms);
const videos = () => readdir(join(t.projectFolder, '视频'));
const sha256 = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');
/**
 * Reads the journal of `demo` whichever account is signed in. An upscaled video has a row of its
 * own under its own task id.
 */
const row = async (taskId: string) =>
  Object.values((await t.results.journal('demo')).data.results).find(one => one.taskId === taskId);
/**
 * What a page sees. The state may differ from the one in the journal: `missing`, for example,
 * comes from looking at the file and is no state of a row.
 */
const cards = async (): Promise<ProjectResult[]> => (await t.call('GET', 'project-results?projectId=p')).body.results;
const inCloud = async (taskId: string) =>
  Buffer.from(await (await t.person.fetch(`/api/user/tasks/${taskId}/content`)).arrayBuffer());
/**
 * Counts only POST, because a GET to the same path comes before each receipt to ask whether one is
 * wanted.
 */
const receipts = () => t.asked(/local-receipt$/, 'POST');

describe('a finished video', () => {
  it('is saved completely under its number, and the cloud gets a receipt for it', async () => {
    // Ordered one after the other, so that it is certain which video gets the plain name and which
    // gets the suffix `-2`.
    const [first, second] = [await t.order(), await t.order()];
    await t.results.drain();
    await t.results.acknowledge();
    await t.results.acknowledge(); // the first call may have joined an earlier run
    expect((await videos()).sort()).toEqual(['12-2.mp4', '12.mp4']);
    for (const [{ answer }, name] of [
      [first, '12.mp4'],
      [second, '12-2.mp4'],
    ] as const) {
      const bytes = await readFile(join(t.projectFolder, '视频', name));
      expect(bytes.equals(await inCloud(answer.task_id))).toBe(true);
      // The hash in the receipt is compared with the bytes read from the disk here, not with
      // another value from the journal.
      expect((await row(answer.task_id))?.poolSaveReceipt).toMatchObject({ state: 'confirmed', sha256: sha256(bytes) });
    }
    expect((await cards()).map(({ name, state }) => [name, state])).toEqual([
      ['12', 'saved'],
      ['12-2', 'saved'],
    ]);
    // One receipt for each video: the second `acknowledge` must not repeat those that are
    // confirmed.
    expect(receipts().length).toBe(2);
  });

  it('is found by its key when the reply to the order was lost', async () => {
    // The reply never reaches the journal, so only the binding written before the order is left,
    // with its key and no task id.
    vi.spyOn(t.results, 'observe').mockResolvedValue();
    await t.order();
    await t.results.drain();
    expect(await videos()).toEqual([]);
    // The binding isn't looked up before its `nextAt`. The first `drain` therefore saves nothing,
    // and the one after 15 seconds finds the task by its key.
    later(15_000);
    await t.results.drain();
    expect(await videos()).toEqual(['12.mp4']);
  });

  it('is saved only in its upscaled version if the cloud upscales it', async () => {
    cloud.arm('video.upscale', { status: 'processing' });
    const { answer } = await t.order();
    await t.results.drain();
    // The original is finished in the cloud, but it must be neither saved nor offered while the
    // upscaling is under way.
    expect((await cards())[0]).toMatchObject({ state: 'upscale_waiting', localVideoUrl: '' });
    expect(await videos()).toEqual([]);
    cloud.arm('video.upscale', { status: 'succeeded', attempt: 2, match: { task: answer.task_id } });
    // Moves the clock on so that the next `drain` asks about the upscaling again.
    later(60_000);
    await t.results.drain();
    await t.results.acknowledge();
    const upscaled = `${answer.task_id}-upscale-2`;
    expect(await videos()).toEqual(['12.mp4']);
    expect((await readFile(join(t.projectFolder, '视频/12.mp4'))).equals(await inCloud(upscaled))).toBe(true);
    // The card keeps the task id of the original, although the file holds the bytes of the
    // upscaled video.
    expect((await cards())[0]).toMatchObject({ state: 'saved', taskId: answer.task_id, upscaleAttempt: 2 });
    // A single receipt, for the upscaled video. The original gets none.
    expect(receipts().map(entry => entry.status)).toEqual([200]);
  });

  it('is not saved while another account is signed in, only after its owner has signed in again', async () => {
    const held = cloud.arm('hold', { match: { path: /content$/ } });
    await t.order();
    // Not awaited yet: the cloud holds the download back, so the pass can't end before `release`.
    const pass = t.results.drain();
    // Makes sure that the account changes in the middle of the download and not before it.
    await vi.waitFor(() => expect(held.used).toBe(1));
    t.account.name = 'ben';
    held.release();
    await pass;
    // The late bytes must not create a folder for the account that is now signed in.
    expect(await readdir(t.library.root)).toEqual([basename(t.library.accountRoot('demo'))]);
    expect(await videos()).toEqual([]);
    t.account.name = 'demo';
    await t.results.recover('demo');
    await t.results.drain();
    expect(await videos()).toEqual(['12.mp4']);
  });

  it('is saved after the library has been moved, if it was finished during the move', async () => {
    await t.order();
    const moving = t.library.relocate(join(t.library.root, '../disk'));
    // The move has been started but not awaited, so the saving and the second order run at the
    // same time as it.
    const [, , { answer }] = await Promise.all([moving, t.results.drain(), t.order()]);
    // Gives a video that could not be saved during the move its next chance.
    later(15_000);
    await t.results.drain();
    expect((await videos()).sort()).toEqual(['12-2.mp4', '12.mp4']);
    expect((await cards()).map(({ state }) => state)).toEqual(['saved', 'saved']);
    expect((await row(answer.task_id))?.state).toBe('saved');
  });

  it('whose file was moved away counts as saved again when the file is back, even if its task has expired', async () => {
    const { answer } = await t.order();
    await t.results.drain();
    const [file, elsewhere] = [join(t.projectFolder, '视频/12.mp4'), join(t.projectFolder, '12.mp4')];
    await rename(file, elsewhere);
    cloud.arm('video.gone', { as: 'expired', match: { task: answer.task_id } });
    // With the file away and the task gone, the retry can only end as expired.
    await t.call('POST', 'project-results', { action: 'retry', ids: [(await cards())[0]?.id] });
    await t.results.drain();
    expect((await cards())[0]).toMatchObject({ state: 'expired', unavailableReason: 'expired' });
    await rename(elsewhere, file);
    const whole = { state: 'saved', error: '', unavailableReason: '' };
    // There is no `drain` after the file came back: reading the cards is enough to find it and to
    // clear the error.
    expect((await cards())[0]).toMatchObject({ ...whole, localVideoUrl: expect.stringContaining('/content') });
    expect((await t.call('GET', 'results')).body.downloads[0]).toMatchObject({ state: 'saved', error: '' });
  });

  it('that can’t be saved is tried again after longer and longer waits, until its task is gone', async () => {
    const { answer } = await t.order();
    // Exactly three downloads fail, one for each wait in the loop. The fourth meets the expired
    // task.
    cloud.arm('burst', { times: 3, match: { path: /content$/ } });
    for (const wait of [15_000, 30_000, 60_000]) {
      await t.results.drain();
      const failed = await row(answer.task_id);
      expect(failed).toMatchObject({
        state: 'error',
        saveFailure: { reason: 'http_error', status: 503 },
        nextAt: Date.now() + wait,
      });
      // Runs at the same moment as the failure. The row isn't due, so this must not send another
      // download; the count at the end would show it.
      await t.results.drain();
      later(wait);
    }
    cloud.arm('video.gone', { as: 'expired', match: { task: answer.task_id } });
    await t.results.drain();
    expect(await row(answer.task_id)).toMatchObject({ state: 'expired', unavailableReason: 'expired' });
    // Three failed downloads and the one that finds the video gone.
    expect(t.asked(/content$/).length).toBe(4);
  });

  it('is reported as not saved while the journal cannot be written, and is saved later', async () => {
    await t.order();
    const saveFailure = async () => (await t.call('GET', 'project-results')).body.saveFailure;
    const backup = join(t.library.accountRoot('demo'), '自动保存记录.json.backup-1.json');
    await rm(backup, { force: true });
    // A link that leads nowhere takes the place of the journal's backup, and the journal can't be
    // written until it is removed.
    await symlink('elsewhere', backup);
    await expect(t.results.drain()).rejects.toThrow();
    expect(await saveFailure()).toContain('视频保存记录写入未完成');
    await rm(backup);
    // The clock hasn't moved, so the failed write must not have put off the video.
    await t.results.drain();
    expect([await videos(), await saveFailure()]).toEqual([['12.mp4'], '']);
  });

  it('stays saved when an earlier request about its task fails late', async () => {
    // Sent without the results service, so no binding exists and the task gets its project only
    // through `bind` below.
    const { body } = await t.person.post('/api/derodo/v1/videos', t.body(), { 'Idempotency-Key': 'late' });
    // A second service whose own status requests for this task go through the function below.
    // Other requests pass unchanged.
    const local = await t.start(async request => {
      if (!request.url.endsWith(`/v1/videos/${body.task_id}`)) return t.person.fetch(request);
      // A page asks about the same task, and its answer comes first.
      await local.observe(request, await t.person.fetch(request), 'demo');
      await vi.waitFor(async () => expect(await row(body.task_id)).toMatchObject({ state: 'saved' }), 20_000);
      // Comes only after the row is `saved`. A late failure must not overwrite that state.
      return new Response(null, { status: 410 });
    });
    const bind = { action: 'bind', projectId: 'p', taskId: body.task_id, taskNo: '3' };
    const headers = { 'X-Workspace-Owner': 'demo' };
    const path = `${t.origin}/api/desktop-local/project-results`;
    await local.handle(new Request(path, { method: 'POST', headers, body: JSON.stringify(bind) }));
    await local.drain();
    local.close();
    expect(await row(body.task_id)).toMatchObject({ state: 'saved', error: '' });
  });

  it('is saved completely before an update restarts the program, and the next video waits', async () => {
    const held = cloud.arm('hold', { match: { path: /content$/ } });
    await t.order();
    const pass = t.results.drain();
    await vi.waitFor(() => expect(held.used).toBe(1));
    // Called while the first download is held: that one may finish, but the video ordered next
    // must not start.
    t.results.pauseForUpdate();
    await t.order();
    held.release();
    await pass;
    // The pass has ended with one file, nothing running and no failure counted. The second video
    // is still waiting.
    expect([await videos(), t.results.running, t.results.updateSaveFailures]).toEqual([['12.mp4'], undefined, 0]);
    t.results.resumeAfterUpdate();
    await t.results.drain();
    expect((await videos()).length).toBe(2);
  });
});

describe('an order', () => {
  // Calls only the step before the sending, so no order goes out. The parsed body is passed
  // separately, which is why the request itself can carry `{}`.
  const submit = (body: object, headers: Record<string, string> = { 'Idempotency-Key': 'k1' }, path = '/api/derodo/v1/videos') =>
    t.results.bindSubmission(new Request(t.origin + path, { method: 'POST', headers, body: '{}' }), body);
  const bound = async () => Object.keys((await t.results.journal('demo')).data.bindings);

  // The orders are functions because the table is built before `beforeEach` has set `t`.
  it.each<[string, () => Promise<void>, message: string, status: number]>([
    ['without a project', () => submit({}), '请先创建或选择一个项目', 400],
    ['for a project that is gone', () => submit({ projectId: 'old' }), '项目不存在或已移除，请先打开有效项目', 404],
    ['without a key', () => submit({ projectId: 'p' }, {}), '视频提交缺少固定任务编号，请刷新后重试', 400],
    ['of another account', () => submit({ projectId: 'p' }, { 'X-Workspace-Owner': 'ben' }), '账号已切换', 409],
  ])('%s is not sent', async (_case, order, message, status) => {
    await expect(order()).rejects.toMatchObject({ message, status });
    // A refused order must leave no binding, or a later `drain` would look for a task that was
    // never ordered.
    expect(await bound()).toEqual([]);
  });

  it('never moves to another project', async () => {
    // The second project has to exist. Otherwise the refusal would be the 404 for an unknown
    // project and not the 409 tested here.
    t.projects.set('q', '另一个');
    await submit({ projectId: 'p' });
    // Repeating the same key for the same project is allowed and adds no second binding.
    await submit({ projectId: 'p' });
    await expect(submit({ projectId: 'q' })).rejects.toMatchObject({ message: '同一视频任务不能改存到其他项目', status: 409 });
    expect(await bound()).toEqual(['k1']);
  });

  it('for text analysis is sent without a project', async () => {
    await submit({ messages: [] }, {}, '/api/derodo/v1/chat/completions');
    expect(await bound()).toEqual([]);
  });

  it('is refused while the journal is damaged, unless its key is certainly new', async () => {
    await writeFile(join(t.library.accountRoot('demo'), '自动保存记录.json'), new Uint8Array(4096));
    // The key carries the time at which it was made. One made before this program started may
    // belong to an order in the damaged journal; one made later can't.
    const key = (time: number) => ({ 'Idempotency-Key': `web:j2:${time}:12345678` });
    const unknown = { message: '原请求状态需要核对，请保留原任务并使用重新查询' };
    await expect(submit({ projectId: 'p' })).rejects.toMatchObject(unknown);
    // One millisecond before the start is already too old.
    await expect(submit({ projectId: 'p' }, key(t.results.startedAt - 1))).rejects.toMatchObject(unknown);
    // The refusals come from this computer alone, without asking the cloud.
    expect(t.asked(/video-submission$/)).toEqual([]);
    await submit({ projectId: 'p' }, key(Date.now()));
    expect((await bound()).length).toBe(1);
    // The binding above could be written, and the page is told that the damaged file was kept.
    expect((await t.call('GET', 'results')).body.recordNotice).toContain('原文件已保留');
  });
});

describe('what pages do with results', () => {
  const act = (body: object, path = 'results') => t.call('POST', path, body);

  it('a video whose file was deleted can be fetched again, but a video in the trash can’t', async () => {
    const { answer } = await t.order();
    await t.results.drain();
    const { id } = (await cards())[0] ?? {};
    const listed = async () => (await t.call('GET', 'results')).body.assets;
    expect(await listed()).toMatchObject([{ id, fileState: 'saved', localSaved: true }]);
    // A file with the wrong content is an error, while a file that is gone is `missing`. The steps
    // below check the second case.
    await writeFile(join(t.projectFolder, '视频/12.mp4'), 'cut');
    expect(await listed()).toMatchObject([
      { fileState: 'error', fileError: '本地文件不完整，请重新下载或导入', localSaved: false },
    ]);
    await rm(join(t.projectFolder, '视频/12.mp4'));
    expect((await cards())[0]).toMatchObject({ state: 'missing', error: '文件已移动或删除，请重试保存', filePath: '' });
    expect((await t.call('GET', 'results')).body).toMatchObject({
      assets: [{ id, fileState: 'missing', taskNo: '12', workNo: '12' }],
      downloads: [{ state: 'missing' }],
    });
    await act({ action: 'retry', ids: [id] });
    await t.results.drain();
    expect((await cards())[0]).toMatchObject({ state: 'saved' });

    expect((await act({ action: 'trash', ids: [id] })).body).toMatchObject({ ok: true, deleted: [id] });
    // The same retry that fetched the deleted file must do nothing here, because the user has put
    // the video in the trash.
    await act({ action: 'retry', ids: [id] });
    await t.results.drain();
    expect(await row(answer.task_id)).toMatchObject({ state: 'discarded' });
    expect(await videos()).toEqual([]);
  });

  it('a number that comes late is shown on the card, and the saved file keeps its name', async () => {
    const { answer } = await t.order({ taskNo: '' });
    await t.results.drain();
    const [file] = await videos();
    const tasks = [{ taskId: answer.task_id, projectId: 'p', taskNo: '7' }];
    // Names the task twice, the second time with the wrong project. One bad entry refuses the
    // whole list, and the next check shows that the good entry wasn't applied either.
    const refused = await act({ action: 'task-numbers', tasks: [...tasks, { ...tasks[0], projectId: 'q' }] }, 'project-results');
    expect(refused).toEqual({ status: 409, body: { ok: false, error: '任务或所属项目已变化' } });
    expect((await cards())[0]).toMatchObject({ taskNo: '' });
    await act({ action: 'task-numbers', tasks }, 'project-results');
    expect((await cards())[0]).toMatchObject({ name: '7', workNo: '7', numberPending: false });
    // The number changes what the card shows, but a saved file isn't renamed.
    expect(await videos()).toEqual([file]);
  });

  it('an older task can be given a project, and its video is saved there', async () => {
    // Ordered past the results service, like a task that has no project on this computer.
    const { body } = await t.person.post('/api/derodo/v1/videos', t.body(), { 'Idempotency-Key': 'old' });
    await act({ action: 'bind', projectId: 'p', taskId: body.task_id, taskNo: '3' }, 'project-results');
    await t.results.drain();
    expect(await videos()).toEqual(['3.mp4']);
  });

  // The headers given here replace those that `t.call` sends by itself: the retry with an empty
  // set is refused, although `act` gets through without naming any. A case without an error text
  // checks only the status.
  it.each<
    [method: string, path: string, headers: Record<string, string>, body: object | undefined, status: number, error?: string]
  >([
    ['GET', 'results', { 'X-Workspace-Owner': 'ben' }, undefined, 400, '账号已切换'],
    ['POST', 'results', {}, { action: 'retry', ids: ['a'] }, 400, '请刷新列表后重试'],
    ['PUT', 'project-results', {}, undefined, 405],
    ['POST', 'results', { 'X-Workspace-Owner': 'demo' }, { action: 'bind' }, 400, '选择无效'],
    ['POST', 'results', { 'X-Workspace-Owner': 'demo' }, { action: 'save', ids: ['a'] }, 400, '请通过下载按钮主动保存结果'],
  ])('the request %s %s %o %o is answered with %d %s', async (method, path, headers, body, status, error) => {
    const reply = await t.call(method, path, body, headers);
    expect(reply.status).toBe(status);
    if (error) expect(reply.body).toEqual({ ok: false, error });
  });
});

it('a saved picture is served at its own address, and a small version as its preview', async () => {
  // Noise hardly compresses, so the PNG is large in bytes as well as in pixels.
  const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const;
  const large = await sharp({ create: { width: 1200, height: 900, channels: 3, background: 'black', noise } })
    .png()
    .toBuffer();
  const dataUrl = `data:image/png;base64,${large.toString('base64')}`;
  // `j-1` ties the picture to image 1 of job `j`, the address that `read` asks for.
  const picture = { id: 'copy', name: '灯', projectId: 'p', sourceImageId: 'j-1', dataUrl };
  await t.library.saveAsset('demo', picture, null, new Request(t.origin));
  const read = async (query: string) => {
    const reply = await t.results.handle(new Request(`${t.origin}/api/image-generation/jobs/j/images/1${query}`));
    return Buffer.from(await reply!.arrayBuffer());
  };
  expect((await read('')).equals(large)).toBe(true);
  // 1200 × 900 becomes 320 × 240, so the preview keeps the ratio of 4 to 3.
  expect(await sharp(await read('?preview=1')).metadata()).toMatchObject({ width: 320, height: 240 });

  // Without the file, the request goes on to the cloud.
  const { assets } = await t.library.snapshot('demo');
  await rm(join(t.library.accountRoot('demo'), assets['copy']!.relative!));
  expect(await t.results.handle(new Request(`${t.origin}/api/image-generation/jobs/j/images/1`))).toBeNull();
});

it('a video is saved even if its project has no folder yet', async () => {
  // The project is known by name only. Its folder must come into being with the first video.
  t.projects.set('listed', '云端项目');
  await t.order({ projectId: 'listed' });
  await t.results.drain();
  expect(await readdir(join(t.library.accountRoot('demo'), '云端项目/视频'))).toEqual(['12.mp4']);
});

it.each(['CANCELLED', 'CancelledByUser', 'REJECTED.policy'])('a row ends when the status of its task is %s', async status => {
  const { answer } = await t.order();
  // A copy, so the journal's row stays as it is. Its state is set to `waiting` because
  // `applyStatus` leaves a settled row alone.
  const waiting = { ...(await row(answer.task_id ?? answer.id))!, state: 'waiting' as const };
  applyStatus(waiting, { status });
  expect(waiting.state).toBe('generation_failed');
});

it('the cleanup removes what a stopped program left, but nothing that may be the only copy', async () => {
  await t.order();
  await t.results.drain();
  const [id = ''] = Object.keys((await t.library.snapshot('demo')).assets);
  const inVideos = (name: string) => join(t.projectFolder, '视频', name);
  // Named like a file of the program, but with other bytes than the saved video. It may be the
  // only copy, so it must stay.
  const edited = `12-${key(id)}-v1-bbbbbbbb.mp4`;
  // The same kind of name and the same bytes as `12.mp4`, so it can go.
  await copyFile(inVideos('12.mp4'), inVideos(`12-${key(id)}-v1-aaaaaaaa.mp4`));
  // The same bytes again, but under a name of the user's own, so it stays.
  await copyFile(inVideos('12.mp4'), inVideos('my copy.mp4'));
  // Of the two `.tmp` files only the one with a random UUID in its name is removed; `mine.tmp`
  // stays.
  for (const name of [edited, 'mine.tmp', `a.json.${randomUUID()}.tmp`]) await writeFile(inVideos(name), 'other bytes');
  await removeLeftovers(t.library, 'demo');
  expect((await videos()).sort()).toEqual([edited, '12.mp4', 'mine.tmp', 'my copy.mp4']);
});
