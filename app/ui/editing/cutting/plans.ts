// The edit plan: building it, dropping it, and changing its segments.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { siteConfirm } from '../../kit/site-dialogs.tsx';
import { type EditClip, hasCurrentVision } from '../analysis/clip.ts';
import type { Editor } from '../page/editor.ts';
import { buildPlan as planFor } from '../plan/build.ts';
import { clock } from '../plan/clock.ts';
import { isCutByHand, keepOwnCuts } from '../plan/own-cuts.ts';
import type { EditPlan, Segment } from '../plan/types.ts';

const DROP_CUTS = {
  variant: 'notice',
  title: '放弃手动剪辑？',
  description: '手动切割、裁剪和局部画面将无法恢复。',
  confirmText: '重新生成',
} as const;

export type Plans = ReturnType<typeof createPlans>;

export function createPlans({ shell, form, project, review, progress, router, layout, preview, outputs }: Editor) {
  const { state } = shell;
  const list = {
    /** Grows with every new plan. The list then creates its rows again, without text that was typed into the old ones. */
    revision: 0,
    isOpen: false,
    failure: '',
  };

  function install(plan: EditPlan | null): void {
    state.plan = plan;
    list.revision += 1;
    list.failure = '';
  }

  /** True if the user has cut one of these clips by hand. */
  function hasOwnCuts(clips: readonly EditClip[] = state.clips): boolean {
    const ids = new Set(clips.map(({ id }) => id));
    return Boolean(state.plan?.segments.some(segment => ids.has(segment.clipId) && isCutByHand(segment, form.settings())));
  }

  function dropPlan(): void {
    progress.resetAnalysisProgress();
    preview.stopTimeline();
    review.invalidateEffectsReview();
    preview.leaveProjectPreview();
    install(null);
    outputs.clearOutputs();
    shell.badge('待分析 / 编排');
  }

  /** Called when something that the plan was built from has changed. The user's own cuts stay, in a new plan. */
  function invalidatePlan(): void {
    const earlier = hasOwnCuts() ? state.plan : null;
    dropPlan();
    if (earlier) buildPlan(earlier);
  }

  /**
   * Returns false if there are no clips. Analyses that were made for other settings or another order of clips are not used. The
   * user's own cuts in the earlier plan are kept.
   */
  function buildPlan(earlier = state.plan): boolean {
    const { clips } = state;
    if (!clips.length) return false;
    const settings = form.settings();
    const current = clips.map(clip => (hasCurrentVision(clips, clip, settings) ? clip : { ...clip, analysis: null }));
    const plan = keepOwnCuts(planFor(current, settings), earlier);
    const warnings = plan.warnings.join('；');
    if (!plan.segments.length) throw new Failure(warnings || '素材中没有有效的剪辑区间，请检查视频时长。');
    preview.stopTimeline();
    review.invalidateEffectsReview();
    preview.timeline.segmentId = '';
    install(plan);
    outputs.clearOutputs();
    shell.badge('方案待复核');
    const advice = warnings || '疑似问题默认保留，可调整区间后按集导出。';
    const kept = hasOwnCuts() ? '手动剪辑已保留；需要重新编排时，请点“重新生成方案”。' : '';
    shell.message(`方案已生成：${plan.segments.length} 个保留区间，总长 ${clock(project.duration())}。${kept}${advice}`);
    shell.render();
    return true;
  }

  /** Builds a plan if there is none yet. Returns false if that isn't possible. */
  function ensurePlan(): boolean {
    try {
      return state.plan !== null || buildPlan();
    } catch (error) {
      shell.message(messageOf(error), true);
      return false;
    }
  }

  async function generatePlanAndShow(): Promise<void> {
    if (shell.locked() || (hasOwnCuts() && (!(await siteConfirm(DROP_CUTS)) || shell.locked()))) return;
    try {
      if (!buildPlan(null)) throw new Failure('请先导入视频素材，再生成剪辑方案。');
      list.isOpen = true;
      router.go('edit');
      layout.bringIntoView('autoEditPlanSection')?.focus({ preventScroll: true });
    } catch (error) {
      list.failure = `生成剪辑方案失败：${messageOf(error, '请检查素材后重试。')}`;
      shell.message(list.failure, true);
      shell.draw();
    }
  }

  /** After a segment was changed, the effects need a new review and the episodes a new export. */
  function replaceSegment(id: string, ...pieces: Segment[]): void {
    if (!state.plan) return;
    state.plan = { ...state.plan, segments: state.plan.segments.flatMap(segment => (segment.id === id ? pieces : [segment])) };
    review.invalidateEffectsReview();
    outputs.clearOutputs();
    shell.render();
  }

  function setListOpen(isOpen: boolean): void {
    list.isOpen = isOpen;
    shell.draw();
  }

  return {
    list,
    setListOpen,
    install,
    hasOwnCuts,
    dropPlan,
    invalidatePlan,
    buildPlan,
    ensurePlan,
    generatePlanAndShow,
    replaceSegment,
  };
}
