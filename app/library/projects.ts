/**
 * Answers the pages' requests for the account's projects and their documents from this computer. Projects that only the cloud has
 * are added to the list, and their documents are copied when they are first used. The projects in the cloud don't change.
 */
import { randomUUID } from 'node:crypto';
import { isAbsolute } from 'node:path';
import type { Fetch } from '../road/fetch.ts';
import { matchesOwner } from '../road/owner-guard.ts';
import { urlOf } from '../rules/cloud-paths.ts';
import { Failure, refuse } from '../rules/failure.ts';
import { isId, isObject, type JsonObject, objectOf, own, setOwn, stringOf } from '../rules/records.ts';
import { defaultConfig, validatePromptConfig } from '../rules/workflow-core.ts';
import { cloudRequest } from './api.ts';
import { requestJson } from './request-json.ts';
import type { MediaLibrary } from './media-library.ts';
import { describeFailure, type StorageStage, storageStep, writeProject } from './project-disk.ts';
import { type ProjectRemoved, removeProject } from './project-removal.ts';
import { reach } from './reach.ts';
import { LocalIndexFailure, recordCache, readRecord, refuseNewer } from '../disk/record-file.ts';
import { atomicJson } from './storage.ts';
import { readRemoteJson } from './transfers/remote-json.ts';

type ProjectKind = 'studio' | 'canvas';

export interface LocalProject {
  id: string;
  name: string;
  /** A project without this field is a "studio" project. */
  projectKind?: ProjectKind;
  createdAt?: string;
  /** Changes on rename and on each new revision of a document. */
  updatedAt?: string;
  /** An absolute path. */
  localFolder?: string;
  /** Set when the project was copied from the cloud's list. All fields that the cloud gave are kept. */
  cloudOriginal?: true;
}

export interface ProjectDocumentRecord {
  revision: number;
  /** The id of the change that made this revision. A page that repeats the change sends the same id. */
  mutationId: string;
  value: unknown;
}

/** The account's file "项目与草稿.json". */
export interface ProjectRecords {
  version: 1;
  projects: Record<string, LocalProject>;
  /** Keyed by "<project id>:config" and "<project id>:draft". */
  documents: Record<string, ProjectDocumentRecord>;
  /** Ids that are never used again. */
  removed: string[];
  /** Removed projects whose records were kept, so that videos already ordered for them are still saved. */
  retiredProjects?: Record<string, LocalProject & { deletedAt: string }>;
}

const refused = (message: string, status: number) => new Failure(message, { status });
const done = (fields: object) =>
  Response.json({ ok: true, storage: 'local', ...fields }, { headers: { 'Cache-Control': 'no-store' } });
const projectId = (value: unknown): value is string => isId(value, 100);
const trimmed = (value: unknown) => stringOf(value).trim();
const goodName = (name: string) => name.length >= 1 && name.length <= 120;

/**
 * Fields that are refused: a page can't name a folder. It sends a token for the folder that the user chose in the system's
 * dialog.
 */
const FOLDER_FIELDS = ['folder', 'root', 'parent', 'path', 'localFolder', 'directory', 'projectRoot', 'storageRoot'];

const DOCUMENT_KINDS = ['config', 'draft'] as const;
type DocumentKind = (typeof DOCUMENT_KINDS)[number];
const isDocumentKind = (value: unknown): value is DocumentKind => DOCUMENT_KINDS.includes(value as DocumentKind);

function checkDraft(value: unknown): JsonObject {
  const { version, text, assets } = objectOf(value);
  const good =
    isObject(value) &&
    version === 1 &&
    typeof text === 'string' &&
    text.length <= 200_000 &&
    Array.isArray(assets) &&
    assets.length <= 5000 &&
    JSON.stringify(value).length <= 4_000_000;
  if (!good) throw refused('项目草稿格式无效或过大', 400);
  return value;
}

/** The parts of one request. */
interface Asked {
  request: Request;
  owner: string;
  area: string;
  id?: string;
  kind?: string;
  rest: string[];
  /** Read only this computer, and don't ask the cloud. */
  fromDisk: boolean;
}

/** What was read from the cloud before entering the write queue. */
interface CloudCopy {
  project?: JsonObject;
  document?: JsonObject;
}

interface LocalProjectsOptions {
  library: MediaLibrary;
  /** Sends a request straight to the cloud, past everything that answers on this computer. */
  networkFetch: Fetch;
}

export class LocalProjects {
  private readonly library: MediaLibrary;
  private readonly networkFetch: Fetch;
  private readonly cache = recordCache<ProjectRecords>();

