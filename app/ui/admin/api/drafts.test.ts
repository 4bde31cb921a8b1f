/*
 * Tests the rules behind the API tab's forms without drawing them: stored records become drafts,
 * drafts are edited as an operator would, and the resulting request bodies or errors are compared.
 * The same few fixtures serve the model form, the provider form and discovery, so a changed value
 * in them affects several groups. The last test covers watermark regions and stands apart from
 * these fixtures.
 */
import { describe, expect, test } from 'vitest';
import { WANXIANG_BASE_URL, WANZHOU_BASE_URL } from '../../../rules/upstream-addresses.ts';
import type { ModelCallConfig, UpstreamProvider, VideoModelCatalogEntry } from '../../../rules/video-models.ts';
import { wanxiangProviderOptions } from '../presets/options.ts';
import {
  discoveredDraft,
  updateDependentFields,
  reconcileWithCatalog,
  type ModelDraft,
  modelBody,
  modelDraftOf,
  variantDraftOf,
} from './models/model-draft.ts';
import { upscaleDraftOf } from './models/upscale-option.ts';
import { factsOf, resolveDiscoveredModel, withPresets } from './providers/discovered.ts';
import { type ProviderDraft, providerBody, providerDraftOf } from './providers/provider-draft.ts';
import { aspectOf, Regions } from './watermark/regions.ts';

/**
 * Discovery relies on "usual" and channel "a" to recognise a sold model, and the provider tests
 * rely on `fixed` already having a member to merge with.
 */
const DEFAULTS: ModelCallConfig = {
  request_mode: 'json',
  create_method: 'POST',
  query_method: 'GET',
  create_path: '/v2/make',
  query_path: '/v2/make/{id}',
  success_values: ['done'],
  request_config: { upstream_model: 'usual', processing_values: ['busy'], fixed: { channel: 'a' } },
};
/**
 * `apiKeyConfigured` is true, so a body without a key is acceptable until the address moves to
 * another origin.
 */
const provider = (id: number, default_model_config: ModelCallConfig = {}): UpstreamProvider => ({
  id,
  name: `渠道 ${id}`,
  apiBaseUrl: 'https://one.example/v1',
  apiKeyConfigured: true,
  enabled: true,
  providerOptions: { auth_type: 'bearer', default_model_config },
});
/**
 * Provider 2 has no defaults, so anything left over from provider 1 shows up after a switch.
 */
const providers = [provider(1, DEFAULTS), provider(2)];
/**
 * The values are deliberately uneven: nulls, a zero limit, a label that differs from its
 * resolution, and a prompt with a leading space. A conversion that tidies any of them fails the
 * round trip below.
 */
const MODEL = {
  id: 'sold',
  name: '在售',
  apiConfigId: '1',
  resolutions: [{ label: '4K', resolution: '4kpp', price: 0.5, apiPrice: null }],
  billingMode: 'per_second',
  durations: [5, 45],
  supportsAudio: true,
  supportsVideo: false,
  eyeMaskEnabled: true,
  eyeMaskMode: 'soft-black',
  callConfig: {},
  allowedRatios: null,
  requiresMedia: false,
  supportsFirstFrame: true,
  supportsLastFrame: false,
  maxImages: null,
  maxAudios: 2,
  maxVideos: 0,
  privateFixedPrompt: ' 尾句',
} satisfies VideoModelCatalogEntry;
const context = {
  providers,
  models: [MODEL, { id: 'other' }],
  eyeMaskMode: 'soft-black',
  privateFixedPromptSupported: true,
} as const;

