// A provider's keys: what was made with each, how one is replaced, and the standby keys.
import { type Call, type Json, listOf, type Route } from '../../core/http.ts';
import type { Cloud } from '../../index.ts';
import type { VideoTask } from '../../video/tasks.ts';
import { invalid, iso } from '../common.ts';
import { type KeyPeriod, type Provider, providersOf } from './bindings.ts';
import { currentKey, saveProvider, providerIn } from './providers.ts';
import { type KeptKey, keyIn, requireRevision } from './upstreams.ts';

export const providerKeyRoutes = (cloud: Cloud): Route[] => {
  // Models hold the provider's id as text, while the provider holds a number.
  const modelsOf = (provider: Provider) =>
    [...cloud.catalog.models.values()].filter(model => model.apiConfigId === String(provider.id));
  // A period includes its start but not its end. `saveProvider` ends one period and starts the
  // next at the same time, so if a key is replaced at 1000, a task created at 1000 counts for the
  // new key only.
  const within = (task: VideoTask, periods: KeyPeriod[]) =>
    periods.some(period => task.createdAt >= period.startedAt && task.createdAt < (period.endedAt ?? Infinity));
  const countOf = (tasks: VideoTask[], stage: string) => tasks.filter(task => cloud.tasks.stageOf(task) === stage).length;

  // Sums up one key over all its periods, which must be in order of time and not empty: the last
  // one decides whether the key is current. A period that is still open lasts until now.
  function usage(periods: KeyPeriod[], all: VideoTask[]): Json {
    const last = periods.at(-1)!;
    const tasks = all.filter(task => within(task, periods));
    const successCount = countOf(tasks, 'succeeded');
    const failureCount = countOf(tasks, 'failed');
    // Tasks at the stage `reconciling` are reported as submitting, and what remains is processing.
    // With 10 tasks, of which 6 succeeded, 2 failed and 1 is reconciling, 1 is processing.
    const submittingCount = countOf(tasks, 'reconciling');
    return {
      maskedKey: last.maskedKey,
      current: last.endedAt === undefined,
      startedAt: iso(last.startedAt),
      endedAt: last.endedAt === undefined ? null : iso(last.endedAt),
      periodCount: periods.length,
      usageDurationMs: periods.reduce((sum, period) => sum + (period.endedAt ?? cloud.clock.now()) - period.startedAt, 0),
      durationComplete: true,
      usageCount: tasks.length,
      successCount,
      failureCount,
      submittingCount,
      processingCount: tasks.length - successCount - failureCount - submittingCount,
      unrecordedCount: 0,
      bindingOnlyCount: 0,
    };
  }

  function stats(call: Call): Json {
    const provider = providerIn(cloud, call);
    const ids = new Set(modelsOf(provider).map(model => model.id));
    // A task's own `providerId` decides, so the task still counts after its model is deleted or
    // bound elsewhere. Only a task without one is matched through the models bound now.
    const isOwn = (task: VideoTask) => (task.providerId ? task.providerId === String(provider.id) : ids.has(task.modelId));
    const tasks = [...cloud.tasks.tasks.values()].filter(isOwn);
    // These tasks were created while the provider had no key in use.
    const unassigned = tasks.filter(task => !within(task, provider.periods));
    // A key that returns after another one is still a single entry. For the periods A, B, A, key A
    // gets label 1 with two periods and B gets label 2; the reply lists B first, because it is
    // reversed.
    const digests = new Set(provider.periods.map(period => period.digest));
    const keys = [...digests].map(digest => provider.periods.filter(period => period.digest === digest));
    return {
      supported: true,
      revision: iso(provider.updatedAt),
      pending: 0,
      unassignedSuccessCount: countOf(unassigned, 'succeeded'),
      usageDetailsSupported: true,
      outcomeDetailsSupported: true,
      keys: keys.map((periods, index) => ({ label: String(index + 1), ...usage(periods, tasks) })).reverse(),
    };
  }

  function typedKey(call: Call): KeptKey {
    const key = keyIn(call.body.apiKey);
    if (!key) throw invalid('请填写 API Key');
    return key;
  }

  function replace(call: Call): Json {
    const provider = providerIn(cloud, call);
    requireRevision(call, iso(provider.updatedAt));
    const key = typedKey(call);
    // `saveProvider` takes an equal digest as no change, so the same key has to be refused here. A
    // provider without a current key passes.
    if (key.digest === currentKey(provider)?.digest) throw invalid('新 Key 与当前 Key 相同');
    // A standby key that becomes the current one leaves the list, since a key may not be in both
    // places; `addStandby` keeps the same rule.
    const standby = provider.standby.filter(other => other.digest !== key.digest);
    return { api: saveProvider(cloud, { ...provider, standby }, key) };
  }

  // Models have no copies of the standby keys or rotating models, so this patch needs no
  // `changeAndUpdateModels`. It sends no new `updatedAt` either, so a form opened for `replace`
  // stays valid.
  const change = (provider: Provider, part: Partial<Provider>) => providersOf(cloud).patch(String(provider.id), part);
  const standbyOf = ({ standby }: Provider) => ({
    supported: true,
    keys: standby.map(({ id, maskedKey }) => ({ id, maskedKey })),
    events: [],
  });

  function addStandby(call: Call): Json {
    const provider = providerIn(cloud, call);
    const key = typedKey(call);
    if ([currentKey(provider), ...provider.standby].some(other => other?.digest === key.digest))
      throw invalid('这个 Key 已在使用或备用列表中');
    // Keys added within the same millisecond still get different ids: if 5000 is taken and the
    // clock says 5000, the next id is 5001.
    const id = Math.max(Math.floor(cloud.clock.now()), ...provider.standby.map(other => other.id + 1));
    return standbyOf(change(provider, { standby: [...provider.standby, { ...key, id }] }));
  }

  function removeStandby(call: Call): Json {
    const provider = providerIn(cloud, call);
    // An unknown id removes nothing, and the reply is the unchanged list.
    return standbyOf(change(provider, { standby: provider.standby.filter(key => String(key.id) !== call.params.key) }));
  }

  const policyOf = (provider: Provider) => ({
    supported: true,
    waitSeconds: 120,
    recoveryGuardSupported: true,
    models: modelsOf(provider).map(({ id, name }) => ({ id, name, selected: provider.rotatingModels.includes(id) })),
  });

  function savePolicy(call: Call): Json {
    const provider = providerIn(cloud, call);
    const rotatingModels = listOf(call.body.modelIds).map(String);
    const bound = modelsOf(provider).map(model => model.id);
    // One id that is no longer bound to this provider refuses the whole list. An empty list passes
    // and deselects every model.
    if (!rotatingModels.every(id => bound.includes(id))) throw invalid('模型列表已变化，请重新打开后再保存');
    return policyOf(change(provider, { rotatingModels }));
  }

  const path = '/api/admin/apis/{id}';
  return [
    { method: 'GET', path: `${path}/key-stats`, access: 'admin', answer: stats },
    { method: 'PUT', path: `${path}/replace-key`, access: 'admin', answer: replace },
    { method: 'GET', path: `${path}/standby-keys`, access: 'admin', answer: call => standbyOf(providerIn(cloud, call)) },
    { method: 'POST', path: `${path}/standby-keys`, access: 'admin', answer: addStandby },
    { method: 'DELETE', path: `${path}/standby-keys/{key}`, access: 'admin', answer: removeStandby },
    { method: 'GET', path: `${path}/key-rotation-policy`, access: 'admin', answer: call => policyOf(providerIn(cloud, call)) },
    { method: 'PUT', path: `${path}/key-rotation-policy`, access: 'admin', answer: savePolicy },
  ];
};
