// The reasoning model of the current step: which may be chosen, changing it, and the check before a paid request.
import { Failure } from '../../../rules/failure.ts';
import { isReasoningModel, modelChoices, reasoningModels } from '../../../rules/inference-models.ts';
import { lockNames } from '../../../rules/stored-keys.ts';
import type { SendRequest } from '../../kit/durable-request.ts';
import { hasKey, type ModelProfile, modelRoutes, type RouteReading } from '../../kit/model-route.ts';
import { latestRunOnly } from '../../kit/scope.ts';
import type { PreflightInput, StudioController } from '../studio/contract.ts';
import type { ScriptPage } from './page.ts';

const NOT_OPEN = '平台服务尚未开通，请联系管理员';
/**
 * `preflight` uses `storyboard` for an action that isn't listed here.
 */
const PURPOSES: Record<string, string> = { extract: 'assets', adapt: 'reasoning' };

/**
 * Refuses an extraction that uses a feature the service doesn't report as 1 in its profile. With
 * `extractionConfigVersion` 2, both the templates and the configuration flag are needed; with 1,
 * only the configuration flag. Unused features aren't checked.
 */
function checkExtraction({ extractionConfigVersion, designVersion, instructions }: PreflightInput, profile: ModelProfile): void {
  if (extractionConfigVersion === 2 && profile.assetExtractionTemplates !== 1)
    throw new Failure('后台分类提取模板服务尚未更新，请更新服务后使用默认模板；也可先上传或选择自己的提示词');
  if (extractionConfigVersion && profile.assetExtractionConfig !== 1)
    throw new Failure('资产提取设置服务尚未更新，请更新服务后使用新模板及来源设置');
  if (designVersion === 1 && profile.assetDesign !== 1)
    throw new Failure('资产视觉设计服务尚未更新，请更新服务后重新提取；现有资产仍可编辑和生图。');
  if (instructions && profile.assetInstructions !== 1)
    throw new Failure('资产提示词服务尚未更新，请等待服务器更新后使用自定义资产提示词。');
}

export type Models = ReturnType<typeof createModels>;

/**
 * Takes the studio as a function, because the studio is created after the models and needs them
 * itself.
 */
export function createModels(
  page: ScriptPage,
  request: SendRequest,
  studio: () => Pick<StudioController, 'task' | 'purpose' | 'requiresModel'>,
) {
  const routes = modelRoutes(request, '推理配置读取不完整，请刷新重试');
  const loads = latestRunOnly();
  let reading: RouteReading | undefined;
  let listed: string[] = [];
  let loading = false;
  /** The task that the list was last read for. */
  let askedFor: string | undefined;

  /** Extraction has no project setting. Without a task, only the account's settings are read. */
  const placeOf = (task: string, purpose: string) => ({
    purpose,
    task: task === 'extract' ? undefined : task,
    projectId: page.projectId,
  });
  const currentPlace = () => placeOf(studio().task() ?? 'split', studio().purpose());

  async function load(): Promise<void> {
    if (page.busy || !page.doc) return;
    if (!studio().requiresModel()) return page.render();
    const turn = loads.begin();
    // Set before the first wait. The redraws below may call `follow`, which would otherwise start
    // another load for the same task each time.
    askedFor = studio().task();
    loading = true;
    // Without a reading, `choose` refuses and the list is disabled, so nobody can pick from the
    // previous step's models.
    reading = undefined;
    listed = [];
    page.render();
    try {
      const found = await routes.read(currentPlace());
      if (!turn.current()) return;
      reading = found;
      // The catalog fills the list until the service answers, and stays there if no endpoint or
      // key is set.
      listed = (found.general.catalog ?? []).map(model => model.id);
      page.render();
      if (!found.profile.endpoint || !hasKey(found.profile)) {
        if (studio().requiresModel()) page.status('平台服务尚未配置，请联系管理员，再刷新模型。');
        return;
      }
      const { models } = await routes.list(found);
      if (!turn.current()) return;
      listed = reasoningModels(Array.isArray(models) ? models : []);
      if (!isReasoningModel(found.profile.model) && studio().requiresModel())
        page.status('请选择推理模型，生图、视频和音频模型不能用于改编。', true);
    } catch (error) {
      if (turn.current()) page.report(error);
    } finally {
      // An outdated run must leave `loading` alone, because it now belongs to the newer run.
      if (turn.current()) loading = false;
      page.render();
    }
  }

  /** Called at every redraw: the step may have changed while the page was busy, and `load` does nothing then. */
  function follow(): void {
    if (!page.locked() && studio().requiresModel() && askedFor !== studio().task()) void load();
  }

  async function choose(id: string): Promise<void> {
    // The reading that the user chose from. It is compared with the state at the time of the
    // change, so a choice made for one step can't be stored for another.
    const expected = reading;
    // Redraw, so that the list shows the old model again if the choice is refused.
    page.render();
    if (!isReasoningModel(id) || page.busy || loading || !expected || id === expected.profile.model) return;
    loading = true;
    page.modelChanging = true;
    await page.attempt(async () => {
      reading = await routes.change({
        lock: lockNames.novelModel(page.owner),
        expected,
        check() {
          const { task, purpose } = currentPlace();
          if (task !== expected.task || purpose !== expected.purpose) throw new Failure('制作步骤已变化，请刷新模型');
        },
        changedText: '模型配置已变化，请刷新模型',
        save: found => routes.saveModel(found, id),
      });
      // The answer must name the chosen model. If it names another, the page keeps that reading
      // and shows an error.
      if (reading.profile.model !== id) throw new Failure('模型切换未确认，请刷新检查');
      page.status(`已选择推理模型：${id}`);
    });
    // `attempt` shows a failure instead of throwing it, so the page is unlocked after a refused
    // change too.
    loading = false;
    page.modelChanging = false;
    page.render();
  }

  // Reads the settings afresh instead of using `reading`, which may be out of date or belong to
  // another step, and returns the model to use. For example, `split-episodes` is read as task
  // `split` with purpose `storyboard`, and `extract` has purpose `assets` and no task.
  async function preflight(action: string, input: PreflightInput): Promise<string> {
    const { profile } = await routes.read(
      placeOf(action === 'split-episodes' ? 'split' : action, PURPOSES[action] ?? 'storyboard'),
    );
    if (action === 'extract') checkExtraction(input, profile);
    if (!isReasoningModel(profile.model) || !profile.endpoint) throw new Failure(NOT_OPEN);
    return profile.model;
  }

  function options(): { value: string; choices: { value: string; label: string }[] } {
    const model = reading?.profile.model;
    // The label of the empty choice tells three cases apart: a model is set, the settings were
    // read but name no model, or nothing has been read yet.
    const empty = { value: '', label: model ? '选择推理模型' : reading ? NOT_OPEN : '请选择推理模型' };
    return {
      value: isReasoningModel(model) ? model : '',
      choices: [empty, ...modelChoices(model, listed, reading?.general.catalog)],
    };
  }

  return { load, follow, choose, preflight, options, loading: () => loading, isRead: () => Boolean(reading), end: loads.end };
}
