// The key-value store reaches the disk a moment after it is written. A power cut can therefore lose the id of a request that has
// already been sent, and the user would pay for it a second time. So each thread's latest paid request, with the answers just
// before it, is also written to a database that waits for the disk. The next start restores what the conversation has lost.
import { databases } from '../../../rules/databases.ts';
import { database } from '../../kit/database.ts';
import { withLockIfFree } from '../../kit/locks.ts';
import { LocalProjectDocument } from '../../kit/stored.ts';
import {
  type AssistantConversation,
  type AssistantPendingRequest,
  type AssistantTurn,
  withImage,
} from '../assistant/conversation.ts';
import type { ChatIndex, ChatThreadEntry } from './chat-index.ts';

/** After this time, the key-value store has certainly reached the disk. */
const KEEP_MS = 10 * 60_000;

/** The request for a reply, or a turn with its new image job, or without the job that was refused. */
export type PaidRequest = { pending: AssistantPendingRequest } | { turn: AssistantTurn };

interface Row {
  owner: string;
  id: string;
  entry: ChatThreadEntry;
  request: PaidRequest;
  /** Answers and images that could still be missing in the key-value store. Absent in the records of older versions. */
  recent?: AssistantTurn[];
  createdAt: number;
}

const rows = database<{ requests: Row }>(databases.chatRequests, { durable: true });

export async function keepPaidRequest(
  owner: string,
  entry: ChatThreadEntry,
  request: PaidRequest,
  history: AssistantTurn[] = [],
): Promise<void> {
  const createdAt = Date.now();
  const changedAt = ({ createdAt, image }: AssistantTurn) => Math.max(createdAt, image?.orderedAt ?? 0);
  const recent = history.filter(turn => !turn.stopped && createdAt - changedAt(turn) < KEEP_MS);
  const row: Row = { owner, id: entry.id, entry, request, recent, createdAt };
  await rows.run(['requests'], 'readwrite', tx => tx.put('requests', row));
}

/** Call this before a request is dropped without becoming a turn. Otherwise the next start would restore it. */
export const forgetPaidRequest = (owner: string, threadId: string): Promise<void> =>
  rows.run(['requests'], 'readwrite', tx => tx.delete('requests', [owner, threadId]));

/**
 * Gives a turn of the conversation its recorded image job. Returns the same value if the turn has that job already. Another job there
 * was refused or never sent, because each job is recorded before it is sent.
 */
function withJob(value: AssistantConversation, { id, image }: AssistantTurn): AssistantConversation {
  const known = value.history?.find(turn => turn.id === id);
  return !known || known.image?.payload.jobId === image?.payload.jobId ? value : withImage(value, id, image);
}

/** Adds the answers and images that the conversation has lost. Returns the same value if it has lost none. */
function withTurns(stored: AssistantConversation, recent: AssistantTurn[]): AssistantConversation {
  const value = recent.filter(({ image }) => image).reduce(withJob, stored);
  const known = new Set([value, ...(value.archive ?? [])].flatMap(({ history = [] }) => history.map(({ id }) => id)));
  const lost = recent.filter(({ id }) => !known.has(id));
  if (!lost.length) return value;
  const isAnswered = lost.some(({ id }) => id === value.pending?.requestId);
  return { ...value, pending: isAnswered ? null : value.pending, history: [...(value.history ?? []), ...lost] };
}

/** Adds the request if the conversation has lost it. Otherwise returns the same value. */
function withPaidRequest(value: AssistantConversation, request: PaidRequest): AssistantConversation {
  const id = 'pending' in request ? request.pending.requestId : request.turn.id;
  const isAside = value.archive?.some(entry => entry.pending?.requestId === id || entry.history?.some(turn => turn.id === id));
  const known = value.history?.find(turn => turn.id === id);
  if (isAside) return value;
  if ('pending' in request) return known || value.pending ? value : { ...value, pending: request.pending };
  if (known) return withJob(value, request.turn);
  const pending = value.pending?.requestId === id ? null : value.pending;
  return { ...value, pending, history: [...(value.history ?? []), request.turn] };
}

export async function recoverPaidRequests(index: ChatIndex): Promise<void> {
  const { owner } = index;
  const recover = async (id: string, key: string) => {
    const row = await rows.run(['requests'], 'readonly', tx => tx.get('requests', [owner, id]));
    if (!row) return;
    // The thread may have been saved without its title, which comes from its first question.
    const listed = index.allThreads().find(entry => entry.id === id);
    if (!listed) index.update(row.entry);
    else if (listed.title !== row.entry.title) index.update({ ...listed, title: row.entry.title });
    const doc = new LocalProjectDocument<AssistantConversation>(key);
    const whole = withPaidRequest(withTurns(doc.value, row.recent ?? []), row.request);
    if (whole !== doc.value) doc.save(whole);
    else if (Date.now() - row.createdAt > KEEP_MS) await forgetPaidRequest(owner, id);
  };
  const kept = await rows.run(['requests'], 'readonly', tx => tx.all('requests', IDBKeyRange.bound([owner], [owner, []])));
  for (const row of kept) {
    const entry = index.allThreads().find(({ id }) => id === row.id) ?? row.entry;
    if (!index.isInView(entry)) continue;
    const key = index.keyOf(entry);
    // Skip a thread that another window is working on: it has lost nothing.
    await withLockIfFree(
      key,
      () => recover(row.id, key),
      () => {},
    );
  }
}
