// The editor of a user's own AI services, as a page or inside a workflow's frame. Tells the pages in its window about each save.
import './api-settings.css';
import { render } from 'preact';
import { onPageEvent, pageEvent } from '../../rules/events.ts';
import { Failure } from '../../rules/failure.ts';
import { notice } from '../../rules/notice.ts';
import { failed } from '../kit/account/account-page.tsx';
import type { ConfirmOptions } from '../kit/contracts/page.ts';
import { Button } from '../kit/design/button.tsx';
import { eachFrame } from '../kit/frames.ts';
import { onRestart } from '../kit/page/restart.ts';
import { publish } from '../kit/publish.ts';
import { isOffline, messageInReply, RequestFailure, request } from '../kit/request.ts';
import { SettingsForm } from './form.tsx';
import { type EditorPage, PurposeEditor, type Reply } from './purpose-editor.ts';
import { effectiveText, isPurpose, PURPOSES, type Purpose } from './settings.ts';

type Confirm = (options: ConfirmOptions) => Promise<boolean> | undefined;

declare global {
  interface PageGlobals {
    workflowApiEditor?: { canClose(confirm?: Confirm): Promise<boolean> };
  }
}

const query = new URLSearchParams(location.search);
/**
 * Aborted once and not renewed, so after signOut the page must be loaded again to work.
 */
const session = new AbortController();
let user: { username: string; loginName?: string } | undefined;
/** Empty until the account is known, and again after the session has ended, so that no key stays in a form. */
let editors: PurposeEditor[] = [];
let selected: Purpose = 'reasoning';
let status = '正在读取账号…';
let needsLogin = false;

const editorOf = (purpose: Purpose) => editors.find(editor => editor.purpose === purpose);

/**
 * Aborting comes first: running requests are cancelled, and start, if still waiting, stops before
 * it can fill editors again.
 */
function signOut(): void {
  session.abort();
  editors = [];
  status = '登录已结束，请返回首页重新登录。';
  needsLogin = true;
  draw();
}

const page: EditorPage = {
  draw,
  async request(path, options) {
    try {
      // Built on each call, because user is not yet known when page is created. The caller's
      // options come last and can replace these values.
      const common = {
        owner: user?.username,
        signal: session.signal,
        timeoutMs: 35_000,
        message: messageInReply,
        fallback: '请求失败，请重试',
      };
      return await request<Reply>(path, { ...common, ...options });
    } catch (error) {
      // Only a 401 ends the session; other failures go to the caller as they are. The new Failure
      // keeps the caller from going on without a reply.
      if (!(error instanceof RequestFailure && error.status === 401)) throw error;
      signOut();
      throw new Failure('登录已失效，请返回首页重新登录');
    }
  },
  saved(purpose, settings) {
    const name = purpose === 'image' ? 'workflow:image-api-settings' : 'workflow:api-settings';
    eachFrame(window.top ?? window, frame =>
      frame.dispatchEvent(pageEvent(name, { owner: user?.username ?? '', purpose, settings })),
    );
    // The forms receive the reasoning settings as inherited text, so assets and storyboard are
    // loaded again after those are saved.
    if (purpose !== 'reasoning') return;
    for (const follower of ['assets', 'storyboard'] as const) void editorOf(follower)?.load({ keepForm: true });
  },
};

function select(name: string): void {
  if (!isPurpose(name) || session.signal.aborted) return;
  selected = name;
  // replaceState adds no history entry and fires no hashchange, so this does not call select
  // again.
  if (location.hash !== `#${name}`) history.replaceState(history.state, '', `#${name}`);
  draw();
}

/**
 * The state is in module variables, so code that changes them must call draw. Without a shown
 * editor, the layout and its form are removed from the page.
 */
