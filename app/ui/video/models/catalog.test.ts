/*
 * Exercises the model catalog from a raw row to the state of the generate button, against a small
 * page built in jsdom style markup. Rows go in through renderDerodoModels, or through
 * loadDerodoModels with a stubbed fetch, and the results are read back from the lookup functions,
 * the videoModels store and the text of the controls. The tests share localStorage, the document
 * and the stores, so the setup before each test resets the parts that they rely on. Saved choices
 * must be in localStorage before the render that should pick them up.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { authState } from '../account/state.ts';
import type { ReferenceImageItem, ReferenceMediaItem } from '../tasks/record.ts';
import { modelDisplayName } from './catalog.ts';
import {
  modelDurationsFor,
  modelRatiosFor,
  modelResolutionFor,
  modelUnitPriceFor,
  taskResolutionFor,
  validateTaskMedia,
} from './checks.ts';
import { syncGenerateButtonState } from './controls.ts';
import { loadDerodoModels } from './loading.ts';
import { generationPriceFor, modelPriceFor } from './prices.ts';
import { readModel } from './rows.ts';
import { renderDerodoModels } from './selects.ts';
import { type ModelCatalogRow, videoModels } from './state.ts';

const element = <T extends HTMLElement>(id: string) => document.getElementById(id) as T;
const shown = (id: string) => element(id).textContent;

/**
 * Builds a row that passes every submission check: a live source, a ready status, and at least one
 * resolution, duration and ratio. A test overrides just the field it is about, so a refusal can be
 * traced to that field.
 */
const live = (more: ModelCatalogRow = {}): ModelCatalogRow => ({
  id: 'live',
  name: '云境',
  capabilitiesSource: 'live',
  catalogStatus: 'ready',
  resolutions: [{ resolution: '720p', price: 0.5 }],
  durations: [5, 10],
  allowedRatios: ['16:9', 'adaptive'],
  billingMode: 'per_second',
  maxImages: 2,
  maxAudios: 0,
  maxVideos: 0,
  ...more,
});

beforeEach(() => {
  localStorage.clear();
  document.body.innerHTML = `<select id="derodoModel"></select><select id="modelResolutionSelect"></select><select id="ratioGroup"></select>
    <select id="duration"></select><select id="count"><option>1<option>3</select><output id="selectedModelPrice"></output>
    <p id="generationCost"></p><button id="generateBtn"></button><button id="uploadAudioBtn"></button>`;
  // The balance is one hundredth below 15, the cost of three ten-second videos at 0.5 a second, so
  // the comparison with the balance is tested right at its edge.
  Object.assign(authState, { authenticated: true, user: { username: 'demo', role: 'user', credits: 14.99 } });
  // validateTaskModelCatalog skips its comparison of accounts while the scope is undefined, which
  // lets rows be rendered directly without a load.
  videoModels.set({ modelCatalogScope: undefined });
});
afterEach(() => vi.unstubAllGlobals());

const choose = (id: string, value: string) => {
  // Setting the value from code fires no change event, so the event is dispatched by hand.
  element<HTMLSelectElement>(id).value = value;
  element(id).dispatchEvent(new Event('change', { bubbles: true }));
};

test('a catalog row is read with any of the known field names', () => {
  const read = (row: ModelCatalogRow) => readModel({ id: 'm', ...row });
  // A bare number gains the "p", a name keeps its capitals, and a value with a space inside is
  // dropped.
  expect(read({ resolutions: [1080, '720P', 'a b'] }).variants.map(one => one.resolution)).toEqual(['1080p', '720P']);
  expect(read({ capabilities: { default_resolution: '4k' }, cost: 3 }).variants).toEqual([
    { resolution: '4k', label: '', price: 3 },
  ]);
  // The full-width comma, the slash and the space all separate values, and the repeated 10 is kept
  // once.
  expect(read({ durations: '5，10/15 10' }).durations).toEqual([5, 10, 15]);
  // Half a second is dropped, since durations are whole seconds from 1 upwards.
  expect(read({ durations: [{ seconds: 4 }, { value: '8' }, 0.5] }).durations).toEqual([4, 8]);
  expect(read({ supports_audio: 'TRUE' }).capabilities.audio).toBe(true);
  expect(read({ media_types: 'image,Voice' }).capabilities).toMatchObject({ audio: true, video: false });
  // An explicit flag outweighs the list of media types.
  expect(read({ media_types: 'video', supportsVideo: false }).capabilities.video).toBe(false);
});

