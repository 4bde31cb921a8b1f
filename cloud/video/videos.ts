/*
 * Answers the user's requests about videos: submit, read, list, delete, look up a submission and
 * close its key. An idempotency key leads to one stored outcome, which is a task, a refusal, a
 * closed key or a deleted one, and the handlers consult it before they create anything. A new
 * submission goes from the order to `accept`, which charges and stores it, and later reads compute
 * their reply from that record. Scenarios step in at fixed points, and their place before or after
 * the stored outcome decides whether a key can be used again.
 */
import { HEADER_NAMES } from '../../app/rules/cloud-paths.ts';
import type { Account } from '../account/accounts.ts';
import { applyFaults } from './faults.ts';
import { type Call, isJson, type Json, json, listOf, Refusal, type Route, text } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import { fingerprint, NOTHING_SENT, readOrder, videoPrice } from './orders.ts';
import type { NewTask, Submission, VideoTask } from './tasks.ts';
import { historyRow, MESSAGES, taskReply } from './video-views.ts';

/** The caller's own task. For another account's task the reply is "unknown", not "forbidden", so that it reveals nothing. */
export function ownTask(cloud: Cloud, call: Call, id: string): VideoTask {
  // Check the owner before applying faults, so that a request for another account's task can't
  // affect it.
  const task = cloud.tasks.tasks.get(id);
  if (!task || task.username !== call.account.username) throw new Refusal(404, '任务不存在', { code: 'task_not_found' });
  return applyFaults(cloud, call, task);
}

const gone = () => new Refusal(410, '任务已被删除', { code: 'task_deleted', video_submitted: false });

/** What the active scenarios change in a new task before it is created. */
export const scenarioChanges = ({ clock }: Cloud, call: Call, key: string): { part: Partial<NewTask>; nameless: boolean } => {
  const now = clock.now();
  const part: Partial<NewTask> = {};
  const fail = call.scenario('video.fail', { key });
  if (fail) {
    part.failure = text(fail.options.error) || '视频生成失败，请调整提示词或参考素材后重试';
    // This replaces the end that `accept` would compute. The price is charged all the same, and
    // the next `settle` refunds it.
    if (fail.options.atOnce) part.endsAt = now;
  }
  const open = call.scenario('video.reconcile', { key });
  if (open) {
    // The stage stays `reconciling` until this time, whatever the other times of the task say.
    // Without `ms` it lasts 8 seconds.
    part.reconciledAt = now + Number(open.options.ms ?? 8000);
    if (open.options.fails) {
      part.failure = '提交未被受理，已退回扣款';
      part.submittedNothing = true;
      // Ending at the same moment lets the task go straight from `reconciling` to `failed`. These
      // values also override those of `video.fail` if both scenarios are active.
      part.endsAt = part.reconciledAt;
    }
  }
  // The task exists even if it is nameless. Only the reply to the submission leaves out the id, so
  // the client has to find the task by its key.
  return { part, nameless: open?.options.noId === true || call.scenario('video.no-id', { key }) !== undefined };
};

