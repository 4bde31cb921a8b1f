// "修改提示词": the dialog in which the user changes a finished task's prompt and references and sends them as a new attempt. It
// works on copies, so the task itself and the composer don't change.
import './regenerate.css';
import { render, type VNode } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { Button } from '../../kit/design/button.tsx';
import { DialogClose } from '../../kit/design/dialog.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { isDiscarding } from '../../kit/page/restart.ts';
import {
  type AudioCards,
  createReferenceAudioCard,
  disposeReferenceAudioCard,
  updateReferenceAudioCard,
} from '../composer/audio-card.tsx';
import { autoBindSubjectReferences } from '../composer/auto-bind.ts';
import { keepsCaret, placeCaretAtEnd } from '../composer/caret.ts';
import { currentFixedPrompt, projectEditorScope, projectEditorScopeMatches, promptForRequest } from '../composer/drafts.ts';
import { insertImageRefInto, moveTagsByDrag } from '../composer/editor.ts';
import { type EditHistory, keepHistory } from '../composer/history.ts';
import { reuploadImageInList, uploadFilesToImageList } from '../composer/image-uploads.ts';
import { Picture, pictureKey } from '../composer/images.tsx';
import { handlePromptPasteEvent, keepTagsInClipboard } from '../composer/intake.ts';
import { referenceMediaVideoUrl } from '../composer/media.tsx';
import { revive } from '../composer/project-draft.ts';
import { exportPromptFromEditor, restorePromptHtmlInto } from '../composer/prompt-text.ts';
import { changeReferences } from '../composer/reference-history.ts';
import { RemoveClip } from '../composer/remove-clip.tsx';
import { type Referable, removeTags } from '../composer/tags.ts';
import { element } from '../elements.ts';
import { collectDataTransferFiles, markDragOver } from '../files/dropped.ts';
import { uid } from '../ids.ts';
import { closeModal, finishModal, isModalOpen, Modal, openModal, whenModalCloses } from '../modals.tsx';
import { setStatus } from '../status-line.ts';
import { checkAndRegenerate } from '../submit/regeneration.ts';
import { uniqueReferenceImages } from '../tasks/images.ts';
import { taskSelectionKey } from '../tasks/keys.ts';
import type { ReferenceImageItem, ReferenceMediaItem, VideoTaskRecord } from '../tasks/record.ts';
import { taskList } from '../tasks/state.ts';
import { renderAutomationAudioBindings, renderEditCapturedReferences } from './captured.ts';
import { openVideoPreview } from './player.tsx';
import { editedTask } from './state.ts';

const DIALOG = 'editPromptModal';

/** Only its buttons close the dialog, not Escape or a click beside it. */
export function EditPromptDialog(): VNode {
  // Preact draws only the frame. The lists, counts and refusal are filled later through their ids,
  // and the editor has no children here because its content is changed directly in the DOM.
  return (
    <Modal id={DIALOG} class="edit-prompt" unsaved={isChanged} aria-labelledby="editPromptTitle">
      <header class="row">
        <h2 id="editPromptTitle">修改提示词</h2>
        <DialogClose id="closeEditPromptBtn" onPress={() => closeModal(DIALOG)} />
      </header>
      <div id="editDropZone" role="group" aria-label="图片列表">
        <p class="row label">
          <span>图片列表</span>
          <span class="number" id="editImageCount">
            0 张
          </span>
          <Button kind="quiet" size="s" class="end" icon="image" id="editUploadBtn">
            上传图片
          </Button>
        </p>
        <input type="file" id="editFileInput" accept="image/*" multiple hidden />
        <div class="shelf" id="editImageList" />
      </div>
      <div role="group" aria-label="音频与视频">
        <p class="row label">
          <span>音频与视频</span>
          <span class="number" id="editMediaCount" />
        </p>
        <div class="clips" id="editReferenceMediaList" />
      </div>
      <div class="input prompt">
        <div
          id="editEditor"
          contentEditable="plaintext-only"
          tabIndex={0}
          role="textbox"
          aria-multiline="true"
          aria-label="修改提示词"
          spellcheck={false}
          data-placeholder="修改提交提示词，点击素材的引用按钮可插入引用。"
        />
      </div>
      <div class="actions">
        <p id="editRefusal" role="alert" />
        <Button kind="primary" id="sendEditedPromptBtn" title="按修改后的提示词重新生成">
          重新生成 ➤
        </Button>
      </div>
    </Modal>
  );
}

