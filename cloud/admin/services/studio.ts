// What the script studio offers to users: the reasoning models and the public art styles.
import { isId, objectOf } from '../../../app/rules/records.ts';
import { isStyleRef, STYLE_PURPOSES, type StylePrompts } from '../../../app/rules/studio-styles.ts';
import { type Call, type Json, raw, Refusal, type Route, text } from '../../core/http.ts';
import type { Cloud } from '../../index.ts';
import { stylePreview } from '../../studio/style-previews.ts';
import type { StyleRecord } from '../../studio/styles.ts';
import { invalid } from '../common.ts';
import { addressIn, askUpstream, type KeptKey, keyFor, requireRevision, UPSTREAM_TEXT_MODELS } from './upstreams.ts';

/**
 * A numeric string such as "5" is refused, not converted. Both ends of the range are accepted, so
 * a price of 0 can be saved.
 */
function tokenPriceIn(value: unknown): number {
  if (typeof value !== 'number' || value < 0 || value > 100_000) throw invalid('价格须为 0 到 100000');
  return value;
}

export const inferenceRoutes = (cloud: Cloud): Route[] => {
  const { records } = cloud.studio.models;
  // Keys have a table of their own because `list` spreads whole records into its reply. A key kept
  // inside the record would be sent along with it.
  const keys = cloud.state.table<KeptKey>('inference-keys');
  const list = () => ({
    billingUnit: 'tokens',
    modelDiscovery: true,
    settings: [...records.values()].map(record => ({ ...record, pricingConfigured: true })),
  });

  // Shared by `save` and `discover`, so both check the id, the revision and the address before
  // they settle on a key. An id without a record counts as revision 0, so a request for a new
  // model has to carry `revision: 0`.
  function connectionIn(call: Call) {
    const { id } = call.body;
    if (!isId(id, 100)) throw invalid('模型标识无效');
    const before = records.get(id);
    const revision = before?.revision ?? 0;
    requireRevision(call, revision);
    const endpoint = addressIn(call.body.endpoint);
    // For a known model the stored key is offered together with the address it was saved with, so
    // that `keyFor` can compare the two origins. For a new model nothing is offered, and an empty
    // key field ends in the refusal below.
    const key = keyFor(endpoint, call.body.apiKey, before && { address: before.endpoint, key: keys.get(id) });
    if (!key) throw invalid('请填写 API Key', 'key_required');
    return { id, revision, endpoint, key };
  }

  function save(call: Call): Json {
    const { id, revision, endpoint, key } = connectionIn(call);
    const name = text(call.body.name, 120);
    const model = text(call.body.model, 200);
    if (!name || !model) throw invalid('请填写名称并选择模型');
    const prices = { inputPrice: tokenPriceIn(call.body.inputPrice), outputPrice: tokenPriceIn(call.body.outputPrice) };
    const states = { enabled: call.body.enabled === true, keyConfigured: true, billingUnit: 'tokens' };
    // The record states `keyConfigured: true`, so it must not exist without its key. Both writes
    // therefore belong in one `together` call. The first save turns revision 0 into 1, and a
    // second request that still sends 0 gets a 409.
    cloud.state.together(() => {
      keys.set(id, key);
      records.set(id, { id, revision: revision + 1, name, endpoint, model, ...prices, ...states });
    });
    return list();
  }

  // Goes through the same checks as a save, the revision included, but writes nothing: a newly
  // typed key is used for this question and then dropped.
  function discover(call: Call): Json {
    askUpstream(call, connectionIn(call).key);
    return { models: UPSTREAM_TEXT_MODELS };
  }

  return [
    { method: 'GET', path: '/api/admin/inference-settings', access: 'admin', answer: list },
    { method: 'PUT', path: '/api/admin/inference-settings', access: 'admin', answer: save },
    { method: 'POST', path: '/api/admin/inference-settings/models', access: 'admin', answer: discover },
  ];
};

/**
 * Keeps the entries whose name is an own key of `STYLE_PURPOSES`; `Object.hasOwn` also keeps out
 * inherited names such as "constructor". Without `max` the text stays whole, because `slice(0,
 * undefined)` cuts nothing.
 */
const byPurpose = (value: unknown, max?: number): StylePrompts =>
  Object.fromEntries(
    Object.entries(objectOf(value))
      .filter(([purpose]) => Object.hasOwn(STYLE_PURPOSES, purpose))
      .map(([purpose, words]) => [purpose, raw(words).slice(0, max)]),
  );

export const styleRoutes = (cloud: Cloud): Route[] => {
  const { records } = cloud.studio.styles;
  const SUPPORTS = { studioStyles: 1, extractionTemplates: 1, studioStyleDetails: 1 };

  // The id 'none' is answered as not found even if a record had it, which matches `save`, where
  // that id is refused.
  function styleNamed(id: unknown): StyleRecord {
    const style = records.get(String(id));
    if (!style || id === 'none') throw new Refusal(404, '画风不存在或已删除', { code: 'style_not_found' });
    return style;
  }

  async function read(call: Call): Promise<Json> {
    const asked = call.query.get('id');
    if (asked === null)
      return {
        ...SUPPORTS,
        styles: [...records.values()].map(({ id, version, name, enabled }) => ({ id, version, name, enabled })),
      };
    const style = styleNamed(asked);
    // `??` replaces just null and undefined, so a style saved with an empty preview keeps the
    // empty string and `stylePreview` is not asked.
    return { ...SUPPORTS, style: { ...style, preview: style.preview ?? (await stylePreview(style.id)) } };
  }

  function save(call: Call): Json {
    const { body } = call;
    // A style that does not exist yet has version 0. The request that creates it must send
    // `version: 0`, and it is stored as version 1.
    const version = records.get(String(body.id))?.version ?? 0;
    requireRevision(call, version, 'version');
    const ref = { id: body.id, version: version + 1 };
    const name = text(body.name, 60);
    if (!isStyleRef(ref) || ref.id === 'none' || !name) throw invalid('画风名称或标识无效');
    const preview = raw(body.preview);
    // The limit counts characters of the whole data URL, not bytes of the picture. Base64 spends
    // four characters on three bytes, so 1,500,000 characters hold a picture of roughly 1.1 MB. An
    // empty preview passes, since the pattern is tested for non-empty text alone.
    if (preview.length > 1_500_000 || (preview && !/^data:image\/(?:jpeg|png|webp);base64,/.test(preview)))
      throw invalid('预览图无效');
    const style = records.set(ref.id, {
      ...ref,
      name,
      description: text(body.description, 160),
      preview,
      enabled: body.enabled === true,
      prompts: byPurpose(body.prompts),
      promptNames: byPurpose(body.promptNames, 300),
    });
    return { style };
  }

  // Deletion needs the current version too, so a style that someone else has changed in the
  // meantime is not removed on the basis of an old view.
  function remove(call: Call): Json {
    const style = styleNamed(call.body.id);
    requireRevision(call, style.version, 'version');
    records.delete(style.id);
    return {};
  }

  const path = '/api/admin/studio-styles';
  return [
    { method: 'GET', path, access: 'admin', answer: read },
    { method: 'PUT', path, access: 'admin', answer: save },
    { method: 'DELETE', path, access: 'admin', answer: remove },
  ];
};
