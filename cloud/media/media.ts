import { createHash, randomUUID } from 'node:crypto';
import { createReadStream, existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { appendFile, copyFile, rename, rm, stat, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileBody } from '../../app/road/file-body.ts';
import { readRange, strongTag } from '../../app/rules/http-range.ts';
import { pool, shared } from '../../app/rules/queue.ts';
import { encodeClip, frameSize } from './clips.ts';
import { paintPicture, reducePicture, sceneOf } from './scenes.ts';

/** A file that the cloud serves. */
export interface MediaFile {
  path: string;
  type: string;
  size: number;
  /** The hash of the content. It is also the file's ETag. */
  sha256: string;
  modified: number;
}

/** A file that nobody has hashed. Its ETag changes whenever the file does. */
type PlainFile = Omit<MediaFile, 'sha256'> & { tag: string };

interface ClipRequest {
  /** Clips with the same prompt but different seeds have different bytes. */
  seed: string;
  prompt: string;
  label: string;
  ratio: string;
  resolution: string;
  seconds: number;
  /** Fills the file up to this size; players skip the filling. */
  bytes?: number;
}

export interface PictureRequest {
  seed: string;
  prompt: string;
  width: number;
  height: number;
  type: 'png' | 'jpeg';
  /** For a video's cover: uses the same scene as the video. */
  cover?: boolean;
  /** Path of a picture that is shown small in this one. */
  reference?: string;
}

export type Media = ReturnType<typeof createMedia>;

/** Makes each clip and picture only once and keeps it as a file. `small` is for tests: clips of one second and few pixels. */
export function createMedia(folder: string | undefined, small: boolean) {
  let home = folder && join(folder, 'media');
  const temporary = !home;
  const clean = () => home && rmSync(home, { recursive: true, force: true });
  if (home && existsSync(home))
    for (const name of readdirSync(home)) if (name.startsWith('draft-')) rmSync(join(home, name), { force: true });
  const place = (name: string) => {
    if (!home) {
      home = mkdtempSync(join(tmpdir(), 'davedu-cloud-'));
      process.once('exit', clean);
    }
    mkdirSync(home, { recursive: true });
    return join(home, name);
  };

  // One encoder uses every core already. With more than two at a time, the program's window would respond slowly.
  const encoders = pool(2);
  const once = shared<MediaFile>();
  const known = new Map<string, MediaFile>();

  const describe = async (path: string, type: string): Promise<MediaFile> => {
    const cached = known.get(path);
    if (cached) return cached;
    const hash = createHash('sha256');
    for await (const part of createReadStream(path, { highWaterMark: 1 << 20 })) hash.update(part as Buffer);
    const { size, mtimeMs } = await stat(path);
    const file = { path, type, size, sha256: hash.digest('hex'), modified: Math.floor(mtimeMs / 1000) * 1000 };
    known.set(path, file);
    return file;
  };

  /** Makes a file only once, even if several ask for it at the same time, and never leaves an unfinished one under its name. */
  const make = (name: string, type: string, work: (path: string) => Promise<unknown>): Promise<MediaFile> =>
    once(name, async () => {
      const path = place(name);
      if (!existsSync(path)) {
        const draft = place(`draft-${randomUUID()}`);
        try {
          await work(draft);
          await rename(draft, path);
        } finally {
          await rm(draft, { force: true });
        }
      }
      return describe(path, type);
    });

  return {
    clip(o: ClipRequest): Promise<MediaFile> {
      const [width, height] = small ? frameSize('180p', o.ratio) : frameSize(o.resolution, o.ratio);
      const seconds = small ? 1 : o.seconds;
      const scene = sceneOf(o.prompt, width / height);
      const encode = (path: string, seed: string, caption?: { prompt: string; label: string }) =>
        encoders.run(undefined, () => encodeClip(path, { scene, width, height, seconds, seed, caption }));
      return make(`clip-${hashOf([o, small])}.mp4`, 'video/mp4', async path => {
        if (small) {
          // In tests, tasks with the same scene and size share one encoded clip. The box at the end makes each file different.
          const plain = await make(`plain-${hashOf([scene, width, height])}.mp4`, 'video/mp4', to => encode(to, 'plain'));
          await copyFile(plain.path, path);
        } else await encode(path, o.seed, { prompt: o.prompt, label: o.label });
        const { size } = await stat(path);
        await appendFile(path, freeBox(o.seed, (o.bytes ?? 0) - size));
        if ((o.bytes ?? 0) > size) await truncate(path, o.bytes);
      });
    },
    picture(o: PictureRequest): Promise<MediaFile> {
      return make(`picture-${hashOf(o)}.${o.type === 'png' ? 'png' : 'jpg'}`, `image/${o.type}`, path => paintPicture(path, o));
    },
    /** A small form of a picture, for lists. */
    preview: (file: MediaFile) =>
      make(`preview-${file.sha256.slice(0, 32)}.jpg`, 'image/jpeg', path => reducePicture(file.path, path)),
    /** Stores uploaded bytes as a file. */
    keep: (name: string, type: string, bytes: Uint8Array) => make(name, type, path => writeFile(path, bytes)),
    kept: (name: string, type: string): Promise<MediaFile> | undefined =>
      existsSync(place(name)) ? describe(place(name), type) : undefined,
    close() {
      process.off('exit', clean);
      if (temporary) clean();
    },
  };
}

const hashOf = (value: unknown) => createHash('sha256').update(JSON.stringify(value)).digest('hex').slice(0, 32);

/**
 * An MP4 box that holds the seed. Players skip it. If `room` is more than the seed needs, the box declares that size, and the
 * caller extends the file to match.
 */
function freeBox(seed: string, room: number): Uint8Array {
  const text = Buffer.from(seed);
  const head = Buffer.alloc(16);
  // The long form of the size: a box may be larger than 4 GiB.
  head.writeUInt32BE(1);
  head.write('free', 4, 'latin1');
  head.writeBigUInt64BE(BigInt(Math.max(head.length + text.length, room)), 8);
  return Buffer.concat([head, text]);
}

/** Serves a file with an ETag and a streamed body. Accepts range requests unless `ranges` is false. */
export function serveFile(
  request: Request,
  file: MediaFile | PlainFile,
  o: { name?: string; attachment?: boolean; ranges?: boolean } = {},
): Response {
  const tag = `"${'tag' in file ? file.tag : file.sha256}"`;
  const headers = new Headers({
    'Accept-Ranges': 'bytes',
    'Content-Type': file.type,
    ETag: tag,
    'Last-Modified': new Date(file.modified).toUTCString(),
    'Cache-Control': 'private, no-cache',
  });
  if (o.name)
    headers.set(
      'Content-Disposition',
      `${o.attachment ? 'attachment' : 'inline'}; filename*=UTF-8''${encodeURIComponent(o.name)}`,
    );
  if (request.headers.get('if-none-match') === tag) return new Response(null, { status: 304, headers });

  const condition = request.headers.get('if-range');
  const same = condition === null || strongTag(condition) === tag || Date.parse(condition) === file.modified;
  const range = o.ranges !== false && same ? readRange(request.headers.get('range'), file.size) : 'whole';
  if (range === 'unsatisfiable') {
    headers.set('Content-Range', `bytes */${file.size}`);
    headers.set('Content-Length', '0');
    return new Response(null, { status: 416, headers });
  }
  const { start, end } = range === 'whole' ? { start: 0, end: file.size - 1 } : range;
  headers.set('Content-Length', String(end - start + 1));
  if (range !== 'whole') headers.set('Content-Range', `bytes ${start}-${end}/${file.size}`);
  const body = request.method === 'HEAD' || !file.size ? null : fileBody(file.path, start, end);
  return new Response(body, { status: range === 'whole' ? 200 : 206, headers });
}
