// The image of a reply, and the editor in which its description is confirmed.
import type { VNode } from 'preact';
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { notice } from '../../../rules/notice.ts';
import { Button } from '../../kit/design/button.tsx';
import { Field } from '../../kit/design/field.tsx';
import { Viewfinder } from '../../kit/design/pictures.tsx';
import { Select } from '../../kit/design/select.tsx';
import { MAX_IMAGE_PROMPT } from '../../kit/image-job.ts';
import { type AssistantImageJob, hasImageEnded, type ImageDraft } from '../assistant/conversation.ts';
import { failureText } from '../assistant/host.ts';
import type { ImageEditor, ReplyImages } from './reply-images.ts';

/**
 * A status without an entry here is shown as waiting to be resumed.
 */
const STATUS_LABELS: Record<string, string> = { completed: '已生成', failed: '生成失败', processing: '生成中', queued: '排队中' };
/**
 * Widens the log's box for the observer, so that a read starts while the card is still up to 240
 * pixels outside it.
 */
const LOAD_WITHIN = '240px';

/** Runs one of the user's actions, unless the assistant is busy. */
type Act = (work: () => unknown) => Promise<void>;

interface BlockProps {
  images: ReplyImages;
  turnId: string;
  job: AssistantImageJob;
  act: Act;
}

/** Reads the image when its card comes near the visible part of the log. */
function useImage(images: ReplyImages, url: string) {
  const card = useRef<HTMLButtonElement>(null);
  const [state, setState] = useState<{ blob?: Blob; address?: string; error?: string }>({});
  useEffect(() => {
    let gone = false;
    // Lives in the effect's closure, so that the cleanup can revoke the object URL which load
    // created in the same run.
    let address = '';
    const load = async () => {
      const blob = await images.store.get(url);
      // The read may take long, so the guard runs again after it; if it throws, the error ends up
      // in the catch below like a failed read.
      images.host.guard();
      // Must come before the object URL is created: the cleanup has already run by then, so
      // nothing would revoke a new URL and its blob would stay in memory.
      if (gone) return;
      address = URL.createObjectURL(blob);
      setState({ blob, address });
    };
    const watch = new IntersectionObserver(
      entries => {
        // The observer also reports once right after observe, even for a card that is far away;
        // such a report must not start the read.
        if (!entries.some(entry => entry.isIntersecting)) return;
        // One read for each run of the effect. After a failure, scrolling doesn't start another;
        // the user retries with the card's buttons.
        watch.disconnect();
        load().catch(error => gone || setState({ error: `${failureText(error)}；可点击预览或下载重试。` }));
      },
      { root: card.current?.closest('.log'), rootMargin: LOAD_WITHIN },
    );
    if (card.current) watch.observe(card.current);
    return () => {
      gone = true;
      watch.disconnect();
      URL.revokeObjectURL(address);
    };
  }, [images, url]);
  return { card, ...state };
}

/**
 * One picture with its buttons. The picture itself is a button too and shares the preview action,
 * so both are blocked together while an action runs.
 */
function ImageCard({ images, turnId, job, act, url, index }: BlockProps & { url: string; index: number }): VNode {
  const { card, blob, address, error } = useImage(images, url);
  const [running, setRunning] = useState('');
  const { busy, linkedProjectId } = images.host;
  const run = (name: 'preview' | 'download' | 'saveToProject') => async () => {
    // One action at a time for each card: during a download, a click on preview does nothing.
    // Other cards have their own state and aren't held up.
    if (running) return;
    setRunning(name);
    // The blob is undefined until the card's own read has succeeded, so the actions must cope
    // without it.
    await act(() => images[name](turnId, index, blob));
    // Only this line frees the card again, so act has to resolve even when the work fails.
    setRunning('');
  };
  return (
    <>
      <button ref={card} type="button" class="picture" aria-label="预览生成图片" disabled={busy} onClick={run('preview')}>
        {address ? (
          <img src={address} alt="对话生成的图片" />
        ) : (
          <Viewfinder ratio={job.payload.ratio}>
            <span class="hint">{error ?? '正在读取原图…'}</span>
          </Viewfinder>
        )}
      </button>
      <footer>
        <Button kind="quiet" size="s" disabled={busy} busy={running === 'preview'} onClick={run('preview')}>
          {running === 'preview' ? '正在打开…' : '预览大图'}
        </Button>
        <Button kind="quiet" size="s" disabled={busy} busy={running === 'download'} onClick={run('download')}>
          {running === 'download' ? '准备下载…' : '下载图片'}
        </Button>
        {linkedProjectId && (
          <Button kind="quiet" size="s" busy={running === 'saveToProject'} onClick={run('saveToProject')}>
            存入项目素材
          </Button>
        )}
      </footer>
    </>
  );
}

