// The chat page. Its address names the project, or contains `legacy=1` for the conversations that belong to no project.
import './styles/history.css';
import './styles/talk.css';
import './styles/composer.css';
import { render } from 'preact';
import { onPageEvent } from '../../rules/events.ts';
import { Failure } from '../../rules/failure.ts';
import { storedKeys } from '../../rules/stored-keys.ts';
import { library } from '../kit/assets/project-exchange.tsx';
import { Button } from '../kit/design/button.tsx';
import { Notice } from '../kit/design/marks.tsx';
import { installImagePreview } from '../kit/media/image-preview.tsx';
import { openPage } from '../kit/page/frame-client.ts';
import { onRestart } from '../kit/page/restart.ts';
import { installProjects } from '../kit/projects/index.ts';
import { enterProject, readUser } from '../kit/projects/project-page.ts';
import { stored } from '../kit/stored.ts';
import { failureText } from './assistant/host.ts';
import { AssistantPanel } from './assistant/panel.tsx';
import { createSidebar } from './page/sidebar.ts';
import { Topbar } from './page/topbar.tsx';
import { type ChatScreen, ChatWorkbench } from './page/workbench.ts';
import { History } from './threads/history.tsx';
import { moveThread } from './threads/operations.ts';
import { recoverPaidRequests } from './threads/paid-requests.ts';

/**
 * The non-null assertion holds only while the page's HTML contains each id that is looked up here.
 */
const place = (id: string) => document.getElementById(id)!;
const query = new URLSearchParams(location.search);
const projectScope = query.get('project') ?? '';
/**
 * A project in the address wins: `?project=a&legacy=1` gives false, and so does an address with
 * neither parameter.
 */
const legacy = !projectScope && query.get('legacy') === '1';

/**
 * Stays null until `start` has built the workbench, and becomes null again when the session ends.
 * Drawing therefore has to cope with both states.
 */
let chat: ChatWorkbench | null = null;
/**
 * Never goes back to false. Once set, later failures and a start that is still running can't
 * replace the notice about the ended session.
 */
let ended = false;
let account = '读取账号…';
let status = { text: '', failed: false };
const sidebar = createSidebar(place('chatTopbar'), drawPage);

/** Without a workbench the page couldn't start, so it offers to try again. */
const Status = () => (
  <Notice
    kind={status.failed ? 'fail' : 'info'}
    action={status.failed && !chat && !ended && <Button onClick={begin}>重试</Button>}
  >
    {status.text}
  </Notice>
);

/**
 * Draws the history, the top bar and the notice from the variables above, so call it after
 * changing them. The conversation itself is drawn by `drawPanel`.
 */
function drawPage(): void {
  place('chatHistory').hidden = !sidebar.visible;
  render(<History chat={chat} account={account} />, place('chatHistory'));
  render(<Topbar chat={chat} sidebar={sidebar} legacy={legacy} />, place('chatTopbar'));
  render(status.text ? <Status /> : null, place('chatStatus'));
}

/**
 * Returns null if the active conversation has no shown assistant or no entry in the index.
 * Rendering that null empties the surface.
 */
function panelOf(chat: ChatWorkbench) {
  const { index, active } = chat;
  const assistant = chat.assistantOf(active);
  const entry = index.thread(active);
  if (!assistant?.shown || !entry) return null;
  const move = (taskId: string) => chat.attempt(() => moveThread(chat, active, taskId)).then(screen.drawPanel);
  const membership = { tasks: index.projectTasks(), taskId: index.taskOf(entry)?.id ?? '', move };
  // The key makes Preact mount a new panel for another conversation, so component state can't
  // carry over from the previous one.
  return <AssistantPanel key={active} assistant={assistant} membership={membership} />;
}

const screen: ChatScreen = {
  drawPage,
  drawPanel: () => render(chat && panelOf(chat), place('chatSurface')),
  // Stores the text without calling `drawPage` itself, unlike `fail`.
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
  // Clears only a failure. A progress text such as the one set by `begin` stays.
  forgetFailure() {
    if (ended || !status.failed) return;
    status = { text: '', failed: false };
    drawPage();
  },
};

/**
 * A thrown failure reaches the catch in `begin` and becomes the notice. The session can end during
 * any await, so the sign-in check is repeated before the workbench is published.
 */
async function start(): Promise<void> {
  const checkSignedIn = () => {
    if (ended) throw new Failure('登录已结束');
  };
  const user = await readUser();
  checkSignedIn();
  if (!user) throw new Failure('请先返回首页登录');
  const { username: owner, loginName } = user;
  account = loginName || owner;
  library().setOwner(owner);
  const projects = (await library().projects()).filter(project => project.projectKind !== 'canvas');
  // The throw ends the start before a workbench exists, so the notice keeps its retry button if
  // the page stays open.
  if (!projectScope && !legacy) {
    openPage('/#projects');
    throw new Failure('请先选择项目');
  }
  if (projectScope) await enterProject(owner, projectScope);
  const started = new ChatWorkbench(owner, projectScope, projects, screen);
  // A failed recovery is kept as a value, so that the conversations still open. It is thrown at
  // the end of `start`, when `chat` is set and the notice no longer offers a retry.
  const unrecovered = await recoverPaidRequests(started.index).catch(error => error);
  // No await may come between this check and the assignment, or the session could end unnoticed in
  // between.
  checkSignedIn();
  chat = started;
  // Uses `started` because `chat` may already be null when a change arrives.
  stored(storedKeys.chatIndex(owner)).onChange(() => started.followIndex().catch(screen.fail));
  window.addEventListener('popstate', () => started.attempt(() => started.followRoute()));
  await started.followRoute();
  if (unrecovered) throw unrecovered;
}

/**
 * Serves the first start and the retry. Resetting `failed` also removes the retry button, so a
 * second start can't be clicked while this one runs.
 */
function begin(): void {
  status = { text: '正在打开对话…', failed: false };
  drawPage();
  start().catch(screen.fail);
}

// The workbench is ended before its reference is dropped, and `ended` is set before drawing so
// that the notice shows no retry button.
onPageEvent(window, 'workspace:session-end', () => {
  chat?.end();
  chat = null;
  account = '未登录';
  status = { text: '登录已结束，请返回首页登录', failed: true };
  ended = true;
  drawPage();
});

// An open workbench decides for itself. Without one, only a failed start agrees to the restart; a
// page that is loading or whose session has ended refuses by throwing.
onRestart(({ discardUnsaved }) => {
  if (chat) return chat.prepareRestart(discardUnsaved);
  // A page that couldn't start has nothing to lose in a restart.
  if (status.failed && !ended) return true;
  throw new Failure(ended ? '登录会话已结束，请返回首页登录' : '对话仍在加载，请稍后再更新。');
});

installProjects();
installImagePreview();
begin();
