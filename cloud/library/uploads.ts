/*
 * Stores uploaded files and serves them again under random names. A posted file is checked for
 * size and type, its bytes go to the media store, and a table entry under `<id>.<extension>`
 * records its type and owner. The answer holds an address, which the open routes resolve through
 * `find`. The library and jobs resolve the same addresses through `bytesOf`. The covers of
 * finished videos are found by the same kind of name, though they have no entry.
 */
import { randomUUID } from 'node:crypto';
import { sniff } from '../../app/rules/media-types.ts';
import { type Call, Refusal, type Route, text } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import { type MediaFile, type PictureRequest, serveFile } from '../media/media.ts';

/**
 * 314,572,800 bytes. A file of exactly this size is accepted.
 */
const MAX_UPLOAD_BYTES = 300 * 1024 * 1024;

interface Upload {
  username: string;
  type: string;
  name: string;
  at: number;
  /** Nobody has uploaded this picture: it is painted when it is first read. */
  picture?: PictureRequest;
}

export function createUploads(cloud: Pick<Cloud, 'state' | 'media' | 'clock' | 'tasks' | 'hosts'>) {
  const uploads = cloud.state.table<Upload>('uploads');
  // The name in the media store. `keep` and `find` must build it the same way, or stored files
  // can't be found. The table key has no `upload-` prefix.
  const fileName = (id: string, extension: string) => `upload-${id}.${extension}`;
  return {
    uploads,
    // Expects the extension without its dot. The entry is set after the bytes are stored, so
    // `find` doesn't meet an entry whose file is still being written. The folder in the address
    // follows the type, but the lookup uses only the name.
    async keep(username: string, bytes: Uint8Array, o: { type: string; extension: string; name: string }): Promise<string> {
      const id = randomUUID();
      const folder = o.type.startsWith('image/') ? 'uploaded-image' : 'uploaded-media';
      await cloud.media.keep(fileName(id, o.extension), o.type, bytes);
      uploads.set(`${id}.${o.extension}`, { username, type: o.type, name: o.name, at: cloud.clock.now() });
      return `${cloud.hosts.cloud}/api/${folder}/uploads/${id}.${o.extension}`;
    },
    // A table entry comes first, either painted or stored. Only a name without an entry is tried
    // as a video cover, and only once its task has succeeded.
    async find(name: string): Promise<MediaFile | undefined> {
      const [id = '', extension = ''] = name.split('.');
      const upload = uploads.get(name);
      if (upload?.picture) return cloud.media.picture(upload.picture);
      if (upload) return cloud.media.kept(fileName(id, extension), upload.type);
      // A video's cover has the name of its task.
      const task = extension === 'jpg' ? cloud.tasks.tasks.get(`task-${id}`) : undefined;
      if (!task || cloud.tasks.stageOf(task) !== 'succeeded') return undefined;
      // A ratio that isn't two whole numbers counts as 16:9.
      const [across = 16, down = 9] = /^\d+:\d+$/.test(task.ratio) ? task.ratio.split(':').map(Number) : [];
      // Fits the cover into 640 by 640. For 16:9 the height is 360 and the width 640; for 9:16 the
      // height stops at 640 and the width is 360.
      const height = Math.round(Math.min(640, (640 * down) / across));
      const width = Math.round((height * across) / down);
      return cloud.media.picture({ seed: task.id, prompt: task.prompt, width, height, type: 'jpeg', cover: true });
    },
    /** The file of an upload by its full address or its path. Jobs use uploads as references. */
    async bytesOf(address: string): Promise<MediaFile | undefined> {
      // The name must be 36 hex digits or hyphens plus a short extension. A query or fragment
      // after it is ignored, and another form of address gives undefined.
      const name = /\/api\/uploaded-(?:image|media)\/uploads\/([0-9a-f-]{36}\.[a-z0-9]{2,5})(?:[?#]|$)/.exec(address)?.[1];
      // Uses `this`, so `bytesOf` must be called on the uploads object and not as a detached
      // function.
      return name ? this.find(name) : undefined;
    },
  };
}

export type Uploads = ReturnType<typeof createUploads>;

/**
 * Reads the `file` field of the form. The size is checked before the content is copied into
 * memory. `originalName` goes before the file's own name.
 */
async function uploadedFile(call: Call): Promise<{ bytes: Uint8Array; name: string }> {
  const file = call.form?.get('file');
  // A form field can also be plain text, which has no bytes to read.
  if (!file || typeof file === 'string') throw new Refusal(400, '请选择要上传的文件', { code: 'file_required' });
  if (file.size > MAX_UPLOAD_BYTES) throw new Refusal(413, '文件不能超过 300 MB', { code: 'file_too_large' });
  if (!file.size) throw new Refusal(400, '文件为空', { code: 'file_empty' });
  return { bytes: new Uint8Array(await file.arrayBuffer()), name: text(call.form?.get('originalName'), 255) || file.name };
}

export const uploadRoutes = (cloud: Cloud): Route[] => {
  /** Models and players read uploads without a session, so only the unguessable name protects them. */
  const read = async (call: Call): Promise<Response> => {
    // The scenarios are answered before the lookup, so they work for names that don't exist too.
    if (call.scenario('upload.expired')) throw new Refusal(404, '素材不存在或已过期', { code: 'upload_not_found' });
    if (call.scenario('upload.redirect'))
      return new Response(null, { status: 302, headers: { Location: `${cloud.hosts.images}/uploads/${call.params.name}` } });
    const file = await cloud.uploads.find(call.params.name!);
    if (!file) throw new Refusal(404, '素材不存在或已过期', { code: 'upload_not_found' });
    return serveFile(call.request, file);
  };
  return [
    {
      method: 'POST',
      path: '/api/upload-image',
      access: 'account',
      async answer(call) {
        const { bytes, name } = await uploadedFile(call);
        // The first bytes decide the type, not the file's name or the type that the browser
        // states.
        const kind = sniff(bytes.subarray(0, 64));
        if (!kind?.type.startsWith('image/')) throw new Refusal(415, '请上传图片文件', { code: 'unsupported_image' });
        // `extension` must follow the spread to replace the one with a dot.
        const url = await cloud.uploads.keep(call.account.username, bytes, { ...kind, extension: kind.extension.slice(1), name });
        return { image: { url, contentType: kind.type } };
      },
    },
    {
      method: 'POST',
      path: '/api/upload-media',
      access: 'account',
      async answer(call) {
        const { bytes, name } = await uploadedFile(call);
        const found = sniff(bytes.subarray(0, 64));
        // An MP4 file may hold only sound. Its first bytes don't tell, so the `mediaType` of the upload decides.
        const sound = call.form?.get('mediaType') === 'audio' && found?.type === 'video/mp4';
        // An MP4 sent with `mediaType` set to `audio` becomes `audio/mp4` and is stored as `m4a`.
        // Other files keep the type found.
        const kind = sound ? { type: 'audio/mp4', extension: '.m4a' } : found;
        // Pictures are refused here, as they have their own route.
        if (!kind || !/^(?:audio|video)\//.test(kind.type))
          throw new Refusal(415, '请上传音频或视频文件', { code: 'unsupported_media' });
        const url = await cloud.uploads.keep(call.account.username, bytes, { ...kind, extension: kind.extension.slice(1), name });
        // `type` is the part before the slash: `audio/mp4` gives `audio`.
        return { media: { url, type: kind.type.split('/')[0], mimeType: kind.type } };
      },
    },
    { method: 'GET', path: '/api/uploaded-image/uploads/{name}', access: 'open', answer: read },
    { method: 'GET', path: '/api/uploaded-media/uploads/{name}', access: 'open', answer: read },
  ];
};
