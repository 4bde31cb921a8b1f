/*
 * Drives the studio through the HTTP paths of a simulated cloud and checks answers, charges,
 * replays, errors and saved choices. Each test gets a new cloud and a client for the account
 * `demo`, and the cloud is closed afterwards. `NOVEL` goes in and `SCREENPLAY` must come out of
 * the adaptation; the same screenplay is then the input for extraction and splitting. The request
 * id is fixed, so repeated posts and `reread` within a test concern one request.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { createClock } from '../core/clock.ts';
import { createCloud, type SimulatedCloud } from '../index.ts';
import { type Client, client } from '../test-client.ts';

const ROOT = '/api/script-assets';
/**
 * Tied to `SCREENPLAY`, which must equal its adaptation character for character, so change both
 * together. The last speech names nobody, and the expected script gives it to 沈青禾.
 */
const NOVEL = `第一章 雨夜来客
入夜，江边的渡口起了雾。沈青禾撑着油纸伞走上石阶，她穿一身月白长裙。
“姑娘，今夜不开船了。”船夫说。
“我等一个人。”沈青禾轻声道，“他说过会来。”
她走进了悦来客栈。陆沉把白玉令牌推到桌上。
陆沉低声问：“东西带来了吗？”
“带来了。”`;
/**
 * Shows two rules of the adaptation: the speech that 沈青禾轻声道 interrupts becomes one line, and
 * 走进了悦来客栈 opens the second scene because the first already has more than one line.
 */
const SCREENPLAY = `第1场 渡口 夜 外
人物：沈青禾、船夫
△ 入夜，江边的渡口起了雾。沈青禾撑着油纸伞走上石阶，她穿一身月白长裙。
船夫：姑娘，今夜不开船了。
沈青禾（轻声）：我等一个人。他说过会来。

第2场 悦来客栈 夜 内
人物：陆沉、沈青禾
△ 她走进了悦来客栈。陆沉把白玉令牌推到桌上。
陆沉（低声）：东西带来了吗？
沈青禾：带来了。`;
const IDENTITY = { requestId: 'request-0001', projectId: 'project' };
const SPLIT = { ...IDENTITY, action: 'split', text: SCREENPLAY, knownAssets: [], promptPolicyVersion: 1 };
/**
 * With these headers a successful answer arrives as lines of JSON events instead of a single body.
 */
const STREAM = { 'X-Script-Stream': '1', 'X-Script-Progress': '1' };

let cloud: SimulatedCloud;
let demo: Client;
beforeEach(async () => {
  cloud = createCloud({ clock: createClock() });
  demo = await client(cloud, 'demo');
});
afterEach(() => cloud.close());

const storyboard = (body: object, headers?: Record<string, string>) => demo.post(`${ROOT}/storyboard`, body, headers);
/**
 * The default is read at each call, so after a test reassigns `demo` this asks as the new account.
 */
const reread = (by = demo) => by.get(`${ROOT}/requests/${IDENTITY.requestId}?legacy=1`);
/**
 * Collects the ledger entries of all logged requests, so an empty list means that nothing at all
 * was charged.
 */
const charges = () => cloud.log.entries.flatMap(entry => entry.ledger);

