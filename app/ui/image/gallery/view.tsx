/*
 * Draws the gallery from the current session, the records and the selection. `galleryView` is
 * called once and sets up what must outlast a single drawing: the observer and the limit on cards.
 * The function it returns goes through all records on each call, collects those that belong to the
 * gallery, and renders the heading and the grid as two separate Preact trees. The components hold
 * no state of their own; their buttons call methods of the gallery, and a later call of the draw
 * function shows the result.
 */
import './gallery.css';
import { render, type VNode } from 'preact';
import { ledgerText } from '../../../rules/prices.ts';
import { Button } from '../../kit/design/button.tsx';
import { Checkbox } from '../../kit/design/checkbox.tsx';
import { Blank, Notice } from '../../kit/design/marks.tsx';
import { type ImageResultRecord, isExpired, isMissing } from '../records/record.ts';
import type { Session } from '../session.ts';
import { Card, type CardProps } from './card.tsx';
import { IDS } from './elements.ts';
import type { Gallery } from './gallery.ts';
import { isExpiring, summaryOf } from './texts.ts';

/** About as many cards as are in view when the gallery opens. */
const EAGER_CARDS = 24;
/** A long gallery first draws only this many cards. The others follow after `ms`, so that the first previews load sooner. */
const OPENING = { cards: 100, ms: 300 };
/**
 * Extends the observed area beyond the grid's edges, so that cards are reported as near before
 * they scroll into view.
 */
const NEAR_MARGIN = '900px';

const hasImage = (record: ImageResultRecord) => Boolean(record.dataUrl) && !isMissing(record);
/**
 * Decides both whether the save buttons are offered and whether they are enabled. The handlers
 * pass on the whole list, including records for which this is false.
 */
const canBeKept = (record: ImageResultRecord) => hasImage(record) && !record.pending && !record.saved && !isExpired(record);

function accountLine({ user, checked }: Session): string {
  // Having no user means signed out only once the session has been checked. Before that, the line
  // says that the check is running.
  if (!user) return checked ? '未登录，请返回首页登录' : '正在检查登录状态…';
  if (user.role === 'admin') return `${user.loginName || user.username} · 管理员免费`;
  return `${user.username} · 余额 ¥${ledgerText(user.credits)}`;
}

interface ListProps {
  gallery: Gallery;
  images: readonly ImageResultRecord[];
}

function Toolbar({ gallery, images }: ListProps): VNode {
  const { resultActionBusy: busy } = gallery;
  const { isLocal } = gallery.parts.session;
  // Derived from the listed images rather than from the selected ids, so an id that is not in this
  // list doesn't count here.
  const selected = images.filter(({ id }) => gallery.selected.has(id));
  // Also true for an empty list, since 0 equals 0. That is why the checkbox first asks for a
  // selection of more than 0. With 2 of 5 selected it gets 'mixed', with 5 of 5 it gets true.
  const all = selected.length === images.length;
  const help = isLocal
    ? '图片自动保存到项目图片文件夹 · 打开文件夹可查看原图 · 存入资产库直接复用原文件'
    : '生成后不会自动入库 · 可多选或全选，再点击“所选存入资产库”';
  const quiet = { kind: 'quiet', size: 's' } as const;
  return (
    <div class="gallery-toolbar" id={IDS.toolbar} hidden={!images.length}>
      <Checkbox
        id={IDS.selectAll}
        checked={selected.length > 0 && (all || 'mixed')}
        disabled={busy || !images.length}
        onChange={checked => gallery.select(checked ? images : [])}
      >
        全选
      </Checkbox>
      <span class="muted number" id={IDS.selectionCount}>
        已选 {selected.length} 张
      </span>
      <Button
        {...quiet}
        id={IDS.downloadSelected}
        hidden={isLocal}
        disabled={busy || !selected.some(hasImage)}
        onClick={() => void gallery.downloadSelected()}
      >
        下载所选
      </Button>
      <Button
        {...quiet}
        id={IDS.saveSelected}
        disabled={busy || !selected.some(canBeKept)}
        onClick={() => void gallery.save(selected)}
      >
        所选存入资产库
      </Button>
      <Button
        {...quiet}
        id={IDS.deleteSelected}
        class="removes"
        disabled={busy || !selected.length}
        onClick={() => void gallery.deleteSelected()}
      >
        删除所选
      </Button>
      <span class="hint one-line gallery-help" title={help}>
        {help}
      </span>
    </div>
  );
}

function ExpiryNotice({ gallery, images }: ListProps): VNode {
  const { isLocal } = gallery.parts.session;
  // One time for the whole list, so that all images are judged against the same moment.
  const now = Date.now();
  const expiring = images.filter(record => isExpiring(record, now));
  const isShown = expiring.length > 0;
  // True while no expiring image has a `localRetryAt`. It is true for an empty list too, but the
  // element is hidden then.
  const isUnderWay = isLocal && expiring.every(record => record.localRetryAt === undefined);
  const action = (
    <Button kind="quiet" size="s" disabled={gallery.resultActionBusy} onClick={() => void gallery.rescueExpiring()}>
      {isLocal ? '重试保存' : '选择到期结果批量下载'}
    </Button>
  );
  // The outer element stays in the page even when there is nothing to tell; only the notice inside
  // comes and goes. `|| undefined` removes the attribute instead of writing "false".
  return (
    <div id={IDS.expiryNotice} hidden={!isShown} data-under-way={isUnderWay || undefined}>
      {isShown && (
        <Notice action={action}>
          {expiring.length}
          {isLocal ? ' 张图片尚未保存完成，系统会自动保存；失败时可重试。' : ' 张结果即将或已经到期，请保存本机副本或归档。'}
        </Notice>
      )}
    </div>
  );
}

