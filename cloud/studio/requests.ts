// A paid request to a reasoning model. The outcome is stored with the charge in one step, before any of the answer is sent.
// Repeating the request later with the same id gives the stored outcome and costs nothing.
import { createHash } from 'node:crypto';
import { money } from '../../app/rules/prices.ts';
import { isRequestId } from '../../app/rules/script/requests.ts';
import { type Call, type Json, json, Refusal, text } from '../core/http.ts';
import type { Cloud } from '../index.ts';

export interface Outcome {
  status: number;
  /** The answer as it is sent; `ok` is false in an error. */
  value: Json;
}

interface StudioRequestRecord extends Outcome {
  requestId: string;
  username: string;
  projectId: string;
  /** "extract", or the body's action. */
  action: string;
  model: string;
  /**
   * Without `requestId` and `frames`, which `run` takes out; `bodyHash` still covers the frames.
   */
  body: Json;
  bodyHash: string;
  amount: number;
  createdAt: number;
  /** Until this time, the model counts as still working, and the outcome isn't sent. */
  readyAt: number;
}

/** What the model made of a request. It is charged even if the outcome is an error, because such an outcome has usable parts. */
export interface Work {
  model: { id: string; inputPrice: number; outputPrice: number };
  outcome: Outcome;
}

/**
 * Milliseconds from `createdAt` to `readyAt` for each pace, unless the `studio.slow` scenario sets
 * its own time.
 */
const WORK_MS = { instant: 0, demo: 1500, staged: 8000 };
const PROGRESS_STEPS = 5;
/**
 * The status and message for each code that the `studio.code` scenario can ask for. A code that
 * isn't listed gets a general 502.
 */
const FAILURES: Record<string, [status: number, error: string]> = {
  insufficient_credits: [402, '余额不足，请充值后重试'],
  invalid_input: [400, '请求内容无效'],
  not_configured: [503, '平台服务尚未开通，请联系管理员'],
  key_unreadable: [503, '推理服务密钥无法读取，请联系管理员'],
  upstream_rejected: [502, '推理服务拒绝了本次请求（HTTP 422）'],
  upstream_timeout: [504, '推理服务响应超时'],
  upstream_redirect: [502, '推理服务地址发生跳转，请联系管理员'],
  upstream_unconfirmed: [502, '推理服务的结果尚未确认'],
  script_source_evidence_mismatch: [502, '引用原文校验失败'],
  script_output_incomplete: [502, '模型输出被截断或不完整'],
  script_output_invalid_json: [502, '模型没有返回有效 JSON'],
  script_output_invalid_schema: [502, '模型输出字段缺失'],
};

export const answered = (value: object): Outcome => ({ status: 200, value: { ok: true, ...value } });

/** An error that ends the request. */
export const failed = (status: number, error: string, fields: Json): Outcome => ({
  status,
  value: { ok: false, error, status, requestState: 'failed', ...fields },
});

/** Chinese takes about two tokens for three characters. */
const tokensOf = (value: unknown): number => Math.ceil(JSON.stringify(value).length / 1.5);

export type StudioRequests = ReturnType<typeof createStudioRequests>;

