// Sends messages to the assistant and saves the answers. Each request gets an id and is stored before it is sent. Later attempts
// use the same id. A request ends when the cloud answers or finally refuses it, or when the user stops it.
import { deadline } from '../../../rules/deadline.ts';
import { Failure } from '../../../rules/failure.ts';
import { objectOf, stringOf } from '../../../rules/records.ts';
import { isFilled } from '../../../rules/text.ts';
import { type Answer, endsRequest, plainStudioRequest, STORYBOARD_PATH } from '../../kit/durable-request.ts';
import { mayDiscard } from '../../kit/design/dialog.tsx';
import { withLockIfFree } from '../../kit/locks.ts';
import type { BoundedContext } from '../context/bounds.ts';
import { type BuiltInput, MissingFiles, type TurnOrder } from '../context/turn-input.ts';
import type { ChatFiles } from '../files/chat-files.ts';
import type { ChatModelPicker } from '../pickers/model-picker.ts';
import type { PaidRequest } from '../threads/paid-requests.ts';
import { type AssistantConversation, type AssistantPendingRequest, completeTurn, turnOf } from './conversation.ts';
import { type AssistantHost, inUseElsewhere } from './host.ts';

const FILES_ONLY = '请阅读我附上的文件，概括内容并说明可以如何继续。';
const STOPPED = '已停止，可编辑原消息或重新思考';
const UNFINISHED = '请求未完成，请恢复原任务';
const PARAMETERS_REFUSED = '模型未接受本次请求参数。消息已保留，可恢复默认思考强度，或选择支持附件的模型后重新发送。';

/** The functions of the page that the turns of a conversation use. */
export interface TurnServices {
  buildInput(order: TurnOrder): Promise<BuiltInput>;
  /** Runs before every request. Returns the id of the project for which the request is sent. */
  prepare(signal: AbortSignal): Promise<string>;
  keepPaid(request: PaidRequest): Promise<void>;
  forgetPaid(): Promise<void>;
}

/** What gets the focus at the next drawing: the composer, the open edit, or the edit button of a turn. */
export type FocusTarget = 'composer' | 'edit' | { turnId: string };

export interface TurnHost extends AssistantHost {
  readonly attachments: Pick<ChatFiles, 'importing' | 'working'>;
  readonly models: Pick<ChatModelPicker, 'load' | 'configured' | 'data' | 'saving'>;
  focus: FocusTarget | null;
  context(): Promise<BoundedContext>;
}

interface ReplyRun {
  controller: AbortController;
  stopped: boolean;
  startedAt: number;
}

/** Rejects as soon as the signal is aborted, so that a step's late result can't get into the document. */
export async function waitForReply<T>(step: () => Promise<T>, signal: AbortSignal): Promise<T> {
  const limit = deadline(signal, {});
  const result = await limit.wait(step).finally(() => limit.close());
  signal.throwIfAborted();
  return result;
}

/** Returns the conversation. With `retry`, the open edit replaces its draft, because the edit is the message to send. */
const messageState = (value: AssistantConversation, retry: boolean): AssistantConversation =>
  retry ? { ...value, draft: value.retry?.question, draftFiles: value.retry?.fileIds } : value;

const messageText = (value: AssistantConversation, retry: boolean) =>
  JSON.stringify(retry ? value.retry : [value.draft, value.draftFiles]);

function refusesParameters(error: unknown, { reasoningEffort = 'auto', input }: AssistantPendingRequest): boolean {
  const isUnusual = reasoningEffort !== 'auto' || Boolean(input.frames?.length);
  return isUnusual && error instanceof Failure && error.code === 'upstream_rejected' && /HTTP (?:400|422)\b/.test(error.message);
}

export class Turns {
  replyRun: ReplyRun | null = null;
  private restoringTurn = false;