test('the chosen resolution stays chosen if the catalog spells it differently', () => {
  const tiers = (...names: string[]) => renderDerodoModels([{ id: 'm', resolutions: names }]);
  const saved = (value: string) => localStorage.setItem('rozudovu_derodo_resolution_v1:m', value);
  // Each case gives the saved value, the catalog's names and the expected result. An exact match
  // wins even if another spelling is listed too. Otherwise a single match that ignores capitals is
  // taken, in the catalog's spelling. A saved "2k" matches nothing, so the first listed resolution
  // is used.
  for (const [value, names, result] of [
    ['1080P', ['1080p', '720p'], '1080p'],
    ['1080p', ['1080P', '1080p'], '1080p'],
    ['1080p', ['1080P', '720p'], '1080P'],
    ['2k', ['720p', '1080p'], '720p'],
  ] as const) {
    saved(value);
    tiers(...names);
    expect(modelResolutionFor('m')).toBe(result);
  }
  // Neither row lists resolutions. The id "4k" has the form of a resolution and is used as one,
  // while "video-pro" falls through to the default.
  renderDerodoModels([{ id: '4k' }, { id: 'video-pro' }]);
  expect([modelResolutionFor('4k'), modelResolutionFor('video-pro')]).toEqual(['4k', '720p']);
  // Older versions stored the model's id as a task's resolution.
  expect(taskResolutionFor('video-pro', 'video-pro')).toBe('720p');
  // A resolution that the catalog doesn't know is still sent, after normalization, because it
  // differs from the model's id.
  expect(taskResolutionFor('video-pro', '1440')).toBe('1440p');
});

test('prices are exact to six decimals, and a missing or zero price never counts as free', () => {
  renderDerodoModels([
    { id: 'second', billingMode: 'per_second', resolutions: [{ resolution: '720p', price: 0.35 }], durations: [5] },
    { id: 'free', resolutions: [{ resolution: '720p', price: 0 }], price: 7 },
    { id: 'long', price: 0.1234567 },
  ]);
  // 0.35 × 5 seconds is 1.75 for one video, and three videos cost 5.25.
  expect([modelPriceFor('second', 5), generationPriceFor('second', 3)]).toEqual([1.75, 5.25]);
  // The zero price of the variant becomes 1 and isn't replaced by the row's price of 7. An id
  // outside the catalog also gets 1, and the seventh decimal is rounded away.
  expect(['free', 'long', 'gone'].map(modelUnitPriceFor)).toEqual([1, 0.123457, 1]);
});

test('models with the same name get different labels', () => {
  renderDerodoModels([
    { id: 'a', name: '云境', apiName: '甲' },
    { id: 'b', name: '云境', apiName: '乙' },
    { id: 'c', name: '云境', apiName: '乙' },
    { id: '__proto__', name: '原型' },
  ]);
  // The API name tells "a" apart, but "b" and "c" share theirs too, so they fall back to their
  // ids. The id "__proto__" must work like any other key.
  expect(['a', 'b', 'c', '__proto__'].map(id => modelDisplayName(id))).toEqual(['云境 · 甲', '云境 · b', '云境 · c', '原型']);
  // An inherited property such as "constructor" must not count as a model. The fallback equals the
  // id here, so it is ignored and the general label appears.
  expect(modelDisplayName('constructor', 'constructor')).toBe('本站视频模型');
});

