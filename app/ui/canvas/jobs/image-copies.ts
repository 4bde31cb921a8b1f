// The cloud keeps a picture for a day, so each picture is copied into the board's project as soon as it is ready. A failed copy
// is tried again while the board is open, and each time the board is opened.
import { objectOf } from '../../../rules/records.ts';
import { pool } from '../../../rules/queue.ts';
import { library } from '../../kit/assets/project-exchange.tsx';
import { copyImage, GONE } from '../../kit/image-copy.ts';
import { jobImagePath } from '../../kit/image-job.ts';
import type { CanvasBoard, CanvasImageJob } from '../board/document.ts';
import type { BoardStore } from '../board/store.ts';

const AT_ONCE = 2;
const RETRY_AFTER_MS = 60_000;

/** Returns a function that starts to copy all new pictures of the open board's jobs. Callers don't wait for the copies. */
export function createImageCopies(store: BoardStore): () => void {
  const places = pool(AT_ONCE);
  const running = new Set<string>();
  let retry: ReturnType<typeof setTimeout> | undefined;

  async function copy(board: CanvasBoard, job: CanvasImageJob, index: number): Promise<void> {
    const { owner } = store;
    const { projectId, nodes } = board;
    const { prompt } = job.request;
    const id = `${job.id}-${index}`;
    const address = jobImagePath(job.id, index);
    const name = nodes.find(({ resultUrl }) => resultUrl === address)?.name;
    if (running.has(id) || !library().isLocal()) return;
    running.add(id);
    try {
      await places.run(undefined, () => copyImage(library(), { owner, projectId, id, address, name, prompt }));
    } catch (error) {
      if (objectOf(error)['status'] !== GONE) {
        // One timer is enough for all failed copies, because `copyAll` tries all of them again.
        clearTimeout(retry);
        retry = setTimeout(copyAll, RETRY_AFTER_MS);
        return;
      }
    } finally {
      running.delete(id);
    }
    job.copied = [...(job.copied ?? []), index];
    if (store.holds(board)) store.markChanged({ background: true });
  }

  function copyAll(): void {
    const { board } = store;
    for (const job of board?.imageJobs ?? [])
      for (const index of job.applied ?? []) if (board && !job.copied?.includes(index)) void copy(board, job, index);
  }
  return copyAll;
}
