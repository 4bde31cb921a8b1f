// The reasoning models, and which of them answers an account's request. If the request names a model, that one answers. Otherwise
// the user's choices decide: first the choice for this task in this project (a route), then the one for the purpose, and then the
// one for the purpose "reasoning".
import type { InferenceModel } from '../../app/rules/inference-models.ts';
import { objectOf } from '../../app/rules/records.ts';
import { type Call, type Json, Refusal, text } from '../core/http.ts';
import type { State } from '../core/state.ts';

/** A model as the operators store it. Prices are in credits for a million tokens. */
interface ModelRecord extends Required<InferenceModel> {
  revision: number;
  endpoint: string;
  model: string;
  keyConfigured: boolean;
  enabled: boolean;
}

/** A choice of one of the platform's models, or of a service that the user pays for directly. The user's API key isn't stored. */
interface Choice {
  modelId: string;
  own?: { endpoint: string };
}

interface RouteChoices {
  primary?: Choice;
  backup?: Choice;
}

const PURPOSES = ['reasoning', 'assets', 'storyboard', 'chat'];
const ROUTE_TASKS = ['chat', 'split', 'analyze', 'adapt'];
const ENDPOINT = 'https://inference.davedu.example/v1';
const CAPABILITIES = {
  extractionProtocol: 2,
  assetExtractionTemplates: 1,
  assetExtractionConfig: 1,
  assetDesign: 1,
  assetInstructions: 1,
};
/** The cheapest first: it serves every account that has made no choice. */
const SAMPLE_MODELS = [
  { id: 'reason-fast', name: '快速推理', inputPrice: 2, outputPrice: 8 },
  { id: 'writer-long', name: '长文写作', inputPrice: 4, outputPrice: 20 },
  { id: 'reason-pro', name: '深度推理', inputPrice: 8, outputPrice: 32 },
];

const invalid = (message: string) => new Refusal(400, message, { code: 'invalid_input' });

export type Models = ReturnType<typeof createModels>;

