/**
 * One object for the media library, the projects and the results on this computer. It answers the requests that can be answered
 * here, and prepares those that must go to the cloud.
 */
import type { Fetch } from '../road/fetch.ts';
import { matchesOwner } from '../road/owner-guard.ts';
import { userMessageOf } from '../road/user-message.ts';
import { inClass, urlOf } from '../rules/cloud-paths.ts';
import { Failure, refuse } from '../rules/failure.ts';
import { objectOf, own } from '../rules/records.ts';
import { cloudRequest } from './api.ts';
import { type LibraryOptions, MediaLibrary } from './media-library.ts';
import { type LocalProject, LocalProjects } from './projects.ts';
import { requestJson } from './request-json.ts';
import { LocalResults } from './results/local-results.ts';
import { interimRoots } from './root.ts';
import { exists, validId } from './storage.ts';
import { createSubmission, type Submission } from './submission.ts';
import { readRemoteJson } from './transfers/remote-json.ts';

interface LocalFirstOptions extends LibraryOptions {
  /** True (the default) if the cloud may get a receipt for each saved video. */
  allowReceipts?: boolean;
}

export interface LocalFirst extends Pick<Submission, 'prepare'> {
  readonly library: MediaLibrary;
  readonly projects: LocalProjects;
  readonly results: LocalResults;
  /** Answers a request, or returns null if it has to go to the cloud. */
  handle(request: Request): Promise<Response | null>;
  /** Opens the library, and chooses its root unless one is given. Wait for this before the first request. */
  init(root?: string): Promise<void>;
  close(): void;
}

/**
 * Opens the temporary libraries that earlier runs used while the library `open` was out of reach. Pages don't show them, but
 * pictures and videos that were ordered there are still saved there.
 */
export async function openInterim(
  options: LocalFirstOptions,
  open: MediaLibrary,
): Promise<{ recover(owner: string): Promise<unknown>; close(): void }> {
  const roots = await interimRoots(options.configFile, open.root).catch(() => []);
  const all = roots.map(root => ({ root, ...createLocalFirst({ ...options, root }) }));
  await Promise.all(all.map(one => one.init(one.root)));
  open.interim = all.map(({ library }) => library);
  return {
    recover: owner =>
      Promise.all(
        all.map(async ({ library, results }) => {
          if (owner && (await exists(library.accountRoot(owner)))) await results.recover(owner);
        }),
      ),
    close() {
      for (const one of all) one.close();
    },
  };
}

const refused = (message: string, status = 400) => new Failure(message, { status });
const LARGEST_MIGRATION = 50;

