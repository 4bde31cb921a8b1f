/*
 * Checks how prompts are read and how their assets are bound, as tables of short prompts with the
 * results expected. The first two tables need only text: the sections and speakers of a prompt,
 * and the names that a declaration lists. The later tests plan whole shots against the shared
 * `LIBRARY` and compare previews, issues and fingerprints. Lists are compared in order, not just
 * by content.
 */
import { expect, test } from 'vitest';
import { buildAutomationBindingPlan, type PlanAsset } from './binding-plan.ts';
import { declarationNames } from './declarations.ts';
import { parseAutomationPrompt } from './prompt-parser.ts';
import { asksForSameVideo, batchBindingPreview, inferredVoiceRoles, planBatchShot } from './shot-plan.ts';

const NAMES = ['林川', '老郑'];

// `阿福：走吧` gives a section, because an unknown name before unquoted words is a speaker only if the
// notes contain 台词. In `台词：镜头1：阿福：走吧` the notes start with the section label 台词 and then gain the
// peeled headings 台词 and 镜头1, so 台词 appears twice.
test.each<[prompt: string, chunks: string[], speakers: string[]]>([
  ['', [], []],
  ['镜头 2：近景\nScene: 竹林\nNote: x', ['镜头2=近景', '场景=竹林', 'Note=x'], []],
  ['1. **出现人物**：林川；场景：竹林', ['出场人物=林川；', '场景=竹林'], []],
  ['【场景】竹林【道具】青霜剑【音效】风', ['场景=竹林', '道具=青霜剑【音效】风'], []],
  ['【老郑】：站住', [], ['老郑']],
  ['林川：“注意：快走”；老郑（画外音）：“好”', [], ['林川', '老郑 画外音']],
  ['阿福：走吧', ['阿福=走吧'], []],
  ['台词：镜头1：阿福：走吧', ['台词=镜头1：阿福：走吧'], ['阿福 台词 台词 镜头1']],
  ['台词：\n阿福 — 走吧', ['台词=阿福 — 走吧'], ['阿福 台词']],
  ['林川说\n“走吧”', [], ['林川']],
  ['林川\n\n“走吧”', [], []],
  ['林川（压低\n声音）：走吧', [], ['林川 压低\n声音']],
  ['风格参考：\n林川：“走吧”', ['风格参考=林川：“走吧”'], []],
  ['| 场景 | 备注 |\n|---|---|\n| 竹林 | 夜 |', ['场景=竹林'], []],
  ['| 人物 | 台词 | 声音 |\n| 林川 | 走吧 | 旁白 |', [], ['林川 旁白']],
  ['| 道具 | 剑 | 伞 |\n| 老郑 | 好 | 低声 |', ['道具=剑、伞'], ['老郑 低声']],
])('reads the layout of %j', (prompt, chunks, speakers) => {
  const parsed = parseAutomationPrompt(prompt, NAMES);
  expect(parsed.chunks.map(({ label, value }) => `${label}=${value}`)).toEqual(chunks);
  expect(parsed.dialogues.map(({ role, annotation }) => `${role} ${annotation}`.trim())).toEqual(speakers);
});

test.each([
  ['["林 川", "竹林"]', ['林 川', '竹林']],
  ['林川（黑衣，持剑）、【老郑】 竹林', ['林川:黑衣,持剑', '老郑', '竹林']],
  ['林川=@，竹林=@\n- 青霜剑\n他们在竹林里说：\n老郑', ['林川=@', '竹林=@', '青霜剑']],
  ['林川\n\n老郑', ['林川']],
])('finds the names that %j declares', (value, names) => {
  expect(declarationNames(value, NAMES).map(({ name, annotation }) => (annotation ? `${name}:${annotation}` : name))).toEqual(
    names,
  );
});

const asset = (name: string, more: Partial<PlanAsset> = {}): PlanAsset => ({ id: name, name, ...more });
/**
 * Ann and its full-width twin share one name key, and 顾 and 林 also begin longer names, which must
 * win where they match.
 */
const LIBRARY = [
  ...['林川', '竹林', '青霜剑', '雨 夜'].map(name => asset(name)),
  asset('林川 · 音色', { kind: 'audio' }),
  asset('走位', { mimeType: 'video/mp4' }),
  asset('Ann'),
  asset('ＡＮＮ'),
  asset('旧宅', { mediaMissing: true }),
  ...['顾', '顾望舒', '林', '林抱朴'].map(name => asset(name)),
];
const unsure = (name: string) => `${name}：有提及但无法确定本镜头是否出场`;

