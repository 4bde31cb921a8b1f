// The administrator's lists of all users' video tasks, image tasks and upscales.
import { money } from '../../app/rules/prices.ts';
import { type Call, type Json, Refusal, type Route } from '../core/http.ts';
import { type ImageJob, imageExpiryOf } from '../image/images.ts';
import type { Cloud } from '../index.ts';
import { serveFile } from '../media/media.ts';
import { DAY, expiryOf, type Stage, type VideoTask } from '../video/tasks.ts';
import { billingOf } from '../video/video-views.ts';
import { iso, namesOf, pageOf, searchOf } from './common.ts';

/** An upscale that a user once ordered for a finished video. Such upscales are no longer sold, but their records stay. */
interface OptionalUpscale {
  /**
   * The id of the upscale itself; the video it was made from is `sourceTaskId`.
   */
  taskId: string;
  username: string;
  sourceTaskId: string;
  sourceName: string;
  resolution: string;
  billedSeconds: number;
  unitPrice: number;
  createdAt: number;
}

/**
 * This text is more than a message. `terminate` writes it at the start of a task's failure and
 * later recognizes its own work by it, so after a change of wording, tasks terminated earlier
 * would be refused as already ended.
 */
const TERMINATED = '管理员手动终止：';
/**
 * Folds six stages into the four statuses that the list shows and filters by. In stage `file` a
 * task still counts as processing, and `row` adds `result_pending` to tell it apart. The `Record`
 * type makes the compiler demand an entry for a new stage.
 */
const STATUSES: Record<Stage, string> = {
  reconciling: 'pending',
  queued: 'pending',
  generating: 'processing',
  file: 'processing',
  succeeded: 'succeeded',
  failed: 'failed',
};
const UPSCALE_MODEL = { id: 'video-upscale', name: '视频超分' };

const unknownTask = () => new Refusal(404, '任务不存在', { code: 'task_not_found' });
const isCanvas = (task: VideoTask) => task.key.startsWith('canvas:');
const sourceOf = (task: VideoTask) => (task.desktop ? 'desktop' : task.source);
/**
 * Names the types that are not pictures, so a type unknown here is treated as a picture.
 */
const isPicture = (type: string) => !['reference_video', 'reference_voice'].includes(type);

export const optionalUpscales = (cloud: Cloud) => cloud.state.table<OptionalUpscale>('optional-upscales');

/** What the three lists are filtered and sorted by. */
interface Listed {
  id: string;
  username: string;
  prompt: string;
  status: string;
  source: string;
  model: string;
  createdAt: number;
  /**
   * A function, so that the full row is built just for the entries of the requested page and not
   * for everything that was filtered and sorted.
   */
  row(): Json;
}

function listReply(cloud: Cloud, call: Call, all: Listed[]): Json {
  const found = searchOf(call);
  // A parameter that is missing or empty does not filter. The others must match exactly.
  const [status, source, model] = ['status', 'source', 'model'].map(name => call.query.get(name));
  // `filter` returns a new array, so `reverse` does not disturb the caller's list. The reversal
  // matters for equal times: the sort is stable, so of two entries created in the same millisecond
  // the one listed later comes first.
  const fitting = all
    .filter(one => (!status || one.status === status) && (!source || one.source === source) && (!model || one.model === model))
    .filter(one => found(one.id, one.username, cloud.accounts.accounts.get(one.username)?.loginName, one.prompt, one.model))
    .reverse()
    .sort((a, b) => b.createdAt - a.createdAt);
  // A missing limit, 0 and text such as "abc" all lead to 20, because `||` replaces 0 and NaN.
  // Other values are brought into the range: 500 becomes 100 and -5 becomes 1.
  const { rows, ...paging } = pageOf(call, fitting, Math.min(100, Math.max(1, Number(call.query.get('limit')) || 20)));
  return { tasks: rows.map(one => one.row()), ...paging };
}

