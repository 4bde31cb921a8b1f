// The public video interface under /v1. Programs use it with an API key. It has the same tasks and credits as the pages.
import { sniff } from '../../app/rules/media-types.ts';
import { API_LIMITS, EXPOSED_HEADERS, IMAGE_DATA_URL, IMAGE_TYPES } from '../../app/rules/public-api.ts';
import { type Call, json, raw, Refusal, type Route, text } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import { serveFile } from '../media/media.ts';
import { applyFaults } from '../video/faults.ts';
import { DAY } from '../video/tasks.ts';
import { ownTask } from '../video/videos.ts';
import { createVideo } from './creation.ts';
import { type Caller, createCallers, quotaOf, standardError } from './keys.ts';
import { isoTime, modelView, taskView } from './views.ts';

/**
 * For replies that succeed with status 202. A refusal gets the same header through its retry_after
 * field in errorReply.
 */
const PENDING_WAIT = { 'Retry-After': String(API_LIMITS.pendingRetrySeconds) };
/**
 * Deleted, archived and unknown tasks share this answer, so a caller can't tell them apart. It is
 * a function so that each throw has its own error.
 */
const unknownTask = () => new Refusal(404, '任务不存在或已过期', { code: 'task_not_found' });

/**
 * Puts code and message inside error and leaves the other fields at the top level. A retry_after
 * of 20 appears both in the body and as the Retry-After header.
 */
function errorReply({ status, message, fields: { code, ...more } }: Refusal): Response {
  const wait: Record<string, string> = more.retry_after ? { 'Retry-After': String(more.retry_after) } : {};
  return json({ ok: false, error: { code, message }, ...more }, status, wait);
}

/** A path of the public interface. In its error replies, `error` is an object. Pages of any origin may read all its replies. */
function publicRoute(method: Route['method'], path: string, answer: (call: Call) => Response | Promise<Response>): Route {
  async function respond(call: Call): Promise<Response> {
    try {
      // The await matters: without it, a refusal from an async answer would reject after the try
      // block was left, and would not get the public error shape.
      return await answer(call);
    } catch (error) {
      // Only refusals become replies here. Other errors go on to the caller of the route.
      if (!(error instanceof Refusal)) throw error;
      call.log.code = text(error.fields.code);
      return errorReply(error);
    }
  }
  return {
    method,
    path: `/v1${path}`,
    access: 'open',
    async answer(call) {
      // The headers are set after respond, so error replies carry them too. Otherwise a page of
      // another origin couldn't read why its request was refused.
      const reply = await respond(call);
      reply.headers.set('Access-Control-Allow-Origin', '*');
      // Browsers hide most headers from scripts of other origins. A 409 may carry the wait for a
      // pending video, so Retry-After is added to the list.
      reply.headers.set(
        'Access-Control-Expose-Headers',
        reply.status === 409 ? `${EXPOSED_HEADERS}, Retry-After` : EXPOSED_HEADERS,
      );
      return reply;
    },
  };
}

/**
 * Accepts a picture as a form file or as a data URL in a JSON body. The file wins when both are
 * there.
 */
async function uploadedImage({ form, body }: Call): Promise<{ bytes: Uint8Array; name: string }> {
  const file = form?.get('file');
  // A form field can also be plain text. Then it isn't a file, and the data URL is tried.
  if (file && typeof file !== 'string') {
    return { bytes: new Uint8Array(await file.arrayBuffer()), name: text(form?.get('originalName')) || file.name };
  }
  const address = raw(body.dataUrl);
  if (!IMAGE_DATA_URL.test(address)) throw standardError('invalid_upload');
  // The type in front of the comma is dropped, as the upload route reads the type from the bytes.
  return { bytes: Buffer.from(address.slice(address.indexOf(',') + 1), 'base64'), name: text(body.originalName) };
}