const root = () => element('editEditor');
/**
 * For changes made inside the existing lists, as by `splice` or during an upload, where
 * `editedTask.set` isn't called.
 */
const redraw = () => editedTask.changed();

const insert = (item: Referable & { status?: string }): void => {
  const editor = root();
  if (editor) insertImageRefInto(editor, item);
};

/**
 * Runs on opening a task afresh, after uploads and retries, and once more before sending, since a
 * reference may have been added or the text changed in the meantime.
 */
const bindSubjects = () =>
  autoBindSubjectReferences({ root: root(), assets: [...editedTask.editImages, ...editedTask.editMedia], silent: true });

/** Shows the text in the dialog too, because the dialog covers the status line. */
function showRefusal(text: string): void {
  // An empty text clears only the line in the dialog; the status line keeps what it shows.
  const line = element('editRefusal');
  if (line) line.textContent = text;
  if (text) setStatus(text, true);
}

/**
 * Unset until `bindEditPromptUi` has run. There is one history for the editor, shared by all tasks
 * that are opened in it.
 */
let edits: EditHistory | undefined;

/**
 * Both kinds of removal go through here, so that the history covers the lists as well as the text
 * with its tags.
 */
const changeEditReferences = (change: () => void): void =>
  changeReferences(
    {
      root: root(),
      history: edits,
      // Functions, because `editedTask.set` replaces the lists and an array taken earlier could be
      // out of date.
      read: () => ({ images: editedTask.editImages, media: editedTask.editMedia }),
      write: ({ images, media }) => editedTask.set({ editImages: images, editMedia: media }),
    },
    change,
  );

// ---- Pictures

function removeEditImage(id: string): void {
  const image = editedTask.editImages.find(item => item.id === id);
  if (!image) return;
  changeEditReferences(() => {
    // Changes the array in place. An upload that is still running holds the same array and
    // compares it with `editImages` when it ends.
    editedTask.editImages.splice(editedTask.editImages.indexOf(image), 1);
    // A tag without an id refers to a picture by name alone. With two pictures called `小明`, such a
    // tag stays when the first is removed and goes with the second. The check has to follow the
    // `splice`, or the removed picture would count.
    const isLast = !editedTask.editImages.some(({ name }) => name === image.name);
    removeTags(root(), tag => tag.type === 'image' && (tag.id ? tag.id === id : isLast && tag.name === image.name));
    redraw();
  });
}

async function retryEditImage(id: string): Promise<void> {
  // Opening another task sets a new array. If that happened during the upload, binding would work
  // on the wrong task's text, so it is skipped.
  const images = editedTask.editImages;
  await reuploadImageInList(id, images, redraw);
  if (editedTask.editImages === images) bindSubjects();
}

export function renderEditImages(): void {
  const count = element('editImageCount');
  if (count) count.textContent = `${editedTask.editImages.length} 张`;
  const list = element('editImageList');
  if (!list) return;
  // Any change to the references makes an earlier refusal out of date, for example when the upload
  // it complained about is done.
  showRefusal('');
  const pictures = editedTask.editImages.map(image => (
    <Picture key={pictureKey(image)} image={image} insert={insert} retry={retryEditImage} remove={removeEditImage} />
  ));
  render(pictures.length ? pictures : <span class="muted">暂无图片</span>, list);
}

async function addImages(files: readonly File[]): Promise<void> {
  const images = editedTask.editImages;
  await uploadFilesToImageList(files, images, redraw);
  if (editedTask.editImages === images) bindSubjects();
}

// ---- Sounds and clips

export function removeEditReferenceMedia(item: ReferenceMediaItem): void {
  changeEditReferences(() => {
    editedTask.set({ editMedia: editedTask.editMedia.filter(({ id }) => id !== item.id) });
    // Tags with an id are matched by it, others by name. The type is compared too, because a sound
    // and a clip may have the same name.
    removeTags(root(), ({ type, id, name }) => type === item.type && (id ? id === item.id : name === item.name));
  });
}

