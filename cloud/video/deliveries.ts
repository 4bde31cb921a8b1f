/*
 * Hands out the videos of tasks and handles their upscales. A reader's request names a task or one
 * of its upscaled attempts, which is looked up, checked against the route's role, changed by any
 * armed scenarios and checked for its stage before the file is built from the task's own fields. A
 * signed address takes a second path without an account: there the signature, the expiry and the
 * file's hash decide. Both paths need the same task to yield the same file, or hashes and receipts
 * would no longer match. The routes at the end also report and retry upscales, confirm saved
 * copies and relay media from the simulation's own hosts.
 */
import { createHmac, randomBytes } from 'node:crypto';
import { HEADER_NAMES } from '../../app/rules/cloud-paths.ts';
import type { Account } from '../account/accounts.ts';
import { applyFaults } from './faults.ts';
import { type Call, type Json, json, Refusal, type Route } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import { type MediaFile, serveFile } from '../media/media.ts';
import type { Upscale, VideoTask } from './tasks.ts';

/** A task's video: the one that the model made or, with `attempt`, an upscaled version of it. */
interface Delivery {
  task: VideoTask;
  attempt?: number;
}

export function createDeliveries(cloud: Pick<Cloud, 'tasks' | 'media' | 'clock' | 'state' | 'hosts'>) {
  const { tasks, media, clock } = cloud;

  // Returns undefined if there is no upscale to speak of, also when the task itself ended in
  // failure. A stored status wins over the clock. Without one, time decides: `waiting_source`
  // until the task ends, `processing` until the upscale's `endsAt`, then `succeeded`.
  const upscaleStatus = (task: VideoTask): string | undefined => {
    const { upscale } = task;
    if (!upscale || (task.failure && tasks.ended(task))) return undefined;
    if (upscale.status) return upscale.status;
    if (!tasks.ended(task)) return 'waiting_source';
    return clock.now() < upscale.endsAt ? 'processing' : 'succeeded';
  };

  // The seed tells the versions of one task apart: the original of an unchanged task ends in
  // `:0:0`, its second upscaled attempt in `:0:2`, and a raised `take` changes them all.
  const file = (task: VideoTask, upscale?: Upscale): Promise<MediaFile> =>
    media.clip({
      seed: [task.id, task.take ?? 0, upscale?.attempt ?? 0].join(':'),
      prompt: task.prompt,
      label: `${task.modelName} · #${task.number}${upscale ? ` · ${upscale.resolution.toUpperCase()}` : ''}`,
      ratio: task.ratio,
      resolution: upscale?.resolution ?? task.resolution,
      seconds: task.duration,
      bytes: task.bytes,
    });

  // Signed addresses stay valid over a restart, so their key is part of the state.
  const secrets = cloud.state.table<{ key: string }>('secrets');
  // The key is made on first use and then read back from the state. Replacing it would invalidate
  // every address signed before.
  const key = () => (secrets.get('delivery') ?? secrets.set('delivery', { key: randomBytes(32).toString('hex') })).key;
  const sign = (text: string) => createHmac('sha256', key()).update(text).digest('hex');

  return {
    upscaleStatus,
    file,
    /** Finds a video by its task's id, or one of its upscaled attempts by `{id}-upscale-{n}`. */
    find(id: string): Delivery | undefined {
      // `x-upscale-2` gives the source `x` and attempt 2. An id that doesn't match, such as
      // `x-upscale-0`, is looked up whole as a task's id, because the empty array lets `source`
      // fall back to `id`.
      const [, source = id, attempt] = /^(.+)-upscale-([1-9]\d{0,8})$/.exec(id) ?? [];
      const task = tasks.tasks.get(source);
      return task && { task, ...(attempt ? { attempt: Number(attempt) } : {}) };
    },
    /** The video that the customer finally gets. */
    finalId: (task: VideoTask) => (upscaleStatus(task) === 'succeeded' ? `${task.id}-upscale-${task.upscale!.attempt}` : task.id),
    sign,
    /** Scenarios can make signed addresses fail. The kind of fault is stored under the signature of the address. */
    broken: new Map<string, string>(),
    signedAddress(task: VideoTask, made: MediaFile, expired = false): string {
      // The clock counts milliseconds, the address whole seconds. An address lasts an hour; an
      // expired one ended a minute ago.
      const expires = Math.floor(clock.now() / 1000) + (expired ? -60 : 3600);
      const path = `/video-results/${task.id}/${made.sha256}.mp4`;
      const query = `expires=${expires}&size=${made.size}`;
      // The signature covers the path, then `expires`, then `size`, but not the host.
      // `signedSource` rebuilds exactly this text, so a change of order or spelling has to be made
      // in both places.
      return `${cloud.hosts.results}${path}?${query}&signature=${sign(`${path}?${query}`)}`;
    },
  };
}