describe('the model form', () => {
  test.each<ModelCallConfig>([
    {},
    { request_config: { upstream_model: 'usual' } },
    { request_config: { video_upscale: { enabled: false, field: 'hd', on: '1080p', off: false } } },
    DEFAULTS,
  ])('saving without edits changes nothing: %j', callConfig => {
    // Draft and body must be exact inverses, so opening and saving a model can't write the
    // provider's defaults into its own `callConfig`. The last case equals those defaults and must
    // still be kept.
    expect(modelBody(modelDraftOf({ ...MODEL, callConfig }, providers), context)).toEqual({ ...MODEL, callConfig });
  });

  test('after a change of provider, a typed upstream model stays, but the old defaults are gone', () => {
    const draft = modelDraftOf(MODEL, providers);
    // Typed before the switch, so updateDependentFields has to tell this text from the texts that
    // came from provider 1.
    draft.call.upstream_model = 'typed';
    draft.apiConfigId = '2';
    updateDependentFields(draft, 'apiConfigId', providers);
    expect(modelBody(draft, context).callConfig).toEqual({ request_config: { upstream_model: 'typed' } });
    // An independent model carries a complete call configuration. Provider 2 offers no path, so
    // the general one appears.
    expect(modelBody({ ...draft, independent: true }, context).callConfig).toMatchObject({
      create_path: '/v1/videos',
      create_method: 'POST',
    });
  });

  const dearer = { ...MODEL, resolutions: [{ ...MODEL.resolutions[0]!, price: 0.9 }] };
  test('keeps a price that another operator has set, and recognises its own save after a lost reply', () => {
    const draft = modelDraftOf(MODEL, providers);
    // Another operator's change of name and durations alone doesn't interrupt the edit; a change
    // of price does.
    reconcileWithCatalog(draft, [{ ...MODEL, name: '改名', durations: [5] }]);
    draft.name = '新名';
    // The error comes once. The second call with the same catalog passes, and the draft then holds
    // the new price 0.9 together with the operator's own name.
    expect(() => reconcileWithCatalog(draft, [dearer])).toThrow('价格已被其他管理员修改');
    reconcileWithCatalog(draft, [dearer]);
    expect(modelBody(draft, context)).toEqual({ ...dearer, name: '新名' });

    // An empty `originalId` marks a new model, and `unanswered` holds the body whose reply was
    // lost. Since "sold" is already in the catalog, saving again is refused at first.
    const fresh = { ...modelDraftOf(dearer, providers), originalId: '', unanswered: dearer };
    expect(() => modelBody(fresh, context)).toThrow('已被使用');
    // The catalog's price is 0.5 but 0.9 was sent, so this entry is not taken for the draft's own
    // save.
    reconcileWithCatalog(fresh, [MODEL]);
    expect(fresh.originalId).toBe('');
    // Now the entry equals what was sent, so the draft becomes an edit of that model and its id no
    // longer counts as taken.
    reconcileWithCatalog(fresh, [dearer]);
    expect(modelBody(fresh, context)).toEqual(dearer);
  });

  // The blank first row is skipped but still counted, so the error names row 2, as the operator
  // sees it.
  const priced = (price: number, apiPrice?: number) => ({
    variants: [variantDraftOf({}), variantDraftOf({ resolution: '720p', price, apiPrice })],
  });
  // Starts from a valid upscale option so that the one changed member is what gets refused. An
  // `off` of "true" collides with the `on` value that the draft fills in.
  const inline = (more: object) => ({ upscale: { ...upscaleDraftOf({ enabled: true, field: 'hd' }), ...more } });
  // An id becomes a path segment in modelPath, and encodeURIComponent leaves ".." unchanged, which
  // a URL resolves to the parent path. The second column is a fragment: toThrow looks for it
  // within the message.
  test.each<[Partial<ModelDraft>, string]>([
    [{ id: 'a/b' }, '模型标识需为'],
    [{ id: '..' }, '模型标识需为'],
    [{ id: '𠀀' }, '模型标识需为'],
    [{ id: 'other' }, '已被使用'],
    [{ originalId: '' }, '已被使用'],
    [{ originalId: 'deleted', id: 'deleted' }, '模型已变化'],
    [{ apiConfigId: '' }, '所属接口'],
    [priced(-1), '第 2 行分辨率：网页价格须为'],
    [priced(1, Number.NaN), '第 2 行分辨率：API 价格须为'],
    [{ variants: [variantDraftOf({})] }, '请至少填写一行'],
    [{ maxImages: '1.5' }, '素材上限'],
    [inline({ off: 'true' }), '不能相同'],
    [inline({ on: 'yes' }), '视频超分开启值需填写 JSON'],
    [inline({ field: 'a.__proto__' }), '字段路径无效'],
  ])('refuses %j', (change, text) => {
    // Each change replaces whole members of an otherwise valid draft.
    expect(() => modelBody({ ...modelDraftOf(MODEL, providers), ...change }, context)).toThrow(text);
  });
});

