// One work as a line of the list.
import { Component, type VNode } from 'preact';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { isInLibrary } from '../../../rules/library-items.ts';
import { Button, IconButton } from '../../kit/design/button.tsx';
import { Checkbox } from '../../kit/design/checkbox.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { type MenuItem, OPENS_MENU, openMenu } from '../../kit/design/menu.tsx';
import { downloadAddress } from '../../kit/media/save-file.ts';
import type { VideoThumbnails } from '../../kit/media/video-posters.ts';
import type { WorksCenter } from './center.ts';
import { Picture, Player, Poster } from './preview.tsx';
import {
  downloadLink,
  type FileTab,
  isMissing,
  isSavedRecord,
  kindOf,
  nameOf,
  recordState,
  sizeText,
  TYPE_WORDS,
  titleOf,
  type Work,
} from './rows.ts';

interface CardProps {
  center: WorksCenter;
  posters: VideoThumbnails;
  work: Work;
  tab: FileTab;
  selected: boolean;
  busy: boolean;
  beingTrashed: boolean;
}

/**
 * The input keeps its own text and is read on submit, so a redraw during typing doesn't reset it.
 * `close` is handed to `center.rename` and not called here, which leaves the form open while the
 * name is being saved.
 */
function RenameForm({ center, work, busy, close }: CardProps & { close(): void }): VNode {
  const field = useRef<HTMLInputElement>(null);
  useLayoutEffect(() => {
    field.current?.focus();
    field.current?.select();
  }, []);
  const submit = (event: Event) => {
    event.preventDefault();
    // A name of spaces passes the browser's `required` test but is empty after trimming. It isn't
    // sent, and the focus goes back to the field.
    const name = field.current?.value.trim();
    if (name) void center.rename(work.id, name, close);
    else field.current?.focus();
  };
  const leaveByKey = (event: KeyboardEvent) => {
    // During text composition, Escape belongs to the input method and cancels the unfinished
    // characters. It must not close the form as well.
    if (event.key !== 'Escape' || event.isComposing) return;
    event.preventDefault();
    close();
  };
  return (
    <form class="row work-rename" onSubmit={submit} onKeyDown={leaveByKey}>
      <input
        ref={field}
        class="input"
        aria-label="文件名称"
        data-mutation=""
        required
        maxLength={160}
        defaultValue={work.name}
        disabled={busy}
      />
      <Button type="submit" data-mutation="" disabled={busy}>
        保存名称
      </Button>
      <Button kind="quiet" onClick={close}>
        取消
      </Button>
    </form>
  );
}

function Actions({ center, work, tab, busy, rename }: CardProps & { rename(): void }): VNode | null {
  if (tab === 'cloud') return null;
  const isRecord = tab === 'downloads';
  const missing = isMissing(work);
  // `isHere` means that a file can be opened on this computer. A download record has to be saved
  // for that, while a work in the library just must not be missing.
  const isHere = isRecord ? isSavedRecord(work) : !missing;
  // Discarded and expired records get no link, which removes both the download link and the
  // save-as entry for them.
  const link = isRecord && (work.state === 'discarded' || work.state === 'expired') ? '' : downloadLink(work);
  const more: MenuItem[] = [];
  if (!isRecord && !isInLibrary(work))
    more.push({ label: '加入资产库', icon: 'archive', disabled: busy || missing, choose: () => void center.keep([work.id]) });
  if (!isRecord) more.push({ label: '重命名', icon: 'pencil', disabled: busy, choose: rename });
  // The address is extended with `&`, so `downloadLink` has to return one that already has a
  // query.
  if (link && isHere)
    more.push({ label: '另存为', icon: 'download', choose: () => downloadAddress(`${link}&saveAs=1`, nameOf(work)) });
  // A download record that is saved shows the folder button, and one that isn't shows the download
  // link if it has an address. For a record, the folder is opened by `assetId` when there is one,
  // because the record's own id is just the fallback.
  return (
    <>
      {(isRecord ? isHere : kindOf(work) !== 'prompt') && (
        <Button
          kind="quiet"
          size="s"
          data-mutation=""
          disabled={busy || !isHere}
          onClick={() => void center.reveal((isRecord && work.assetId) || work.id)}
        >
          打开所在文件夹
        </Button>
      )}
      {isRecord && link && !isHere && (
        <a class="btn quiet s" href={link} download={nameOf(work)}>
          下载到本机
        </a>
      )}
      {more.length > 0 && (
        <IconButton
          {...OPENS_MENU}
          size="s"
          icon="ellipsis"
          label="更多"
          onClick={event => openMenu(event.currentTarget, more)}
        />
      )}
    </>
  );
}

