// What the features of the editing page share: the project's state, the page's lock and the status strip.
import { notice } from '../../../rules/notice.ts';
import { createJob, dispose, type MediaJob } from '../../kit/media/clips/job.ts';
import type { EditClip } from '../analysis/clip.ts';
import type { EditPlan } from '../plan/types.ts';

interface DialogueTrack {
  name: string;
  buffer: AudioBuffer;
  /** The timeline that the track was made for. */
  signature: string;
}

export interface PageState {
  /** In project order. */
  clips: EditClip[];
  plan: EditPlan | null;
  dialogue: DialogueTrack | null;
  dialogueStatus: string;
  /** Whether the endings of the first two episodes are confirmed. */
  hooksConfirmed: [boolean, boolean];
  /** The workflow run that made the clips. Empty for local files. */
  workflowSignature: string;
  job: MediaJob | null;
  configBusy: boolean;
  /** True until the account and its settings have been read. */
  loading: boolean;
  ended: boolean;
}

export type Shell = ReturnType<typeof createShell>;

/** `draw` redraws the page. `render` first lets the features react to a change, then redraws. */
export function createShell({ draw, render }: { draw(): void; render(): void }) {
  const state: PageState = {
    clips: [],
    plan: null,
    dialogue: null,
    dialogueStatus: '尚未添加独立对白轨，可在工作流“对白制作”中逐句制作后转入。',
    hooksConfirmed: [false, false],
    workflowSignature: '',
    job: null,
    configBusy: false,
    loading: true,
    ended: false,
  };
  const status = { badge: '未开始', message: '从“素材与分析”导入多个片段或一个长视频，开始项目。', isError: false };

  const statusListeners = new Set<() => void>();

  /** Redraws only the status strip. An export reports while it records, and redrawing the whole page would cost it frames. */
  function setStatus(change: Partial<typeof status>): void {
    Object.assign(status, change);
    for (const listener of statusListeners) listener();
  }

  function onStatus(listener: () => void): () => void {
    statusListeners.add(listener);
    return () => statusListeners.delete(listener);
  }

  const message = (text: string, isError = false): void => setStatus({ message: notice.text(text), isError });
  const badge = (text: string): void => setStatus({ badge: notice.text(text) });

  /** The page is locked while the work runs. */
  async function withJob<T>(kind: 'import' | 'analysis', work: (job: MediaJob) => Promise<T>): Promise<T> {
    const job = createJob(kind);
    state.job = job;
    try {
      render();
      return await work(job);
    } finally {
      dispose(job);
      state.job = null;
      render();
    }
  }

  const locked = (): boolean => state.job !== null || state.configBusy || state.loading;

  return { state, status, onStatus, locked, message, badge, withJob, draw, render };
}