/**
 * The cards that are drawn now, by the id of their reference. `Sound` adds its card when it
 * appears and takes it out when it goes.
 */
const editReferenceAudioCards: AudioCards = new Map();

/**
 * Wraps a card that is built outside Preact. The `div` has no children of its own, so drawing
 * again leaves the appended card in place.
 */
function Sound({ item }: { item: ReferenceMediaItem }): VNode {
  const place = useRef<HTMLDivElement>(null);
  // Runs once per component, which is right only because the list uses the item's id as key:
  // another id means another component and another card. The returned function runs on removal and
  // disposes of the card.
  useLayoutEffect(() => {
    const card = createReferenceAudioCard(item, { cards: editReferenceAudioCards, insert, remove: removeEditReferenceMedia });
    editReferenceAudioCards.set(item.id, card);
    place.current?.append(card.element);
    return () => {
      editReferenceAudioCards.delete(item.id);
      disposeReferenceAudioCard(card);
    };
  }, []);
  // Comes after the effect that makes the card, and effects run in order, so the card already
  // exists on the first draw. Later it passes a changed item to the same card.
  useLayoutEffect(() => {
    const card = editReferenceAudioCards.get(item.id);
    if (card) updateReferenceAudioCard(card, item);
  }, [item]);
  return <div class="place" ref={place} />;
}

/**
 * A clip can be previewed as soon as it has an address, but inserted only when its status is `ok`.
 * `keepsCaret` on the mouse press matters because the tag is inserted into the editor, where the
 * caret should stay.
 */
function Clip({ item }: { item: ReferenceMediaItem }): VNode {
  const name = item.name || item.originalName || '参考视频';
  const address = referenceMediaVideoUrl(item);
  return (
    <div class="clip" title={item.error || name}>
      <Icon name="film" />
      <span class="name one-line">{name}</span>
      <Button kind="quiet" size="s" disabled={!address} onClick={() => openVideoPreview(address, name)}>
        预览
      </Button>
      <Button kind="quiet" size="s" disabled={item.status !== 'ok'} onMouseDown={keepsCaret} onClick={() => insert(item)}>
        引用
      </Button>
      <RemoveClip title="移除参考视频" label="移除参考视频" onPress={() => removeEditReferenceMedia(item)} />
    </div>
  );
}

export function renderEditReferenceMedia(): void {
  const { editMedia } = editedTask;
  const number = (type: ReferenceMediaItem['type']) => editMedia.filter(item => item.type === type).length;
  const count = element('editMediaCount');
  if (count) count.textContent = `${number('audio')} 段音频 · ${number('video')} 段视频`;
  const list = element('editReferenceMediaList');
  if (!list) return;
  // The keys keep the remaining cards mounted when an item is removed. Without them, a card could
  // be reused for another item.
  const items = editMedia.map(item =>
    item.type === 'audio' ? <Sound key={item.id} item={item} /> : <Clip key={item.id} item={item} />,
  );
  render(items.length ? items : <span class="muted">此任务没有参考音频或视频</span>, list);
}

/** Removes the sounds and clips, which stops them and frees their files. */
export function disposeEditReferenceMedia(): void {
  const list = element('editReferenceMediaList');
  if (list) render(null, list);
}

// ---- The dialog

interface UnsentEdit {
  /**
   * The editor's own nodes rather than its text, so tags come back with their ids and needn't be
   * recognized again.
   */
  nodes: ChildNode[];
  images: ReferenceImageItem[];
  media: ReferenceMediaItem[];
  /**
   * The content from the first opening. With it, an edit that is brought back still counts as
   * changed.
   */
  before: string;
}

/** What the user was changing when they opened another page or project, by the task's key. */
const unsentEdits = new Map<string, UnsentEdit>();
/** The dialog's content when it was opened. */
let before = '';

/**
 * Describes the dialog as one string that can be compared: the exported text and the ids of all
 * references in order, such as `["雨夜",[]]`. The status isn't part of it, so a finished upload
 * alone is no change.
 */
function content(): string {
  const editor = root();
  const references = [...editedTask.editImages, ...editedTask.editMedia].map(({ id }) => id);
  return JSON.stringify([editor && exportPromptFromEditor(editor), references]);
}

