// Characters, scenes and props can be extracted separately. This file finds and stores each kind's batch in an episode, and
// chooses the template that its requests use.
import { ASSET_KIND_LABELS, ASSET_KINDS, type AssetKind, isAssetKind } from '../../../../rules/asset-kinds.ts';
import { Failure } from '../../../../rules/failure.ts';
import { TEMPLATE_LIMIT, TEMPLATE_REQUEST_LIMIT } from '../../../../rules/prompt-files.ts';
import { isObject } from '../../../../rules/records.ts';
import { isFilled, isText } from '../../../../rules/text.ts';
import type {
  ExtractionTemplate,
  RunScope,
  StudioBatch,
  StudioEpisode,
  StudioRequestInput,
  StudioStageSnapshot,
} from '../../core/types.ts';

export const EXTRACTION_KINDS = ASSET_KIND_LABELS;

/** Default instructions for each kind. No request uses them: if the user has no template, the cloud applies its own. */
export const EXTRACTION_DEFAULTS: Readonly<Record<AssetKind, string>> = {
  character:
    '提取全部人物，统一同一人物的姓名、称呼与别名，不把一个人拆成两个角色。标明主要与次要人物。记录剧本给出的年龄阶段、身份、五官、体型、发型、服装与固定配饰，不同年龄或造型分别保留。为每个人物写出适合角色设计的独立视觉描述。只提取人物。事实须引用原文，原文未交代的设计写入设计补充，不得冒充剧本事实。',
  scene:
    '提取剧情实际发生的场景，合并同一地点的别名。室内与室外、不同房间与活动空间分别保留，不因同属一座建筑而合并。描述空间结构、出入口、陈设、尺度、材质、时间、天气与实际光源。为每个场景写出适合环境设计的独立视觉描述，不写人物外貌与动作。只提取场景。事实须引用原文，设计补充单独列出。',
  prop: '提取重要物件与道具，包括武器、信物、文书、器具、载具与特殊物件。合并同一物件的不同称呼，外形或剧情作用不同的物件分别保留。描述形状、材质、颜色、比例、纹饰、结构、活动部件及完好或破损状态。为每件道具写出适合道具设计的独立视觉描述，不写人物与完整场景。只提取道具。事实须引用原文，设计补充单独列出。',
};

export const extractionKind = (settings: StudioStageSnapshot | undefined): AssetKind => settings?.extractionKind || 'character';

export const extractionTaskScope = (kind?: AssetKind): RunScope => (kind ? `assets:${kind}` : 'assets');

export const extractionLabel = (kind?: string): string => (isAssetKind(kind) ? EXTRACTION_KINDS[kind] : '资产');

type BatchSlots = Pick<StudioEpisode, 'assetBatch' | 'assetBatches'>;

export const assetBatches = (episode: BatchSlots | null | undefined): StudioBatch[] =>
  [episode?.assetBatch, ...Object.values(episode?.assetBatches ?? {})].filter(batch => !!batch);

/** Looks in `assetBatches`, then in the older `assetBatch`. There, a batch without a kind counts as the characters' batch. */
export function assetBatchFor(episode: BatchSlots | null | undefined, kind: AssetKind = 'character'): StudioBatch | undefined {
  const older = episode?.assetBatch;
  return episode?.assetBatches?.[kind] ?? (older && (older.assetKind ?? 'character') === kind ? older : undefined);
}

function putOlder(episode: BatchSlots, batch: StudioBatch | undefined): void {
  if (batch) episode.assetBatch = batch;
  else delete episode.assetBatch;
}

function putKind(episode: BatchSlots, kind: AssetKind, batch: StudioBatch | undefined): void {
  const batches = episode.assetBatches ?? {};
  if (batch) batches[kind] = batch;
  else delete batches[kind];
  if (Object.keys(batches).length) episode.assetBatches = batches;
  else delete episode.assetBatches;
}

