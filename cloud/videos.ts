/*
 * Takes a video order from the request to the finished file: it checks the order against the
 * catalog, prices it, has it accepted and charged, and then shows the task in replies and lists.
 * The routes share the tasks and submissions kept by `cloud.tasks`. A submission is looked up by
 * its idempotency key before the order is read, and acceptance or refusal is stored under that
 * key, so a repeat gets the first outcome. Everything shown later is computed from the task record
 * and the clock.
 */
import { money } from '../app/rules/prices.ts';
import type { Account } from './accounts.ts';
import type { Model, Tier } from './catalog.ts';
import { type Call, isJson, type Json, json, listOf, Refusal, type Route, text } from './http.ts';
import type { Cloud } from './index.ts';
import { serveFile } from './media.ts';
import { day, fingerprint, type Reference, type VideoTask } from './tasks.ts';

/**
 * Goes into refusals made before a task exists, to tell the client that no video was submitted.
 */
const nothingSent = { video_submitted: false, pre_submit_validation: true };

/**
 * The result of `readOrder`: the model and tier are catalog entries, and the other choices have
 * been checked against that model.
 */
interface Order {
  model: Model;
  tier: Tier;
  prompt: string;
  ratio: string;
  duration: number;
  references: Reference[];
  submitted?: string[];
}

