// Checks the fields and limits of the studio's paid requests.
import { ASSET_KINDS, isAssetKind } from '../asset-kinds.ts';
import { Failure } from '../failure.ts';
import { TEMPLATE_REQUEST_LIMIT } from '../prompt-files.ts';
import { validatePromptPolicy } from '../prompt-policy.ts';
import { absentOr, absentOrOneOf, absentOrText, hasOnlyKeys, isOneOf } from './fields.ts';
import { isId, isObject, type JsonObject, objectOf } from '../records.ts';
import { isStyleRef, validateStyleRef } from '../studio-styles.ts';
import { isFilled, isText } from '../text.ts';

const SHARED_FIELDS = ['action', 'requestId', 'projectId', 'modelId', 'text', 'instructions', 'promptPolicyVersion'];
const STUDIO_FIELDS = [
  ...SHARED_FIELDS,
  'knownAssets',
  'kinds',
  'mode',
  'styleRef',
  'designVersion',
  'designStyle',
  'extractionConfigVersion',
  'continuityContext',
];
const ADAPTATION_FIELDS = [
  ...SHARED_FIELDS,
  'episodeNumber',
  'episodeCount',
  'targetSeconds',
  'previousSummary',
  'storyBible',
  'globalPlan',
  'adaptationConfigVersion',
  'adaptationSource',
  'adaptationStyleRef',
];

export const isRequestId = (value: unknown): value is string => isId(value, 100) && value.length >= 8;

/**
 * Both ends are included. NaN, infinities, fractions and numeric strings fail.
 */
const isWhole = (value: unknown, least: number, most = Number.MAX_SAFE_INTEGER): boolean =>
  typeof value === 'number' && Number.isInteger(value) && value >= least && value <= most;

function validateModelId(modelId: unknown): void {
  if (!absentOr(modelId, id => isId(id, 100))) throw new Failure('推理模型编号无效');
}

/**
 * An empty list passes but a missing one doesn't, so a studio request must carry `knownAssets`
 * whatever its action is.
 */
export const isKnownAssets = (list: unknown): boolean =>
  Array.isArray(list) &&
  list.length <= 300 &&
  list.map(objectOf).every(asset => isAssetKind(asset.kind) && isText(asset.name, 100));

/** Accepts a list with one kind, or with all three in the order of `ASSET_KINDS`. */
const isKindList = (kinds: unknown): boolean =>
  Array.isArray(kinds) && (kinds.length === 1 ? isAssetKind(kinds[0]) : JSON.stringify(kinds) === JSON.stringify(ASSET_KINDS));

/**
 * Checks a request of the studio. Its `action` is "split" (cut a script into shots), "analyze" (describe a shot) or, in older
 * drafts, "split-episodes". A request without an action asks for the assets of a script.
 */
export function validateStudioRequest(value: unknown, projectId: string): void {
  const request = objectOf(value);
  const { action, kinds, continuityContext, extractionConfigVersion: config, designVersion } = request;
  validateModelId(request.modelId);
  if (continuityContext !== undefined && !(isOneOf(action, ['split', 'analyze']) && isText(continuityContext, 2000)))
    throw new Failure('分批衔接上下文无效');
  validatePromptPolicy(request.promptPolicyVersion);
  // Version 2 needs exactly one kind, and this holds for requests with an action too. Version 1 or
  // none leaves `kinds` to `isKindList` below, which also takes the full list.
  if (!absentOrOneOf(config, [1, 2]) || (config === 2 && !(Array.isArray(kinds) && kinds.length === 1)))
    throw new Failure('提取模板配置无效');
  if (designVersion !== undefined && !(designVersion === 1 && isText(request.designStyle, 2000)))
    throw new Failure('资产设计请求无效');
  if (request.styleRef) validateStyleRef(request.styleRef);
  // The specific checks above run first so that their messages win over the general one here. Only
  // split-episodes may send a whole script of 200000 characters; the 12000 for the others leaves
  // room for the default 10000-character chunks of `splitScript`. `mode` and `kinds` are required
  // only when there is no action.
  const valid =
    hasOnlyKeys(request, STUDIO_FIELDS) &&
    request.projectId === projectId &&
    isRequestId(request.requestId) &&
    isFilled(request.text, action === 'split-episodes' ? 200000 : 12000) &&
    absentOrText(request.instructions, TEMPLATE_REQUEST_LIMIT) &&
    absentOrOneOf(action, ['split', 'split-episodes', 'analyze']) &&
    isKnownAssets(request.knownAssets) &&
    (action !== undefined || (isOneOf(request.mode, ['all', 'key']) && isKindList(kinds)));
  if (!valid) throw new Failure('生产请求参数或所属项目无效');
}

/**
 * Runs after `validateAdaptationRequest` has accepted the shared fields, so the type and length of
 * `instructions` are already checked. A template request must leave out `targetSeconds`, which the
 * other form requires.
 */
function validateTemplateForm(request: JsonObject): void {
  const { adaptationSource: source, adaptationStyleRef: ref, instructions } = request;
  if (request.adaptationConfigVersion !== 1 || request.targetSeconds !== undefined || !isOneOf(source, ['admin', 'custom']))
    throw new Failure('剧本转换模板请求无效');
  // The two sources exclude each other. An admin template is named by reference, with
  // `instructions` present but empty and no extra keys in the reference; a custom one carries its
  // text and no reference.
  if (source === 'admin' && !(instructions === '' && isStyleRef(ref) && hasOnlyKeys(ref, ['id', 'version'])))
    throw new Failure('管理默认模板引用无效');
  if (source === 'custom' && !(ref === undefined && isFilled(instructions))) throw new Failure('自定义模板请求无效');
}

/** `source` is the novel text that the request must carry. */
export function validateAdaptationRequest(value: unknown, projectId: string, source: string): void {
  const request = objectOf(value);
  // Presence alone selects the template form. A version of 2 therefore skips the `targetSeconds`
  // check below but is then refused by `validateTemplateForm`.
  const withTemplate = request.adaptationConfigVersion !== undefined;
  validateModelId(request.modelId);
  validatePromptPolicy(request.promptPolicyVersion);
  // The order matters: `episodeCount` is proved a whole number before it becomes the upper bound
  // of `episodeNumber`. With a count of 12, episodes 1 to 12 pass and 13 fails. `text` must equal
  // `source` exactly, so even a changed line ending is refused.
  const valid =
    isObject(value) &&
    hasOnlyKeys(request, ADAPTATION_FIELDS) &&
    request.action === 'adapt' &&
    request.projectId === projectId &&
    isRequestId(request.requestId) &&
    request.text === source &&
    isText(request.instructions, TEMPLATE_REQUEST_LIMIT) &&
    isWhole(request.episodeCount, 1) &&
    isWhole(request.episodeNumber, 1, Number(request.episodeCount)) &&
    (withTemplate || isWhole(request.targetSeconds, 30, 600));
  if (!valid) throw new Failure('网文改编请求无效');
  if (withTemplate) validateTemplateForm(request);
  // All three must be sent as text, even when there is no earlier episode to summarise.
  if (!isText(request.previousSummary, 6000) || !isText(request.storyBible, 6000) || !isText(request.globalPlan, 30000))
    throw new Failure('网文改编上下文无效');
}