function draw(): void {
  const main = document.querySelector('main');
  const shown = editorOf(selected);
  if (!main) return;
  render(
    <>
      <header>
        <div>
          <h1>API 配置</h1>
          <p id="apiPageStatus" class="hint" role="status">
            {status}
          </p>
        </div>
        {shown && (
          <span id="apiAccount" class="muted">
            {user?.loginName || user?.username}
          </span>
        )}
        {needsLogin && (
          <a id="apiLogin" class="btn" href="/">
            返回首页登录
          </a>
        )}
      </header>
      {shown && (
        <div id="apiLayout">
          <nav aria-label="用途">
            {editors.map(({ purpose, summary }) => (
              <Button
                key={purpose}
                kind="quiet"
                data-purpose={purpose}
                aria-pressed={purpose === selected}
                onClick={() => select(purpose)}
              >
                <b>{PURPOSES[purpose].title}</b>
                <span class="hint one-line" data-summary={purpose} title={summary}>
                  {summary}
                </span>
              </Button>
            ))}
          </nav>
          <SettingsForm key={selected} editor={shown} inherited={effectiveText(editorOf('reasoning')?.settings ?? null)} />
        </div>
      )}
    </>,
    main,
  );
}

async function start(openOnCustom: boolean): Promise<void> {
  try {
    const asked = request<{ user?: typeof user }>('/auth/me', {
      timeoutMs: 15_000,
      timeoutText: '账号读取超时，请刷新页面重试。',
    });
    // A refusal from the server becomes an undefined reply and leads to the sign-in message below.
    // Being offline and unexpected errors are passed on with their own text.
    const reply = await asked.catch(error => {
      if (isOffline(error) || !(error instanceof RequestFailure)) throw error;
    });
    user = reply?.user;
    // Without this, a session that ended during the request would get editors again.
    if (session.signal.aborted) return;
    if (!user?.username) throw new Failure('请先返回首页登录，再配置 API。');
    window.RozudovuWorkspace?.setOwner(user.username);
    status = '每个用途单独保存。切换左侧用途时，未保存的填写会暂时保留。';
    editors = Object.keys(PURPOSES)
      .filter(isPurpose)
      .map(purpose => new PurposeEditor(purpose, page));
    // The loads are not awaited, so one slow purpose does not hold up the others.
    for (const editor of editors) void editor.load({ openOnCustom: openOnCustom && editor.purpose === selected });
  } catch (error) {
    status = notice.error(failed(error).text);
    needsLogin = true;
  }
  draw();
}

async function canClose(confirm: Confirm = options => window.siteConfirm?.(options)): Promise<boolean> {
  // A running save cannot be discarded, so the answer is false whatever the user presses.
  if (editors.some(editor => editor.work === 'saving')) {
    await confirm({
      variant: 'notice',
      title: '配置正在保存',
      description: '请稍候，保存完成后即可关闭。',
      confirmText: '知道了',
      alertOnly: true,
    });
    return false;
  }
  if (!editors.some(editor => editor.dirty)) return true;
  const description = '关闭后，本次未保存的 API 配置将被放弃。';
  // Only a clear yes closes. A missing siteConfirm gives undefined, which keeps the editor open.
  return (await confirm({ variant: 'unsaved', description, note: '已保存的配置不受影响。', cancelText: '继续编辑' })) === true;
}

// Reading, testing and saving block a restart even with discardUnsaved, which gives up only
// unsaved changes. A refusal is thrown so that it carries its reason.
onRestart(({ discardUnsaved }) => {
  if (editors.some(editor => editor.work)) throw new Failure('API 配置仍在读取、测试或保存，请完成后再重启更新。');
  if (discardUnsaved || !editors.some(editor => editor.dirty)) return true;
  throw new Failure('API 配置还有未保存的修改，请先保存或重新读取已保存配置，再重启更新。');
});

/**
 * The query alone is not enough: opened directly, the page is its own parent and stays a normal
 * page.
 */
const embedded = query.get('embedded') === 'workflow' && window.parent !== window;
document.documentElement.classList.toggle('api-workflow-embedded', embedded);
if (embedded) publish('workflowApiEditor', { canClose });
onPageEvent(window, 'workspace:session-end', signOut);
// A page brought back from the browser's back/forward cache therefore shows the ended session,
// without the old forms.
window.addEventListener('pagehide', signOut);
window.addEventListener('hashchange', () => select(location.hash.slice(1)));
// Must come before start, which uses the selected purpose to decide which editor opens on custom.
// An empty hash is ignored by select and draws nothing, hence the separate draw.
select(location.hash.slice(1));
draw();
void start(embedded && query.get('source') === 'custom');
