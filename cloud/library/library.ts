/*
 * Serves an account's projects, library assets and personal skills from three state tables keyed
 * by project id, asset id and username. A request for a single project or asset first passes an
 * ownership check, and then the stored record is turned into a view without its internal fields.
 * An asset record holds no bytes: its file is found on reading, from an upload, from a finished
 * task or from a painted picture. Personal skills sync by a revision number, which a writer must
 * have read before its change is accepted.
 */
import { sniff } from '../../app/rules/media-types.ts';
import { personalSkillDigest, type PersonalSkillRecord } from '../../app/rules/skill-record.ts';
import { defaultConfig } from '../../app/rules/workflow-core.ts';
import { isPictureUpload } from '../core/desktop-paths.ts';
import { type Call, isJson, type Json, listOf, Refusal, type Route, text } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import { type MediaFile, serveFile } from '../media/media.ts';

export interface CloudProject {
  id: string;
  username: string;
  name: string;
  projectKind: string;
  createdAt: number;
  updatedAt: number;
  /** The project is on the user's disk. The cloud keeps this entry to tell which tasks belong to the project. */
  local?: true;
  /**
   * Keyed by the last part of the document's path, `config` or `draft`.
   */
  documents?: Record<string, { revision: number; mutationId: string; value: unknown }>;
}

export interface CloudAsset {
  id: string;
  username: string;
  projectId: string;
  kind: string;
  name: string;
  prompt: string;
  /**
   * New assets start at 1. The content route refuses a request for another version.
   */
  version: number;
  createdAt: number;
  /** The task whose video this is. */
  taskId?: string;
  /** The address of a picture that a page has sent. */
  upload?: string;
  sourceImageId?: string;
  textPurpose?: string;
}

export interface Skills {
  /**
   * Grows by one with each accepted change. A client sends back the revision that it last read.
   */
  revision: number;
  savedAt?: number;
  records: Record<string, PersonalSkillRecord>;
}

const time = (ms: number) => new Date(ms).toISOString();
/**
 * Compared with the length of the record's JSON text, so it counts UTF-16 units: 67,108,864 of
 * them still pass.
 */
const LARGEST_SKILL = 64 * 1024 * 1024;

