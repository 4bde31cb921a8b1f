// The third step: how the project is split, where its first two episodes end, and which intervals are kept.
import type { VNode } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import { Checkbox } from '../../kit/design/checkbox.tsx';
import { HOOKS, type Hook } from '../cutting/cuts.ts';
import { episodeName } from '../cutting/review.ts';
import { isKept } from '../page/project.ts';
import { clock } from '../plan/clock.ts';
import type { Episode, Segment } from '../plan/types.ts';
import { nextStep } from './entry.tsx';
import {
  Fold,
  Heading,
  StepLinks,
  type PageProps,
  RouteLink,
  Still,
  Tools,
  Usage,
  useRedrawOnPosition,
  Warning,
} from './parts.tsx';
import { ChoiceSetting, NumberSetting } from './setting-controls.tsx';
import { episodeAt } from './timeline.tsx';

/**
 * The caller works out the episodes once and hands them down, so the list and the count in the
 * plan's summary agree.
 */
type EpisodesProps = PageProps & { episodes: Episode[] };

/**
 * A margin for comparing the project's length with that of the first episode: a second episode
 * needs more than this much time left over.
 */
const SHORTEST_EPISODE_SECONDS = 0.001;

/**
 * Holds just the modes that need their own explanation. The others have no entry, so a lookup can
 * give undefined although the type says string; `EpisodeSettings` then falls back to a general
 * text.
 */
const EPISODE_HELP: Record<string, string> = {
  hooks: '前两集默认各120秒，可预览并手动确认钩子；后续连续按指定秒数分集。',
  scene: '结合对白与画面寻找剧情及场景边界；实际时长可能不同。',
};

/**
 * Fields that don't fit the chosen mode are hidden. The last duration field serves several modes
 * under one `id`: with hooks it counts from the third episode on, as the first two have their own
 * lengths, and otherwise it is the target for each episode. Its label changes to say so.
 */
function EpisodeSettings({ page }: PageProps): VNode {
  const { mode, episodeMode } = page.form.settings();
  const byHooks = episodeMode === 'hooks';
  return (
    <>
      <Heading title="成片与分集设置" tag="手动复核" />
      <div class="two">
        <ChoiceSetting
          page={page}
          id="autoEditOutputShortSide"
          label="统一分辨率（短边）"
          choices={[
            ['source', '保留源尺寸'],
            ['720', '720 像素'],
            ['1080', '1080 像素'],
            ['1440', '1440 像素'],
          ]}
        />
        <ChoiceSetting
          page={page}
          id="autoEditOutputFps"
          label="统一帧率"
          choices={[
            ['source', '保留源帧率'],
            ['24', '24 fps'],
            ['25', '25 fps'],
            ['30', '30 fps'],
            ['60', '60 fps'],
          ]}
        />
      </div>
      <ChoiceSetting
        page={page}
        id="autoEditMode"
        label="成片方式"
        choices={[
          ['story', '漫剧成片 · 保持叙事顺序'],
          ['montage', '混剪 · 精选片段'],
        ]}
      />
      <NumberSetting
        page={page}
        id="autoEditHighlightDuration"
        label="混剪每段目标时长"
        note="仅混剪"
        range={[0.25, 120, 0.25]}
        unit="秒"
        hidden={mode !== 'montage'}
      />
      <ChoiceSetting
        page={page}
        id="autoEditEpisodeMode"
        label="分集方式"
        choices={[
          ['hooks', '前两集手动钩子 · 后续按秒数'],
          ['scene', '按剧情 / 场景边界优先'],
          ['duration', '按目标时长'],
          ['filename', '按文件名中的集数'],
          ['none', '不分集 · 合并成片'],
        ]}
      />
      <div class="two" id="autoEditHookDurations" hidden={!byHooks}>
        <NumberSetting page={page} id="autoEditFirstEpisodeDuration" label="第 1 集时长" range={[0.05, 1200, 0.01]} unit="秒" />
        <NumberSetting page={page} id="autoEditSecondEpisodeDuration" label="第 2 集时长" range={[0.05, 1200, 0.01]} unit="秒" />
      </div>
      <div class="two">
        <NumberSetting
          page={page}
          id="autoEditEpisodeDuration"
          label={byHooks ? '第3集起每集时长' : '每集目标时长'}
          range={[5, 1200, 5]}
          unit="秒"
        />
      </div>
      <div class="stack">
        <p class="hint" id="episodeHelp">
          {EPISODE_HELP[episodeMode] ?? '按所选规则分集，全部导出文件连续命名为第1集、第2集……'}
        </p>
        <Usage>
          <p class="hint">统一规格会重新编码；提高尺寸或帧率不会恢复原片中不存在的细节。</p>
        </Usage>
      </div>
    </>
  );
}

