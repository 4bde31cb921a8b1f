// Checks the studio's records in a draft from a backup. The first broken rule refuses the whole draft. Don't rely on the types
// here: every value may be anything.
import { ASSET_KINDS, isAssetKind } from '../../../rules/asset-kinds.ts';
import { Failure } from '../../../rules/failure.ts';
import { TEMPLATE_LIMIT } from '../../../rules/prompt-files.ts';
import { validatePromptPolicy } from '../../../rules/prompt-policy.ts';
import { isObject, objectOf } from '../../../rules/records.ts';
import { validateStudioRequest } from '../../../rules/script/requests.ts';
import { STYLE_CATALOG, validateStyleChoice, validateStyleRef } from '../../../rules/studio-styles.ts';
import { isOneLine, isText, joins } from '../../../rules/text.ts';
import { assetBatches, extractionRequestSettings, validateExtractionTemplate } from '../assets/extraction/core.ts';
import { validateAdaptationState } from './adaptation-validation.ts';
import { validateCharacterProfile, validateImageBatchSettings } from './asset-profile.ts';
import {
  BATCH_JOB_LIMIT,
  episodeBatches,
  mergedStudioAssets,
  recoverStudioStreamJob,
  studioShots,
  validateStudioAssets,
} from './batches.ts';
import { appearanceAssets, bindSharedAssets, EPISODE_ASSET_LIMIT, projectAssets, validateSharedAssets } from './catalog.ts';
import { BATCH_SOURCE_LIMIT } from './chunks.ts';
import { AI_EPISODE_LIMIT, EPISODE_MANUAL_RULES } from './episode-split.ts';
import {
  absentOr,
  absentOrBoolean,
  absentOrOneOf,
  absentOrSkill,
  absentOrText,
  hasOnlyKeys,
  isOneOf,
} from '../../../rules/script/fields.ts';
import { checkManualCoverage, MANUAL_PATTERNS, MARKER_LIMIT } from './manual/split.ts';
import { isIdList, RATIOS, studioAssetSource, validateExtractionSelection } from './settings.ts';
import { SHOT_TEXT_LIMIT, validateShotFields } from './shot-fields.ts';
import type {
  AssetImage,
  NovelScriptDraft,
  StudioAsset,
  StudioBatch,
  StudioEpisode,
  StudioJob,
  StudioSettings,
} from './types.ts';

const SCOPES = ['all', 'key'];
const SOURCES = ['script', 'shots'];
/**
 * The keys that draft.studioRuns may use: one for storyboards, one for extraction in general, and
 * one per kind of asset, such as 'assets:character'.
 */
const RUN_SCOPES = ['shots', 'assets', ...ASSET_KINDS.map(kind => `assets:${kind}`)];
const STORYBOARD_LIMIT = 10000;

/**
 * The longest text allowed in each image field. The keys also serve as the list of fields that an
 * asset's previousImage may contain, so a new field of AssetImage needs a limit here before a
 * draft with it is accepted.
 */
const IMAGE_FIELDS: Record<keyof AssetImage, number> = {
  stagedImageKey: 1000,
  libraryId: 300,
  libraryName: 300,
  libraryUrl: 12000000,
  imageKey: 500,
  imagePrompt: 12000,
  identityApprovedImage: 12001000,
  identityGenerationReference: 300,
};
/**
 * Adds the fields that only a current asset may have. A previousImage with one of the added fields
 * is refused, because it is compared with IMAGE_FIELDS alone.
 */
const MEDIA_FIELDS = {
  ...IMAGE_FIELDS,
  imageResetNonce: 100,
  referenceImageKey: 1000,
  referenceImageName: 300,
  referenceUploadKey: 1000,
  referenceUploadUrl: 1000,
  voiceId: 300,
  voiceName: 300,
};

/**
 * The condition is evaluated before the call, so later operands need their own guards. The
 * compiler learns nothing from this function: where a narrowed type is needed afterwards, the code
 * throws directly.
 */
