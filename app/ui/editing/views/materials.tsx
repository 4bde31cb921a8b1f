// The first step: the project's clips, their analysis, and what it found.
import type { VNode } from 'preact';
import { stringOf } from '../../../rules/records.ts';
import { Button } from '../../kit/design/button.tsx';
import { Blank } from '../../kit/design/marks.tsx';
import { isCancelled } from '../../kit/media/clips/job.ts';
import { type EditClip, sourceProjectOffset, totalDuration } from '../analysis/clip.ts';
import { clock } from '../plan/clock.ts';
import type { AnalysisItem } from '../plan/types.ts';
import { nextStep } from './entry.tsx';
import { FileButton, Fold, megabytes, StepLinks, type PageProps, RouteLink, Still, Tools, Usage } from './parts.tsx';
import { FlagSetting } from './setting-controls.tsx';

/**
 * A row of the ordered clip list. The position matters because it decides where the clip falls on
 * the project's joined timeline, so moving a row changes the project times of other rows too.
 */
function ClipRow({ page, clip, index }: PageProps & { clip: EditClip; index: number }): VNode {
  const { shell, preview, clipList } = page;
  const { clips } = shell.state;
  const locked = shell.locked();
  // Where this clip begins in the joined project. After a first clip of 10 seconds, a second one
  // of 20 seconds has the offset 10 and is shown as running from 10 to 30.
  const offset = sourceProjectOffset(clips, clip);
  // The still is taken from the middle of the clip, at 10 seconds for a clip of 20. The first row
  // can't move up and the last can't move down, so these buttons never ask for a move past either
  // end of the list.
  return (
    <li class="clip" data-selected={clip.id === preview.selected || undefined}>
      <i>{index + 1}</i>
      <Still file={clip.file} at={clip.duration / 2} />
      <button type="button" class="name one-line" title={clip.name} disabled={locked} onClick={() => preview.selectSource(clip)}>
        {clip.name}
      </button>
      <span class="hint number size">{`${clock(clip.duration)} · ${megabytes(clip.file.size)}`}</span>
      <span class="acts">
        <Button kind="quiet" size="s" disabled={locked || index === 0} onClick={() => clipList.move(clip, -1)}>
          上移
        </Button>
        <Button kind="quiet" size="s" disabled={locked || index === clips.length - 1} onClick={() => clipList.move(clip, 1)}>
          下移
        </Button>
        <Button kind="quiet" size="s" class="removes" disabled={locked} onClick={() => void clipList.remove(clip)}>
          移除
        </Button>
      </span>
      <span class="hint number span">{`项目 ${clock(offset)} → ${clock(offset + clip.duration)}`}</span>
    </li>
  );
}

/**
 * Shows the import button, the totals and the clips in project order. The import button is the
 * primary one only until there is a clip.
 */
function Clips({ page }: PageProps): VNode {
  const { shell, clipList } = page;
  // While loading is true, the texts for an empty project differ from those shown once it has
  // ended, and the summary says that nothing is imported yet instead of giving counts.
  const { clips, loading } = shell.state;
  const locked = shell.locked();
  const length = clock(totalDuration(clips));
  // Used only when there are no clips; otherwise the summary line gives the count and the total
  // length.
  const withoutClips = loading
    ? '多个视频按列表顺序合并为一个项目，点击一次即可分析整个项目；也可导入一个已拼好的长视频。'
    : '支持一次多选或继续追加视频；也可直接导入已拼接的完整长视频。全部素材组成一个项目。';
  return (
    <>
      <header class="lead">
        <h3>项目视频素材</h3>
        <span class="hint number" id="autoEditSummary">
          {loading ? '尚未导入' : `${clips.length} 个片段 · 项目总长 ${length}`}
        </span>
        <FileButton
          id="autoEditChoose"
          fieldId="autoEditFiles"
          accept="video/*,.mp4,.webm,.mov,.m4v"
          multiple
          kind={clips.length ? undefined : 'primary'}
          icon="plus"
          disabled={locked}
          onFiles={files => void clipList.addFiles(files)}
        >
          导入视频素材
        </FileButton>
      </header>
      <p class="hint" id="autoEditProjectSummary">
        {clips.length
          ? `当前 1 个项目：${clips.length} 个片段按下列顺序连续合并，总长 ${length}。点击一次即可分析整个项目；剪辑、切割与分集均使用同一条时间轴。`
          : withoutClips}
      </p>
      <Usage>
        <p class="hint">
          支持多选、40分钟长视频，单文件上限8GB；导入后可在项目总时间轴连续预览。背景音乐请在第2步“闪黑、水印与复核”单独导入。
        </p>
      </Usage>
      <header class="row group">
        <h3 id="autoEditMaterialCount">{`已导入 ${clips.length} 个素材`}</h3>
        <span class="hint">项目内片段顺序</span>
        <Button
          kind="quiet"
          size="s"
          class="removes end"
          id="autoEditClear"
          disabled={locked}
          onClick={() => void clipList.clear()}
        >
          清空素材
        </Button>
      </header>
      <ol class={clips.length ? 'list clips' : 'list empty'} id="autoEditList" aria-label="已导入视频，按顺序排列">
        {clips.map((clip, index) => (
          <ClipRow key={clip.id} page={page} clip={clip} index={index} />
        ))}
        {!clips.length && (
          <li>
            <Blank title={loading ? '导入视频后，素材将在这里显示。' : '导入本地视频，开始制作。'} />
          </li>
        )}
      </ol>
    </>
  );
}