describe('answers', () => {
  it('adapts a chapter', async () => {
    const context = { episodeNumber: 1, episodeCount: 1, previousSummary: '', storyBible: '', globalPlan: '', targetSeconds: 60 };
    const { body } = await storyboard({ ...IDENTITY, action: 'adapt', text: NOVEL, instructions: '', ...context });
    expect(body).toMatchObject({ title: '雨夜来客', script: SCREENPLAY });
  });

  it('finds the people, places and things in a text, with its own sentences as evidence', async () => {
    const order = { ...IDENTITY, text: SCREENPLAY, kinds: ['character', 'scene', 'prop'], mode: 'all', designVersion: 1 };
    const assets: { name: string; evidence: string[] }[] = (await demo.post(`${ROOT}/extract`, order)).body.assets;
    // The names follow the order of `kinds`: people, then places, then things. They are full
    // names, so 白玉令牌 is expected and not 令牌.
    expect(assets.map(asset => asset.name)).toEqual(['沈青禾', '船夫', '陆沉', '渡口', '悦来客栈', '油纸伞', '白玉令牌']);
    expect(assets[0]).toMatchObject({ role: 'lead', gender: 'female', design: { prompt: expect.stringContaining('月白长裙') } });
    // Evidence has to be a verbatim part of the text, not a paraphrase.
    expect(assets.flatMap(asset => asset.evidence).every(quote => SCREENPLAY.includes(quote))).toBe(true);
  });

  it('divides a prompt document at its outer segments', async () => {
    const lines = ['说明', '分段1', '镜头1', '镜头2', '', '分段2', '镜头1'].map((text, index) => ({ line: index + 1, text }));
    const text = JSON.stringify({ question: '识别', context: { numberedPromptLines: lines } });
    const { body } = await storyboard({ ...IDENTITY, action: 'creative', task: 'chat', text });
    expect(JSON.parse(body.content).shots).toEqual([
      { title: '分段1', startLine: 1, endLine: 5 },
      { title: '分段2', startLine: 6, endLine: 7 },
    ]);
  });
});

describe('a request id', () => {
  it('is charged once, however its answer is fetched', async () => {
    // The delay runs on the simulated clock, so the request stays unfinished until the test
    // advances that clock by the same 600,000 ms.
    cloud.arm('studio.slow', { ms: 600_000 });
    const stream = await demo.fetch(`${ROOT}/storyboard`, { method: 'POST', headers: STREAM, body: JSON.stringify(SPLIT) });
    // While the first request is running, both reading it and posting it again report that state
    // and start no second run.
    expect([(await reread()).body.code, (await storyboard(SPLIT)).body.code]).toEqual([
      'request_processing',
      'request_processing',
    ]);
    cloud.clock.advance(600_000);
    // The lookbehind keeps each newline with its line. Splitting at the newline itself would leave
    // an empty last string, which `JSON.parse` rejects.
    const events = (await stream.text()).split(/(?<=\n)/).map(line => JSON.parse(line));
    expect(events.at(0)).toEqual({ type: 'progress', phase: 'waiting' });
    const { value } = events.at(-1);
    expect(value.shots[0].prompt).toMatch(/^场景：渡口\n(出场人物：.+\n)?时间：夜，外景。/);
    expect((await reread()).body).toEqual({ ...value, replayed: true });
    expect((await storyboard(SPLIT)).body).toEqual({ ...value, replayed: true });
    // An id belongs to its first body; the same id with another text is refused, not answered from
    // the stored result.
    expect((await storyboard({ ...SPLIT, text: '别的。' })).body.code).toBe('request_conflict');
    // Another account can't see the request, even with the right id.
    expect((await reread(await client(cloud, 'studio'))).body.code).toBe('script_request_missing');
    // Four posts carried the id: the stream, the repeat during processing, the replay and the
    // conflict. Together they left one charge.
    expect([charges().length, cloud.log.posts(IDENTITY.requestId)]).toEqual([1, 4]);
    expect((await demo.get('/api/user/billing')).body.records[0]).toMatchObject({ kind: 'inference', id: IDENTITY.requestId });
  });

  it.each([
    ['lowfund', { instructions: '长'.repeat(200_000), modelId: 'reason-pro' }, 402, 'insufficient_credits'],
    ['demo', { modelId: 'withdrawn' }, 503, 'not_configured'],
    ['demo', { style: 'ink' }, 400, 'invalid_input'],
  ])('keeps the error that the account "%s" got, and costs nothing (%#)', async (account, change, status, code) => {
    // `storyboard` and `reread` use this variable, so reassigning it switches both to the account
    // under test.
    demo = await client(cloud, account);
    const ended = { status, body: { ok: false, code, requestState: 'failed' } };
    // Although a stream was asked for, a failure comes with its own HTTP status and an ordinary
    // body.
    expect(await storyboard({ ...SPLIT, ...change }, STREAM)).toMatchObject(ended);
    expect(await reread()).toMatchObject(ended);
    expect(charges()).toEqual([]);
  });

  it.each([
    ['studio.partial', 'split_coverage_incomplete'],
    ['studio.cut-output', 'split_stream_recovery'],
  ] as const)('still gives the finished shots when the scenario %s cuts the answer short', async (scenario, type) => {
    cloud.arm(scenario);
    const { details } = (await storyboard(SPLIT)).body;
    expect(details).toMatchObject({ type, totalCharacters: SCREENPLAY.length });
    // The covered part ends exactly where the last finished shot ends, so the offset marks where
    // the remaining text begins.
    expect(SCREENPLAY.slice(0, details.coveredCharacters).endsWith(details.shots.at(-1).text)).toBe(true);
    expect(details.coveredCharacters).toBeLessThanOrEqual(SCREENPLAY.length / 2);
  });
});

