// The second step: flashes, watermark, music and the hiding of old subtitles, for the whole project. The user reviews them before
// the project is split into episodes.
import type { VNode } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import { isCancelled } from '../../kit/media/clips/job.ts';
import { hasWatermark } from '../cutting/review.ts';
import { FLASH_SOUND_ACCEPT, MUSIC_ACCEPT } from '../media/sounds.ts';
import type { EditingPage } from '../page/page.ts';
import { clock } from '../plan/clock.ts';
import { FileButton, Heading, Mounted, StepLinks, type PageProps, Tools, Usage } from './parts.tsx';
import { ChoiceSetting, FlagSetting, NumberSetting, TextSetting } from './setting-controls.tsx';

/**
 * The flash settings save through their own controls by `id`; the buttons below act on
 * `page.sounds` instead. The file button passes on the first chosen file and ignores the rest, so
 * with an empty selection `importFlashSound` gets undefined. Import and preview return promises
 * that aren't awaited here, so a failure must be dealt with in `sounds`. While the state is
 * loading, a fixed text stands in for `flashSoundStatus()`, which isn't called yet.
 */
function Transitions({ page }: PageProps): VNode {
  const { shell, sounds } = page;
  // The lock is read once per render, so the buttons follow a change of it at the next redraw. Two
  // of them have a further condition: the preview needs `canAudition()`, and the reset needs an
  // imported `flashSound`, because otherwise there is nothing to go back from.
  const locked = shell.locked();
  return (
    <>
      <Heading title="闪黑与转场音效" tag="应用到完整项目" />
      <FlagSetting
        page={page}
        id="autoEditFlash"
        label="换场景时闪黑"
        note="仅在前后画面有明确换地点依据时添加；特写、正反打与不确定变化不自动插黑，位置仍需预览复核。"
      />
      <FlagSetting page={page} id="autoEditFlashSound" label="闪黑转场音效" note="黑场开始时加入短促的低沉冲击与扫频音" />
      <div class="two">
        <NumberSetting page={page} id="autoEditFlashDuration" label="闪黑时长" range={[0.05, 1, 0.05]} unit="秒" />
        <NumberSetting page={page} id="autoEditFlashSoundVolume" label="闪黑音效音量" range={[0, 1, 0.05]} unit="0–1" />
      </div>
      <div class="stack">
        <div class="row">
          <Button
            id="autoEditPreviewFlashSound"
            icon="volume-2"
            disabled={locked || !sounds.canAudition()}
            onClick={() => void sounds.previewFlashSound()}
          >
            试听音效
          </Button>
          <FileButton
            id="autoEditChooseFlashSound"
            fieldId="autoEditFlashSoundFile"
            accept={FLASH_SOUND_ACCEPT}
            disabled={locked}
            onFiles={([file]) => void sounds.importFlashSound(file)}
          >
            导入音效
          </FileButton>
          <Button
            id="autoEditResetFlashSound"
            kind="quiet"
            disabled={locked || !sounds.flashSound}
            onClick={() => sounds.resetFlashSound()}
          >
            恢复内置
          </Button>
        </div>
        <p class="hint" id="autoEditFlashSoundStatus">
          {shell.state.loading
            ? '当前使用内置低沉冲击音。可导入自己的音效（最长10秒、10 MB），按闪黑时长播放；无需背景配乐，预览与导出均生效。'
            : sounds.flashSoundStatus()}
        </p>
        <Usage>
          <p class="hint">闪黑和水印先应用到完整项目，转场时长计入项目总时间与后续分集；整体复核后再确认结尾钩子。</p>
        </Usage>
      </div>
    </>
  );
}

/**
 * There is no switch for the watermark: the user leaves the text empty to have none. The opacity
 * field can't take over that role, because its range ends at 0.1 and not at 0. The four position
 * values are stored strings, so a change here must be matched wherever the setting is read.
 */
function Watermark({ page }: PageProps): VNode {
  return (
    <>
      <Heading title="水印设置" />
      <TextSetting page={page} id="autoEditWatermark" label="水印文字" maxLength={80} placeholder="留空不添加水印" />
      <div class="two">
        <ChoiceSetting
          page={page}
          id="autoEditWatermarkPosition"
          label="水印位置"
          choices={[
            ['top-right', '右上角'],
            ['bottom-right', '右下角'],
            ['top-left', '左上角'],
            ['bottom-left', '左下角'],
          ]}
        />
        <NumberSetting page={page} id="autoEditWatermarkOpacity" label="水印不透明度" range={[0.1, 1, 0.1]} unit="0.1–1" />
      </div>
    </>
  );
}

/**
 * Import and removal are disabled by the lock, but the cancel button isn't: it must stay usable
 * while a music import runs. It is shown if the current job is of the kind 'music', and is
 * disabled once that job is cancelled, so that a second click does nothing. Without a job,
 * `job?.kind` is undefined and the button is hidden.
 */
