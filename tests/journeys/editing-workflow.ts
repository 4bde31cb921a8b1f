// The editing page in a frame, controlled through `window.RozudovuAutoEdit`.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { EditingManifest } from '../../app/rules/workflow/editing-manifest.ts';
import { makeClip, makeMusic } from '../clips.ts';
import { editingSteps } from '../editing-steps.ts';
import type { Journey } from '../journey.ts';

export default {
  title: 'The videos of a run become a cut. A reopened page resumes the cut, and a project snapshot restores it',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    await app.request('POST', '/api/library/projects', { id: 'inn', name: '临江客栈' });
    const clips: EditingManifest['clips'] = [];
    // Shot 2 is left out on purpose. The manifest lists it as missing, and the page must name it
    // in its message.
    for (const index of [1, 3]) {
      const video = readFileSync(makeClip(join(app.home, `${index}.mp4`), { id: index, seconds: 2, tone: 440 }), 'base64');
      const asset = { id: `shot${index}`, name: `镜头${index}`, kind: 'video', projectId: 'inn' };
      const saved = await app.request('POST', '/api/library/assets', { ...asset, dataUrl: `data:video/mp4;base64,${video}` });
      // The slash can't stay in a file name. The list further down shows a space in its place.
      const shot = { id: asset.id, title: `第${index}集 雨/夜` };
      // The version comes from the library's answer, because the page compares it with the stored
      // asset when it imports the run.
      clips.push({ index, assetId: asset.id, version: saved.body.asset.version, name: asset.name, shot });
    }
    const manifest = { version: 1, owner: 'demo', projectId: 'inn', projectName: '临江客栈', runId: 'run', clips, missing: [2] };

    // Removes the former frame and loads a new one, so a second call acts like reopening the page.
    // It returns only once the page has published `RozudovuAutoEdit`, because `bring` would
    // otherwise do nothing and still succeed.
    async function open() {
      const element = await app.page.evaluateHandle(() => {
        document.getElementById('editor')?.remove();
        const frame = Object.assign(document.createElement('iframe'), { id: 'editor', src: '/auto-edit.html?workflow=inn' });
        frame.style.cssText = 'position: fixed; inset: 0; width: 100%; height: 100%; border: 0; z-index: 99';
        return document.body.appendChild(frame);
      });
      const page = await element.contentFrame();
      await page.waitForFunction(() => window.RozudovuAutoEdit);
      // An error thrown in the page rejects this promise with the same message, which is what the
      // `assert.rejects` checks read.
      const bring = (given: object, replace = false) =>
        page.evaluate((run, again) => window.RozudovuAutoEdit?.importWorkflow(run, { replace: again }), given, replace);
      return { page, bring, ...editingSteps(page) };
    }

    const first = await open();
    await first.bring(manifest);
    await first.says('已按原镜头顺序整理 2 个视频，保留完整画面与原声。请预览后调整切点、分集或配乐。缺少第 2 镜。');
    await first.shows('#autoEditList', '003 第3集 雨 夜.mp4');
    await first.shows('#autoEditWorkflowSummary', '2 个片段 · 2 集');
    // Only the version of shot 3 differs. Without `replace` the run is refused because a cut is
    // already there; with it, the import gets as far as the version check and is refused there.
    const changed = { ...manifest, clips: [clips[0], { ...clips[1], version: 99 }] };
    await assert.rejects(first.bring(changed), /已有剪辑素材/);
    await assert.rejects(first.bring(changed, true), /第 3 镜归属或版本已变化/);
    // The clip lasts 2 seconds, so an end at 9 is invalid. The valid 1.5 then gives 1.5 + 2 = 3.5
    // seconds.
    await first.set('#autoEditPlan [aria-label="结束秒数"]', 9);
    await first.says('无效区间');
    await first.set('#autoEditPlan [aria-label="结束秒数"]', 1.5);
    await first.shows('#autoEditTimelineSummary', '成片总长 00:03.5');
    tell('the run’s shots came in order; a run with a changed shot was refused, and the cut stayed as it was');

    // The frame is new, so the 3.5 seconds below can only come from a stored cut. An untouched
    // import of this manifest would last 4 seconds.
    const { page, bring, set, pick, says, shows, seek, click } = await open();
    await bring(manifest);
    await shows('#autoEditTimelineSummary', '成片总长 00:03.5');
    // Arguments of `evaluate` are serialised on their way to the page, and a `File` would not
    // survive that. The sound travels as base64, and the file is put together inside the page.
    const addDialogue = (seconds: number) =>
      page.evaluate(
        base64 => {
          const file = new File([Uint8Array.from(atob(base64), sign => sign.charCodeAt(0))], '对白.wav');
          return window.RozudovuAutoEdit?.importDialogueTrack(file, ['shot1', 'shot3']);
        },
        readFileSync(makeMusic(join(app.home, '对白.wav'), seconds), 'base64'),
      );
    await assert.rejects(addDialogue(4), /请先恢复完整镜头/);
    // Makes the trimmed shot whole again, which the dialogue track requires. The video now lasts 4
    // seconds.
    await set('#autoEditPlan [aria-label="结束秒数"]', 2);
    // 4.4 seconds are too long for a video of 4, but the 4.1 below are accepted. The page
    // therefore allows a small excess.
    await assert.rejects(addDialogue(4.4), /对白超过视频总时长/);
    await addDialogue(4.1);
    await pick('autoEditMusicFile', makeMusic(join(app.home, '配乐.wav'), 3));
    await says('配乐已导入');
    tell('a reopened page resumed the cut; it refused a dialogue track while a shot was trimmed, and one that was too long');

    // Second 3 lies in the second shot, which runs from 2 to 4. The zoom below therefore belongs
    // to segment 2 only.
    await seek(3);
    await set('#autoEditFrameScope', 'segment');
    await set('#autoEditFrameZoomValue', 140);
    await shows('#autoEditFrameSegments', '段 2 · 140%');
    await shows('#autoEditTimelineSummary', '待整体效果复核后分集');
    // The handle leaves the snapshot in the page, so it is not turned into JSON on the way out and
    // back. `restore` lays its changes over a copy and never alters the snapshot itself.
    const snapshot = await page.evaluateHandle(() => window.RozudovuAutoEdit!.exportProjectSnapshot());
    const restore = (change: object) =>
      page.evaluate((packed, more) => window.RozudovuAutoEdit?.restoreProjectSnapshot({ ...packed, ...more }), snapshot, change);
    // Music, dialogue and zoom are undone first. Otherwise the checks after the restore would pass
    // even if it did nothing.
    await click('[data-edit-page="music"] [role="tab"][data-value="music"]');
    await click('#autoEditRemoveMusic');
    await click('#workflowRemoveDialogue');
    await set('#autoEditFrameZoomValue', 100);
    // Another owner and an empty clip list must each be refused. The unchanged snapshot comes
    // last, so its result also shows that the refusals did not get in its way.
    await assert.rejects(restore({ owner: 'studio' }), /不属于当前项目/);
    await assert.rejects(restore({ clips: [] }), /剪辑区间超出素材范围/);
    await restore({});
    await shows('#autoEditFrameSegments', '段 2 · 140%');
    await shows('#autoEditMusicStatus', '配乐.wav · 00:03.0');
    await shows('#workflowDialogueStatus', '已恢复对白轨。');
    await assert.rejects(
      page.evaluate(() => window.DaveduUpdateRestartPage?.()),
      /还有素材、声音或剪辑结果/,
    );
    tell('a snapshot brought back the framing of one segment, the music and the dialogue');
  },
} satisfies Journey;