export type Deliveries = ReturnType<typeof createDeliveries>;

/**
 * `role` belongs to the route, not to the reader. The admin route asks for an administrator even
 * if the task is the reader's own. The other routes admit the owner, and the agent route also
 * admits a primary admin and the studio that the owner belongs to.
 */
const mayRead = (cloud: Cloud, reader: Account, task: VideoTask, role: string): boolean => {
  if (role === 'admin') return reader.role === 'admin';
  if (task.username === reader.username) return true;
  return role === 'agent' && (reader.primaryAdmin || cloud.accounts.accounts.get(task.username)?.studio === reader.username);
};

/** Finds the video with this id. Throws the reason if the video isn't ready, has been deleted or can't be read. */
async function videoOf(cloud: Cloud, call: Call, id: string, role: string): Promise<{ task: VideoTask; made: MediaFile }> {
  const { tasks, deliveries, clock } = cloud;
  const found = deliveries.find(id);
  // An unreadable task gets the same answer as an unknown one. The check comes before
  // `applyFaults`, so a refused reader can't trigger a scenario that changes the task.
  if (!found || !mayRead(cloud, call.account, found.task, role)) throw new Refusal(404, '任务不存在', { code: 'task_not_found' });
  const task = applyFaults(cloud, call, found.task);
  // Only the user route hides a deleted task; administrators and agents go on to the checks below.
  if (task.deletedAt && role === 'user') throw new Refusal(410, '任务已被删除', { code: 'video_task_deleted' });
  const waiting = (endsAt: number) => {
    // The wait is rounded up to whole seconds and kept between 1 and 120: 2300 ms left gives 3,
    // ten minutes give 120, and a moment already past gives 1.
    const retry_after = Math.min(120, Math.max(1, Math.ceil((endsAt - clock.now()) / 1000)));
    return new Refusal(409, '视频正在准备中，请稍候', { code: 'video_result_pending', result_pending: true, retry_after });
  };
  const stage = tasks.stageOf(task);
  // This has to come before the general check for `succeeded`, which would otherwise answer
  // without a time to retry.
  if (stage === 'file') throw waiting(task.endsAt);
  if (stage === 'failed') throw new Refusal(409, '视频生成失败，没有可读取的结果', { code: 'video_task_failed' });
  if (stage !== 'succeeded') throw new Refusal(409, '视频仍在生成中', { code: 'video_task_processing' });
  if (tasks.archived(task)) throw new Refusal(410, '视频已过保存期限', { code: 'video_task_expired' });
  if (task.fault?.sourceLost) throw new Refusal(404, '视频源文件不存在', { code: 'video_source_not_found', upstreamStatus: 404 });
  if (found.attempt === undefined) return { task, made: await deliveries.file(task) };
  const { upscale } = task;
  // With attempt 3 as the present one, attempts 1 and 2 are served without a look at the status,
  // attempt 3 only once it has succeeded, and attempt 4 doesn't exist.
  if (!upscale || found.attempt > upscale.attempt) throw new Refusal(404, '任务不存在', { code: 'task_not_found' });
  if (found.attempt === upscale.attempt && deliveries.upscaleStatus(task) !== 'succeeded') throw waiting(upscale.endsAt);
  return { task, made: await deliveries.file(task, { ...upscale, attempt: found.attempt }) };
}

async function content(cloud: Cloud, call: Call, id: string, role = 'user'): Promise<Response> {
  const { task, made } = await videoOf(cloud, call, id, role);
  const { headers } = call.request;
  const signed = headers.get(HEADER_NAMES.mediaSource) === '1' && !headers.has(HEADER_NAMES.mediaProxy);
  // The scenario is consulted only if the request asks for a media source and carries no proxy
  // header. Any other request gets the file itself.
  const armed = signed ? call.scenario('video.signed-source', { task: task.id, key: task.key }) : undefined;
  if (armed) {
    const { broken } = armed.options;
    const url = cloud.deliveries.signedAddress(task, made, broken === 'expired');
    // `signedSource` sees nothing but the address, so the signature is what links its request to
    // this fault.
    if (broken) cloud.deliveries.broken.set(new URL(url).searchParams.get('signature')!, String(broken));
    return json({ url, ...(broken === 'member' ? { expires: 1 } : {}) }, 200, {
      'Content-Type': 'application/vnd.davedu.video-source+json',
    });
  }
  // The ending is removed before it is added, so `clip.MP4` becomes `clip.mp4` rather than
  // `clip.MP4.mp4`. An empty `filename` falls back to the id.
  return serveFile(call.request, made, {
    name: `${(call.query.get('filename') || id).replace(/\.mp4$/i, '')}.mp4`,
    attachment: call.query.get('download') === '1' || call.query.get('inline') === '0',
  });
}

