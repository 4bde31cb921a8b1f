// The works center's dialog: heading, tabs and filters stay, the list scrolls.
import type { ComponentChildren, VNode } from 'preact';
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { Button, type ButtonProps } from '../../kit/design/button.tsx';
import { Checkbox } from '../../kit/design/checkbox.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { Notice, Skeletons } from '../../kit/design/marks.tsx';
import { Select } from '../../kit/design/select.tsx';
import { type Choice, Filter, Tabs } from '../../kit/design/tabs.tsx';
import type { VideoThumbnails } from '../../kit/media/video-posters.ts';
import { Card } from './card.tsx';
import type { WorksCenter } from './center.ts';
import { type FileTab, listsFiles, sizeText, TYPE_WORDS, type WorkType } from './rows.ts';

/** More cards than fit into the dialog. The same number is added each time the user scrolls near the end. */
const CARDS_AT_ONCE = 40;

/**
 * 'cloud' is a `FileTab` too but isn't offered here. `Files` and `Bulk` have branches of their own
 * for it.
 */
const FILE_TABS: readonly Choice<FileTab>[] = [
  { value: 'all', label: '全部文件' },
  { value: 'pending', label: '未入库' },
  { value: 'kept', label: '已入库' },
  { value: 'downloads', label: '历史保存记录' },
];
/**
 * The keys have a second use: `More` tests `filters.type in TYPE_NOTES` to decide whether its
 * select shows the current type. A key added here therefore needs an option there. These types
 * have no tab of their own, so the note tells the user what is listed.
 */
const TYPE_NOTES: Partial<Record<WorkType, string>> = { audio: '正在查看音频文件', prompt: '正在查看文本文件' };

/**
 * `draw` in opening.tsx passes the same center each time. The parts below therefore read its
 * fields while drawing and don't keep copies, which would go stale at the next draw.
 */
interface Props {
  center: WorksCenter;
}

interface ListProps extends Props {
  posters: VideoThumbnails;
  /** The work that the center was opened for. */
  wanted?: string;
}

/** A button that starts an operation. It is disabled while one is running. */
function OperationButton({ center, disabled, ...button }: Props & ButtonProps): VNode {
  // The order of the props matters. `size` stands before the spread, so a caller can replace it,
  // as `Filters` does with `undefined`. `disabled` stands after it and is combined with `busy`, so
  // a caller can add a reason to disable the button but can't enable it during an operation.
  return <Button size="s" {...button} data-mutation="" disabled={center.session.busy || disabled} />;
}

/**
 * Whether this section is open is state of `WorksView`, and `close` resets it. Choosing a type or
 * importing from the cloud closes the section; changing the tab or adding to the library leaves it
 * open. The button for adding is drawn only in the tabs 'all' and 'pending'.
 */
function More({ center, close }: Props & { close(): void }): VNode {
  const { filters, snapshot, selection } = center;
  return (
    <section class="works-more" id="worksMore">
      <div class="row">
        <span class="label">其他文件</span>
        <Select<WorkType | ''>
          label="查看音频或文本"
          value={filters.type in TYPE_NOTES ? filters.type : ''}
          options={[
            { value: '', label: '音频 / 文本', disabled: true },
            { value: 'audio', label: '音频' },
            { value: 'prompt', label: '文本' },
          ]}
          onChange={type => {
            close();
            // The empty value belongs to the disabled placeholder option. The check also narrows
            // `type` to a real `WorkType`.
            if (type) void center.showType(type);
          }}
        />
        <Filter label="本地文件分类" value={filters.tab} choices={FILE_TABS} onChange={tab => center.showTab(tab)} />
        {(filters.tab === 'all' || filters.tab === 'pending') && (
          <OperationButton
            center={center}
            class="end"
            disabled={!selection.size}
            onClick={() => void center.keep([...selection])}
          >
            加入资产库
          </OperationButton>
        )}
      </div>
      <details class="fold">
        <summary>
          <Icon name="chevron-right" />
          原文件目录与历史素材
          <span class="hint number">{sizeText(snapshot?.bytes)} · 本地文件不自动清理</span>
        </summary>
        <div class="works-places">
          <p class="one-line" title={snapshot?.folder}>
            {snapshot?.folder || '没有本地文件目录'}
          </p>
          <OperationButton center={center} onClick={() => void center.openFolder()}>
            打开原文件目录
          </OperationButton>
          <p>需要以前的云端素材时，可主动选择导入。</p>
          <OperationButton
            center={center}
            onClick={() => {
              close();
              void center.showCloud();
            }}
          >
            导入历史云端素材
          </OperationButton>
        </div>
      </details>
    </section>
  );
}

/**
 * Each keystroke goes straight to the center, and the field shows what the center holds. The count
 * appears only once a snapshot exists, so an unread list isn't reported as 0 files.
 */