/**
 * Holds the analysis switches and the buttons that start and cancel the run. Starting needs an
 * unlocked shell and at least one clip.
 */
function Analysis({ page }: PageProps): VNode {
  const { shell, analysis, ai } = page;
  const { job, clips } = shell.state;
  // The cancel button appears only for an analysis job, not for an export. Once the job is
  // cancelled the button is disabled but stays visible until the job is gone, so a second click
  // does nothing. "!job" comes first because isCancelled needs a job to look at.
  return (
    <>
      <header class="lead">
        <h3>AI 辅助分析</h3>
        <span class="hint" id="autoEditAIStatus">
          {ai.configState()}
        </span>
      </header>
      <FlagSetting
        page={page}
        id="autoEditDetect"
        label="检查明显画面异常"
        note="仅多手多脚、严重穿模、疑似复制人物；正常双胞胎和镜像不算错误"
      />
      <FlagSetting page={page} id="autoEditSubtitles" label="自动字幕" note="转录对白，并在导出时烧录字幕" />
      <FlagSetting page={page} id="autoEditCharacters" label="人物标记" hidden />
      <footer class="pay">
        <p class="hint">
          快速抽样每2.5秒一帧，可能漏掉短暂异常；只标记待复核，不自动删除。闪黑/剧情分集按顺序分析，并补充首尾及前序参考帧核对地点；字幕最多3段、普通画面检查最多2段并行。分析发送至你的AI接口，由服务商计费，不扣平台余额。
        </p>
        <div class="row">
          <Button
            id="autoEditAnalyze"
            kind={nextStep(page) === 'materials' ? 'primary' : undefined}
            size="l"
            disabled={shell.locked() || !clips.length}
            onClick={() => void analysis.analyze()}
          >
            一次分析整个项目
          </Button>
          <Button
            id="autoEditCancelAnalyze"
            hidden={job?.kind !== 'analysis'}
            disabled={!job || isCancelled(job)}
            onClick={analysis.cancel}
          >
            取消分析
          </Button>
        </div>
        <RouteLink to="settings" class="link">
          配置画面分析与字幕接口 →
        </RouteLink>
      </footer>
    </>
  );
}

/**
 * The times of an issue count from the start of its own clip. Both forms are shown: with an offset
 * of 60, an issue from 5 to 8 reads 65 to 68 in the project and 5 to 8 in the source.
 */
function Finding({ page, clip, issue }: PageProps & { clip: EditClip; issue: AnalysisItem }): VNode {
  const offset = sourceProjectOffset(page.shell.state.clips, clip);
  // The button passes the clip's own time, not the project time, because it opens the source clip.
  // A reason that yields no text is replaced by a general one.
  return (
    <li class="finding">
      <b class="number">{`项目 ${clock(offset + issue.start)}–${clock(offset + issue.end)}`}</b>
      <span class="hint one-line number">{`${clip.name} · 原片 ${clock(issue.start)}–${clock(issue.end)}`}</span>
      <p>{stringOf(issue.reason) || '疑似画面异常'}</p>
      <Button kind="quiet" size="s" disabled={page.shell.locked()} onClick={() => page.preview.selectSource(clip, issue.start)}>
        定位原片
      </Button>
    </li>
  );
}