export const libraryRoutes = (cloud: Cloud): Route[] => {
  const { state, clock } = cloud;
  const projects = state.table<CloudProject>('projects');
  const assets = state.table<CloudAsset>('assets');
  const skills = state.table<Skills>('skills');

  // An absent project and one of another account get the same 404, so the answer doesn't show that
  // the id exists.
  const ownProject = (call: Call): CloudProject => {
    const project = projects.get(call.params.id!);
    if (!project || project.username !== call.account.username)
      throw new Refusal(404, '项目不存在', { code: 'project_not_found' });
    return project;
  };
  const ownAsset = (call: Call): CloudAsset => {
    const asset = assets.get(call.params.id!);
    if (!asset || asset.username !== call.account.username) throw new Refusal(404, '素材不存在', { code: 'asset_not_found' });
    return asset;
  };
  // Tries the sources in order: the sent picture, then the task's video, then a painted picture.
  // An upload that can't be found falls through to the next source instead of failing. The asset's
  // id is the seed of the painted picture, so repeated reads ask for the same one.
  const fileOf = async (asset: CloudAsset): Promise<MediaFile> => {
    const sent = asset.upload && (await cloud.uploads.bytesOf(asset.upload));
    if (sent) return sent;
    const task = asset.taskId ? cloud.tasks.tasks.get(asset.taskId) : undefined;
    if (task) return cloud.deliveries.file(task);
    return cloud.media.picture({ seed: asset.id, prompt: asset.prompt || asset.name, width: 768, height: 1024, type: 'png' });
  };
  // Takes `username`, `taskId` and `upload` out of the answer and puts `taskId` back only for
  // assets with a file. `updatedAt` repeats the creation time.
  const viewOf = async (asset: CloudAsset): Promise<Json> => {
    const { username, taskId, upload, ...fields } = asset;
    const times = { createdAt: time(asset.createdAt), updatedAt: time(asset.createdAt) };
    // A prompt is plain text, so this returns before `fileOf` would paint a picture for it.
    if (asset.kind === 'prompt') return { ...fields, ...times, dataUrl: '' };
    const file = await fileOf(asset);
    return {
      ...fields,
      ...times,
      ...(taskId ? { taskId } : {}),
      mimeType: file.type,
      size: file.size,
      contentHash: file.sha256,
      dataUrl: `/api/library/assets/${encodeURIComponent(asset.id)}/content?version=${asset.version}`,
    };
  };
  // Stores a picture that arrives as a data URL in the body. The caller must have checked that the
  // id is free, because `assets.set` would replace an existing record.
  const keepPicture = async ({ body, account: { username } }: Call, id: string): Promise<CloudAsset> => {
    // The bytes are what follows the first comma of the data URL. Without a comma the buffer is
    // empty.
    const bytes = Buffer.from(String(body.dataUrl).split(',')[1] ?? '', 'base64');
    // The type comes from the first 64 bytes. The type that the data URL states is not used.
    const found = sniff(bytes.subarray(0, 64));
    const name = text(body.name, 200);
    if (!/^[\w-]{1,100}$/.test(id) || !name || !found?.type.startsWith('image/'))
      throw new Refusal(400, '素材信息无效', { code: 'invalid_asset' });
    // `uploads.keep` is awaited while the record is being built, so the asset enters the table
    // only after its bytes are stored. If storing fails, no asset is left behind.
    return assets.set(id, {
      id,
      username,
      name,
      projectId: text(body.projectId, 100),
      kind: text(body.kind, 20) || 'reference',
      prompt: text(body.prompt, 10_000),
      sourceImageId: text(body.sourceImageId, 200),
      version: 1,
      createdAt: clock.now(),
      upload: await cloud.uploads.keep(username, bytes, { type: found.type, extension: found.extension.slice(1), name }),
    });
  };
  // Builds the read route for one kind of document. A project without a saved document answers
  // revision 0, with the default settings for `config` and null for `draft`.
  const documentOf = (kind: string): Route => ({
    method: 'GET',
    path: `/api/library/workflow/{id}/${kind}`,
    access: 'account',
    answer(call) {
      const { documents } = ownProject(call);
      return documents?.[kind] ?? { revision: 0, mutationId: '', value: kind === 'config' ? defaultConfig() : null };
    },
  });
  // An account without an entry counts as revision 0 with no records, so its first change must
  // send revision 0.
  const skillsOf = (call: Call): Skills => skills.get(call.account.username) ?? { revision: 0, records: {} };

  return [
    {
      method: 'GET',
      path: '/api/library/projects',
      access: 'account',
      answer: call => ({
        projects: [...projects.values()]
          .filter(project => project.username === call.account.username && !project.local)
          .map(({ id, name, projectKind, createdAt, updatedAt }) => ({
            ...{ id, name, projectKind },
            ...{ createdAt: time(createdAt), updatedAt: time(updatedAt) },
          })),
      }),
    },
    {
      method: 'POST',
      path: '/api/library/workflow',
      access: 'account',
      answer(call) {
        // The limit is one above the 100 characters that the pattern allows, so an id that is too
        // long fails here instead of passing as a shorter one.
        const id = text(call.body.id, 101);
        if (!/^[\w-]{1,100}$/.test(id)) throw new Refusal(400, '项目编号无效', { code: 'invalid_project' });
        const known = projects.get(id);
        if (known && known.username !== call.account.username)
          throw new Refusal(409, '项目属于其他账号', { code: 'project_belongs_to_another' });
        const now = clock.now();
        const name = text(call.body.name, 200) || '本地项目';
        // Only pages send a kind, and only if there is no library on the disk. Without a kind, the project is on the disk.
        const projectKind = text(call.body.projectKind, 20);
        // Posting a known id changes nothing: the stored project is answered, even if the body has
        // another name or kind. This lets a client repeat the request.
        const project: CloudProject = known ?? {
          id,
          username: call.account.username,
          name,
          projectKind,
          createdAt: now,
          updatedAt: now,
          ...(!projectKind && { local: true }),
        };
        if (!known) projects.set(id, project);
        return { project: { id, name: project.name, ...(project.projectKind && { projectKind: project.projectKind }) } };
      },
    },
    documentOf('config'),
    documentOf('draft'),
    {
      method: 'GET',
      path: '/api/library/assets',
      access: 'account',
      async answer(call) {
        // A missing, unreadable or negative offset becomes 0.
        const offset = Math.max(0, Number(call.query.get('offset')) || 0);
        const project = call.query.get('projectId');
        // Newest first. The id decides between equal times, so that the order stays the same from
        // one page to the next.
        const all = [...assets.values()]
          .filter(asset => asset.username === call.account.username && (!project || asset.projectId === project))
          .sort((a, b) => b.createdAt - a.createdAt || a.id.localeCompare(b.id));
        const page = all.slice(offset, offset + 50);
        // With 120 assets and offset 100, the page has 20 entries and `next` is 120. That isn't
        // below the total, so `nextOffset` is left out and the client stops.
        const next = offset + page.length;
        return { assets: await Promise.all(page.map(viewOf)), ...(next < all.length ? { nextOffset: next } : {}) };
      },
    },
    {
      method: 'POST',
      path: '/api/library/assets',
      access: 'account',
      async answer(call) {
        const { body, account } = call;
        const id = text(body.id, 101);
        const known = assets.get(id);
        if (known && known.username !== account.username) throw new Refusal(409, '素材编号已被使用', { code: 'asset_taken' });
        // A repeated request gets the stored asset, and the rest of its body is ignored. The check
        // for another account must come first, or this would show a foreign asset.
        if (known) return { asset: await viewOf(known), duplicate: true };
        if (isPictureUpload(body)) return { asset: await viewOf(await keepPicture(call, id)), duplicate: false };
        const task = cloud.tasks.tasks.get(text(body.taskId, 200));
        // An unknown task has no username, so it is refused just like a task of another account.
        if (!/^[\w-]{1,100}$/.test(id) || task?.username !== account.username)
          throw new Refusal(400, '素材信息无效', { code: 'invalid_asset' });
        // Nothing is stored before the task has succeeded, so the client can send the same id
        // again later.
        if (cloud.tasks.stageOf(task) !== 'succeeded')
          throw new Refusal(409, '视频正在准备中，请稍候', {
            code: 'video_result_pending',
            result_pending: true,
            retry_after: 5,
          });
        // The record only points to the task. `fileOf` gets the video through `taskId`.
        const asset: CloudAsset = {
          ...{ id, username: account.username, projectId: text(body.projectId, 100), kind: 'video' },
          ...{
            name: text(body.name, 200),
            prompt: text(body.prompt, 10_000),
            version: 1,
            createdAt: clock.now(),
            taskId: task.id,
          },
        };
        return { asset: await viewOf(assets.set(id, asset)), duplicate: false };
      },
    },
    {
      method: 'GET',
      path: '/api/library/assets/{id}',
      access: 'account',
      answer: async call => ({ asset: await viewOf(ownAsset(call)) }),
    },
    {
      method: 'GET',
      path: '/api/library/assets/{id}/content',
      access: 'account',
      async answer(call) {
        const asset = ownAsset(call);
        const version = call.query.get('version');
        // Without a `version` the current file is served. For an asset at version 1, `?version=2`
        // answers 404.
        if (version !== null && Number(version) !== asset.version)
          throw new Refusal(404, '素材版本不存在', { code: 'asset_not_found' });
        return serveFile(call.request, await fileOf(asset), { name: asset.name });
      },
    },
    {
      method: 'GET',
      path: '/api/user/personal-skills',
      access: 'account',
      async answer(call) {
        const { revision, records } = skillsOf(call);
        // Sends digests instead of records, so a client can tell which skills differ without
        // loading them.
        const entries = await Promise.all(
          Object.values(records).map(async record => ({ id: record.id, digest: await personalSkillDigest(record) })),
        );
        return { protocol: 2, revision, entries, incremental: true };
      },
    },
    {
      method: 'PUT',
      path: '/api/user/personal-skills',
      access: 'account',
      answer(call) {
        const { body } = call;
        const held = skillsOf(call);
        // Raises the stored revision before the check below, so a client that sends the revision
        // it has read meets the conflict. The entry must therefore be read again on the next line;
        // `held` is out of date by then.
        if (call.scenario('skills.stale')) skills.set(call.account.username, { ...held, revision: held.revision + 1 });
        const { revision, records } = skillsOf(call);
        // The comparison is strict, so the text "4" doesn't match the number 4. Nothing is awaited
        // between this check and the write below, so no other request can change the entry in
        // between.
        if (body.revision !== revision) throw new Refusal(409, '个人库已在其他设备更新', { code: 'revision_conflict', revision });
        if (body.disclosure !== 'library-admin-visible-v1')
          throw new Refusal(400, '请先确认同步说明', { code: 'disclosure_required' });
        let next: Skills['records'];
        // `prune` gets the ids to keep, not those to delete. Ids without a stored record have no
        // effect.
        if (body.mode === 'prune') {
          const kept = listOf(body.ids);
          next = Object.fromEntries(Object.entries(records).filter(([id]) => kept.includes(id)));
        } else {
          const record = body.asset as PersonalSkillRecord;
          // `upsert` is the only other mode. The id must start with `skill-` or `template-`, as it
          // becomes the key of the record.
          if (body.mode !== 'upsert' || !isJson(record) || !/^(?:skill|template)-[\w-]{1,180}$/.test(text(record.id)))
            throw new Refusal(400, '技能内容无效', { code: 'invalid_skill' });
          if (JSON.stringify(record).length > LARGEST_SKILL)
            throw new Refusal(413, '超过单份同步容量', { code: 'skill_too_large' });
          // Replaces a record with the same id and leaves the others as they are.
          next = { ...records, [record.id]: record };
        }
        // A change sent with revision 4 stores 5, and the answer returns 5 for the client's next
        // change. A prune that removes nothing raises the revision too.
        skills.set(call.account.username, { revision: revision + 1, records: next, savedAt: cloud.clock.now() });
        return { revision: revision + 1, count: Object.keys(next).length };
      },
    },
  ];
};
