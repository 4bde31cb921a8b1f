// The project hub, where the user makes a project or opens one. The projects come from the project context.
import type { VNode } from 'preact';
import { useEffect, useMemo, useState } from 'preact/hooks';
import { nameKey } from '../../../rules/references.ts';
import type { LocalProject, ProjectDestination } from '../contracts/projects.ts';
import { Button, IconButton } from '../design/button.tsx';
import { Icon } from '../design/icon.tsx';
import { Blank, Notice } from '../design/marks.tsx';
import { openMenu, OPENS_MENU } from '../design/menu.tsx';
import { Book, NewBook } from '../design/pictures.tsx';
import { type Choice, Filter } from '../design/tabs.tsx';
import { localMode } from '../desktop.ts';
import { destination, isCanvas, type ProjectContext } from './context.ts';
import { removeProject } from './removal.ts';

type Kind = 'all' | 'studio' | 'canvas';

/**
 * The order here is the order of the choices in the filter.
 */
const KINDS: readonly Choice<Kind>[] = [
  { value: 'all', label: '全部' },
  { value: 'studio', label: '创作' },
  { value: 'canvas', label: '历史画布' },
];

/**
 * Being a full record, this and `ENTER_LABELS` must get an entry for each new destination, or the
 * types no longer check.
 */
const HINTS: Record<ProjectDestination, string> = {
  home: '继续上次的灵感，或开始一个新的故事。',
  generate: '选择要继续创作的项目，再进入生成视频。',
  assets: '选择项目，查看它的图片和音频资产。',
};
const ENTER_LABELS: Record<ProjectDestination, string> = { home: '进入项目', generate: '生成视频', assets: '查看资产' };

/** With fewer projects than this, there is no search field: a short list is read faster than searched. */
const SEARCH_FROM = 13;
/** More than fit into a window. */
const CARDS_AT_ONCE = 48;

/** One formatter for all cards, because making one is slow. */
const days = new Intl.DateTimeFormat('zh-CN');

/**
 * Uses the creation date if there was no change yet. Without either, `new Date('')` is invalid and
 * its time is NaN, which leads to the general text, as does a date that can't be read. A valid one
 * appears like 2024/3/5.
 */
function lastChange({ updatedAt, createdAt }: LocalProject): string {
  const date = new Date(updatedAt || createdAt || '');
  return Number.isNaN(date.getTime()) ? '独立保存素材与创作记录' : `项目更新于 ${days.format(date)}`;
}

/** Returns the projects to show, the most recently changed first. Projects without a date come last. */
function projectsFor(projects: readonly LocalProject[], next: ProjectDestination, kind: Kind): LocalProject[] {
  // Canvas projects appear only when the destination is 'home', whatever the filter says.
  // Otherwise 'all' lets everything through, and the last comparison needs both sides to agree:
  // for 'studio' it is `false === canvas`, true for a project that isn't a canvas.
  const fits = (project: LocalProject) => {
    const canvas = isCanvas(project);
    return !(canvas && next !== 'home') && (kind === 'all' || (kind === 'canvas') === canvas);
  };
  // Dates are compared as text, which gives the right order only while they share one sortable
  // format, such as ISO. A missing date becomes '', which is less than any other text and so ends
  // up last.
  const time = ({ updatedAt = '' }: LocalProject) => updatedAt;
  // `filter` makes a new array, so sorting it leaves the context's own list in its order.
  return projects.filter(fits).sort((a, b) => (time(a) === time(b) ? 0 : time(a) < time(b) ? 1 : -1));
}

interface CardProps {
  context: ProjectContext;
  project: LocalProject;
  next: ProjectDestination;
  removable: boolean;
}

/**
 * Draws one project. `Shelf` reuses the result, so whatever changes a card's look must also be
 * among the dependencies there.
 */
