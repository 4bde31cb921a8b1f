import { createHash } from 'node:crypto';
import { appendFileSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Fetch } from '../app/road/fetch.ts';
import { headerNames } from '../app/rules/cloud-paths.ts';
import { type Accounts, createAccounts } from './accounts.ts';
import { authRoutes } from './auth.ts';
import { type Catalog, catalogRoutes, createCatalog } from './catalog.ts';
import { type Clock, createClock } from './clock.ts';
import { type Call, isJson, type Json, json, Refusal, type Route, refusalReply, router } from './http.ts';
import { createLog, type LogEntry, type RequestLog, withoutSecrets } from './log.ts';
import { createMedia, type Media, type MediaFile } from './media.ts';
import { addSamples } from './sample.ts';
import { type Armed, createScenarios, type ScenarioName, type ScenarioOptions, type Scenarios } from './scenarios.ts';
import { openState, type State } from './state.ts';
import { createTasks, type Pace, type Tasks, type VideoTask } from './tasks.ts';
import { videoRoutes } from './videos.ts';

/** The origins that the service answers for. */
export interface Hosts {
  cloud: string;
  results: string;
  images: string;
  downloads: string;
  gateway: string;
}

export interface CloudOptions {
  /** Where the state lives between runs; without it everything is in memory. */
  folder?: string;
  clock?: Clock;
  hosts?: Partial<Hosts>;
  /** How long generation takes: `demo` with a folder, `instant` without, unless told otherwise. */
  pace?: Pace;
  /** Clips of one second and few pixels; the usual form without a folder. */
  smallMedia?: boolean;
}

/** What the path families work with. */
export interface Cloud {
  hosts: Hosts;
  clock: Clock;
  state: State;
  accounts: Accounts;
  catalog: Catalog;
  tasks: Tasks;
  media: Media;
  prepareVideo(task: VideoTask): void;
  videoFile(task: VideoTask): Promise<MediaFile>;
}

export interface SimulatedCloud {
  fetch: Fetch;
  hosts: Hosts;
  clock: Clock;
  log: RequestLog;
  scenarios: Scenarios;
  arm(name: ScenarioName, options?: ScenarioOptions): Armed;
  /** For tests that look at records no page shows. */
  inside: Cloud;
  close(): Promise<void>;
}

/** The whole cloud service as one function from request to reply. */
export function createCloud(o: CloudOptions = {}): SimulatedCloud {
  const hosts: Hosts = {
    cloud: 'https://cloud.davedu.example',
    results: 'https://results.davedu.example',
    images: 'https://images.davedu.example',
    downloads: 'https://downloads.davedu.example',
    gateway: 'https://pay.davedu.example',
    ...o.hosts,
  };
  const clock = o.clock ?? createClock();
  const state = openState(o.folder);
  const accounts = createAccounts(state, clock);
  const catalog = createCatalog(state);
  const tasks = createTasks(state, clock, accounts, o.pace ?? (o.folder ? 'demo' : 'instant'));
  const smallMedia = o.smallMedia ?? !o.folder;
  const media = createMedia(o.folder, smallMedia);
  const { scenarios, take } = createScenarios();
  const logFile = o.folder && join(o.folder, 'requests.jsonl');
  if (o.folder) mkdirSync(o.folder, { recursive: true });
  const { log, begin, finish } = createLog(20_000, entry => logFile && appendFileSync(logFile, `${JSON.stringify(entry)}\n`));

  const cloud: Cloud = {
    hosts,
    clock,
    state,
    accounts,
    catalog,
    tasks,
    media,
    videoFile: task =>
      media.clip({
        seed: `${task.id}:${task.take ?? 0}`,
        prompt: task.prompt,
        label: `${task.modelName} · #${task.number}`,
        ratio: task.ratio,
        resolution: task.resolution,
        seconds: task.duration,
        bytes: task.bytes,
      }),
    prepareVideo(task) {
      // In tests most clips are never looked at.
      if (!smallMedia && !task.failure) cloud.videoFile(task).catch(error => console.error('A clip could not be made:', error));
    },
  };
  addSamples(cloud);

  const find = router([authRoutes, catalogRoutes, videoRoutes].flatMap((family): Route[] => family(cloud)));

  const answer = async (request: Request, url: URL, entry: LogEntry): Promise<Response> => {
    const { body, form } = await readBody(request, entry);
    // From here to the handler's first wait nothing else runs: what it reads is what it decides on.
    tasks.settle();
    const account = accounts.signedIn(request);
    entry.account = account?.username ?? '';
    const owner = request.headers.get(headerNames.owner);
    if (owner !== null && account && decodeURIComponent(owner) !== account.username)
      throw new Refusal(409, '账号已切换', { code: 'account_changed' });

    const found = find(request.method, url.pathname);
    if (!found) throw new Refusal(404, '接口不存在', { code: 'not_found' });
    if (found === 'method') throw new Refusal(405, '请求方法不支持', { code: 'method_not_allowed' });
    const { access = 'open', answer: handle } = found.route;
    if (access !== 'open' && !account) throw new Refusal(401, '请先登录', { authenticated: false });
    if ((access === 'admin' && account?.role !== 'admin') || (access === 'super' && !account?.primaryAdmin))
      throw new Refusal(403, '没有权限', { code: 'forbidden' });

    const call: Call = {
      request,
      url,
      params: found.params,
      query: url.searchParams,
      body,
      form,
      account: account!,
      visitor: account,
      log: entry,
      scenario: (name, facts) => take(name, entry, facts),
    };
    const result = await handle(call);
    return result instanceof Response ? result : json({ ok: true, ...result });
  };

  const fetch: Fetch = async request => {
    const url = new URL(request.url);
    const entry = begin(request, url);
    let reply: Response;
    try {
      reply = await answer(request, url, entry);
    } catch (error) {
      if (!(error instanceof Refusal)) {
        finish(entry);
        throw error;
      }
      entry.code = typeof error.fields.code === 'string' ? error.fields.code : undefined;
      entry.error = error.message;
      reply = refusalReply(error);
    }
    entry.status = reply.status;
    finish(entry);
    return reply;
  };

  return {
    fetch,
    hosts,
    clock,
    log,
    scenarios,
    arm: scenarios.arm,
    inside: cloud,
    async close() {
      media.close();
      state.close();
    },
  };
}

async function readBody(request: Request, entry: LogEntry): Promise<{ body: Json; form: FormData | null }> {
  if (!request.body) return { body: {}, form: null };
  const type = request.headers.get('content-type') ?? '';
  const bytes = new Uint8Array(await request.arrayBuffer());
  entry.bodyHash = createHash('sha256').update(bytes).digest('hex');
  if (type.startsWith('multipart/form-data')) {
    const form = await new Response(bytes, { headers: { 'Content-Type': type } }).formData();
    entry.body = Object.fromEntries(
      [...form].map(([name, value]) => [
        name,
        typeof value === 'string' ? value : { name: value.name, type: value.type, size: value.size },
      ]),
    );
    return { body: {}, form };
  }
  let body: unknown = {};
  try {
    if (bytes.length) body = JSON.parse(new TextDecoder().decode(bytes));
  } catch {
    throw new Refusal(400, '请求内容不是有效的 JSON', { code: 'invalid_json' });
  }
  entry.body = withoutSecrets(body);
  return { body: isJson(body) ? body : {}, form: null };
}