export function createModels(state: State) {
  const records = state.table<ModelRecord>('inference-models');
  const choices = state.table<Choice>('inference-choices');
  const routes = state.table<RouteChoices>('creative-routes');
  if (!records.size) {
    const common = { revision: 1, endpoint: ENDPOINT, billingUnit: 'tokens', keyConfigured: true, enabled: true };
    state.together(() => {
      for (const model of SAMPLE_MODELS) records.set(model.id, { ...common, ...model, model: model.id });
    });
  }

  const offered = () => [...records.values()].filter(model => model.enabled);
  const catalog = () =>
    offered().map(({ id, name, billingUnit, inputPrice, outputPrice }) => ({ id, name, billingUnit, inputPrice, outputPrice }));
  const list = () => ({ models: offered().map(model => model.id), catalog: catalog() });
  const choiceKey = (username: string, purpose: string) => JSON.stringify([username, purpose]);

  /** If the chosen model is no longer offered, the first one that is offered takes its place. */
  function profileOf(choice: Choice | undefined) {
    const record = offered().find(model => model.id === choice?.modelId) ?? offered()[0];
    const model = choice?.own ? choice.modelId : (record?.id ?? '');
    const endpoint = choice?.own?.endpoint ?? record?.endpoint ?? '';
    const configured = Boolean(choice?.own || record?.keyConfigured);
    return { configured, keyConfigured: configured, endpoint, model, modelId: model };
  }

  const choiceFor = (username: string, purpose: string) =>
    choices.get(choiceKey(username, purpose)) ?? choices.get(choiceKey(username, 'reasoning'));

  function purposeOf(call: Call): string {
    const purpose = call.query.get('purpose') ?? 'assets';
    if (!PURPOSES.includes(purpose)) throw invalid('推理用途无效');
    return purpose;
  }

  function settingsOf(username: string, purpose: string): Json {
    const inherits = purpose !== 'reasoning' && !choices.has(choiceKey(username, purpose));
    const source = inherits ? 'inherit' : 'custom';
    return {
      purpose,
      source,
      selectionSource: source,
      ...profileOf(choiceFor(username, purpose)),
      catalog: catalog(),
      ...CAPABILITIES,
    };
  }

  /**
   * Returns undefined for "follow the general choice". For the user's own service, an empty API key is accepted only if the
   * server stays the same.
   */
  function readChoice(form: Json, before: Choice | undefined): Choice | undefined {
    if (form.source === 'inherit') return undefined;
    const modelId = text(form.modelId ?? form.model, 200);
    const endpoint = form.source === 'custom' ? text(form.endpoint, 500) : before?.own?.endpoint;
    const record = offered().find(model => model.id === modelId);
    if (record && (endpoint === undefined || endpoint === record.endpoint)) return { modelId };
    if (endpoint === undefined || !/^[\w.:/-]+$/.test(modelId)) throw invalid('所选推理模型不存在或已停用');
    if (!URL.canParse(endpoint) || new URL(endpoint).protocol !== 'https:') throw invalid('接口地址须为 HTTPS 地址');
    const sameOrigin = before?.own && new URL(before.own.endpoint).origin === new URL(endpoint).origin;
    if (!sameOrigin && !text(form.apiKey)) throw invalid('接口地址已变化，请重新填写密钥');
    return { modelId, own: { endpoint } };
  }

  function routeKey({ account, body }: Call): string {
    if (!ROUTE_TASKS.includes(String(body.task))) throw invalid('创作任务无效');
    return JSON.stringify([account.username, text(body.projectId, 200), body.task]);
  }

  function readRoute(call: Call): Json {
    const view = (choice?: Choice) =>
      choice ? { source: 'custom', ...profileOf(choice), ...CAPABILITIES } : { source: 'inherit' };
    const { primary, backup } = routes.get(routeKey(call)) ?? {};
    return { primary: view(primary), backup: view(backup) };
  }

  return {
    records,
    list,
    readRoute,

    readSettings(call: Call): Json {
      const { username } = call.account;
      const purpose = purposeOf(call);
      if (call.scenario('models.changed')) {
        const other = offered().find(model => model.id !== profileOf(choiceFor(username, purpose)).model);
        const own = choiceKey(username, purpose);
        if (other) choices.set(choices.has(own) ? own : choiceKey(username, 'reasoning'), { modelId: other.id });
      }
      return { settings: settingsOf(username, purpose) };
    },

    saveSettings(call: Call): Json {
      const purpose = purposeOf(call);
      const key = choiceKey(call.account.username, purpose);
      const choice = readChoice(call.body, choices.get(key));
      if (choice) choices.set(key, choice);
      else choices.delete(key);
      return { settings: settingsOf(call.account.username, purpose) };
    },

    test(call: Call): Json {
      // The user may ask for the list before choosing a model.
      const form = call.body.listModels ? { ...call.body, model: offered()[0]?.id } : call.body;
      readChoice(form, choiceFor(call.account.username, purposeOf(call)));
      return { ...list(), message: '连接正常', demo: true };
    },

    saveRoute(call: Call): Json {
      const key = routeKey(call);
      const before = routes.get(key);
      const read = (side: keyof RouteChoices) => readChoice(objectOf(call.body[side] ?? { source: 'inherit' }), before?.[side]);
      routes.set(key, { primary: read('primary'), backup: read('backup') });
      return readRoute(call);
    },

    /** The model that answers a request, and what its tokens cost. A service of the user's own costs nothing here. */
    serving(call: Call, task: string, purpose: string): { id: string; inputPrice: number; outputPrice: number } {
      const { username } = call.account;
      const route = routes.get(JSON.stringify([username, text(call.body.projectId, 200), task]));
      const choice = route?.primary ?? choiceFor(username, purpose);
      const id = text(call.body.modelId, 100) || profileOf(choice).model;
      if (choice?.own && choice.modelId === id) return { id, inputPrice: 0, outputPrice: 0 };
      const record = offered().find(model => model.id === id);
      if (!record?.keyConfigured)
        throw new Refusal(503, '所选推理模型未开通，请刷新模型或联系管理员', { code: 'not_configured' });
      return record;
    },
  };
}