function must(holds: boolean, message: string): void {
  if (!holds) throw new Failure(message);
}

/** Whether the value is absent, or is a record in which every entry passes the test. */
const absentOrRecord = (value: unknown, test: (key: string, entry: unknown) => boolean): boolean =>
  value === undefined || (isObject(value) && Object.entries(value).every(([key, entry]) => test(key, entry)));

/**
 * The previous image is checked by the same rules as the current one. The recursion ends after one
 * level, since the allowed keys of previousImage don't include previousImage itself. The empty
 * prompt is added because the prompt check requires a text and an image record has no such field.
 */
export function validateSharedAssetMedia(asset: Partial<StudioAsset>): void {
  const { previousImage } = asset;
  if (previousImage !== undefined) {
    const onlyTexts = absentOrRecord(previousImage, (_field, value) => isText(value));
    must(onlyTexts && hasOnlyKeys(previousImage, Object.keys(IMAGE_FIELDS)), '上一张资产图记录无效');
    validateSharedAssetMedia({ ...previousImage, prompt: '' });
  }
  must(absentOrText(asset.identityApprovedImage, IMAGE_FIELDS.identityApprovedImage), '人物一致性确认无效');
  validateCharacterProfile(asset);
  must(isText(asset.prompt, 12000), '资产提示词无效');
  for (const [field, max] of Object.entries(MEDIA_FIELDS)) must(absentOrText(Reflect.get(asset, field), max), '资产图片信息无效');
}

/**
 * Checks the record from which a run can be continued. The scope is the record's key in
 * draft.studioRuns, and the plan must agree with it.
 */
function validateRunPlan(scope: string, plan: unknown): void {
  const { kind, state, all, episodeIds, assetKind, shotIds } = objectOf(plan);
  const extraction = scope !== 'shots';
  // Anything that is not a list of ids counts as zero episodes, which the next check refuses.
  const episodeCount = isIdList(episodeIds) ? episodeIds.length : 0;
  must(
    RUN_SCOPES.includes(scope) &&
      isOneOf(state, ['running', 'stopped', 'error', 'finished']) &&
      isOneOf(kind, extraction ? ['assets'] : ['shots', 'describe']) &&
      episodeCount > 0 &&
      absentOrBoolean(all),
    '制作续作记录无效',
  );
  // A storyboard run gets an empty list of choices, so its assetKind must be absent.
  must(absentOrOneOf(assetKind, extraction ? ASSET_KINDS : []), '提取续作类型无效');
  // A scope with a colon names its kind, and the plan must repeat it: under 'assets:character' the
  // kind 'prop' would give 'assets:prop' and be refused. The plain scope 'assets' leaves the kind
  // open.
  must(!scope.includes(':') || scope === `assets:${assetKind}`, '提取续作类型不一致');
  // Describing shots is limited to one episode, because the shot ids are listed without saying
  // which episode they belong to.
  must(kind !== 'describe' || (episodeCount === 1 && isIdList(shotIds)), '分镜描述续作记录无效');
}