/** Answers for the host of the signed video addresses. Its requests have no session; a valid signature is enough. */
export async function signedSource(cloud: Cloud, request: Request, url: URL): Promise<Response> {
  const { deliveries, clock } = cloud;
  const signature = url.searchParams.get('signature') ?? '';
  // A path of another shape leaves `id` empty, so no task is found and the answer is 403.
  const [, id = '', sha256 = ''] = /^\/video-results\/(task-[0-9a-f-]{36})\/([0-9a-f]{64})\.mp4$/.exec(url.pathname) ?? [];
  const asked = `${url.pathname}?expires=${url.searchParams.get('expires')}&size=${url.searchParams.get('size')}`;
  const task = cloud.tasks.tasks.get(id);
  if (!task || deliveries.sign(asked) !== signature || Number(url.searchParams.get('expires')) * 1000 < clock.now())
    return new Response('Forbidden', { status: 403, headers: { 'Content-Type': 'text/plain' } });
  const broken = deliveries.broken.get(signature);
  if (broken === 'redirected')
    return new Response(null, { status: 302, headers: { Location: `${cloud.hosts.downloads}/elsewhere.mp4` } });
  // The address names a hash but no attempt, so the original and then each attempt from 1 up to
  // the present one are built until a hash fits.
  const attempts = Array.from({ length: task.upscale?.attempt ?? 0 }, (_, n) => ({ ...task.upscale!, attempt: n + 1 }));
  for (const upscale of [undefined, ...attempts]) {
    const made = await deliveries.file(task, upscale);
    if (made.sha256 !== sha256) continue;
    return serveFile(request, broken === 'type' ? { ...made, type: 'application/octet-stream' } : made, {
      ranges: broken !== 'range',
    });
  }
  // Reached with a valid signature if the task's video has changed since the address was signed.
  return new Response('Not found', { status: 404, headers: { 'Content-Type': 'text/plain' } });
}