export function createStudioRequests({ state, clock, accounts, pace }: Pick<Cloud, 'state' | 'clock' | 'accounts' | 'pace'>) {
  const records = state.table<StudioRequestRecord>('studio-requests');
  // The username is part of the key, so two accounts can use the same request id without seeing
  // each other's outcome.
  const keyOf = (call: Call, requestId: string) => `${call.account.username}:${requestId}`;

  function settle(call: Call, requestId: string, work: () => Work): Outcome & { model: string; amount: number } {
    // Ends the request before `work` runs. The empty `model` marks it as refused, so `run` neither
    // delays nor streams it, unless `studio.slow` adds a delay.
    const ended = call.scenario('studio.code', { key: requestId });
    if (ended) {
      const { code = 'upstream_rejected', details } = ended.options;
      const [status, error] = FAILURES[String(code)] ?? [502, '模型输出未通过校验'];
      return { ...failed(status, error, { code, details }), model: '', amount: 0 };
    }
    try {
      const { model, outcome } = work();
      // Frames are left out of the token count, so pictures add nothing to the price.
      const { frames, ...words } = call.body;
      // Prices are for a million tokens. With 3000 tokens in at 2 and 1500 out at 8, this is (6000
      // + 12000) / 1e6 = 0.018 credits before `money` is applied.
      const price = (tokensOf(words) * model.inputPrice + tokensOf(outcome.value) * model.outputPrice) / 1e6;
      const amount = call.account.role === 'admin' ? 0 : money(price);
      const id = `charge:inference:${keyOf(call, requestId)}`;
      // An amount of 0, as for an admin or a user's own service, leaves no entry in the account.
      if (amount) accounts.charge({ id, wallet: accounts.walletOf(call.account), kind: 'consume', amount, about: requestId });
      return { ...outcome, model: model.id, amount };
    } catch (error) {
      // Only a `Refusal` becomes a stored outcome. Other errors leave `run` before the record is
      // written, so the same id can be tried again.
      if (!(error instanceof Refusal)) throw error;
      return { ...failed(error.status, error.message, error.fields), model: '', amount: 0 };
    }
  }

  function reply(call: Call, { status, value }: Outcome, replayed: boolean): Response {
    if (typeof value.code === 'string') call.log.code = value.code;
    return json(replayed ? { ...value, replayed } : value, status);
  }

  async function* events(record: StudioRequestRecord): AsyncGenerator<Json> {
    const length = JSON.stringify(record.value).length;
    // Sleeps until a share of the working time has passed since `createdAt`. Because the target is
    // a fixed moment, time lost to a slow reader isn't added to later steps.
    const until = (share: number) => clock.sleep(record.createdAt + (record.readyAt - record.createdAt) * share - clock.now());
    yield { type: 'progress', phase: 'waiting' };
    for (let step = 1; step <= PROGRESS_STEPS; step++) {
      // Divides the time into six parts, so that the last one is left for validating. With 1500
      // ms, progress comes at 250, 500, 750, 1000 and 1250, and the result at 1500.
      await until(step / (PROGRESS_STEPS + 1));
      yield { type: 'progress', phase: 'receiving', characters: Math.round((length * step) / PROGRESS_STEPS) };
    }
    yield { type: 'progress', phase: 'validating' };
    await until(1);
    // The HTTP status was already sent as 200, so an error can be recognised only by `ok` and
    // `status` inside the value.
    yield { type: 'result', value: record.value };
  }

  function stream(record: StudioRequestRecord): Response {
    const lines = events(record);
    const body = new ReadableStream<Uint8Array>({
      async pull(controller) {
        // Each pull advances the generator by one event, and each event becomes one line of JSON.
        const { done, value } = await lines.next();
        if (done) controller.close();
        else controller.enqueue(Buffer.from(`${JSON.stringify(value)}\n`));
      },
    });
    return new Response(body, {
      headers: { 'Content-Type': 'application/x-ndjson; charset=utf-8', 'Cache-Control': 'no-store' },
    });
  }

  function stored(call: Call, record: StudioRequestRecord): Response {
    call.log.replayOf = record.requestId;
    // The outcome is already stored and charged at this point, but a repeat or a lookup gets a 409
    // until the model's time is up.
    if (clock.now() < record.readyAt) throw new Refusal(409, '任务仍在处理，请稍后查询原请求', { code: 'request_processing' });
    return reply(call, record, true);
  }

  return {
    records,

    /** `work` runs at most once for an id. A `Refusal` that it throws is stored as the outcome, and nothing is charged. */
    async run(call: Call, action: string, work: () => Work): Promise<Response> {
      const { requestId, frames, ...body } = call.body;
      // Answered without a record, as there is no usable id to store it under.
      if (!isRequestId(requestId)) return reply(call, failed(400, '请求编号无效', { code: 'invalid_input' }), false);
      const key = keyOf(call, requestId);
      // The hash depends on the order of the fields, since `JSON.stringify` keeps it: the same
      // values sent in another order count as a changed body.
      const bodyHash = createHash('sha256')
        .update(JSON.stringify([body, frames]))
        .digest('hex');
      // There is no `await` between this lookup and the write below, so two calls with the same id
      // can't both find nothing and run `work` twice.
      const known = records.get(key);
      if (known && known.bodyHash !== bodyHash) {
        call.log.changedBody = true;
        throw new Refusal(409, '原请求编号与输入不一致', { code: 'request_conflict' });
      }
      if (known) return stored(call, known);

      const slow = call.scenario('studio.slow', { key: requestId });
      // The charge made in `settle` and the record belong to one step. Apart, a failure between
      // them could leave a charge without a stored outcome, and a repeat would run `work` again.
      const record = state.together(() => {
        const settled = settle(call, requestId, work);
        const createdAt = clock.now();
        // The slow scenario comes first, with a minute by default. Otherwise an outcome with a
        // model waits for the pace's time, and a refusal is ready at once.
        const readyAt = createdAt + (slow ? Number(slow.options.ms ?? 60_000) : settled.model ? WORK_MS[pace] : 0);
        const { username } = call.account;
        const projectId = text(body.projectId, 200);
        return records.set(key, { ...settled, requestId, username, projectId, action, body, bodyHash, createdAt, readyAt });
      });
      call.log[record.model ? 'created' : 'refused'] = requestId;
      const { headers } = call.request;
      // Streaming needs both headers and a model. A refusal is sent as plain JSON, with its real
      // HTTP status.
      if (record.model && headers.get('x-script-stream') === '1' && headers.get('x-script-progress') === '1')
        return stream(record);
      await clock.sleep(record.readyAt - clock.now());
      return reply(call, record, false);
    },

    read(call: Call): Response {
      const requestId = call.params.id!;
      const record = records.get(keyOf(call, requestId));
      // The scenario makes a stored request look unknown, but the record stays, and sending the
      // request again through `run` still finds it.
      if (call.scenario('studio.forget', { key: requestId }) || !record)
        throw new Refusal(404, '尚未查到原请求', { code: 'script_request_missing' });
      return stored(call, record);
    },
  };
}
