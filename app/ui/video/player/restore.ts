// Brings a task back into the composer: its prompt, its references and its parameters, ready for a new submission.
import { messageOf } from '../../../rules/failure.ts';
import { changeComposerReferences, restorePromptHtml } from '../composer/editor.ts';
import { choose, controls } from '../composer/project-draft.ts';
import { composer } from '../composer/state.ts';
import { editor } from '../elements.ts';
import { projectWorkspaceEnabled, requireGenerationProject } from '../project.ts';
import { setStatus } from '../status-line.ts';
import type { VideoTaskRecord } from '../tasks/record.ts';
import { renderAutomationAudioBindings } from './captured.ts';

/** Returns false if the task's references weren't recorded. The composer then keeps its own. */
export function restoreTaskReferences(task: VideoTaskRecord): boolean {
  // Only an explicit false stops here. A task without this field goes on, and if its `images` or
  // `media` are missing, the composer's lists become empty.
  if (task.referencesRecorded === false) return false;
  composer.set({
    images: (task.images ?? []).map(image => ({ ...image, status: image.status || 'ok' })),
    referenceMedia: (task.media ?? []).map(item => ({ ...item, status: item.status || 'ok' })),
  });
  return true;
}

const MAX_COUNT = 4;

/**
 * Checks the project first, so a refusal leaves the composer as it was. The references and the
 * prompt are then replaced inside one `changeComposerReferences` call, and the parameters follow.
 */
export function restoreTask(task: VideoTaskRecord): void {
  try {
    if (projectWorkspaceEnabled()) requireGenerationProject(task.projectId);
  } catch (error) {
    setStatus(messageOf(error), true);
    return;
  }
  window.DaveduBatchRunner?.useComposer();
  let recorded = true;
  const restore = () => {
    // The references go first, because the audio bindings below are drawn from
    // `composer.referenceMedia`.
    recorded = restoreTaskReferences(task);
    restorePromptHtml(task.prompt);
    const root = editor();
    if (root) renderAutomationAudioBindings(task.prompt, root, composer.referenceMedia);
  };
  changeComposerReferences(restore, { beginsPrompt: true });
  const { options, count } = task;
  const now = controls();
  // An empty value in the task keeps the composer's current choice. The count becomes a whole
  // number from 1 to 4: 7 gives 4, 2.9 gives 2, and text that isn't a number gives 1. A numeric 0
  // or no count keeps the current one.
  choose({
    ratio: options.video_aspect_ratio || now.ratio,
    model: options.model || now.model,
    resolution: options.resolution || now.resolution,
    duration: options.duration_ms ? String(options.duration_ms) : now.duration,
    count: count ? String(Math.min(MAX_COUNT, Math.max(1, Math.trunc(Number(count)) || 1))) : now.count,
    options,
  });
  setStatus(
    recorded
      ? '已恢复该任务的提示词、引用图片、参考素材和视频参数'
      : '已恢复该任务的提示词和视频参数；该历史任务未保存参考素材，已保留当前图片',
  );
}