export const deliveryRoutes = (cloud: Cloud): Route[] => {
  const { tasks, deliveries, clock } = cloud;
  // Stricter than `mayRead`: only the owner gets the task, whatever the account's role.
  const own = (call: Call, id: string): VideoTask => {
    const task = tasks.tasks.get(id);
    if (!task || task.username !== call.account.username) throw new Refusal(404, '任务不存在', { code: 'task_not_found' });
    return applyFaults(cloud, call, task);
  };
  const read = (path: string, role?: string): Route => ({
    method: 'GET',
    path,
    access: 'account',
    answer: call => content(cloud, call, call.params.id!, role),
  });

  return [
    read('/api/user/tasks/{id}/content'),
    read('/api/derodo/v1/videos/{id}/content'),
    read('/api/admin/tasks/{id}/content', 'admin'),
    read('/api/agent/tasks/{id}/content', 'agent'),
    {
      method: 'GET',
      path: '/api/user/video-upscales',
      access: 'account',
      answer(call) {
        // Blank entries are dropped before the limit of 30 is applied. Ids after the thirtieth
        // show up in neither list.
        const ids = (call.query.get('ids') ?? '').split(',').filter(Boolean).slice(0, 30);
        const jobs: Json[] = [];
        const inactiveIds: string[] = [];
        for (const id of ids) {
          const known = tasks.tasks.get(id);
          // Another account's task is treated like an unknown id and ends up among the inactive
          // ones.
          const task = known?.username === call.account.username ? applyFaults(cloud, call, known) : undefined;
          const status = task && deliveries.upscaleStatus(task);
          // Skipped before either list is filled, so that the id stays undecided even if its
          // upscale has a status.
          if (task?.fault?.unsettled) continue;
          // The program treats an id in neither list as undecided, and would never save its video.
          if (!task?.upscale || !status) inactiveIds.push(id);
          else {
            const { attempt, resolution } = task.upscale;
            jobs.push({ taskId: id, status, attempt, resolution, ...(status === 'uncertain' && { retryMode: 'resume' }) });
          }
        }
        return { jobs, inactiveIds, optionalJobs: [] };
      },
    },
    {
      method: 'POST',
      path: '/api/user/video-upscales/{id}/retry',
      access: 'account',
      answer(call) {
        const task = own(call, call.params.id!);
        const { upscale } = task;
        const status = deliveries.upscaleStatus(task);
        if (!upscale || !status) throw new Refusal(404, '没有可重试的高清处理', { code: 'upscale_not_found' });
        if (call.body.confirm !== true) throw new Refusal(400, '请确认后重试', { code: 'confirmation_required' });
        // Starts only a failed or uncertain upscale again. A second click finds it running and changes nothing.
        if (status === 'failed' || status === 'uncertain') {
          const startedAt = clock.now();
          // A failed attempt 2 is followed by attempt 3, whose video has a new id. An uncertain
          // one keeps its number, because it is resumed.
          const attempt = upscale.attempt + (status === 'failed' ? 1 : 0);
          // The new object leaves out `status`. A stored `failed` or `uncertain` would otherwise
          // keep overriding the clock, and the upscale would never be seen to finish.
          tasks.change(task, {
            upscale: { resolution: upscale.resolution, attempt, startedAt, endsAt: startedAt + tasks.times.upscale },
          });
        }
        return {};
      },
    },
    {
      method: 'GET',
      path: '/api/user/video-upscales/{id}/content',
      access: 'account',
      // A missing, zero or non-numeric `attempt` becomes 1. The id is composed in the form that
      // `find` takes apart.
      answer: call => content(cloud, call, `${call.params.id}-upscale-${Number(call.query.get('attempt')) || 1}`),
    },
    {
      method: 'GET',
      path: '/api/user/tasks/{id}/local-receipt',
      access: 'account',
      answer(call) {
        const task = own(call, call.params.id!);
        const overrides = call.scenario('receipt', { task: task.id })?.options;
        // The scenario can withdraw eligibility but not grant it: an unfinished task stays
        // ineligible.
        const eligible = overrides?.eligible !== false && tasks.stageOf(task) === 'succeeded';
        return { eligible, savedTaskId: overrides?.savedTaskId ?? deliveries.finalId(task) };
      },
    },
    {
      method: 'POST',
      path: '/api/user/tasks/{id}/local-receipt',
      access: 'account',
      async answer(call) {
        const task = own(call, call.params.id!);
        const savedTaskId = deliveries.finalId(task);
        const { made } = await videoOf(cloud, call, savedTaskId, 'user');
        // The receipt has to describe the final video. Once an upscale has succeeded, the id, size
        // and hash of the original no longer pass.
        if (call.body.savedTaskId !== savedTaskId || call.body.bytes !== made.size || call.body.sha256 !== made.sha256)
          throw new Refusal(409, '本地文件与云端结果不一致', { code: 'receipt_mismatch' });
        if (call.scenario('receipt', { task: task.id })) return { poolAcknowledged: false, savedTaskId, cloudCopyRemoved: false };
        return { poolAcknowledged: true, savedTaskId, cloudCopyRemoved: false };
      },
    },
    {
      method: 'GET',
      path: '/api/derodo-download',
      access: 'account',
      answer: call => relay(cloud, call),
    },
  ];
};

/** Reads an address of another host for the page. The simulation knows its own hosts only. */
async function relay(cloud: Cloud, call: Call): Promise<Response> {
  const address = call.query.get('url') ?? '';
  const url = URL.canParse(address) ? new URL(address) : undefined;
  // The last condition keeps the relay from being asked to fetch itself, which would never end.
  if (!url || !Object.values(cloud.hosts).includes(url.origin) || url.pathname === call.url.pathname)
    throw new Refusal(404, '素材地址不存在', { code: 'source_not_found' });
  const headers = new Headers();
  for (const name of ['cookie', 'range', 'if-range', 'if-none-match']) {
    const value = call.request.headers.get(name);
    if (value !== null) headers.set(name, value);
  }
  const reply = await cloud.fetch(new Request(url, { method: call.request.method, headers }));
  const kind = call.query.get('media') ?? 'video';
  // Only successful replies are checked, so a 304 or an error passes through with its own status
  // and type.
  if (reply.ok && !reply.headers.get('content-type')?.startsWith(`${kind}/`)) {
    await reply.body?.cancel();
    throw new Refusal(415, '素材类型不符', { code: 'source_type_mismatch' });
  }
  const result = new Headers(reply.headers);
  const place = call.query.get('inline') === '1' ? 'inline' : 'attachment';
  // An empty `filename` falls back to the last part of the path, and a path that ends in a slash
  // to the kind.
  const name = call.query.get('filename') || url.pathname.split('/').at(-1) || kind;
  result.set('Content-Disposition', `${place}; filename*=UTF-8''${encodeURIComponent(name)}`);
  return new Response(reply.body, { status: reply.status, headers: result });
}
