// The parts of a conversation's assistant that its attachments, pickers and images may use.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { notice } from '../../../rules/notice.ts';
import { withUserMessage } from '../../kit/request.ts';
import type { LocalProjectDocument } from '../../kit/stored.ts';
import type { AssistantConversation, AssistantTurn } from './conversation.ts';

export interface Activity {
  type: 'chat' | 'image';
  startedAt: number;
}

export interface AssistantHost {
  readonly owner: string;
  /** Empty for a conversation without a project. */
  readonly linkedProjectId: string;
  /** The key of the stored document, and the name of the lock for working on it. */
  readonly key: string;
  readonly doc: LocalProjectDocument<AssistantConversation>;
  readonly dead: boolean;
  readonly shown: boolean;
  /** Aborted when the assistant ends. Give it to listeners, so that they are removed then. */
  readonly life: AbortSignal;
  busy: boolean;
  activity: Activity | null;
  guard(): void;
  save(value: AssistantConversation): void;
  turn(id: string): AssistantTurn;
  status(text: string, failed?: boolean): void;
  /** Starts something for the user; a failure goes to the status line. */
  attempt(work: () => unknown): Promise<void>;
  /**
   * Draws everything again from the document: empties the status line, closes the image editor, and scrolls to the end or to the
   * message that is being edited.
   */
  render(): void;
  /** Draws changed state, without the other effects of `render`. */
  redraw(): void;
}

export const inUseElsewhere = (): never => {
  throw new Failure('另一窗口正在使用本项目对话');
};

/** A failure in words for the customer. */
export function failureText(error: unknown): string {
  if (error instanceof DOMException && error.name === 'TimeoutError') return '请求超时';
  return notice.text(messageOf(withUserMessage(error), '操作失败'));
}
