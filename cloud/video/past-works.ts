// Adds sample videos to an account, as if its user had made them some time ago.
import { money } from '../../app/rules/prices.ts';
import type { Account } from '../account/accounts.ts';
import type { Cloud } from '../index.ts';
import { DAY, type Reference } from './tasks.ts';

export const HOUR = 3_600_000;

/** Samples are kept for a year, not for a day as other results are, so that users can look at them at any time. */
export const SAMPLES_KEPT_MS = 365 * DAY;

export interface Work {
  prompt: string;
  /** Hours ago. */
  age: number;
  model?: string;
  resolution?: string;
  ratio?: string;
  duration?: number;
  failure?: string;
  project?: string;
  references?: Reference[];
  /** The task's id, if other sample data refers to this task. */
  id?: string;
}

export function addWork(cloud: Cloud, account: Account, work: Work, number: number, key: string): number {
  const { catalog, clock, tasks } = cloud;
  // An administrator may have deleted or changed the model before the account first signed in.
  const model = catalog.models.get(work.model ?? 'yunjing-2-pro') ?? [...catalog.models.values()][0];
  const tier = model?.resolutions.find(one => one.resolution === (work.resolution ?? '720p')) ?? model?.resolutions[0];
  if (!model || !tier) return 0;
  const duration = work.duration ?? 5;
  const createdAt = Math.floor(clock.now() - work.age * HOUR);
  const amount = money(tier.price * duration);
  const { failure, id } = work;
  tasks.accept(account, {
    ...{ key, fingerprint: '', source: 'web', modelId: model.id, modelName: model.name, resolution: tier.resolution, duration },
    ...{ prompt: work.prompt, ratio: work.ratio ?? '16:9', references: work.references ?? [], amount },
    ...{ projectId: work.project ?? '', versionGroupId: '', sourceTaskId: '', taskNo: String(number) },
    ...{ createdAt, generatingAt: createdAt + 4000, preparedAt: createdAt + 90_000, endsAt: createdAt + 95_000 },
    ...{ keptUntil: clock.now() + SAMPLES_KEPT_MS, ...(failure && { failure }), ...(id && { id }) },
  });
  return failure ? 0 : amount;
}
