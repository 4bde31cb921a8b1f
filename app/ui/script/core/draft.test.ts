/*
 * Runs the draft functions on small drafts built in memory and checks three areas: dividing and
 * adapting episodes, noticing outdated batches, and validating a restored draft. Most tests walk
 * one draft through several steps, so the order of their statements matters. For the restored
 * drafts, one builder makes a complete valid draft; each refusal case then breaks a single value
 * and expects the message of the rule concerned. The last cases show that a backup copy repairs
 * quotes that an edit has removed from the script.
 */
import { describe, expect, it } from 'vitest';
import {
  adaptationInput,
  applyAdaptation,
  confirmAdaptationReview,
  editEpisodeScript,
  novelEpisodeStatus,
  setProcessingMode,
} from './adaptation.ts';
import { backupCopy } from './backup-copy.ts';
import { makeStudioBatch, studioPending, studioShots, studioStale, validateStudioAssets } from './batches.ts';
import { validateStudioState } from './draft-validation.ts';
import { replaceEpisodeParts, splitManualEpisodes } from './episode-split.ts';
import { confirmEpisodePartition, episodePartition, importStudioSource, needsDivision } from './episodes.ts';
import { studioSettings } from './settings.ts';
import { assetOf, draftOf, episodeOf, PROJECT, shotsOf, splitRequestOf } from './test-drafts.ts';
import type { NovelScriptDraft, StudioSettings } from './types.ts';

/**
 * The default template together with its reference. Adapting with the template alone is refused,
 * which a test below relies on.
 */
const ADMIN = { template: { source: 'admin', name: '管理默认' }, templateRef: { id: 'ink', version: 1 } } as const;
/**
 * The spaces around the title are deliberate: applying the result must trim them.
 */
const RESULT = { title: ' 初见 ', script: '第1场', summary: '相遇', notes: '' };

/**
 * Merges the change into the current settings, so an earlier change stays in force unless it is
 * overwritten.
 */
function set(draft: NovelScriptDraft, change: Partial<StudioSettings>): void {
  draft.studio = { ...studioSettings(draft), ...change };
}