export const videoRoutes = (cloud: Cloud): Route[] => {
  const { tasks, clock } = cloud;

  /** The reply to a repeated key: the outcome of the first request, never a second task. */
  const again = (call: Call, known: Submission): Response => {
    call.log.replayOf = known.taskId ?? 'refused';
    // Rule out the outcomes without a task first. What remains has a `taskId`, which the lookup
    // below relies on.
    if (known.deleted) throw gone();
    if (known.closed) throw new Refusal(409, '本次提交已关闭，视频未提交', { code: 'submission_closed', video_submitted: false });
    if (known.refused) throw new Refusal(known.refused.status, known.refused.error, known.refused.fields);
    const task = tasks.tasks.get(known.taskId!)!;
    if (task.deletedAt) throw gone();
    // A different body under a used key is only noted in the log. The caller still gets the first
    // task.
    call.log.changedBody = fingerprint(call.body) !== task.fingerprint;
    // A replay leaves out the addresses even if the video is finished. They come from the task's
    // own address.
    const { video_url, cover_url, ...reply } = taskReply(cloud, task);
    return json({ ok: true, ...reply }, reply.reconciliation_required ? 202 : 200);
  };

  const submit = async (call: Call): Promise<Response> => {
    const { account } = call;
    const key = call.request.headers.get('idempotency-key')?.trim() ?? '';
    if (!key) throw new Refusal(400, '缺少请求编号', { code: 'idempotency_key_required', ...NOTHING_SENT });
    // This comes before the scenarios and the order, so a repeated request can neither be charged
    // again nor be refused for a new reason.
    const known = tasks.submission(account.username, key);
    if (known) return again(call, known);

    // Thrown before anything is stored under the key, so the same key can be sent again and may
    // then succeed.
    const full = call.scenario('video.capacity', { key });
    if (full)
      throw new Refusal(Number(full.options.status ?? 503), '当前提交较多，正在排队', {
        code: full.options.code ?? 'submission_capacity',
        video_submitted: false,
        ...(full.options.retryAfter ? { retry_after: full.options.retryAfter } : {}),
      });
    // With `created: false` the request ends here without a task. Otherwise it runs on and gets
    // its 503 only after the task has been created and charged.
    const lost = call.scenario('video.uncertain', { key });
    if (lost?.options.created === false) throw new Refusal(503, '服务暂时不可用');

    let task: VideoTask;
    const { part, nameless } = scenarioChanges(cloud, call, key);
    try {
      // Reading the order and accepting it share one `try`, so a Refusal from either is stored
      // under the key. The scenario's `part` is spread last and wins over the values of the order.
      const order = readOrder(cloud, call.body);
      task = tasks.accept(account, {
        key,
        source: 'web',
        desktop: call.request.headers.has(HEADER_NAMES.client),
        modelId: order.model.id,
        modelName: order.model.name,
        providerId: order.model.apiConfigId,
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
        upscaleTo: order.model.upscale,
        fingerprint: fingerprint(call.body),
        ...part,
      });
    } catch (error) {
      // Other errors aren't an answer to the order, so no refusal is stored for them.
      if (!(error instanceof Refusal)) throw error;
      const fields = { ...NOTHING_SENT, ...error.fields };
      // Store the refusal under the key: a copy of this request that arrives late must not be charged.
      tasks.keep(account.username, key, { refused: { status: error.status, error: error.message, fields } });
      call.log.refused = key;
      throw new Refusal(error.status, error.message, fields);
    }
    call.log.created = task.id;
    task = applyFaults(cloud, call, task);
    // Started without waiting, so the reply doesn't depend on how long the file takes.
    cloud.prepareVideo(task);
    await clock.sleep(tasks.times.reply);
    if (lost) throw new Refusal(503, '服务暂时不可用');
    const named = nameless ? {} : { task_id: task.id };
    // This must come before the check of `part.endsAt`: a reconciling task that will fail has both
    // times, and its failure must not show yet.
    if (task.reconciledAt) {
      const id = nameless ? {} : { local_task_id: task.id };
      return json({ ok: true, status: 'PROCESSING', reconciliation_required: true, ...id, message: MESSAGES.reconciling }, 202);
    }
    // Only `atOnce` gets here with an end set by a scenario.
    if (part.endsAt) return json({ ok: true, ...named, status: 'FAILED', error: task.failure });
    // The staged pace queues for 2000 ms and reports `queued`. The other paces have no queue and
    // report `generating`.
    const stage = tasks.times.queued ? 'queued' : 'generating';
    return json({ ok: true, ...named, status: 'PROCESSING', processing_stage: stage, message: MESSAGES[stage] });
  };

  // Tells the outcome of a key without throwing, in the same order of cases as a replay. Closed
  // and refused keys are both `not_submitted`.
  const lookUp = (account: Account, key: string): Json => {
    const known = tasks.submission(account.username, key);
    if (!known) return { state: 'not_found' };
    if (known.deleted) return { state: 'deleted', message: '任务已被删除' };
    if (known.closed) return { state: 'not_submitted', message: '本次提交已关闭，视频未提交' };
    if (known.refused) return { state: 'not_submitted', message: known.refused.error };
    const task = tasks.tasks.get(known.taskId!)!;
    return task.deletedAt ? { state: 'deleted', message: '任务已被删除' } : { state: 'found', taskId: task.id };
  };

  return [
    { method: 'POST', path: '/api/derodo/v1/videos', access: 'account', answer: submit },
    {
      method: 'POST',
      path: '/api/derodo/v1/chat/completions',
      access: 'account',
      // One address serves two purposes. A body with both `duration` and `ratio` is a video order,
      // and any other gets a chat answer made of the first three sentences of its prompt.
      answer(call) {
        // Only the first message counts, and entries that aren't objects are skipped.
        const parts = listOf(listOf(call.body.messages).filter(isJson)[0]?.content).filter(isJson);
        const prompt = parts
          .map(part => text(part.text, 100_000))
          .join('\n')
          .trim();
        if (call.body.duration === undefined || call.body.ratio === undefined)
          return {
            choices: [
              {
                message: {
                  role: 'assistant',
                  content: prompt
                    .split(/(?<=[。！？\n])/)
                    .slice(0, 3)
                    .join(''),
                },
              },
            ],
          };
        const media = parts
          .filter(part => isJson(part.image_url))
          .map(part => ({ type: 'reference_image', url: (part.image_url as Json).url }));
        const { resolution, ratio, duration } = call.body;
        // Bring the chat form into the shape of a normal order. `submit` then applies the same
        // key, checks and price, and takes the fingerprint of this new body.
        return submit({ ...call, body: { ...call.body, input: { prompt, media }, parameters: { resolution, ratio, duration } } });
      },
    },
    {
      method: 'GET',
      path: '/api/derodo/v1/videos/{id}',
      access: 'account',
      answer(call) {
        const task = ownTask(cloud, call, call.params.id!);
        if (task.deletedAt) throw gone();
        return taskReply(cloud, task);
      },
    },
    {
      method: 'GET',
      path: '/api/user/tasks',
      access: 'account',
      answer(call) {
        // A missing, zero or unreadable limit becomes 50. Others are kept between 1 and 100: -5
        // gives 1, and 500 gives 100.
        const limit = Math.min(100, Math.max(1, Number(call.query.get('limit')) || 50));
        const odd = call.scenario('history.pages')?.options;
        if (odd?.missing) return { nextCursor: '', hasMore: false };
        const source = odd?.mixed ? null : call.query.get('source');
        const rows = tasks
          .of(call.account.username)
          .filter(task => !task.deletedAt && (!source || task.source === source))
          .sort((a, b) => b.createdAt - a.createdAt || b.number - a.number);
        // The cursor identifies the last task shown, so new tasks don't shift the next page.
        const cursor = call.query.get('cursor') ?? '';
        // "1700-12" gives time 1700 and number 12. An empty or unreadable cursor gives 0 or NaN,
        // both of which mean the first page.
        const [at = 0, number = 0] = cursor.split('-').map(Number);
        // The comparison must match the sort order above. The number separates tasks created in
        // the same millisecond, which would otherwise be skipped or repeated.
        const rest = at ? rows.filter(task => task.createdAt < at || (task.createdAt === at && task.number < number)) : rows;
        const page = rest.slice(0, limit);
        const last = page.at(-1);
        const hasMore = rest.length > page.length;
        return {
          tasks: page.map(task => historyRow(cloud, task)),
          nextCursor: odd ? cursor || 'repeated' : hasMore && last ? `${last.createdAt}-${last.number}` : '',
          hasMore: odd ? true : hasMore,
          total: rows.length,
        };
      },
    },
    {
      method: 'DELETE',
      path: '/api/user/tasks',
      access: 'account',
      answer(call) {
        const { username } = call.account;
        const ids = listOf(call.body.taskIds).map(String);
        const keys = listOf(call.body.requestKeys).map(String);
        const deletedAt = clock.now();
        const mine = tasks.of(username).filter(task => !task.deletedAt);
        // Deleting the tasks and blocking the unused keys is one step.
        cloud.state.together(() => {
          for (const task of mine)
            if (call.body.all === true || ids.includes(task.id) || keys.includes(task.key)) tasks.change(task, { deletedAt });
          // A request with an unused key may still arrive. Store the key as deleted, so that this request buys nothing.
          for (const key of keys) if (!tasks.submission(username, key)?.taskId) tasks.keep(username, key, { deleted: true });
        });
        // Only the reply is shortened. The deletion covers all ids and keys.
        const from = call.scenario('history.echo') ? 1 : 0;
        return { taskIds: ids.slice(from), requestKeys: keys.slice(from) };
      },
    },
    {
      method: 'GET',
      path: '/api/user/video-submission',
      access: 'account',
      answer(call) {
        const odd = call.scenario('video.lookup')?.options;
        if (odd && !odd.state) throw new Refusal(404, '接口不存在', { code: 'not_found' });
        return odd ? { state: odd.state, message: odd.message ?? '' } : lookUp(call.account, call.query.get('key') ?? '');
      },
    },
    {
      method: 'POST',
      path: '/api/user/video-submission/close',
      access: 'account',
      answer(call) {
        const key = text(call.body.key, 500);
        if (!key) throw new Refusal(400, '缺少请求编号', { code: 'idempotency_key_required' });
        // Only an unused key can be closed. If the submission got there first, its outcome stays,
        // and the reply below reports `found` with the task's id.
        if (!tasks.submission(call.account.username, key)) tasks.keep(call.account.username, key, { closed: true });
        return lookUp(call.account, key);
      },
    },
  ];
};