function Card({ context, project, next, removable }: CardProps): VNode {
  const { id, name, localFolder } = project;
  const canvas = isCanvas(project);
  // A function, so that the menu entry is built at the click and `disabled` reflects the deletion
  // state of that moment. While one project is being deleted, no other can be.
  const removal = () => ({
    label: '删除项目',
    icon: 'trash-2' as const,
    removes: true,
    disabled: context.deleting !== '',
    note: '保留本地文件',
    choose: () => void removeProject(context, id),
  });
  return (
    <article class="card project-card" title={localFolder || name}>
      <Book id={id} name={name} canvas={canvas} />
      <div class="about">
        <header>
          <h3 title={name}>{name}</h3>
          {removable && (
            <IconButton
              {...OPENS_MENU}
              label={`更多操作：${name}`}
              title="更多操作"
              size="s"
              icon="ellipsis"
              onClick={event => openMenu(event.currentTarget, [removal()])}
            />
          )}
        </header>
        <p class="muted one-line">{canvas ? '独立画布项目' : '创作项目'}</p>
        <p class="muted one-line">{canvas ? '无限画布 · 自由连接 · 独立保存' : '生成视频 · 画布 · AI 生图 · AI 对话'}</p>
        <footer>
          <span class="muted number one-line">{lastChange(project)}</span>
          <Button
            size="s"
            class="enter"
            aria-label={`进入项目 ${name}`}
            disabled={context.deleting === id}
            onClick={() => void context.enter(id)}
          >
            {canvas ? '打开画布' : ENTER_LABELS[next]} <span aria-hidden="true">→</span>
          </Button>
        </footer>
      </div>
    </article>
  );
}

/** Shown in place of the cards: the list is being read, couldn't be read, or has no projects of this kind. */
function NoProjects({ context }: { context: ProjectContext }): VNode {
  const { error, loaded, projects } = context;
  // The error is tested first, because a failed first read may leave `loaded` false and would
  // otherwise look like endless reading.
  if (error)
    return (
      <Blank
        kind="fail"
        title="项目暂时无法读取"
        action={<Button onClick={() => void context.attempt(() => context.refresh())}>重新读取</Button>}
      >
        请重新读取，已有项目和本地文件不会被清空。
      </Blank>
    );
  if (!loaded)
    return (
      <div class="reading" role="status">
        <Blank title="正在读取项目…">请稍候</Blank>
      </div>
    );
  // Reached with an empty shelf after a successful read. If there are projects, the filter or the
  // destination has excluded them all, and the title says so.
  return (
    <Blank
      title={projects.length ? '这里还没有这类项目' : '从一个名字，开始这次创作'}
      action={
        <Button onClick={() => context.openCreation()}>
          创建第一个项目 <span aria-hidden="true">→</span>
        </Button>
      }
    >
      创建项目时可以选择保存位置，自动建立图片、音频、视频和剧本文件夹。
    </Blank>
  );
}

function Desk({ create }: { create(): void }): VNode {
  return (
    <section class="desk">
      <div class="hello">
        <p class="muted">
          <span>Davedu的创作桌</span>
          <span>慢慢来，也很精彩</span>
        </p>
        <h1>
          今天的灵感，
          <br />
          先放在这里。
        </h1>
        <p>
          一段对话、一张画面、一个故事。
          <br />
          从你最想做的那件小事开始。
        </p>
      </div>
      <figure>
        <img src="/playful-davedu.svg" alt="躺着喝奶茶的Davedu" />
        <figcaption>
          奶茶准备好了，
          <br />
          就等你的好点子。
        </figcaption>
      </figure>
      <button type="button" class="new-project" data-create-project onClick={create}>
        <NewBook />
        <span>
          <small class="muted">新的故事本</small>
          <strong>开一个创作项目</strong>
          <small class="muted">生成视频 · 画布 · AI 生图 · AI 对话</small>
        </span>
      </button>
    </section>
  );
}

/**
 * How many cards to draw: first as many as a window can show, then the rest, so that opening the hub and typing in the search
 * stay fast. Starts again when `shelf` changes.
 */