  constructor({ library, networkFetch }: LocalProjectsOptions) {
    this.library = library;
    this.networkFetch = networkFetch;
  }

  /**
   * A copy of the records, to change and commit inside the write queue. Documents are shared with readers: replace one, never
   * change it.
   */
  async read(owner: string): Promise<{ file: string; data: ProjectRecords }> {
    const { projects, documents, removed, retiredProjects, ...more } = await this.snapshot(owner);
    const data: ProjectRecords = {
      ...more,
      projects: structuredClone(projects),
      documents: { ...documents },
      removed: [...removed],
      ...(retiredProjects && { retiredProjects: structuredClone(retiredProjects) }),
    };
    return { file: this.library.projectsPath(owner), data };
  }

  /** Returns the records for reading only. Never change them: all readers share them. */
  snapshot(owner: string): Promise<Readonly<ProjectRecords>> {
    const file = this.library.projectsPath(owner);
    return this.step(owner, 'project_records_read', () => this.cache(file, () => readRecords(file)));
  }

  /** Writes the records. If a project is named, its folder, files and catalog entry are written first. */
  async commit(
    owner: string,
    file: string,
    data: ProjectRecords,
    projectId?: string,
    location: { parent?: string } = {},
  ): Promise<void> {
    this.library.assertOwner(owner);
    const project = projectId === undefined ? undefined : own(data.projects, projectId);
    if (project) {
      const key = `${project.id}:draft`;
      const last = own((await this.snapshot(owner)).documents, key);
      await writeProject(this.library, owner, project, own(data.documents, key), last, location.parent);
    }
    await this.step(owner, 'project_records_write', () => atomicJson(file, data));
    await this.cache.keep(file, data);
  }

  /** Call it inside the write queue, with the `file` and `data` that `read` returned there. */
  remove(owner: string, id: string, file: string, data: ProjectRecords, keepPendingResults: boolean): Promise<ProjectRemoved> {
    return removeProject(this.library, owner, id, file, data, keepPendingResults);
  }

  async handle(request: Request): Promise<Response | null> {
    const url = urlOf(request);
    if (url.origin !== this.library.origin || !url.pathname.startsWith('/api/library/')) return null;
    const [area = '', id, kind, ...rest] = url.pathname.slice('/api/library/'.length).split('/');
    if (!['projects', 'workflow'].includes(area) || (area === 'workflow' && id === 'templates' && kind !== undefined))
      return null;
    try {
      const owner = this.library.getOwner();
      this.library.assertOwner(owner);
      if (!matchesOwner(request, owner, false)) throw refused('账号已切换，请重新打开项目', 409);
      const fromDisk = request.method === 'GET' && url.searchParams.get('storage') === 'local';
      const asked: Asked = { request, owner, area, id, kind, rest, fromDisk };
      const lists = request.method === 'GET' && area === 'projects' && id === undefined;
      return done(await (lists ? this.list(asked) : this.answer(asked)));
    } catch (error) {
      const { message, localFailure } = describeFailure(error);
      const { status } = objectOf({ ...(error as object) });
      const known = typeof status === 'number' && status >= 400 && status <= 599;
      return refuse(known ? status : 500, message, localFailure && { localFailure });
    }
  }

  private step<T>(owner: string, stage: StorageStage, action: () => Promise<T>): Promise<T> {
    return storageStep(this.library, owner, stage, this.library.accountRoot(owner), action);
  }

  private async remote(owner: string, path: string, signal: AbortSignal): Promise<JsonObject> {
    const request = cloudRequest(this.library, owner, path, signal);
    const reply = await readRemoteJson(this.networkFetch, request, this.library.transferPolicy.statusMs);
    this.library.assertOwner(owner);
    return objectOf(reply);
  }

  private async cloudProjects(owner: string, signal: AbortSignal): Promise<JsonObject[] | null> {
    const { projects } = await this.remote(owner, '/api/library/projects', signal);
    return Array.isArray(projects) ? projects.filter(isObject) : null;
  }