/**
 * A component of its own, so that the moving position redraws this one paragraph and not the whole
 * hooks panel. It gives `useRedrawOnPosition` no condition, unlike `EpisodeList`, because the time
 * shown changes with the position.
 */
function HookPosition({ page: { preview }, duration }: PageProps & { duration: number }): VNode {
  useRedrawOnPosition(preview);
  return (
    <p class="hint number" id="autoEditHookTimeline">
      成片时间轴 {clock(duration)} · 当前 <em>{clock(preview.shownPosition())}</em>（包含闪黑）
    </p>
  );
}

/**
 * The panel appears in the hooks mode after the effects are confirmed. Before that, a flash could
 * still be added or changed, which would move the times on which the hooks are set. The buttons
 * are built from `HOOKS`, whose values count from 0, so 1 is added for the text and the ids.
 */
function Hooks({ page }: PageProps): VNode {
  const { shell, form, review, project, cuts } = page;
  const { episodeMode, firstEpisodeDuration } = form.settings();
  const isReviewed = review.effectsReviewed();
  const duration = project.duration();
  // The first hook needs a project that isn't empty; the second needs time after the first
  // episode. With a first episode of 120 seconds, a project of 120 seconds leaves the second hook
  // disabled, and one of 121 seconds enables it, since 121 is more than 120.001.
  const isOff = (hook: Hook) =>
    shell.locked() || !isReviewed || duration <= (hook ? firstEpisodeDuration + SHORTEST_EPISODE_SECONDS : 0);
  return (
    <section class="hooks" id="autoEditHooksPanel" hidden={episodeMode !== 'hooks' || !isReviewed}>
      <Heading title="前两集结尾钩子" tag="手动定点" />
      <HookPosition page={page} duration={duration} />
      {HOOKS.map(hook => (
        <div key={hook} class="row">
          <span>{`第 ${hook + 1} 集结尾`}</span>
          <Button
            id={`autoEditPreviewHook${hook + 1}`}
            kind="quiet"
            size="s"
            class="end"
            disabled={isOff(hook)}
            onClick={() => cuts.previewEpisodeEnd(hook)}
          >
            {`预览${episodeName(hook)}结尾`}
          </Button>
          <Button id={`autoEditSetHook${hook + 1}`} size="s" disabled={isOff(hook)} onClick={() => cuts.setHook(hook)}>
            {`以当前画面设为${episodeName(hook)}结尾`}
          </Button>
        </div>
      ))}
      <p class="hint">结尾预览从切点前 5 秒开始。第 2 集时长从第 1 集结尾起算；前两集钩子由你选定，不由 AI 自动决定。</p>
    </section>
  );
}

/**
 * Shows whether one hook is confirmed. The button stays in place afterwards but is disabled, so a
 * hook can't be confirmed twice.
 */
function HookState({ page: { shell, cuts }, hook }: PageProps & { hook: Hook }): VNode {
  const isConfirmed = shell.state.hooksConfirmed[hook];
  // Only the hook that `openHook` returns gets the primary look. If both are unconfirmed and it
  // returns 0, the second button stays plain, which leads the user through them in order. `as
  // const` keeps the literal types, which `Button` needs when the object is spread into it.
  const look = isConfirmed
    ? ({ kind: 'quiet', size: 's' } as const)
    : { kind: cuts.openHook() === hook ? ('primary' as const) : undefined };
  return (
    <footer>
      <span class={`badge plain ${isConfirmed ? 'ok' : 'yours'}`}>
        {isConfirmed ? '钩子已手动确认' : '待确认：预览结尾，或修改本集时长。'}
      </span>
      <Button {...look} disabled={shell.locked() || isConfirmed} onClick={() => cuts.confirmHook(hook)}>
        {isConfirmed ? '已确认钩子' : `确认${episodeName(hook)}钩子`}
      </Button>
    </footer>
  );
}

/**
 * `isCurrent` comes from the list, so a row doesn't follow the playback itself. The file name
 * repeats the pattern of episode name and format.
 */
