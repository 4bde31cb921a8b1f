/*
 * Turns a task row of unknown shape into indented JSON. Fields are looked up under alternative
 * spellings, then pass a list, a pattern or a range check. What fails is replaced by a fixed
 * placeholder, so free text such as an error message isn't copied.
 */
import { API_KEY_PREFIX } from './brand.ts';
import { objectOf, stringOf } from './records.ts';

/** Writes the text about an API task that a customer can send to support. It never contains a key, an address or a prompt. */

const STATES = new Set(['queued', 'processing', 'succeeded', 'failed', 'reconciliation_required', 'canceled', 'cancelled']);
/**
 * Start and end the text without white space: the split would otherwise add an empty entry, and an
 * empty code would count as standard.
 */
const STANDARD_CODES = new Set(
  `unknown_model model_required invalid_api_key insufficient_credits rate_limit_exceeded provider_rate_limited request_in_progress
  request_state_uncertain idempotency_outcome_unknown video_result_pending submission_unconfirmed invalid_reference_image
  reference_processing_failed reference_audio_duration_exceeded reference_audio_too_large invalid_reference_audio task_deleted
  idempotency_task_expired`.split(/\s+/),
);
const IDENTIFIER = /^[A-Za-z0-9][\w.:-]{0,127}$/;
/**
 * Needed besides `IDENTIFIER`, which "sk-12" would pass. The prefix is inserted as pattern source,
 * so special characters in it would need escaping.
 */
const CREDENTIAL = new RegExp(`^(?:${API_KEY_PREFIX}|bearer|token|secret|api[-_]?key|sk[-_])`, 'i');

function masked(value: unknown): string {
  const text = stringOf(value);
  return IDENTIFIER.test(text) && !CREDENTIAL.test(text) ? text : '未提供';
}

export function taskDiagnostic(value: unknown): string {
  const row = objectOf(value);
  const created = row['createdAt'] ?? row['created_at'];
  // Numbers count as milliseconds. Unreadable text gives an invalid date, for which `toISOString`
  // would throw; hence the `isNaN` check below.
  const time = new Date(typeof created === 'number' ? created : stringOf(created));
  const status = stringOf(row['status']);
  const http = row['httpStatus'];
  const code = stringOf(objectOf(row['error'])['code'] ?? row['code'] ?? row['errorCode']);
  const amount = (name: string) => {
    // `Number(null)` is 0, so without the NaN fallback a null amount would be reported as zero
    // instead of 待核对.
    const number = Number(objectOf(row['billing'])[name] ?? Number.NaN);
    return [name, Number.isFinite(number) ? number : '待核对'];
  };
  const report = {
    任务编号: masked(row['taskId'] ?? row['id']),
    请求追踪编号: masked(row['local_task_id'] ?? row['requestId']),
    提交时间: Number.isNaN(time.getTime()) ? '未提供' : time.toISOString(),
    状态: STATES.has(status) ? status : '待核对',
    HTTP状态: typeof http === 'number' && Number.isInteger(http) && http >= 100 && http <= 599 ? http : '未记录',
    错误码: STANDARD_CODES.has(code) ? code : '未记录标准错误码',
    账务: Object.fromEntries(['expected', 'charged', 'actual', 'refunded'].map(amount)),
  };
  return JSON.stringify(report, null, 2);
}
