// A long script goes to the model in overlapping chunks. The assets in the answers become one list. The model quotes the script
// as evidence for an asset, and the list contains the places of these quotes.
import type { AssetKind } from '../asset-kinds.ts';
import { Failure } from '../failure.ts';
import { type AssetVisual, generalName, type NamedAsset, united, unitedAliases, unitedVisual } from './asset-identity.ts';
import { assetPrompt } from './asset-prompts.ts';

export const MAX_SCRIPT = 200_000;

export interface ScriptChunk {
  /** Position of the chunk's first character in the whole script. */
  start: number;
  text: string;
}

export interface EvidenceEntry {
  quote: string;
  offset: number;
  /** From 1. */
  line: number;
}

/** One asset of a chunk's answer. */
export interface IncomingAsset {
  kind: AssetKind;
  name: string;
  aliases?: readonly string[];
  description?: string;
  visual?: AssetVisual;
  evidence?: readonly string[];
}

/** `job` and `saved` are for the code that makes the candidate's picture. */
export interface ScriptAssetCandidate<Job = unknown, Saved = unknown> {
  id: string;
  kind: AssetKind;
  name: string;
  aliases: string[];
  facts?: string[];
  description: string;
  visual?: AssetVisual;
  evidence: EvidenceEntry[];
  selected: boolean;
  prompt: string;
  promptEdited: boolean;
  job: Job | null;
  saved: Saved | null;
}

export function splitScript(text: string, size = 10_000, overlap = 400, { maxCharacters = MAX_SCRIPT } = {}): ScriptChunk[] {
  if (!text.trim() || text.length > maxCharacters) throw new Failure(`请提供 1 至 ${maxCharacters} 字符的剧本`);
  if (!Number.isInteger(size) || !Number.isInteger(overlap) || size <= 0 || overlap < 0 || overlap >= size / 2)
    throw new Failure('提取批次大小或重叠长度无效');
  const chunks: ScriptChunk[] = [];
  for (let start = 0; ; ) {
    let end = Math.min(start + size, text.length);
    if (end < text.length) {
      const lineBreak = text.slice(start, end + 1).lastIndexOf('\n');
      if (lineBreak > size / 2) end = start + lineBreak + 1;
    }
    chunks.push({ start, text: text.slice(start, end) });
    if (end === text.length) return chunks;
    start = end - overlap;
  }
}

const identityNames = (asset: NamedAsset): string[] => [asset.name, ...(asset.aliases ?? [])].map(generalName);

function lineBreaksIn(text: string, end: number): number {
  let count = 0;
  for (let at = text.indexOf('\n'); at >= 0 && at < end; at = text.indexOf('\n', at + 1)) count++;
  return count;
}

/** Adds one chunk's answer to the running list, which is changed in place. */
export function mergeAssets<Job, Saved>(
  current: ScriptAssetCandidate<Job, Saved>[],
  incoming: readonly IncomingAsset[],
  chunk: ScriptChunk,
  fullText: string,
): ScriptAssetCandidate<Job, Saved>[] {
  const firstLine = lineBreaksIn(fullText, chunk.start) + 1;
  for (const asset of incoming) {
    const names = identityNames(asset);
    let candidate = current.find(known => known.kind === asset.kind && identityNames(known).some(name => names.includes(name)));
    if (!candidate) {
      candidate = newCandidate<Job, Saved>(asset);
      current.push(candidate);
    }
    candidate.aliases = unitedAliases(candidate, asset);
    candidate.facts = united(candidate.facts ?? [candidate.description], [asset.description ?? '']).filter(Boolean);
    candidate.description = candidate.facts.join('；');
    candidate.visual = unitedVisual(candidate.visual, asset.visual);
    for (const quote of asset.evidence ?? []) {
      if (!quote) continue;
      for (let at = chunk.text.indexOf(quote); at >= 0; at = chunk.text.indexOf(quote, at + quote.length)) {
        const offset = chunk.start + at;
        // A quote in the overlap of two chunks comes twice.
        if (candidate.evidence.some(entry => entry.offset === offset && entry.quote === quote)) continue;
        candidate.evidence.push({ quote, offset, line: firstLine + lineBreaksIn(chunk.text, at) });
      }
    }
    if (!candidate.promptEdited) candidate.prompt = assetPrompt(candidate);
  }
  return current;
}

const newCandidate = <Job, Saved>({ kind, name }: IncomingAsset): ScriptAssetCandidate<Job, Saved> => ({
  id: crypto.randomUUID(),
  kind,
  name,
  aliases: [],
  facts: [],
  description: '',
  evidence: [],
  selected: true,
  prompt: '',
  promptEdited: false,
  job: null,
  saved: null,
});
