// The stored document of one conversation, and functions that read or change it.
import type { Frame } from '../../../rules/chat-conversation.ts';
import { Failure } from '../../../rules/failure.ts';
import type { ImageJobRequest } from '../../kit/image-job.ts';

export const MAX_MESSAGE = 12_000;
export const MAX_MEMORY = 4000;

export interface Attachment {
  id: string;
  name: string;
  kind: string;
}

export interface AssistantImageJob {
  /** Sent unchanged at every attempt. */
  payload: ImageJobRequest;
  /** Absent in the records of older versions. */
  orderedAt?: number;
  status: string;
  urls?: string[];
  error?: string;
}

export interface AssistantTurn {
  /** The id of the turn's request. */
  id: string;
  question: string;
  answer: string;
  imagePrompt?: string;
  attachments?: Attachment[];
  mode: string;
  episode?: string;
  model?: string;
  createdAt: number;
  durationMs?: number;
  stopped?: boolean;
  image?: AssistantImageJob;
}

/** A creative task request without `projectId` and `requestId`. */
export interface TurnInput {
  action: 'creative';
  task: 'chat';
  text: string;
  instructions: string;
  frames?: Frame[];
  modelId?: string;
}

export interface ContextInfo {
  characters: number;
  budget: number;
  conversations: number;
  files: number;
  frames: number;
  compacted: boolean;
  summarizedTurns: number;
}

export interface AssistantPendingRequest {
  requestId: string;
  question: string;
  mode: string;
  episode?: string;
  reasoningEffort?: string;
  input: TurnInput;
  attachments?: Attachment[];
  contextInfo?: ContextInfo;
  /** The stopped turn that this request sends again. */
  retryOf?: string;
}

export interface AssistantRetryEdit {
  turnId: string;
  /** Absent in the records of older versions, which kept the edit in the draft and the draft in `savedDraft`. */
  question?: string;
  fileIds?: string[];
  savedDraft?: string;
  savedDraftFiles?: string[];
}

/** What the user has entered in the image editor of a reply. */
export interface ImageDraft {
  prompt: string;
  ratio: string;
}

interface Exchange {
  history?: AssistantTurn[];
  pending?: AssistantPendingRequest | null;
  draft?: string;
  draftFiles?: string[];
  retry?: AssistantRetryEdit | null;
  mode?: string;
}

export interface AssistantArchiveEntry extends Exchange {
  createdAt: number;
}

export interface AssistantConversation extends Exchange {
  version?: number;
  memory?: string;
  reasoningEffort?: string;
  summary?: string;
  summarizedTurns?: number;
  lastContext?: ContextInfo;
  archive?: AssistantArchiveEntry[];
  /** By the id of the turn. */
  imageDrafts?: Record<string, ImageDraft>;
}

export const hasImageEnded = ({ status }: AssistantImageJob): boolean => status === 'completed' || status === 'failed';

export const hasUnfinishedWork = ({ pending, history = [] }: AssistantConversation): boolean =>
  Boolean(pending) || history.some(({ image }) => image && !hasImageEnded(image));

/** Includes the images of archived conversations. */
export const imagesOf = (value: AssistantConversation): string[] =>
  [value, ...(value.archive ?? [])].flatMap(({ history = [] }) => history.flatMap(({ image }) => image?.urls ?? []));

/** Leaves out the last turn if it was stopped and `pending` sends it again. */
export function turnsBefore(history: AssistantTurn[] = [], pending?: AssistantPendingRequest | null): AssistantTurn[] {
  const last = history.at(-1);
  return last?.stopped && last.id === pending?.retryOf ? history.slice(0, -1) : history;
}

export function completeTurn(
  value: AssistantConversation,
  turn: AssistantTurn,
  pending: AssistantPendingRequest,
): AssistantConversation {
  const history = [...turnsBefore(value.history, pending), turn];
  return { ...value, history, pending: null, ...(pending.retryOf ? { retry: null } : { draft: '', draftFiles: [] }) };
}

/** The turn for a request that has just ended. The answer is filled in later, if there is one. */
export const turnOf = (pending: AssistantPendingRequest, startedAt: number): AssistantTurn => ({
  id: pending.requestId,
  question: pending.question,
  answer: '',
  ...(pending.attachments?.length ? { attachments: pending.attachments } : {}),
  mode: pending.mode,
  episode: pending.episode,
  createdAt: Date.now(),
  durationMs: Date.now() - startedAt,
});

export const withImage = (value: AssistantConversation, id: string, image?: AssistantImageJob): AssistantConversation => ({
  ...value,
  history: value.history?.map(turn => (turn.id === id ? { ...turn, image } : turn)),
});

/** Converts an edit that an older version has stored. Returns the same value if there is nothing to convert. */
export function convertOldEdit(value: AssistantConversation): AssistantConversation {
  const { retry } = value;
  if (!retry || retry.question !== undefined) return value;
  return {
    ...value,
    retry: { turnId: retry.turnId, question: value.pending?.question ?? value.draft ?? '', fileIds: value.draftFiles ?? [] },
    draft: retry.savedDraft ?? '',
    draftFiles: retry.savedDraftFiles ?? [],
  };
}

function exchangeOf(from: Exchange): Required<Exchange> {
  const { history = [], pending = null, draft = '', draftFiles = [], retry = null, mode = 'chat' } = from;
  return { history, pending, draft, draftFiles, retry, mode };
}

/** Takes a conversation out of the archive, and puts the current one there unless it is empty. */
export function restoreArchived(value: AssistantConversation, index: number): AssistantConversation {
  const entry = value.archive?.[index];
  if (!entry) throw new Failure('历史对话已变化，请重新打开');
  const archive = (value.archive ?? []).filter(other => other !== entry);
  if (value.history?.length || value.pending || value.draft) archive.push({ ...exchangeOf(value), createdAt: Date.now() });
  return { ...value, ...exchangeOf(entry), archive };
}

export function duration(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  return seconds < 60 ? `${seconds} 秒` : `${Math.floor(seconds / 60)} 分 ${seconds % 60} 秒`;
}
