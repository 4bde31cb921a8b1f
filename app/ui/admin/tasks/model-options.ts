// The models by which tasks can be filtered. The task list doesn't wait for them.
import { latestRunOnly } from '../../kit/scope.ts';
import type { ConsoleData } from '../frame/data.ts';
import type { ModelSummary } from '../frame/records.ts';
import { request } from '../frame/request.ts';

const FRESH_MS = 15_000;

interface ModelsReply {
  models?: ModelSummary[];
  modelCatalogComplete?: boolean;
}

const isOnSale = (model: ModelSummary) =>
  !Number(model.archived ?? 0) && Number(model.modelEnabled ?? 1) === 1 && Number(model.apiEnabled ?? 1) === 1;

/** Adds the id to models that have the same name. */
export function modelChoices(models: readonly ModelSummary[]): { value: string; label: string }[] {
  const named = models.filter(model => model.id).map(({ id, name }) => ({ id, name: name || id }));
  return named.map(({ id, name }) => ({
    value: id,
    label: named.some(other => other.name === name && other.id !== id) ? `${name}（${id}）` : name,
  }));
}

export function createVideoModels(data: ConsoleData, changed: () => void) {
  const reads = latestRunOnly();
  let taskModels: readonly ModelSummary[] = [];
  /** The time of the list in `taskModels`, or 0 before the first list. */
  let taskModelsLoadedAt = 0;
  let reading = false;
  /** True if this cloud's summary leaves out models without tasks. Then the whole list is read instead. */
  let taskModelsLegacy = false;
  let hint = '';

  /** Uses the models of the API tab if that tab has read them more recently. */
  function adoptCatalog(): void {
    if (data.modelsLoadedAt <= taskModelsLoadedAt) return;
    taskModels = data.models;
    taskModelsLoadedAt = data.modelsLoadedAt;
  }

  async function read(signal: AbortSignal): Promise<ModelsReply> {
    if (!taskModelsLegacy) {
      const summary = await request<ModelsReply>('/api/admin/models?summary=tasks', { signal });
      if (summary.modelCatalogComplete === true) return summary;
      taskModelsLegacy = true;
    }
    return request<ModelsReply>('/api/admin/models', { signal });
  }

  return {
    /** Returns the models that are on sale, or null before the first list has been read. */
    onSale(): ModelSummary[] | null {
      adoptCatalog();
      return taskModelsLoadedAt ? taskModels.filter(isOnSale) : null;
    },
    hint: () => hint,
    async refreshAdminTaskModels(force: boolean): Promise<void> {
      const askedAt = Date.now();
      adoptCatalog();
      if (reading || (!force && askedAt - taskModelsLoadedAt < FRESH_MS)) return;
      const turn = reads.begin();
      reading = true;
      const reply = await read(turn.signal).catch(() => null);
      if (!turn.current()) return;
      reading = false;
      if (Array.isArray(reply?.models)) {
        taskModels = reply.models;
        taskModelsLoadedAt = askedAt;
      }
      hint = reply ? '全部已启用的视频模型，包含尚无任务的模型' : '模型列表刷新失败，请点击刷新重试；当前保留上次结果';
      changed();
    },
    cancel() {
      reads.end();
      reading = false;
    },
  };
}
