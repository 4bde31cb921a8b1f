// Analyses the project's clips and then builds the edit plan. Also renames characters that the analysis has found.
import { messageOf } from '../../../rules/failure.ts';
import { abort, isCancelled } from '../../kit/media/clips/job.ts';
import type { Plans } from '../cutting/plans.ts';
import type { Editor } from '../page/editor.ts';
import type { AnalysisItem } from '../plan/types.ts';
import type { AiSettings } from './ai-settings.ts';
import { type EditClip, needsSpeech, needsVision } from './clip.ts';
import { analyzeClips } from './windows.ts';

export function createAnalysis(
  { shell, form, progress, router, preview, sounds, outputs }: Editor,
  plans: Plans,
  ai: AiSettings,
) {
  const { state, message, badge } = shell;

  async function analyze(): Promise<void> {
    const { clips } = state;
    if (shell.locked() || !clips.length) return;
    // Read once before the first wait, so the check of the interfaces, the progress and the
    // requests use the same settings.
    const settings = form.settings();
    const kinds = { speech: needsSpeech(settings), vision: needsVision(settings) };
    try {
      await ai.makeSure();
    } catch (error) {
      return message(messageOf(error), true);
    }
    if (!ai.username()) return message('请先返回首页登录，并填写自己的AI接口。', true);
    // Asks just for the interfaces that these settings need: subtitles alone don't require the
    // vision interface.
    if ((kinds.vision && !ai.config().visionConfigured) || (kinds.speech && !ai.config().transcriptionConfigured)) {
      const text = '请先保存所需AI接口：画面分析使用多模态接口；自动字幕、剧情分集需要支持分段时间戳的语音识别接口。';
      message(text, true);
      // The settings view has no status strip, so show the message there, too.
      ai.lines.config = { text };
      router.go('settings');
      return;
    }
    if (!kinds.speech && !kinds.vision) return message('未启用AI功能，可以直接生成剪辑方案。');

    preview.stopTimeline();
    sounds.player.pause();
    outputs.player.pause();
    await shell.withJob('analysis', async job => {
      try {
        badge('项目分析中');
        progress.startAnalysisProgress(clips, settings);
        message(`正在分析整个项目：${clips.length} 个片段按合并顺序处理。分析进度显示在顶部状态栏。`);
        // Failed windows come back as a list while the others keep their results. A cancelled job
        // throws instead and ends in the `catch` below.
        const failures = await analyzeClips({ clips, settings, job, markAnalysisTask: progress.markAnalysisTask }, kinds);
        // Needed after a partial failure, too, because the windows that succeeded have already
        // changed the clips.
        plans.invalidatePlan();
        badge(failures.length ? '部分分析完成' : '分析完成');
        if (failures.length) {
          // Cuts the final full stop from each reason, since the message adds its own: “甲。” and
          // “乙。” become “甲；乙。”.
          const reasons = failures.map(({ text }) => text.replace(/。$/, '')).join('；');
          const advice = '已完成分析保留，再次分析复用请求编号，避免重复调用。若需更换接口重新分析，请保存新的AI配置。';
          // A clip can fail in several windows but is named once.
          const names = [...new Set(failures.map(({ clip }) => `“${clip.name}”`))].join('、');
          const wayOut = `若${names}仍无法分析，可在剪辑方案中取消保留其区间，复核与导出便不再需要它的分析。`;
          message(`${reasons}。${advice}${wayOut}`, true);
        } else {
          plans.buildPlan();
        }
        progress.finishAnalysisProgress(failures.length ? 'failed' : 'complete');
      } catch (error) {
        // Asks the job, not the error, whether the user stopped it. A cancellation is then shown
        // as an ordinary message, not as an error.
        const cancelled = isCancelled(job);
        progress.finishAnalysisProgress(cancelled ? 'cancelled' : 'failed');
        badge('分析已停止');
        message(cancelled ? '项目分析已取消，已完成结果保留，可继续分析。' : messageOf(error), !cancelled);
      }
    });
  }

  function cancel(): void {
    // Just signals the job. The closing message and the progress state are set by analyze when the
    // job throws.
    abort(state.job);
    shell.draw();
  }

  function renameCharacter(clip: EditClip, character: AnalysisItem, name: string): void {
    for (const item of clip.analysis?.characters ?? []) {
      // Entries with the same `characterId` are renamed together within this clip. Without an id
      // just the given entry matches, so that unidentified characters aren't merged under one
      // name.
      const isSame = item === character || (item.characterId && item.characterId === character.characterId);
      if (isSame) Object.assign(item, { name: name.trim(), description: '' });
    }
    // Outputs made with the old name no longer fit.
    outputs.clearOutputs();
    shell.render();
  }

  return { analyze, cancel, renameCharacter };
}