  private async list({ request, owner, fromDisk }: Asked): Promise<object> {
    const { library } = this;
    const cloud = fromDisk ? [] : await this.cloudProjects(owner, request.signal).catch(() => null);
    library.assertOwner(owner);
    return library.exclusive(async () => {
      const { file, data } = await this.read(owner);
      const added = (cloud ?? []).map(project => this.adopt(data, project));
      if (added.some(Boolean)) await this.commit(owner, file, data);
      const folderOf = ({ id, localFolder }: LocalProject) => library.lastFolder(owner, id) ?? localFolder;
      return {
        projects: Object.values(data.projects).map(project => ({ ...project, localFolder: folderOf(project) })),
        cloudWarning: cloud ? '' : '云端旧项目暂时无法读取，本机项目仍可使用',
        safeProjectDeletion: true,
        confirmedProjectDeletion: true,
        projectKinds: true,
      };
    });
  }

  /** Adds a project from the cloud to the records, unless they already have it or it was removed here. */
  private adopt(data: ProjectRecords, project: JsonObject): LocalProject | undefined {
    const { id } = project;
    if (!projectId(id) || own(data.projects, id) || data.removed.includes(id)) return undefined;
    const copy: LocalProject = { ...project, id, name: stringOf(project['name']), cloudOriginal: true };
    setOwn(data.projects, id, copy);
    return copy;
  }

  /** Reads the request and the cloud before it enters the write queue, so that other changes don't have to wait for them. */
  private async answer(asked: Asked): Promise<object> {
    const { request, owner, id } = asked;
    const { library } = this;
    const body = await readBody(request);
    const cloud = projectId(id) && request.method !== 'DELETE' ? await this.readCloud(asked, id) : {};
    // The disk of the chosen folder may be slow, so wait for it before the queue, as `exclusiveIn` does for known projects.
    if (id === undefined)
      await this.chosenFolder(owner, body['folderToken'])
        .then(reach)
        .catch(() => {});
    return library.exclusiveIn(owner, [id], async () => {
      library.assertOwner(owner);
      request.signal.throwIfAborted();
      const { file, data } = await this.read(owner);
      if (request.method === 'POST' && id === undefined) return this.create(owner, file, data, body);
      return this.change(asked, file, data, body, cloud);
    });
  }

  private async readCloud({ request, owner, area, kind, fromDisk }: Asked, id: string): Promise<CloudCopy> {
    const { projects, documents, removed } = await this.snapshot(owner);
    if (removed.includes(id)) throw refused('本地项目已删除', 404);
    if (fromDisk) return {};
    const known = own(projects, id);
    const project = known ? undefined : (await this.cloudProjects(owner, request.signal))?.find(found => found['id'] === id);
    const wanted = area === 'workflow' && isDocumentKind(kind) && !own(documents, `${id}:${kind}`);
    if (!wanted || !(project || known?.cloudOriginal)) return { project };
    return { project, document: await this.remote(owner, `/api/library/workflow/${id}/${kind}`, request.signal) };
  }

  private async create(owner: string, file: string, data: ProjectRecords, body: JsonObject): Promise<object> {
    const { id = randomUUID(), projectKind = 'studio', folderToken } = body;
    const name = trimmed(body['name']);
    if (projectKind !== 'studio' && projectKind !== 'canvas') throw refused('项目类型无效', 400);
    if (FOLDER_FIELDS.some(field => Object.hasOwn(body, field))) throw refused('请使用原生文件夹选择器设置项目保存位置', 400);
    if (!projectId(id) || !goodName(name)) throw refused('项目编号或名称无效', 400);
    if (data.removed.includes(id)) throw refused('此项目已删除，请使用新编号创建', 409);
    const existing = own(data.projects, id);
    if (existing) {
      if (existing.name !== name || (existing.projectKind ?? 'studio') !== projectKind)
        throw refused('创建请求编号已用于其他项目', 409);
      return { project: existing };
    }
    const parent = Object.hasOwn(body, 'folderToken') ? await this.chosenFolder(owner, folderToken) : undefined;
    const now = new Date().toISOString();
    const project: LocalProject = { id, name, projectKind, createdAt: now, updatedAt: now };
    setOwn(data.projects, id, project);
    data.documents[`${id}:config`] ??= { revision: 0, mutationId: '', value: defaultConfig() };
    await this.commit(owner, file, data, id, { parent });
    return { project };
  }

  private async chosenFolder(owner: string, token: unknown): Promise<string> {
    const { resolveProjectLocation } = this.library.options;
    const lost = () => refused('文件夹选择已取消或失效，请重新选择', 400);
    if (typeof token !== 'string' || !token || !resolveProjectLocation) throw lost();
    const folder = await resolveProjectLocation(owner, token);
    this.library.assertOwner(owner);
    if (typeof folder !== 'string' || !isAbsolute(folder)) throw lost();
    return folder;
  }