/**
 * Parts without a value drop out together with their separator. The size is tested with
 * `Number.isFinite` rather than for truth, so a size of 0 is still passed to `sizeText`. The
 * project's name comes from the work, then from the center's snapshot by id, and finally falls
 * back to `未分类`.
 */
function factsOf({ center, work }: CardProps): string {
  const project = work.projectName || center.snapshot?.projects.find(({ id }) => id === work.projectId)?.name || '未分类';
  return [project, work.kind && TYPE_WORDS[kindOf(work)], Number.isFinite(work.size) && sizeText(work.size)]
    .filter(Boolean)
    .join(' · ');
}

function stateOf({ work, tab }: CardProps): string {
  if (tab === 'downloads') return recordState(work);
  return tab === 'cloud' ? '历史云端素材' : isMissing(work) ? '文件未找到' : '';
}

function CardBody(props: CardProps): VNode {
  const { center, posters, work, tab, selected, beingTrashed } = props;
  const card = useRef<HTMLElement>(null);
  const [renaming, setRenaming] = useState(false);
  /** The content that is playing. If the work gets other content under the same id, the player closes. */
  const [playing, setPlaying] = useState('');
  const kind = kindOf(work);
  // An empty source switches off the picture, the poster and the player at once, and the card
  // shows a plain label instead. Moving a work to the trash therefore also ends its playback.
  const source = tab === 'downloads' || kind === 'prompt' || isMissing(work) || beingTrashed ? '' : (work.dataUrl ?? '');
  // The hash is preferred over the address: an image with the hash `ab12` gives `image:ab12`, and
  // a new address for the same content neither rebuilds the preview nor closes the player.
  const content = source && `${kind}:${work.contentHash || source}`;
  // `playing` starts empty, and so is `content` for a card without a source. Without the first
  // test, such a card would count as playing.
  const isPlaying = content !== '' && playing === content;
  // Comparing the two strings already closes the player when the content changes. The reset is
  // needed for the way back: if the earlier content returned, its player would otherwise open
  // again by itself.
  useLayoutEffect(() => setPlaying(''), [content]);
  const play = () => setPlaying(content);
  // The form that held the focus is about to disappear, so the focus moves to the card's menu
  // button, where renaming was chosen. Keyboard users thus keep their place in the list.
  const endRename = () => {
    setRenaming(false);
    card.current?.querySelector<HTMLElement>('[aria-haspopup]')?.focus();
  };
  const title = titleOf(work);
  const problem = work.fileError || work.error;
  return (
    <article ref={card} class="work-row" data-work={work.id} data-selected={selected || undefined} tabIndex={-1}>
      {tab !== 'downloads' && (
        <Checkbox label="选择" checked={selected} onChange={checked => center.select([work.id], checked)} />
      )}
      {!source && <span class="work-media">文件</span>}
      {source && kind === 'image' && <Picture key={content} work={work} />}
      {source && kind === 'video' && <Poster key={content} source={source} posters={posters} play={play} />}
      {source && kind === 'audio' && (
        <button type="button" class="work-media work-play" aria-label="播放音频" title="播放音频" onClick={play}>
          <Icon name="audio-lines" />
        </button>
      )}
      <div class="work-words">
        <h3 class="one-line" title={title}>
          {title}
          {/* If the work has a number, the number is the title, and the name is shown beside it. */}
          {title !== nameOf(work) && !work.name?.startsWith(title) && <span>{work.name}</span>}
        </h3>
        <p class="hint number one-line">{factsOf(props)}</p>
        {problem && <p class="work-problem">{problem}</p>}
      </div>
      <span class="hint work-state">{stateOf(props)}</span>
      <div class="work-actions">
        {isPlaying && (
          <Button kind="quiet" size="s" onClick={() => setPlaying('')}>
            收起预览
          </Button>
        )}
        <Actions {...props} rename={() => setRenaming(true)} />
      </div>
      {isPlaying && <Player work={work} />}
      {renaming && <RenameForm {...props} close={endRename} />}
    </article>
  );
}

/** Draws a card again only when it has changed, so that selecting one of thousands stays fast. */
export class Card extends Component<CardProps> {
  override shouldComponentUpdate(next: CardProps): boolean {
    // Values are compared by identity, so a changed work must arrive as a new object. A property
    // added to `CardProps` has to be listed here if the card should follow it. `center` and
    // `posters` aren't compared, and replacing one of them alone redraws nothing.
    return (['work', 'tab', 'selected', 'busy', 'beingTrashed'] as const).some(name => next[name] !== this.props[name]);
  }

  override render(props: CardProps): VNode {
    // The hooks live in `CardBody`, so starting a rename or playback redraws it directly, without
    // passing the comparison above.
    return <CardBody {...props} />;
  }
}