function validateSettings(settings: Partial<StudioSettings>): void {
  const { extractionTemplates, ownTemplates, extractionStyleRef } = settings;
  const isMarker = (marker: unknown) => absentOr(marker, text => isOneLine(text, MARKER_LIMIT));
  must(absentOrOneOf(settings.extractionKind, ASSET_KINDS), '请选择人物、场景或道具');
  // ownTemplates holds a list of templates for each kind, whereas extractionTemplates holds a
  // single one.
  const areTemplatesOf = (kind: string, templates: unknown) => isAssetKind(kind) && Array.isArray(templates);
  must(absentOrRecord(extractionTemplates, isAssetKind) && absentOrRecord(ownTemplates, areTemplatesOf), '分类提取模板无效');
  // Flattening opens the lists of ownTemplates and leaves the single templates of
  // extractionTemplates as they are, so one loop can check both. This relies on the record check
  // above.
  const templates = [extractionTemplates, ownTemplates].flatMap(byKind => Object.values(byKind ?? {}).flat());
  for (const template of templates) validateExtractionTemplate(template);
  must(
    absentOrOneOf(settings.extractionSource, SOURCES) &&
      absentOrText(settings.extractionInstructions, TEMPLATE_LIMIT) &&
      absentOrOneOf(settings.extractionConfigVersion, [1]),
    '资产提取设置无效',
  );
  if (extractionStyleRef) validateStyleRef(extractionStyleRef);
  for (const style of [settings.styleChoice, settings.ownStyle]) validateStyleChoice(style);
  // Unlike the optional settings around them, style, ratio, scope and rules must be present. A
  // draft whose style is missing is refused here.
  must(
    STYLE_CATALOG.some(style => style.id === settings.style) &&
      isOneOf(settings.ratio, RATIOS) &&
      isOneOf(settings.scope, SCOPES) &&
      isText(settings.rules, TEMPLATE_LIMIT) &&
      absentOrText(settings.assetInstructions, TEMPLATE_LIMIT),
    '网文转剧本设置无效',
  );
  must(absentOrSkill(settings.assetSkill) && absentOrSkill(settings.shotSkill), 'Skill 选择无效');
  must(
    absentOrOneOf(settings.episodeManualRule, Object.keys(EPISODE_MANUAL_RULES)) &&
      [settings.episodeManualPrefix, settings.episodeManualSuffix].every(isMarker),
    '手动分集设置无效',
  );
  must(
    absentOrOneOf(settings.splitMethod, ['manual', 'ai']) &&
      absentOrOneOf(settings.manualPattern, MANUAL_PATTERNS) &&
      [settings.manualPrefix, settings.manualSuffix].every(isMarker),
    '手动切分设置无效',
  );
}

function validateEpisodeSplit(split: unknown, projectId: string): void {
  const { source, request, result } = objectOf(split);
  // Thrown directly rather than through must, so that source is known to be a text when the parts
  // are compared with it.
  if (!isText(source, AI_EPISODE_LIMIT)) throw new Failure('AI 分集原文无效');
  if (request) validateStudioRequest(request, projectId);
  // A split without a result is still waiting for its answer, so there are no parts to compare.
  if (!result) return;
  const { episodes } = objectOf(result);
  const scripts = Array.isArray(episodes) ? episodes.map(part => part?.script) : null;
  // The scripts must give the source again when joined in order: '甲' and '乙' fit the source '甲乙',
  // but nothing shorter, longer or reordered.
  must(scripts !== null && joins(scripts, source), 'AI 分集结果不完整');
}

/**
 * Reads a list of records leniently: a value that is not an array counts as an empty list. Where a
 * wrong type must be refused, the caller has to test for an array itself.
 */
const listOf = (value: unknown) => (Array.isArray(value) ? value.map(objectOf) : []);

/** A batch for one kind of asset must not contain anything of another kind. */
function validateBatchKind({ kind, assetKind, signature, jobs }: StudioBatch): void {
  must(kind === 'assets' && isAssetKind(assetKind), '提取类型无效');
  // The signature is JSON text that holds the extraction settings of the batch. Its kind must
  // match the kind that the batch claims.
  const snapshot = objectOf(JSON.parse(signature));
  must(snapshot.extractionKind === assetKind, '提取类型与快照不一致');
  validateExtractionTemplate(snapshot.extractionTemplate);
  extractionRequestSettings(snapshot);
  for (const { request, result } of listOf(jobs)) {
    // Comparing the JSON demands a list with exactly this one kind. A list of two kinds, or the
    // bare name, is refused; a job without a request passes.
    const asksForKind = !request || JSON.stringify(objectOf(request).kinds) === JSON.stringify([assetKind]);
    must(asksForKind && listOf(objectOf(result).assets).every(asset => asset.kind === assetKind), '提取结果或原请求类型不一致');
  }
}