  constructor(
    private readonly host: TurnHost,
    private readonly services: TurnServices,
  ) {
    // The end of the session ends only the waiting. The request stays in the document and can be continued later.
    host.life.addEventListener('abort', () => this.replyRun?.controller.abort(new Failure('登录会话已结束')));
  }

  /** Sends the draft or, with `retry`, the open edit. If an earlier request is still pending, continues that one instead. */
  async send({ retry = false } = {}): Promise<void> {
    const { host } = this;
    if (host.busy) return;
    if (host.attachments.importing) throw new Failure('文件仍在读取，请稍候');
    host.guard();
    const { pending, draft, draftFiles } = messageState(host.doc.reload(), retry);
    if (!pending && !draft?.trim() && !draftFiles?.length)
      throw new Failure(retry ? '请填写要重新发送的消息' : '先写下你的想法或添加文件');

    const run = { controller: new AbortController(), stopped: false, startedAt: Date.now() };
    this.replyRun = run;
    host.busy = true;
    host.activity = { type: 'chat', startedAt: run.startedAt };
    host.render();
    let closing = '';
    try {
      closing = await withLockIfFree(host.key, () => this.reply(run, retry), inUseElsewhere);
    } finally {
      this.replyRun = null;
      host.busy = false;
      host.activity = null;
      // The composer lost the focus when it was disabled.
      if (run.stopped || document.activeElement === document.body) host.focus = 'composer';
      host.render();
      host.status(closing);
    }
  }

  stop(): void {
    const run = this.replyRun;
    if (!run || run.stopped) return;
    run.stopped = true;
    run.controller.abort(new DOMException('已停止回复', 'AbortError'));
  }

  /** Gives up an unfinished request. A request that the cloud always refuses would otherwise block the conversation. */
  async stopPending(): Promise<void> {
    const { host } = this;
    const work = async () => {
      host.guard();
      const { pending } = host.doc.reload();
      if (pending) this.saveStopped(pending, Date.now());
      host.focus = 'composer';
      host.render();
      if (pending) host.status(STOPPED);
    };
    await withLockIfFree(host.key, work, inUseElsewhere);
  }

  /** Asks first if the user has changed the message that is being edited. */
  private async mayLeaveEdit(): Promise<boolean> {
    const { retry, history } = this.host.doc.value;
    const turn = history?.find(({ id }) => id === retry?.turnId);
    return !turn || turn.question === retry?.question || mayDiscard();
  }

  async editStopped(id: string, { send = false } = {}): Promise<void> {
    if (this.restoringTurn || !(await this.mayLeaveEdit())) return;
    const { host } = this;
    this.restoringTurn = true;
    try {
      await this.whileIdle(value => {
        const { stopped, question, attachments = [] } = host.turn(id);
        if (!stopped) throw new Failure('这条消息已更新，请重新打开');
        host.save({ ...value, retry: { turnId: id, question, fileIds: attachments.map(file => file.id) } });
        host.focus = 'edit';
      });
      if (send) await this.send({ retry: true });
    } finally {
      this.restoringTurn = false;
    }
  }

  async cancelEdit(): Promise<void> {
    if (!(await this.mayLeaveEdit())) return;
    await this.whileIdle(value => {
      if (!value.retry) return;
      this.host.save({ ...value, retry: null });
      this.host.focus = { turnId: value.retry.turnId };
    });
  }

  private whileIdle(change: (value: AssistantConversation) => void): Promise<void> {
    const { host } = this;
    const work = async () => {
      host.guard();
      const value = host.doc.reload();
      if (host.busy || value.pending || host.attachments.working || host.models.saving) throw new Failure('请先完成当前操作');
      change(value);
      host.render();
    };
    return withLockIfFree(host.key, work, () => {
      throw new Failure('另一窗口正在处理这段对话');
    });
  }

