// The backup of a whole draft. A backup file may come from anywhere, so its size is checked before its fields, and the first
// error refuses the whole file.
import { Failure } from '../../../rules/failure.ts';
import { TEMPLATE_REQUEST_LIMIT } from '../../../rules/prompt-files.ts';
import { isId, isObject, type JsonObject, objectOf, requireOnlyKeys, requireText } from '../../../rules/records.ts';
import { validateAdaptationState } from '../core/adaptation-validation.ts';
import { backupCopy } from '../core/backup-copy.ts';
import { validateStudioState } from '../core/draft-validation.ts';
import { newEpisode } from '../core/episodes.ts';
import { validateStudioRequest } from '../../../rules/script/requests.ts';
import type { AdaptationRequest, NovelScriptDraft } from '../core/types.ts';
import { emptyDraft } from './draft.ts';
import { isPartLength, NOVEL_LIMIT } from './older-mode.ts';

/**
 * Written by writeNovelBackup and compared exactly by parseNovelBackup, so changing it makes every
 * backup with the old value unreadable.
 */
const FORMAT = 'davedu-novel-backup-v2';
/** In bytes of UTF-8. */
export const BACKUP_LIMIT = 64 * 1024 * 1024;
/**
 * Counts objects and arrays as well as plain values, and the draft itself is the first.
 */
const MAX_VALUES = 150_000;
/**
 * The draft is at depth 0, so a value 32 levels below it still passes and one at level 33 is
 * refused.
 */
const MAX_DEPTH = 32;
const MAX_ITEMS = 2000;
const SCRIPT_LIMIT = 200_000;
const OUTLINE_LIMIT = 30_000;
const SIGNATURE_LIMIT = 6 * TEMPLATE_REQUEST_LIMIT + 120_000;

/**
 * JSON.parse creates `__proto__` as an ordinary own property, so Object.entries finds it. If it
 * stayed, a later assignment that copies the key could replace an object's prototype.
 */
const FORBIDDEN_KEYS = ['__proto__', 'constructor', 'prototype'];
/**
 * A truthy value under one of these keys, at any depth of the draft, is checked as a request.
 */
const REQUEST_KEYS = ['pending', 'outlinePending', 'failedRequest', 'request'];
const COMMON_FIELDS = ['action', 'text', 'instructions', 'projectId', 'requestId', 'modelId'];
const PLAN_FIELDS = [...COMMON_FIELDS, 'task'];
const ADAPT_FIELDS = [
  ...COMMON_FIELDS,
  'episodeNumber',
  'episodeCount',
  'targetSeconds',
  'previousSummary',
  'storyBible',
  'globalPlan',
];

/**
 * The `asserts` return type lets callers use a checked value without a cast. After
 * `need(isObject(x), …)`, TypeScript treats `x` as an object.
 */
function need(condition: unknown, message: string): asserts condition {
  if (!condition) throw new Failure(message);
}

const text = (value: unknown, max: number, label: string) => requireText(value, max, `备份中的${label}格式或长度无效`);

/**
 * Returns the same array, not a copy.
 */
function list(value: unknown, label: string): unknown[] {
  need(Array.isArray(value) && value.length <= MAX_ITEMS, `备份中的${label}格式无效`);
  return value;
}

const records = (value: unknown, label: string): JsonObject[] => list(value, label).map(objectOf);
/**
 * isSafeInteger refuses strings, fractions and NaN without converting them. A `max` of Infinity
 * therefore means any safe integer from `min` upwards.
 */
const within = (value: unknown, min: number, max: number): boolean =>
  Number.isSafeInteger(value) && Number(value) >= min && Number(value) <= max;

/**
 * Goes through the names in `limits`, not the record's own fields. An absent field is passed to
 * `text` as undefined, so callers fill in defaults or test optional fields separately.
 */
function checkTexts(record: JsonObject, limits: Record<string, number>): void {
  for (const [field, max] of Object.entries(limits)) text(record[field], max, field);
}