function EpisodeRow({
  page,
  episode,
  index,
  isCurrent,
}: PageProps & { episode: Episode; index: number; isCurrent: boolean }): VNode {
  const { shell, form, project, cuts } = page;
  const { format, episodeMode } = form.settings();
  // Beyond the end of `HOOKS` the lookup gives undefined, so later episodes have no confirmation.
  // Below, the value is compared with undefined because hook 0 is falsy.
  const hook = episodeMode === 'hooks' ? HOOKS[index] : undefined;
  // A black segment has no clip to take a picture from, so the still comes from the last segment
  // before it. Its `end` counts in the clip's own time, and 0.05 seconds are taken off to land on
  // a picture inside the segment: an end of 12 gives 11.95. If an episode has no such segment, the
  // still gets no file.
  const last = episode.segments.findLast(segment => segment.kind !== 'black');
  // `|| undefined` leaves the attribute out. With false, it would be written as the text "false",
  // and a style that tests for its presence would match each row.
  return (
    <li class="card episode" data-selected={isCurrent || undefined}>
      <Still file={project.clipOf(last?.clipId)?.file} at={(last?.end ?? 0) - 0.05} />
      <b>{episodeName(index)}</b>
      <span class="hint number span">
        {`${clock(episode.timelineStart)} → ${clock(episode.timelineEnd)} · `}
        <em>{clock(episode.duration)}</em>
      </span>
      <span class="hint file">{`${episodeName(index)}.${format}`}</span>
      <Button kind="quiet" size="s" disabled={shell.locked()} onClick={() => cuts.previewEpisodeEnd(index)}>
        预览结尾
      </Button>
      {hook !== undefined && <HookState page={page} hook={hook} />}
      {episode.warnings.map(warning => (
        <Warning key={warning} text={warning} />
      ))}
    </li>
  );
}

/**
 * Marks the episode at the preview's position. An empty list has three causes, each with its own
 * text: the state is loading, there is no plan, or the plan still waits for the review of the
 * effects. In the last case a button leads to the confirmation.
 */
function EpisodeList({ page, episodes }: EpisodesProps): VNode {
  const { shell, review, preview } = page;
  const currentIndex = () => episodeAt(episodes, preview.shownPosition());
  const current = currentIndex();
  // The position changes constantly during playback, but the rows look the same until another
  // episode begins. So the index is worked out anew and compared with the one from this render:
  // moving within episode 0 redraws nothing, and entering episode 1 does.
  useRedrawOnPosition(preview, () => currentIndex() !== current);
  const needsReview = shell.state.plan !== null && !review.effectsReviewed();
  const nothing = shell.state.loading
    ? '生成剪辑方案后，这里将列出各集范围、时长与结尾预览。'
    : '生成方案后，这里显示每集范围和文件名。';
  return (
    <ol class={episodes.length ? 'list episodes' : 'list empty'} id="autoEditEpisodeList" aria-label="分集范围与时长">
      {episodes.map((episode, index) => (
        <EpisodeRow key={episode.id} page={page} episode={episode} index={index} isCurrent={index === current} />
      ))}
      {!episodes.length && (
        <li class="blank">
          <img src="/playful-davedu.svg" alt="" />
          <p>{needsReview ? '闪黑与水印须先在完整项目上预览并确认，再生成分集。' : nothing}</p>
          {needsReview && (
            <Button kind="primary" onClick={() => page.reveal('music', 'autoEditConfirmEffects')}>
              先复核完整项目效果
            </Button>
          )}
        </li>
      )}
    </ol>
  );
}

/**
 * The time fields hold their own text, starting from `defaultValue`, so a redraw during typing
 * doesn't overwrite what the user has entered. The list replaces the whole row through its key
 * when the fields have to start afresh.
 */