function Music({ page }: PageProps): VNode {
  // `workflow.removeDialogueTrack` is handed over as the click handler itself, not wrapped in a
  // function. It therefore has to work without being called on `workflow`, and it receives the
  // click event as its argument.
  const { shell, sounds, workflow } = page;
  const { job, loading, dialogueStatus } = shell.state;
  const locked = shell.locked();
  return (
    <>
      <Heading title="背景配乐" />
      <FlagSetting page={page} id="autoEditMusicEnabled" label="启用背景配乐" />
      <div class="stack">
        <div class="row">
          <FileButton
            id="autoEditChooseMusic"
            fieldId="autoEditMusicFile"
            accept={MUSIC_ACCEPT}
            icon="music"
            disabled={locked}
            onFiles={([file]) => void sounds.importMusic(file)}
          >
            导入音乐
          </FileButton>
          <Button
            id="autoEditCancelMusic"
            hidden={job?.kind !== 'music'}
            disabled={!job || isCancelled(job)}
            onClick={() => sounds.cancelMusicImport()}
          >
            取消导入
          </Button>
          <Button
            id="autoEditRemoveMusic"
            kind="quiet"
            class="removes"
            disabled={locked || !sounds.music}
            onClick={() => sounds.removeMusic()}
          >
            移除音乐
          </Button>
        </div>
        <p class="hint" id="autoEditMusicStatus">
          {loading ? '尚未导入音乐' : sounds.musicStatus()}
        </p>
        <Mounted element={sounds.player} />
      </div>
      <div class="two">
        <NumberSetting page={page} id="autoEditMusicVolume" label="配乐音量" range={[0, 1, 0.05]} />
        <NumberSetting page={page} id="autoEditOriginalVolume" label="原声音量" range={[0, 1, 0.05]} />
        <NumberSetting page={page} id="autoEditMusicStart" label="音乐起点" range={[0, 86400, 0.1]} unit="秒" />
        <NumberSetting page={page} id="autoEditMusicFade" label="淡入 / 淡出时长" range={[0, 5, 0.1]} unit="秒" />
      </div>
      <FlagSetting page={page} id="autoEditMusicLoop" label="音乐不足时循环播放" />
      <FlagSetting page={page} id="autoEditMusicDucking" label="对白时降低配乐音量" note="依据已识别字幕避让；无字幕时普通混音" />
      <div class="stack ruled">
        <p class="hint" id="workflowDialogueStatus">
          {dialogueStatus}
        </p>
        <Button id="workflowRemoveDialogue" kind="quiet" size="s" class="removes pulled" onClick={workflow.removeDialogueTrack}>
          移除对白轨
        </Button>
        <Usage>
          <p class="hint">
            音乐文件不超过64 MB；支持MP3、WAV、M4A等常见音频。需要时会在本机转换为可试听格式，失败或取消会保留原有配乐。
          </p>
          <p class="hint">
            在本页播放右侧视频，或点击“预览完整项目效果”，即可听到原声与配乐的混音；上方播放器可单独试听音乐。预览与导出均按项目时间连续播放配乐，不会在每集开头重播；音乐文件需重新导入，常用参数可记忆。
          </p>
        </Usage>
      </div>
    </>
  );
}

/**
 * The early returns come before the first use of `project`, so durations and flashes are read only
 * once a plan exists. The total already includes the black time; the flash time in brackets is a
 * part of it and must not be added again.
 */
function reviewSummary({ shell, form, project }: EditingPage): string {
  if (shell.state.loading) return '生成项目方案后，这里将显示闪黑、水印与配乐的整体设置。';
  if (!shell.state.plan) return '请先生成剪辑方案，再预览完整项目的闪黑、水印和字幕。';
  const flashes = project.flashes();
  // Flashes of 0.2 and 0.35 seconds are summed to 0.55 before formatting, so rounding in `clock`
  // happens once and not per flash. The start value 0 is needed: without it, `reduce` throws on a
  // project that has no flashes.
  const flashTime = clock(flashes.reduce((sum, flash) => sum + flash.duration, 0));
  // `hasWatermark` decides, not a test of the text here, so that the summary follows the same rule
  // as the other code that asks it.
  const watermark = hasWatermark(form.settings()) ? form.settings().watermark : '未启用';
  return `完整项目 ${clock(project.duration())}（含 ${flashes.length} 处闪黑，共 ${flashTime}） · 水印：${watermark}`;
}

/**
 * Names the first condition that isn't met, so the order matters. A missing analysis is reported
 * before an earlier confirmation, because the effect isn't complete without it. The confirmation
 * is tested before the preview, so a confirmed project isn't asked for a preview again.
 */
function reviewStatus({ shell, review, preview }: EditingPage): string {
  if (shell.state.loading) return '尚未复核整体效果';
  if (!shell.state.plan) return '尚未生成方案';
  if (!review.effectsReady()) return '请先完成已启用的画面/字幕分析，才能确认完整效果。';
  if (review.effectsReviewed()) return '整体效果已确认，可以设置分集切点。';
  if (!review.effectsPreviewed()) return '请先预览完整项目效果；修改画面效果或保留区间后，需要重新复核。';
  // Both texts ask for the same confirmation. The first also mentions the zoom of the picture, and
  // is used while the preview's timeline has its effects on.
  return preview.timeline.effects
    ? '当前效果已显示。请检查画面缩放、水印位置、闪黑衔接与总时长后确认。'
    : '请检查水印位置、闪黑衔接和总时长，确认后进入分集。';
}