/**
 * Chooses one of three checks. Splitting, analysis and requests without an action go to
 * validateStudioRequest, and adaptations with a config version go to validateAdaptationState. The
 * remaining plan and adapt requests are checked here field by field.
 */
function checkRequest(value: unknown, projectId: string): void {
  const request = objectOf(value);
  const { action, modelId, requestId } = request;
  need(modelId === undefined || isId(modelId, 100), '备份中的推理模型编号无效');
  if (action === undefined || action === 'split' || action === 'split-episodes' || action === 'analyze') {
    validateStudioRequest(value, projectId);
    return;
  }
  need(request.projectId === projectId && isId(requestId, 100) && requestId.length >= 8, '备份中的原请求编号或项目不匹配');
  const adapts = action === 'adapt';
  need(adapts || (action === 'creative' && request.task === 'plan'), '备份包含不支持的请求类型');
  if (adapts && request.adaptationConfigVersion !== undefined) {
    // The cast checks nothing. It only lets the unchecked request be placed in an episode for the
    // validator below.
    const unchecked = value as AdaptationRequest;
    // The validator takes a whole draft, so the request is wrapped in a temporary episode whose
    // script and source are both the request's text. This episode is never added to the restored
    // draft.
    const episode = newEpisode({
      title: '',
      script: unchecked.text,
      inputKind: 'novel',
      adaptation: { source: unchecked.text, request: unchecked },
    });
    validateAdaptationState({ ...emptyDraft(), episodes: [episode] }, projectId);
    return;
  }
  requireOnlyKeys(request, adapts ? ADAPT_FIELDS : PLAN_FIELDS, '备份中的原请求含有未知参数');
  text(request.text, adapts ? 12_000 : SCRIPT_LIMIT, '请求原文');
  text(request.instructions, TEMPLATE_REQUEST_LIMIT, '请求提示词');
  if (!adapts) return;
  const { episodeNumber, episodeCount, targetSeconds } = request;
  need(within(episodeNumber, 1, Infinity) && within(episodeCount, 1, Infinity), '备份中的请求集号无效');
  // `within` returns a plain boolean and doesn't narrow the types, hence the Number calls. Episode
  // 3 of 10 at 60 seconds passes, but 11 of 10 or 20 seconds is refused.
  need(Number(episodeNumber) <= Number(episodeCount) && within(targetSeconds, 30, 600), '备份中的请求时长或集号无效');
  // The request is spread last, so its own values replace the empty defaults. Only fields that it
  // lacks are checked as empty texts.
  const context = { previousSummary: '', storyBible: '', globalPlan: '', ...request };
  checkTexts(context, { previousSummary: 6000, storyBible: 6000, globalPlan: OUTLINE_LIMIT });
}

/** Visits every value of the draft with its key. If `bounded`, throws as soon as there are too many values or levels. */
function walk(draft: unknown, bounded: boolean, visit: (key: string, value: unknown) => void = () => {}): void {
  // Shared by all recursive steps of one walk, so the limit applies to the whole draft and not to
  // each branch.
  let count = 0;
  const step = (value: unknown, depth: number) => {
    // `{a: [1]}` counts as three values at depths 0, 1 and 2. Without `bounded`, the short circuit
    // skips the counting too.
    need(!bounded || (++count <= MAX_VALUES && depth <= MAX_DEPTH), '备份结构过大或嵌套过深');
    if (typeof value !== 'object' || value === null) return;
    for (const [key, inner] of Object.entries(value)) {
      // JSON.stringify omits properties that are undefined, so they mustn't count towards the
      // limit when a draft is measured before writing.
      if (inner === undefined) continue;
      // Runs before the descent, so a forbidden key is refused before anything inside it is
      // visited.
      visit(key, inner);
      step(inner, depth + 1);
    }
  };
  step(draft, 0);
}