test('a submission is refused unless the catalog confirms every part of it', () => {
  const image = (more = {}) => ({ id: '1', name: '图', status: 'ok', ...more }) as ReferenceImageItem;
  const audio = { id: '2', type: 'audio', name: '曲', status: 'ok' } as ReferenceMediaItem;
  // Returns an empty string for an accepted task, or the code and message of the refusal.
  const attempt = (row: ModelCatalogRow, images: ReferenceImageItem[] = [], media: ReferenceMediaItem[] = [], ratio = '16:9') => {
    renderDerodoModels([live(row)]);
    try {
      validateTaskMedia('live', images, media, ratio);
      return '';
    } catch (error) {
      // These flags are checked on every refusal, so an unrelated exception fails the test instead
      // of passing as a refusal.
      expect(error).toMatchObject({ videoSubmitted: false, preSubmitValidation: true });
      return `${(error as { code: string }).code} ${(error as Error).message}`;
    }
  };
  const unsent = '；视频尚未提交';
  expect(attempt({})).toBe('');
  expect(attempt({ catalogStatus: 'loading' })).toBe(
    `model_catalog_loading 当前模型正在加载，请稍候；其他已就绪模型可直接使用${unsent}`,
  );
  // One malformed ratio voids the whole list of a live model, and so does a list longer than 30,
  // as the next case shows. No default ratios or durations step in for a live model.
  expect(attempt({ allowedRatios: ['16:9', '0:1'] })).toContain('model_capabilities_unknown');
  expect(attempt({ allowedRatios: Array(31).fill('16:9') })).toContain('model_capabilities_unknown');
  expect(attempt({ durations: [] })).toContain('model_capabilities_unknown');
  expect(attempt({}, [], [], '4:3')).toBe(`model_parameters_invalid 当前模型不支持所选视频比例，请重新选择${unsent}`);
  // The limit of 0 is a known limit, so the check for unknown capabilities passes and the later
  // check refuses the sound.
  expect(attempt({ supportsAudio: false }, [], [audio])).toContain('当前模型不支持参考音频');
  // Support without a number isn't enough for a live model. Only the "provider" policy in the next
  // case lets such a task through, and then no count is enforced.
  expect(attempt({ maxImages: null, supportsImages: true }, [image()])).toContain('当前模型的参考图片能力尚未确认');
  expect(
    attempt({ maxImages: null, supportsImages: true, referenceLimitPolicy: { image: 'provider' } }, Array(20).fill(image())),
  ).toBe('');
  // First and last frames count towards the limit too: these are three pictures, and the model takes two.
  const frames = [image({ frameRole: 'first_frame' }), image({ frameRole: 'last_frame' }), image()];
  expect(attempt({}, frames)).toContain('当前模型最多支持 2 个参考图片');
  expect(attempt({ requiresMedia: true })).toContain('当前模型必须提供参考素材');
  authState.set({ user: { username: 'other', role: 'user' } });
  // The real scope is a JSON array of three entries, so this value can't match it. The scope is
  // checked first, which is why an otherwise valid row is refused.
  videoModels.set({ modelCatalogScope: '["demo"]' });
  expect(attempt({})).toContain('model_catalog_missing 账号或服务已切换');
});

test('the controls show the price that will be charged, and why nothing can be generated', async () => {
  videoModels.onChange(syncGenerateButtonState);
  const publish = async (...rows: object[]) => {
    renderDerodoModels(rows as ModelCatalogRow[]);
    // Gives callbacks that are already queued as microtasks a chance to run before the page is
    // read.
    await Promise.resolve();
  };
  await publish(live(), live({ id: 'broken', name: '断', allowedRatios: [] }));
  expect(modelDurationsFor('live')).toEqual([5, 10]);
  expect(shown('generateHint')).toBe('请先在上方选择视频模型。');
  // The select has no chosen model yet, so the stored id decides which one the next render
  // selects.
  localStorage.setItem('rozudovu_derodo_model_v4', 'live');
  element<HTMLSelectElement>('count').value = '3';
  await publish(live(), live({ id: 'broken', name: '断', allowedRatios: [] }));
  expect(shown('generationCost')).toBe('0.5 元/秒 × 10 秒 × 3 条 = 预计费用 15 元');
  // 0.5 × 10 × 3 is 15, just above the balance of 14.99.
  expect(shown('generateHint')).toBe('余额不足，本次需要 15 余额。');
  expect(element<HTMLButtonElement>('generateBtn').disabled).toBe(true);
  authState.set({ user: { username: 'demo', role: 'admin' } });
  choose('derodoModel', 'live');
  // The listener above belongs to videoModels, not authState, so the same rows are published again
  // to bring the controls up to date with the new account.
  await publish(...(videoModels.modelCatalogEntries ?? []));
  expect(shown('generationCost')).toMatch(/ · 管理员免扣费$/);
  expect(element<HTMLButtonElement>('generateBtn').disabled).toBe(false);
  // A live model with an empty list gets no standard ratios, so its option below is disabled.
  expect(modelRatiosFor('broken')).toEqual([]);
  expect([...element<HTMLSelectElement>('derodoModel').options].map(option => [option.text, option.disabled])).toEqual([
    ['请选择模型', false],
    ['云境', false],
    ['断 · 参数未完整提供', true],
  ]);
});

