// Tells the user that a long task has finished, wherever in the workspace they are by then.
import { type HostMessage, workspaceMessage, post, type StudioCompletion } from '../../kit/page/frame-client.ts';
import { STUDIO_STEPS, studioTaskNotices, studioTitle } from '../../kit/page/studio-notices.ts';
import type { StudioHost, StudioStep } from './contract.ts';

interface CompletionNotice extends Pick<StudioCompletion, 'kind' | 'assetKind' | 'detail' | 'forceNotice'> {
  go(): unknown;
  /** Called in place of the notice when the user is on the result's step. Returns true if it has shown the result. */
  onCurrent?(): boolean;
}

export interface Completion {
  notify(notice: CompletionNotice): void;
  close(): void;
}

export function createStudioCompletion(
  host: Pick<StudioHost, 'guard' | 'owner' | 'projectId'> & { currentStep(): StudioStep },
): Completion {
  const unanswered = new Map<string, CompletionNotice>();
  const framed = () => window !== window.top && window.RozudovuWorkspace !== undefined;
  let closed = false;

  async function open(notice: CompletionNotice): Promise<void> {
    if (closed) return;
    host.guard();
    await notice.go();
  }

  async function present(notice: CompletionNotice): Promise<void> {
    if (closed) return;
    host.guard();
    // Wait until the user has closed the open review before the next one is shown.
    const review = notice.kind === 'assets' && document.querySelector('#studioAssetReview[open]');
    if (review) {
      await new Promise(resolve => review.addEventListener('close', resolve, { once: true }));
      return present(notice);
    }
    let shown = false;
    try {
      shown = notice.onCurrent?.() ?? false;
    } finally {
      // Being on the assets step does not mean that this category's result was seen.
      if (notice.kind === 'assets' && !shown) notify({ ...notice, forceNotice: true });
    }
  }

  function notify(notice: CompletionNotice): void {
    if (closed) return;
    const { kind, assetKind, detail, forceNotice = false } = notice;
    const id = crypto.randomUUID();
    if (framed()) {
      unanswered.set(id, notice);
      const from = { owner: host.owner(), projectId: host.projectId };
      post(window.parent, { type: 'studio-task-complete', id, kind, assetKind, detail, forceNotice, ...from });
      return;
    }
    studioTaskNotices().push({
      id,
      title: studioTitle(notice),
      detail,
      go: () => open(notice),
      currentAction: () => present(notice),
      valid: () => !closed,
      current: () => !forceNotice && host.currentStep() === STUDIO_STEPS[kind],
    });
  }

  function replied(event: MessageEvent): void {
    const reply = event.source === window.parent ? workspaceMessage<HostMessage>(event) : null;
    if (reply?.type !== 'studio-task-open' && reply?.type !== 'studio-task-current' && reply?.type !== 'studio-task-dismiss')
      return;
    const notice = unanswered.get(reply.id);
    unanswered.delete(reply.id);
    if (!notice || reply.type === 'studio-task-dismiss') return;
    // Ignore failures: usually the account or the project has changed, so the result doesn't matter here any more.
    (reply.type === 'studio-task-open' ? open(notice) : present(notice)).catch(() => {});
  }

  window.addEventListener('message', replied);
  return {
    notify,
    close() {
      closed = true;
      unanswered.clear();
      window.removeEventListener('message', replied);
      if (!framed()) studioTaskNotices().clear();
    },
  };
}
