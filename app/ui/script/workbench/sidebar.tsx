/*
 * Draws the side column of the workbench: project actions, asset categories, the searchable
 * episode list and a footer with totals. The only state kept here is the search text; everything
 * else is read from the studio and the draft at each render, and clicks are handed back to the
 * studio. Two conditions decide which buttons can be used: a blocked studio disables nearly all of
 * them, while running work disables just those that would get in its way, such as deleting an
 * episode.
 */
import './sidebar.css';
import type { VNode } from 'preact';
import { useLayoutEffect, useMemo, useRef, useState } from 'preact/hooks';
import { ASSET_KINDS } from '../../../rules/asset-kinds.ts';
import { Button, type ButtonProps, IconButton } from '../../kit/design/button.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { bookColour } from '../../kit/design/pictures.tsx';
import { studioStale } from '../core/batches.ts';
import { projectAssets } from '../core/catalog.ts';
import type { NovelScriptDraft, StudioAsset } from '../core/types.ts';
import type { PageParts } from '../page/parts.ts';
import type { StudioContext } from '../studio/contract.ts';
import { isReadyForBatch, projectOverviewText } from '../studio/views/index.ts';
import { categoryName, categorySummary, episodeStatus, type BadgeContent } from './summaries.ts';

interface Props {
  parts: PageParts;
  draft: NovelScriptDraft;
}

/** The tooltip of buttons that can't be used while a task runs. */
const AFTER_TASK = '当前任务结束后可用';

const PlainBadge = ({ mark }: { mark: BadgeContent }): VNode => <span class={`badge plain ${mark.tone}`}>{mark.text}</span>;

/**
 * The caller's button props are spread first, so it can set an id or a size but can't replace the
 * look, the lock or the click handler.
 */
export function ClearButton({ parts: { page, models, studio, wholeDraft }, draft, ...button }: Props & ButtonProps): VNode {
  const disabled = page.locked() || models.loading() || studio.hasWork() || wholeDraft.isEmpty(draft);
  return (
    <Button
      {...button}
      kind="quiet"
      class="removes"
      title="清空当前项目的全部剧集、分镜和剧本内资产记录"
      disabled={disabled}
      onClick={wholeDraft.clear}
    >
      清空项目剧本
    </Button>
  );
}

/**
 * The two locks differ by button. The overview can't be opened while a task runs but stays
 * reachable while a style is pending; for the categories it is the other way round.
 */
function Contents({ studio, draft }: { studio: StudioContext; draft: NovelScriptDraft }): VNode {
  const { step, filter, blocked, stylePending, activeAssetKinds } = studio.state();
  const { assets } = studio.plugins;
  const working = studio.hasWork();
  return (
    <nav class="contents" aria-label="项目内容">
      <button
        id="studioStyleStep"
        type="button"
        title={working ? AFTER_TASK : `当前画风：${assets.style.name()}`}
        aria-current={step === 'style' || undefined}
        disabled={blocked || working}
        onClick={() => studio.switchStep('style')}
      >
        项目概览
      </button>
      {(['all', ...ASSET_KINDS] as const).map(kind => {
        // The active kinds are passed in because the draft alone doesn't tell this function that
        // an extraction is running.
        const { count, mark, tooltip } = categorySummary(draft, kind, activeAssetKinds);
        return (
          <button
            key={kind}
            type="button"
            data-category={kind}
            title={tooltip}
            aria-current={(step === 'assets' && filter === kind) || undefined}
            disabled={blocked || stylePending}
            onClick={() => studio.selectCategory(kind)}
          >
            {categoryName(kind)}
            {mark && <PlainBadge mark={mark} />}
            <i>{count}</i>
          </button>
        );
      })}
      <button type="button" disabled={blocked} onClick={() => assets.openLibrary()}>
        打开资产库
        <Icon name="external-link" />
      </button>
    </nav>
  );
}

/**
 * Expects `search` already trimmed and in lower case, as `Sidebar` passes it, because only the
 * row's side is lowered here. An empty search matches each row.
 */
