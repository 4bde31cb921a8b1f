// The records of a project's script draft, as they are stored. `draft-validation.ts` checks them when a backup is restored.
import type { AssetKind } from '../../../rules/asset-kinds.ts';
import type { StyleChoice, StyleRef } from '../../../rules/studio-styles.ts';

export type { AssetKind, StyleChoice, StyleRef };

type ByKind<T> = Partial<Record<AssetKind, T>>;

/** The Skill or template that a prompt was taken from. */
export interface SkillRef {
  id: string;
  name: string;
}

// Settings

type ExtractionScope = 'all' | 'key';
type ExtractionSource = 'script' | 'shots';
/** The chosen shot ids of each episode. */
export type ExtractionSelection = Record<string, string[]>;

export interface ExtractionOptions {
  scope: ExtractionScope;
  extractionSource: ExtractionSource;
  extractionShotIds?: ExtractionSelection;
}

export interface ExtractionTemplate {
  source: 'admin' | 'default' | 'custom' | 'file' | 'library';
  name: string;
  prompt: string;
  skill?: SkillRef;
}

export interface AdaptationTemplate {
  source: 'admin' | 'file' | 'library';
  name: string;
  /** Absent for the administrator's template, whose text stays in the cloud. */
  prompt?: string;
  skill?: SkillRef;
}

export type ManualPattern = 'auto' | 'bracketed' | 'headings' | 'episodes' | 'paragraphs' | 'lines' | 'numbered' | 'markers';
export type EpisodeRule = 'auto' | 'episodes' | 'chapters' | 'acts' | 'paragraphs' | 'lines' | 'numbered' | 'marker';

export interface ManualRules {
  pattern: ManualPattern;
  prefix: string;
  suffix: string;
}

/** The settings with their defaults, as `studioSettings` returns them. The draft may contain only some of them. */
export interface StudioSettings extends ExtractionOptions {
  style: string;
  styleChoice?: StyleChoice | null;
  /** The user's own style while a public one is chosen. */
  ownStyle?: StyleChoice;
  ratio: string;
  extractionKind?: AssetKind;
  extractionOptions?: ByKind<ExtractionOptions>;
  extractionTemplates?: ByKind<ExtractionTemplate>;
  /** Templates that the user wrote or uploaded, and that aren't chosen now. */
  ownTemplates?: ByKind<ExtractionTemplate[]>;
  extractionInstructions: string;
  extractionConfigVersion?: 1;
  extractionStyleRef?: StyleRef | null;
  adaptationTemplate?: AdaptationTemplate;
  /** Uploaded adaptation prompts that aren't chosen now. */
  adaptationFiles?: AdaptationTemplate[];
  /** Only in older drafts. */
  adaptationPrompt?: string;
  adaptationSeconds?: number;
  assetSkill?: SkillRef;
  shotSkill?: SkillRef;
  rules: string;
  assetInstructions: string;
  episodeManualRule: EpisodeRule;
  episodeManualPrefix: string;
  episodeManualSuffix: string;
  splitMethod: 'manual' | 'ai';
  manualPattern: ManualPattern;
  manualPrefix: string;
  manualSuffix: string;
}

/** The settings with which a batch was made. Their JSON text is the batch's `signature`. */
export interface StudioStageSnapshot extends Partial<StudioSettings> {
  /** The template as it was when the batch was made. */
  extractionTemplate?: ExtractionTemplate;
}

// Requests

export interface KnownAsset {
  kind: AssetKind;
  name: string;
  role?: CharacterRole;
}

/** The fields of a studio request. Without `action` the request is an extraction. */
export interface StudioRequestInput {
  action?: 'split' | 'split-episodes' | 'analyze';
  text: string;
  instructions?: string;
  knownAssets: KnownAsset[];
  kinds?: AssetKind[];
  mode?: ExtractionScope;
  styleRef?: StyleRef;
  designVersion?: 1;
  designStyle?: string;
  extractionConfigVersion?: 1 | 2;
  promptPolicyVersion?: 1;
  continuityContext?: string;
}

/** Added to the input when the request is saved, before it is sent. */
interface RequestIdentity {
  requestId: string;
  projectId: string;
  modelId?: string;
}

export type StudioRequest = StudioRequestInput & RequestIdentity;

export interface AdaptationInput {
  action: 'adapt';
  promptPolicyVersion?: 1;
  adaptationConfigVersion?: 1;
  adaptationSource?: 'admin' | 'custom';
  adaptationStyleRef?: StyleRef;
  text: string;
  instructions: string;
  episodeNumber: number;
  episodeCount: number;
  /** Only in requests without a template. */
  targetSeconds?: number;
  previousSummary: string;
  storyBible: string;
  globalPlan: string;
}

export type AdaptationRequest = AdaptationInput & RequestIdentity;

/** An outline request. Only older versions of the program sent it. */
interface PlanRequest extends RequestIdentity {
  action: 'creative';
  task: 'plan';
  text: string;
  instructions: string;
}

