// The pictures, clips and sounds in a task's details. A file that can't be loaded gets a message.
import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import { referenceProcessingStatusText } from '../../../rules/notice.ts';
import { own } from '../../../rules/records.ts';
import { Button } from '../../kit/design/button.tsx';
import type { AdminConsole } from '../frame/console.ts';
import { openConsoleDialog, StatusLine } from '../frame/parts.tsx';
import { type AdminTaskReference, generatedImageUrls, type ImageAddresses, taskReferenceUrls } from './addresses.ts';

/**
 * The keys of this table and of PLAYER_TYPES do more than name a type. In ReferenceCard they also
 * decide how a file is shown: a type found here becomes pictures, one found in PLAYER_TYPES
 * becomes a player. A type in neither is named 参考素材 and gets a message instead of a preview.
 */
const IMAGE_TYPES: Record<string, string> = { reference_image: '参考图片', first_frame: '首帧图片', last_frame: '尾帧图片' };
const PLAYER_TYPES: Record<string, string> = { reference_video: '参考视频', reference_voice: '参考音频' };
const taskReferenceType = (type: string): string => own(IMAGE_TYPES, type) ?? own(PLAYER_TYPES, type) ?? '参考素材';
/**
 * The keys are also the states of LoadState, so a new state needs a text here. The text of 'ready'
 * is empty because the loaded picture then speaks for itself.
 */
const LOAD_TEXTS = { loading: '图片加载中…', failed: '图片加载失败或已过期', ready: '' };

type LoadState = keyof typeof LOAD_TEXTS;

interface LargeView {
  title: string;
  line: string;
  alt: string;
}

/**
 * The load state lives in a variable of this call, not in a hook, so each opening starts at
 * 'loading'. Changing the variable draws nothing by itself. The content callback reads it again
 * when it is next called, which is why every change is followed by a redraw.
 */
function openLargeView(admin: AdminConsole, { title, line, alt }: LargeView, addresses: ImageAddresses): void {
  let state: LoadState = 'loading';
  // Calling this while drawing changes nothing. It only makes the handler that later sets the
  // state.
  const become = (next: LoadState) => () => {
    state = next;
    admin.redraw();
  };
  openConsoleDialog(admin, {
    id: 'taskReferenceDialog',
    class: 'wide',
    closeLabel: '关闭参考图片',
    unsaved: false,
    content: close => ({
      title,
      line,
      body: (
        <>
          <div class="task-stage">
            <img src={addresses.full} alt={alt} hidden={state === 'failed'} onLoad={become('ready')} onError={become('failed')} />
            <StatusLine message={{ text: LOAD_TEXTS[state] }} />
          </div>
          <div class="actions">
            <a class="btn" href={addresses.download} download hidden={state === 'failed'}>
              下载图片
            </a>
            <Button onClick={close}>返回任务详情</Button>
          </div>
        </>
      ),
    }),
  });
}

interface PictureProps {
  admin: AdminConsole;
  /**
   * Null if there is no address. The button is then disabled, says so in its text, and no download
   * link is drawn.
   */
  addresses: ImageAddresses | null;
  caption: string;
  alt: string;
  /** The names of the button and the link for screen readers, and the link's text. */
  names: { enlarge: string; download: string; link: string };
  large: LargeView;
}

/**
 * The events of the thumbnail drive the state. After an error the img is taken out, the button is
 * disabled and the download link gives way to a note that the picture has expired. With the img
 * gone, no later event can leave 'failed' while this component stays mounted.
 */
function Picture({ admin, addresses, caption, alt, names, large }: PictureProps): VNode {
  const [state, setState] = useState<LoadState>('loading');
  const failed = state === 'failed';
  return (
    <figure class="task-picture">
      <button
        type="button"
        class="picture"
        aria-label={names.enlarge}
        disabled={!addresses || failed}
        onClick={() => addresses && openLargeView(admin, large, addresses)}
      >
        {addresses && !failed && (
          <img
            src={addresses.thumbnail}
            alt={alt}
            loading="lazy"
            onLoad={() => setState('ready')}
            onError={() => setState('failed')}
          />
        )}
        <span class="hint">{addresses ? LOAD_TEXTS[state] : '图片地址不可用'}</span>
      </button>
      <figcaption class="row hint">
        {caption}
        {addresses && failed && <span class="end">图片已失效</span>}
        {addresses && !failed && (
          <a class="end" href={addresses.download} download aria-label={names.download}>
            {names.link}
          </a>
        )}
      </figcaption>
    </figure>
  );
}

