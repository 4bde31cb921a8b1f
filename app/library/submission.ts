/**
 * Prepares a generation request for the cloud: ties its video to a project, registers the project with the cloud, and uploads
 * temporary copies of the local files that the request refers to.
 */
import { replyJson } from '../road/whole-response.ts';
import type { Fetch } from '../road/fetch.ts';
import { inClass, urlOf } from '../rules/cloud-paths.ts';
import { Failure } from '../rules/failure.ts';
import { isObject, objectOf, own, setOwn } from '../rules/records.ts';
import type { LibraryAsset } from './asset.ts';
import type { MediaLibrary } from './media-library.ts';
import { type PreparedReference, preparationStep, withStatus } from './preparation.ts';
import type { LocalProject } from './projects.ts';

export { type PreSubmitFailure, preparationFailure, preparationStep } from './preparation.ts';

/** How long the cloud's temporary copy of a reference is used again. */
const COPY_LASTS_MS = 900_000;
/** Longer texts are prompts or embedded data, not addresses. */
const LONGEST_ADDRESS = 2000;

const REFERENCE_TYPES: ReadonlySet<unknown> = new Set([
  'reference_image',
  'reference_voice',
  'reference_video',
  'first_frame',
  'last_frame',
  'image_url',
]);

interface SubmissionOptions {
  library: MediaLibrary;
  getProject(owner: string, id: string): Promise<LocalProject | undefined>;
  /** Records the project of a video submission. Ignores other requests. */
  results: { bindSubmission(request: Request, body: unknown): Promise<unknown> };
  /** Sends a request straight to the cloud, past everything that answers on this computer. */
  networkFetch: Fetch;
}

export interface Submission {
  /** Returns the request to send: the same one if there was nothing to change. */
  prepare(request: Request): Promise<Request>;
  /** Tells the cloud the id of a local project. The project's name stays on this computer. */
  registerCloudProject(owner: string, id: unknown, signal?: AbortSignal): Promise<void>;
}

/** Reads the reply to its end. Stopping early would close the connection, and the paid request needs it next. */
const readToEnd = (reply: Response) => replyJson(reply);

function publicAddress(value: unknown): string {
  const url = typeof value === 'string' ? URL.parse(value) : null;
  if (url && /^https?:$/.test(url.protocol) && !url.username && !url.password) return value as string;
  throw new Failure('参考素材临时上传失败，请重试', { code: 'invalid_upload_response' });
}