function validateReview(batch: StudioBatch): void {
  const { confirmed, selectedIds, choices, versionNames } = objectOf(batch.assetReview);
  // A review may refer only to assets that the batch's own jobs have produced. Ids from elsewhere
  // are refused, both in the selection and as keys of the two maps below.
  const candidates = new Set(mergedStudioAssets(batch).map(asset => asset.id));
  must(
    typeof confirmed === 'boolean' && isIdList(selectedIds, EPISODE_ASSET_LIMIT) && selectedIds.every(id => candidates.has(id)),
    '资产确认选择无效',
  );
  const textsByCandidate = (map: unknown, max: number) =>
    absentOrRecord(map, (id, text) => candidates.has(id) && isText(text, max));
  must(textsByCandidate(choices, 110) && textsByCandidate(versionNames, 80), '资产版本选择无效');
}

function validateJob(batch: StudioBatch, job: StudioJob, isStoryboard: boolean, projectId: string): void {
  // The job itself may be null here, hence the optional access. Once this check has passed, the
  // lines below can read its fields directly.
  must(isText(job?.text, SHOT_TEXT_LIMIT), '生产片段无效');
  if (job.request) validateStudioRequest(job.request, projectId);
  // Only a storyboard job can have a draft to recover. Its failed request is checked before the
  // recovery is replayed, so a recovery without a valid failedRequest is refused at that step.
  if (job.streamRecovery) {
    must(isStoryboard, '待核对草稿类型无效');
    validateStudioRequest(job.failedRequest, projectId);
    recoverStudioStreamJob(batch, job);
  }
  // A job without a result is simply unfinished. A result is compared with the job's own piece of
  // text, not with the whole source of the batch.
  if (!job.result) return;
  if (isStoryboard) studioShots(job.result, job.text, { promptPolicyVersion: batch.promptPolicyVersion, requirePrompt: false });
  else validateStudioAssets(job.result.assets, job.text);
}

function validateBatch(batch: StudioBatch, isStoryboard: boolean, projectId: string): void {
  if (batch.assetKind !== undefined) validateBatchKind(batch);
  validatePromptPolicy(batch.promptPolicyVersion);
  must(
    batch.designVersion === undefined || (batch.designVersion === 1 && absentOrText(batch.designStyle, 2000)),
    '资产设计设置无效',
  );
  // A batch cut by hand may have a source of any length. The others stay within the 200000
  // characters that the cutting of scripts accepts.
  must(
    isText(batch.source, batch.method === 'manual' ? Infinity : BATCH_SOURCE_LIMIT) &&
      isText(batch.signature) &&
      Array.isArray(batch.jobs) &&
      batch.jobs.length <= BATCH_JOB_LIMIT,
    '生产批次格式无效',
  );
  if (!isStoryboard && batch.assetReview !== undefined) validateReview(batch);
  for (const job of batch.jobs) validateJob(batch, job, isStoryboard, projectId);
}

/** Every text that the quotes of an episode's assets may come from. */
export function quotableText(episode: StudioEpisode): string {
  // This runs before the shots are validated, so entries that are not records are left out instead
  // of causing an error.
  const shots = Array.isArray(episode.shots) ? episode.shots.filter(shot => isObject(shot)) : [];
  const shotText = studioAssetSource({ id: episode.id, script: episode.script, shots }, { extractionSource: 'shots' });
  // The sources of the asset batches are included so that a quote still counts after the script
  // was edited, as long as a batch made from the earlier text is there.
  return [episode.script, shotText, ...assetBatches(episode).map(batch => batch.source)].join('\n');
}

