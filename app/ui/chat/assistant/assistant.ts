// One conversation: its stored document, its running work, and its files, images and model. A reply continues while the user
// looks at another conversation.
import { Failure } from '../../../rules/failure.ts';
import { notice } from '../../../rules/notice.ts';
import { sendScript } from '../../kit/assets/project-exchange.tsx';
import { copyText } from '../../kit/copy.ts';
import { offerDownload } from '../../kit/media/save-file.ts';
import { LocalProjectDocument, stored } from '../../kit/stored.ts';
import { assistantContext, type BoundedContext, type ProjectMaterial } from '../context/bounds.ts';
import { ChatFiles } from '../files/chat-files.ts';
import { FilesDialog } from '../files/dialog.tsx';
import type { ChatFileStore } from '../files/store.ts';
import { type ImageEditor, ReplyImages } from '../images/reply-images.ts';
import type { ChatImageStore } from '../images/store.ts';
import { ChatModelPicker } from '../pickers/model-picker.ts';
import { type AssistantConversation, type AssistantTurn, restoreArchived, convertOldEdit } from './conversation.ts';
import { type Activity, failureText } from './host.ts';
import { type FocusTarget, type TurnHost, type TurnServices, Turns } from './turns.ts';

/** With more turns than this, saving the conversation at every keystroke would make typing slow. */
const LONG_CONVERSATION = 40;
const TYPING_PAUSE_MS = 400;

export interface AssistantOptions extends TurnServices {
  owner: string;
  key: string;
  linkedProjectId: string;
  projectName: string;
  files: { store: ChatFileStore; scope(): string };
  images: ChatImageStore;
  /** Throws when the user may no longer work in this conversation. */
  guard(): void;
  context(): Promise<ProjectMaterial>;
  modelProjectId(): string;
  onSave(value: AssistantConversation): void;
  draw(): void;
}

/** "edit" is the text of the stopped message that is being edited. */
type TypedField = 'draft' | 'memory' | 'edit';

export class WorkflowAssistant implements TurnHost {
  readonly owner: string;
  readonly key: string;
  readonly linkedProjectId: string;
  readonly doc: LocalProjectDocument<AssistantConversation>;
  readonly life: AbortSignal;
  readonly turns: Turns;
  readonly models: ChatModelPicker;
  readonly attachments: ChatFiles;
  readonly filesDialog: FilesDialog;
  readonly images: ReplyImages;
  busy = false;
  shown = false;
  activity: Activity | null = null;
  focus: FocusTarget | null = null;
  message = { text: '', failed: false };
  contextRange = '';
  /** Grows when `render` draws an open conversation. The log then sets its scroll position again. */
  drawings = 0;
  /** Typed text that isn't saved yet. The fields show it, so it isn't lost when saving fails. */
  private unsaved: Partial<Record<TypedField, string>> & Pick<AssistantConversation, 'imageDrafts'> = {};
  private typingTimer: ReturnType<typeof setTimeout> | undefined;
  private readonly ended = new AbortController();

  constructor(private readonly options: AssistantOptions) {
    this.owner = options.owner;
    this.key = options.key;
    this.linkedProjectId = options.linkedProjectId;
    this.life = this.ended.signal;
    this.doc = new LocalProjectDocument(this.key);
    this.turns = new Turns(this, options);
    this.models = new ChatModelPicker(this, options.modelProjectId);
    this.attachments = new ChatFiles(this, options.files.store, options.files.scope);
    this.filesDialog = new FilesDialog(this.attachments);
    this.images = new ReplyImages(this, options.images, options.keepPaid);
    const stopListening = stored(this.key).onChange(() => {
      if (this.busy) return;
      this.doc.reload();
      this.render();
    });
    this.life.addEventListener('abort', stopListening);
    for (const leaving of ['pagehide', 'focusout']) window.addEventListener(leaving, this.endTyping, { signal: this.life });
  }

  get dead(): boolean {
    return this.life.aborted;
  }

  /** True while the assistant replies, makes an image, switches the model, or reads or transcribes a file. */
  get working(): boolean {
    return this.busy || this.attachments.working;
  }

  guard(): void {
    if (this.dead) throw new Failure('登录会话已结束');
    this.options.guard();
  }

  save(value: AssistantConversation): void {
    this.guard();
    this.doc.save(value);
    this.options.onSave(value);
  }

  turn(id: string): AssistantTurn {
    const turn = this.doc.value.history?.find(turn => turn.id === id);
    if (!turn) throw new Failure('这条对话已变化，请重新打开');
    return turn;
  }