describe('episodes', () => {
  it('are created from a novel when its division is confirmed', () => {
    // The text has a line before the first chapter, mixed line breaks and no line break at the
    // end. All of this must survive the division unchanged.
    const novel = '序\n第一章 风起\r\n甲\n第二章 云涌\n乙';
    const draft = draftOf(...importStudioSource(novel));
    const whole = draft.episodes[0]!;
    expect(episodePartition(whole)).toEqual({ count: 2, ready: false });
    whole.assets = [assetOf('甲')];
    // Existing assets block the division until the list is emptied again below.
    expect(() => confirmEpisodePartition(draft)).toThrow('已有结果保留');
    whole.assets = [];
    // Without its first character the part no longer covers the script. The refusal must leave the
    // draft as it was, since the next step still divides the whole novel.
    expect(() => replaceEpisodeParts(draft, whole, [{ title: '', script: novel.slice(1) }])).toThrow('覆盖不完整');
    expect(confirmEpisodePartition(draft)).toBe(2);
    // The opening line joins the first chapter, and '\r\n' is kept, so both scripts joined
    // together are the novel again.
    expect(draft.episodes.map(({ title, script }) => [title, script])).toEqual([
      ['第一章 风起', '序\n第一章 风起\r\n甲\n'],
      ['第二章 云涌', '第二章 云涌\n乙'],
    ]);
  });

  it('can be divided when they are too long for the next step, even after a failed adaptation', () => {
    // The headings, line breaks and last character add 10 to the given length. The two episodes
    // thus have 12010 and 200010 characters, just above the limits of 12000 for a novel and 200000
    // for a script.
    const chapters = (length: number) => `第1章\n${'字'.repeat(length)}\n第2章\n字`;
    const failed = episodeOf(chapters(12_000), { inputKind: 'novel', episodeConfirmed: true, episodeRangeConfirmed: true });
    failed.adaptation = { source: '短', recoveryState: 'error' };
    const finished = episodeOf(chapters(200_000), { inputKind: 'script' });
    const draft = draftOf(failed, finished);
    for (const episode of [failed, finished]) {
      expect(needsDivision(episode)).toBe(true);
      replaceEpisodeParts(draft, episode, splitManualEpisodes(episode.script).parts);
    }
    // Both new episodes take over the input kind of the one they replace, in its place in the
    // list.
    expect(draft.episodes.map(({ title, inputKind }) => [title, inputKind])).toEqual([
      ['第1章', 'novel'],
      ['第2章', 'novel'],
      ['第1章', 'script'],
      ['第2章', 'script'],
    ]);
    // The text is as long as before, but an episode with a finished adaptation must not be offered
    // for division any more. The second episode is merely short.
    failed.adaptation.result = RESULT;
    expect([needsDivision(failed), needsDivision(episodeOf('短', { inputKind: 'script' }))]).toEqual([false, false]);
    // An adaptation fixes the way of processing even while it has no result.
    expect(() => setProcessingMode(episodeOf('甲', { adaptation: { source: '甲' } }), 'direct')).toThrow('处理方式已固定');
  });

  it('are adapted, reviewed, and reviewed again after an edit', () => {
    const novel = (script: string) => episodeOf(script, { inputKind: 'novel', episodeConfirmed: true });
    const [first, second] = [novel('甲'), novel('乙')];
    const draft = draftOf(first, second);
    const previousSummary = () => adaptationInput(draft, second, ADMIN).previousSummary;
    // The result belongs to another text than the present script, so it must not be applied. It is
    // kept, and works once the source matches.
    first.adaptation = { source: '别的原文', result: RESULT };
    expect(() => applyAdaptation(first)).toThrow('改编结果已保留');
    first.adaptation.source = '甲';
    applyAdaptation(first);
    // The summary stays empty for the next episode until this one has been reviewed.
    expect([first.title, novelEpisodeStatus(first), previousSummary()]).toEqual(['初见', '待审阅', '']);
    expect(() => makeStudioBatch('shots', first, draft)).toThrow('确认审阅');
    confirmAdaptationReview(first);
    // Saving the same text again must not undo the review; only the different text below does.
    editEpisodeScript(first, '第1场');
    expect([novelEpisodeStatus(first), previousSummary()]).toEqual(['已确认', '相遇']);
    editEpisodeScript(first, '第2场');
    expect(novelEpisodeStatus(first)).toBe('待审阅');
    expect(() => adaptationInput(draft, second, { template: ADMIN.template })).toThrow('重新读取');
    // One character more than an adaptation accepts.
    second.script = '长'.repeat(12001);
    expect(previousSummary).toThrow('超过 12000 字');
  });
});

describe('batches', () => {
  const options = { scope: 'key', extractionSource: 'script' } as const;
  // The batches are made for characters. Options of another kind must therefore leave them
  // current, while options or a template for characters make the extraction stale. The ratio
  // matters only to the storyboard, the style to both.
  it.each<[Partial<StudioSettings>, string[]]>([
    [{ assetInstructions: '别的' }, []],
    [{ ratio: '16:9' }, ['shots']],
    [{ styleChoice: { type: 'preset', id: 'ink', version: 2 } }, ['shots', 'assets']],
    [{ extractionKind: 'scene', extractionOptions: { scene: options } }, []],
    [{ extractionOptions: { character: options } }, ['assets']],
    [{ extractionTemplates: { character: { source: 'file', name: '模板', prompt: '提取' } } }, ['assets']],
  ])('after the change %j, these kinds are stale: %j', (change, expected) => {
    const episode = episodeOf('林雪来了。');
    const draft = draftOf(episode);
    set(draft, { extractionKind: 'character', extractionConfigVersion: 1 });
    // Both batches are made before the change, so they record the settings that the change is
    // compared with.
    const batches = [makeStudioBatch('shots', episode, draft), makeStudioBatch('assets', episode, draft)];
    const stale = () => batches.filter(batch => studioStale(batch, episode, draft)).map(batch => batch.kind);
    set(draft, change);
    expect(stale()).toEqual(expected);
    // Whatever the settings did, an edited script makes both kinds stale.
    episode.script += '。';
    expect(stale()).toHaveLength(2);
  });
});