function validateShots({ shots, shotBatch }: StudioEpisode, projectId: string): void {
  const manual = shotBatch?.method === 'manual';
  if (manual) {
    // A storyboard cut by hand is finished at once and has no jobs. Changing only the method of a
    // generated batch to 'manual' therefore fails.
    must(shotBatch.kind === 'shots' && shotBatch.complete === true && !shotBatch.jobs.length, '手动分镜批次无效');
    checkManualCoverage(shots, shotBatch.source);
  }
  if (shots === undefined) return;
  // Shots cut by hand are bounded by neither number nor text length, since they must cover their
  // source as it is. Titles keep their limit of 120 in both cases.
  must(Array.isArray(shots) && (manual || shots.length <= STORYBOARD_LIMIT), '分镜列表无效');
  const longest = manual ? Infinity : SHOT_TEXT_LIMIT;
  for (const { id, title, text, prompt, fields, assetIds, request } of listOf(shots)) {
    validateShotFields(fields);
    must(assetIds === undefined || isIdList(assetIds, EPISODE_ASSET_LIMIT), '分镜资产关联无效');
    must(isText(id) && isText(title, 120) && isText(text, longest) && isText(prompt, longest), '分镜格式无效');
    if (request) validateStudioRequest(request, projectId);
  }
}

function validateEpisode(draft: NovelScriptDraft, episode: StudioEpisode, projectId: string): void {
  if (episode.episodeSplit) validateEpisodeSplit(episode.episodeSplit, projectId);
  // Each batch must be stored under its own kind. The kind of the current assetBatch must not
  // occur here as well, or the episode would have two batches for the same kind.
  const isBatchOf = (kind: string, batch: unknown) =>
    isAssetKind(kind) &&
    isObject(batch) &&
    batch.kind === 'assets' &&
    batch.assetKind === kind &&
    kind !== episode.assetBatch?.assetKind;
  must(absentOrRecord(episode.assetBatches, isBatchOf), '分类提取批次无效');
  // The storyboard batch is recognised by identity, so episodeBatches must hand out the episode's
  // own objects, not copies.
  for (const batch of episodeBatches(episode)) validateBatch(batch, batch === episode.shotBatch, projectId);
  // The episode's assets are already checked, except for their quotes from this episode.
  const assets = appearanceAssets(draft, episode);
  if (assets.length) validateStudioAssets(assets, quotableText(episode), { allowManual: true });
  validateShots(episode, projectId);
}

/** Throws if the studio's records are invalid. The draft is changed even then, so don't use a draft that was refused. */
export function validateStudioState(draft: NovelScriptDraft, projectId: string): void {
  // The first check makes sure that the binding works on valid records; the second covers what the
  // binding has changed in the draft.
  validateSharedAssets(draft);
  bindSharedAssets(draft);
  validateSharedAssets(draft);
  for (const asset of projectAssets(draft)) {
    // The asset's own quotes serve as the source text here, so this pass tests the rest of the
    // asset. Whether the quotes occur in a script is tested later for each episode. An asset with
    // an empty list of quotes can still be refused.
    validateStudioAssets([asset], Array.isArray(asset.evidence) ? asset.evidence.join('\n') : '', { allowManual: true });
    validateSharedAssetMedia(asset);
  }
  validateAdaptationState(draft, projectId);
  validateImageBatchSettings(draft.imageBatchSettings);

  const options = draft.studio?.extractionOptions;
  // These options are read before their shape is checked below. The optional access lets a null
  // entry through, so that it is refused there with the proper message.
  for (const option of Object.values(options ?? {})) validateExtractionSelection(option?.extractionShotIds);
  // The container must be known to be a record before its entries are listed.
  must(absentOr(draft.studioRuns, isObject), '制作续作记录无效');
  for (const [scope, plan] of Object.entries(draft.studioRuns ?? {})) validateRunPlan(scope, plan);
  const isOptionOf = (kind: string, option: unknown) =>
    isAssetKind(kind) && isObject(option) && isOneOf(option.scope, SCOPES) && isOneOf(option.extractionSource, SOURCES);
  must(absentOrRecord(options, isOptionOf), '分类提取范围无效');
  const isPromptOf = (kind: string, prompt: unknown) => isAssetKind(kind) && isText(prompt, 2000);
  must(absentOrRecord(draft.assetImagePrompts, isPromptOf), '资产图分类提示词无效');

  if (draft.studio) validateSettings(draft.studio);
  // Episodes come last, because the check of their assets relies on the shared assets having been
  // bound and validated above.
  for (const episode of draft.episodes) validateEpisode(draft, episode, projectId);
}
