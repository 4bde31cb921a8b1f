/*
 * Builds a simulated cloud from its parts and answers requests through one `fetch`, without a
 * network server. `fetch` opens a log entry, `hostAnswer` chooses by the origin of the address,
 * and `answer` applies armed scenarios, checks the session and calls the route's handler. Handlers
 * return data or a `Response`; a thrown `Refusal` becomes an ordinary error reply, and connection
 * errors reach the caller as rejections. The parts share one state and one clock. `close` ends the
 * use of a cloud and reports scenarios that were armed but never met.
 */
import { createHash } from 'node:crypto';
import type { Fetch } from '../app/road/fetch.ts';
import { HEADER_NAMES, isCloudRoute, urlOf } from '../app/rules/cloud-paths.ts';
import { DOWNLOAD_CDN, DOWNLOAD_SITE } from '../app/rules/releases.ts';
import { type Account, type Accounts, amountOf, createAccounts } from './account/accounts.ts';
import { adminOperationRoutes } from './admin/operations.ts';
import { addSampleServices } from './admin/services/samples.ts';
import { adminServiceRoutes } from './admin/services/services.ts';
import { apiKeyRoutes } from './account/api-keys.ts';
import { authRoutes } from './account/auth.ts';
import { type Catalog, catalogRoutes, createCatalog } from './video/catalog.ts';
import { type Clock, createClock } from './core/clock.ts';
import { createDeliveries, type Deliveries, deliveryRoutes, signedSource } from './video/deliveries.ts';
import { editingRoutes } from './editing/editing.ts';
import { demoRoutes } from './demo.ts';
import { type Call, isJson, type Json, json, Refusal, type Route, refusalReply, router } from './core/http.ts';
import { createImages, type Images, imageRoutes, pictureHost } from './image/images.ts';
import { libraryRoutes } from './library/library.ts';
import { createLog, type LogEntry, openLogFile, type RequestLog, withoutSecrets } from './core/log.ts';
import { createMedia, type Media } from './media/media.ts';
import { noticeRoutes } from './notices.ts';
import { gatewayHost } from './account/gateway.ts';
import { paymentRoutes } from './account/payments.ts';
import { ownImageServiceRoutes } from './image/own-service.ts';
import { publicApiRoutes } from './public-api/public-api.ts';
import { createRewards, type RewardService, rewardRoutes } from './account/rewards.ts';
import { isReleaseFile, releaseFile } from './releases/files.ts';
import { createReleases, type ReleaseService, releaseRoutes } from './releases/releases.ts';
import { connectionError, sendReply, unlessAborted } from './core/broken-replies.ts';
import { addSamples } from './sample.ts';
import { type Armed, createScenarios, type ScenarioName, type ScenarioOptions, type Scenarios } from './core/scenarios.ts';
import { openState, type State } from './core/state.ts';
import { refuseDesktopRequests } from './core/desktop-paths.ts';
import { teamRoutes } from './account/team.ts';
import { createTasks, type Pace, type Tasks, type VideoTask } from './video/tasks.ts';
import { createStudio, type Studio, studioRoutes } from './studio/studio.ts';
import { createUploads, type Uploads, uploadRoutes } from './library/uploads.ts';
import { videoRoutes } from './video/videos.ts';

/** The origins that the service answers for. */
export interface Hosts {
  cloud: string;
  results: string;
  images: string;
  downloads: string;
  gateway: string;
}

export interface CloudOptions {
  /** Where the state is kept between runs. Without a folder, nothing is kept. */
  folder?: string;
  clock?: Clock;
  hosts?: Partial<Hosts>;
  /** How long generation takes. The default is `demo` with a folder and `instant` without. */
  pace?: Pace;
  /** Makes clips of one second and few pixels. This is the default without a folder. */
  smallMedia?: boolean;
  /** Adds sample data, such as tasks and customers. This is the default with a folder. */
  sampleWorks?: boolean;
  /** The folder that the release tool wrote, with installers, page bundles and delta plans. */
  releases?: string;
  /** Answers requests for page files. Without it, they are refused. */
  pages?: Fetch;
}

/** The parts of the cloud, for the code that answers requests. */
export interface Cloud {
  hosts: Hosts;
  clock: Clock;
  pace: Pace;
  state: State;
  accounts: Accounts;
  catalog: Catalog;
  tasks: Tasks;
  media: Media;
  deliveries: Deliveries;
  uploads: Uploads;
  images: Images;
  rewards: RewardService;
  releases: ReleaseService;
  studio: Studio;
  fetch: Fetch;
  /**
   * Handlers can arm scenarios too, through the same function that tests use.
   */
  arm: Scenarios['arm'];
  /** Starts to make the video while the task runs, so that a later download needn't wait for it. */
  prepareVideo(task: VideoTask): void;
}

