// An account's choice between the site's image service and one of its own. The simulated cloud keeps no API keys and never calls
// the account's own service.
import { type Call, type Json, Refusal, type Route, text } from '../core/http.ts';
import type { Cloud } from '../index.ts';

interface Choice {
  source: 'site' | 'custom';
  custom?: { endpoint: string; model: string; keyConfigured: true };
}

const SAMPLE_MODELS = ['image-standard', 'image-detail', 'image-fast'];
const invalid = (message: string) => new Refusal(400, message, { code: 'invalid_input' });

export const ownImageServiceRoutes = ({ state, images }: Cloud): Route[] => {
  const choices = state.table<Choice>('image-choices');
  const choiceOf = (call: Call): Choice => choices.get(call.account.username) ?? { source: 'site' };

  function settingsOf({ source, custom }: Choice): Json {
    const site = { model: images.settings().model, configured: images.settings().enabled };
    const inForce = source === 'site' ? site : { ...custom, configured: true };
    return { purpose: 'image', source, selectionSource: source, ...inForce, site, custom };
  }

  /** Reads the choice in a request. The key may be missing if the user has already given one for the same origin. */
  function read(call: Call): Choice {
    const { body } = call;
    const before = choiceOf(call);
    if (body.source === 'site') return { ...before, source: 'site' };
    const endpoint = text(body.endpoint, 500);
    const model = text(body.model, 200);
    const address = URL.parse(endpoint);
    if (body.source !== 'custom' || address?.protocol !== 'https:') throw invalid('接口地址须为 HTTPS 地址');
    if (!model && !body.listModels) throw invalid('请填写模型名称');
    if (!text(body.apiKey) && URL.parse(before.custom?.endpoint ?? '')?.origin !== address.origin)
      throw invalid('请填写 API Key');
    return { source: 'custom', custom: { endpoint, model, keyConfigured: true } };
  }

  const path = '/api/image-generation/settings';
  return [
    { method: 'GET', path, access: 'account', answer: call => ({ settings: settingsOf(choiceOf(call)) }) },
    {
      method: 'PUT',
      path,
      access: 'account',
      answer(call) {
        const settings = settingsOf(choices.set(call.account.username, read(call)));
        return { settings, effective: settings };
      },
    },
    {
      method: 'POST',
      path: '/api/image-generation/test',
      access: 'account',
      answer: call => ({ demo: true, models: read(call).source === 'site' ? [images.settings().model] : SAMPLE_MODELS }),
    },
  ];
};
