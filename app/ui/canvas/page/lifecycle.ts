// What the page does when it is hidden, left, restarted for an update, or when the sign-in ends.
import { onPageEvent } from '../../../rules/events.ts';
import { Failure } from '../../../rules/failure.ts';
import { isDiscarding, onRestart } from '../../kit/page/restart.ts';
import type { BoardStore } from '../board/store.ts';
import type { Jobs } from '../jobs/index.ts';

interface LifecycleParts {
  store: BoardStore;
  jobs: Jobs;
  busy(): boolean;
  /** Closes the menu and stops the players. */
  pausePage(): void;
  onEnd(): void;
}

export function installLifecycle({ store, jobs, busy, pausePage, onEnd }: LifecycleParts): void {
  onRestart(async ({ discardUnsaved }) => {
    if (busy() || store.deleting) throw new Failure('画布仍在编辑或保存，请完成当前操作后再更新。');
    if (store.ended) throw new Failure('画布登录状态已变化，请重新打开画布后再更新。');
    if (jobs.holdsUpRestart()) throw new Failure('画布仍有任务正在处理，请完成当前任务后再更新。');
    const saves = !discardUnsaved && (store.unsaved || store.saveFailed);
    await (saves ? store.save() : store.settled());
    if (!discardUnsaved && store.unsaved) throw new Failure('画布尚未保存完成，请稍后重试更新。');
    return true;
  });

  window.addEventListener('beforeunload', event => {
    if (isDiscarding() || store.ended || !store.unsaved) return;
    store.saveQuietly();
    event.preventDefault();
  });

  // The page stops following its jobs when the session ends. The account window sends this event when it has been renewed.
  window.addEventListener('online', () => store.ended || jobs.resume());

  onPageEvent(window, 'workspace:visibility', ({ active }) => {
    if (active) return;
    pausePage();
    store.saveQuietly();
  });

  onPageEvent(window, 'workspace:session-end', () => {
    pausePage();
    store.end();
    onEnd();
  });
}