export interface SimulatedCloud {
  fetch: Fetch;
  hosts: Hosts;
  clock: Clock;
  log: RequestLog;
  scenarios: Scenarios;
  arm(name: ScenarioName, options?: ScenarioOptions): Armed;
  /** Gives tests access to data that no page shows. */
  inside: Cloud;
  close(): Promise<void>;
}

/** Each function returns the routes of one feature. */
const families = [
  authRoutes,
  catalogRoutes,
  videoRoutes,
  deliveryRoutes,
  uploadRoutes,
  libraryRoutes,
  imageRoutes,
  studioRoutes,
  editingRoutes,
  noticeRoutes,
  paymentRoutes,
  rewardRoutes,
  teamRoutes,
  apiKeyRoutes,
  publicApiRoutes,
  ownImageServiceRoutes,
  adminOperationRoutes,
  adminServiceRoutes,
  releaseRoutes,
  demoRoutes,
];

/** Creates the simulated cloud service. Its `fetch` answers a request. */
export function createCloud(o: CloudOptions = {}): SimulatedCloud {
  const hosts: Hosts = {
    cloud: 'https://cloud.davedu.example',
    results: 'https://results.davedu.example',
    images: 'https://images.davedu.example',
    downloads: DOWNLOAD_SITE,
    gateway: 'https://pay.davedu.example',
    ...o.hosts,
  };
  // Without a folder the cloud is meant for tests, so clips are small unless the option says
  // otherwise.
  const smallMedia = o.smallMedia ?? !o.folder;
  const clock = o.clock ?? createClock();
  const { scenarios, take } = createScenarios();
  const logFile = o.folder ? openLogFile(o.folder) : undefined;
  const { log, begin, finish } = createLog(20_000, logFile?.add);
  // The entry of the request whose code is running right now. All requests share this variable,
  // which works only because `during` sets and clears it within one synchronous stretch.
  let atWork: LogEntry | undefined;
  /** Logs the balance changes that `work` makes before its first `await`. Later ones aren't logged. */
  const during = <T>(entry: LogEntry, work: () => T): T => {
    atWork = entry;
    try {
      return work();
    } finally {
      // An async `work` returns its promise at its first `await`, and the entry is cleared then.
      // If it stayed set until the promise settled, balance changes of other requests would land
      // in it.
      atWork = undefined;
    }
  };

  const state = openState(o.folder);
  // The callback hears of balance changes from everywhere. Those made outside `during`, such as
  // while samples are added, find no entry and are dropped from the log.
  const accounts = createAccounts(state, clock, ({ kind, units, wallet }) =>
    atWork?.ledger.push({ kind, amount: amountOf(units), wallet }),
  );
  const pace = o.pace ?? (o.folder ? 'demo' : 'instant');
  const tasks = createTasks(state, clock, accounts, pace);
  const media = createMedia(o.folder, smallMedia);
  // The parts that the others are built from. They must exist first; the complete `cloud` can only
  // be put together after them.
  const base = { hosts, clock, pace, state, accounts, tasks, media };
  const deliveries = createDeliveries(base);
  const uploads = createUploads(base);
  const cloud: Cloud = {
    ...base,
    deliveries,
    uploads,
    catalog: createCatalog(state, accounts),
    images: createImages({ ...base, uploads }),
    rewards: createRewards(base),
    releases: createReleases(base),
    studio: createStudio(base),
    // The arrow function delays the access to `fetch`, which is declared further down. Naming it
    // here directly would throw, because the constant has no value yet.
    fetch: request => fetch(request),
    arm: scenarios.arm,
    // Nobody waits for the file, so a failure is caught and printed here; otherwise it would be an
    // unhandled rejection. Tasks that are going to fail get no video.
    prepareVideo(task) {
      // Tests read only a few of their videos, so in tests a video is made only when it is read.
      if (!smallMedia && !task.failure) deliveries.file(task).catch(error => console.error('A video could not be made:', error));
    },
  };
  addSamples(cloud, o.sampleWorks ?? o.folder !== undefined);
  addSampleServices(cloud);

  // Each family is called once for each cloud, so whatever it sets up before returning its routes
  // lasts as long as the cloud.
  const find = router(families.flatMap((family): Route[] => family(cloud)));

  /** Applies the scenarios that act before a request is handled. Some of them answer the request themselves. */
  const intercept = (request: Request, entry: LogEntry): Response | undefined => {
    const refuse = take('refuse', entry);
    if (refuse) {
      const { status = 503, error = '服务暂时不可用', code, retryAfter, fields } = refuse.options;
      // The delay is given in both spellings, `retryAfter` and `retry_after`. `fields` comes last
      // and can therefore replace any of the others.
      throw new Refusal(Number(status), String(error), {
        ...(code ? { code } : {}),
        ...(retryAfter ? { retryAfter, retry_after: retryAfter } : {}),
        ...(isJson(fields) ? fields : {}),
      });
    }
    const burst = take('burst', entry);
    // Unlike a refusal, this reply is plain text, so a client that expects JSON can't parse it.
    if (burst)
      return new Response('Bad gateway', {
        status: Number(burst.options.status ?? 503),
        headers: { 'Content-Type': 'text/plain' },
      });
    if (take('drop-before', entry)) {
      // Marks the break as intended. `fetch` then passes the error on to the caller instead of
      // answering with status 500.
      entry.broken = 'scenario';
      throw connectionError();
    }
    if (take('not-json', entry)) return new Response('<h1>Welcome</h1>', { headers: { 'Content-Type': 'text/html' } });
    // Ending or switching the session gives no reply of its own. The request goes on, and `answer`
    // reads the session again to see the change.
    if (take('signed-out', entry)) accounts.closeSession(request);
    const switched = take('account-switch', entry);
    if (switched) accounts.switchSession(request, String(switched.options.to ?? 'studio'));
    return undefined;
  };

  const answer = async (request: Request, url: URL, entry: LogEntry, { body, form }: Sent): Promise<Response> => {
    // There must be no `await` between here and the handler. Otherwise the state could change after these checks.
    entry.account = accounts.signedIn(request)?.username ?? '';
    // The route that controls scenarios is exempt from them. An armed refusal would otherwise
    // block the request that manages it.
    const control = url.pathname === '/api/demo/scenario';
    const intercepted = control ? undefined : intercept(request, entry);
    if (intercepted) return intercepted;
    // Comes before the handler, so that it sees tasks and pictures as they are now. Balance
    // changes made here are logged with this request, even if they concern another task.
    tasks.settle();
    cloud.images.settle();

    // Read a second time because a scenario may just have closed or switched the session. The log
    // then names the account that the handler works for.
    const account = accounts.signedIn(request);
    entry.account = account?.username ?? '';
    // Paths outside the cloud's own routes are dealt with before the owner and access checks, so
    // release files and pages need no session.
    if (!isCloudRoute(url.pathname)) {
      if (isReleaseFile(url.pathname)) return releaseFile(o.releases, request, url, name => take(name, entry));
      if (o.pages) return o.pages(request);
      throw new Refusal(501, `页面文件不在云端：${url.pathname}`, { code: 'answered_by_the_desktop' });
    }
    // Comes before the search for a route, so such a path gets its own refusal rather than 404 or
    // 401.
    refuseDesktopRequests(request.method, url, body);
    const owner = request.headers.get(HEADER_NAMES.owner);
    // The header holds the name in encoded form, since a header can't carry characters such as
    // Chinese ones directly. The check is skipped if the header is missing or nobody is signed in.
    if (owner !== null && account && owner !== encodeURIComponent(account.username))
      throw new Refusal(409, '账号已切换', { code: 'account_changed' });
    const found = find(request.method, url.pathname);
    if (!found) throw new Refusal(404, '接口不存在', { code: 'not_found' });
    // `find` tells two failures apart: no route has this path, or the path exists only with other
    // methods.
    if (found === 'method') throw new Refusal(405, '请求方法不支持', { code: 'method_not_allowed' });
    const { access, answer: handle } = found.route;
    allow(access, account);

    // `account` is asserted, not checked: on routes with the access `open` it can be undefined.
    // Their handlers must use `visitor`, whose type admits that.
    const call: Call = {
      ...{ request, url, body, form, params: found.params, query: url.searchParams },
      account: account!,
      visitor: account,
      log: entry,
      scenario: (name, facts) => take(name, entry, facts),
    };
    const result = await handle(call);
    // Plain data gets `ok: true`, which the handler can override with a field of its own. A
    // `Response` is passed on untouched.
    return result instanceof Response ? result : json({ ok: true, ...result });
  };

  const hostAnswer = async (request: Request, url: URL, entry: LogEntry): Promise<Response> => {
    if (url.origin === hosts.cloud) {
      // The body is read before `during` starts, because reading it needs an `await`. After that,
      // `answer` can run its checks and enter the handler without a pause.
      const sent = await readBody(request, entry);
      return during(entry, () => answer(request, url, entry, sent));
    }
    if (url.origin === hosts.results) return signedSource(cloud, request, url);
    if (url.origin === hosts.images) return pictureHost(cloud, request, url);
    if (url.origin === hosts.gateway) return during(entry, () => gatewayHost(cloud, url));
    if (url.origin === hosts.downloads || url.origin === DOWNLOAD_CDN)
      return releaseFile(o.releases, request, url, name => take(name, entry));
    // An unknown origin fails like a host name that can't be resolved, so the caller gets a
    // rejection and not a reply.
    throw connectionError('ENOTFOUND');
  };

  const fetch: Fetch = async request => {
    // A request that was aborted before it got here is rejected without leaving a log entry.
    request.signal.throwIfAborted();
    const url = urlOf(request);
    const entry = begin(request, url);
    let reply: Response;
    try {
      reply = await unlessAborted(request.signal, hostAnswer(request, url, entry));
    } catch (error) {
      entry.error = error instanceof Error ? error.message : String(error);
      if (!(error instanceof Refusal)) {
        if (request.signal.aborted) entry.broken = 'client';
        finish(entry);
        // Broken connections are passed on, as a real `fetch` would reject. Any other error is a
        // fault in the cloud's code, which is printed and answered with 500.
        if (entry.broken || (error as Error).message === 'fetch failed') throw error;
        console.error(`The simulated cloud failed at ${request.method} ${url.pathname}:`, error);
        return json({ ok: false, error: '服务内部错误', code: 'internal_error' }, 500);
      }
      if (typeof error.fields.code === 'string') entry.code = error.fields.code;
      // A refusal takes the same way out as a success, so scenarios that act on replies can affect
      // it too.
      reply = refusalReply(error);
    }
    try {
      return await sendReply(
        reply,
        request,
        entry,
        name => take(name, entry),
        () => finish(entry),
      );
    } catch (error) {
      // Keeps a reason that was already noted, such as `scenario`. Only a break without one is put
      // down to the client.
      entry.broken ??= 'client';
      finish(entry);
      throw error;
    }
  };

  return {
    ...{ fetch, hosts, clock, log, scenarios },
    arm: scenarios.arm,
    inside: cloud,
    async close() {
      media.close();
      state.close();
      logFile?.flush();
      const unused = scenarios.unused();
      // A test proves nothing if the misbehaviour that it armed never happened. In a demonstration that doesn't matter.
      if (unused.length && !o.folder) throw new Error(`Armed, but never met: ${unused.join(', ')}`);
    },
  };
}