  /** Runs under the document's lock. Returns the text for the status line. */
  private async reply(run: ReplyRun, retry: boolean): Promise<string> {
    const { host, services } = this;
    const { signal } = run.controller;
    const step = async <T>(work: () => Promise<T>) => {
      const result = await waitForReply(work, signal);
      host.guard();
      return result;
    };
    let pending: AssistantPendingRequest | undefined;
    try {
      host.guard();
      const value = host.doc.reload();
      signal.throwIfAborted();
      const request = value.pending ?? (await step(() => this.newRequest(value, retry, signal)));
      pending = request;
      if (!value.pending) host.save({ ...host.doc.value, pending });
      host.render();
      await step(() => services.keepPaid({ pending: request }));
      const projectId = await step(() => services.prepare(signal));
      const body = { ...request.input, projectId, requestId: request.requestId };
      const options = { owner: host.owner, signal, fallback: UNFINISHED, unreadable: UNFINISHED };
      this.saveAnswer(request, await step(() => plainStudioRequest(STORYBOARD_PATH, body, options)), run.startedAt);
      return '回复已保存';
    } catch (error) {
      if (run.stopped) {
        host.guard();
        if (pending && host.doc.value.pending?.requestId === pending.requestId) this.saveStopped(pending, run.startedAt);
        return STOPPED;
      }
      if (error instanceof MissingFiles) this.dropFiles(error.ids, retry);
      if (!pending) throw error;
      const badParameters = refusesParameters(error, pending);
      if (badParameters || endsRequest('chat', error)) {
        await services.forgetPaid();
        host.save({ ...host.doc.value, pending: null, ...(!pending.retryOf && { draft: pending.question }) });
      }
      throw badParameters ? new Failure(PARAMETERS_REFUSED, { cause: error }) : error;
    }
  }

  private async newRequest(value: AssistantConversation, retry: boolean, signal: AbortSignal): Promise<AssistantPendingRequest> {
    const { host } = this;
    if (retry && !value.retry) throw new Failure('编辑已取消，请重新选择消息');
    const state = messageState(value, retry);
    const context = await host.context();
    const question = state.draft?.trim() || FILES_ONLY;
    const { input, ...built } = await this.services.buildInput({ context, question, state, signal });
    if (messageText(host.doc.value, retry) !== messageText(value, retry)) throw new Failure('消息或附件已变化，请重新发送');
    await host.models.load();
    if (!host.models.configured) throw new Failure('请选择可用模型');
    return {
      requestId: crypto.randomUUID(),
      question,
      mode: 'chat',
      episode: context.episode,
      reasoningEffort: value.reasoningEffort ?? 'auto',
      input: { ...input, modelId: host.models.data?.profile.modelId },
      ...built,
      ...(retry && { retryOf: value.retry?.turnId }),
    };
  }

  private saveAnswer(pending: AssistantPendingRequest, reply: Answer, startedAt: number): void {
    const { content, imagePrompt, conversationSummary: summary } = reply;
    if (!isFilled(content)) throw new Failure('AI 回复为空，请恢复原请求');
    const model = stringOf(objectOf(reply.route).model);
    const turn = { ...turnOf(pending, startedAt), answer: content, model, ...(isFilled(imagePrompt) && { imagePrompt }) };
    const value = completeTurn(this.host.doc.value, turn, pending);
    this.host.save({
      ...value,
      ...(isFilled(summary) && { summary, summarizedTurns: value.history?.length }),
      ...(pending.contextInfo && { lastContext: pending.contextInfo }),
    });
  }

  private saveStopped(pending: AssistantPendingRequest, startedAt: number): void {
    this.host.save(completeTurn(this.host.doc.value, { ...turnOf(pending, startedAt), stopped: true }, pending));
  }

  /** Removes missing files from the message. The user can't see or remove them, so the message could never be sent. */
  private dropFiles(ids: string[], retry: boolean): void {
    const { value } = this.host.doc;
    const kept = messageState(value, retry).draftFiles?.filter(id => !ids.includes(id));
    this.host.save(
      retry && value.retry ? { ...value, retry: { ...value.retry, fileIds: kept } } : { ...value, draftFiles: kept },
    );
  }
}