function videoRoutes(cloud: Cloud): Route[] {
  const { tasks, deliveries, uploads } = cloud;
  const contentAddress = (id: string) => `/api/admin/tasks/${id}/content`;

  // A deleted task still has its record but is marked `unlisted`, and it is answered here like an
  // unknown one.
  function taskOf(call: Call): VideoTask {
    const task = tasks.tasks.get(call.params.id ?? '');
    if (!task || task.unlisted) throw unknownTask();
    return task;
  }

  function row(task: VideoTask): Json {
    const stage = tasks.stageOf(task);
    const { modelId, modelName, resolution, ratio, duration, prompt, amount } = task;
    // Spreading `false` adds nothing, so the conditional lines contribute their fields just at
    // their own stage. The upstream id is derived from the task's number: number 12 gives
    // `up-77100012`. It stays empty while the task is being reconciled or if nothing was
    // submitted.
    return {
      taskId: task.id,
      ...(isCanvas(task) && { generationKind: 'canvas' }),
      status: STATUSES[stage],
      ...namesOf(cloud, task.username),
      source: sourceOf(task),
      ...{ modelId, modelName, resolution, ratio, duration, prompt, amount },
      chargeStatus: billingOf(cloud, task).status,
      createdAt: iso(task.createdAt),
      upstreamTaskId: stage === 'reconciling' || task.submittedNothing ? '' : `up-${77_100_000 + task.number}`,
      ...(stage === 'reconciling' && { submissionPending: true }),
      ...((stage === 'queued' || stage === 'generating') && { processing_stage: stage }),
      ...(stage === 'file' && { result_pending: true }),
      ...(stage === 'failed' && { error: task.failure }),
      ...(stage === 'succeeded' && {
        videoUrl: contentAddress(task.id),
        coverUrl: `/api/uploaded-image/uploads/${task.id.slice('task-'.length)}.jpg`,
      }),
      ...((stage === 'failed' || stage === 'succeeded') && { completedAt: iso(task.endsAt), expiresAt: iso(expiryOf(task)) }),
    };
  }

  function list(call: Call): Json {
    const kind = call.query.get('kind');
    const listed: Listed[] = [];
    for (const task of tasks.tasks.values()) {
      // With no `kind`, both sorts of task are listed. "canvas" selects the canvas tasks, and any
      // other value selects the rest, because the two booleans must then both be false.
      if (task.unlisted || tasks.archived(task) || (kind && (kind === 'canvas') !== isCanvas(task))) continue;
      const { id, username, prompt, createdAt } = task;
      const status = STATUSES[tasks.stageOf(task)];
      listed.push({ id, username, prompt, createdAt, status, source: sourceOf(task), model: task.modelId, row: () => row(task) });
    }
    return { ...listReply(cloud, call, listed), taskKindsSupported: ['video', 'canvas'] };
  }

  /** The picture that was sent to the model instead of a reference, if the desktop program covered the eyes in it. */
  function processedAddress(task: VideoTask, index: number): string | undefined {
    const reference = task.references[index];
    if (!reference || !isPicture(reference.type)) return undefined;
    // `submitted` is indexed by pictures alone, so the position is the number of pictures before
    // this reference. For a picture, a `reference_video` and another picture, index 2 gives
    // position 1.
    const position = task.references.slice(0, index).filter(one => isPicture(one.type)).length;
    const address = task.submitted?.[position];
    // If the address sent equals the original, the picture was not replaced. Without `submitted`
    // the address is undefined, which also means that there is no processed picture.
    return address === reference.url ? undefined : address;
  }

  function details(call: Call): Json {
    const task = taskOf(call);
    // The word for a picture that was not replaced: if a list of submitted pictures exists, no
    // face was found, otherwise the processing was off.
    const unprocessed = task.submitted ? 'no_face' : 'disabled';
    const references = task.references.map((reference, index) => {
      const url = `/api/admin/tasks/${task.id}/references/${index}`;
      const processing = processedAddress(task, index)
        ? { status: 'processed', url: `${url}/processed` }
        : { status: unprocessed };
      return { index, type: reference.type, label: reference.name, url, processing };
    });
    const anyProcessed = references.some(one => one.processing.status === 'processed');
    // Applies if no reference was replaced. A task without any picture gets 'not_needed', as there
    // was nothing to process.
    const status = task.references.some(one => isPicture(one.type)) ? unprocessed : 'not_needed';
    return {
      task: { ...row(task), submittedAt: iso(task.createdAt) },
      references,
      referencesRecorded: true,
      processing: { status: anyProcessed ? 'processed' : status },
    };
  }

  async function referenceFile(call: Call, processed: boolean): Promise<Response> {
    const task = taskOf(call);
    // An index that is not a number becomes NaN, finds no reference and ends in the 404 below, as
    // does an index past the end.
    const index = Number(call.params.index);
    const address = processed ? processedAddress(task, index) : task.references[index]?.url;
    const file = address ? await uploads.bytesOf(address) : undefined;
    if (!file) throw new Refusal(404, '素材不存在或已过期', { code: 'upload_not_found' });
    // Just images get a preview. For a video or a voice the `thumbnail` parameter has no effect
    // and the file itself is served.
    const small = call.query.get('thumbnail') === '1' && file.type.startsWith('image/');
    return serveFile(call.request, small ? await cloud.media.preview(file) : file, {
      name: `reference-${index + 1}.${file.path.split('.').at(-1)}`,
      attachment: call.query.get('download') === '1',
    });
  }

  function terminate(call: Call): Json {
    const task = taskOf(call);
    const endedBefore = tasks.ended(task);
    // A task that was terminated here before is answered with success again, so repeating the
    // request does no harm. A task that ended in another way is refused.
    if (endedBefore && !task.failure?.startsWith(TERMINATED))
      throw new Refusal(409, '任务已结束，不能再终止', { code: 'task_ended' });
    // Skipped for a task that has already ended, so a repeated request does not fail it a second
    // time.
    if (!endedBefore) tasks.fail(tasks.change(task, { reconciledAt: 0 }), `${TERMINATED}任务已结束，实际扣款已退回。`);
    return { terminated: true, refundedAmount: task.amount };
  }

  function upscaleJob(taskId: string): Json {
    const task = tasks.tasks.get(taskId);
    const status = task && deliveries.upscaleStatus(task);
    // An unknown task gets a 'not_enabled' entry and not an error, so one stale id does not spoil
    // the answer for the others in the same request.
    if (!task?.upscale || !status) return { taskId, status: 'not_enabled', enabled: false };
    const { attempt, resolution, startedAt, endsAt } = task.upscale;
    const job = { taskId, status, enabled: true, attempt, resolution };
    // While the source video is not ready the upscale has not begun, so the reply ends before the
    // upstream id and the time.
    if (status === 'waiting_source') return job;
    const done = status === 'succeeded';
    // Task number 12 in its second attempt gives `hd-12-2`. The end time is reported just for a
    // finished upscale; in the other states `updatedAt` is the start, as the planned end may still
    // lie ahead.
    return {
      ...job,
      upstreamId: `hd-${task.number}-${attempt}`,
      updatedAt: iso(done ? endsAt : startedAt),
      ...(done && { contentUrl: contentAddress(deliveries.finalId(task)) }),
    };
  }

  const base = '/api/admin/tasks';
  return [
    { method: 'GET', path: base, access: 'admin', answer: list },
    { method: 'GET', path: `${base}/{id}/details`, access: 'admin', answer: details },
    { method: 'GET', path: `${base}/{id}/references/{index}`, access: 'admin', answer: call => referenceFile(call, false) },
    {
      method: 'GET',
      path: `${base}/{id}/references/{index}/processed`,
      access: 'admin',
      answer: call => referenceFile(call, true),
    },
    { method: 'POST', path: `${base}/{id}/terminate`, access: 'admin', answer: terminate },
    {
      method: 'DELETE',
      path: `${base}/{id}`,
      access: 'admin',
      answer(call) {
        // The record is marked and not removed. `taskOf` and `list` then pass over it, so deleting
        // the same task again gives a 404.
        tasks.change(taskOf(call), { unlisted: true, deletedAt: cloud.clock.now() });
        return {};
      },
    },
    {
      method: 'GET',
      path: '/api/admin/video-upscales',
      access: 'admin',
      // Empty parts are dropped, so "a,,b" asks for two jobs, and a missing parameter gives an
      // empty list. Ids after the first hundred are ignored without an error.
      answer: call => ({ jobs: (call.query.get('ids') ?? '').split(',').filter(Boolean).slice(0, 100).map(upscaleJob) }),
    },
  ];
}