function Characters({ page }: PageProps): VNode {
  const { clips, loading } = page.shell.state;
  // Keeps the first item for each characterId and every item without one. The ids a, b, a, none,
  // none leave the first, second, fourth and fifth. The filter runs within each clip, so an id
  // found in two clips is listed once for each.
  const characters = clips.flatMap(clip =>
    (clip.analysis?.characters ?? [])
      .filter((item, at, all) => !item.characterId || all.findIndex(other => other.characterId === item.characterId) === at)
      .map(item => ({ clip, item })),
  );
  // "at" counts through the joined list, not within a clip, so an unnamed character in third place
  // is called "人物 3" whichever clip it is from. The input has only a default value; a new name is
  // passed on when the change is committed, along with the clip and the item itself.
  return (
    <ol id="autoEditCharacterList">
      {characters.map(({ clip, item }, at) => (
        <li key={`${clip.id}:${at}`} class="row">
          <span class="hint one-line">{`${clip.name} · ${clock(item.start)}`}</span>
          <input
            class="input"
            aria-label="人物名称"
            maxLength={40}
            defaultValue={stringOf(item.name) || `人物 ${at + 1}`}
            disabled={page.shell.locked()}
            onChange={event => page.analysis.renameCharacter(clip, item, event.currentTarget.value)}
          />
        </li>
      ))}
      {!characters.length && (
        <li class="hint">{loading ? '分析后核对角色编号，可修改名称。' : '分析后显示角色编号，可修改名称。'}</li>
      )}
    </ol>
  );
}

function Findings({ page }: PageProps): VNode {
  const { clips, loading } = page.shell.state;
  // "at" starts again at 0 for each clip, so the key needs the clip's id to stay unique.
  const findings = clips.flatMap(clip =>
    (clip.analysis?.issues ?? []).map((issue, at) => <Finding key={`${clip.id}:${at}`} page={page} clip={clip} issue={issue} />),
  );
  // One clip with finished picture analysis is enough for the "nothing found" text, even if others
  // are still to be analysed.
  const nothing = clips.some(clip => clip.visionDone)
    ? '抽帧中未发现疑似问题，不代表逐帧无异常。'
    : 'AI画面分析完成后，这里列出疑似穿模及发生时间。';
  // The empty notice depends on the findings alone, and while loading its own text comes before
  // either of the two above.
  return (
    <section aria-label="分析结果复核">
      <Fold title="疑似画面问题" tag="抽样分析 · 人工复核" open>
        <ol id="autoEditFindings">
          {findings}
          {!findings.length && (
            <li class="hint">{loading ? '抽样发现的问题将在这里显示；未标记不代表逐帧无异常。疑似片段默认保留。' : nothing}</li>
          )}
        </ol>
      </Fold>
      <Fold title="人物标记" tag="可修改名称" hidden>
        <Characters page={page} />
      </Fold>
    </section>
  );
}

/**
 * Passes three tools to the dock, which gets the layout from the page. Their contents share no
 * props but page, so a clip change or a finished analysis reaches them through the shell's state.
 */
export function MaterialsView({ page }: PageProps): VNode {
  const tools = [
    { name: 'clips', label: '项目素材', content: <Clips page={page} /> },
    { name: 'analysis', label: 'AI 分析', class: 'form', content: <Analysis page={page} /> },
    { name: 'findings', label: '分析结果', content: <Findings page={page} /> },
  ];
  // The link is marked as the next step only when nextStep has moved past this view and nothing
  // holds the lock. The analysis button is primary only while nextStep is still 'materials', so
  // the two are never highlighted together.
  return (
    <>
      <div class="dock">
        <Tools layout={page.layout} label="素材工具" tools={tools} />
      </div>
      <StepLinks
        next={['music', '第2步：闪黑、水印与复核 →']}
        isNextStep={nextStep(page) !== 'materials' && !page.shell.locked()}
      />
    </>
  );
}
