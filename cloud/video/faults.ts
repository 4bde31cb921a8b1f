/*
 * Turns armed scenarios into lasting changes of a task. Each entry of the table computes only the
 * fields that differ, and `applyFaults` stores them through `tasks.change`. Callers have to go on
 * with the returned task, since the one they passed in may be out of date.
 */
import type { Call, Json } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import type { ScenarioName } from '../core/scenarios.ts';
import { DAY, type VideoTask } from './tasks.ts';

/**
 * `fault` is replaced as a whole, so a change that sets one flag has to spread the earlier ones or
 * they are lost.
 */
type Change = (options: Json, task: VideoTask, now: number) => Partial<VideoTask>;

const ms = (options: Json, usual: number) => (typeof options.ms === 'number' ? options.ms : usual);

/** Scenarios that change a task permanently, so that every list and reply shows their effect from then on. */
const faults: Partial<Record<ScenarioName, Change>> = {
  'video.pending': (o, task, now) => ({
    preparedAt: Math.min(task.preparedAt, now),
    endsAt: Math.max(task.endsAt, now) + ms(o, 20_000),
  }),
  'video.no-address': (_, task) => ({ fault: { ...task.fault, noAddress: true } }),
  'video.archived': (o, task, now) => ({
    createdAt: now - DAY - 7_200_000,
    endsAt: now - DAY - 3_600_000,
    ...(o.withoutAddress ? { fault: { ...task.fault, noAddress: true as const } } : {}),
  }),
  'video.gone': (o, task, now) => {
    // The task itself stays finished here and only its source is missing; the other two outcomes
    // move its end more than a day back or mark it deleted.
    if (o.as === 'unavailable') return { fault: { ...task.fault, sourceLost: true } };
    return o.as === 'expired' ? { endsAt: now - DAY - 1 } : { deletedAt: now };
  },
  'video.upscale': (o, task, now) => ({
    upscale: {
      resolution: String(o.resolution ?? '1080p'),
      attempt: Number(o.attempt ?? 1),
      startedAt: Math.max(now, task.endsAt),
      endsAt: Math.max(now, task.endsAt),
      ...(o.status ? { status: String(o.status) } : {}),
    },
    ...(o.unsettled ? { fault: { ...task.fault, unsettled: true as const } } : {}),
  }),
  'video.retag': (_, task) => ({ take: (task.take ?? 0) + 1 }),
  'video.large': o => ({ bytes: Number(o.bytes ?? 1 << 30) }),
};

/** Applies the scenarios that are armed for a task, and returns the changed task. */
export function applyFaults(cloud: Cloud, call: Call, task: VideoTask): VideoTask {
  let current = task;
  for (const [name, change] of Object.entries(faults) as [ScenarioName, Change][]) {
    const armed = call.scenario(name, { task: task.id, key: task.key });
    // Each change builds on the result of the one before, in the order of the table, so several
    // armed scenarios add up.
    if (armed) current = cloud.tasks.change(current, change(armed.options, current, cloud.clock.now()));
  }
  return current;
}