/**
 * The lists and the text remain after closing, so without the first check a closed dialog could
 * still count as changed.
 */
const isChanged = (): boolean => isModalOpen(DIALOG) && content() !== before;

/** True if the end of the page would lose a changed prompt. */
export const hasUnsentEdit = (): boolean => isChanged() || taskList.tasks.some(task => unsentEdits.has(taskSelectionKey(task)));

/**
 * An edit is kept only if something other than the user closed the dialog. When the user leaves
 * it, the changes are dropped, and a sent edit counts as unchanged.
 */
function closed(byUser: boolean): void {
  const { activeEditTask: task, editImages: images, editMedia: media } = editedTask;
  if (task && !byUser && isChanged())
    unsentEdits.set(taskSelectionKey(task), { nodes: [...(root()?.childNodes ?? [])], images, media, before });
  disposeEditReferenceMedia();
}

/**
 * Fills what older or incomplete records may lack. Tags and list keys need an id, and an item
 * without a status is taken as `ok`; otherwise it would get no row above the prompt and no working
 * button.
 */
const copyOf = <T extends { id: string; status?: 'uploading' | 'ok' | 'failed' }>(item: T): T => ({
  ...item,
  id: item.id || uid(),
  status: item.status || 'ok',
});

export function openEditPromptModal(task?: VideoTaskRecord | null): void {
  const editor = root();
  if (!task || !editor) return;
  const key = taskSelectionKey(task);
  const unsent = unsentEdits.get(key);
  // The edit now lives in the dialog again. If the dialog is closed by something else once more,
  // `closed` stores it anew.
  unsentEdits.delete(key);
  // The dialog may still show another task, whose sounds have to stop before its lists are
  // replaced.
  disposeEditReferenceMedia();
  // Set before the text is restored, because the prompt's references are resolved against these
  // lists.
  editedTask.set({
    activeEditTask: task,
    editImages: unsent?.images.map(revive) ?? (task.images ?? []).map(copyOf),
    editMedia: unsent?.media.map(revive) ?? (task.media ?? []).filter(Boolean).map(copyOf),
  });
  openModal(DIALOG);
  // A kept edit already contains its tags and rows, so the steps for a fresh prompt are left out.
  if (unsent) editor.replaceChildren(...unsent.nodes);
  else {
    // The order matters: rows are added only for references that have no tag yet, so the text and
    // its tags come first. Each row goes to the top, which gives pictures, videos, voices and then
    // the prompt.
    restorePromptHtmlInto(editor, task.prompt, editedTask.editImages, editedTask.editMedia);
    bindSubjects();
    renderAutomationAudioBindings(task.prompt, editor, editedTask.editMedia);
    renderEditCapturedReferences(editor, editedTask.editImages, editedTask.editMedia);
  }
  // Taken after the rows and tags were added, or a dialog that the user hasn't touched would count
  // as changed.
  before = unsent?.before ?? content();
  // Otherwise undo could bring the previous task's text into this one.
  edits?.forget();
  editor.focus();
  placeCaretAtEnd(editor);
}

const SUBJECT_LINE = /^\s*主体\s*(?:[:：]|$)/;

/** Shortens "小明=@小明" to "@小明" in a line of subjects, where both mean the same. */
export function canonicalizeEditSubjectReferences(prompt: string, images: readonly { name?: string }[]): string {
  // Longer names go first, so a name is tried before a shorter one that it contains. Empty names
  // are dropped, since their pattern would match a bare `=@`.
  const names = [...new Set(images.map(({ name }) => name?.trim() ?? '').filter(Boolean))].sort((a, b) => b.length - a.length);
  // Names are free text. Without escaping, the dot in `A.B` would match any character, and a
  // bracket could make the pattern invalid.
  const literal = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
  const shorten = (line: string) =>
    names.reduce(
      (text, name) =>
        text.replace(new RegExp(`${literal(name)}\\s*=\\s*@${literal(name)}(?=$|[，,、；;|])`, 'g'), () => `@${name}`),
      line,
    );
  return prompt
    .split('\n')
    .map(line => (SUBJECT_LINE.test(line) ? shorten(line) : line))
    .join('\n');
}

