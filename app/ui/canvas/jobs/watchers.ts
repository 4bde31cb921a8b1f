// What image, video and upscale jobs share. A job lives inside its board and is saved before its first request. One watcher
// follows it as long as that board is open. Its results wait until no action and no pointer gesture is under way.
import { Failure } from '../../../rules/failure.ts';
import { pause } from '../../../rules/waits.ts';
import { type CanvasBoard, type CanvasJob, type CanvasNode, isPending, MAX_NODES } from '../board/document.ts';
import type { JobResult } from '../board/editor.ts';
import type { BoardStore } from '../board/store.ts';

const BUSY_STEP_MS = 100;

export interface GenerationApi {
  store: BoardStore;
  /** Fails unless the open board may start a generation. */
  assertProject(): void;
  /** True while an action or a pointer gesture is running. */
  busy(): boolean;
  apply(job: CanvasJob, results: readonly JobResult[]): void;
  redraw(): void;
  toast(text: string): void;
}

export interface Watch<Job> {
  job: Job;
  /** True if the job was stored a moment ago and nothing has been sent for it. */
  isNew: boolean;
  /** True while the job's board is the open one. */
  current(): boolean;
  /** True while the job is current and not finished. */
  wanted(): boolean;
  /** Stores the board if the job has changed since the last successful call. */
  save(): Promise<void>;
  /** Waits until no action or gesture is under way, then places the results. False if the job is no longer current by then. */
  apply(results: readonly JobResult[]): Promise<boolean>;
}

export interface Watchers<Job> {
  /** Stores the job and then follows it. If it can't be stored, it is removed again and nothing has been sent. */
  begin(board: CanvasBoard, job: Job): Promise<void>;
  resume(): void;
  /** The card's latest job. */
  state(node: CanvasNode): Job | undefined;
  /** Whether an unfinished job of the open board is being followed. */
  isFollowing(): boolean;
}

type JobList = 'imageJobs' | 'videoJobs' | 'upscaleJobs';
type JobIn<List extends JobList> = NonNullable<CanvasBoard[List]>[number];

export function createWatchers<List extends JobList>(
  api: GenerationApi,
  list: List,
  follow: (watch: Watch<JobIn<List>>) => Promise<void>,
): Watchers<JobIn<List>> {
  type Job = JobIn<List>;
  const { store } = api;
  const watched = new Set<string>();
  const jobsOf = (board: CanvasBoard | null): Job[] => board?.[list] ?? [];

  const saveBoard = () => {
    store.markChanged({ background: true });
    api.redraw();
    return store.save();
  };

  async function watch(board: CanvasBoard, job: Job, isNew = false): Promise<void> {
    const current = () => store.holds(board) && (job.owner ?? store.owner) === store.owner;
    const wanted = () => current() && isPending(job);
    if (watched.has(job.id) || !wanted()) return;
    let savedAs = JSON.stringify(job);
    const save = async () => {
      const now = JSON.stringify(job);
      if (now === savedAs || !current()) return;
      savedAs = '';
      await saveBoard();
      savedAs = now;
    };
    const apply = async (results: readonly JobResult[]) => {
      while (current() && api.busy()) await pause(BUSY_STEP_MS);
      if (current()) api.apply(job, results);
      return current();
    };
    watched.add(job.id);
    try {
      await follow({ job, isNew, current, wanted, save, apply });
    } finally {
      watched.delete(job.id);
      // If the board was closed and opened again while this watcher was running, the job is a new object that isn't followed yet.
      const again = jobsOf(store.board).find(({ id }) => id === job.id);
      if (store.board && again && again !== job) void watch(store.board, again);
    }
  }

  return {
    async begin(board, job) {
      Object.assign(board, { [list]: [...jobsOf(board), job] });
      try {
        await saveBoard();
      } catch (error) {
        Object.assign(board, { [list]: jobsOf(board).filter(other => other !== job) });
        api.redraw();
        throw error;
      }
      void watch(board, job, true);
    },
    resume() {
      const { board } = store;
      if (board) for (const job of jobsOf(board)) void watch(board, job);
    },
    state: node => jobsOf(store.board).findLast(job => job.nodeId === node.id),
    isFollowing: () => jobsOf(store.board).some(job => isPending(job) && watched.has(job.id)),
  };
}

/** How many results the card asks for, if the board has room for them. */
export function checkedCount(board: CanvasBoard, node: CanvasNode, refusals: { count: string; full: string }): number {
  const count = Number(node.count ?? 1);
  if (!Number.isInteger(count) || count < 1 || count > 4) throw new Failure(refusals.count);
  if (board.nodes.length + count > MAX_NODES) throw new Failure(refusals.full);
  return count;
}
