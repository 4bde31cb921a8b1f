/**
 * The order of the road. Every https request of the window enters at `dispatchRequest`; requests that the main process makes
 * itself enter at `networkFetch`. A layer answers, changes the request, or passes it on; on the way back some watch the reply.
 */
import type { AppUpdates } from '../updates/installer/app-updates.ts';
import { inClass, isCloudRoute, urlOf } from '../rules/cloud-paths.ts';
import { messageOf, refuseSubmission } from '../rules/failure.ts';
import { pageFiles } from '../rules/page-files.ts';
import { pause } from '../rules/waits.ts';
import type { AccountOwner } from './account-owner.ts';
import { identifyRequest } from './device-id.ts';
import type { ConnectionDiagnostics } from './diagnostics.ts';
import { adopt, type Fetch } from './fetch.ts';

/** Answers a request itself, or gives nothing and lets it pass. */
type Answer = (request: Request) => Promise<Response | null | undefined>;

/** What the road needs of the local media library; a demo may run without one. */
interface LibraryOnRoad {
  handle: Answer;
  prepare(request: Request): Promise<Request>;
  results: {
    observe(request: Request, reply: Response, owner: string): Promise<unknown>;
    recover(owner: string): Promise<unknown>;
  };
}

interface NetworkFetchOptions {
  origin: string;
  demo?: boolean;
  /** Signed video delivery over connection diagnostics and everything below. */
  upstreamNetworkFetch: Fetch;
}

/** The main process's own way to the cloud, and the lower half of every request's. */
export function createNetworkFetch({ origin, demo, upstreamNetworkFetch }: NetworkFetchOptions): Fetch {
  return demo ? upstreamNetworkFetch : async request => upstreamNetworkFetch(await identifyRequest(request, origin));
}

export interface DispatcherOptions {
  origin: string;
  demo?: boolean;
  networkFetch: Fetch;
  accountOwner: AccountOwner;
  diagnostics: Pick<ConnectionDiagnostics, 'recordPreparation'>;
  invitations: { prepare(request: Request): Promise<Request> };
  eyeMaskPreview: Answer;
  eyeMaskSettings: Answer;
  localEyeMask: Answer;
  library?: LibraryOnRoad;
  updates: Pick<AppUpdates, 'blocksGeneration' | 'request' | 'release'>;
  /** The page file server over the page root that is active when the request comes. */
  getAssetHandler(): Fetch;
  /** Pause before the main process asks again who is signed in. */
  recheckMs?: number;
}

export interface Dispatcher {
  /** For every https request of the window. */
  dispatchRequest: Fetch;
  /** The page file server's way on. */
  assetNetworkFetch: Fetch;
}

const warn = (event: string) => (error: unknown) => console.warn(event, messageOf(error, String(error)));

export function createDispatcher(options: DispatcherOptions): Dispatcher {
  const { origin, demo, networkFetch, accountOwner, diagnostics, invitations, library, updates } = options;

  /** The last layers above the network. Every session check, whoever asks, lets saving go on for the account it finds. */
  const forward: Fetch = async request => {
    try {
      const reply = await accountOwner.fetch(request, networkFetch);
      if (library && urlOf(request).pathname === '/auth/me') {
        library.results.recover(accountOwner.getOwner()).catch(warn('project_video_recovery_failed'));
      }
      return reply;
    } finally {
      if (accountOwner.isUnsettled()) void recheckAccount();
    }
  };

  let rechecking = 0;
  /**
   * A mistyped password or a lost reply ends a change of account without naming anybody, though the session goes on. Without an
   * answer the user would count as signed out: files would refuse, and finished videos would not be saved.
   */
  const recheckAccount = async () => {
    const revision = accountOwner.getRevision();
    if (rechecking === revision) return;
    rechecking = revision;
    while (accountOwner.isUnsettled() && accountOwner.getRevision() === revision) {
      const signal = AbortSignal.timeout(15_000);
      const reply = await forward(new Request(`${origin}/auth/me`, { signal })).catch(() => null);
      await reply?.body?.cancel().catch(() => {});
      if (accountOwner.isUnsettled()) await pause(options.recheckMs ?? 5000);
    }
  };

  const assetNetworkFetch: Fetch = async incoming => {
    let request = await invitations.prepare(incoming);
    const local = (await options.eyeMaskPreview(request)) ?? (await options.eyeMaskSettings(request));
    if (local) return local;
    // Without a library the demo's cloud answers everything.
    if (demo && !library) return forward(request);
    const answered = await library?.handle(request);
    if (answered) return answered;
    try {
      if (library) request = await library.prepare(request);
    } catch (error) {
      if (request.signal.aborted || !inClass(request, 'paidSubmission')) throw error;
      const body = diagnostics.recordPreparation(request, error);
      return Response.json(body, { status: 422, headers: { 'Cache-Control': 'no-store' } });
    }
    return (await options.localEyeMask(request)) ?? forward(request);
  };

  const dispatchRequest: Fetch = async incoming => {
    if (updates.blocksGeneration(incoming)) {
      return refuseSubmission(
        426,
        'client_update_required',
        '新版已要求升级，请完成更新后继续生成。已有任务可以继续查询和保存。',
        { requiredVersion: updates.release?.version },
      );
    }
    const request = updates.request(adopt(incoming));
    // Taken before anything waits: a reply that comes after a change of account is not saved for the new one.
    const owner = accountOwner.getOwner();
    const reply = await options.getAssetHandler()(request);
    // It copies the reply at once and learns from it beside the page, which never waits for a disk.
    library?.results.observe(request, reply, owner).catch(warn('local_result_queue_failed'));
    return demo && !isCloudRoute(urlOf(request).pathname) ? withDemo(reply) : reply;
  };

  return { dispatchRequest, assetNetworkFetch };
}

const { script, style } = pageFiles.demoAdditions;
const demoTags = `<script src="/${script}"></script><link rel="stylesheet" href="/${style}">`;

/** The demo's guide lies over every page. */
async function withDemo(reply: Response): Promise<Response> {
  if (!reply.headers.get('content-type')?.includes('text/html')) return reply;
  const page = (await reply.text()).replace(/<head>/i, head => head + demoTags);
  const headers = new Headers(reply.headers);
  headers.delete('content-length');
  return new Response(page, { status: reply.status, statusText: reply.statusText, headers });
}