/** Returns an undo function, which does nothing if another batch has been stored in the same place since. */
export function storeAssetBatch(episode: BatchSlots, kind: AssetKind | undefined, batch: StudioBatch): () => void {
  const older = episode.assetBatch;
  const ofKind = kind && episode.assetBatches?.[kind];
  if (kind && (ofKind || (older && older.assetKind !== kind))) {
    putKind(episode, kind, batch);
    return () => {
      if (episode.assetBatches?.[kind] === batch) putKind(episode, kind, ofKind);
    };
  }
  // A batch of all kinds can only go into `assetBatch`. If a batch of one kind is there, move it to `assetBatches`.
  const movedKind = kind ? undefined : older?.assetKind;
  if (movedKind) putKind(episode, movedKind, older);
  putOlder(episode, batch);
  return () => {
    if (episode.assetBatch !== batch) return;
    const replaced = movedKind && episode.assetBatches?.[movedKind] !== older;
    if (movedKind && !replaced) putKind(episode, movedKind, undefined);
    putOlder(episode, replaced ? undefined : older);
  };
}

/** The extraction prompt of a custom art style. */
export function styleExtractionTemplate(settings: StudioStageSnapshot, kind: AssetKind): ExtractionTemplate | undefined {
  if (settings.styleChoice?.type !== 'custom') return undefined;
  const { prompts } = settings.styleChoice;
  const prompt = prompts[`extraction_${kind}`] ?? (kind === 'character' ? prompts.extraction : undefined);
  return prompt?.trim() ? { source: 'custom', name: `自定义画风 · ${EXTRACTION_KINDS[kind]}提取`, prompt } : undefined;
}

/** `prompt` is empty because the cloud keeps the text of this template. */
export const adminTemplate = (kind: AssetKind): ExtractionTemplate => ({
  source: 'admin',
  name: `后台${EXTRACTION_KINDS[kind]}提取模板`,
  prompt: '',
});

/** The template that the user chose for a kind, if any. */
export function savedTemplate(settings: StudioStageSnapshot, kind: AssetKind): ExtractionTemplate | undefined {
  const saved = settings.extractionTemplates?.[kind];
  return saved?.source === 'default' ? undefined : saved;
}

/** The template in use. A batch's snapshot has its own copy, so that all requests of the batch use the same template. */
export const extractionTemplate = (settings: StudioStageSnapshot, kind = extractionKind(settings)): ExtractionTemplate =>
  settings.extractionTemplate ?? savedTemplate(settings, kind) ?? styleExtractionTemplate(settings, kind) ?? adminTemplate(kind);

const SOURCES: readonly unknown[] = ['admin', 'default', 'custom', 'file', 'library'];

export function validateExtractionTemplate(template: unknown): asserts template is ExtractionTemplate {
  const { source, name, prompt, skill } = isObject(template) ? template : ({} as Record<string, unknown>);
  const validPrompt = source === 'admin' ? isText(prompt, TEMPLATE_LIMIT) : isFilled(prompt, TEMPLATE_LIMIT);
  const validSkill = skill === undefined || (isObject(skill) && isText(skill['id'], 300) && isText(skill['name'], 300));
  if (!SOURCES.includes(source) || !isFilled(name, 300) || !validPrompt || !validSkill) throw new Failure('分类提取提示词无效');
}

type ExtractionRequestSettings = Pick<StudioRequestInput, 'mode' | 'instructions' | 'styleRef' | 'extractionConfigVersion'> & {
  kinds: AssetKind[];
};

export function extractionRequestSettings(snapshot: StudioStageSnapshot): ExtractionRequestSettings {
  const kind = snapshot.extractionKind;
  const template = kind && extractionTemplate(snapshot, kind);
  const fromAdmin = template?.source === 'admin';
  const instructions = [fromAdmin ? '' : template?.prompt, snapshot.extractionInstructions].filter(Boolean).join('\n');
  if (instructions.length > TEMPLATE_REQUEST_LIMIT) throw new Failure('提取提示词合计不能超过 220000 字，请精简当前模板');
  const settings: ExtractionRequestSettings = { kinds: kind ? [kind] : [...ASSET_KINDS], mode: snapshot.scope };
  if (snapshot.extractionConfigVersion !== 1) return settings;
  settings.extractionConfigVersion = fromAdmin ? 2 : 1;
  if (instructions) settings.instructions = instructions;
  if (snapshot.extractionStyleRef) settings.styleRef = snapshot.extractionStyleRef;
  return settings;
}