/** A record in which a paid request is saved before it is sent. */
export interface RequestHolder<Request = StudioRequest> {
  /** A request that was sent, or is about to be sent, and whose answer hasn't been processed yet. */
  request?: Request;
  /** The last request that ended without a usable answer. */
  failedRequest?: Request;
  /** True if the user stopped waiting while the cloud didn't know the request. The user may then send the same request again. */
  resubmit?: boolean;
}

// Assets

export type CharacterRole = '' | 'lead' | 'supporting' | 'extra';

export interface AssetDesign {
  prompt: string;
  notes: string;
}

export interface AssetVisual {
  appearance: string[];
  clothing: string[];
  details: string[];
}

/** The fields that describe a version's current image. */
export interface AssetImage {
  stagedImageKey?: string;
  libraryId?: string;
  libraryName?: string;
  libraryUrl?: string;
  imageKey?: string;
  imagePrompt?: string;
  identityApprovedImage?: string;
  identityGenerationReference?: string;
}

/** One version of a character, scene or prop. */
export interface StudioAsset extends AssetImage {
  id: string;
  /** Shared by all versions of one asset. An asset that was only just extracted has no `identityId` and no `versionName` yet. */
  identityId?: string;
  versionName?: string;
  kind: AssetKind;
  name: string;
  description: string;
  /** Quotes from the source text. A manual asset may have none. */
  evidence: string[];
  prompt: string;
  /** The character version whose face and body this version must keep. */
  identityReferenceId?: string;
  aliases?: string[];
  manual?: boolean;
  promptEdited?: boolean;
  design?: AssetDesign;
  visual?: AssetVisual;
  importance?: 'key' | 'background';
  role?: CharacterRole;
  roleReason?: string;
  roleEdited?: boolean;
  gender?: '' | 'male' | 'female' | 'other';
  age?: string;
  voiceId?: string;
  voiceName?: string;
  voiceText?: string;
  voiceSpeed?: number;
  imageResetNonce?: string;
  referenceImageKey?: string;
  referenceImageName?: string;
  referenceUploadKey?: string;
  referenceUploadUrl?: string;
  previousImage?: AssetImage;
}

/** An asset that occurs in an episode, with the episode's quotes about it. */
export interface AssetRef {
  assetId: string;
  evidence: string[];
  manual?: boolean;
}

export interface AssetReview {
  confirmed: boolean;
  selectedIds: string[];
  choices?: Record<string, string>;
  versionNames?: Record<string, string>;
}

/** Words put before and after the image prompts of each kind. */
export type ImageBatchSettings = ByKind<{ prefix: string; suffix: string }>;

// Shots

export type ShotFieldKey = 'picture' | 'startFrame' | 'endFrame' | 'video';
export type ShotFields = Partial<Record<ShotFieldKey, string>>;

/** A shot as a split gives it, before it has an id. */
export interface ShotSlice {
  title: string;
  /** Verbatim text of the source. */
  text: string;
  prompt?: string;
  fields?: ShotFields;
}

export interface StudioShot extends ShotSlice, RequestHolder {
  id: string;
  prompt: string;
  /** The assets that the user has chosen. Without this list, assets are matched by name. */
  assetIds?: string[];
  edited?: boolean;
  /** The instructions of the request whose answer became the description. */
  generatedInstructions?: string;
}

/** A split answer that covered only the beginning of its text. */
export interface PartialCoverage {
  type: 'split_coverage_incomplete';
  coveredCharacters: number;
  totalCharacters: number;
  shots?: ShotSlice[];
}

export type StreamReason = 'missing_finish' | 'incomplete_event' | 'transport_error' | 'invalid_utf8';

/** The complete shots of a split answer that was interrupted. They count only after the user has reviewed them. */
export interface StreamRecovery {
  type: 'split_stream_recovery';
  reason: StreamReason;
  shots: ShotSlice[];
  coveredCharacters: number;
  totalCharacters: number;
}

/** The separators in a text that already contains finished shots: `record` between shots, `field` between a shot's fields. */
export interface ImportFormat {
  record: string;
  field: string;
}

/** What a manual split hands over to be saved. */
export interface ManualSplitSnapshot {
  text: string;
  rules: ManualRules;
  shots: ShotSlice[];
  /** The episode whose shots are replaced, or null for a new episode. */
  target: StudioEpisode | null;
  importFormat?: ImportFormat;
}

/** Sub-shots that became one video segment. */
export interface SegmentGroup {
  id: string | undefined;
  originalIds: string[];
  count: number;
}

interface SegmentRepair {
  at: number;
  originalShots: StudioShot[];
  originalExtractionSettings: Partial<StudioSettings>;
  groups: SegmentGroup[];
}

// Batches and runs

/** `assets` for an extraction, `shots` for a split. */
export interface JobResult {
  assets?: StudioAsset[];
  promptPolicyVersion?: 1;
  shots?: StudioShot[];
}

