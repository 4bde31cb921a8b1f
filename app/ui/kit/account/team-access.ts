// The access check of team mode, which is only for owners and members of a team. A click on a team link first asks the cloud, and
// then either opens the page or shows the reason in a dialog. If the page opened first and then refused, the user would have lost
// their place.
import { deadline } from '../../../rules/deadline.ts';
import { onPageEvent } from '../../../rules/events.ts';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { notice } from '../../../rules/notice.ts';
import { parseRoute } from '../../../rules/routes.ts';
import { openPage } from '../page/frame-client.ts';
import { plainClick } from '../page/links.ts';
import { showTeamAccessDialog } from './team-dialog.tsx';

export { showTeamAccessDialog } from './team-dialog.tsx';

const ACCESS_PATH = '/api/agent/access';
const ATTEMPT_LIMITS_MS = [15_000, 30_000];
const SHARED_FOR_MS = 15_000;
const UNCERTAIN = '团队权限暂时无法确认，请稍后重试';
const TRANSIENT = new Set([408, 429, 500, 502, 503, 504]);

interface AccessReply {
  ok?: unknown;
  owner?: unknown;
  manager?: unknown;
  error?: unknown;
}
export interface Access {
  response: Response;
  /** Null when the body was no JSON object. */
  data: AccessReply | null;
}

const isTimeOut = (error: unknown): boolean => error instanceof Failure && error.code === 'ETIMEDOUT';
/** The browser reports a broken connection as a `TypeError`. */
const isNetworkFailure = (error: unknown): boolean => error instanceof TypeError;

async function readOnce(path: string, session: AbortSignal, totalMs: number): Promise<Access> {
  const limit = deadline(session, { totalMs });
  try {
    const response = await limit.wait(() => fetch(path, { credentials: 'same-origin', cache: 'no-store', signal: limit.signal }));
    if (TRANSIENT.has(response.status)) {
      void response.body?.cancel().catch(() => {});
      throw new Failure('权限服务暂时繁忙，请稍后重试', { status: response.status });
    }
    // A body that isn't JSON is read as null. Other failures, such as a connection that broke off, are passed on.
    const data: unknown = await limit.wait(() =>
      response.json().catch(error => {
        if (error instanceof SyntaxError) return null;
        throw error;
      }),
    );
    return { response, data: typeof data === 'object' ? (data as AccessReply | null) : null };
  } finally {
    limit.close();
  }
}

/** Reads up to twice, the second time with a longer limit. Fails with the session's abort reason if the session ends first. */
export async function readAccess(path: string, session: AbortSignal): Promise<Access> {
  const [first = 0, second = 0] = ATTEMPT_LIMITS_MS;
  try {
    return await readOnce(path, session, first);
  } catch {
    session.throwIfAborted();
    return readOnce(path, session, second);
  }
}

interface SharedRead {
  startedAt: number;
  result: Promise<Access | { failure: unknown }>;
}
const reads = new Map<string, SharedRead>();
let session = new AbortController();

/** Clicks within `SHARED_FOR_MS` share one read. A refusal isn't kept: access may have been granted since then. */
export function warmAccess(key: 'agent'): SharedRead['result'] {
  const last = reads.get(key);
  if (last && performance.now() - last.startedAt <= SHARED_FOR_MS) return last.result;
  const read: SharedRead = {
    startedAt: performance.now(),
    result: readAccess(ACCESS_PATH, session.signal).catch((failure: unknown) => ({ failure })),
  };
  reads.set(key, read);
  void read.result.then(result => {
    const granted = 'response' in result && result.response.ok && result.data !== null && result.data.ok !== false;
    if (!granted && reads.get(key) === read) reads.delete(key);
  });
  return read.result;
}

const explain = (failure: unknown): string => {
  if (isTimeOut(failure)) return '连接团队服务超时，已自动重试。请检查网络后重新点击团队模式。';
  if (isNetworkFailure(failure)) return '暂时无法连接团队服务，请检查网络后重试。';
  return messageOf(failure, UNCERTAIN);
};

/** Opens the page, or explains why not. `moved` tells whether the user has gone to another page by now. */
async function enter(address: string, moved: () => boolean): Promise<void> {
  const { signal } = session;
  const result = await warmAccess('agent');
  if (signal.aborted || moved()) return;
  if ('failure' in result) {
    void showTeamAccessDialog({ title: '团队模式暂时无法打开', description: explain(result.failure), note: '' });
    return;
  }
  const { response, data } = result;
  const reason = notice.error(data?.error);
  if (response.status === 401) {
    void showTeamAccessDialog({ title: '请先登录', description: reason || '登录已失效，请重新登录后打开团队模式' });
  } else if (response.status === 403) {
    void showTeamAccessDialog({ description: reason || undefined });
  } else if (!response.ok || data?.ok !== true || !data.owner || typeof data.manager !== 'boolean') {
    void showTeamAccessDialog({ title: '团队模式暂时无法打开', description: UNCERTAIN, note: '' });
  } else {
    openPage(address);
  }
}

export function installTeamAccess(): void {
  let checking = false;

  async function check(link: HTMLAnchorElement): Promise<void> {
    checking = true;
    const from = location.href;
    const busy = link.getAttribute('aria-busy');
    const label = link.closest('[data-creative-nav="team"]')?.querySelector<HTMLElement>(':scope > span');
    const text = label?.textContent ?? '';
    link.setAttribute('aria-busy', 'true');
    if (label) label.textContent = '正在进入…';
    try {
      await enter(link.href, () => location.href !== from);
    } finally {
      checking = false;
      if (busy === null) link.removeAttribute('aria-busy');
      else link.setAttribute('aria-busy', busy);
      if (label) label.textContent = text;
    }
  }

  document.addEventListener(
    'click',
    event => {
      const link = plainClick(event);
      if (!link || parseRoute(link.href, location.href)?.key !== 'agent') return;
      event.preventDefault();
      event.stopImmediatePropagation();
      if (!checking) void check(link);
    },
    { capture: true },
  );
  onPageEvent(window, 'workspace:session-end', () => {
    session.abort();
    session = new AbortController();
    reads.clear();
  });
}
