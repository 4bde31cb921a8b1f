// The operations that this page offers to a page that embeds it. Imports and snapshots wait until this page has started.
import type { RozudovuAutoEdit } from '../../kit/contracts/editing.ts';
import { publish } from '../../kit/publish.ts';
import type { EditingPage } from './page.ts';

function autoEdit({ shell, workflow, outputs, clipList, ready, cleanup }: EditingPage): RozudovuAutoEdit {
  const { state } = shell;
  // Each wrapped operation chains on `ready`, so a call made before the page has started waits
  // with its arguments and runs afterwards. If `ready` rejects, the operation doesn't run and the
  // caller gets that rejection. An error thrown inside the operation also arrives as a rejection.
  const whenReady =
    <Args extends unknown[], Result>(operation: (...args: Args) => Result | Promise<Result>) =>
    (...args: Args): Promise<Result> =>
      ready.then(() => operation(...args));

  return Object.freeze({
    cleanup,
    ready,
    importWorkflow: whenReady(workflow.importWorkflow),
    importDialogueTrack: whenReady(workflow.importDialogueTrack),
    exportProjectSnapshot: whenReady(workflow.exportProjectSnapshot),
    restoreProjectSnapshot: whenReady(workflow.restoreProjectSnapshot),
    exportOriginalClips: outputs.exportOriginalClips.bind(outputs),
    importLocalFiles: whenReady((files: Iterable<File>) => clipList.addFiles([...files])),
    // Answers at once instead of waiting for `ready`, and reads the state anew at each call.
    // `shell.locked()` includes `state.loading`, so before the account's settings are read the
    // caller sees `busy` as true.
    workflowStatus: () => ({
      signature: state.workflowSignature,
      hasClips: state.clips.length > 0,
      clipCount: state.clips.length,
      busy: shell.locked(),
    }),
  });
}

declare global {
  interface PageGlobals {
    RozudovuEditRouter?: EditingPage['router'];
    RozudovuEditLayout?: Pick<EditingPage['layout'], 'reveal'>;
  }
}

export function publishWindowObjects(page: EditingPage): void {
  publish('RozudovuAutoEdit', autoEdit(page));
  publish('RozudovuEditRouter', page.router);
  publish('RozudovuEditLayout', Object.freeze({ reveal: page.layout.reveal }));
}