export function createSubmission({ library, getProject, results, networkFetch }: SubmissionOptions): Submission {
  const { origin } = library;
  /** Copies in the cloud, by account, asset and version. */
  const published = new Map<string, { url: string; until: number }>();

  const send = (owner: string, path: string, body: FormData | object, signal?: AbortSignal) => {
    const headers = new Headers({ 'X-Workspace-Owner': encodeURIComponent(owner) });
    if (!(body instanceof FormData)) headers.set('Content-Type', 'application/json');
    const content = body instanceof FormData ? body : JSON.stringify(body);
    return networkFetch(new Request(origin + path, { method: 'POST', headers, body: content, signal }));
  };

  async function registerCloudProject(owner: string, id: unknown, signal?: AbortSignal): Promise<void> {
    if (!id) return;
    const project = await preparationStep('local_project_read', async () => {
      const found = await getProject(owner, String(id));
      library.assertOwner(owner);
      return found;
    });
    if (!project || project.cloudOriginal) return;
    await preparationStep('cloud_project_registration', async () => {
      const reply = await send(owner, '/api/library/workflow', { id: project.id, name: '本地项目' }, signal);
      await readToEnd(reply);
      if (!reply.ok) throw withStatus(new Failure('生成服务尚未确认本地项目归属，请重试'), reply.status);
      library.assertOwner(owner);
    });
  }

  async function upload(owner: string, asset: LibraryAsset, file: Blob, signal: AbortSignal): Promise<string> {
    const form = new FormData();
    form.append('file', file, asset.originalName || asset.name);
    form.append('originalName', asset.name);
    const path = asset.kind === 'audio' || asset.kind === 'video' ? '/api/upload-media' : '/api/upload-image';
    const reply = await send(owner, path, form, signal);
    if (!reply.ok) {
      await readToEnd(reply);
      throw withStatus(new Failure('参考素材临时上传失败，请重试'), reply.status);
    }
    const { image, media } = objectOf(await replyJson(reply));
    library.assertOwner(owner);
    return publicAddress(objectOf(image)['url'] || objectOf(media)['url']);
  }

  /** The address under which the cloud can read a local file. */
  async function publish(
    owner: string,
    asset: LibraryAsset,
    url: URL,
    signal: AbortSignal,
    reference: PreparedReference,
  ): Promise<string> {
    const version = url.searchParams.has('version') ? Number(url.searchParams.get('version')) : asset.version;
    const small = url.searchParams.get('thumbnail') === '1' ? ':thumbnail' : '';
    const key = `${owner}:${asset.id}:${version}${small}`;
    const known = published.get(key);
    if (known && known.until > Date.now()) return known.url;
    const read = async () => {
      const stored = await library.content(new Request(url, { signal }), owner, asset, version);
      const file = await stored.blob();
      library.assertOwner(owner);
      return file;
    };
    const file = await preparationStep('local_reference_read', read, reference);
    const copy = await preparationStep('local_reference_upload', () => upload(owner, asset, file, signal), reference);
    published.set(key, { url: copy, until: Date.now() + COPY_LASTS_MS });
    return copy;
  }

  /** Replaces the addresses of local files in the body. Returns true if there were any. */
  async function publishAll(owner: string, body: unknown, signal: AbortSignal): Promise<boolean> {
    const { assets } = await preparationStep('local_catalog_read', () => library.snapshot(owner));
    let changed = false;
    // Count all references, including public ones: the error message must name the position that the user sees.
    let count = 0;
    const copyOf = async (text: string, reference: number): Promise<string> => {
      if (text.length > LONGEST_ADDRESS || !URL.canParse(text, origin)) return text;
      const url = new URL(text, origin);
      const id = url.origin === origin && /^\/api\/library\/assets\/([\w-]+)\/content$/.exec(url.pathname)?.[1];
      const asset = id ? own(assets, id) : undefined;
      if (!asset) return text;
      changed = true;
      return publish(owner, asset, url, signal, { index: reference || ++count, type: asset.kind });
    };
    const walk = async (value: unknown, reference: number): Promise<void> => {
      if (typeof value !== 'object' || value === null) return;
      const inside = isObject(value) && REFERENCE_TYPES.has(value['type']) ? ++count : reference;
      const fields = value as Record<string, unknown>;
      for (const [name, inner] of Object.entries(fields)) {
        if (typeof inner === 'string') setOwn(fields, name, await copyOf(inner, inside));
        else await walk(inner, inside);
      }
    };
    await walk(body, 0);
    return changed;
  }

  async function prepare(request: Request): Promise<Request> {
    const owner = library.getOwner();
    const json = request.headers.get('content-type')?.includes('application/json');
    if (!owner || !json || urlOf(request).origin !== origin || !inClass(request, 'prepared')) return request;
    const { signal } = request;

    const body = await preparationStep('local_request_read', async () => {
      const read: unknown = await request.clone().json();
      library.assertOwner(owner);
      return read;
    });
    await preparationStep('local_task_binding', () => results.bindSubmission(request, body));
    const { projectId } = objectOf(body);
    if (typeof projectId === 'string') await registerCloudProject(owner, projectId, signal);

    return preparationStep('local_request_build', async () => {
      const changed = await publishAll(owner, body, signal);
      library.assertOwner(owner);
      if (!changed) return request;
      const headers = new Headers(request.headers);
      headers.delete('content-length');
      return new Request(request.url, { method: request.method, headers, body: JSON.stringify(body), signal });
    });
  }

  return { prepare, registerCloudProject };
}
