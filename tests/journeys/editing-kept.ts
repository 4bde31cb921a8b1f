// Cuts made by hand take hours, and the user's provider bills every analysis. Neither may disappear by one click.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { makeClip } from '../clips.ts';
import { openEditing } from '../editing-episodes.ts';
import { editingSteps } from '../editing-steps.ts';
import type { Journey } from '../journey.ts';
import { press } from '../script-steps.ts';

/**
 * The pattern is anchored at both ends, so only these two paths count. Other editing requests,
 * such as those for settings, stay out of the total.
 */
const PAID = { method: 'POST', path: /^\/api\/editing\/(vision|transcribe)$/ };

export default {
  title: 'Cuts made by hand and paid analyses stay, or the program asks first',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const page = await openEditing(app, { subtitles: true, detect: true, episodeMode: 'none' });
    const { click, go, says, shows, seek, set, importClips } = editingSteps(page);
    const clip = (id: number) => makeClip(join(app.home, `${id}.mp4`), { id, seconds: 2, tone: 440 });
    const [first, second, third] = [clip(1), clip(2), clip(3)];
    // This is a running total from the cloud's log. Later steps must compare it with an earlier
    // reading, as `before` does.
    const paid = () => app.cloud.log.find(PAID).length;
    const has = (segments: number) => shows('#autoEditTimelineSummary', `${segments} 个保留区间`);
    // Waits for the open dialog with the expected words before it clicks, then for the dialog to
    // be gone. Without the last wait, the next step could meet the old dialog while it is still
    // open.
    const answer = async (button: 'accept' | 'cancel', words: string) => {
      await shows('#siteConfirmDialog[open]', words);
      await click(`#siteConfirmDialog [data-answer="${button}"]`);
      await page.waitForSelector('#siteConfirmDialog[open]', { hidden: true });
    };
    const analyse = async () => {
      await go('materials', 'analysis');
      await click('#autoEditAnalyze');
      await says('方案已生成');
    };
    const removeFirst = async () => {
      await go('materials', 'clips');
      await press(page, '#autoEditList li:first-child button', '移除');
    };

    await go('materials', 'clips');
    // The third clip goes in first, so `removeFirst` takes away that one and leaves clips 1 and 2.
    await importClips(third, first, second);
    await removeFirst();
    await shows('#autoEditMaterialCount', '已导入 2 个素材');
    await analyse();
    // Two clips with two paid requests each.
    assert.equal(paid(), 4);
    await click('#autoEditBuildPlan');
    // The first click drops an interval and leaves 1, the second click brings it back and makes 2.
    // The plan is then the same as before, so rebuilding it has nothing to ask about.
    for (const kept of [1, 2]) {
      await click('#autoEditPlan > :first-child .check');
      await has(kept);
    }
    await set('#autoEditPlan [aria-label="结束秒数"]', 1.5);
    // One interval of 1.5 seconds and one of 2 make 3.5. This proves that the edit was taken
    // before the next line reverses it.
    await shows('#autoEditTimelineSummary', '00:03.5');
    await set('#autoEditPlan [aria-label="结束秒数"]', 2);
    await click('#autoEditBuildPlan');
    await says('方案已生成');
    tell('no question came for a clip without an analysis, nor for a plan whose changes had been taken back');

    // Both times lie in clip 1, which becomes 0–0.5, 0.5–1 and 1–2. With the whole of clip 2 that
    // makes 4 intervals.
    for (const time of [0.5, 1]) {
      await seek(time);
      await click('#autoEditSplitAtCursor');
    }
    await has(4);
    await click('#autoEditBuildPlan');
    await answer('cancel', '手动剪辑');
    await removeFirst();
    await answer('cancel', '重新计费');
    await importClips(third);
    // The 4 intervals from before and one for the new clip. A rebuilt plan or a removed clip would
    // give another number, so this also proves that both cancelled questions changed nothing.
    await has(5);
    await press(page, '#autoEditList li:first-child button', '下移');
    await shows('#autoEditList li:nth-child(2)', '1.mp4');
    await has(5);
    await go('edit', 'split');
    for (const mode of ['montage', 'story']) await page.select('#autoEditMode', mode);
    await has(5);
    await go('export');
    await click('#autoEditResetPrefs');
    await has(5);
    tell('the cuts stayed with another clip, another order, another kind of film and the usual settings');

    await go('settings');
    await click('#autoEditSaveAI');
    await answer('cancel', '重新计费');
    await go('materials', 'findings');
    // A finding is still listed, so the cancelled question kept the analyses. After the accepted
    // one, the same place asks for an analysis first.
    await shows('#autoEditFindings', '抽帧中未发现疑似问题');
    await go('settings');
    await click('#autoEditSaveAI');
    await answer('accept', '重新计费');
    await go('materials', 'findings');
    await shows('#autoEditFindings', 'AI画面分析完成后');
    // Read after the accepted question, so that the difference below covers only the new analysis.
    const before = paid();
    await analyse();
    await has(5);
    // Three clips with two requests each. Had the analyses of clips 1 and 2 survived, only clip 3
    // would have needed requests.
    assert.equal(paid() - before, 6);
    tell('saving the AI settings kept the analyses, or made new ones possible; the cuts stayed');

    await go('materials', 'clips');
    await click('#autoEditClear');
    await answer('accept', '重新计费');
    await shows('#autoEditMaterialCount', '已导入 0 个素材');
    await importClips(first);
    // This clip has no analysis and no cuts, so no answer is given here. The count must reach 0 by
    // the click alone.
    await click('#autoEditClear');
    await shows('#autoEditMaterialCount', '已导入 0 个素材');
    tell('removing all clips asked only when there was something to lose');
  },
} satisfies Journey;
