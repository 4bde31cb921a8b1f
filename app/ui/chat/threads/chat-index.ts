// An account's conversations (threads) and the tasks that group them, as one page sees them. Several windows change the same
// record, so it is read again for every listing and immediately before every save.
import { storedKeys } from '../../../rules/stored-keys.ts';
import { LocalProjectDocument } from '../../kit/stored.ts';
import type { AssistantConversation } from '../assistant/conversation.ts';

export const NEW_THREAD = '新对话';

export interface ChatThreadEntry {
  id: string;
  title?: string;
  projectId: string;
  taskId: string;
  /** "chat"; absent in the entries of older versions. */
  documentKind?: string;
  updatedAt: number;
  archivedAt?: number | null;
}

export interface ChatTaskEntry {
  id: string;
  name: string;
  projectId: string;
  createdAt: number;
  collapsed?: boolean;
}

interface IndexValue {
  /** The most recently changed first. */
  threads?: ChatThreadEntry[];
  tasks?: ChatTaskEntry[];
}

/** True for a thread from an older version, which had one conversation for a whole project. */
export const hasSharedDocument = (entry: ChatThreadEntry): boolean => Boolean(entry.projectId) && entry.documentKind !== 'chat';

export const threadDocumentKey = (owner: string, entry: ChatThreadEntry): string =>
  hasSharedDocument(entry) ? storedKeys.workflowAssistant(owner, entry.projectId) : storedKeys.chat(owner, entry.id);

/** All threads of a task see the same files. */
export const fileScope = (entry: ChatThreadEntry): string => (entry.taskId ? `task:${entry.taskId}` : `thread:${entry.id}`);

export class ChatIndex {
  private readonly doc: LocalProjectDocument<IndexValue>;

  constructor(
    readonly owner: string,
    /** Empty for the view of conversations that belong to no project. */
    readonly projectScope: string,
    private readonly isInternalProject: (id: string) => boolean,
    private readonly onChange: () => void,
  ) {
    this.doc = new LocalProjectDocument(storedKeys.chatIndex(owner));
  }

  hasLinkedProject(entry: ChatThreadEntry): boolean {
    return Boolean(entry.projectId) && !this.isInternalProject(entry.projectId);
  }

  isInView(entry: ChatThreadEntry): boolean {
    return this.projectScope ? entry.projectId === this.projectScope : !this.hasLinkedProject(entry);
  }

  allThreads(): ChatThreadEntry[] {
    return this.doc.reload().threads ?? [];
  }

  threads(): ChatThreadEntry[] {
    return this.allThreads().filter(entry => this.isInView(entry));
  }

  thread(id: string): ChatThreadEntry | undefined {
    return this.threads().find(entry => entry.id === id);
  }

  /** The thread as it is now, unless it is gone or has another project or document than `before`. */
  unchanged(before: ChatThreadEntry): ChatThreadEntry | undefined {
    const entry = this.thread(before.id);
    return entry?.projectId === before.projectId && this.keyOf(entry) === this.keyOf(before) ? entry : undefined;
  }

  projectTasks(): ChatTaskEntry[] {
    return (this.doc.reload().tasks ?? []).filter(task => (task.projectId || '') === this.projectScope);
  }

  taskOf(entry: ChatThreadEntry): ChatTaskEntry | undefined {
    return this.projectTasks().find(task => task.id === entry.taskId);
  }

  keyOf(entry: ChatThreadEntry): string {
    return threadDocumentKey(this.owner, entry);
  }

  conversation(entry: ChatThreadEntry): AssistantConversation {
    return new LocalProjectDocument<AssistantConversation>(this.keyOf(entry)).value;
  }

  /** Saves the entry and moves it to the top of the list. */
  update(entry: ChatThreadEntry): void {
    const touched = { ...entry, updatedAt: Date.now() };
    this.change(({ threads }) => ({ threads: [touched, ...threads.filter(({ id }) => id !== entry.id)] }));
  }

  remove(id: string): void {
    this.change(({ threads }) => ({ threads: threads.filter(entry => entry.id !== id) }));
  }

  addTask(name: string): string {
    const task = { id: crypto.randomUUID(), name, projectId: this.projectScope, createdAt: Date.now() };
    this.change(({ tasks }) => ({ tasks: [...tasks, task] }));
    return task.id;
  }

  changeTask(id: string, fields: Partial<ChatTaskEntry>): void {
    this.change(({ tasks }) => ({ tasks: tasks.map(task => (task.id === id ? { ...task, ...fields } : task)) }));
  }

  private change(changed: (value: Required<IndexValue>) => IndexValue): void {
    const stored = this.doc.reload();
    const value = { ...stored, threads: stored.threads ?? [], tasks: stored.tasks ?? [] };
    this.doc.save({ ...value, ...changed(value) });
    this.onChange();
  }
}
