// Shows a notice when a long task of the script studio has ended and the user is somewhere else. The notice can open the studio.
import type { HostMessage, StudioCompletion } from '../kit/page/frame-client.ts';
import type { StudioNotices } from '../kit/page/studio-notices.ts';
import { type WorkspaceView, windowOf } from './frames.ts';

interface StudioTaskHost {
  owner(): string;
  recorded(view: WorkspaceView): boolean;
  shown(view: WorkspaceView): boolean;
  /** Shows the page at its current address. */
  open(view: WorkspaceView): void;
  tell(view: WorkspaceView, message: HostMessage): void;
}

const KINDS = ['assets', 'shots', 'describe', 'episodes', 'adaptation'];

export function createStudioTasks(host: StudioTaskHost) {
  let session = 0;
  let notices: StudioNotices | null = null;

  return {
    async complete(view: WorkspaceView, task: StudioCompletion): Promise<void> {
      const owner = host.owner();
      // The task must belong to the current owner and come from the studio view of its own
      // project: for project 7 the identity has to be `novelScript:7`. An empty owner stops here
      // too.
      if (!owner || task.owner !== owner || view.key !== 'novelScript' || view.identity !== `novelScript:${task.projectId}`)
        return;
      if (!KINDS.includes(task.kind) || typeof task.id !== 'string' || !/^[\w-]{8,100}$/.test(task.id)) return;

      // end() raises `session`, so a notice begun before it stays invalid even if the same owner
      // returns afterwards.
      const begun = session;
      const valid = () => session === begun && host.owner() === owner && host.recorded(view);
      const reply = (type: 'studio-task-current' | 'studio-task-dismiss' | 'studio-task-open') => () =>
        host.tell(view, { type, id: task.id });

      // Owner, session and view can change while the import loads, hence the check right after it.
      // Until a first task gets past that check `notices` is null, which end() allows for.
      const queue = await import('../kit/page/studio-notices.ts');
      if (!valid()) return;
      notices = queue.studioTaskNotices(document);
      notices.push({
        id: `${view.identity}:${task.id}`,
        title: queue.studioTitle(task),
        detail: String(task.detail ?? '').slice(0, 300),
        valid,
        // True when the view is shown at the very step this kind of task belongs to. `forceNotice`
        // rules that out.
        current: () => task.forceNotice !== true && host.shown(view) && stepOf(view) === queue.STUDIO_STEPS[task.kind],
        currentAction: reply('studio-task-current'),
        later: reply('studio-task-dismiss'),
        // The view is opened before the page in it is told which task to open.
        go() {
          host.open(view);
          reply('studio-task-open')();
        },
      });
    },

    /** Removes the notices when the account's session ends. */
    end(): void {
      session += 1;
      notices?.clear();
    },
  };
}

const stepOf = (view: WorkspaceView): string | undefined =>
  windowOf(view.frame)?.document.querySelector<HTMLElement>('.novel-shell')?.dataset.step;
