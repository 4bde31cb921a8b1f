// What the status line says of references that failed to upload. It goes with them, unless the line says something else by then.
import { element } from '../elements.ts';
import { editedTask } from '../player/state.ts';
import { setStatus } from '../status-line.ts';
import { composer } from './state.ts';

export interface UploadProblem {
  text: string;
  /** Ids of the references that failed. A refusal has none, and stays. */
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
