/**
 * Makes small previews of images and videos, so that no page has to decode the originals. The previews are kept in memory only,
 * up to a limit, and are made again when needed.
 */
import { execFile, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { loadSharp } from '../disk/sharp.ts';
import { Failure } from '../rules/failure.ts';
import { pool, serial, shared } from '../rules/queue.ts';

type Bytes = Uint8Array<ArrayBuffer>;

const LIMITS = {
  running: 2,
  wholePixels: 100_000_000,
  /** A decoded AVIF pixel takes four times the memory of others. */
  avifPixels: 40_000_000,
  entries: 256,
  bytes: 32 << 20,
  onePreview: 2 << 20,
  edge: 320,
  frameBytes: 1 << 20,
  frameMs: 8000,
};

const bundled = (): Promise<string> =>
  import('@ffmpeg-installer/ffmpeg').then(
    found => found.default.path,
    () => 'ffmpeg',
  );

/**
 * The year of an FFmpeg build, to tell which one is newer. Builds name their versions in many ways, but all have a year in the
 * first line.
 */
async function yearOf(program: string): Promise<number> {
  const { stdout } = await promisify(execFile)(program, ['-version'], { windowsHide: true, timeout: LIMITS.frameMs });
  return Number(/Copyright \(c\) \d{4}-(\d{4})/.exec(stdout)?.[1] ?? 0);
}

/** The path of the FFmpeg that is delivered with the program, relative to the program's folder. */
export const ffmpegPlace = ({ platform, arch }: Pick<NodeJS.Process, 'platform' | 'arch'>): string =>
  `video-runtime/${platform}-${arch}/ffmpeg${platform === 'win32' ? '.exe' : ''}`;

/**
 * Chooses the FFmpeg program: the one delivered with the program, if there is one. Otherwise the newer of two: the system's and
 * the one from npm. An old FFmpeg is a risk, because it reads files from outside.
 */
export async function findFfmpeg(application = import.meta.dirname): Promise<string> {
  const released = join(application, ffmpegPlace(process));
  if (existsSync(released)) return released;
  const own = await bundled();
  const [ownYear = 0, systemYear = 0] = await Promise.all([own, 'ffmpeg'].map(program => yearOf(program).catch(() => 0)));
  return systemYear > ownYear ? 'ffmpeg' : own;
}

/** FFmpeg must not guess the format: it could take a file for a playlist, and read the files that are named there. */
const containerOf = (mimeType: string): string => (/webm|matroska/.test(mimeType) ? 'matroska' : 'mov');

const frameArguments = (file: string, mimeType: string): string[] => [
  ...['-hide_banner', '-loglevel', 'error', '-nostdin', '-protocol_whitelist', 'file', '-threads', '1', '-ss', '0'],
  ...['-f', containerOf(mimeType), '-i', `file:${file}`, '-frames:v', '1'],
  ...['-vf', `scale=${LIMITS.edge}:${LIMITS.edge}:force_original_aspect_ratio=decrease`],
  ...['-threads', '1', '-f', 'image2pipe', '-vcodec', 'mjpeg', 'pipe:1'],
];

interface ThumbnailOptions {
  /** The FFmpeg program. */
  program?: () => Promise<string>;
  frameMs?: number;
}

export class AssetThumbnails {
  private readonly cache = new Map<string, Bytes>();
  private cachedBytes = 0;
  private program?: Promise<string>;
  private readonly jobs = pool(LIMITS.running);
  private readonly join = shared<Bytes>();
  private readonly inTurn = serial();

  constructor(private readonly options: ThumbnailOptions = {}) {}

  /** Returns a PNG for an image and a JPEG for a video. `key` must change whenever the file does. */
  async get(key: string, file: string, mimeType: string): Promise<Bytes> {
    const cached = this.cache.get(key);
    if (!cached) return this.join(key, () => this.jobs.run(undefined, () => this.make(key, file, mimeType)));
    this.cache.delete(key);
    this.cache.set(key, cached);
    return cached;
  }

  private async make(key: string, file: string, mimeType: string): Promise<Bytes> {
    const video = mimeType.startsWith('video/');
    const source = video ? await this.videoFrame(file, mimeType) : file;
    const sharp = await loadSharp();
    const { edge } = LIMITS;
    const small = sharp(source).rotate().resize({ width: edge, height: edge, fit: 'inside', withoutEnlargement: true });
    // Stronger compression would take three times as long and save only 2%.
    const encoded = video ? small.jpeg({ quality: 72 }) : small.png({ compressionLevel: 3 });
    const encode = async () => {
      const { isProgressive, format, width, height } = await small.metadata();
      const isAvif = format === 'heif';
      if (!isProgressive && !isAvif && format !== 'gif') return encoded.toBuffer();
      // These formats need the whole picture in memory, so the size is limited and only one picture is read at a time. Others are
      // reduced row by row.
      if (width * height > (isAvif ? LIMITS.avifPixels : LIMITS.wholePixels)) throw new Error('Too many pixels');
      return this.inTurn(() => encoded.toBuffer());
    };
    const bytes = await encode().catch(cause => {
      throw new Failure('无法生成图片预览', { cause });
    });
    if (bytes.length > LIMITS.onePreview) throw new Failure('图片预览过大');
    const preview = new Uint8Array(bytes);
    this.keep(key, preview);
    return preview;
  }

  private keep(key: string, preview: Bytes): void {
    this.cache.set(key, preview);
    this.cachedBytes += preview.length;
    for (const [oldest, bytes] of this.cache) {
      if (this.cache.size <= LIMITS.entries && this.cachedBytes <= LIMITS.bytes) return;
      this.cache.delete(oldest);
      this.cachedBytes -= bytes.length;
    }
  }

  /** Returns the first frame as a JPEG. FFmpeg may read only local files. */
  async videoFrame(file: string, mimeType: string): Promise<Uint8Array> {
    this.program ??= (this.options.program ?? findFfmpeg)();
    const program = await this.program;
    return new Promise((resolve, reject) => {
      const child = spawn(program, frameArguments(file, mimeType), { windowsHide: true, stdio: ['ignore', 'pipe', 'ignore'] });
      const parts: Buffer[] = [];
      let size = 0;
      const fail = (message: string) => {
        clearTimeout(timer);
        child.kill('SIGKILL');
        reject(new Failure(message));
      };
      const timer = setTimeout(() => fail('视频封面读取超时'), this.options.frameMs ?? LIMITS.frameMs);
      child.stdout.on('data', (part: Buffer) => {
        parts.push(part);
        size += part.length;
        if (size > LIMITS.frameBytes) fail('视频封面过大');
      });
      child.on('error', () => fail('视频封面组件不可用'));
      child.on('close', code => {
        if (code !== 0 || !size) return fail('无法读取视频封面');
        clearTimeout(timer);
        resolve(Buffer.concat(parts));
      });
    });
  }
}