function KeptInterval({ page, segment }: PageProps & { segment: Segment }): VNode | null {
  const { shell, project, preview, cuts } = page;
  const clip = project.clipOf(segment.clipId);
  // Name and length come from the clip, so a segment whose clip is no longer in the project has no
  // row.
  if (!clip) return null;
  const locked = shell.locked();
  // Can be undefined or 0, and both mean no warning. The condition below ends in null because
  // `issues && …` would print a 0 in the row.
  const issues = segment.issues?.length;
  // Builds both fields, and `edge` names the property to read and to trim. `max` and `step` guide
  // the browser's controls, but they don't stop a user from typing another number, so `cuts.trim`
  // has the last word.
  const time = (edge: 'start' | 'end', label: string) => (
    <input
      class="input number"
      type="number"
      aria-label={label}
      min={0}
      max={clip.duration}
      step={0.01}
      defaultValue={segment[edge].toFixed(2)}
      disabled={locked}
      onChange={({ currentTarget: field }) => {
        // `trim` gets the raw text and returns a falsy value if it refuses it. The field then has
        // to be reset by hand, since the segment didn't change and no redraw would restore it:
        // with a start of 3.5, a refused entry turns back into "3.50".
        if (!cuts.trim(segment, edge, field.value)) field.value = segment[edge].toFixed(2);
      }}
    />
  );
  return (
    <li class="keep">
      <Checkbox
        label={`保留 ${clip.name}`}
        checked={isKept(segment)}
        disabled={locked}
        onChange={kept => cuts.keep(segment, kept)}
      />
      <span class="row range">
        {time('start', '开始秒数')}→{time('end', '结束秒数')}秒
      </span>
      <b class="one-line" title={clip.name}>
        {clip.name}
      </b>
      <span class="hint one-line">{segment.label || segment.sceneKey || '保留片段'}</span>
      <Button kind="quiet" size="s" disabled={locked} onClick={() => preview.selectSource(clip, segment.start, segment.id)}>
        预览
      </Button>
      {issues ? <Warning text={`含 ${issues} 处疑似问题，请人工复核`} /> : null}
    </li>
  );
}

/**
 * The key of each row joins `plans.list.revision` and the segment's id. A new revision makes
 * Preact build all rows again, so their fields take the segments' current times; with the id
 * alone, edited fields would keep their old text. The open state of the list is kept in `plans`,
 * so it outlasts this component.
 */
function PlanSection({ page, episodes }: EpisodesProps): VNode {
  const { shell, review, plans, layout, project } = page;
  const { plan, loading } = shell.state;
  // Until the effects are confirmed, the summary says that the split is pending and not "0 集",
  // which would look like a result.
  const split = review.effectsReviewed() ? `${episodes.length} 集` : '待整体效果复核后分集';
  const noPlan = loading ? '尚未生成方案' : '尚未生成剪辑方案';
  return (
    <section class="stack" id="autoEditPlanSection" tabIndex={-1}>
      <h3>剪辑方案</h3>
      <p class="hint">
        下方可调整起止时间或取消保留区间。闪黑、水印与配乐的整体效果须在第2步预览复核，再确认分集钩子。
        <RouteLink
          to="music"
          class="link"
          data-edit-tool="effects"
          onClick={() => layout.bringIntoView('autoEditConfirmEffects')}
        >
          前往效果复核 →
        </RouteLink>
      </p>
      <p class="number" id="autoEditTimelineSummary">
        {plan ? `${project.timelineSummary()} · ${split}` : noPlan}
      </p>
      <Warning id="autoEditPlanWarnings" text={plan?.warnings.join('；') ?? ''} />
      <Fold
        title="复核保留区间"
        tag="展开裁剪每段素材"
        open={plans.list.isOpen}
        onToggle={event => plans.setListOpen(event.currentTarget.open)}
      >
        <ol id="autoEditPlan">
          {plan?.segments.map(segment => (
            <KeptInterval key={`${plans.list.revision}:${segment.id}`} page={page} segment={segment} />
          ))}
          {!plan && <li class="hint">导入素材并设置成片方式后，可生成可编辑的剪辑方案。</li>}
        </ol>
      </Fold>
    </section>
  );
}

/**
 * Puts the hooks above the list, because confirming them is what the user has to do there.
 */
export function EpisodesView({ page, episodes }: EpisodesProps): VNode {
  const list = (
    <>
      <h3 class="only-read">分集列表</h3>
      <p class="hint episodes-note">核对每集范围与结尾。导出文件按“第1集、第2集…”命名。</p>
      <Hooks page={page} />
      <EpisodeList page={page} episodes={episodes} />
    </>
  );
  const tools = [
    { name: 'split', label: '分集设置', class: 'form', content: <EpisodeSettings page={page} /> },
    { name: 'episodes', label: '分集列表', content: list },
    { name: 'plan', label: '剪辑区间', content: <PlanSection page={page} episodes={episodes} /> },
  ];
  // The link to the export is highlighted if `nextStep` agrees, which takes a plan, confirmed
  // effects and no open hook. The lock is checked here because `nextStep` doesn't look at it.
  return (
    <>
      <div class="dock">
        <Tools layout={page.layout} label="分集工具" tools={tools} />
      </div>
      <StepLinks
        before={['music', '第2步：闪黑、水印与复核']}
        next={['export', '第4步：导出成片 →']}
        isNextStep={nextStep(page) === 'export' && !page.shell.locked()}
      />
    </>
  );
}