/**
 * Receives all images of the gallery, also those whose cards are held back at the opening, so the
 * summary and the selection cover the full list from the first drawing.
 */
function Header({ gallery, images, isLoaded }: ListProps & { isLoaded: boolean }): VNode {
  return (
    <>
      <header class="head">
        <span class="muted number">02</span>
        <h2>作品画廊</h2>
        <span class="muted number one-line" id={IDS.summary}>
          {isLoaded ? summaryOf(images) : '你的下一张作品，从这里开始'}
        </span>
        <span class="end hint number one-line" id="imageAccount">
          {accountLine(gallery.parts.session)}
        </span>
        <Button
          id={IDS.saveAll}
          hidden={!images.some(canBeKept)}
          disabled={gallery.resultActionBusy}
          onClick={() => void gallery.save(images)}
        >
          全部存入资产库
        </Button>
      </header>
      <Toolbar gallery={gallery} images={images} />
      <ExpiryNotice gallery={gallery} images={images} />
    </>
  );
}

function Empty({ session, isLoaded }: { session: Session; isLoaded: boolean }): VNode {
  // This must come before the loading case: a signed-out visitor has no owner, so `isLoaded` stays
  // false and the placeholders would otherwise remain.
  if (session.checked && !session.owner) return <Blank title="等待生成图片">生成完成后，可以下载或一键存入资产库。</Blank>;
  if (!isLoaded)
    return (
      <>
        {[16 / 9, 3 / 4, 1, 16 / 9].map((aspect, index) => (
          <div key={index} class="work skeleton" style={{ '--aspect': aspect }} aria-hidden="true" />
        ))}
      </>
    );
  return (
    <Blank title="让想象，成为画面">
      写下灵感，生成的作品会陈列在这里。
      <br />
      {session.isLocal ? '生成后自动保存到本地，可放大预览和存入资产库。' : '支持放大预览、下载和保存到资产库。'}
    </Blank>
  );
}

/**
 * One observer serves all cards. The returned function registers an element with its callback and
 * gives back the function that ends the watch.
 */
function nearTheView(grid: Element): CardProps['follow'] {
  // Weak keys let the entry of a removed card be collected together with its element, so the entry
  // needs no deletion of its own.
  const listeners = new WeakMap<Element, (near: boolean) => void>();
  const watch = new IntersectionObserver(
    changes => {
      for (const { target, isIntersecting } of changes) listeners.get(target)?.(isIntersecting);
    },
    { root: grid, rootMargin: NEAR_MARGIN },
  );
  return (element, onNear) => {
    listeners.set(element, onNear);
    watch.observe(element);
    return () => watch.unobserve(element);
  };
}

/** Returns the function that draws the gallery: its heading and tools into `top`, its cards into `grid`. */
export function galleryView(gallery: Gallery, top: Element, grid: Element): () => void {
  const { session, results, jobs } = gallery.parts;
  const follow = nearTheView(grid);
  // No limit applies except between the first drawing of a long gallery and the timer. The limit
  // lives outside the draw function, so redraws during that time respect it too.
  let mostCards = Infinity;
  let hadCards = false;
  const drawTheRest = () => {
    mostCards = Infinity;
    session.redraw('gallery');
  };
  return () => {
    // The owner must not be empty, because otherwise an empty `resultsOwner` would match it and
    // the gallery would count as loaded before anyone is signed in.
    const isLoaded = session.owner !== '' && results.resultsOwner === session.owner;
    const images: ImageResultRecord[] = [];
    const cards: VNode[] = [];
    for (const [at, record] of results.all.entries()) {
      if (!session.galleryImage(record)) continue;
      const { id, retryJobId } = record;
      images.push(record);
      // With 250 images, the 100th sets the limit and starts the timer; images 101 to 250 are
      // counted but get no card yet. `hadCards` prevents a second timer when the gallery is
      // redrawn.
      if (!hadCards && images.length === OPENING.cards) {
        mostCards = OPENING.cards;
        setTimeout(drawTheRest, OPENING.ms);
      }
      // Stands after `images.push`, so a record without a card still counts in the heading. It
      // continues instead of breaking off for the same reason.
      if (images.length > mostCards) continue;
      cards.push(
        <Card
          key={id}
          gallery={gallery}
          follow={follow}
          record={record}
          position={at + 1}
          eager={cards.length < EAGER_CARDS}
          selected={gallery.selected.has(id)}
          busy={gallery.resultActionBusy}
          downloading={gallery.downloading.has(id)}
          retrying={jobs.isRetrying(id)}
          retry={retryJobId ? results.get(`${retryJobId}-0`) : undefined}
        />,
      );
    }
    // Becomes false again when the gallery is emptied, so the next long list opens in two steps as
    // well.
    hadCards = cards.length > 0;
    render(<Header gallery={gallery} images={images} isLoaded={isLoaded} />, top);
    render(cards.length ? cards : <Empty session={session} isLoaded={isLoaded} />, grid);
  };
}
