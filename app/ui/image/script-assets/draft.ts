// A script, the assets found in it, and the run that finds them.
import { ASSET_KINDS, type AssetKind } from '../../../rules/asset-kinds.ts';
import { isObject } from '../../../rules/records.ts';
import type { ScriptAssetCandidate } from '../../../rules/script/script-chunks.ts';
import { type CategoryPrompts, categoryPrompts } from './prompts.ts';

export type ExtractedAsset = ScriptAssetCandidate;
export type ExtractionMode = 'key' | 'all';

/** The request of one batch. It is stored before it is sent. */
export interface ExtractionBatchRequest {
  modelId?: string;
  requestId: string;
  knownAssets: { name: string; kind: AssetKind }[];
  /** True if the request has failed permanently. The batch may then be sent under a new id. */
  retryable?: boolean;
  /** True if the service has never received the request. It may then be sent again under the same id. */
  resubmit?: boolean;
  failure?: string;
}

export interface ExtractionWork {
  text: string;
  options: { kinds: AssetKind[]; mode: ExtractionMode };
  /** How many batches are done. */
  index: number;
  total: number;
  requests: ExtractionBatchRequest[];
  candidates: ExtractedAsset[];
  done: boolean;
  error: string;
  history?: (ExtractionBatchRequest & { batch: number })[];
}

export interface ScriptAssetDraft {
  text: string;
  fileName: string;
  style: string;
  imagePrompts: CategoryPrompts;
  kinds: AssetKind[];
  mode: ExtractionMode;
  /** The result of the last run that was finished. */
  assets: ExtractedAsset[];
  work: ExtractionWork | null;
  /** Earlier runs, without their text, because all pages share the limited storage. */
  history?: Omit<ExtractionWork, 'text'>[];
}

export const freshDraft = (): ScriptAssetDraft => ({
  text: '',
  fileName: '',
  style: '',
  imagePrompts: categoryPrompts(),
  kinds: [...ASSET_KINDS],
  mode: 'key',
  assets: [],
  work: null,
});

/** Throws if the text isn't JSON. JSON of another shape gives an empty draft. */
export function parseDraft(text: string): ScriptAssetDraft {
  const value: unknown = text ? JSON.parse(text) : null;
  if (!isObject(value) || typeof value.text !== 'string' || !Array.isArray(value.assets)) return freshDraft();
  return { ...freshDraft(), ...value, imagePrompts: categoryPrompts(value.imagePrompts) };
}

export const newWork = ({ text, kinds, mode }: ScriptAssetDraft): ExtractionWork => ({
  text,
  options: { kinds: [...kinds], mode },
  index: 0,
  total: 0,
  requests: [],
  candidates: [],
  done: false,
  error: '',
});

export const currentRequest = ({ work }: ScriptAssetDraft): ExtractionBatchRequest | undefined =>
  (work && !work.done && work.requests[work.index]) || undefined;

/** True if the current batch was sent and has no final result yet. It must be settled before anything else happens to the run. */
export function isPending(draft: ScriptAssetDraft): boolean {
  const request = currentRequest(draft);
  return request !== undefined && !request.retryable;
}

/** True if the next step costs nothing, because it only asks for the result of the current batch. */
export function onlyReadsBack(draft: ScriptAssetDraft): boolean {
  const request = currentRequest(draft);
  return request !== undefined && (request.retryable ? !request.failure : !request.resubmit);
}

export const isResumable = (draft: ScriptAssetDraft): boolean =>
  isPending(draft) || (draft.work !== null && !draft.work.done && draft.work.text === draft.text);

/** True if the assets were found in the current text. */
export const isExtracted = ({ work, text }: ScriptAssetDraft): boolean => work?.done === true && work.text === text;