test.each<[text: string, preview: string, issues: string[]]>([
  ['林川缓缓走进竹林，拔出青霜剑', '林川=@图1', [unsure('竹林'), unsure('青霜剑')]],
  [
    '主体：竹林=@，林川=@图1\n正文：@林川 在 @{雨 夜} 里',
    '竹林=@图1，林川=@图2，雨 夜=@图3',
    ['@图1：未找到对应编号素材，将保留原提示词，可在详情中调整素材'],
  ],
  ['顾望舒走进来，林抱朴抱拳。顾提灯', '顾望舒=@图1，林抱朴=@图2，顾=@图3', []],
  ['不要出现@林川', '', ['林川：引用与否定描述冲突']],
  ['人物：林川（未出场）', '', ['主体“林川”含不明确描述']],
  ['场景：街\n旁白：林川：“@竹林 到了”', '林川 · 音色=@林川 · 音色', ['街：缺少图片资产']],
  ['阿福：“走吧”', '', ['阿福：缺少图片资产', '阿福：未绑定人物音色']],
  ['视频参考：@走位\n场景：竹林\n林川：“走”', '走位=@视频1，竹林=@图1，林川=@图2，林川 · 音色=@林川 · 音色', []],
  ['主体：ann、旧宅', '', ['ＡＮＮ：存在同名资产，可在详情中选择', '旧宅：原文件已失效，请在资产库重新上传']],
  ['陷入回忆', '', ['本镜头包含回忆或想象，建议查看引用属于实际呈现的画面']],
  ['一阵风', '', ['未识别到明确的出场资产']],
])('binds the right assets for %j', (text, preview, issues) => {
  const plan = planBatchShot({ text }, LIBRARY);
  expect([batchBindingPreview(plan), plan.issues]).toEqual([preview, issues]);
});

test("the user's choice replaces what was found, and never binds a renamed asset", () => {
  const selection = [
    { assetId: '竹林', name: '旧名' },
    { assetId: '青霜剑', name: '青霜剑' },
  ];
  const plan = planBatchShot({ text: '@林川 拿起 @图1', selection }, LIBRARY);
  expect([batchBindingPreview(plan), plan.automatic.map(({ name }) => name)]).toEqual(['青霜剑=@图1', ['林川']]);
  expect(plan.unbound).toEqual(['林川', '旧名']);
  expect(plan.issues).toEqual(['旧名：手选素材已删除或改名，本次不引用该素材', '旧名：素材已变更或不可用，本次不引用该素材']);
  expect(planBatchShot({ text: '@林川', selection: [] }, LIBRARY).bindings).toEqual([]);
  // This plan doesn't pass through `asReminder`, so the issue keeps its request to check, which
  // batch plans cut off.
  expect(buildAutomationBindingPlan('林川走进竹林', LIBRARY, { excluded: ['林川', '竹林'] }).issues).toEqual([
    '未识别到明确的出场资产，请核对本镜头引用',
  ]);
});

test.each<[chosen: string[] | undefined, unbound: string[], issues: number]>([
  [undefined, ['ＡＮＮ', '老郑'], 3],
  [['ＡＮＮ'], ['老郑'], 2],
  [['ＡＮＮ', '竹林'], ['老郑'], 1],
  [[], ['ＡＮＮ', '老郑'], 3],
])('with the choice %j, names that were not chosen stay unbound and keep their reminders', (chosen, unbound, issues) => {
  // Without a choice the selection must stay undefined, because an empty list is itself a choice.
  const selection = chosen?.map(name => ({ assetId: name, name }));
  const plan = planBatchShot({ text: '主体：ann\n正文：@老郑 走过竹林', selection }, LIBRARY);
  expect([plan.unbound, plan.issues.length]).toEqual([unbound, issues]);
});

test('a voice whose role was emptied speaks for nobody, and a replaced file changes the fingerprint', () => {
  expect(inferredVoiceRoles(LIBRARY)).toEqual({ '林川 · 音色': '林川' });
  // An empty override isn't nullish, so it wins over the role inferred from the asset's name.
  expect(planBatchShot({ text: '林川：“走”' }, LIBRARY, { '林川 · 音色': '' }).issues).toEqual(['林川：未绑定人物音色']);
  const fingerprint = (version: number) => planBatchShot({ text: '@林川' }, [asset('林川', { version })]).fingerprint;
  expect(new Set([1, 1, 2].map(fingerprint)).size).toBe(2);
  expect(asksForSameVideo(fingerprint(1), fingerprint(2))).toBe(false);
});

test('adding a picture that a shot only mentions does not change what the shot asks for', () => {
  const text = '林川走进客栈';
  const [before, after] = [LIBRARY, [...LIBRARY, asset('客栈')]].map(library => planBatchShot({ text }, library));
  expect(after?.issues).toEqual([unsure('客栈')]);
  // The new reminder is part of the fingerprint, but `asksForSameVideo` compares only source,
  // bindings and media.
  expect(asksForSameVideo(before!.fingerprint, after!.fingerprint)).toBe(true);
});