test('a failed refresh keeps the models usable, but an expired sign-in disables them', async () => {
  // Holds functions, because the body of a Response can be read only once. Each request takes the
  // next one, and a request beyond the queue gets status 500.
  const replies: (() => Response)[] = [];
  const asked = vi.fn(async (_url: string) => (replies.shift() ?? (() => Response.json({}, { status: 500 })))());
  vi.stubGlobal('fetch', asked);
  const list = (data: unknown) => () => Response.json({ catalogMode: 'configured', data });
  // The option at index 0 is the prompt to choose a model.
  const option = () => element<HTMLSelectElement>('derodoModel').options[1];

  replies.push(list([live()]));
  const [first, second] = await Promise.all([loadDerodoModels(), loadDerodoModels({ waitForAll: true })]);
  // Two loads started together share a single request.
  expect([first.length, second.length, asked.mock.calls.length]).toEqual([1, 1, 1]);
  localStorage.setItem('rozudovu_derodo_model_v4', 'live');

  replies.push(() => Response.json({}, { status: 503 }));
  expect(await loadDerodoModels({ silent: true })).toHaveLength(1);
  expect(option()?.disabled).toBe(false);
  expect(videoModels.modelSyncWarning).toContain('已保留上次选项');

  // Calls for the whole list during a check share one load, which starts after the check.
  replies.push(list([live()]), list([live({ price: 2 }), live({ id: 'new' })]));
  // The check takes the first reply with one row. The two calls for the whole list share the
  // second reply, which has two.
  const check = loadDerodoModels({ checkOnly: true });
  const whole = await Promise.all([loadDerodoModels(), loadDerodoModels(), check]);
  expect(whole.map(rows => rows.length)).toEqual([2, 2, 1]);

  replies.push(() => Response.json({ error: '请先登录' }, { status: 401 }));
  expect(await loadDerodoModels({ silent: true })).toEqual([]);
  // Both rows are named "云境" by now, so the label includes the id. The option stays visible but
  // disabled, and the stored choice survives for the next sign-in.
  expect([option()?.text, option()?.disabled]).toEqual(['云境 · live · 目录同步失败', true]);
  expect(localStorage.getItem('rozudovu_derodo_model_v4')).toBe('live');
  // One shared load, one failed refresh, the check, the load after it and the expired sign-in make
  // five requests.
  expect(asked).toHaveBeenCalledTimes(5);
});

test('a model can be used as soon as its own part of the catalog has loaded', async () => {
  let answer = (_reply: Response) => {};
  // Holds back the reply for group "two" until the test calls answer.
  const slow = new Promise<Response>(resolve => {
    answer = resolve;
  });
  const row = (id: string, group: string) => ({ id, catalogGroup: group, catalogStatus: 'loading', capabilitiesSource: 'live' });
  vi.stubGlobal('fetch', async (url: string) => {
    const group = new URL(url).searchParams.get('catalog_group');
    if (!group) return Response.json({ catalogMode: 'progressive', data: [row('a', 'one'), row('b', 'two'), row('c', 'three')] });
    if (group === 'two') return slow;
    return group === 'one' ? Response.json({ data: [live({ id: 'a' })] }) : Response.json({ error: '上游超时' }, { status: 500 });
  });
  // This must resolve while group "two" is still open, otherwise the test would hang here.
  await loadDerodoModels();
  const status = () => ['a', 'b', 'c'].map(id => videoModels.modelCapabilities[id]?.catalogStatus);
  await vi.waitFor(() => expect(status()).toEqual(['ready', 'loading', 'unavailable']));
  // The call comes before the answer, so it has to wait for the group that is still loading.
  const whole = loadDerodoModels({ waitForAll: true });
  answer(Response.json({ data: [] }));
  await whole;
  expect(status()).toEqual(['ready', 'unavailable', 'unavailable']);
  // The group answered without its model, so asking again is marked as pointless.
  expect(videoModels.modelCapabilities.b).toMatchObject({ catalogRetryable: false });
});
