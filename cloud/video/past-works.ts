// Videos that were made before anybody signed in, for the sample accounts.
import { money } from '../../app/rules/prices.ts';
import type { Account } from '../account/accounts.ts';
import type { Cloud } from '../index.ts';
import type { Reference, VideoTask } from './tasks.ts';

export const HOUR = 3_600_000;

export interface Work {
  prompt: string;
  /** Hours ago. */
  age: number;
  model?: string;
  resolution?: string;
  ratio?: string;
  duration?: number;
  failure?: string;
  api?: true;
  project?: string;
  references?: Reference[];
  /** Fields that the task gets as they are. */
  kept?: Pick<VideoTask, 'id' | 'keptUntil'>;
}

export function addWork(cloud: Cloud, account: Account, work: Work, number: number, key: string): number {
  const { catalog, clock, tasks } = cloud;
  const model = catalog.models.get(work.model ?? 'yunjing-2-pro')!;
  const tier = model.resolutions.find(one => one.resolution === (work.resolution ?? '720p'))!;
  const duration = work.duration ?? 5;
  const createdAt = Math.floor(clock.now() - work.age * HOUR);
  const amount = money(tier.price * duration);
  tasks.accept(account, {
    ...{ key, fingerprint: '', source: work.api ? 'api' : 'web', modelId: model.id, modelName: model.name },
    ...{
      prompt: work.prompt,
      resolution: tier.resolution,
      ratio: work.ratio ?? '16:9',
      duration,
      references: work.references ?? [],
      amount,
    },
    ...{ projectId: work.api ? '' : (work.project ?? ''), versionGroupId: '', sourceTaskId: '', taskNo: String(number) },
    ...{ createdAt, generatingAt: createdAt + 4000, preparedAt: createdAt + 90_000, endsAt: createdAt + 95_000 },
    ...(work.failure ? { failure: work.failure } : {}),
    ...work.kept,
  });
  return work.failure ? 0 : amount;
}
