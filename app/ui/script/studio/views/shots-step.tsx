// The step "分镜创作": what can be done with the selected episode, its shots, and the other episodes below them.
import type { ComponentChildren, VNode } from 'preact';
import { useMemo } from 'preact/hooks';
import { studioEpisodeHeading } from '../../../../rules/prompt-display.ts';
import { Button } from '../../../kit/design/button.tsx';
import { Icon } from '../../../kit/design/icon.tsx';
import { needsAdaptation } from '../../core/adaptation.ts';
import { studioStale } from '../../core/batches.ts';
import type { StudioEpisode } from '../../core/types.ts';
import { checkEpisode } from '../episodes/reports.ts';
import {
  Action,
  ExportAction,
  hasScript,
  isOutdated,
  MenuAction,
  NoEpisode,
  reportsInDialog,
  SplitRunButton,
  StepHint,
  StopButton,
  StudioActivity,
  type StudioProps,
} from './controls.tsx';
import { MoreMenu } from './more-menu.tsx';
import { ShotCards } from './shot-cards.tsx';
import { isReadyForBatch, shotSummary } from './texts.ts';
import './steps.css';

/**
 * Draws the bar above the cards. The actions that need shots are drawn only once the episode has
 * one; until then SplitChoice may offer the ids `studioManualMode` and `studioAiMode`. The menu
 * here uses the same two ids, so the opposite tests on `shots.length` keep each id from appearing
 * twice.
 */
function ShotTools({ studio }: StudioProps): VNode {
  const { navigation } = studio;
  const draft = studio.draft();
  const episode = studio.episode();
  // A missing episode, a missing list and an empty list all count as having no shots.
  const hasShots = Boolean(episode?.shots?.length);
  const batch = episode?.shotBatch;
  /** True if the user split the shots by hand and they are outdated. They are then split by hand again, without a model. */
  const isCutOutdated = batch?.method === 'manual' && studioStale(batch, episode, draft);
  // The test is against `false`, so shots without a batch are not unfinished. Each of the three
  // cases takes the primary look away from the describe button, because splitting has to be
  // completed or repeated before descriptions are worth making. With a complete, current batch and
  // one shot still undescribed, the describe button is primary.
  const unfinished = batch?.complete === false || isOutdated(studio) || isCutOutdated;
  const { Button: RepairButton } = studio.plugins.repair;
  // Runs on click, so `openDraft` is called then and not at every drawing. The episode is the one
  // that was selected when the bar was drawn.
  const check = () => studio.message(checkEpisode(studio.session.openDraft(), episode));
  // `selected` counts from 0 and shotSummary adds 1, so a value of 2 is shown as 第 3 集. Without a
  // draft the index falls back to 0.
  return (
    <header id="studioShotTools" class="bar">
      <p id="studioShotSummary" class="summary number">
        {shotSummary(episode, draft?.selected ?? 0)}
      </p>
      <h2 id="studioHeading" class="only-read">
        分镜创作
      </h2>
      <StepHint studio={studio} batch={batch} />
      <RepairButton />
      {!reportsInDialog(studio) && (
        <>
          <StopButton studio={studio} />
          <SplitRunButton studio={studio} kind="primary" renews />
          {isCutOutdated && (
            <Action id="studioCutAgain" studio={studio} kind="primary" aria-haspopup="dialog" run={navigation.openManual}>
              手动切分镜
            </Action>
          )}
        </>
      )}
      {hasShots && (
        <>
          <Action
            id="studioDescribe"
            studio={studio}
            kind={unfinished || isReadyForBatch(episode) ? undefined : 'primary'}
            run={() => studio.describe()}
          >
            一键生成分镜描述
          </Action>
          <Action id="studioNext" studio={studio} run={navigation.openEpisodeAssets}>
            管理本集资产
          </Action>
        </>
      )}
      <MoreMenu id="studioMore">
        {hasShots && (
          <>
            <MenuAction id="studioCheck" studio={studio} disabled={!hasScript(studio)} run={check}>
              检查完整性
            </MenuAction>
            <ExportAction studio={studio} of="shots" />
          </>
        )}
        <MenuAction id="studioNextEpisode" studio={studio} disabled={studio.hasWork()} run={navigation.addEpisode}>
          新增下一集
        </MenuAction>
        <MenuAction id="studioTemplateParse" studio={studio} run={navigation.openTemplate}>
          按字段导入
        </MenuAction>
        {hasShots && (
          <>
            <MenuAction id="studioManualMode" studio={studio} aria-haspopup="dialog" run={navigation.openManual}>
              手动切分镜
            </MenuAction>
            <MenuAction id="studioAiMode" studio={studio} run={navigation.openAi}>
              AI 重新切分
            </MenuAction>
          </>
        )}
      </MoreMenu>
    </header>
  );
}

