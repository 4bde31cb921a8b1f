// The messages of a conversation, and below them the progress of the current work or a request that isn't finished.
import type { VNode } from 'preact';
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'preact/hooks';
import { Button } from '../../kit/design/button.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import type { WorkflowAssistant } from './assistant.ts';
import { duration, turnsBefore } from './conversation.ts';
import { Reply, UserMessage } from './messages.tsx';

const NEAR_END_PIXELS = 80;
const STARTERS = [
  { icon: 'list-checks', title: '一起理清思路', about: '把问题说清楚，找到下一步', prompt: '我想和你一起梳理一个问题。' },
  { icon: 'lightbulb', title: '聊聊一个想法', about: '自由讨论，慢慢完善', prompt: '我有一个想法，想和你讨论一下。' },
  { icon: 'pencil', title: '帮我写点东西', about: '按你的目的和语气来写', prompt: '我想请你帮我起草一段文字。' },
] as const;
const ACTIVITIES = {
  chat: { name: '思考中', status: '正在等待模型回复…' },
  image: { name: '正在生成图片', status: '正在等待图片生成完成…' },
};

/** Puts a starter before what the user has written, in place of an earlier starter. */
function startedWith(prompt: string, draft: string): string {
  const earlier = STARTERS.find(starter => draft.startsWith(starter.prompt))?.prompt ?? '';
  return `${prompt}\n${draft.slice(earlier.length).trim()}`.trim();
}

type Props = { assistant: WorkflowAssistant };

function Welcome({ assistant }: Props): VNode {
  return (
    <div class="blank welcome" data-arrives>
      <img src="/playful-davedu.svg" alt="" />
      <h3>今天想聊什么？</h3>
      <p>提个问题，聊聊想法，或者一起完成一件事。</p>
      <div class="starters">
        {STARTERS.map(({ icon, title, about, prompt }) => (
          <button
            key={title}
            type="button"
            class="card pressable"
            disabled={assistant.busy}
            onClick={() => assistant.act(() => assistant.useStarter(startedWith(prompt, assistant.typed('draft'))))}
          >
            <Icon name={icon} />
            <b>{title}</b>
            <span class="hint">{about}</span>
            <i>↗</i>
          </button>
        ))}
      </div>
    </div>
  );
}

function Elapsed({ since }: { since: number }): VNode {
  const [now, setNow] = useState(Date.now());
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  return <span class="muted number" aria-live="off">{`· ${duration(now - since)}`}</span>;
}

function Ending({ assistant }: Props): VNode {
  const { activity, message, busy } = assistant;
  if (activity) {
    const { name, status } = ACTIVITIES[activity.type];
    return (
      <section class="activity" aria-label="AI 处理进度">
        <p class="row">
          <i />
          {name}
          <Elapsed since={activity.startedAt} />
        </p>
        <p class="hint status" role="status">
          {message.text || status}
        </p>
      </section>
    );
  }
  return (
    <>
      <p class="hint status" role="status" data-failed={message.failed || undefined}>
        {message.text}
      </p>
      {assistant.doc.value.pending && (
        <p class="row unfinished">
          回复尚未完成
          <Button size="s" disabled={busy} onClick={() => assistant.send()}>
            继续回复
          </Button>
          <Button kind="quiet" size="s" disabled={busy} onClick={() => assistant.act(() => assistant.turns.stopPending())}>
            停止回复
          </Button>
        </p>
      )}
    </>
  );
}

/**
 * After each `render` of the assistant, scrolls to the open editor of a message or, without one, to the end of the log. Without
 * an editor, the log then stays at its end until the user scrolls away.
 */
function useScrollToEnd({ drawings, message }: WorkflowAssistant) {
  const log = useRef<HTMLDivElement>(null);
  const follows = useRef(true);
  const follow = () => {
    if (follows.current) log.current?.scrollTo({ top: log.current.scrollHeight });
  };
  useLayoutEffect(() => {
    const edit = log.current?.querySelector('.edit');
    follows.current = !edit;
    edit?.scrollIntoView({ block: 'nearest' });
    follow();
  }, [drawings]);
  // A failure is shown at the end of the log: scroll there, so that the user sees it.
  useLayoutEffect(() => {
    follows.current ||= message.failed;
    follow();
  }, [message]);
  useEffect(() => {
    const watch = new ResizeObserver(follow);
    if (log.current) watch.observe(log.current);
    return () => watch.disconnect();
  }, []);
  const onScroll = ({ currentTarget: box }: { currentTarget: HTMLElement }) => {
    follows.current = box.scrollHeight - box.scrollTop - box.clientHeight <= NEAR_END_PIXELS;
  };
  return { ref: log, onScroll, onLoadCapture: follow };
}

export function Log({ assistant }: Props): VNode {
  const { history, pending, retry } = assistant.doc.value;
  const { busy, working, images, models } = assistant;
  const following = useScrollToEnd(assistant);
  const isNew = following.ref.current !== null;
  // Build the messages again only when something that they show has changed: comparing a long log at every drawing is slow.
  const messages = useMemo(() => {
    const shared = { assistant, isNew };
    const list = turnsBefore(history, pending).flatMap(turn => [
      <UserMessage key={`${turn.id}:user`} turn={turn} {...shared} />,
      <Reply key={`${turn.id}:ai`} turn={turn} {...shared} />,
    ]);
    if (!pending) return list;
    const { requestId: id, question, attachments } = pending;
    return [...list, <UserMessage key={`${id}:user`} turn={{ id, question, attachments }} {...shared} />];
  }, [history, pending, retry, busy, working, images.editor, models.data]);
  return (
    <div class="log" role="log" aria-label="项目对话" {...following}>
      {messages.length ? messages : <Welcome assistant={assistant} />}
      <Ending assistant={assistant} />
    </div>
  );
}