export const publicApiRoutes = (cloud: Cloud): Route[] => {
  const { accounts, catalog, tasks, clock } = cloud;
  const callerOf = createCallers(cloud);
  // The key is looked up inside the answer of publicRoute, so a refusal from callerOf also gets
  // the public error shape and headers.
  const withKey = (method: Route['method'], path: string, answer: (call: Call, caller: Caller) => Response | Promise<Response>) =>
    publicRoute(method, path, call => answer(call, callerOf(call)));

  // Finds a task for the account of the key, which replaces the account in the call. Tasks that
  // are deleted or archived are refused as unknown.
  function own(call: Call, { account }: Caller) {
    const task = ownTask(cloud, { ...call, account }, call.params.id!);
    if (task.deletedAt || tasks.archived(task)) throw unknownTask();
    return task;
  }

  return [
    withKey('GET', '/models', (_call, { account }) =>
      json({ object: 'list', data: catalog.list().map(model => modelView(cloud, account, model)) }),
    ),

    withKey('GET', '/balance', (_call, { account, key }) => {
      // An administrator has no balance to run down, so credits is null instead of a number.
      const unlimited = account.role === 'admin';
      const { quotaLimit, quotaRevision } = key;
      return json({
        object: 'balance',
        username: account.username,
        unlimited,
        credits: unlimited ? null : accounts.balanceOf(accounts.walletOf(account)),
        key_quota: { quotaLimit, ...quotaOf(cloud, key), quotaRevision, quotaStartedAt: isoTime(key.createdAt) },
      });
    }),

    publicRoute('GET', '/uploads/images', () => errorReply(standardError('method_not_allowed'))),
    withKey('POST', '/uploads/images', async (call, { account }) => {
      const { bytes, name } = await uploadedImage(call);
      if (bytes.length > API_LIMITS.uploadBytes) throw standardError('image_too_large');
      // The first 64 bytes are enough for the check, so a picture is recognised without being
      // decoded.
      const kind = sniff(bytes.subarray(0, 64));
      if (!kind || !IMAGE_TYPES.includes(kind.type)) throw standardError('unsupported_image');
      // Control characters and those that file systems reserve become underscores: a/b.png is kept
      // as a_b.png. An empty name falls back to image plus the extension found in the bytes.
      const filename = name.replace(/[\p{Cc}\\/:*?"<>|]/gu, '_').slice(0, 120) || `image${kind.extension}`;
      const url = await cloud.uploads.keep(account.username, bytes, {
        ...kind,
        extension: kind.extension.slice(1),
        name: filename,
      });
      // The id repeats the 36 characters of the file name in the address, so it depends on how
      // uploads.keep builds addresses.
      const id = `img_${/([0-9a-f-]{36})\.\w+$/.exec(url)?.[1]}`;
      return json({ id, object: 'image.upload', url, filename, mime_type: kind.type, size: bytes.length });
    }),

    withKey('POST', '/videos', (call, caller) => createVideo(cloud, call, caller)),

    withKey('GET', '/videos', ({ query }, { account }) => {
      // A missing, zero or unreadable limit gives 20, a negative one 1, and 500 is cut to 100.
      const limit = Math.min(100, Math.max(1, Math.floor(Number(query.get('limit'))) || 20));
      // Without a usable cursor, Infinity lets every task number pass, which is the first page.
      const before = Number(query.get('cursor')) || Infinity;
      // Tasks of the last day, newest first. The cursor is a task number and not an offset, so
      // tasks created between two requests don't shift the next page. The filter makes a new
      // array, so sorting leaves the stored order alone.
      const rest = tasks
        .of(account.username)
        .filter(task => !task.deletedAt && task.createdAt > clock.now() - DAY && task.number < before)
        .sort((a, b) => b.number - a.number);
      const page = rest.slice(0, limit);
      const more = rest.length > limit;
      const data = page.map(task => taskView(cloud, task));
      // With tasks 7, 6 and 5 and a limit of 2, the page ends at 6, the cursor is "6", and the
      // next page starts at 5. The last page has an empty cursor.
      return json({ object: 'list', data, has_more: more, next_cursor: more ? String(page.at(-1)?.number) : '' });
    }),

    withKey('GET', '/videos/{id}', (call, caller) => {
      const view = taskView(cloud, own(call, caller));
      return view.result_pending ? json(view, 202, PENDING_WAIT) : json(view);
    }),

    // Anybody who knows the address may read the video.
    publicRoute('GET', '/videos/{id}/content', async call => {
      const known = tasks.tasks.get(call.params.id!);
      // The rest works on the task that applyFaults returns, since a fault may change it.
      const task = known && applyFaults(cloud, call, known);
      if (!task || task.deletedAt || tasks.archived(task)) throw unknownTask();
      const stage = tasks.stageOf(task);
      // This stage is worth waiting for, so it says when to ask again. Other stages before
      // success, and failure, look like an unknown task.
      if (stage === 'file') {
        throw new Refusal(409, '视频正在准备中，请稍候', {
          code: 'video_result_pending',
          retry_after: API_LIMITS.pendingRetrySeconds,
        });
      }
      if (stage !== 'succeeded') throw unknownTask();
      const video = await cloud.deliveries.file(task);
      return serveFile(call.request, video, { name: `${task.id}.mp4`, attachment: call.query.get('download') === '1' });
    }),

    withKey('POST', '/videos/{id}/revoke-link', (call, caller) =>
      json({ id: own(call, caller).id, revoked: false, public_download: true }),
    ),
  ];
};