/**
 * Shows a card for each address the job has and, until the job has ended, a placeholder with a
 * button to resume it. The two parts are independent, so a job with some addresses that hasn't
 * ended shows both. The progress bar appears only while the host's current activity is an image.
 */
export function ImageBlock(props: BlockProps): VNode {
  const { images, turnId, job, act } = props;
  const { busy, activity } = images.host;
  return (
    <figure class="made" data-status={job.status}>
      <figcaption>{`图片任务 · ${STATUS_LABELS[job.status] ?? '待恢复'}`}</figcaption>
      {job.error && <p class="hint">{notice.text(job.error)}</p>}
      {job.urls?.map((url, index) => (
        <ImageCard key={url} {...props} url={url} index={index} />
      ))}
      {!hasImageEnded(job) && (
        <>
          <Viewfinder ratio={job.payload.ratio}>{activity?.type === 'image' && <progress class="progress" />}</Viewfinder>
          <Button size="s" disabled={busy} onClick={() => act(() => images.imageEditor(turnId))}>
            恢复图片任务
          </Button>
        </>
      )}
    </figure>
  );
}

interface EditorProps {
  images: ReplyImages;
  editor: ImageEditor;
  act: Act;
  /** The user has changed the editor's content. */
  onChange(editor: ImageEditor): void;
}

/**
 * Lets the user change the prompt and the ratio before an image is generated. The confirm button
 * passes on only the turn's id, so the edits have to reach the owner of the editor through
 * onChange first.
 */
export function ImageEditorCard({ images, editor, act, onChange }: EditorProps): VNode {
  const card = useRef<HTMLDivElement>(null);
  // Changes the editor object in place and hands over that same object: change({ ratio }) keeps
  // the prompt typed so far. A receiver that compares references sees no difference, so it must
  // redraw on the call itself.
  const change = (draft: Partial<ImageDraft>) => onChange(Object.assign(editor, draft));
  // Runs once, when the card is first shown. With 'nearest' the log doesn't move if the card is
  // already fully visible.
  useLayoutEffect(() => card.current?.scrollIntoView({ block: 'nearest' }), []);
  return (
    <div ref={card} class="card editor">
      <Field label="确认图片描述">
        <textarea
          class="input"
          rows={3}
          maxLength={MAX_IMAGE_PROMPT}
          value={editor.prompt}
          readOnly={images.host.busy}
          onInput={event => change({ prompt: event.currentTarget.value })}
        />
      </Field>
      <div class="row">
        <span class="label">比例</span>
        <Select
          label="比例"
          value={editor.ratio}
          disabled={images.host.busy}
          options={editor.ratios.map(ratio => ({ value: ratio, label: ratio }))}
          onChange={ratio => change({ ratio })}
        />
        <p class="end">
          {`${editor.model} · ${editor.resolution} · 1 张 · `}
          {editor.price === undefined ? '由接口服务商计费' : '预计 '}
          {editor.price !== undefined && <b>{`¥${editor.price}`}</b>}
        </p>
        <Button kind="primary" onClick={() => act(() => images.generateImage(editor.turnId))}>
          确认生成 1 张
        </Button>
      </div>
    </div>
  );
}