export function createLocalFirst(options: LocalFirstOptions): LocalFirst {
  const { origin, networkFetch, allowReceipts } = options;
  const library = new MediaLibrary(options);
  const projects = new LocalProjects({ library, networkFetch });
  const results = new LocalResults({ library, networkFetch, allowReceipts });

  const getProject = async (owner: string, id: string): Promise<LocalProject | undefined> =>
    own((await projects.snapshot(owner)).projects, id);

  /** Finds a task's project, even a removed one if the task already belonged to it. Otherwise the paid video couldn't be kept. */
  const getResultProject = async (owner: string, id: string, taskId: string): Promise<LocalProject | null> => {
    library.assertOwner(owner);
    const records = await projects.snapshot(owner);
    const active = own(records.projects, id);
    if (active) return active;
    const retired = own(records.retiredProjects ?? {}, id);
    if (!taskId || !retired) return null;
    const { data } = await results.snapshot(owner);
    library.assertOwner(owner);
    const bound = Object.values(data.results).some(row => row.protocol === 2 && row.projectId === id && row.taskId === taskId);
    return bound ? retired : null;
  };

  /** For the library's own requests: copies media that is already on this computer instead of fetching it again. */
  const localFirstFetch: Fetch = async request => {
    if (urlOf(request).origin === origin && inClass(request, 'localFirst')) {
      const answered = (await results.handle(request)) ?? (await library.handle(request));
      if (answered) return answered;
    }
    return networkFetch(request);
  };

  library.networkFetch = localFirstFetch;
  library.resultNetworkFetch = networkFetch;
  library.getProject = getProject;
  library.getResultProject = getResultProject;
  const { prepare, registerCloudProject } = createSubmission({ library, getProject, results, networkFetch });

  const signedIn = (request: Request): string => {
    const owner = library.getOwner();
    library.assertOwner(owner);
    if (!matchesOwner(request, owner, true)) throw refused('账号已切换');
    return owner;
  };

  /** Creates an asset only in the cloud, not on this computer. */
  async function createInCloud(request: Request): Promise<Response> {
    const owner = signedIn(request);
    const { projectId } = await requestJson(request.clone());
    await registerCloudProject(owner, projectId, request.signal);
    return networkFetch(request);
  }

  /** Copies assets from the cloud's library to this computer. The originals stay in the cloud. */
  async function migrate(request: Request): Promise<Response> {
    const owner = signedIn(request);
    const { ids } = await requestJson(request);
    if (!Array.isArray(ids) || ids.length < 1 || ids.length > LARGEST_MIGRATION || !ids.every(id => validId(id)))
      throw refused('每次可迁移 1–50 份素材');
    const outcomes = new Map<string, string | true>(ids.map(id => [id, '迁移未完成']));
    const waiting = [...outcomes.keys()];
    const copy = async (id: string): Promise<void> => {
      library.assertOwner(owner);
      request.signal.throwIfAborted();
      const record = cloudRequest(library, owner, `/api/library/assets/${id}`, request.signal);
      const asset = objectOf(objectOf(await readRemoteJson(networkFetch, record, library.transferPolicy.statusMs))['asset']);
      if (asset['id'] !== id) throw new Failure('云端素材读取失败');
      const { contentHash, version } = asset;
      const proof = typeof contentHash === 'string' ? { _expectedHash: contentHash } : {};
      const input = { ...asset, ...proof, _cloudVersion: Math.max(0, (Number(version) || 0) - 1) };
      await library.saveAsset(owner, input, null, request, { migration: true });
    };
    const work = async () => {
      for (let id = waiting.shift(); id !== undefined; id = waiting.shift()) {
        const outcome = await copy(id).then(
          () => true as const,
          error => userMessageOf(error, '迁移未完成'),
        );
        outcomes.set(id, outcome);
      }
    };
    await Promise.all(Array.from({ length: library.transferPolicy.migrationConcurrency }, work));
    const entries = [...outcomes];
    return Response.json({
      ok: true,
      saved: entries.filter(([, outcome]) => outcome === true).map(([id]) => id),
      failed: entries.filter(([, outcome]) => outcome !== true).map(([id, error]) => ({ id, error })),
      cloudOriginalsKept: true,
    });
  }

  const answering = async (request: Request, answer: (request: Request) => Promise<Response>): Promise<Response> => {
    try {
      return await answer(request);
    } catch (error) {
      const { status } = objectOf({ ...(error as object) });
      const known = typeof status === 'number' && status >= 400 && status <= 599;
      return refuse(known ? status : 400, userMessageOf(error, String(error)));
    }
  };

  async function handle(request: Request): Promise<Response | null> {
    const url = urlOf(request);
    const posted = request.method === 'POST' && url.origin === origin ? url.pathname : '';
    if (posted === '/api/library/assets' && url.searchParams.get('storage') === 'cloud') return answering(request, createInCloud);
    const answered = (await results.handle(request)) ?? (await projects.handle(request));
    if (answered) return answered;
    return posted === '/api/desktop-local/migrate' ? answering(request, migrate) : library.handle(request);
  }

  return { library, projects, results, handle, prepare, init: root => library.init(root), close: () => results.close() };
}