function Filters({ center }: Props): VNode {
  const { filters, projects, shown, snapshot } = center;
  return (
    <div class="row works-filters">
      <div class="search">
        <Icon name="search" />
        <input
          class="input"
          type="search"
          placeholder="搜索编号、文件名或项目"
          aria-label="搜索文件"
          value={filters.search}
          onInput={event => center.filter({ search: event.currentTarget.value })}
        />
      </div>
      <Select label="按项目筛选" value={filters.project} options={projects} onChange={project => center.filter({ project })} />
      <OperationButton center={center} kind="quiet" size={undefined} onClick={() => void center.reload()}>
        刷新列表
      </OperationButton>
      <span class="end muted number works-count">{snapshot && `显示 ${shown.length} 份`}</span>
    </div>
  );
}

/**
 * The checkbox has three states: with 10 works shown, 0 selected gives unchecked, 3 gives 'mixed'
 * and 10 gives checked. It compares counts and not ids, so the selection must contain only ids of
 * works that are shown. `Files` doesn't draw this part for 'downloads', so the delete button
 * serves the tabs 'all', 'pending' and 'kept'.
 */
function Bulk({ center }: Props): VNode {
  const { filters, shown, selection } = center;
  const { size } = selection;
  const forSelection = { center, disabled: !size };
  // The same condition under which `rows` sorts by number. Keep the two alike, because the hint
  // below promises that order.
  const isOrdered = filters.type === 'video' && listsFiles(filters.tab);
  // Takes in works whose cards aren't drawn yet: with 200 works shown and 40 cards drawn,
  // selecting all selects 200.
  const ids = () => shown.map(({ id }) => id);
  return (
    <div class="works-bulk">
      <div class="row">
        <Checkbox
          checked={size > 0 && (size === shown.length || 'mixed')}
          disabled={!shown.length}
          onChange={checked => center.select(ids(), checked)}
        >
          全选
        </Checkbox>
        <span class="hint number works-selected">{size ? `已选择 ${size} 份` : '选择文件后可批量操作'}</span>
        {isOrdered && (
          <OperationButton {...forSelection} kind="primary" icon="scissors" onClick={() => void center.sendToJianying()}>
            一键导入剪映
          </OperationButton>
        )}
        {filters.tab === 'cloud' ? (
          <OperationButton {...forSelection} kind="primary" onClick={() => void center.migrate([...selection])}>
            导入所选到本机
          </OperationButton>
        ) : (
          <OperationButton {...forSelection} kind="quiet" class="removes" onClick={() => void center.trash([...selection])}>
            删除所选
          </OperationButton>
        )}
      </div>
      {isOrdered && (
        <p class="hint">按编号与版本排序（1、1-2、1-3、2…）；无编号视频排在后面。可单选、多选或全选，导入顺序与列表一致。</p>
      )}
    </div>
  );
}

/** Below the list, so that a message doesn't move the cards under the pointer. */
function Message({ center }: Props): VNode {
  // The retry button asks for a new confirmation only if every group is in use; one group with
  // another reason makes it a plain retry. The length is tested first because `every` is true for
  // an empty list. A group's reason is added to its heading only when there are several groups to
  // tell apart.
  const { session, failureGroups: groups } = center;
  const { status, busy, retryAction } = session;
  return (
    <footer class="works-message" data-error={status.error}>
      <div class="row">
        {busy && <span class="turning" aria-hidden="true" />}
        <p role="status">{status.text}</p>
        {status.error && retryAction && (
          <OperationButton center={center} onClick={() => void session.retryAction?.()}>
            {groups.length && groups.every(({ inUse }) => inUse) ? '重新确认删除' : '重试'}
          </OperationButton>
        )}
      </div>
      {groups.some(({ inUse }) => inUse) && (
        <p class="hint">文件仍被项目使用。可重新确认删除；删除后，对应项目可能无法预览或使用这些素材。</p>
      )}
      {groups.map(({ reason, names }, index) => (
        <details key={index} class="fold">
          <summary>
            <Icon name="chevron-right" />
            查看 {names.length} 份文件{groups.length > 1 && ` · ${reason}`}
          </summary>
          <ul>
            {names.map((name, at) => (
              <li key={at} class="one-line" title={name}>
                {name}
              </li>
            ))}
          </ul>
        </details>
      ))}
    </footer>
  );
}

/**
 * Placeholders stand in only for the first read. During a later reload the snapshot is still
 * there, so its cards stay visible. The text for an empty result also waits for a snapshot.
 */
