// Creating a video through the public interface. Within an account, an idempotency key belongs to one request body and one task.
import { API_LIMITS, IDEMPOTENCY_KEY, MEDIA_TYPES } from '../../app/rules/public-api.ts';
import { type Call, isJson, type Json, json, listOf, Refusal, text } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import { applyFaults } from '../video/faults.ts';
import { NOTHING_SENT, type Order, readOrder, videoPrice } from '../video/orders.ts';
import type { VideoTask } from '../video/tasks.ts';
import { scenarioChanges } from '../video/videos.ts';
import { type Caller, quotaOf } from './keys.ts';
import { taskView } from './views.ts';

/**
 * `more` is spread last, so a caller's fields win over the common ones.
 */
const refuse = (status: number, error: string, code: string, more: Json = {}) =>
  new Refusal(status, error, { code, ...NOTHING_SENT, ...more });

/** Returns the only item, or undefined if there are several: a display name that two items share doesn't tell which is meant. */
const onlyOne = <Item>(found: readonly Item[] = []): Item | undefined => (found.length === 1 ? found[0] : undefined);

/** Callers may leave parameters out, and may give the display name of a model or resolution instead of its id. */
function readPublicOrder(cloud: Cloud, body: Json): Order {
  if (JSON.stringify(body).length > API_LIMITS.creationBytes) throw refuse(400, '请求体不能超过 1 MB', 'invalid_request');
  const { input } = body;
  if (!isJson(input) || text(input.prompt, Infinity).length > API_LIMITS.promptLength) {
    throw refuse(400, 'input.prompt 须为 1 至 10000 个字符', 'invalid_request', { param: 'input.prompt' });
  }
  const media = listOf(input.media).map((item, index) => {
    if (isJson(item) && MEDIA_TYPES.includes(text(item.type))) return { ...item, name: item.name || item.originalName };
    throw refuse(400, '参考素材类型无效', 'invalid_reference_media', { param: `input.media[${index}].type` });
  });
  const asked = text(body.model ?? body.model_id ?? body.modelId, 200);
  // An id wins over a display name. If neither finds exactly one model, `model` stays undefined
  // and the text that the caller sent goes on to readOrder.
  const model = cloud.catalog.usable(asked) ?? onlyOne(cloud.catalog.list().filter(({ name }) => name === asked));
  const given = isJson(body.parameters) ? body.parameters : {};
  const listed = model?.resolutions.some(({ resolution }) => resolution === given.resolution);
  // A label counts only if no resolution has that id, and only if a single resolution carries it.
  // Otherwise the given value is passed on unchanged.
  const tier = listed ? undefined : onlyOne(model?.resolutions.filter(({ label }) => label === given.resolution));
  const resolution = tier?.resolution ?? given.resolution;
  // The order of the spreads matters: the caller's values replace the defaults, and the translated
  // resolution replaces the caller's. A model with durations 5 and 10 gets 10 if the caller names
  // none.
  const parameters = { ratio: '16:9', duration: model && Math.max(...model.durations), ...given, resolution };
  return readOrder(cloud, { ...body, model: model?.id ?? asked, input: { ...input, media }, parameters });
}

/** The simulation can read only its own uploads. Pictures on other hosts are accepted unread. */
function checkImages({ hosts, uploads }: Cloud, { references }: Order): void {
  // `number` counts only images, while `index` counts all references. For a video followed by two
  // images, the last one has index 2 but is reported as picture 2.
  let number = 0;
  for (const [index, { type, url }] of references.entries()) {
    if (type !== 'reference_image') continue;
    number++;
    const upload = uploads.uploads.get(url.slice(url.lastIndexOf('/') + 1));
    // A URL outside this cloud's host passes whatever the lookup found. One on this host needs a
    // stored upload with an image type.
    if (!url.startsWith(`${hosts.cloud}/`) || upload?.type.startsWith('image/')) continue;
    const place = { param: `input.media[${index}].url`, reference_index: number };
    throw refuse(422, `第 ${number} 张参考图无法读取`, 'invalid_reference_image', place);
  }
}

/**
 * Looks for an earlier submission before it reads the order, so a repeated request gets its task
 * back without a new check of price or quota. Only a new key goes on to validation, the quota
 * check and a new task.
 */
export function createVideo(cloud: Cloud, call: Call, { account, key: apiKey }: Caller): Response {
  const { tasks } = cloud;
  const fingerprint = call.log.bodyHash ?? '';
  const given = call.request.headers.get('idempotency-key');
  if (given !== null && !IDEMPOTENCY_KEY.test(given)) throw refuse(400, 'Idempotency-Key 格式无效', 'invalid_idempotency_key');
  // Without a header, the key comes from the body's hash, so sending the same body twice gives one
  // task. `reply` then tells the caller which key was used.
  const key = given ?? `auto-${fingerprint}`;
  const reply = (task: VideoTask, headers: Record<string, string> = {}) => {
    const view = taskView(cloud, task);
    return json(view, view.code ? 202 : 200, { ...headers, ...(given === null && { 'Idempotency-Key': key }) });
  };

  const known = tasks.submission(account.username, key);
  if (known) {
    // A submission may have no task. It is answered like a deleted one, and the log calls it
    // 'refused'.
    const task = tasks.tasks.get(known.taskId ?? '');
    call.log.replayOf = task?.id ?? 'refused';
    if (!task || task.deletedAt) throw new Refusal(410, '任务已被删除', { code: 'task_deleted' });
    // This comes before the check for archived tasks, so a key reused with another body is
    // reported as a conflict even if its task has expired.
    if (task.fingerprint !== fingerprint) {
      throw new Refusal(409, '此 Idempotency-Key 已用于另一个请求', { code: 'idempotency_conflict', retryable: false });
    }
    if (tasks.archived(task)) throw new Refusal(410, '任务已过期', { code: 'idempotency_task_expired' });
    return reply(task, { 'Idempotent-Replayed': 'true' });
  }

  const order = readPublicOrder(cloud, call.body);
  checkImages(cloud, order);
  const amount = videoPrice(cloud, account, order, true);
  const { quotaRemaining } = quotaOf(cloud, apiKey);
  // Null means no limit, and an admin's key isn't held to its quota. A remainder equal to the
  // price is enough: 10 left pays for a video of 10.
  if (account.role !== 'admin' && quotaRemaining !== null && quotaRemaining < amount) {
    throw refuse(402, '此 API Key 的额度不足', 'api_key_quota_exceeded');
  }
  const { model, tier, prompt, ratio, duration, references } = order;
  // The scenario's part is spread last, so it can replace any field set above it.
  const task = tasks.accept(account, {
    ...{ key, fingerprint, source: 'api', apiKeyId: apiKey.id, modelId: model.id, modelName: model.name },
    providerId: model.apiConfigId,
    ...{ prompt, resolution: tier.resolution, ratio, duration, references, amount },
    ...{ projectId: '', versionGroupId: '', sourceTaskId: '', taskNo: '' },
    ...scenarioChanges(cloud, call, key).part,
  });
  call.log.created = task.id;
  cloud.prepareVideo(task);
  // The reply shows the task that applyFaults returns, which need not look like the one just
  // accepted.
  return reply(applyFaults(cloud, call, task));
}