/** Offers the ways to make shots if the episode has none. An adapted screenplay shows the same two buttons itself. */
function SplitChoice({ studio, episode }: StudioProps & { episode: StudioEpisode | undefined }): VNode | null {
  // Without an episode this test passes unless the AI panel is open, so the two buttons below are
  // then drawn beside the NoEpisode notice.
  if (episode?.shots?.length || episode?.adaptation?.applied || studio.view.aiOpen) return null;
  const { navigation } = studio;
  // While the screenplay is still to be made, the only button leads to the episode's adaptation.
  // Neither way of splitting is offered, so shots can't be started from this card too early.
  if (episode && needsAdaptation(episode)) {
    return (
      <div class="card split-choice">
        <p>请先生成并确认本集剧本，再制作分镜。</p>
        <Button id="studioAdaptFirst" kind="primary" disabled={studio.blocked()} onClick={() => studio.openEpisode(episode)}>
          查看本集改编
        </Button>
      </div>
    );
  }
  // The AI button is primary only for an episode that has no batch yet. If a batch exists but has
  // produced no shots, the button stays plain, since the split was already started once.
  return (
    <div class="card split-choice" role="group" aria-label="分镜切分方式">
      <p id="studioSplitNote">AI 制作分镜：根据剧本设计镜头。手动切分镜：识别编号并整理已有文本，不调用 AI。</p>
      <Action id="studioManualMode" studio={studio} aria-haspopup="dialog" run={navigation.openManual}>
        手动切分镜
      </Action>
      <Action
        id="studioAiMode"
        studio={studio}
        kind={episode && !episode.shotBatch ? 'primary' : undefined}
        run={navigation.openAi}
      >
        AI 制作分镜
      </Action>
    </div>
  );
}

/**
 * `index` is the position in the draft's episode list, from 0, and not the position on the page.
 * `open` refers to the cards under the heading.
 */
interface GroupProps extends StudioProps {
  episode: StudioEpisode;
  index: number;
  open: boolean;
  locked: boolean;
}

/**
 * Keeps no state of its own: the click goes through `studio.attempt` to the navigation, and the
 * new `open` value comes back from EpisodeGroups at the next drawing.
 */
function GroupHeading({ studio, episode, index, open, locked }: GroupProps): VNode {
  // An open episode with 12 shots reads "12 镜 · 收起"; a closed one without shots reads "待切分 · 展开".
  const count = episode.shots?.length ?? 0;
  return (
    <button
      type="button"
      class="group"
      data-episode-index={index}
      aria-expanded={open}
      disabled={locked}
      onClick={() => studio.attempt(() => studio.navigation.toggleEpisode(episode))}
    >
      <Icon name="chevron-right" class="turns" />
      <b class="one-line">{studioEpisodeHeading(episode, index)}</b>
      <span>{`${count > 0 ? `${count} 镜` : '待切分'} · ${open ? '收起' : '展开'}`}</span>
    </button>
  );
}

/** The selected episode comes first. The headings of the others follow its last shot. */
function EpisodeGroups({ studio, selected }: StudioProps & { selected: StudioEpisode }): VNode {
  // `selected` must be the same object as the one in this list, because `indexOf` and `!==` below
  // compare by identity. A copy would get index -1 and its heading would be drawn twice under one
  // key.
  const episodes = studio.draft()?.episodes ?? [];
  const locked = studio.locked();
  // The set holds the episodes that were closed, so an episode is open unless its id is in there.
  const open = !studio.session.collapsedEpisodes.has(selected.id);
  // Only the selected episode can be open; every other heading is drawn closed, whatever the set
  // says about it.
  const heading = (episode: StudioEpisode, index: number) => (
    <GroupHeading
      key={episode.id}
      studio={studio}
      episode={episode}
      index={index}
      open={open && episode === selected}
      locked={locked}
    />
  );
  // With episodes A, B, C and B open, the order is B, B's cards, A, C, while the indexes stay 1,
  // 0, 2. The keys let Preact move headings when the selection changes, and the prefix keeps the
  // cards' key apart from the heading's key with the same id. Entries that are `false` draw
  // nothing.
  return (
    <div class="groups">
      {[
        heading(selected, episodes.indexOf(selected)),
        open && <ShotCards key={`shots of ${selected.id}`} studio={studio} episode={selected} />,
        ...episodes.map((episode, index) => episode !== selected && heading(episode, index)),
      ]}
    </div>
  );
}

/**
 * Puts the bar, the activity line and the scrolling content together. The content is keyed by the
 * episode id, so choosing another episode builds a new element: it starts at the top and the
 * components inside lose their local state.
 */
export function ShotsStep({ studio, screenplay }: StudioProps & { screenplay: ComponentChildren }): VNode {
  const episode = studio.episode();
  // While the AI panel is open for an episode without shots, the groups are left out. SplitChoice
  // draws nothing in that case either, which leaves the area to `screenplay`.
  const awaitsFirstShots = studio.view.aiOpen && !episode?.shots?.length;
  // While the intake dialog covers the cards, the page redraws at every keystroke. So redraw the cards only if the shots change.
  const covered = studio.plugins.workbench.intakeMode() !== null;
  // While covered, the last dependency is `true` each time, so the same element is returned and
  // Preact skips the cards. Uncovered, `{}` is a new object at every call, so the memo never
  // holds. The shots are compared by reference: changing a shot inside the same array doesn't
  // redraw covered cards.
  const groups = useMemo(
    () => episode && <EpisodeGroups studio={studio} selected={episode} />,
    [episode, episode?.shots, covered || {}],
  );
  return (
    <>
      <ShotTools studio={studio} />
      {!reportsInDialog(studio) && <StudioActivity studio={studio} />}
      <div key={episode?.id} class="scroll studio-step">
        {screenplay}
        <SplitChoice studio={studio} episode={episode} />
        {episode ? !awaitsFirstShots && groups : <NoEpisode />}
      </div>
    </>
  );
}
