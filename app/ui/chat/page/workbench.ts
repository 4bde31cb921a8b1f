// The page of a signed-in user: which thread is open, and one assistant for each thread that has been opened.
import { Failure } from '../../../rules/failure.ts';
import { sessionKeys } from '../../../rules/stored-keys.ts';
import { cut } from '../../../rules/text.ts';
import { library } from '../../kit/assets/project-exchange.tsx';
import type { LocalProject } from '../../kit/contracts/projects.ts';
import { type Stored, stored } from '../../kit/stored.ts';
import { WorkflowAssistant } from '../assistant/assistant.ts';
import { prepareMaterial, prepareWorkspaceProject, projectMaterial, workspaceProjectId } from '../context/project.ts';
import { createInputBuilder } from '../context/turn-input.ts';
import { ChatFileStore } from '../files/store.ts';
import { ChatImageStore } from '../images/store.ts';
import { ChatIndex, type ChatThreadEntry, fileScope, NEW_THREAD } from '../threads/chat-index.ts';
import { forgetPaidRequest, keepPaidRequest } from '../threads/paid-requests.ts';

const TITLE_LENGTH = 36;

export interface ChatScreen {
  /** Draws the history and the top bar. */
  drawPage(): void;
  drawPanel(): void;
  status(text: string): void;
  fail(error: unknown): void;
  /** Removes the message about an earlier action that failed. */
  forgetFailure(): void;
}

interface Instance {
  /** The thread's entry at the time when the assistant was made. */
  entry: ChatThreadEntry;
  assistant: WorkflowAssistant;
}

export class ChatWorkbench {
  readonly index: ChatIndex;
  readonly fileStore: ChatFileStore;
  readonly imageStore: ChatImageStore;
  /** The id of the open thread. */
  active = '';
  archiveView = false;
  dead = false;
  /** Goes up whenever a call of `open` that is still running must drop its result. */
  private opening = 0;
  private readonly instances = new Map<string, Instance>();
  private readonly remembered: Stored;
  private readonly buildInput: ReturnType<typeof createInputBuilder>;

  constructor(
    readonly owner: string,
    projectScope: string,
    readonly projects: LocalProject[],
    readonly screen: ChatScreen,
  ) {
    const isInternal = (id: string) => library().isInternalProject({ id, name: '' });
    this.index = new ChatIndex(owner, projectScope, isInternal, screen.drawPage);
    this.fileStore = new ChatFileStore(owner);
    this.imageStore = new ChatImageStore(owner);
    this.remembered = stored(sessionKeys.activeChat(owner, projectScope), { session: true });
    this.buildInput = createInputBuilder(this.index, this.fileStore, this.guard);
  }

  readonly guard = (): void => {
    if (this.dead) throw new Failure('登录会话已结束，请返回首页登录');
  };

  /** Starts something for the user; a failure goes to the page's status line. */
  readonly attempt = async (work: () => unknown): Promise<void> => {
    this.screen.forgetFailure();
    try {
      await work();
    } catch (error) {
      this.screen.fail(error);
    }
  };

  assistantOf(id: string): WorkflowAssistant | undefined {
    return this.instances.get(id)?.assistant;
  }

  projectOf(entry: ChatThreadEntry): LocalProject | undefined {
    return this.projects.find(({ id }) => id === entry.projectId);
  }

  showArchive(archived: boolean): void {
    this.archiveView = archived;
    this.screen.drawPage();
  }

  /** Opens the thread that was last open in this window, else the most recent one, else a new one. */
  followRoute(): Promise<void> {
    const threads = this.index.threads();
    const entry = threads.find(({ id }) => id === this.remembered.get()) ?? threads.find(({ archivedAt }) => !archivedAt);
    if (!entry) return this.newThread(this.index.projectScope);
    this.archiveView = Boolean(entry.archivedAt);
    return this.open(entry.id);
  }

  /** With `projectId` the thread is named after that project until it has a question. */
  async newThread(projectId = '', taskId = ''): Promise<void> {
    this.guard();
    this.archiveView = false;
    if (taskId) this.index.changeTask(taskId, { collapsed: false });
    const id = crypto.randomUUID();
    const title = this.projects.find(project => project.id === projectId)?.name ?? NEW_THREAD;
    this.index.update({ id, title, projectId: this.index.projectScope || projectId, taskId, documentKind: 'chat', updatedAt: 0 });
    await this.open(id);
  }