function checkEpisodes(episodes: unknown): asserts episodes is unknown[] {
  need(Array.isArray(episodes), '备份中的分段列表格式无效');
  for (const episode of episodes) {
    need(isObject(episode), '备份中的分段无效');
    // Imported episodes and those with a manual shot batch may have a script of any length. The
    // other fields keep their limits.
    const anyLength = episode.imported || objectOf(episode.shotBatch).method === 'manual';
    checkTexts(episode, {
      id: 100,
      source: 12_000,
      title: 80,
      script: anyLength ? Infinity : SCRIPT_LIMIT,
      summary: 2000,
      notes: 2000,
    });
    // The start is checked first because it is the lower bound for the end. An empty range such as
    // 5000 to 5000 passes, but 5000 to 4999 doesn't.
    need(within(episode.start, 0, Infinity) && within(episode.end, Number(episode.start), Infinity), '备份中的原文位置无效');
    // Changes the parsed draft in place, so an episode without versions is restored with an empty
    // list. This also happens to archived episodes.
    episode.versions ??= [];
    for (const version of records(episode.versions, '分段版本')) {
      text(version.title, 80, '历史标题');
      text(version.script, SCRIPT_LIMIT, '历史剧本');
    }
    if (episode.continuityReviewFrom === undefined) continue;
    for (const id of list(episode.continuityReviewFrom, '待复核来源')) text(id, 100, '复核段编号');
  }
}

function checkOutlineBatch(batch: unknown): void {
  need(isObject(batch), '备份中的大纲批次无效');
  text(batch.source, NOVEL_LIMIT, '批次原文');
  text(batch.signature, SIGNATURE_LIMIT, '批次设置');
  const levels = list(batch.levels, '大纲阶段');
  // With three levels the stage may be 0 to 2. With none the maximum is -1, so a batch without
  // levels is refused.
  need(within(batch.stage, 0, levels.length - 1), '备份中的大纲阶段无效');
  for (const job of levels.flatMap(level => records(level, '大纲分段'))) {
    text(job.source, SCRIPT_LIMIT, '大纲输入');
    text(job.content, OUTLINE_LIMIT, '过程稿');
    if (job.editText !== undefined) text(job.editText, OUTLINE_LIMIT, '过程稿修订');
  }
}

function checkPageFields(draft: JsonObject): void {
  const prompts = { instructions: TEMPLATE_REQUEST_LIMIT, outlineInstructions: TEMPLATE_REQUEST_LIMIT };
  checkTexts(draft, { id: 100, name: 80, source: Infinity, ...prompts, bible: 6000, outline: OUTLINE_LIMIT });
  // Compares without conversion, so the text "60" isn't accepted as 60 seconds.
  const isAmong = (value: unknown, ...values: unknown[]) => values.includes(value);
  const settled =
    isAmong(draft.mode, 'script', 'outline') && isAmong(draft.seconds, 60, 120, 180, 300, 600) && isPartLength(draft.chunk);
  need(settled, '备份中的模式、分段长度或时长无效');
  // Undefined is among the accepted values, so a draft without a split mode passes.
  need(isAmong(draft.splitMode, undefined, 'length', 'chapter'), '备份中的分段方式无效');
  if (draft.preparedSource !== undefined) text(draft.preparedSource, NOVEL_LIMIT, '已准备原文');
  if (draft.outlineSource !== undefined) text(draft.outlineSource, NOVEL_LIMIT, '大纲原文');

  checkEpisodes(draft.episodes);
  // Three episodes allow 0 to 2. Math.max keeps 0 valid for a draft without episodes, which is
  // what emptyDraft contains.
  need(within(draft.selected, 0, Math.max(1, draft.episodes.length) - 1), '备份中的当前分段无效');
  if (draft.outlineBatch !== undefined) checkOutlineBatch(draft.outlineBatch);
  if (draft.scriptBatch !== undefined) {
    text(objectOf(draft.scriptBatch).source, NOVEL_LIMIT, '剧本批次原文');
    text(objectOf(draft.scriptBatch).signature, SIGNATURE_LIMIT, '剧本批次设置');
  }
  // The names on the left must stay in the order of the field names on the right. An absent field
  // becomes an empty list.
  const [archives = [], outlines = [], batches = []] = ['archives', 'outlineVersions', 'outlineBatchArchives'].map(field =>
    draft[field] === undefined ? [] : list(draft[field], field),
  );
  for (const archive of archives) checkEpisodes(objectOf(archive).episodes);
  for (const outline of outlines) text(objectOf(outline).text, OUTLINE_LIMIT, '历史大纲');
  for (const batch of batches) checkOutlineBatch(batch);
}