describe('choices', () => {
  const settings = async (purpose: string) => (await demo.get(`${ROOT}/settings?purpose=${purpose}`)).body.settings;
  const choose = (purpose: string, body: object) => demo.send('PUT', `${ROOT}/settings?purpose=${purpose}`, body);

  // The choice for `assets` is saved before the general one, which shows that a later general
  // choice doesn't replace it, while `chat` follows the general model.
  it('a purpose uses the general model until the user chooses one for it, and a route applies to one project only', async () => {
    await choose('assets', { modelId: 'writer-long' });
    await choose('reasoning', { modelId: 'reason-fast' });
    expect(await settings('chat')).toMatchObject({ model: 'reason-fast', selectionSource: 'inherit' });
    expect(await settings('assets')).toMatchObject({ model: 'writer-long', selectionSource: 'custom' });
    const route = (action: string, projectId: string, more = {}) => storyboard({ action, task: 'split', projectId, ...more });
    await route('creative-route-save', 'one', { primary: { modelId: 'writer-long' }, backup: { source: 'inherit' } });
    expect((await route('creative-route-read', 'one')).body.primary).toMatchObject({ source: 'custom', model: 'writer-long' });
    expect((await route('creative-route-read', 'two')).body.primary).toEqual({ source: 'inherit' });
  });

  it('a stored key is used only for its own address', async () => {
    const own = { source: 'custom', endpoint: 'https://models.example/v1', model: 'mine', apiKey: '' };
    // The saves build on each other. An empty key fails while none is stored, the next save stores
    // one, an empty key then works for the same address, and a new address needs a key again.
    const saves = [own, { ...own, apiKey: 'secret' }, own, { ...own, endpoint: 'https://other.example' }];
    const statuses = [];
    // Sent one after another, since each result depends on what the previous save left behind.
    for (const body of saves) statuses.push((await choose('chat', body)).status);
    expect(statuses).toEqual([400, 200, 200, 400]);
  });

  it('styles come with pictures but without prompts, and are sent again only after a change', async () => {
    const { body, response } = await demo.get('/api/development-studio/script-assets/styles');
    expect(body.styles.filter((style: { preview: string }) => style.preview.startsWith('data:image/jpeg'))).toHaveLength(14);
    expect(body.styles[1].prompts).toBeUndefined();
    // The styles were read from the second root, yet their tag is valid at the first: both serve
    // the same catalogue.
    const again = async () => (await demo.get(`${ROOT}/styles`, { 'If-None-Match': response.headers.get('etag')! })).status;
    expect(await again()).toBe(304);
    // Changes the record directly in the cloud's state; the old tag must then no longer match.
    cloud.inside.studio.styles.records.patch('ink', { version: 2 });
    expect(await again()).toBe(200);
  });
});
