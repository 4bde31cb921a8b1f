// A button that shows whether a finished video is saved in the project's folder. It opens the folder, or retries a failed save.
import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import { messageOf } from '../../../rules/failure.ts';
import { isObject, stringOf } from '../../../rules/records.ts';
import { savedVideoUrl } from '../../../rules/task-presentation.ts';
import { Button } from '../../kit/design/button.tsx';
import type { VideoTaskRecord } from '../tasks/record.ts';
import { isPlayable, unavailableText } from '../versions/groups.ts';
import { retrySaving, revealSavedVideo } from '../versions/save-state.ts';
import { type CardContext, isSavedAutomatically } from './status.ts';

const UNDER_WAY = new Set(['waiting', 'queued', 'saving']);
const NOT_SAVED = new Set(['error', 'missing']);

/** Shows at most 99%, because the file isn't in its place until saving has ended. */
function savingText({ localResult }: VideoTaskRecord): string {
  const progress = localResult?.state === 'saving' && isObject(localResult.progress) ? localResult.progress : {};
  const [done, total] = [Number(progress.downloadedBytes) || 0, Number(progress.totalBytes) || 0];
  return total > 0 ? `自动保存 ${Math.min(99, Math.floor((done / total) * 100))}%` : '自动保存中…';
}

interface SavingControl {
  text: string;
  title: string;
  act?: 'reveal' | 'retry';
}

/** Returns null for a video that isn't saved automatically, or doesn't exist yet. */
export function savingControl(task: VideoTaskRecord, context: CardContext): SavingControl | null {
  const saved = task.localResult;
  const state = saved?.state ?? '';
  if (!isSavedAutomatically(task, context)) return null;
  if (!NOT_SAVED.has(state) && state !== 'expired' && !isPlayable(task, context.services)) return null;
  if (savedVideoUrl(task, context.services)) return { text: '打开文件位置', title: '已保存到项目 / 视频', act: 'reveal' };
  if (state === 'discarded') return { text: '本地文件已移除', title: '不会自动恢复已移除的文件；需要时可在视频预览中另存副本' };
  const gone = unavailableText(task);
  const title = gone || stringOf(saved?.error) || '生成的视频会自动保存到所属项目';
  if (NOT_SAVED.has(state) && saved?.id && saved.projectId === task.projectId) return { text: '重试保存', title, act: 'retry' };
  return { text: gone || (UNDER_WAY.has(state) ? savingText(task) : '等待自动保存'), title };
}

const actions = {
  reveal: { run: revealSavedVideo, failed: '打开失败，重试' },
  retry: { run: retrySaving, failed: '保存失败，重试' },
};

/** Use the saving state as the `key`, so that an error disappears when the state changes. */
export function SavingButton({ task, control }: { task: VideoTaskRecord; control: SavingControl }): VNode {
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState<SavingControl | null>(null);
  const { text, title, act } = failure ?? control;
  const press = async () => {
    if (!act) return;
    setBusy(true);
    try {
      await actions[act].run(task);
      setFailure(null);
    } catch (error) {
      setFailure({ text: actions[act].failed, title: messageOf(error), act });
    }
    setBusy(false);
  };
  return (
    <Button kind="quiet" size="s" class="task-saving" disabled={busy || !act} title={title} onClick={() => void press()}>
      {text}
    </Button>
  );
}