describe('the provider form', () => {
  const edited = (change: Partial<ProviderDraft>) => providerBody({ ...providerDraftOf(providers[0]), ...change });

  test('keeps the default call configuration, even if its fields were emptied', () => {
    expect(edited({}).providerOptions.default_model_config).toEqual(DEFAULTS);
    // The call fields here are those of a blank form, yet the stored defaults survive.
    expect(edited({ call: providerDraftOf().call }).providerOptions.default_model_config).toEqual(DEFAULTS);
  });

  // An origin includes the scheme, so http instead of https on the same host already needs the key
  // again, and a key of spaces counts as missing. The activation code is asked for even when the
  // address ends in a slash.
  test.each<[Partial<ProviderDraft>, string]>([
    [{ extra_headers_json: '{' }, 'Extra Headers 的 JSON 格式不正确'],
    [{ extra_headers_json: '[]' }, 'Extra Headers 需要填写 JSON 对象'],
    [{ base_url: 'http://one.example/v1' }, '请重新填写 API Key'],
    [{ base_url: 'https://two.example', api_key: ' ' }, '请重新填写 API Key'],
    [{ base_url: `${WANZHOU_BASE_URL}/`, stored: undefined }, '晚舟卡密'],
    [{ base_url: WANZHOU_BASE_URL, wanzhouActivation: 'ab...' }, '晚舟卡密'],
  ])('refuses %j', (change, text) => expect(() => edited(change)).toThrow(text));

  // An empty `apiKey` in the body means that no new key was entered. Another path on the same
  // origin allows that, and so does a provider without authentication. The activation code is
  // trimmed and joins channel "a" instead of replacing it.
  test('needs the key again only for another origin, and adds an activation code to the fixed values', () => {
    expect(edited({ base_url: 'https://one.example/v2' }).apiKey).toBe('');
    expect(edited({ base_url: 'https://two.example', auth_type: 'none' }).apiKey).toBe('');
    const { providerOptions } = edited({ base_url: WANZHOU_BASE_URL, api_key: 'new', wanzhouActivation: ' card ' });
    expect(providerOptions.default_model_config?.request_config?.fixed).toEqual({ channel: 'a', activationCode: 'card' });
  });
});

describe('discovery', () => {
  // Both "taken" and "provider-1-taken" belong to provider 2, so they block ids without counting
  // as provider 1's own models.
  const models = [MODEL, { id: 'taken', apiConfigId: '2' }, { id: 'provider-1-taken', apiConfigId: '2' }];
  const discoveryContext = { provider: provider(1, DEFAULTS), models };

  test('finds a model that is already sold, and a free id for a new one', () => {
    // MODEL has an empty `callConfig`, so the match must come from the provider's defaults. The
    // same upstream id on channel "b" is a different model.
    expect(resolveDiscoveredModel({ id: 'usual', channel: 'a' }, discoveryContext).existing).toBe(MODEL);
    expect(resolveDiscoveredModel({ id: 'usual', channel: 'b' }, discoveryContext).existing).toBeUndefined();
    // "taken" is in use, then "provider-1-taken" as well, which leads to the suffix 2.
    const { candidate } = resolveDiscoveredModel({ id: 'taken' }, discoveryContext);
    expect(candidate).toMatchObject({
      id: 'provider-1-taken-2',
      providerCallConfig: { request_config: { upstream_model: 'taken' } },
    });
    expect(discoveredDraft(candidate, discoveryContext.provider)).toMatchObject({ originalId: '', independent: true });
  });

  test('a Wanxiang model sets only its upstream id', () => {
    const wanxiang = { ...provider(1), apiBaseUrl: WANXIANG_BASE_URL, providerOptions: wanxiangProviderOptions() };
    expect(withPresets([{ id: 'taken' }], { provider: wanxiang, models })).toEqual([
      { id: 'wanxiang-taken', providerCallConfig: { request_config: { upstream_model: 'taken' } } },
    ]);
  });

  // Three consecutive numbers become a range, while two numeric strings are listed singly. No
  // durations drop that part, but a limit of 0 images is a fact and is shown.
  test.each([
    [[4, 5, 6], '4–6 秒 · 最多 0 图'],
    [['5', '6'], '5/6 秒 · 最多 0 图'],
    [[], '最多 0 图'],
  ])('shows the durations %j', (durations, text) => expect(factsOf({ id: 'a', durations, max_images: 0 })).toBe(text));
});

test('a watermark region must be small and must not touch the edges', () => {
  const frame = { width: 1280, height: 544 };
  const regions = new Regions();
  // Positions and sizes are percentages. The first region reaches the right edge (60 + 40 = 100),
  // the second is just above the 40 × 50 accepted below, and the third is about 2.6 pixels wide on
  // a 1280 pixel frame.
  for (const refused of [
    { x: 60, y: 1, w: 40, h: 10 },
    { x: 1, y: 1, w: 40.01, h: 50 },
    { x: 1, y: 1, w: 0.2, h: 10 },
  ])
    expect(() => regions.applyDrawn(refused, frame)).toThrow();
  // 1.004 is stored as 1. The frame 1280 × 544 reduces by 32 to the aspect 40:17.
  regions.applyDrawn({ x: 1.004, y: 1, w: 40, h: 50 }, frame);
  expect(regions.profiles()).toEqual({ [aspectOf(frame)]: { x: 1, y: 1, w: 40, h: 50 } });
  // An empty width leaves the 16:9 region incomplete, and incomplete() reports it by its aspect.
  regions.type('16:9', { x: '1', y: '1', w: '', h: '5' });
  expect([regions.incomplete(), regions.otherAspects('16:9').at(-1)]).toEqual(['16:9', '40:17']);
});
