/**
 * Knows which account the session is signed in to. With a wrong account, the program would open another user's files. So only the
 * cloud's own answers count, never what a page says. A failed check is no evidence of a sign-out, and a check that began before
 * or during a change of account must never bring back the account that the change replaced.
 */
import { inClass, urlOf } from '../rules/cloud-paths.ts';
import type { Fetch } from './fetch.ts';
import { peekJson } from './whole-response.ts';

export interface AccountOwner {
  /** The account's user name as the cloud sent it; empty while signed out or unknown. */
  getOwner(): string;
  /** Grows at every change of owner and at the start of every request that may change the account. */
  getRevision(): number;
  /** True after a change of account with an unclear result, until a session check gives a clear answer. */
  isUnsettled(): boolean;
  fetch(request: Request, next: Fetch): Promise<Response>;
}

interface SessionReply {
  ok?: unknown;
  authenticated?: unknown;
  user?: { username?: unknown } | null;
}

/** Returns the account that a reply names, an empty text if it says "signed out", or undefined if it says neither. */
function namedOwner(reply: Response, data: SessionReply): string | undefined {
  if (reply.ok && data.ok === true && data.authenticated === true) {
    const name = data.user?.username;
    return typeof name === 'string' && name.trim() ? name : undefined;
  }
  return (reply.ok || reply.status === 401) && data.authenticated === false ? '' : undefined;
}

async function sessionReply(reply: Response): Promise<SessionReply> {
  const data = await peekJson(reply);
  return data && typeof data === 'object' ? data : {};
}

export function createAuthOwner(origin: string): AccountOwner {
  let owner = '';
  let revision = 0;
  let epoch = 0;
  let sequence = 0;
  let applied = 0;
  let changing = false;
  let unsettled = false;

  return {
    getOwner: () => owner,
    getRevision: () => revision,
    isUnsettled: () => unsettled,
    async fetch(request, next) {
      const { origin: target, pathname } = urlOf(request);
      const change = target === origin && inClass(request, 'accountChange');
      const probe = target === origin && request.method === 'GET' && pathname === '/auth/me';
      if (!change && !probe) return next(request);

      if (change) {
        epoch++;
        revision++;
        owner = '';
        changing = true;
        unsettled = false;
      }
      const ticket = { epoch, sequence: ++sequence, blocked: probe && changing };
      const signsOut = pathname === '/auth/logout';
      let settled = signsOut;
      try {
        const reply = await next(request);
        const data = await sessionReply(reply);
        if (!ticket.blocked && ticket.epoch === epoch && ticket.sequence >= applied) {
          const named = signsOut ? undefined : namedOwner(reply, data);
          if (named !== undefined) {
            applied = ticket.sequence;
            if (named !== owner) {
              owner = named;
              revision++;
            }
          }
          settled ||= named !== undefined || data.authenticated === false;
          if (probe && (reply.ok || reply.status === 401) && typeof data.authenticated === 'boolean') unsettled = false;
        }
        return reply;
      } finally {
        // When changes of account overlap, only the one that began last counts.
        if (change && ticket.epoch === epoch) {
          changing = false;
          epoch++;
          unsettled = !settled;
        }
      }
    },
  };
}