export function GeneratedImage({ admin, image }: { admin: AdminConsole; image: { index: number; url?: string } }): VNode {
  // The index counts from zero and the text from one: index 0 gives 第 1 张.
  const place = `第 ${image.index + 1} 张`;
  return (
    <Picture
      admin={admin}
      addresses={generatedImageUrls(image.url)}
      caption={place}
      alt={`${place}图片`}
      names={{ enlarge: `放大${place}图片`, download: `下载${place}`, link: `下载${place}` }}
      large={{ title: `生成图片 · ${place}`, line: '图片任务生成结果', alt: '生成图片' }}
    />
  );
}

/**
 * One set of properties serves both audio and video. A playback error only adds a message. The
 * player and the download link stay, because a file in a format the browser can't play may still
 * be worth downloading.
 */
function Player({
  addresses,
  label,
  typeName,
  sound,
}: {
  addresses: ImageAddresses;
  label: string;
  typeName: string;
  sound: boolean;
}) {
  const [failed, setFailed] = useState(false);
  // With preload at 'metadata', the browser is asked to fetch no more than details such as the
  // duration before playback starts.
  const player = {
    src: addresses.full,
    controls: true,
    preload: 'metadata',
    'aria-label': label,
    onError: () => setFailed(true),
  } as const;
  return (
    <>
      {sound ? <audio {...player} /> : <video {...player} playsInline />}
      <StatusLine message={failed ? { text: '素材无法播放，可能已过期或格式不受支持，可尝试下载', kind: 'fail' } : null} />
      <a class="hint" href={addresses.download} download>
        {`下载${typeName}`}
      </a>
    </>
  );
}

interface ReferenceProps {
  admin: AdminConsole;
  taskId: string;
  reference: AdminTaskReference;
  /**
   * The place among the references, counted from zero. It is used only to number a reference
   * without a label.
   */
  position: number;
}

export function ReferenceCard({ admin, taskId, reference, position }: ReferenceProps): VNode {
  const { type = '', processing } = reference;
  const typeName = taskReferenceType(type);
  // Without a label, the type's name and the place are joined: a first_frame at position 0 becomes
  // 首帧图片 1.
  const label = reference.label || `${typeName} ${position + 1}`;
  const original = taskReferenceUrls(taskId, reference, 'original');
  // Null here means that there is no finished result to show, and the second picture is left out.
  // A null original is still drawn, with the message that its address is unavailable.
  const processed = processing?.status === 'processed' ? taskReferenceUrls(taskId, reference, 'processed') : null;

  // The label and the caption both go into the alternative text and the button names, so that a
  // screen reader can tell the original from the processed picture and one reference from another.
  const picture = (addresses: ImageAddresses | null, caption: string, line: string) => (
    <Picture
      admin={admin}
      addresses={addresses}
      caption={caption}
      alt={`${label} ${caption}`}
      names={{ enlarge: `放大查看${label} ${caption}`, download: `下载图片：${label} ${caption}`, link: '下载图片' }}
      large={{ title: `${reference.label || typeName} · ${caption}`, line, alt: `${label} ${caption}` }}
    />
  );

  // The order of the checks matters. Pictures come first because Picture handles a missing address
  // itself. Player needs an address, so that is checked before it is used. What reaches the last
  // line is a video or a voice, and comparing with 'reference_voice' is enough to choose the
  // element.
  function content(): VNode {
    if (own(IMAGE_TYPES, type))
      return (
        <>
          <p class="hint">{referenceProcessingStatusText(processing?.status)}</p>
          <div class="task-files">
            {picture(original, '原图', '用户提交的原始参考图片')}
            {processed && picture(processed, '挡眼后', '此任务保存的挡眼处理结果')}
          </div>
        </>
      );
    if (!own(PLAYER_TYPES, type)) return <p class="hint">暂不支持预览此素材</p>;
    if (!original) return <p class="hint">素材地址不可用</p>;
    return <Player addresses={original} label={label} typeName={typeName} sound={type === 'reference_voice'} />;
  }

  return (
    <article class="task-reference">
      <p>
        <b>{label}</b> <span class="hint">{typeName}</span>
      </p>
      {content()}
    </article>
  );
}
