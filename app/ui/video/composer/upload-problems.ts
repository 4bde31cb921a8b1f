// Shows failed uploads on the status line. The message disappears when the references are removed or uploaded again.
import { element } from '../elements.ts';
import { editedTask } from '../player/state.ts';
import { setStatus } from '../status-line.ts';
import { composer } from './state.ts';

export interface UploadProblem {
  text: string;
  /** Ids of the references that failed. Files that were refused have none, and their message stays. */
  failed: readonly string[];
}

const isFailed = (id: string) =>
  [...composer.images, ...composer.referenceMedia, ...editedTask.editImages].some(
    item => item.id === id && item.status === 'failed',
  );

let stopFollowing = () => {};

export function showUploadProblems(problems: readonly UploadProblem[]): void {
  stopFollowing();
  setStatus(problems.map(({ text }) => text).join('；'), problems.length > 0);
  if (!problems.some(({ failed }) => failed.length)) return;
  const shown = element('statusLine')?.textContent;
  const follow = () => {
    const isReplaced = element('statusLine')?.textContent !== shown;
    const left = problems.filter(({ failed }) => !failed.length || failed.some(isFailed));
    if (!isReplaced && left.length === problems.length) return;
    stopFollowing();
    if (!isReplaced) showUploadProblems(left);
  };
  const stops = [composer.onChange(follow), editedTask.onChange(follow)];
  stopFollowing = () => {
    for (const stop of stops) stop();
  };
  // The user may have removed a reference before its upload failed.
  follow();
}