/**
 * Lets a request pass or throws. A visitor gets 401 on all but open routes. `super` asks for the
 * primary administrator, so another administrator gets 403 there, while `account` admits anyone
 * signed in.
 */
function allow(access: Route['access'], account: Account | undefined): void {
  if (access === 'open') return;
  if (!account) throw new Refusal(401, '请先登录', { authenticated: false });
  if ((access === 'admin' && account.role !== 'admin') || (access === 'super' && !account.primaryAdmin))
    throw new Refusal(403, '没有权限', { code: 'forbidden' });
}

/**
 * What was sent is in one of the two: a form leaves `body` empty, and anything else leaves `form`
 * null.
 */
type Sent = Pick<Call, 'body' | 'form'>;

async function readBody(request: Request, entry: LogEntry): Promise<Sent> {
  if (!request.body) return { body: {}, form: null };
  const type = request.headers.get('content-type') ?? '';
  // A request's body can be read only once, so the hash and the parsing below both work on these
  // bytes.
  const bytes = new Uint8Array(await request.arrayBuffer());
  const hash = (data: Uint8Array) => createHash('sha256').update(data).digest('hex');
  entry.bodyHash = hash(bytes);
  if (type.startsWith('multipart/form-data')) {
    // The bytes are wrapped in a `Response` to use its form parser. It needs the original content
    // type, which holds the boundary between the fields.
    const form = await new Response(bytes, { headers: { 'Content-Type': type } }).formData();
    // A copy for the log only, in which a file is replaced by its name, type, size and hash. If a
    // name occurs twice, the copy keeps the last value, while `form` keeps both.
    const fields: Json = {};
    for (const [name, value] of form)
      fields[name] =
        typeof value === 'string'
          ? value
          : { name: value.name, type: value.type, size: value.size, sha256: hash(new Uint8Array(await value.arrayBuffer())) };
    entry.body = withoutSecrets(fields);
    return { body: {}, form };
  }
  let body: unknown = {};
  try {
    // An empty body counts as an empty object. The content type isn't checked, so anything that
    // isn't a form must be valid JSON.
    if (bytes.length) body = JSON.parse(new TextDecoder().decode(bytes));
  } catch {
    throw new Refusal(400, '请求内容不是有效的 JSON', { code: 'invalid_json' });
  }
  entry.body = withoutSecrets(body);
  // Handlers can read fields without checking the body first: what `isJson` doesn't accept becomes
  // an empty object, while the log keeps what was sent, without its secrets.
  return { body: isJson(body) ? body : {}, form: null };
}
