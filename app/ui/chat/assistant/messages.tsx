// A question and its reply.
import type { VNode } from 'preact';
import { useMemo, useState } from 'preact/hooks';
import { Button } from '../../kit/design/button.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { SentFiles } from '../files/chips.tsx';
import { ImageBlock, ImageEditorCard } from '../images/views.tsx';
import type { WorkflowAssistant } from './assistant.ts';
import { isComposing, KEYS_HINT, sendOnEnter } from './composer.tsx';
import { type AssistantTurn, duration, MAX_MESSAGE } from './conversation.ts';
import { formatChatText } from './format.ts';

/**
 * The part of a turn that the user's side shows. It is kept this small because the log also draws
 * a pending request, which is no turn yet and has just an id, a question and attachments.
 */
type Question = Pick<AssistantTurn, 'id' | 'question' | 'episode' | 'attachments' | 'stopped'>;

/**
 * `Turn` is a `Question` for the user's side and a full `AssistantTurn` for the reply.
 */
interface MessageProps<Turn> {
  assistant: WorkflowAssistant;
  turn: Turn;
  /** The message is added to a log that the user is already looking at. */
  isNew: boolean;
}

/**
 * A stopped message can't be edited or sent again while work is running or another request is
 * still pending.
 */
const isLocked = (assistant: WorkflowAssistant) => assistant.working || Boolean(assistant.doc.value.pending);

/**
 * The edit is stored in the document as `retry`, so it is still there when the log is drawn again.
 */
function isBeingEdited({ doc }: WorkflowAssistant, id: string): boolean {
  const { retry, pending } = doc.value;
  // Once the edit has been sent, `retryOf` of the pending request names the turn, and the editor
  // gives way to the plain text even though `retry` may still be set. With `retry.turnId` 'a', the
  // result is true without a pending request and false while `pending.retryOf` is 'a'.
  return retry?.turnId === id && pending?.retryOf !== id;
}

/**
 * The editor in place of a stopped message. It holds no text of its own: each input goes to the
 * assistant under the name 'edit' and is read back from there, so drawing it again loses nothing.
 */
function EditField({ assistant, turn }: Omit<MessageProps<Question>, 'isNew'>): VNode {
  const disabled = isLocked(assistant);
  const fileIds = assistant.doc.value.retry?.fileIds ?? [];
  // Names the files that go along with the edit, in the order of the turn's attachments. Without
  // `fileIds` the list is empty and its line is left out.
  const names = turn.attachments?.filter(({ id }) => fileIds.includes(id)).map(({ name }) => name) ?? [];
  // `retry` sends this edit instead of the draft in the composer, which stays as it is.
  const send = () => assistant.send({ retry: true });
  const cancel = () => assistant.act(() => assistant.turns.cancelEdit());
  const onKeyDown = (event: KeyboardEvent) => {
    // Enter is dealt with first. The rest of the handler is for Escape alone, and ignores it while
    // an input method is composing.
    sendOnEnter(event, send);
    if (event.key !== 'Escape' || isComposing(event)) return;
    // Listeners on the document, such as the one that closes the memory menu, must not see this
    // Escape: it is meant for the editor.
    event.stopPropagation();
    // Otherwise the same key would also close the question that `cancel` may ask.
    event.preventDefault();
    void cancel();
  };
  return (
    <div class="edit">
      <textarea
        class="input"
        rows={3}
        maxLength={MAX_MESSAGE}
        aria-label="编辑原消息"
        disabled={disabled}
        value={assistant.typed('edit')}
        onInput={event => assistant.type('edit', event.currentTarget.value)}
        onKeyDown={onKeyDown}
      />
      {names.length > 0 && <p class="hint">{names.join('、')}</p>}
      <div class="row">
        <span class="hint">{KEYS_HINT}</span>
        <Button class="end" disabled={disabled} onClick={cancel}>
          取消
        </Button>
        <Button kind="primary" disabled={disabled} onClick={send}>
          发送
        </Button>
      </div>
    </div>
  );
}

/**
 * Draws both sent and pending questions. Just a turn marked `stopped` gets the edit button or the
 * editor. The `data-turn` attribute is what the panel uses to find the message when it moves the
 * focus.
 */