function EpisodeList({ studio, draft, search }: { studio: StudioContext; draft: NovelScriptDraft; search: string }): VNode {
  const blocked = studio.blocked();
  const working = studio.hasWork();
  // On the other steps -1 matches no row, so no episode is marked as current.
  const current = studio.view.step === 'script' || studio.view.step === 'shots' ? draft.selected : -1;
  // The index is taken before filtering, so a row keeps its number and its clicks still reach the
  // right episode when the list is shortened. The number is searched too: "12" finds the twelfth
  // episode as well as titles that contain 12.
  const rows = draft.episodes
    .map((episode, index) => ({ id: episode.id, title: episode.title, status: episodeStatus(episode), index }))
    .filter(({ index, title }) => `${index + 1} ${title}`.toLowerCase().includes(search));

  const episodes = useRef<HTMLOListElement>(null);
  // Runs on a change of the current episode and not on each redraw, so the list doesn't jump back
  // while the user scrolls it. If the search hides the current row, nothing is found and nothing
  // moves.
  useLayoutEffect(() => episodes.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' }), [current]);

  // Cached, because a novel may have hundreds of episodes.
  const list = () => (
    <ol ref={episodes} class="episodes" aria-label="剧集列表">
      {rows.map(({ id, title, status, index }) => (
        <li key={id}>
          <button
            type="button"
            class="episode"
            title={title}
            aria-current={index === current || undefined}
            disabled={blocked}
            onClick={() => studio.selectEpisode(index)}
          >
            <i>{String(index + 1).padStart(2, '0')}</i>
            <b class="one-line">{title || '未命名剧集'}</b>
            <PlainBadge mark={status} />
          </button>
          <Button
            kind="quiet"
            size="s"
            class="removes"
            title={working ? AFTER_TASK : `删除 ${title}`}
            aria-label={`删除剧集 ${title}`}
            disabled={blocked || working}
            onClick={() => studio.deleteEpisode(studio.draft()?.episodes[index])}
          >
            删除
          </Button>
        </li>
      ))}
      {!rows.length && <li class="hint">{search ? '没有匹配的剧集' : '导入正文，开始第一集'}</li>}
    </ol>
  );
  // `rows` is a new array at each render, so the dependencies are compared as text. Whatever the
  // list shows or its handlers capture must be part of this key, or the cached list goes stale.
  // That is why the delete handler fetches the episode from `studio.draft()` at the time of the
  // click: an episode object can be replaced without a change in this text.
  return useMemo(list, [JSON.stringify([rows, current, blocked, working, search])]);
}

export function Sidebar({ parts, draft }: Props): VNode {
  const { studio } = parts;
  const [search, setSearch] = useState('');
  const { step, stylePending } = studio.view;
  const closed = studio.blocked() || stylePending;
  const working = studio.hasWork();
  // Shared by the batch and the new episode button. The tooltip is added only while work runs;
  // spreading `false` adds nothing, so a button that is closed for another reason doesn't promise
  // to open after the task.
  const afterTask = { disabled: closed || working, ...(working && { title: AFTER_TASK }) };
  // In a project without episodes the import button is the highlighted one.
  const first = !draft.episodes.length && !stylePending;
  const episode = studio.episode();
  const isStale = studioStale(episode?.shotBatch, episode, draft);
  // A library id alone isn't enough: an asset with a staged image key still counts as unsaved.
  const isSaved = ({ libraryId, stagedImageKey }: StudioAsset) => libraryId && !stagedImageKey;
  // Looks at the assets of the whole draft, not just of this episode. The length check comes first
  // because `every` is true for an empty list. With 40 assets of which one is staged this is
  // false, and on the assets step the batch button stays plain; on the shots step this value plays
  // no part.
  const hasPictures = step === 'assets' && episode?.assets?.length && projectAssets(draft).every(isSaved);
  return (
    <aside class="side" aria-label="项目工作台">
      <header class="head">
        <span class={`mark cloth-${bookColour(studio.projectId)}`} aria-hidden="true">
          P
        </span>
        <h2>项目工作台</h2>
        <a class="btn quiet s end" href="/#projects" aria-label="回到首页">
          回到首页
        </a>
      </header>
      <div class="starts" role="group" aria-label="项目操作">
        <Button
          id="studioScript"
          kind={first ? 'primary' : undefined}
          aria-haspopup="dialog"
          disabled={closed}
          onClick={() => studio.switchStep('script')}
        >
          导入网文/剧本
        </Button>
        <Button
          id="studioBatch"
          kind={isReadyForBatch(episode) && !isStale && (step === 'shots' || hasPictures) ? 'primary' : undefined}
          aria-current={step === 'batch' || undefined}
          {...afterTask}
          onClick={studio.plugins.workbench.enterBatch}
        >
          批量制作
        </Button>
      </div>
      <Contents studio={studio} draft={draft} />
      <div class="row episodes-head">
        <h3>剧集</h3>
        <IconButton icon="plus" size="s" class="end" label="新增一集" {...afterTask} onClick={() => studio.addEpisode()} />
      </div>
      <label class="search">
        <Icon name="search" />
        <input
          class="input"
          type="search"
          placeholder="查找剧集"
          aria-label="查找剧集"
          onInput={event => setSearch(event.currentTarget.value)}
        />
      </label>
      <EpisodeList studio={studio} draft={draft} search={search.trim().toLowerCase()} />
      <footer>
        {step !== 'style' && (
          <p id="studioProjectOverview" class="number">
            {projectOverviewText(draft)
              .split(/(?<= · | \/ (?=\D))/)
              .map((fact, index) => (
                <span key={index}>{fact}</span>
              ))}
          </p>
        )}
        <ClearButton id="novelClear" size="s" parts={parts} draft={draft} />
      </footer>
    </aside>
  );
}