  async open(id: string): Promise<void> {
    this.guard();
    const entry = this.index.thread(id);
    if (!entry) return;
    const opening = ++this.opening;
    const isLatest = () => opening === this.opening && !this.dead;
    this.assistantOf(this.active)?.close();
    this.active = id;
    this.screen.status('正在读取对话…');
    try {
      const project = this.projectOf(entry);
      if (!project && this.index.hasLinkedProject(entry)) throw new Failure('关联项目已删除或无权访问，可从左侧开始新对话');
      // Read the project now, so that the user hears of a failure before they ask the first question.
      if (project) await prepareMaterial(this.owner, project.id);
      if (!isLatest() || !this.index.unchanged(entry)) return;
      const instance = this.instances.get(id) ?? { entry, assistant: this.makeAssistant(entry, project) };
      this.instances.set(id, instance);
      instance.assistant.open();
      this.screen.status('');
      this.remembered.set(id);
    } catch (error) {
      if (isLatest()) this.screen.fail(error);
    }
  }

  /** Opens the first thread or, with `archived`, the first archived one. Starts a new thread if there is none. */
  openFirst(archived = this.archiveView): Promise<void> {
    const first = this.index.threads().find(({ archivedAt }) => Boolean(archivedAt) === archived);
    return first ? this.open(first.id) : this.newThread();
  }

  /** Ends the thread's assistant. If the thread was open, no thread is open afterwards. */
  disposeInstance(id: string): void {
    this.assistantOf(id)?.dispose();
    this.instances.delete(id);
    if (id !== this.active) return;
    this.opening++;
    this.active = '';
    this.remembered.remove();
    this.screen.drawPage();
  }

  /** Called when another window has changed the index. */
  async followIndex(): Promise<void> {
    if (this.dead) return;
    const { active } = this;
    for (const { entry } of [...this.instances.values()]) if (!this.index.unchanged(entry)) this.disposeInstance(entry.id);
    if (active && !this.index.thread(active)) this.disposeInstance(active);
    if (active !== this.active) return this.index.thread(active) ? this.open(active) : this.openFirst();
    this.screen.drawPage();
    this.screen.drawPanel();
  }

  prepareRestart(discardUnsaved: boolean): true {
    this.guard();
    const assistants = [...this.instances.values()].map(({ assistant }) => assistant);
    if (assistants.some(assistant => assistant.working)) throw new Failure('对话仍在回复、上传或保存，请完成后再更新。');
    if (!discardUnsaved) for (const assistant of assistants) assistant.saveTyped();
    return true;
  }

  end(): void {
    // End the assistants before `dead` is set, because each of them still saves what the user was typing.
    for (const { assistant } of this.instances.values()) assistant.dispose();
    this.dead = true;
    this.fileStore.close();
    this.imageStore.close();
  }

  private makeAssistant(entry: ChatThreadEntry, project: LocalProject | undefined): WorkflowAssistant {
    const { owner, index } = this;
    const current = () => index.thread(entry.id) ?? entry;
    return new WorkflowAssistant({
      owner,
      key: index.keyOf(entry),
      linkedProjectId: project?.id ?? '',
      projectName: project?.name ?? 'AI 对话',
      files: { store: this.fileStore, scope: () => fileScope(current()) },
      images: this.imageStore,
      draw: this.screen.drawPanel,
      guard: () => {
        this.guard();
        if (!index.unchanged(entry)) throw new Failure('这段对话已删除或关联已变化，请重新打开');
      },
      context: async () => (project ? projectMaterial(owner, project) : {}),
      buildInput: order => this.buildInput(entry.id, order),
      prepare: async signal => project?.id ?? prepareWorkspaceProject(owner, this.guard, signal),
      keepPaid: request => keepPaidRequest(owner, current(), request, index.conversation(entry).history),
      forgetPaid: () => forgetPaidRequest(owner, entry.id),
      modelProjectId: () => project?.id || workspaceProjectId(owner) || this.projects[0]?.id || '',
      onSave: ({ history, pending }) => {
        const now = index.thread(entry.id);
        const question = history?.[0]?.question ?? pending?.question ?? '';
        if (now) index.update({ ...now, title: cut(question, TITLE_LENGTH) || now.title });
      },
    });
  }
}