function imageRoutes(cloud: Cloud): Route[] {
  const { images, clock } = cloud;
  const base = '/api/admin/image-tasks';
  // A function, so the model's name is read from the current offer for each reply.
  const model = () => ({ id: 'image', name: images.offer().model });

  function jobOf(call: Call): ImageJob {
    const job = [...images.jobs.values()].find(one => one.jobId === call.params.id && !one.refused);
    if (!job) throw unknownTask();
    return job;
  }

  const itemsOf = (job: ImageJob) =>
    job.endsAt.map((endsAt, index) => {
      const item = { index, startedAt: iso(job.createdAt) };
      // `endsAt` holds one time for each picture, and the clock alone decides whether a picture is
      // finished. This test comes before the look into `failures`, so a failure is not shown until
      // the picture's time has come.
      if (endsAt > clock.now()) return { ...item, status: 'processing' };
      const error = job.failures.find(failure => failure.index === index)?.error;
      return { ...item, status: error ? 'failed' : 'succeeded', completedAt: iso(endsAt), error };
    });

  function statusOf(job: ImageJob): string {
    // Must come first: a job with one picture still running is processing, whatever `failures`
    // already holds. After that, with a count of 4, no failure means succeeded, four mean failed,
    // and one to three mean partial.
    if (job.endsAt.some(time => time > clock.now())) return 'processing';
    if (!job.failures.length) return 'succeeded';
    return job.failures.length === job.count ? 'failed' : 'partial';
  }

  function row(job: ImageJob): Json {
    const items = itemsOf(job);
    const status = statusOf(job);
    const made = items.filter(item => item.status === 'succeeded');
    // A job that failed completely shows its full original amount with the status 'refunded'.
    // Otherwise the amount is what remains charged: at a price of 2 for 4 pictures with 1
    // refunded, 2 * (4 - 1) = 6. A free job is never marked as refunded.
    const refunded = status === 'failed' && job.price > 0;
    const { prompt, resolution, ratio, count } = job;
    // 'partial' is reported as 'succeeded', and the counts `succeeded` and `failed` show the
    // difference. Pictures that were deleted stay in the count but are missing from `images`.
    return {
      taskId: job.jobId,
      kind: 'image',
      status: status === 'partial' ? 'succeeded' : status,
      ...namesOf(cloud, job.username),
      ...{ source: 'desktop', modelId: model().id, modelName: model().name, prompt, resolution, ratio, count },
      succeeded: made.length,
      failed: items.filter(item => item.status === 'failed').length,
      images: made
        .filter(({ index }) => !job.deleted.includes(index))
        .map(({ index }) => ({ index, url: `${base}/${job.jobId}/images/${index}` })),
      amount: money(job.price * (refunded ? count : count - job.refunded)),
      chargeStatus: refunded ? 'refunded' : 'charged',
      createdAt: iso(job.createdAt),
      expiresAt: iso(imageExpiryOf(job)),
      ...(status !== 'processing' && { completedAt: iso(Math.max(...job.endsAt)), error: job.failures[0]?.error }),
    };
  }

  function list(call: Call): Json {
    const listed = [...images.jobs.values()]
      .filter(job => !job.refused && clock.now() < imageExpiryOf(job))
      .map(job => ({ ...job, id: job.jobId, status: statusOf(job), source: 'desktop', model: 'image', row: () => row(job) }));
    return { ...listReply(cloud, call, listed), models: [model()] };
  }

  async function picture(call: Call): Promise<Response> {
    const job = jobOf(call);
    const index = Number(call.params.index);
    // Served under the same conditions under which the picture is offered: it was made, it is not
    // deleted, and the job has not expired. An index out of range yields undefined and so a 404.
    const kept = itemsOf(job)[index]?.status === 'succeeded' && !job.deleted.includes(index) && clock.now() < imageExpiryOf(job);
    if (!kept) throw new Refusal(404, '图片不存在', { code: 'image_not_found' });
    const options = { name: `${job.jobId}-${index + 1}.png`, attachment: call.query.get('download') === '1' };
    return serveFile(call.request, await images.file(job, index), options);
  }

  const details = (job: ImageJob) => ({ task: { ...row(job), items: itemsOf(job) } });
  return [
    { method: 'GET', path: base, access: 'admin', answer: list },
    { method: 'GET', path: `${base}/{id}/details`, access: 'admin', answer: call => details(jobOf(call)) },
    { method: 'GET', path: `${base}/{id}/images/{index}`, access: 'admin', answer: picture },
  ];
}