export function UserMessage({ assistant, turn, isNew }: MessageProps<Question>): VNode {
  // The state keeps the value of the first drawing. `isNew` turns true for the whole log from its
  // second drawing on, so without this the messages that were there from the start would be marked
  // as arriving later.
  const [arrives] = useState(isNew);
  const editing = turn.stopped && isBeingEdited(assistant, turn.id);
  return (
    <article class="mine" data-turn={turn.id} data-arrives={arrives || undefined} data-editing={editing || undefined}>
      <span class="hint">{turn.episode ? `你 · ${turn.episode}` : '你'}</span>
      {editing ? <EditField assistant={assistant} turn={turn} /> : <p>{turn.question}</p>}
      {!editing && turn.attachments?.length ? (
        <SentFiles attachments={turn.attachments} onPreview={id => assistant.attempt(() => assistant.filesDialog.preview(id))} />
      ) : null}
      {turn.stopped && !editing && (
        <footer>
          <Button
            kind="quiet"
            size="s"
            aria-label="编辑已停止的消息"
            disabled={isLocked(assistant)}
            onClick={() => assistant.act(() => assistant.turns.editStopped(turn.id))}
          >
            编辑
          </Button>
        </footer>
      )}
    </article>
  );
}

function Answer({ text }: { text: string }): VNode {
  // Formats again when the text changes, not each time the message is drawn.
  const markup = useMemo(() => formatChatText(text), [text]);
  // biome-ignore lint/security/noDangerouslySetInnerHtml: the formatter escapes every character of the reply first
  return <div class="answer" dangerouslySetInnerHTML={{ __html: markup }} />;
}

/**
 * Stands where the answer would be. The button is left out while the message is being edited,
 * because the editor has its own button for sending.
 */
function Stopped({ assistant, id }: { assistant: WorkflowAssistant; id: string }): VNode {
  // The same call as the edit button of the message, but the question is sent at once. If a
  // changed edit of another message is open, the user may be asked first whether to drop it.
  const rethink = () => assistant.act(() => assistant.turns.editStopped(id, { send: true }));
  return (
    <p class="row stopped">
      <Icon name="square" />
      已停止回复
      {!isBeingEdited(assistant, id) && (
        <Button kind="quiet" size="s" disabled={isLocked(assistant)} onClick={rethink}>
          重新思考
        </Button>
      )}
    </p>
  );
}

/**
 * Takes one of three forms: a stopped turn has a note and no footer, a turn with a finished
 * picture folds its answer away as the description, and any other shows the answer openly. The
 * image job and the image editor follow below, if there are any.
 */
export function Reply({ assistant, turn, isNew }: MessageProps<AssistantTurn>): VNode {
  const [arrives] = useState(isNew);
  const { act, busy, images } = assistant;
  const { id, image, stopped, durationMs } = turn;
  // A job that is still processing or has failed doesn't count, so the answer stays in full view
  // above it.
  const pictured = image?.status === 'completed';
  // The offer stays after a failed job and ends with a completed one. A turn in another mode than
  // 'image' without an `imagePrompt` gets none.
  const offersImage = !pictured && (Boolean(turn.imagePrompt) || turn.mode === 'image');
  return (
    <article class={pictured ? 'reply pictured' : 'reply'} data-arrives={arrives || undefined}>
      <header>
        {!stopped && durationMs !== undefined && <span class="hint took">{`已完成 · 用时 ${duration(durationMs)}`}</span>}
        <span class="hint">
          <b>Rezove DA</b>
          {turn.model && ` · ${assistant.models.label(turn.model)}`}
        </span>
      </header>
      {stopped && <Stopped assistant={assistant} id={id} />}
      {pictured && (
        <details class="fold">
          <summary>
            <Icon name="chevron-right" class="small" />
            查看图片描述
          </summary>
          <Answer text={turn.answer} />
        </details>
      )}
      {!stopped && !pictured && <Answer text={turn.answer} />}
      {!stopped && (
        <footer>
          <Button kind="quiet" size="s" disabled={busy} onClick={() => act(() => assistant.copy(id))}>
            {pictured ? '复制描述' : '复制'}
          </Button>
          {offersImage && (
            <Button kind="quiet" size="s" disabled={busy} onClick={() => act(() => images.imageEditor(id))}>
              生成图片
            </Button>
          )}
          {assistant.linkedProjectId && (
            <Button kind="quiet" size="s" onClick={() => act(() => assistant.extractScript(id))}>
              提取为剧本
            </Button>
          )}
        </footer>
      )}
      {image && <ImageBlock images={images} turnId={id} job={image} act={act} />}
      {images.editor?.turnId === id && (
        <ImageEditorCard images={images} editor={images.editor} act={act} onChange={editor => assistant.keepImageDraft(editor)} />
      )}
    </article>
  );
}