  private async change(
    { request, owner, area, id, kind, rest, fromDisk }: Asked,
    file: string,
    data: ProjectRecords,
    body: JsonObject,
    cloud: CloudCopy,
  ): Promise<object> {
    const { method } = request;
    if (!projectId(id)) throw refused('项目编号无效', 400);
    if (area === 'projects' && kind !== undefined) throw refused('项目接口不存在', 404);
    if (area === 'projects' && method === 'DELETE') {
      if (!matchesOwner(request, owner, true)) throw refused('请刷新项目列表后重试', 409);
      return this.remove(owner, id, file, data, body['keepPendingResults'] === true);
    }
    if (data.removed.includes(id)) throw refused('本地项目已删除', 404);
    const project = own(data.projects, id) ?? (cloud.project && this.adopt(data, cloud.project));
    if (!project) throw refused('项目不存在或不属于当前账号', 404);

    if (area === 'projects') {
      if (method !== 'PUT') throw refused('不支持的操作', 405);
      const name = trimmed(body['name']);
      if (!goodName(name)) throw refused('项目名称需为 1–120 个字符', 400);
      Object.assign(project, { name, updatedAt: new Date().toISOString() });
      await this.commit(owner, file, data, id);
      return { project };
    }

    if (!isDocumentKind(kind) || rest.length) throw refused('项目接口不存在', 404);
    const stored = own(data.documents, `${id}:${kind}`);
    if (fromDisk) return { project, ...(stored ?? { revision: 0, mutationId: '', value: null }) };
    let document = stored ?? firstDocument(kind, cloud.document);
    if (method === 'PUT') {
      const next = nextDocument(kind, document, body);
      if (next !== document) project.updatedAt = new Date().toISOString();
      document = next;
    } else if (method !== 'GET') throw refused('不支持的操作', 405);
    data.documents[`${id}:${kind}`] = document;
    const written = this.commit(owner, file, data, id);
    if (method === 'PUT') await written;
    // Reading writes too: it restores folders and script files that are missing on the disk. If that fails because the disk is
    // full or not connected, or because the index is damaged, the project still opens.
    else await written.catch(() => this.commit(owner, file, data)).catch(() => this.library.assertOwner(owner));
    const { revision, mutationId, value } = document;
    return { project, revision, mutationId, value };
  }
}

async function readRecords(file: string): Promise<ProjectRecords> {
  const found = await readRecord<Partial<ProjectRecords>>(file, {});
  refuseNewer(found, '本地项目记录');
  const { projects = {}, documents = {}, removed = [] } = objectOf(found) as Partial<ProjectRecords>;
  if (!isObject(found) || !isObject(projects) || !isObject(documents) || !Array.isArray(removed))
    throw new LocalIndexFailure('invalid_json', new Error('Invalid project records'));
  return { ...found, version: 1, projects, documents, removed };
}

async function readBody(request: Request): Promise<JsonObject> {
  if (request.method === 'POST' || request.method === 'PUT') return requestJson(request);
  if (request.method !== 'DELETE') return {};
  const text = await request.text();
  try {
    return objectOf(text ? JSON.parse(text) : {});
  } catch {
    throw refused('删除请求格式无效', 400);
  }
}

function firstDocument(kind: DocumentKind, cloud: JsonObject | undefined): ProjectDocumentRecord {
  if (!cloud) return { revision: 0, mutationId: '', value: kind === 'config' ? defaultConfig() : null };
  const { revision, mutationId, value = null } = cloud;
  return { revision: Number.isSafeInteger(revision) ? Number(revision) : 0, mutationId: stringOf(mutationId), value };
}

/** Returns the document after a page's change. Returns it unchanged if the page only repeats a change that is already saved. */
function nextDocument(kind: DocumentKind, document: ProjectDocumentRecord, body: JsonObject): ProjectDocumentRecord {
  const { revision, mutationId } = body;
  if (!projectId(mutationId) || !Number.isSafeInteger(revision) || Number(revision) < 0)
    throw refused('保存版本或请求编号无效', 400);
  const value = kind === 'config' ? validatePromptConfig(body['value'], Number(revision)) : checkDraft(body['value']);
  if (mutationId === document.mutationId) {
    if (JSON.stringify(value) !== JSON.stringify(document.value)) throw refused('请求编号已使用，不能更改原请求内容', 409);
    return document;
  }
  if (revision !== document.revision) throw refused('另一页面已更新项目，请读取最新本地版本', 409);
  return { revision: document.revision + 1, mutationId, value };
}
