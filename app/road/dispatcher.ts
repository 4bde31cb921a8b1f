/**
 * The layers that a request passes, in their order. Requests of the window enter at `dispatchRequest`; requests that the main
 * process makes itself enter at `networkFetch`. A layer answers a request, changes it, or passes it on. Some also read the reply.
 */
import type { AppUpdates } from '../updates/installer/app-updates.ts';
import { inClass, isCloudRoute, urlOf } from '../rules/cloud-paths.ts';
import { messageOf, refuseSubmission } from '../rules/failure.ts';
import { pageFiles } from '../rules/page-files.ts';
import { pause } from '../rules/waits.ts';
import type { AccountOwner } from './account-owner.ts';
import { identifyRequest } from './device-id.ts';
import type { ConnectionDiagnostics } from './diagnostics.ts';
import { allowChanges, type Fetch } from './fetch.ts';
import { withUprightPhoto } from './upright-photos.ts';

/** Returns the reply to a request, or nothing if another layer must answer it. */
type Answer = (request: Request) => Promise<Response | null | undefined>;

/** What requests need from the local media library; a demo may run without one. */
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
  /** The next layer: reads finished videos directly from their storage if it can, and sends everything else to the cloud. */
  upstreamNetworkFetch: Fetch;
}

/**
 * Sends requests to the cloud, with this computer's identifier, and with upright photos. Requests of pages pass `createDispatcher`
 * first.
 */
export function createNetworkFetch({ origin, demo, upstreamNetworkFetch }: NetworkFetchOptions): Fetch {
  if (demo) return upstreamNetworkFetch;
  return async request => upstreamNetworkFetch(await identifyRequest(await withUprightPhoto(request, origin), origin));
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
  /** Returns the current page file server. An update of the page files replaces it. */
  getAssetHandler(): Fetch;
  /** Pause before the main process asks again who is signed in. */
  recheckMs?: number;
}

export interface Dispatcher {
  /** Answers the window's requests. */
  dispatchRequest: Fetch;
  /** Takes every request that the page file server doesn't answer itself. */
  assetNetworkFetch: Fetch;
}

const warn = (event: string) => (error: unknown) => console.warn(event, messageOf(error, String(error)));

export function createDispatcher(options: DispatcherOptions): Dispatcher {
  const { origin, demo, networkFetch, accountOwner, diagnostics, invitations, library, updates } = options;

  /** Sends a request to the cloud. After every session check, unfinished saves of the signed-in account continue. */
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
   * After a mistyped password or a lost reply, the session may still be valid, but the account is unknown. So ask until the cloud
   * answers: otherwise the user would count as signed out, files couldn't be opened, and finished videos wouldn't be saved.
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
    const request = updates.request(allowChanges(incoming));
    // Read the account before waiting: a reply that comes after a change of account must not be saved for the new one.
    const owner = accountOwner.getOwner();
    const reply = await options.getAssetHandler()(request);
    // `observe` copies the reply immediately and saves in the background, so the page never waits for the disk.
    library?.results.observe(request, reply, owner).catch(warn('local_result_queue_failed'));
    return demo && !isCloudRoute(urlOf(request).pathname) ? withDemo(reply) : reply;
  };

  return { dispatchRequest, assetNetworkFetch };
}

const { script, style } = pageFiles.demoAdditions;
const demoTags = `<script src="/${script}"></script><link rel="stylesheet" href="/${style}">`;

/** Adds the demo's guide to an HTML page. */
async function withDemo(reply: Response): Promise<Response> {
  if (!reply.headers.get('content-type')?.includes('text/html')) return reply;
  const page = (await reply.text()).replace(/<head>/i, head => head + demoTags);
  const headers = new Headers(reply.headers);
  headers.delete('content-length');
  return new Response(page, { status: reply.status, statusText: reply.statusText, headers });
}