/** What a request asks for, checked against the catalog before anything is paid. */
function readOrder(cloud: Cloud, body: Json): Order {
  // Builds the refusal but doesn't throw it, so that each check shows its own `throw` and the type
  // checker knows that the code after it has a value.
  const refuse = (error: string, code: string, more: Json = {}) => new Refusal(400, error, { code, ...nothingSent, ...more });
  // The id may come under three names. The next name is tried only if the one before is null or
  // absent, not if it is an empty string.
  const id = text(body.model ?? body.model_id ?? body.modelId, 200);
  const model = cloud.catalog.usable(id);
  if (!model)
    throw refuse(id ? '所选模型不可用，请刷新模型列表后重试' : '请选择视频模型', id ? 'unknown_model' : 'model_required');

  const input = isJson(body.input) ? body.input : {};
  // Without a `parameters` object, resolution, ratio and duration are read from the body itself.
  const parameters = isJson(body.parameters) ? body.parameters : body;
  const prompt = text(input.prompt ?? body.prompt, 100_000);
  if (!prompt) throw refuse('请输入提示词', 'prompt_required');
  const wanted = text(parameters.resolution, 32).toLowerCase();
  // The comparison ignores case, so "720P" finds "720p". No resolution means the model's first
  // tier, but an unknown one is refused and not replaced, since the tier decides the price.
  const tier =
    model.resolutions.find(one => one.resolution.toLowerCase() === wanted) ?? (wanted ? undefined : model.resolutions[0]);
  if (!tier) throw refuse('当前模型不支持所选分辨率', 'invalid_resolution');
  // Duration has no default. If it is missing, Number gives NaN, which isn't among the model's
  // durations, so the order is refused.
  const duration = Number(parameters.duration);
  if (!model.durations.includes(duration)) throw refuse('当前模型不支持所选时长', 'invalid_duration');
  // A missing ratio becomes the model's first one. The result is checked like a ratio that the
  // user chose.
  const ratio = text(parameters.ratio, 32) || model.allowedRatios[0] || '16:9';
  if (!model.allowedRatios.includes(ratio)) throw refuse('当前模型不支持所选画面比例', 'invalid_ratio');

  // Entries that aren't objects are dropped here, so later positions and counts refer to the
  // remaining ones.
  const references = listOf(input.media)
    .filter(isJson)
    .map(item => ({ type: text(item.type, 40), url: text(item.url, 4000), name: text(item.name, 160) }));
  // The reported index starts at 1: a bad address in the second reference gives `reference_index:
  // 2`.
  references.forEach((reference, index) => {
    if (!/^https?:\/\//i.test(reference.url))
      throw refuse('参考素材地址无效', 'invalid_reference_media', { reference_index: index + 1 });
  });
  const count = (...types: string[]) => references.filter(reference => types.includes(reference.type)).length;
  // First and last frames count as pictures too. Two reference pictures and a first frame make
  // three against `maxImages`.
  const limits = [
    [count('reference_image', 'first_frame', 'last_frame'), model.maxImages, '图片'],
    [count('reference_voice'), model.maxAudios, '音频'],
    [count('reference_video'), model.maxVideos, '视频'],
  ] as const;
  // A limit of null means no limit, while 0 means that the model takes no such reference. The two
  // zero cases differ in the message only, not in the code.
  for (const [number, max, kind] of limits)
    if (max !== null && number > max)
      throw refuse(max ? `当前模型最多支持 ${max} 个参考${kind}` : `当前模型不支持参考${kind}`, 'too_many_references');
  if (model.requiresMedia && !references.length) throw refuse('当前模型需要至少一个参考素材', 'reference_required');

  // These addresses are kept apart from `references`, which stay as the user gave them. With none,
  // `submitted` is left out altogether, so an absent field differs from a list.
  const processing = isJson(body.localReferenceProcessing) ? listOf(body.localReferenceProcessing.references).filter(isJson) : [];
  const submitted = processing.map(item => text(item.url, 4000));
  return { model, tier, prompt, ratio, duration, references, ...(submitted.length ? { submitted } : {}) };
}

/**
 * A model billed per second multiplies its price by the duration: 0.5 for 6 seconds costs 3. With
 * any other billing mode the price holds for the whole video. `money` is applied to the product,
 * not to the price per second.
 */
export const videoPrice = (cloud: Cloud, account: Account, order: Pick<Order, 'model' | 'tier' | 'duration'>, api = false) =>
  money(
    cloud.catalog.price(account, order.model, order.tier, api) * (order.model.billingMode === 'per_second' ? order.duration : 1),
  );

/** The state of a task as its own address tells it. */
export function taskReply(cloud: Cloud, task: VideoTask, o: { first?: boolean } = {}): Json {
  // The clock alone can move a task to another stage, so ask once and build the whole reply on
  // that answer.
  const stage = cloud.tasks.stageOf(task);
  // The prefix of the request key tells which client created the task, and so which form of the
  // `file` stage it gets.
  const canvas = task.key.startsWith('canvas:');
  const base = { task_id: task.id, billing: billingOf(cloud, task) };
  // Seconds to wait, rounded up, from 1 to 120: 1500 ms left gives 2, and ten minutes give 120. An
  // end that has just passed gives 1, not 0 or less.
  const left = Math.min(120, Math.max(1, Math.ceil((task.endsAt - cloud.clock.now()) / 1000)));
  const running = { ...base, status: 'PROCESSING', progress: progressOf(cloud, task), message: messages[stage] ?? '' };
  switch (stage) {
    case 'reconciling':
      return { ...running, processing_stage: 'submission_pending', reconciliation_required: true, local_task_id: task.id };
    case 'queued':
    case 'generating':
      return { ...running, processing_stage: stage };
    case 'file':
      // The reply to a submission doesn't mention a pending file. At the demo pace, queue and
      // generation take 0 ms, so the task is at this stage already when the reply leaves after 300
      // ms. It is reported as `generating` instead.
      if (o.first) return { ...running, processing_stage: 'generating' };
      // The two readers of this answer keep their pace by different fields; each would wait longest without its own.
      return canvas
        ? { ...running, processing_stage: 'generating', retry_after: left }
        : { ...running, processing_stage: '', result_pending: true, code: 'video_result_pending', retry_after: left };
    // Once archived, a failure is told in the form of a history entry, with a lower-case status
    // and the state of the charge.
    case 'failed':
      return cloud.tasks.archived(task)
        ? { ...base, status: 'failed', history_archived: true, chargeStatus: base.billing.status, error: task.failure }
        : { ...base, status: 'FAILED', error: task.failure, ...(task.submittedNothing ? { video_submitted: false } : {}) };
    // The result has addresses only until it is archived. After that the reply confirms the
    // success and marks the media as expired.
    case 'succeeded':
      return cloud.tasks.archived(task)
        ? { ...base, status: 'succeeded', history_archived: true, media_expired: true, success_receipt: true }
        : {
            ...base,
            status: 'SUCCEEDED',
            processing_stage: '',
            message: '',
            progress: 100,
            ...(task.noAddress ? {} : { video_url: videoAddress(cloud, task), cover_url: coverAddress(cloud, task) }),
          };
  }
}

/**
 * Has no entry for `succeeded` and `failed`. Readers of this table must supply an empty string for
 * them.
 */
const messages: Record<string, string> = {
  reconciling: '任务正在确认中，请稍候。',
  queued: '任务已受理，正在排队等待生成。',
  generating: '任务已受理，正在生成视频。',
  file: '视频已生成，正在准备文件。',
};

export const videoAddress = (cloud: Cloud, task: VideoTask) => `${cloud.hosts.cloud}/api/user/tasks/${task.id}/content`;
/** A cover is read like an upload; its name is the task's own. */
export const coverAddress = (cloud: Cloud, task: VideoTask) =>
  `${cloud.hosts.cloud}/api/uploaded-image/uploads/${task.id.slice('task-'.length)}.jpg`;

/**
 * Share of the total time that has passed, as a whole number. With 5000 ms in all, 1999 ms give
 * 39. It stops at 99 until the stage changes, so a client can't take a running task for a finished
 * one.
 */
function progressOf(cloud: Cloud, task: VideoTask): number {
  const whole = task.endsAt - task.createdAt;
  // A total of 0 ms, as at the instant pace, can't be divided by.
  return whole <= 0 ? 99 : Math.min(99, Math.floor(((cloud.clock.now() - task.createdAt) / whole) * 100));
}

/**
 * Derived from the task and never stored. `refundedAt` is compared with undefined, so a refund
 * counts even at time 0. A task of 8 shows actual 8 before its refund and 0 after it, and
 * `expected` stays 8 in both cases.
 */
export function billingOf(cloud: Cloud, task: VideoTask) {
  const refunded = task.refundedAt === undefined ? 0 : task.amount;
  // Administrators pay nothing, so this takes precedence over any refund.
  const free = cloud.accounts.accounts.get(task.username)?.role === 'admin';
  const status = free ? 'free' : task.refundedAt !== undefined ? (task.amount ? 'refunded' : 'not_charged') : 'charged';
  return { expected: task.amount, actual: money(task.amount - refunded), refunded, status };
}

/**
 * Uses the same stage and billing as the reply at the task's address, but under the names that the
 * list uses, such as `videoUrl` for `video_url`.
 */
export function historyRow(cloud: Cloud, task: VideoTask): Json {
  const stage = cloud.tasks.stageOf(task);
  const done = stage === 'succeeded';
  // Only these two stages show their own name as the status. The others are `processing`, apart
  // from a submission that still has to be reconciled.
  const ended = done || stage === 'failed';
  const billing = billingOf(cloud, task);
  const time = (ms: number) => new Date(ms).toISOString();
  return {
    taskId: task.id,
    clientRequestKey: task.key,
    status: stage === 'reconciling' ? 'reconciliation_required' : ended ? stage : 'processing',
    ...(stage === 'file' ? { result_pending: true } : {}),
    processing_stage: stage === 'queued' || stage === 'generating' ? stage : '',
    message: messages[stage] ?? '',
    ...(stage === 'failed' ? { error: task.failure } : {}),
    ...(done && !task.noAddress ? { videoUrl: videoAddress(cloud, task), coverUrl: coverAddress(cloud, task) } : {}),
    projectId: task.projectId,
    versionGroupId: task.versionGroupId,
    sourceTaskId: task.sourceTaskId,
    taskNo: task.taskNo,
    prompt: task.prompt,
    references: task.references,
    referencesRecorded: true,
    modelId: task.modelId,
    modelName: task.modelName,
    resolution: task.resolution,
    ratio: task.ratio,
    duration: task.duration,
    source: task.source,
    amount: task.amount,
    billing,
    chargeStatus: billing.status,
    createdAt: time(task.createdAt),
    ...(ended ? { completedAt: time(task.endsAt), expiresAt: time(task.endsAt + day) } : {}),
  };
}

export const videoRoutes = (cloud: Cloud): Route[] => {
  const { tasks } = cloud;

  /** The caller's own task. Somebody else's is unknown, not forbidden: its id proves nothing. */
  const own = (call: Call, id = call.params.id!): VideoTask => {
    // Both cases share one reply, so callers must not tell them apart in the message or code
    // either.
    const task = tasks.tasks.get(id);
    if (!task || task.username !== call.account.username) throw new Refusal(404, '任务不存在', { code: 'task_not_found' });
    return task;
  };

  // The order of steps matters: first the key, then its known outcome, then the order with its
  // charge, and the wait only at the end. A client that loses the connection during the wait can
  // repeat the key and gets its task.
  const submit = async (call: Call): Promise<Response> => {
    const key = call.request.headers.get('idempotency-key')?.trim() ?? '';
    if (!key) throw new Refusal(400, '缺少请求编号', { code: 'idempotency_key_required', ...nothingSent });
    const { account } = call;

    const known = tasks.submission(account.username, key);
    // An existing task is answered with its present state, not with a copy of the first reply. If
    // it has finished in the meantime, the repeat gets the video's address at once.
    if (known?.taskId) {
      const task = tasks.tasks.get(known.taskId)!;
      if (task.deletedAt) throw new Refusal(410, '任务已被删除', { code: 'task_deleted', video_submitted: false });
      call.log.replayOf = task.id;
      return json({ ok: true, ...taskReply(cloud, task) });
    }
    // Closing a key is a promise that it buys nothing, so a submission that arrives afterwards is
    // turned away here.
    if (known?.closed)
      throw new Refusal(409, '本次提交已关闭，视频未提交', { code: 'submission_closed', video_submitted: false });
    // Repeat the stored status, text and fields without checking the order again. It might pass
    // now, for instance if the catalog has changed.
    if (known?.refused) {
      call.log.replayOf = key;
      throw new Refusal(known.refused.status, known.refused.error, known.refused.fields);
    }

    const full = call.scenario('video.capacity', { key });
    // Nothing is kept under the key here, unlike with a refused order below. The client can repeat
    // the same key once there is room.
    if (full)
      throw new Refusal(Number(full.options.status ?? 503), '当前提交较多，正在排队', {
        code: full.options.code ?? 'submission_capacity',
        video_submitted: false,
        ...(full.options.retryAfter ? { retry_after: full.options.retryAfter } : {}),
      });

    let task: VideoTask;
    try {
      // Throws before `accept` if anything is wrong with the order, so an invalid order is never
      // charged.
      const order = readOrder(cloud, call.body);
      task = tasks.accept(account, {
        key,
        source: 'web',
        modelId: order.model.id,
        modelName: order.model.name,
        prompt: order.prompt,
        resolution: order.tier.resolution,
        ratio: order.ratio,
        duration: order.duration,
        references: order.references,
        ...(order.submitted ? { submitted: order.submitted } : {}),
        projectId: text(call.body.projectId, 200),
        versionGroupId: text(call.body.versionGroupId, 200),
        sourceTaskId: text(call.body.sourceTaskId, 200),
        taskNo: text(call.body.taskNo, 40),
        amount: videoPrice(cloud, account, order),
      });
    } catch (error) {
      // Only a Refusal is an answer that a repeat should get again. Unexpected errors are passed
      // on and don't use up the key.
      if (!(error instanceof Refusal)) throw error;
      // The error's own fields come last and so override the defaults.
      const fields = { ...nothingSent, ...error.fields };
      // A refusal is as final as an acceptance: a copy of this request that arrives late must not be paid for.
      tasks.keep(account.username, key, { refused: { status: error.status, error: error.message, fields } });
      call.log.refused = key;
      throw new Refusal(error.status, error.message, fields);
    }
    call.log.created = task.id;
    cloud.prepareVideo(task);
    await cloud.clock.sleep(tasks.times.reply);
    // Read the record again, as it may have changed during the wait. If it is gone, the one from
    // `accept` serves.
    return json({ ok: true, ...taskReply(cloud, tasks.tasks.get(task.id) ?? task, { first: true }) });
  };

  const read = (call: Call) => {
    const task = own(call);
    // The owner is told that the task was deleted, while an unknown id gets 404.
    if (task.deletedAt) throw new Refusal(410, '任务已被删除', { code: 'task_deleted' });
    return taskReply(cloud, task);
  };

  // Reports what became of a key. It serves both the lookup and the close, so a client can read
  // the two answers in the same way.
  const state = (account: Account, key: string): Json => {
    const known = tasks.submission(account.username, key);
    if (!known) return { state: 'not_found' };
    if (known.closed) return { state: 'not_submitted', message: '本次提交已关闭，视频未提交' };
    if (known.refused) return { state: 'not_submitted', message: known.refused.error };
    // With closed and refused ruled out, the submission has a `taskId`. Its task was stored in the
    // same step, and a deletion only marks it.
    const task = tasks.tasks.get(known.taskId!)!;
    return task.deletedAt ? { state: 'deleted', message: '任务已被删除' } : { state: 'found', taskId: task.id };
  };

  return [
    { method: 'POST', path: '/api/derodo/v1/videos', access: 'account', answer: submit },
    { method: 'GET', path: '/api/derodo/v1/videos/{id}', access: 'account', answer: read },
    {
      method: 'GET',
      path: '/api/user/tasks/{id}/content',
      access: 'account',
      async answer(call) {
        // Check the owner before asking for the file, so that a foreign id fails without any work
        // on a video.
        const task = own(call);
        // The file is named after the task. It is sent as an attachment only with `download=1`, so
        // that the same address can also play in a page.
        return serveFile(call.request, await cloud.videoFile(task), {
          name: `${task.id}.mp4`,
          attachment: call.query.get('download') === '1',
        });
      },
    },
    {
      method: 'GET',
      path: '/api/user/tasks',
      access: 'account',
      answer(call) {
        // Zero and text count as no limit given and become 50. A negative number becomes 1, and
        // anything above 100 becomes 100.
        const limit = Math.min(100, Math.max(1, Number(call.query.get('limit')) || 50));
        const source = call.query.get('source');
        // Newest first, with the higher number first among tasks of the same millisecond. This
        // fixed order is what the cursor relies on.
        const rows = tasks
          .of(call.account.username)
          .filter(task => !task.deletedAt && (!source || task.source === source))
          .sort((a, b) => b.createdAt - a.createdAt || b.number - a.number);
        // The cursor names the last task shown: new tasks come before it and move nothing.
        const [at = 0, number = 0] = (call.query.get('cursor') ?? '').split('-').map(Number);
        // The cursor's time and number are compared, not looked up, so paging goes on even if the
        // task it came from has been deleted. After "1700-12", a task of time 1700 with number 11
        // is next, while number 12 isn't shown again.
        const rest = at ? rows.filter(task => task.createdAt < at || (task.createdAt === at && task.number < number)) : rows;
        const page = rest.slice(0, limit);
        const last = page.at(-1);
        const hasMore = rest.length > page.length;
        // `total` counts all matching tasks, not just those after the cursor. An empty
        // `nextCursor` marks the last page.
        return {
          tasks: page.map(task => historyRow(cloud, task)),
          nextCursor: hasMore && last ? `${last.createdAt}-${last.number}` : '',
          hasMore,
          total: rows.length,
        };
      },
    },
    {
      method: 'DELETE',
      path: '/api/user/tasks',
      access: 'account',
      answer(call) {
        const ids = listOf(call.body.taskIds).map(String);
        const keys = listOf(call.body.requestKeys).map(String);
        const now = cloud.clock.now();
        // All marks are set in one step and with one time. Tasks deleted before keep their earlier
        // time.
        cloud.state.together(() => {
          for (const task of tasks.of(call.account.username))
            if (!task.deletedAt && (call.body.all === true || ids.includes(task.id) || keys.includes(task.key)))
              tasks.change(task, { deletedAt: now });
        });
        // Returns the ids and keys as they were asked for, including those that matched no task.
        // With `all`, the lists may be empty although tasks were deleted.
        return { taskIds: ids, requestKeys: keys };
      },
    },
    {
      method: 'GET',
      path: '/api/user/video-submission',
      access: 'account',
      answer: call => state(call.account, call.query.get('key') ?? ''),
    },
    {
      method: 'POST',
      path: '/api/user/video-submission/close',
      access: 'account',
      answer(call) {
        const key = text(call.body.key, 500);
        if (!key) throw new Refusal(400, '缺少请求编号', { code: 'idempotency_key_required' });
        // A key that already has an outcome keeps it. Overwriting it would cut the link from the
        // key to a task that has been paid for.
        if (!tasks.submission(call.account.username, key)) tasks.keep(call.account.username, key, { closed: true });
        // The answer therefore tells who came first: `not_submitted` if the key is now closed, or
        // `found` if a task exists after all.
        return state(call.account, key);
      },
    },
  ];
};

/**
 * Lets other modules import `fingerprint` from here as well.
 */
export { fingerprint };