/**
 * Guides the user from preview to confirmation by moving the primary look between two buttons.
 * Before the preview, the first button has it; once `canConfirm` is true, the second; after the
 * confirmation, neither. The preview also needs at least one clip. The list of flashes is hidden
 * and not removed when empty, so its element stays in the page.
 */
function Review({ page }: PageProps): VNode {
  const { shell, review, cuts, project } = page;
  const locked = shell.locked();
  // The confirmation needs both a finished analysis and a preview. `isReviewed` is kept apart from
  // this: it changes the look of the buttons, but doesn't disable the second one, so the user can
  // go through it to the episodes again.
  const canConfirm = review.effectsReady() && review.effectsPreviewed();
  const isReviewed = review.effectsReviewed();
  const flashes = project.flashes();
  return (
    <>
      <Heading title="项目整体效果复核" tag="先效果，后分集" />
      <div class="stack">
        <p class="number" id="autoEditEffectsSummary">
          {reviewSummary(page)}
        </p>
        <p class="hint" id="autoEditEffectsStatus" role="status">
          {reviewStatus(page)}
        </p>
      </div>
      <div class="row">
        <Button
          id="autoEditPreviewEffects"
          kind={canConfirm || isReviewed ? undefined : 'primary'}
          icon="play"
          disabled={locked || !shell.state.clips.length}
          onClick={cuts.previewEffects}
        >
          预览完整项目效果
        </Button>
        <Button
          id="autoEditConfirmEffects"
          kind={canConfirm && !isReviewed ? 'primary' : undefined}
          disabled={locked || !canConfirm}
          onClick={cuts.confirmEffects}
        >
          已检查整体效果，进入分集
        </Button>
      </div>
      <div class="stack ruled" hidden={!flashes.length}>
        <Heading title="转场位置" tag="点击定位复核" />
        <section class="transitions" id="autoEditTransitionList" aria-label="完整项目中的转场位置">
          {flashes.map(flash => (
            <Button key={flash.id} size="s" class="number" disabled={locked} onClick={() => cuts.previewFlash(flash)}>
              {`检查闪黑 ${clock(flash.timelineStart)} · ${flash.duration.toFixed(2)}秒`}
            </Button>
          ))}
        </section>
      </div>
      <Usage>
        <p class="hint">连续预览完整项目，检查闪黑、水印、字幕与配乐；确认后再按成片总时间轴分集。</p>
      </Usage>
    </>
  );
}

/**
 * Top and height are percentages of the output picture, not pixels, so the same values fit each
 * output size. A height of at least 1 means that the region can't be emptied to turn the effect
 * off; that is what the choice 'off' is for. The number fields stay visible with each choice.
 */
function SubtitleCleanup({ page }: PageProps): VNode {
  return (
    <section class="cleanup">
      <Heading title="原字幕区域处理" />
      <div>
        <ChoiceSetting
          page={page}
          id="autoEditSubtitleCleanup"
          label="处理方式"
          choices={[
            ['off', '关闭'],
            ['blur', '模糊字幕区域'],
            ['cover', '纯色覆盖字幕区域'],
          ]}
        />
        <NumberSetting page={page} id="autoEditSubtitleTop" label="区域顶部 %" range={[0, 95, 1]} />
        <NumberSetting page={page} id="autoEditSubtitleHeight" label="区域高度 %" range={[1, 40, 1]} />
      </div>
      <Usage>
        <p class="hint">
          按输出画面百分比指定区域，预览与导出使用同一效果；新字幕会画在处理后的画面上。这是区域模糊／覆盖，会影响区域内背景，不是
          AI 无痕修复。请先预览确认。
        </p>
      </Usage>
    </section>
  );
}

/**
 * `SubtitleCleanup` sits beside the tools and not in their list, so it isn't one of the tabs. The
 * link forward is marked as the next step once the effects are confirmed and nothing is locked.
 */
export function EffectsView({ page }: PageProps): VNode {
  // The names are keys, not labels. 'effects' is also written in the `data-edit-tool` of a link in
  // the episodes view, so both must be renamed together.
  const tools = [
    { name: 'transitions', label: '转场', class: 'form', content: <Transitions page={page} /> },
    { name: 'watermark', label: '水印', class: 'form', content: <Watermark page={page} /> },
    { name: 'music', label: '配乐', class: 'form', content: <Music page={page} /> },
    { name: 'effects', label: '效果复核', class: 'form', content: <Review page={page} /> },
  ];
  return (
    <>
      <div class="dock">
        <Tools layout={page.layout} label="效果工具" tools={tools} />
        <SubtitleCleanup page={page} />
      </div>
      <StepLinks
        before={['materials', '第1步：素材与分析']}
        next={['edit', '第3步：分集与切点 →']}
        isNextStep={page.review.effectsReviewed() && !page.shell.locked()}
      />
    </>
  );
}