/** Encodes only long texts to measure them. A UTF-16 unit takes at most three bytes in UTF-8, so shorter texts always fit. */
const fitsFile = (raw: string): boolean =>
  raw.length * 3 <= BACKUP_LIMIT || (raw.length <= BACKUP_LIMIT && new TextEncoder().encode(raw).length <= BACKUP_LIMIT);

/**
 * Returns the draft of a backup, or throws the first error. Restore points have no size limit, because the program itself has
 * written them.
 */
export function parseNovelBackup(
  raw: string,
  owner: string,
  projectId: string,
  from: 'file' | 'restore-point' = 'file',
): NovelScriptDraft {
  const bounded = from === 'file';
  // Must come before JSON.parse, which would build the whole structure in memory before any limit
  // applied.
  need(typeof raw === 'string' && (!bounded || fitsFile(raw)), '草稿备份超过 64 MB，请使用较小的备份');
  let backup: JsonObject;
  try {
    // JSON.parse fails on a leading byte order mark, which some editors add to a file.
    backup = objectOf(JSON.parse(raw.replace(/^\uFEFF/, '')));
  } catch {
    throw new Failure('这不是有效的完整草稿备份，请选择导出的 JSON 或 Markdown 备份');
  }
  need(backup.format === FORMAT && isObject(backup.draft), '备份格式或版本不支持');
  // Comes before the field checks, so a backup of another account or project gets this message and
  // not one about a field.
  need(backup.owner === owner && backup.projectId === projectId, '此备份属于其他账号或项目，请在原账号、原项目中恢复');
  // Covers the whole tree, including parts that checkPageFields doesn't read. Empty request
  // fields, such as a null `pending`, are skipped.
  walk(backup.draft, bounded, (key, value) => {
    need(!FORBIDDEN_KEYS.includes(key), '备份含有无效字段');
    if (value && REQUEST_KEYS.includes(key)) checkRequest(value, projectId);
  });
  checkPageFields(backup.draft);
  // The cast converts nothing. It is the same object, so the version lists added by checkEpisodes
  // are kept.
  const draft = backup.draft as unknown as NovelScriptDraft;
  validateStudioState(draft, projectId);
  // Stop the runs that were active during the backup. Otherwise they would go on and send requests without asking the user.
  for (const plan of Object.values(draft.studioRuns ?? {})) if (plan.state === 'running') plan.state = 'stopped';
  return draft;
}

export interface Backup {
  text: string;
  /** False if a file with this text exceeds the limits, so that it could never be read back. */
  restorable: boolean;
}

/**
 * The text is returned even if it can't be restored, so the caller can still export it and has to
 * look at `restorable`.
 */
export function writeNovelBackup(draft: NovelScriptDraft, owner: string, projectId: string): Backup {
  const copy = backupCopy(draft);
  const text = JSON.stringify({ format: FORMAT, owner, projectId, draft: copy }, null, 2);
  try {
    // Without a visitor only the counting and depth limits can throw. Fields aren't validated
    // here, so `restorable` speaks only of size and structure.
    walk(copy, true);
    return { text, restorable: fitsFile(text) };
  } catch {
    return { text, restorable: false };
  }
}
