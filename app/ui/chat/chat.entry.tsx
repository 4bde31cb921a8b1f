// The chat page. Its address names the project, or contains `legacy=1` for the conversations that belong to no project.
import './styles/history.css';
import './styles/talk.css';
import './styles/composer.css';
import { render } from 'preact';
import { onPageEvent } from '../../rules/events.ts';
import { Failure } from '../../rules/failure.ts';
import { storedKeys } from '../../rules/stored-keys.ts';
import { library } from '../kit/assets/project-exchange.tsx';
import { Notice } from '../kit/design/marks.tsx';
import { installImagePreview } from '../kit/media/image-preview.tsx';
import { openPage } from '../kit/page/frame-client.ts';
import { onRestart } from '../kit/page/restart.ts';
import { installProjects } from '../kit/projects/index.ts';
import { enterProject } from '../kit/projects/project-page.ts';
import { RequestFailure, request } from '../kit/request.ts';
import { stored } from '../kit/stored.ts';
import { failureText } from './assistant/host.ts';
import { AssistantPanel } from './assistant/panel.tsx';
import { createSidebar } from './page/sidebar.ts';
import { Topbar } from './page/topbar.tsx';
import { type ChatScreen, ChatWorkbench } from './page/workbench.ts';
import { History } from './threads/history.tsx';
import { moveThread } from './threads/operations.ts';
import { recoverPaidRequests } from './threads/paid-requests.ts';

const place = (id: string) => document.getElementById(id)!;
const query = new URLSearchParams(location.search);
const projectScope = query.get('project') ?? '';
const legacy = !projectScope && query.get('legacy') === '1';

let chat: ChatWorkbench | null = null;
let ended = false;
let account = '读取账号…';
let status = { text: '正在打开对话…', failed: false };
const sidebar = createSidebar(place('chatTopbar'), drawPage);

function drawPage(): void {
  place('chatHistory').hidden = !sidebar.visible;
  render(<History chat={chat} account={account} />, place('chatHistory'));
  render(<Topbar chat={chat} sidebar={sidebar} legacy={legacy} />, place('chatTopbar'));
  render(status.text ? <Notice kind={status.failed ? 'fail' : 'info'}>{status.text}</Notice> : null, place('chatStatus'));
}

function panelOf(chat: ChatWorkbench) {
  const { index, active } = chat;
  const assistant = chat.assistantOf(active);
  const entry = index.thread(active);
  if (!assistant?.shown || !entry) return null;
  const move = (taskId: string) => chat.attempt(() => moveThread(chat, active, taskId)).then(screen.drawPanel);
  const membership = { tasks: index.projectTasks(), taskId: index.taskOf(entry)?.id ?? '', move };
  return <AssistantPanel key={active} assistant={assistant} membership={membership} />;
}

const screen: ChatScreen = {
  drawPage,
  drawPanel: () => render(chat && panelOf(chat), place('chatSurface')),
  status(text) {
    status = { text, failed: false };
    // In a narrow window the history may cover the conversation, so close the history.
    sidebar.closeOverlay();
  },
  fail(error) {
    if (ended) return;
    status = { text: failureText(error), failed: true };
    drawPage();
  },
  forgetFailure() {
    if (ended || !status.failed) return;
    status = { text: '', failed: false };
    drawPage();
  },
};

async function readUser(): Promise<{ username: string; loginName?: string }> {
  type Reply = { user?: { username?: string; loginName?: string } };
  const reply = await request<Reply>('/auth/me', { timeoutMs: 15_000 }).catch(error => {
    if (!(error instanceof RequestFailure)) throw error;
  });
  const { username, loginName } = reply?.user ?? {};
  if (!username) throw new Failure('请先返回首页登录');
  return { username, loginName };
}

async function start(): Promise<void> {
  const checkSignedIn = () => {
    if (ended) throw new Failure('登录已结束');
  };
  const { username: owner, loginName } = await readUser();
  checkSignedIn();
  account = loginName || owner;
  library().setOwner(owner);
  const projects = (await library().projects()).filter(project => project.projectKind !== 'canvas');
  if (!projectScope && !legacy) {
    openPage('/#projects');
    throw new Failure('请先选择项目');
  }
  if (projectScope) await enterProject(owner, projectScope);
  const started = new ChatWorkbench(owner, projectScope, projects, screen);
  const unrecovered = await recoverPaidRequests(started.index).catch(error => error);
  checkSignedIn();
  chat = started;
  stored(storedKeys.chatIndex(owner)).onChange(() => started.followIndex().catch(screen.fail));
  window.addEventListener('popstate', () => started.attempt(() => started.followRoute()));
  await started.followRoute();
  if (unrecovered) throw unrecovered;
}

onPageEvent(window, 'workspace:session-end', () => {
  chat?.end();
  chat = null;
  account = '未登录';
  screen.fail(new Failure('登录已结束，请返回首页登录'));
  ended = true;
});

onRestart(({ discardUnsaved }) => {
  if (chat) return chat.prepareRestart(discardUnsaved);
  // A page that couldn't start has nothing to lose in a restart.
  if (status.failed && !ended) return true;
  throw new Failure(ended ? '登录会话已结束，请返回首页登录' : '对话仍在加载，请稍后再更新。');
});

installProjects();
installImagePreview();
drawPage();
start().catch(screen.fail);
