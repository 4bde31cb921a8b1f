/*
 * Checks the presets as plain functions: the options built from an address, the recognition of
 * those options afterwards, and the reshaping of Linghui's and Vinted's models. Nothing is
 * fetched; the models and the catalog are literals. Options from one module are handed to the
 * recognisers of another, so a Chaosheng path changed in only one of the two fails here.
 */
import { expect, test } from 'vitest';
import { LINGHUI_BASE_URL, VINTED_BASE_URL, WANXIANG_BASE_URL } from '../../../rules/upstream-addresses.ts';
import { linghuiDiscoveredModel, linghuiGenerationInput } from './linghui.ts';
import { caigouProviderOptions, chaoshengProviderOptions, linghuiProviderOptions, wanxiangProviderOptions } from './options.ts';
import { isChaoshengVideoCall, isVintedProvider, isWanxiangVideoCall } from './recognisers.ts';
import { vintedRozudovuModels } from './vinted.ts';

test('the API version is put before the paths if the address has none', () => {
  expect(caigouProviderOptions().models_path).toBe('/models');
  expect(caigouProviderOptions('https://api.caigou.example/').default_model_config?.query_path).toBe('/api/v1/tasks/{id}');
  expect(linghuiProviderOptions(`${LINGHUI_BASE_URL}/v3/`).models_path).toBe('/models');
  expect(() => linghuiProviderOptions(`${LINGHUI_BASE_URL}/api`)).toThrow();
});

test('a provider is recognised by its address and its call settings', () => {
  const there = { baseUrl: WANXIANG_BASE_URL };
  const call = wanxiangProviderOptions().default_model_config;
  expect(isWanxiangVideoCall(there, call)).toBe(true);
  expect(isWanxiangVideoCall(there, { ...call, create_method: 'PUT' })).toBe(false);
  expect(isWanxiangVideoCall(there, { create_path: `${call?.create_path}?a` })).toBe(false);
  // Adds a login to the address. An origin leaves logins out, so it is isPlainAddress that has to
  // reject this one.
  expect(isWanxiangVideoCall({ baseUrl: WANXIANG_BASE_URL.replace('//', '//me@') }, call)).toBe(false);
  const open = chaoshengProviderOptions().default_model_config;
  expect([open, { ...open, request_config: {} }].map(config => isChaoshengVideoCall(there, config))).toEqual([true, false]);
  // '//a.' makes a subdomain, which counts as Vinted. '//a' makes a different, longer host name
  // with the same ending, which must not.
  expect(['//a.', '//a'].map(start => isVintedProvider(VINTED_BASE_URL.replace('//', start)))).toEqual([true, false]);
});

test('model ids from Linghui get a prefix, and numbered mentions in prompts become English', () => {
  const model = linghuiDiscoveredModel(LINGHUI_BASE_URL, { id: 'fast' });
  expect(model).toMatchObject({ id: 'linghui-fast', providerCallConfig: { request_config: { upstream_model: 'fast' } } });
  expect(linghuiGenerationInput({ input: { prompt: '@图片12 @视频' } }).input.prompt).toBe('@Image12 @视频');
  expect(() => linghuiGenerationInput({ input: { media: [{ type: 'first_frame' }] } })).toThrow('首尾帧');
});

test("Vinted's schemas become abilities, as long as the catalog is valid", () => {
  // One entry covers the three kinds of limit: images have a maximum, videos have a field but no
  // maximum, and audio has no field.
  const entry = {
    id: 'v',
    kind: 'video',
    available: true,
    input_modes: ['frames'],
    'x-canvas-inputs': { image: 'pictures', video: 'clips' },
    input_schema: { properties: { pictures: { maxItems: 2 } } },
    parameter_schema: { properties: { duration: { minimum: 0, maximum: 40, multipleOf: 10 } } },
  };
  const catalog = { status: 'ready', revision: '1', valid_until: '2999-01-01', models: [entry, { ...entry, available: false }] };
  // The multiples of 10 from 0 to 40 are cut to 10, 20 and 30, since only 1 to 30 seconds are
  // considered. The single expected element also proves that the unavailable entry was dropped.
  expect(vintedRozudovuModels(catalog)).toMatchObject([
    { durations: [10, 20, 30], max_images: 2, max_videos: null, max_audios: 0, supportsLastFrame: true },
  ]);
  expect(() => vintedRozudovuModels({ ...catalog, valid_until: '2020-01-01' })).toThrow('已过期');
});
