// The batch runner of the video page. README.md maps its parts.
import { onPageEvent } from '../../../rules/events.ts';
import type { DaveduBatchRunner } from '../../kit/contracts/batch.ts';
import { publish } from '../../kit/publish.ts';
import { element } from '../elements.ts';
import type { VideoTaskRecord } from '../tasks/record.ts';
import { BatchDialog } from './panel/dialog.tsx';
import { BatchRun } from './run/run.ts';
import { start } from './run/start.ts';
import { BatchSession } from './session.ts';

const INBOX_MS = 1_000;

/** The queue sends a batch's tasks only while this runner is installed. */
export function installBatchRunner(): void {
  // The run and the dialog share this one session, so both work on the same batch.
  const session = new BatchSession();
  // The callback names `run` inside its own initialiser. That works only because it is called
  // later: a call during the constructor would throw. The explicit type is needed for the same
  // reason, as TypeScript can't infer it from itself.
  const run: BatchRun = new BatchRun(session, () => void start(run));
  const dialog = new BatchDialog(session, run);
  const runner: DaveduBatchRunner = {
    canSubmit: (task: VideoTaskRecord) => run.canSubmit(task),
    isStopped: (task: VideoTaskRecord) => !run.gate.eligibleTask(task),
    hasBackup: (task: VideoTaskRecord) => run.gate.hasBackup(task),
    authoriseRetry: (task: VideoTaskRecord, isEdited) => void run.takeRegenerated(task, isEdited),
    waitingStatus: (task: VideoTaskRecord) => run.waitingStatus(task),
    retryStatus: (task: VideoTaskRecord) => run.retryStatus(task),
    freeShot: (task: VideoTaskRecord, isDeleted) => run.freeShot(task, isDeleted),
    releaseComposer: () => run.preview.clear(),
    useComposer: () => run.preview.giveWay(),
    open: () => dialog.open(),
    importStudio: payload => dialog.studio.importStudio(payload),
  };
  // Frozen, so that other scripts on the page can't replace its functions.
  publish('DaveduBatchRunner', Object.freeze(runner));

  element('batchRunnerBtn')?.addEventListener('click', () => void dialog.open());
  onPageEvent(window, 'workspace:session-end', () => run.haltAll());
  // Nothing here stops this timer or removes the listeners, so a second installation would double
  // the polling and the clicks.
  setInterval(() => void dialog.studio.pollInbox(), INBOX_MS);
}