function List({ center, posters, wanted }: ListProps): VNode {
  const { filters, shown, selection, session, beingTrashed, snapshot } = center;
  const list = useRef<HTMLDivElement>(null);
  const [reached, setReached] = useState({ filters, count: 0 });
  // Compared by identity: the count holds as long as the center keeps the same `filters` object,
  // and a new object starts again from 0.
  const least = reached.filters === filters ? reached.count : 0;
  // The first draw has 40 cards, and each step near the end adds 40. If the wanted work is at
  // index 95, 135 are drawn at once, so that `openWorksCenter` can find its card and focus it. A
  // work that isn't found gives -1, which `Math.max` raises to 0.
  const count = Math.max(least, wanted ? shown.findIndex(({ id }) => id === wanted) : 0) + CARDS_AT_ONCE;
  const drawMore = () => {
    const { scrollTop = 0, clientHeight = 0, scrollHeight = 0 } = list.current ?? {};
    // True when less than one more view height is left below the visible part. With a height of
    // 600 and 5000 of content, that is from a `scrollTop` above 3800.
    const isNearEnd = clientHeight > 0 && scrollTop + 2 * clientHeight > scrollHeight;
    // `setReached` gets a new object and so causes another draw, after which `drawMore` runs
    // again. The comparison with `shown.length` ends this once all works are drawn.
    if (isNearEnd && count < shown.length) setReached({ filters, count });
  };
  // Has no dependency list on purpose: it runs after every draw, because cards that don't fill the
  // list can't be scrolled and would never cause a scroll event.
  useEffect(drawMore);
  // Returns to the top before the browser paints when the content of the filters changes. The JSON
  // text is compared, so an equal copy doesn't move the list. `void` keeps the assigned 0 from
  // being returned as a cleanup function.
  useLayoutEffect(() => void (list.current && (list.current.scrollTop = 0)), [JSON.stringify(filters)]);
  return (
    <div ref={list} class="works-list" onScroll={drawMore}>
      {!snapshot && session.busy && (
        <Skeletons count={6} label="正在读取作品…">
          <div class="work-row work-reading">
            <i class="work-media skeleton" />
            <i class="skeleton" />
          </div>
        </Skeletons>
      )}
      {snapshot && !shown.length && <p class="muted works-none">没有符合筛选条件的文件。</p>}
      {shown.slice(0, count).map(work => (
        <Card
          key={work.id}
          center={center}
          posters={posters}
          work={work}
          tab={filters.tab}
          selected={selection.has(work.id)}
          busy={session.busy}
          beingTrashed={beingTrashed.has(work.id)}
        />
      ))}
    </div>
  );
}

function Files(props: ListProps): VNode {
  const { center } = props;
  const { tab } = center.filters;
  const journalNote = center.snapshot?.recordNotice;
  return (
    <>
      <Filters center={center} />
      {tab === 'cloud' && (
        <Notice>
          <b>导入历史云端素材</b> 只处理你选择的文件，完成后校验本机副本，云端原件会保留。
        </Notice>
      )}
      {tab === 'downloads' ? <Notice>这里仅列出旧版本的保存记录；未下载的记录不会自动下载。</Notice> : <Bulk center={center} />}
      {journalNote && <Notice>{journalNote}</Notice>}
      <List {...props} />
    </>
  );
}

export function WorksView({ leave, ...props }: ListProps & { leave(): unknown }): VNode {
  const { center } = props;
  // `skillRoot` is an element that the center owns, not one drawn here. The inline `ref` below is
  // a new function at each draw, so it is called again each time, also with null. The test of
  // `parentNode` makes it append the element only once.
  const { filters, session, skillRoot } = center;
  // Kept while Skills are shown, where `More` is merely not drawn, so an open section is open
  // again on return.
  const [showsMore, setShowsMore] = useState(false);
  const showsSkills = filters.type === 'skill';
  // Disabled during an operation, so the type can't be switched from these tabs before it ends.
  const types = (['image', 'video', 'skill'] as const).map(value => ({
    value,
    label: TYPE_WORDS[value],
    disabled: session.busy,
  }));
  const typeNote: ComponentChildren = TYPE_NOTES[filters.type];
  return (
    <>
      <header class="row works-head">
        <div>
          <h2>作品中心</h2>
          <p class="hint">收好图片、视频、Skill 与提示词模板；音频和其他文本在“更多”中。</p>
        </div>
        {!showsSkills && (
          <Button kind="quiet" aria-expanded={showsMore} aria-controls="worksMore" onClick={() => setShowsMore(!showsMore)}>
            更多
            <Icon name="chevron-down" />
          </Button>
        )}
        <Button class="works-close" onClick={() => void leave()}>
          关闭
        </Button>
      </header>
      {showsMore && !showsSkills && <More center={center} close={() => setShowsMore(false)} />}
      <div class="works-types">
        <Tabs<WorkType>
          label="图片、视频与 Skill"
          value={filters.type}
          choices={types}
          onChange={type => void center.showType(type)}
        />
        {typeNote && <b>{typeNote}</b>}
      </div>
      {!showsSkills && <Files {...props} />}
      {/* The Skill library draws itself. It stays in the document, so that an open form survives a change of tabs. */}
      <div class="works-skills" hidden={!showsSkills} ref={place => void (skillRoot.parentNode || place?.append(skillRoot))} />
      <Message center={center} />
    </>
  );
}