export async function sendEditedPromptAsReroll(): Promise<void> {
  const task = editedTask.activeEditTask;
  const editor = root();
  if (!task || !editor) return;
  // An unfinished upload stops everything before the text is touched, so the user can simply send
  // again later.
  if ([...editedTask.editImages, ...editedTask.editMedia].some(({ status }) => status === 'uploading')) {
    showRefusal('素材上传中，请等待上传完成后再发送');
    return;
  }
  bindSubjects();
  // Copied once more, so that what the user changes in the dialog during the request doesn't reach
  // the new task.
  const images = editedTask.editImages.map(image => ({ ...image }));
  const media = editedTask.editMedia.map(item => ({ ...item }));
  const captured = { images: uniqueReferenceImages(images), videos: media.filter(({ type }) => type === 'video') };
  const prompt = canonicalizeEditSubjectReferences(exportPromptFromEditor(editor, captured), images);
  // The fixed prompt is joined only into `requestPrompt`. `prompt` stays what the user wrote, so
  // the next edit of the new task doesn't start with it.
  const fixedPrompt = currentFixedPrompt();
  const requestPrompt = promptForRequest(prompt, fixedPrompt);
  // The `automationReferences` of a batch's task would remove every picture that the user has added here.
  const accepted = await checkAndRegenerate(task, {
    prompt,
    images,
    media,
    fixedPrompt,
    requestPrompt,
    automationReferences: null,
  });
  // The user may have opened another page by now.
  if (accepted) unsentEdits.delete(taskSelectionKey(task));
  // `undefined` ends the attempt without a message from here, while `false` below is a refusal. If
  // another task is in the dialog by now, it must neither show this refusal nor be closed.
  if (accepted === undefined || editedTask.activeEditTask !== task) return;
  if (!accepted) return showRefusal('请等待当前任务结束后再重新生成');
  // The edit is sent, so it doesn't have to be kept.
  before = content();
  // Closes without a question to the user.
  finishModal(DIALOG);
}

/**
 * Has to run after `EditPromptDialog` is drawn, because it does nothing if the elements are
 * missing. Until then the lists aren't drawn on changes, and closing doesn't keep an edit.
 */
export function bindEditPromptUi(): void {
  const editor = root();
  const zone = element('editDropZone');
  const picker = element('editFileInput');
  if (!editor || !zone || !picker) return;
  whenModalCloses(DIALOG, closed);
  // The page isn't closed, and the user isn't signed out, without a question.
  window.addEventListener('beforeunload', event => {
    // Cancelling this event makes the browser ask before it leaves the page. Kept edits count too,
    // as long as their tasks are in the list.
    if (hasUnsentEdit() && !isDiscarding()) event.preventDefault();
  });
  // Both lists are drawn again whenever `editedTask` reports a change, so the functions above
  // never call them directly.
  for (const draw of [renderEditImages, renderEditReferenceMedia]) editedTask.onChange(draw);
  edits = keepHistory(editor);
  keepTagsInClipboard(editor);
  moveTagsByDrag(editor);
  editor.addEventListener('paste', event => handlePromptPasteEvent(event, editor, 'edit'));

  element('editUploadBtn')?.addEventListener('click', () => picker.click());
  picker.addEventListener('change', () => {
    // The files are copied first, because clearing the value empties the picker's list. It is
    // cleared so that choosing the same file again fires `change`.
    const files = [...(picker.files ?? [])];
    picker.value = '';
    void addImages(files);
  });
  markDragOver(zone);
  zone.addEventListener('drop', async event => {
    // Without this, the browser would open the dropped file in place of the page.
    event.preventDefault();
    zone.classList.remove('over');
    // Reading dropped files takes time. The project and task are noted first and compared
    // afterwards, so the pictures can't land in another task that was opened meanwhile.
    const scope = projectEditorScope();
    const task = editedTask.activeEditTask;
    // Called before anything is awaited, because the dropped data can be read only while the event
    // is being handled.
    const files = event.dataTransfer ? await collectDataTransferFiles(event.dataTransfer) : [];
    if (projectEditorScopeMatches(scope) && editedTask.activeEditTask === task) await addImages(files);
  });
  element('sendEditedPromptBtn')?.addEventListener('click', () => void sendEditedPromptAsReroll());
}