describe('a restored draft', () => {
  /** One episode with a storyboard and an extraction, and one whose adaptation is under way. */
  function produced(): NovelScriptDraft {
    const episode = episodeOf('林雪来了。她笑了。');
    const novel = episodeOf('乙', { inputKind: 'novel', episodeConfirmed: true });
    const draft = draftOf(episode, novel);
    // The settings must be in place before the batches are made, because each batch records them.
    set(draft, { extractionKind: 'character', extractionConfigVersion: 1 });
    const assets = validateStudioAssets([assetOf('林雪', { evidence: ['林雪来了。', '她笑了。'] })], episode.script);
    const shots = studioShots({ promptPolicyVersion: 1, shots: shotsOf('林雪来了。', '她笑了。') }, episode.script);
    episode.assetBatches = { character: makeStudioBatch('assets', episode, draft) };
    episode.assetBatches.character!.jobs[0]!.result = { assets };
    episode.assetBatches.character!.assetReview = { confirmed: true, selectedIds: [assets[0]!.id] };
    // The episode gets copies, so that a case which breaks a result inside a batch doesn't also
    // break the episode's own assets or shots.
    episode.assets = structuredClone(assets);
    episode.shotBatch = makeStudioBatch('shots', episode, draft);
    episode.shotBatch.jobs[0]!.result = { promptPolicyVersion: 1, shots };
    episode.shots = structuredClone(shots);
    episode.shots[0]!.request = { ...splitRequestOf('林雪来了。'), action: 'analyze' };
    // A request without a result: this adaptation has been sent but not answered.
    novel.adaptation = {
      source: '乙',
      request: { ...adaptationInput(draft, novel, ADMIN), requestId: 'request-2', projectId: PROJECT },
    };
    draft.studioRuns = {
      'assets:character': { kind: 'assets', assetKind: 'character', episodeIds: [episode.id], state: 'finished' },
    };
    return draft;
  }
  // Passing through JSON drops undefined values, as a stored backup would, and gives the
  // validation its own copy to change. The result is a function because toThrow has to make the
  // call itself.
  const restore = (draft: NovelScriptDraft) => () => validateStudioState(JSON.parse(JSON.stringify(draft)), PROJECT);

  it('is accepted as the studio wrote it', () => {
    expect(studioPending(produced())).toBe(true);
    expect(restore(produced())).not.toThrow();
  });

  // The validation stops at the first broken rule, so the message, of which a part is enough,
  // shows which rule was hit. Overlong texts exceed their limit by one: 501, 12001 and 2001
  // characters.
  it.each<[string, unknown, string]>([
    ['assetCatalogVersion', 2, '全剧资产库无效'],
    ['projectAssets.0.evidence', [], '资产缺少有效原文依据'],
    ['projectAssets.0.previousImage', { libraryId: 5 }, '上一张资产图记录无效'],
    ['projectAssets.0.imageKey', 'k'.repeat(501), '资产图片信息无效'],
    ['projectAssets.0.voiceSpeed', 2, '音色参考文本或语速无效'],
    ['imageBatchSettings', { prop: { prefix: '' } }, '分类生图配置无效'],
    ['studio.style', undefined, '网文转剧本设置无效'],
    ['studio.styleChoice', { type: 'preset', id: 'Real', version: 1 }, '公共画风版本无效'],
    ['studio.styleChoice', { type: 'custom', name: '画风', prompts: { base: '墨', style: '' } }, '自定义画风提示词无效'],
    ['studio.adaptationFiles', [{ source: 'file', name: '改编', prompt: '' }], '剧本转换提示词须为 1–200000 字'],
    ['studio.ownTemplates', { scene: [{ source: 'custom', name: '模板', prompt: '' }] }, '分类提取提示词无效'],
    ['studio.extractionOptions', { scene: null }, '分类提取范围无效'],
    ['studio.episodeManualPrefix', '第\n', '手动分集设置无效'],
    ['studioRuns.assets:character.assetKind', 'prop', '提取续作类型不一致'],
    ['studioRuns.episodes', {}, '制作续作记录无效'],
    ['episodes.0.assetRefs.0.assetId', 'gone', '章节引用的资产或原文依据无效'],
    ['episodes.0.assetRefs.0.evidence', ['别处的话'], '资产缺少有效原文依据'],
    ['episodes.0.assetBatches.character.assetKind', 'scene', '分类提取批次无效'],
    ['episodes.0.assetBatches.character.jobs.0.result.assets.0.kind', 'prop', '类型不一致'],
    ['episodes.0.assetBatches.character.assetReview.selectedIds', ['gone'], '资产确认选择无效'],
    ['episodes.0.shotBatch.jobs.0.result.shots.1.text', '她哭了。', '改写了原文'],
    ['episodes.0.shotBatch.jobs.0.streamRecovery', {}, '生产请求参数或所属项目无效'],
    ['episodes.0.shotBatch.method', 'manual', '手动分镜批次无效'],
    ['episodes.0.shots.0.prompt', '长'.repeat(12001), '分镜格式无效'],
    ['episodes.0.shots.0.request.projectId', 'other', '生产请求参数或所属项目无效'],
    ['episodes.0.shots.0.request.requestId', 'seven77', '生产请求参数或所属项目无效'],
    ['episodes.0.shots.0.request.continuityContext', '长'.repeat(2001), '分批衔接上下文无效'],
    ['episodes.1.processingMode', 'direct', '本集处理方式与改编记录不一致'],
    ['episodes.1.adaptation.request.instructions', '本地正文', '管理默认模板引用无效'],
    ['episodes.1.adaptation.request.text', '丙', '网文改编请求无效'],
  ])('is refused for a wrong %s', (path, value, message) => {
    // A new draft for each case, since the case changes it in place.
    const draft = produced();
    // Only full stops separate the keys, so 'assets:character' stays one key. Numbers work as
    // array indexes.
    const keys = path.split('.');
    const holder = keys.slice(0, -1).reduce<object>((record, key) => Reflect.get(record, key), draft);
    Reflect.set(holder, keys.at(-1)!, value);
    expect(restore(draft)).toThrow(message);
  });

  it.each([
    ['林雪走了。她笑了。', { evidence: ['她笑了。'] }],
    ['林雪走了。', { evidence: [], manual: true }],
  ])('is accepted without the quotes that are no longer in the script: %s', (script, ref) => {
    const draft = produced();
    // Old shots are removed and the extraction is made anew, because their texts also count as
    // places that quotes may come from. Otherwise the lost quotes would still be found.
    const episode = Object.assign(draft.episodes[0]!, { script, shots: [], shotBatch: undefined });
    episode.assetBatches = { character: makeStudioBatch('assets', episode, draft) };
    expect(restore(draft)).toThrow('资产缺少有效原文依据');
    expect(restore(backupCopy(draft))).not.toThrow();
    expect(backupCopy(draft).episodes[0]?.assetRefs).toEqual([{ assetId: expect.any(String), ...ref }]);
    // The copy was repaired, but the draft itself must keep both quotes.
    expect(episode.assetRefs?.[0]?.evidence).toHaveLength(2);

    // A draft without a shared catalog, in which the episode holds its assets itself, must be
    // restorable too.
    const older = { ...draftOf(), assetCatalogVersion: undefined, projectAssets: undefined };
    expect(restore(backupCopy({ ...older, episodes: [episodeOf(script, { assets: [assetOf('别人')] })] }))).not.toThrow();
  });
});