function upscaleRoutes(cloud: Cloud): Route[] {
  const base = '/api/admin/optional-upscales';
  // The stored record comes first, so later entries replace its fields; `createdAt`, for example,
  // leaves as text and not as a number. Status, source and attempt are the same for all these
  // upscales. The completion time is not stored, so it is set to 74 seconds after creation. The
  // amount is unit price times seconds: 0.5 for 10 seconds gives 5.
  const row = (upscale: OptionalUpscale): Json => ({
    ...upscale,
    ...namesOf(cloud, upscale.username),
    ...{ kind: 'upscale', status: 'succeeded', upscaleStatus: 'succeeded', source: 'web', prompt: upscale.sourceName },
    ...{ modelId: UPSCALE_MODEL.id, modelName: UPSCALE_MODEL.name, attempt: 1, contentExpired: true, chargeStatus: 'charged' },
    amount: money(upscale.unitPrice * upscale.billedSeconds),
    upstreamTaskId: `hd-${upscale.taskId.slice(-6)}`,
    createdAt: iso(upscale.createdAt),
    completedAt: iso(upscale.createdAt + 74_000),
    expiresAt: iso(upscale.createdAt + DAY),
  });

  function list(call: Call): Json {
    // Gives the records the fields that `listReply` expects. The name of the source video stands
    // in for the prompt, so a search finds an upscale by it.
    const listed = [...optionalUpscales(cloud).values()].map(upscale => ({
      ...upscale,
      ...{ id: upscale.taskId, prompt: upscale.sourceName, status: 'succeeded', source: 'web', model: UPSCALE_MODEL.id },
      row: () => row(upscale),
    }));
    return { ...listReply(cloud, call, listed), models: [UPSCALE_MODEL] };
  }

  function details(call: Call): Json {
    const upscale = optionalUpscales(cloud).get(call.params.id ?? '');
    if (!upscale) throw unknownTask();
    return { task: row(upscale) };
  }

  return [
    { method: 'GET', path: base, access: 'admin', answer: list },
    { method: 'GET', path: `${base}/{id}/details`, access: 'admin', answer: details },
  ];
}

export const adminTaskRoutes = (cloud: Cloud): Route[] => [...videoRoutes(cloud), ...imageRoutes(cloud), ...upscaleRoutes(cloud)];