function useGradually(total: number, shelf: string): number {
  // The count is stored with the shelf it belongs to, so an old count can be told from a current
  // one.
  const [drawn, setDrawn] = useState({ shelf, count: CARDS_AT_ONCE });
  // A changed shelf falls back to 48 in this very draw. Resetting it in the effect would first
  // draw the new shelf with the old, perhaps large, count.
  const count = drawn.shelf === shelf ? drawn.count : CARDS_AT_ONCE;
  useEffect(() => {
    // Doubles after each draw until all fit: 200 projects go 48, 96, 192, 384. The last count may
    // exceed the total, which `slice` accepts.
    if (count < total) setDrawn({ shelf, count: 2 * count });
  }, [total, shelf, count]);
  return count;
}

function Shelf({ context, next, kind, query }: { context: ProjectContext; next: ProjectDestination; kind: Kind; query: string }) {
  // `deleting` isn't passed to the cards, which read it from the context. It is taken out here as
  // a dependency, so that they are drawn again when a deletion begins or ends.
  const { projects, deleting } = context;
  const removable = localMode();
  // Recomputed when the array itself is another one. A list changed in place would go unnoticed
  // here.
  const fitting = useMemo(() => projectsFor(projects, next, kind), [projects, next, kind]);
  // Query and names go through the same `nameKey`, so they are compared in the same form. An empty
  // key means no search.
  const wanted = nameKey(query);
  const found = useMemo(
    () => (wanted ? fitting.filter(({ name }) => nameKey(name).includes(wanted)) : fitting),
    [fitting, wanted],
  );
  const count = useGradually(found.length, `${next} ${kind} ${wanted}`);
  // The context draws the hub often, so reuse the cards while their data is the same.
  const cards = useMemo(
    () =>
      found
        .slice(0, count)
        .map(project => <Card key={project.id} context={context} project={project} next={next} removable={removable} />),
    [found, count, next, removable, deleting],
  );
  // Comes before the search result, so that loading, errors and an empty kind aren't reported as a
  // search without a match. Both returns stand after the hooks, which must run in the same order
  // on each draw.
  if (!fitting.length) return <NoProjects context={context} />;
  if (!found.length) return <p class="muted nothing-found">没有名称包含“{query.trim()}”的项目</p>;
  return <>{cards}</>;
}

/**
 * Holds the filter and the search text, and hands them to `Shelf`, which does the selecting. The
 * projects stay in the context.
 */
export function Hub({ context }: { context: ProjectContext }): VNode {
  const [kind, setKind] = useState<Kind>('all');
  // A text in here also keeps the search field visible when the list falls below `SEARCH_FROM`.
  // Otherwise the user couldn't clear a search that still applies.
  const [query, setQuery] = useState('');
  const next = destination();
  const { projects, error, loaded } = context;
  // True only after a successful read that found nothing, so the first-use look doesn't flash up
  // while the list is loading or after an error.
  const first = loaded && !projects.length && !error;

  return (
    <div class="hub" data-first-use={first || undefined}>
      <Desk create={() => context.openCreation()} />
      <header class="list-head">
        <h2>{next === 'home' ? '最近项目' : '选择创作项目'}</h2>
        <span class="muted one-line">{first ? '给这次创作一个名字，素材、剧本和生成视频都收在同一个项目里。' : HINTS[next]}</span>
        <div class="project-hub-actions">
          {/* Filled by the page around the hub. */}
          <span id="projectHubOffers" />
          {(projects.length >= SEARCH_FROM || query) && (
            <label class="search">
              <Icon name="search" />
              <input
                type="search"
                class="input"
                maxLength={120}
                autocomplete="off"
                placeholder="搜索项目名称"
                aria-label="搜索项目名称"
                value={query}
                onInput={event => setQuery(event.currentTarget.value)}
              />
            </label>
          )}
          <Filter<Kind> label="项目筛选" value={kind} choices={KINDS} onChange={setKind} />
        </div>
      </header>
      {error && <Notice kind="fail">{error}</Notice>}
      <div id="projectHubList">
        <Shelf context={context} next={next} kind={kind} query={query} />
      </div>
    </div>
  );
}
