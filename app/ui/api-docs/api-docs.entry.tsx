// The documentation of the public video API. Inside the workspace, only accounts that may use the API see it. On the public site,
// everybody does: there the page has `data-api-docs-ready="true"` from the start.
import './api-docs.css';
import { render, type VNode } from 'preact';
import { BRAND } from '../../rules/brand.ts';
import { onPageEvent, pageEvent } from '../../rules/events.ts';
import { failed } from '../kit/account/account-page.tsx';
import { Button } from '../kit/design/button.tsx';
import { openPage } from '../kit/page/frame-client.ts';
import { isOffline, RequestFailure, request } from '../kit/request.ts';
import { Creating, Following, Introduction } from './chapters.tsx';
import { copyAndSay, wholeText } from './parts.tsx';
import { QuickStart } from './quick-start.tsx';

const NOT_ENABLED = '此账号尚未开通 API 管理，请联系管理员。';
const root = document.documentElement;
/**
 * Read once at load. checkAccess later sets the same attribute on the workspace page, so reading
 * it again at session end would take that page for the public one.
 */
const isPublic = root.dataset.apiDocsReady === 'true';
/**
 * Set once by the session-end handler and never reset. checkAccess reads it after its request, and
 * Documentation reads it on each render.
 */
let ended = false;

/**
 * Downloads the text through a temporary link that is never added to the page. The object URL
 * stays for a minute because the browser may still be reading it after click returns; revoking it
 * then frees the text.
 */
function exportText(): void {
  const href = URL.createObjectURL(new Blob([wholeText()], { type: 'text/plain' }));
  Object.assign(document.createElement('a'), { href, download: `${BRAND.publicApiChinese} 文档.txt` }).click();
  setTimeout(() => URL.revokeObjectURL(href), 60_000);
}

/**
 * The quick start works with the signed-in account, so it is left out once the session has ended.
 * The chapters need no session and stay.
 */
const Documentation = (): VNode => (
  <>
    <header>
      <div>
        <h1>{BRAND.publicApiChinese}</h1>
        <p class="muted">供已开通 API 权限的账号在自己的服务端调用。本文档只描述本站的接口协议。</p>
      </div>
      <a class="btn quiet" href="/">
        返回首页
      </a>
    </header>
    <div class="row api-copy-row">
      <Button id="copyApiDocs" icon="copy" onClick={() => void copyAndSay(wholeText(), '完整接入文档已复制')}>
        一键复制完整文档
      </Button>
      {isPublic && (
        <Button id="exportApiDocs" icon="download" onClick={exportText}>
          导出 TXT 文档
        </Button>
      )}
      <span id="apiDocsCopyStatus" class="muted" role="status" />
    </div>
    <Introduction />
    {!ended && <QuickStart />}
    <Creating />
    <Following />
    <footer class="hint">
      机器可读的接口描述：
      <a href="/openapi.json" download>
        /openapi.json
      </a>
      。不要把 Key 放进前端代码、日志、截图或公开仓库。
    </footer>
  </>
);

/**
 * Passing null empties main. The pending mark goes in either case, so a refusal becomes visible
 * just as the documentation does.
 */
function show(content: VNode | null): void {
  const main = document.querySelector('main');
  if (main) render(content, main);
  root.removeAttribute('data-api-docs-pending');
}

async function checkAccess(): Promise<void> {
  const embedded = new URLSearchParams(location.search).get('embedded') === 'api';
  if (embedded) root.dataset.apiEmbedded = 'true';
  // Becomes an empty string when access is granted, otherwise the text to show. A refused request
  // reads as API access not enabled, while being offline or another error keeps its own
  // explanation, since it says nothing about the account's rights.
  const refusal = await request('/api/user/api-access', {
    timeoutMs: 15_000,
    timeoutText: '权限读取超时，请重新打开 API 管理。',
  }).then(
    ({ enabled }) => (enabled === true ? '' : NOT_ENABLED),
    error => (error instanceof RequestFailure && !isOffline(error) ? NOT_ENABLED : failed(error).text),
  );
  // The session may end while the request is under way. Going on would draw the documentation
  // again after the handler had cleared it.
  if (ended) return;
  if (refusal) return show(<p class="blank">{refusal}</p>);
  // An allowed account that opened the page outside the workspace frame is sent to the workspace's
  // API section, and nothing is rendered here.
  if (!embedded) return openPage('/#api', { replace: true });
  show(<Documentation />);
  // The mark and the event come after rendering, so whoever waits for them finds the chapters in
  // place.
  root.dataset.apiDocsReady = 'true';
  window.dispatchEvent(pageEvent('api-docs-ready'));
}

// On the public page this renders again without the quick start; in the workspace it removes
// everything.
onPageEvent(window, 'workspace:session-end', () => {
  ended = true;
  show(isPublic ? <Documentation /> : null);
});
if (isPublic) show(<Documentation />);
else void checkAccess();