export interface StudioJob extends RequestHolder {
  /** One piece of the batch's source. All pieces together are the whole source. */
  text: string;
  result?: JobResult;
  failure?: { code: string; message: string };
  streamRecovery?: StreamRecovery;
  /** The id of the request that left this text unanswered. */
  continuationOf?: string;
}

export type BatchKind = 'assets' | 'shots';

export interface StudioBatch {
  kind: BatchKind;
  method?: 'manual';
  importFormat?: ImportFormat;
  promptPolicyVersion?: 1;
  assetKind?: AssetKind;
  designVersion?: 1;
  designStyle?: string;
  source: string;
  /** JSON of the `StudioStageSnapshot`, or of the `ManualRules`. */
  signature: string;
  createdAt: number;
  jobs: StudioJob[];
  complete: boolean;
  assetReview?: AssetReview;
}

export type RunScope = 'assets' | `assets:${AssetKind}` | 'shots';

export interface StudioRunPlan {
  kind: 'assets' | 'shots' | 'describe';
  all?: boolean;
  episodeIds: string[];
  assetKind?: AssetKind;
  /** The shots still to be described. */
  shotIds?: string[];
  state: 'running' | 'stopped' | 'error' | 'finished';
}

// Episodes

export type InputKind = 'novel' | 'script';
export type ProcessingMode = 'adapt' | 'direct';

export interface EpisodePart {
  title: string;
  script: string;
}

export interface AdaptationResult extends EpisodePart {
  summary: string;
  notes: string;
}

export interface EpisodeAdaptation extends RequestHolder<AdaptationRequest> {
  /** The novel text that was sent. */
  source: string;
  result?: AdaptationResult;
  requestId?: string;
  applied?: boolean;
  /** False until the user has reviewed the screenplay. A record without this field counts as reviewed. */
  reviewConfirmed?: boolean;
  /** A record with this mark doesn't resume automatically. */
  recoveryState?: 'stopped' | 'error';
}

/** An AI split of an episode, requested by an older version of the program. The result can still be read and applied. */
interface EpisodeSplit extends RequestHolder {
  source: string;
  requestId?: string;
  result?: { episodes: EpisodePart[] };
}

interface EpisodeVersion extends EpisodePart {
  at?: number;
}

export interface StudioEpisode {
  id: string;
  title: string;
  /** The working text: a screenplay, or the novel text before it is adapted. */
  script: string;
  inputKind?: InputKind;
  processingMode?: ProcessingMode;
  episodeConfirmed?: boolean;
  episodeRangeConfirmed?: boolean;
  episodePartitionRequestId?: string;
  imported?: boolean;
  summary: string;
  notes: string;
  adaptation?: EpisodeAdaptation;
  /**
   * The extraction of all asset kinds, or of the kind that was extracted first. Other extractions are in `assetBatches`.
   * Older drafts have only this field.
   */
  assetBatch?: StudioBatch;
  assetBatches?: ByKind<StudioBatch>;
  shotBatch?: StudioBatch;
  shots?: StudioShot[];
  assetRefs?: AssetRef[];
  /** The assets of `assetRefs`, through a getter that `bindSharedAssets` defines. To change them, assign a new list. */
  assets?: StudioAsset[];
  segmentRepair?: SegmentRepair;

  // Needed only for drafts of older versions.
  source: string;
  start: number;
  end: number;
  versions: EpisodeVersion[];
  pending?: AdaptationRequest;
  episodeSplit?: EpisodeSplit;
  sourceChanged?: boolean;
  summaryNeedsReview?: boolean;
  continuityReviewFrom?: string[];
}

// The draft

export interface OutlineJob {
  source: string;
  content: string;
  editText?: string;
  pending?: PlanRequest;
}

export interface OutlineBatch {
  source: string;
  signature: string;
  stage: number;
  levels: OutlineJob[][];
}

/** The whole draft of one account and project. */
export interface NovelScriptDraft {
  id: string;
  name: string;
  episodes: StudioEpisode[];
  selected: number;
  inputKind?: InputKind;
  studio?: Partial<StudioSettings>;
  studioRuns?: Partial<Record<RunScope, StudioRunPlan>>;
  assetCatalogVersion?: 1;
  projectAssets?: StudioAsset[];
  imageBatchSettings?: ImageBatchSettings;
  assetImagePrompts?: ByKind<string>;

  // Needed only for drafts of older versions.
  source: string;
  mode: 'script' | 'outline';
  count: number;
  seconds: number;
  chunk: number;
  splitMode: 'length' | 'chapter';
  instructions: string;
  outlineInstructions: string;
  bible: string;
  outline: string;
  archives?: { at?: number; episodes: StudioEpisode[] }[];
  outlinePending?: PlanRequest;
  outlineBatch?: OutlineBatch;
  outlineVersions?: { at?: number; text: string }[];
  outlineBatchArchives?: OutlineBatch[];
  scriptBatch?: { source: string; signature: string; completed?: boolean };
  preparedSource?: string;
  outlineSource?: string;
}
