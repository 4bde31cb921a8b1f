// The button that joins a storyboard's loose sub-shots into whole video segments. It is shown only if there are any.
import type { VNode } from 'preact';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { Button } from '../../kit/design/button.tsx';
import { siteConfirm } from '../../kit/site-dialogs.tsx';
import { studioPending } from '../core/batches.ts';
import { needsSegmentRepair, saveSegmentRepair, segmentRepairPlan } from '../core/segment-repair.ts';
import type { StudioContext } from '../studio/contract.ts';

type RepairHost = Pick<StudioContext, 'draft' | 'episode' | 'guard' | 'locked' | 'hasWork' | 'save' | 'render' | 'message'>;

export function createStudioSegmentRepair(host: RepairHost): { Button(): VNode | null } {
  let running = false;
  // Asked when the button is drawn, when it is pressed and once more after the dialog, because
  // work may start in between.
  const locked = () => host.locked() || host.hasWork() || studioPending(host.draft());

  // Makes the plan before asking, so that the dialog can name the number of segments. Ends quietly
  // without a draft, episode or plan, or if the user declines. Errors go up to press, which shows
  // them.
  async function repair(): Promise<void> {
    host.guard();
    const draft = host.draft();
    const episode = host.episode();
    const plan = segmentRepairPlan(episode);
    if (!draft || !episode || !plan) return;
    const agreed = await siteConfirm({
      variant: 'notice',
      title: `合并为 ${plan.shots.length} 个完整片段？`,
      description: `将 ${episode.shots?.length} 条分镜按原片段编号和连续时码合并，保留全部原文、提示词和原记录备份。已有资产保留，按子镜头选择的提取范围将对应完整片段。`,
      note: '不调用 AI，不生成视频。',
      confirmText: '合并修复',
    });
    if (!agreed) return;
    host.guard();
    // The plan was made from the episode as it was before the dialog. Both draft and episode must
    // still be the same objects, otherwise the plan could be saved over a state it wasn't made
    // for.
    if (locked() || host.draft() !== draft || host.episode() !== episode) throw new Failure('项目或任务状态已变化，请重新核对。');
    running = true;
    host.render();
    await saveSegmentRepair(draft, episode, plan, host.save);
    host.message(`已修复为 ${plan.shots.length} 个完整片段，原文、对白和时码均保留；未调用 AI。`);
  }

  async function press(): Promise<void> {
    if (running || locked()) return;
    try {
      await repair();
    } catch (error) {
      host.message(messageOf(error), true);
    }
    // Reached after success, refusal and failure alike. The button can then be used again, or
    // disappears if the episode needs no repair any more.
    running = false;
    host.render();
  }

  return {
    Button: () =>
      needsSegmentRepair(host.episode()) ? (
        <Button id="studioRepairSegments" disabled={running || locked()} onClick={press}>
          修复片段拆分
        </Button>
      ) : null,
  };
}
