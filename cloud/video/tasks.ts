import { randomUUID } from 'node:crypto';
import type { Account, Accounts } from '../account/accounts.ts';
import type { Clock } from '../core/clock.ts';
import type { State } from '../core/state.ts';

export interface Reference {
  type: string;
  url: string;
  name: string;
}

/** One video. Its stage isn't stored but computed from the times below and the clock, so all lists and replies agree. */
export interface VideoTask {
  id: string;
  number: number;
  username: string;
  key: string;
  /** Tells whether a repeated key came with the same request. */
  fingerprint: string;
  source: 'web' | 'api';
  /** The API key whose quota this task counts against. */
  apiKeyId?: string;
  /** True if the task was submitted from the desktop program. */
  desktop?: boolean;
  modelId: string;
  modelName: string;
  /** The provider that the model had when the task was accepted. */
  providerId?: string;
  prompt: string;
  resolution: string;
  ratio: string;
  duration: number;
  references: Reference[];
  /** The addresses of the pictures that the model got. Absent if the program didn't check the references for faces. */
  submitted?: string[];
  projectId: string;
  versionGroupId: string;
  sourceTaskId: string;
  taskNo: string;
  amount: number;
  createdAt: number;
  generatingAt: number;
  /** From this time on, the result exists and is being prepared for delivery. */
  preparedAt: number;
  endsAt: number;
  /** Until this time, the submission isn't confirmed yet. */
  reconciledAt?: number;
  /** The error that the task ends with. Absent if it succeeds. */
  failure?: string;
  /** Set once the price of the failed task has been refunded. */
  refundedAt?: number;
  submittedNothing?: true;
  deletedAt?: number;
  /** An administrator has deleted the record. A task that only its owner has deleted stays in the console's list. */
  unlisted?: true;
  /** Set if the customer gets an upscaled file instead of the model's own. */
  upscale?: Upscale;
  /** Faults that a test scenario has given this task. */
  fault?: { noAddress?: true; sourceLost?: true; unsettled?: true };
  /** Set by scenarios: another take of the same video, and an unusual size of its file. */
  take?: number;
  bytes?: number;
  /** The result is kept until this time, instead of for a day. */
  keptUntil?: number;
}

export interface Upscale {
  resolution: string;
  attempt: number;
  startedAt: number;
  endsAt: number;
  /** Set by a scenario: the upscale stays in this state. */
  status?: string;
}

/** The outcome of the first request with an idempotency key. */
export interface Submission {
  taskId?: string;
  /** A repeated request gets this refusal again. */
  refused?: { status: number; error: string; fields: Record<string, unknown> };
  closed?: true;
  deleted?: true;
}

export type Stage = 'reconciling' | 'queued' | 'generating' | 'file' | 'succeeded' | 'failed';
export type Pace = 'demo' | 'staged' | 'instant';

/** How long each step takes, in milliseconds. The last two are for pictures. */
const PACES = {
  demo: { reply: 300, queued: 0, generating: 0, file: 5000, upscale: 3000, picture: 1500, nextPicture: 800 },
  staged: { reply: 300, queued: 2000, generating: 16_000, file: 2000, upscale: 12_000, picture: 6000, nextPicture: 3200 },
  instant: { reply: 0, queued: 0, generating: 0, file: 0, upscale: 0, picture: 0, nextPicture: 0 },
} satisfies Record<Pace, object>;

export const DAY = 24 * 3_600_000;
/** The time when a finished video's file is removed. */
export const expiryOf = ({ keptUntil, endsAt }: Pick<VideoTask, 'keptUntil' | 'endsAt'>): number => keptUntil ?? endsAt + DAY;

type Assigned = 'id' | 'number' | 'username' | 'createdAt' | 'generatingAt' | 'preparedAt' | 'endsAt';
export type NewTask = Omit<VideoTask, Assigned> & Partial<VideoTask> & { upscaleTo?: string };

export type Tasks = ReturnType<typeof createTasks>;

export function createTasks(state: State, clock: Clock, accounts: Accounts, pace: Pace) {
  const tasks = state.table<VideoTask>('tasks');
  const submissions = state.table<Submission>('submissions');
  const times = PACES[pace];

  const ended = (task: VideoTask) => task.endsAt <= clock.now();
  // Tasks that have failed or will fail, and aren't refunded yet. Only these have to be checked before each request.
  const open = new Set<string>();
  for (const task of tasks.values()) if (task.failure && !task.refundedAt) open.add(task.id);

  const stageOf = (task: VideoTask): Stage => {
    const now = clock.now();
    if (task.reconciledAt && now < task.reconciledAt) return 'reconciling';
    if (now >= task.endsAt) return task.failure ? 'failed' : 'succeeded';
    if (now < task.generatingAt) return 'queued';
    return now < task.preparedAt ? 'generating' : 'file';
  };

  /** Refunds the tasks that have failed by now. Called before each request, so that every list shows the refund. */
  const settle = () => {
    for (const id of open) {
      const task = tasks.get(id);
      if (task?.failure && !task.refundedAt && !ended(task)) continue;
      open.delete(id);
      if (!task?.failure || task.refundedAt) continue;
      state.together(() => {
        if (task.amount) accounts.refund({ charge: `charge:${id}`, amount: task.amount, at: task.endsAt });
        tasks.patch(id, { refundedAt: task.endsAt });
      });
    }
  };

  const change = (task: VideoTask, part: Partial<VideoTask>): VideoTask => {
    const next = tasks.patch(task.id, part);
    if (next.failure && !next.refundedAt) open.add(next.id);
    return next;
  };

  const submissionId = (username: string, key: string) => `${username}\n${key}`;

  return {
    tasks,
    times,
    stageOf,
    ended,
    archived: (task: VideoTask) => clock.now() >= expiryOf(task),
    settle,
    change,
    of: (username: string) => [...tasks.values()].filter(task => task.username === username),

    submission: (username: string, key: string) => submissions.get(submissionId(username, key)),
    keep: (username: string, key: string, submission: Submission) => submissions.set(submissionId(username, key), submission),

    /** Charges the price, creates the task and stores its id under the request's key, all in one step. */
    accept(account: Account, { upscaleTo, ...o }: NewTask): VideoTask {
      const createdAt = o.createdAt ?? clock.now();
      const generatingAt = createdAt + times.queued;
      const preparedAt = generatingAt + times.generating;
      const task: VideoTask = {
        id: `task-${randomUUID()}`,
        number: tasks.size + 1,
        username: account.username,
        createdAt,
        generatingAt,
        preparedAt,
        endsAt: preparedAt + times.file,
        ...o,
        amount: account.role === 'admin' ? 0 : o.amount,
      };
      if (upscaleTo)
        task.upscale = { resolution: upscaleTo, attempt: 1, startedAt: task.endsAt, endsAt: task.endsAt + times.upscale };
      state.together(() => {
        if (task.amount)
          accounts.charge({
            id: `charge:${task.id}`,
            wallet: accounts.walletOf(account),
            kind: 'consume',
            amount: task.amount,
            about: task.id,
            at: createdAt,
          });
        tasks.set(task.id, task);
        submissions.set(submissionId(account.username, o.key), { taskId: task.id });
      });
      if (task.failure) open.add(task.id);
      return task;
    },
    /** Ends a running task as failed and refunds its price immediately. */
    fail(task: VideoTask, error: string) {
      if (ended(task)) return;
      change(task, { failure: error, endsAt: clock.now() });
      settle();
    },
  };
}
