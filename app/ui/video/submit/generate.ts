// Handles a click on the generate button: creates paid tasks from the composer's content, or says on the status line why not.
import { messageOf } from '../../../rules/failure.ts';
import { customerErrorMessage } from '../../../rules/notice.ts';
import { money, moneyText } from '../../../rules/prices.ts';
import { authState, hasUnlimitedCredits } from '../account/state.ts';
import {
  currentFixedPrompt,
  projectEditor,
  projectEditorScope,
  projectEditorScopeMatches,
  promptForRequest,
} from '../composer/drafts.ts';
import { clearPromptAndImages } from '../composer/editor.ts';
import { exportPrompt } from '../composer/prompt-text.ts';
import { composer, hasUploadingImages } from '../composer/state.ts';
import type { ConfirmOptions } from '../../kit/contracts/page.ts';
import { siteConfirm } from '../../kit/site-dialogs.tsx';
import { element } from '../elements.ts';
import { referenceImageLimitForModel } from '../models/catalog.ts';
import { modelResolutionFor, validateTaskMedia } from '../models/checks.ts';
import { selectedDerodoModel } from '../models/chosen.ts';
import { generationPriceFor, modelDurationSecondsFor } from '../models/prices.ts';
import { chosenCount, collectAdvancedOptions } from '../models/selects.ts';
import { videoModels } from '../models/state.ts';
import { requireGenerationProject } from '../project.ts';
import { setStatus } from '../status-line.ts';
import { uniqueReferenceImages } from '../tasks/images.ts';
import { makeGenerationTask, type TaskOptions } from '../tasks/record.ts';
import { showNewTasks } from '../tasks/selection.ts';
import { taskList } from '../tasks/state.ts';
import { enqueueTasks } from './queue.ts';
import { submissionQueue } from './state.ts';

/** How long the button is locked after an order. A press in this time is meant for the same order. */
export const GENERATE_CLICK_LOCK_MS = 1_200;

/** An order empties the prompt but keeps the fixed text. So another press would pay for a video of the fixed text alone. */
const ONLY_FIXED: ConfirmOptions = {
  variant: 'notice',
  title: '只用固定内容生成？',
  description: '提示词是空的，这次只会发送固定内容。',
  confirmText: '继续生成',
};
const hasOnlyFixedText = () =>
  !exportPrompt() && !composer.images.length && !composer.referenceMedia.length && currentFixedPrompt().trim() !== '';

/** A user who works with the fixed text alone is asked only once, until they order with a prompt again. */
let agreedToOnlyFixed = false;

export async function handleGenerateClick(): Promise<void> {
  try {
    const isOnlyFixed = hasOnlyFixedText();
    if (isOnlyFixed && !agreedToOnlyFixed) {
      const scope = projectEditorScope();
      if (!(await siteConfirm(ONLY_FIXED)) || !projectEditorScopeMatches(scope)) return;
      // By now a batch may show its next shot in the composer. Bring back the user's own content, so that the shot isn't ordered.
      window.DaveduBatchRunner?.useComposer();
      if (!hasOnlyFixedText()) return;
    }
    agreedToOnlyFixed = isOnlyFixed;
    await generate();
  } catch (error) {
    submissionQueue.set({ isGenerating: false });
    const text = customerErrorMessage(error) || '生成操作未完成，请重试';
    setStatus(`${text}\n请先查看任务列表；如已有新任务，请勿重复提交。`, true);
  }
}

/** Makes the tasks of one click. If a check refuses them, nothing is queued and the status line says why. */
export async function generate(): Promise<void> {
  if (submissionQueue.isGenerating) return;
  if (projectEditor.projectEditorRestoring) return setStatus('项目草稿正在读取，请稍候');
  let projectId: string;
  try {
    projectId = requireGenerationProject();
  } catch (error) {
    return setStatus(messageOf(error), true);
  }
  const prompt = exportPrompt();
  const fixedPrompt = currentFixedPrompt();
  const requestPrompt = promptForRequest(prompt, fixedPrompt);
  const images = uniqueReferenceImages(composer.images);
  const media = composer.referenceMedia.filter(item => item.status === 'ok');
  const model = selectedDerodoModel();
  const count = chosenCount();
  const reason = reasonAgainst(requestPrompt, model, images.length);
  if (reason) return setStatus(reason, true);
  const options: TaskOptions = {
    model,
    video_aspect_ratio: videoModels.selectedRatio,
    resolution: modelResolutionFor(model),
    duration_ms: modelDurationSecondsFor(model) * 1000,
    ...collectAdvancedOptions({ notify: true }),
  };
  try {
    validateTaskMedia(model, images, media, videoModels.selectedRatio);
  } catch (error) {
    return setStatus(messageOf(error), true);
  }
  const missing = missingBalance(generationPriceFor(model, count));
  if (missing) return setStatus(missing, true);

  const first = taskList.nextTaskNo + 1;
  taskList.set({ nextTaskNo: taskList.nextTaskNo + count });
  const now = Date.now();
  const tasks = Array.from({ length: count }, (_, index) =>
    makeGenerationTask({
      taskNo: first + index,
      label: String(first + index),
      prompt,
      fixedPrompt,
      requestPrompt,
      images: images.map(image => ({ ...image })),
      media: media.map(item => ({ ...item })),
      options,
      count,
      insertTime: now + index,
      requestIndex: index + 1,
      projectId,
    }),
  );
  if (!enqueueTasks(tasks, { statusText: `已加入任务队列：${count} 条，正在并行提交` })) return;
  submissionQueue.set({ isGenerating: true });
  setTimeout(() => {
    submissionQueue.set({ isGenerating: false });
  }, GENERATE_CLICK_LOCK_MS);
  clearPromptAndImages();
  showNewTasks();
  // The new cards are at the top of the list.
  element('taskList')?.scrollTo(0, 0);
}

function reasonAgainst(requestPrompt: string, model: string, images: number): string {
  if (taskList.taskClearInFlight) return '任务正在清空并同步服务器，请稍后再提交';
  if (hasUploadingImages()) return '图片上传中，请等待上传完成后再提交任务';
  if (!requestPrompt) return '请输入提示词';
  if (!model) return '请先选择后台已配置的模型';
  const limit = referenceImageLimitForModel(model);
  if (limit !== null && images > limit) {
    return `当前模型最多支持 ${limit} 张参考图片，本次选择了 ${images} 张；请减少参考图片后重试。本次未扣余额`;
  }
  return '';
}

function missingBalance(price: number): string {
  const balance = authState.user?.credits;
  if (hasUnlimitedCredits() || typeof balance !== 'number' || !Number.isFinite(balance) || balance >= price) return '';
  return `余额不足：本次需要 ${moneyText(price)} 余额，当前剩余 ${Math.max(0, money(balance))} 余额`;
}