  async context(): Promise<BoundedContext> {
    const material = await this.options.context();
    const { history, memory } = this.doc.value;
    return assistantContext({ ...material, history, memory });
  }

  open(): void {
    this.guard();
    this.doc.reload();
    this.shown = true;
    this.focus = 'composer';
    void this.models.load(true);
    void this.images.keepAll();
    this.images.followUnfinished();
    this.render();
  }

  close(): void {
    this.shown = false;
    this.models.isOpen = false;
    this.filesDialog.close();
    this.options.draw();
  }

  dispose(): void {
    this.endTyping();
    this.ended.abort();
    this.close();
  }

  render(): void {
    this.message = { text: '', failed: false };
    this.contextRange = '';
    this.images.editor = null;
    if (!this.shown) return;
    this.drawings++;
    void this.attempt(() => {
      const present = convertOldEdit(this.doc.value);
      if (present !== this.doc.value) this.save(present);
      return Promise.all([this.attachments.refresh(), this.models.load()]);
    });
    this.redraw();
  }

  redraw(): void {
    if (this.shown) this.options.draw();
  }

  status(text: string, failed = false): void {
    this.message = { text: text && notice.text(text), failed };
    this.redraw();
  }

  async attempt(work: () => unknown): Promise<void> {
    try {
      await work();
    } catch (error) {
      this.status(failureText(error), true);
    }
  }

  /** Runs the action of a control in the panel. Does nothing while the assistant is busy. */
  readonly act = (work: () => unknown): Promise<void> =>
    this.attempt(() => {
      if (this.busy) return;
      this.guard();
      this.endTyping();
      return work();
    });

  typed(field: TypedField): string {
    const { value } = this.doc;
    return this.unsaved[field] ?? (field === 'edit' ? value.retry?.question : value[field]) ?? '';
  }

  type(field: TypedField, text: string): void {
    this.keep({ [field]: text });
  }

  /** Keeps what an image editor contains, because drawing the conversation closes the editor. */
  keepImageDraft({ turnId, prompt, ratio }: ImageEditor): void {
    const drafts = this.unsaved.imageDrafts ?? this.doc.value.imageDrafts;
    this.keep({ imageDrafts: { ...drafts, [turnId]: { prompt, ratio } } });
  }

  /** Saves at every keystroke or, in a long conversation, at every pause. Draws nothing: the field shows the text already. */
  private keep(typed: typeof this.unsaved): void {
    if (this.busy) return;
    Object.assign(this.unsaved, typed);
    clearTimeout(this.typingTimer);
    this.typingTimer = setTimeout(this.endTyping, TYPING_PAUSE_MS);
    if ((this.doc.value.history?.length ?? 0) <= LONG_CONVERSATION) this.endTyping();
  }

  private readonly endTyping = (): void => {
    if (this.typingTimer === undefined) return;
    clearTimeout(this.typingTimer);
    this.typingTimer = undefined;
    void this.attempt(() => this.saveTyped());
  };

  saveTyped(): void {
    if (!Object.keys(this.unsaved).length) return;
    const { edit, ...fields } = this.unsaved;
    const { value } = this.doc;
    const retry = value.retry && edit !== undefined ? { retry: { ...value.retry, question: edit } } : {};
    this.save({ ...value, ...fields, ...retry });
    this.unsaved = {};
  }

  /** Saves the typed text first, so that the message is sent as the screen shows it. */
  send({ retry = false } = {}): Promise<void> {
    return this.act(() => {
      this.saveTyped();
      return this.turns.send({ retry });
    });
  }

  useStarter(draft: string): void {
    this.unsaved.draft = draft;
    this.saveTyped();
    this.focus = 'composer';
    this.render();
  }

  async showContextRange(): Promise<void> {
    const { episode, script, history, limits } = await this.context();
    const cutOff = limits.length ? ` · 已截取：${limits.join('、')}` : '';
    this.contextRange = `当前制作：${episode || '原有制作'} · 剧本 ${script.length} 字 · 带入 ${history.length} 轮对话${cutOff}`;
    this.redraw();
  }

  async copy(id: string): Promise<void> {
    await copyText(this.turn(id).answer);
    this.status('已复制回复');
  }

  restore(index: number): void {
    this.save(restoreArchived(this.doc.value, index));
    this.render();
  }

  export(): void {
    const file = new Blob([JSON.stringify(this.doc.value, null, 2)], { type: 'application/json' });
    offerDownload(file, `${this.options.projectName}-AI对话.json`);
  }

  extractScript(id: string): void {
    const { owner, linkedProjectId: projectId } = this;
    sendScript({ owner, projectId, text: this.turn(id).answer, name: '对话提取剧本', sourceId: id });
  }
}
